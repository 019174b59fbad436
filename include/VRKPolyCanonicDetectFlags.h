#pragma once

// Form families that the canonic segmentation looks for: 0 = off, any other value = on. A caller sets them on
// VRKPolyCanonicDetectOper.
class VRKPolyCanonicDetectFlags {
 public:
  virtual ~VRKPolyCanonicDetectFlags() = default;

  int SetBands2Circles(int value) { return Set(_Bands2Circles, value); }
  int SetBands1Circle(int value) { return Set(_Bands1Circle, value); }
  int SetBandsUniform(int value) { return Set(_BandsUniform, value); }
  int SetBandsRevol(int value) { return Set(_BandsRevol, value); }
  int SetCylinderConeDetection(int value) { return Set(_CylinderConeDetection, value); }
  int SetFilletDetection(int value) { return Set(_FilletDetection, value); }
  int SetTorusDetection(int value) { return Set(_TorusDetection, value); }
  int SetFreeSurfDetection(int value) { return Set(_FreeSurfDetection, value); }
  int SetPlaneSurfDetection(int value) { return Set(_PlaneSurfDetection, value); }

  int _Bands2Circles = 0;  // bands bounded by two circles
  int _Bands1Circle = 0;   // bands bounded by one circle
  int _BandsUniform = 0;
  int _BandsRevol = 0;
  int _CylinderConeDetection = 0;
  int _FilletDetection = 0;
  int _TorusDetection = 0;
  int _FreeSurfDetection = 0;
  int _PlaneSurfDetection = 0;

 private:
  static int Set(int& flag, int value) {
    flag = value;
    return 0;
  }
};
