#pragma once

namespace support {

// Switches on every family of forms that a VRKPolyCanonicDetectOper finds, but fillets and free surfaces.
template <class Segmentation>
void SwitchOnFamilies(Segmentation& segmentation) {
  segmentation.SetBands2Circles(1);
  segmentation.SetBands1Circle(1);
  segmentation.SetBandsUniform(1);
  segmentation.SetBandsRevol(1);
  segmentation.SetCylinderConeDetection(1);
  segmentation.SetTorusDetection(1);
  segmentation.SetPlaneSurfDetection(1);
}

}  // namespace support
