#include "patch_growing/plane_finder.h"

#include <optional>

#include "growth/corner_errors.h"
#include "kernels/canonic_form.h"
#include "kernels/folded_angle.h"
#include "kernels/form_measure.h"
#include "kernels/normal_errors.h"
#include "math/matrix.h"
#include "mesh/facet_geometry.h"
#include "mesh_tools/facet_sets.h"
#include "mesh_tools/triangle_walk.h"
#include "system/output.h"

namespace {

double GetDoubledArea(const VRKIPolySurface& surface, const VRKRawCollint& facets) {
  double sum = 0;
  for (const int facet : facets) sum += VRKFacetDoubledArea(surface.GetTrianglePositions(facet)).Norm();
  return sum;
}

// Those round the given ones whose corners are so near to the plane, and that have a neighbour which leans
// otherwise: where the surface bends away from the plane, neighbours lean alike.
VRKRawCollint AddAskewFacets(const VRKIPolySurface& surface, const PlaneValues& plane, double farthest,
                             const VRKRawCollint& facets) {
  constexpr double kOtherwise = 0.3;  // of its own lean
  const auto isNear = [&](int facet) {
    return GetLargestDistance(plane, surface.GetTrianglePositions(facet)) <= farthest;
  };
  const auto getLean = [&](int facet) {  // with its direction; the same when the facet is turned over
    const VRKMathVector normal = VRKFacetNormal(surface.GetTrianglePositions(facet));
    return Dot(normal, plane.normal) * Cross(normal, plane.normal);
  };
  return VRKWalkTriangles(surface, facets, [&](int facet) {
    return isNear(facet) && std::ranges::any_of(VRKTrianglesBeside(surface, facet), [&](int beside) {
             const VRKMathVector lean = getLean(facet);
             return isNear(beside) && (getLean(beside) - lean).Norm() >= kOtherwise * lean.Norm();
           });
  });
}

// Tools that reduce a mesh move corners a little off a plane, and narrow triangles between them lean by far
// more than wide ones. They belong to it where their corners are hardly farther off than those that were
// found first. Where they are few, they may as well belong to a face beside it.
std::optional<VRKRawCollint> SpreadOverAskewFacets(const VRKIPolySurface& surface, VRKRawCollint facets) {
  constexpr int kMostRounds = 30;
  constexpr double kFarther = 2;
  constexpr double kMany = 0.05;  // of the area
  double farthest = 0;
  for (int round = 0; round < kMostRounds; ++round) {
    const std::vector<VRKMathPoint> corners = GetPositions(surface, GetVerticesOfFacets(surface, facets));
    const auto frame = InertialFrame_P(corners);
    if (!frame) return std::nullopt;
    const PlaneValues plane{frame->centroid, frame->axes[2]};
    if (round == 0) farthest = kFarther * GetLargestDistance(plane, corners);
    VRKRawCollint more = AddAskewFacets(surface, plane, farthest, facets);
    if (GetDoubledArea(surface, more) <= (1 + kMany) * GetDoubledArea(surface, facets)) break;
    facets = std::move(more);
  }
  return facets;
}

// Whether facets belong to a bent surface: its turns at their edges add up in the tensor of its curvature
// (Cohen-Steiner and Morvan 2003). Errors of corners fold a plane to and fro; of that only chance is left.
bool AreBent(const VRKIPolySurface& surface, const VRKRawCollint& facets) {
  constexpr double kMuch = 0.5;  // of all turns
  const double byChance = 1 / std::sqrt(facets.Size());
  const VRKNumberSet isInside(facets);
  VRKMathNxNFullSymMatrix<3> tensor;
  double all = 0;
  for (const int facet : facets) {
    const std::array<VRKMathPoint, 3> corners = surface.GetTrianglePositions(facet);
    const VRKMathVector normal = VRKFacetNormal(corners);
    for (int side = 0; side < 3; ++side)
      for (const int beside : VRKTrianglesBeside(surface, facet, side)) {
        if (!isInside.Contains(beside)) continue;
        const VRKMathVector next = VRKFacetNormal(surface.GetTrianglePositions(beside));
        const VRKMathVector edge = corners[(side + 1) % 3] - corners[side];
        const double turn = std::copysign(1, Dot(normal, next)) * Dot(Cross(normal, next), edge);
        const Eigen::Vector3d direction = ToEigen(edge.Normalized());
        tensor += turn * direction * direction.transpose();
        all += std::abs(turn);
      }
  }
  return tensor.EvalEigenVal().values.cwiseAbs().sum() > (kMuch + byChance) * all;
}

}  // namespace

VRKPolyPlaneFinderWithInit::VRKPolyPlaneFinderWithInit(const VRKPolyCanonicTolerances& tolerances,
                                                       VRKPolySegmentManager& segments, double noise)
    : VRKPolyFinderWithInit(tolerances, segments),
      m_Rounding(GetRoundingOfCorners(*m_Data.GetSurface())),
      m_Deviation(std::max(GetCoordinateError(*m_Data.GetSurface()) / kTolerancePerDeviation, noise)) {}

VRKMathVector VRKPolyPlaneFinderWithInit::GetLongestSide(int facet) const {
  const std::array<VRKMathPoint, 3> p = m_Data.GetSurface()->GetTrianglePositions(facet);
  return std::ranges::max({p[1] - p[0], p[2] - p[1], p[0] - p[2]}, {}, &VRKMathVector::SquareNorm);
}

double VRKPolyPlaneFinderWithInit::GetHeight(int facet) const {
  return VRKFacetSmallestHeight(m_Data.GetSurface()->GetTrianglePositions(facet));
}

double VRKPolyPlaneFinderWithInit::GetTilt(int facet) const {
  return std::atan2(2 * m_Rounding, GetHeight(facet)) * VRKRadianToDegree;
}

// Repaired meshes have triangles that are mere lines. Where rounding may have turned a narrow one, its
// longest side tells, and that it leans by no more than that.
double VRKPolyPlaneFinderWithInit::GetLean(int facet) const {
  VRKMathVector normal;
  const bool hasNormal = m_Data.GetFacetNormal(facet, normal) >= 0;
  const double lean = hasNormal ? FoldedAngle(normal, m_Normal) : 0;
  if (hasNormal && HasNormal(facet)) return lean;
  return std::max(90 - FoldedAngle(GetLongestSide(facet), m_Normal), lean - GetTilt(facet));
}

bool VRKPolyPlaneFinderWithInit::HasNormal(int facet) const {
  return GetTilt(facet) < m_Tolerances._Align;
}

double VRKPolyPlaneFinderWithInit::GetMostError() const {
  return m_Deviation * GetLargestError(m_NbCorners);
}

double VRKPolyPlaneFinderWithInit::GetUncertainty(double size) const {
  return std::atan2(GetMostError(), size) * VRKRadianToDegree;
}

HRESULT VRKPolyPlaneFinderWithInit::FindPatch(int seed, int& patch) {
  const int id = m_Segments.AddPlanePatch().GetId();
  if (VRKPolyFinderWithInit::FindPatch(seed, id, m_Tolerances._Align) < 0) return E_FAIL;
  patch = id;
  return S_OK;
}

HRESULT VRKPolyPlaneFinderWithInit::GetPlane(VRKMathPoint& centre, VRKMathVector& normal) const {
  centre = m_Centre;
  normal = m_Normal;
  VRKHVMOutput::GetOut() << "Centre : " << centre << "\nNormale : " << normal << "\n";
  return S_OK;
}

// The seed says little when the errors of its corners tilt it. Then what its plane may reach, and again what
// the plane of that reaches, which is surer.
HRESULT VRKPolyPlaneFinderWithInit::InitPatch(int seed, VRKRawCollint& facets) {
  if (seed == 0) return E_FAIL;
  facets = {seed};
  m_NbCorners = 3;
  if (GetUncertainty(GetHeight(seed)) <= m_Tolerances._Align / 4) return S_OK;
  constexpr int kMostRounds = 30;
  const auto isMatching = [&](int facet) { return IsFacetMatching(facet, m_Tolerances._Align); };
  for (int round = 0, size = 0; round < kMostRounds && size != facets.Size(); ++round) {
    size = facets.Size();
    if (ComputeCharacteristics(facets) < 0) return E_FAIL;
    facets = VRKWalkTriangles(*m_Data.GetSurface(), {seed}, isMatching);
  }
  return S_OK;
}

HRESULT VRKPolyPlaneFinderWithInit::ComputeCharacteristics(const VRKRawCollint& facets) {
  const VRKIPolySurface& surface = *m_Data.GetSurface();
  VRKMathVector mean, normal;
  for (const int facet : facets) {
    if (!HasNormal(facet)) continue;
    if (m_Data.GetFacetNormal(facet, normal) < 0) return E_FAIL;
    mean = mean == VRKMathVector{} ? normal : FoldNormal(mean, normal);
  }
  if (mean == VRKMathVector{} && m_Data.GetFacetNormal(facets[1], mean) < 0) return E_FAIL;
  const std::vector<VRKMathPoint> corners = GetPositions(surface, GetVerticesOfFacets(surface, facets));
  const auto frame = InertialFrame_P(corners);
  if (!frame) return E_FAIL;
  m_Corners = *frame;
  m_NbCorners = static_cast<double>(corners.size());
  m_Centre = frame->centroid;
  m_Normal = mean.Normalized();
  if (m_Deviation > 0) m_Normal = Dot(frame->axes[2], mean) < 0 ? -frame->axes[2] : frame->axes[2];
  return S_OK;
}

// As far as a corner of the face may stand off: its own error, and that of the plane there, which comes from
// the corners that it was fitted to (the variance of a prediction in linear regression).
double VRKPolyPlaneFinderWithInit::GetMostHeight(const VRKMathPoint& p) const {
  constexpr double kInLine = 1e-12;  // of the larger variance
  double variance = 1 + 1 / m_NbCorners;
  for (int k = 0; k < 2; ++k)
    variance += std::pow(Dot(p - m_Centre, m_Corners.axes[k]), 2) /
                (m_NbCorners * std::max(m_Corners.variances[k], kInLine * m_Corners.variances[0]));
  return GetMostError() * std::sqrt(variance);
}

bool VRKPolyPlaneFinderWithInit::IsFacetMatching(int facet, double tolerance) const {
  if (m_Deviation == 0) return GetLean(facet) < tolerance;
  VRKMathVector normal;
  if (m_Data.GetFacetNormal(facet, normal) < 0) return false;
  const double angle = FoldedAngle(normal, m_Normal);
  if (angle < tolerance) return true;
  const double tilt = GetUncertainty(std::sqrt(m_NbCorners * m_Corners.variances[1]));  // of the plane
  // Of a triangle that is no higher than its corners may be off, the normal says nothing.
  const double height = GetHeight(facet);
  const double ofFacet = height > GetMostError() ? GetUncertainty(height) : 90;
  return angle < tolerance + ofFacet + tilt &&
         std::ranges::all_of(m_Data.GetSurface()->GetTrianglePositions(facet), [&](const VRKMathPoint& p) {
           return GetDistance(PlaneValues{m_Centre, m_Normal}, p) <= GetMostHeight(p);
         });
}

// The corners of a bent face are off the plane, too, but by no error.
HRESULT VRKPolyPlaneFinderWithInit::CompletePatch(VRKRawCollint& facets) {
  if (m_Deviation > 0) return S_OK;  // with noise, corners have counted already
  constexpr double kRaised = 1.5;    // degrees; tools that reduce a mesh bend planes at their rims by less
  const VRKIPolySurface& surface = *m_Data.GetSurface();
  std::optional<VRKRawCollint> whole = SpreadOverAskewFacets(surface, facets);
  if (!whole) return E_FAIL;
  if (whole->Size() == facets.Size() || (m_Tolerances._Align > kRaised && AreBent(surface, *whole)))
    return S_OK;
  facets = std::move(*whole);
  return ComputeCharacteristics(facets);
}
