#include "segmentation_seeds/band_merger.h"

#include "VRKPolySegm_Utilities.h"
#include "kernels/folded_angle.h"
#include "kernels/form_measure.h"
#include "part_surface/exactness.h"
#include "part_surface/facets_on_form.h"
#include "segmentation_seeds/seed_absorber.h"
#include "segments/patch_geometry.h"
#include "segments/surface_on_form.h"

bool VRKPolyBandMerger::AreParallel(const VRKMathVector& a, const VRKMathVector& b) const {
  return FoldedAngle(a, b) < m_Tolerances._Align;
}

void VRKPolyBandMerger::AbsorbNeighbourSeeds(int form) {
  VRKPolyPlaneSeedAbsorber(m_Tolerances, m_Segments).AbsorbNeighbourSeeds(form);
}

std::vector<VRKPolyBandMerger::Continuation> VRKPolyBandMerger::FindBandsBeyond(int id, Side side) const {
  std::vector<Continuation> found;
  const VRKPolyBandPatch* band = m_Segments.GetBandPatch(id);
  if (!band || !band->GetFirstCircle() || !band->GetSecondCircle()) return found;
  const Circle& end = GetEnd(*band, side);
  const Circle& start = GetEnd(*band, GetOpposite(side));
  for (const int neighbour : m_Segments.GetPatchNeighbors(id)) {
    const VRKPolyBandPatch* other = m_Segments.GetBandPatch(neighbour);
    if (!other || !other->GetFirstCircle() || !other->GetSecondCircle()) continue;
    const auto continues = [&](const Circle& near, const Circle& far) {
      const double distance = std::abs(end._Radius - near._Radius) + end._Centre.DistanceTo(near._Centre);
      return distance < 2 * m_Tolerances._Exact && AreParallel(end._Axis, near._Axis) &&
             Dot(far._Centre - near._Centre, end._Centre - start._Centre) > 0;
    };
    const Circle &first = *other->GetFirstCircle(), &second = *other->GetSecondCircle();
    if (continues(second, first))
      found.push_back({neighbour, BeyondFirstCircle, second, first});
    else if (continues(first, second))
      found.push_back({neighbour, BeyondSecondCircle, first, second});
  }
  return found;
}

std::optional<std::array<VRKPolyBandMerger::Continuation, 2>> VRKPolyBandMerger::FindRawNeighbours(
    int id) const {
  if (!m_Segments.GetPatchAs<VRKPolyStrategyBandPatch>(id)) return std::nullopt;
  const auto before = FindBandsBeyond(id, BeyondSecondCircle), after = FindBandsBeyond(id, BeyondFirstCircle);
  if (before.empty() || after.empty()) return std::nullopt;
  for (const Continuation& next : {before.front(), after.front()})
    if (!m_Segments.GetPatchAs<VRKPolyStrategyBandPatch>(next.band)) return std::nullopt;
  return std::array{before.front(), after.front()};
}

void VRKPolyBandMerger::SetUp(VRKPolyBandPatch& form, const std::vector<Circle>& circles,
                              std::initializer_list<int> bands) {
  form.CreateCircles(m_Data);
  form.SetSecondCircle(circles.front());
  form.SetFirstCircle(circles.back());
  form._CircleRecords = circles;
  for (const int band : bands) m_Segments.MergePatchs(form.GetId(), band);
}

// Vertices and triangle centres lie within Sag of the form, and the triangles follow it. A flat face with a
// little noise lies on cylinders of any large radius, so where the vertices are as good as flat, the form
// must be three times closer than the plane. IsShown would have to know the noise; here there are tolerances
// alone.
bool VRKPolyBandMerger::ShowsForm(const VRKPolyBandPatch& patch, const CanonicForm& form,
                                  double flatness) const {
  const VRKIPolySurface& surface = *m_Data.GetSurface();
  const VRKRawCollint facets = patch.GetElements();
  const std::vector<VRKMathPoint> points = GetPositions(surface, GetVerticesOfFacets(surface, facets));
  VRKMathPlane plane;
  if (VRKPolySegm_Utilities::ComputeMeanPlane_P(points, plane, false) != 0) return false;
  const double fromForm = GetLargestDistance(form, points);
  double fromPlane = 0, width = 0;
  for (const VRKMathPoint& p : points) {
    fromPlane = std::max(fromPlane, plane.DistanceTo(p));
    width = std::max(width, Cross(p - points[0], GetAxis(form)).Norm());
  }
  if (!(fromForm <= m_Tolerances._Sag)) return false;
  const double radius = std::max(patch.GetFirstCircle()->_Radius, patch.GetSecondCircle()->_Radius);
  const bool isShallow = radius > 3 * width;  // an arc below 20 degrees
  if ((isShallow || fromPlane <= flatness) && 3 * fromForm > fromPlane) return false;
  if (!FollowForm(surface, facets, form)) return false;
  return std::all_of(facets.begin(), facets.end(), [&](int facet) {
    VRKMathPoint centre;
    m_Data.GetTriangleCenter(facet, centre);
    return GetDistance(form, centre) <= m_Tolerances._Sag;
  });
}

namespace {

// A band that ends in a single vertex has a circle of radius 0 there.
void MakeTip(VRKPolyCircleChain& circle, const VRKPolyCircleChain& opposite,
             const VRKPolyCanonicOperData& data) {
  if (circle._Fitted || circle._Chain.Size() != 1) return;
  data.GetVertexPosition(circle._Chain[1], circle._Centre);
  circle._Radius = 0;
  circle._Axis = opposite._Axis;
  circle._Fitted = true;
}

}  // namespace

// Along the slight bend of a sheet the rounding of coordinates tilts the circles of two short arcs so much
// that the vertices leave the cylinder between them. All vertices together find it, if they lie exactly on
// one.
CanonicForm VRKPolyBandMerger::FitWhole(const VRKPolyBandPatch& band, const CylinderValues& cylinder) const {
  constexpr std::size_t kFewest = 8;  // any five lie on a cylinder, and six nearly
  const VRKIPolySurface& surface = *m_Data.GetSurface();
  const auto points = GetPositions(surface, GetVerticesOfFacets(surface, band.GetElements()));
  if (points.size() < kFewest) return cylinder;
  const double height = band.GetFirstCircle()->_Centre.DistanceTo(band.GetSecondCircle()->_Centre);
  const auto fit = FitAnew(cylinder, points);
  return fit && GetLargestDistance(*fit, points) <= kExact * height ? *fit : cylinder;
}

// The radii differ because the band leans, and not by noise: else the first row of a round beside a cylinder,
// which lies within Exact of one too, would take that cylinder in. On a shallow arc the radii tell little.
bool VRKPolyBandMerger::IsLeaning(const CylinderValues& mean, const Circle& first,
                                  const Circle& second) const {
  constexpr double kLeaning = 0.0175;  // of the height: a degree
  constexpr double kNoise = 10;        // few vertices hide most of theirs from a fit
  double offMean = 0, offCircles = 0;
  for (const Circle* circle : {&first, &second})
    for (const int vertex : circle->_Chain) {
      VRKMathPoint p;
      m_Data.GetVertexPosition(vertex, p);
      offMean = std::max(offMean, GetDistance(mean, p));
      offCircles = std::max(offCircles, circle->DistanceToVertex(vertex));
    }
  return std::min(std::abs(first._Radius - second._Radius), 2 * offMean) >
         std::max(kLeaning * first._Centre.DistanceTo(second._Centre), kNoise * offCircles);
}

void VRKPolyBandMerger::RecognizeConeCylinder(int id, bool onlyExact) {
  const auto* band = m_Segments.GetPatchAs<VRKPolyStrategyBandPatch>(id);
  if (!band || !m_Segments.IsPatchRegistred(id)) return;
  Circle first = *band->GetFirstCircle();
  const Circle second = *band->GetSecondCircle();
  MakeTip(first, second, m_Data);
  if (!first._Fitted || !second._Fitted || !AreParallel(first._Axis, second._Axis)) return;
  const double sign = Dot(first._Axis, second._Axis) > 0 ? 1 : -1;
  const VRKMathVector axis = (first._Axis + sign * second._Axis).Normalized();
  const bool isAligned = AreParallel(first._Centre - second._Centre, axis);

  const CylinderValues cylinder{Lerp(first._Centre, second._Centre, 0.5), axis,
                                (first._Radius + second._Radius) / 2};
  // On a shallow arc radii differ widely, and yet every vertex lies on the mean cylinder.
  const auto isOnCylinder = [&](int vertex) {
    VRKMathPoint p;
    m_Data.GetVertexPosition(vertex, p);
    return GetDistance(cylinder, p) <= m_Tolerances._Exact;
  };
  const auto isWholeOnCylinder = [&](const Circle& circle) {
    return std::all_of(circle._Chain.begin(), circle._Chain.end(), isOnCylinder);
  };
  const bool areEqual = std::abs(first._Radius - second._Radius) < m_Tolerances._Exact;
  const bool isCylinder = isAligned && !IsLeaning(cylinder, first, second) &&
                          (areEqual || (isWholeOnCylinder(first) && isWholeOnCylinder(second)));

  CanonicForm form = cylinder;
  if (isCylinder && !ShowsForm(*band, form, m_Tolerances._Exact)) form = FitWhole(*band, cylinder);
  if (!(isCylinder || band->_IsRevolution) || !ShowsForm(*band, form, m_Tolerances._Exact)) {
    form = TruncatedCone{second._Centre, first._Centre, axis, second._Radius, first._Radius};
    if (isCylinder || !isAligned || !ShowsForm(*band, form, m_Tolerances._Exact)) return;
  }
  if (onlyExact && !HasCornersOnForm(m_Data, band->GetElements(), form,
                                     kRounded * std::max(first._Radius, second._Radius)))
    return;
  VRKPolyBandPatch& patch = m_Segments.AddCurvedPatch(form);
  SetUp(patch, {second, first}, {id});
  AbsorbNeighbourSeeds(patch.GetId());
  // A strip of few vertices may fit by chance where the face, now whole, is flat: its triangles start anew.
  if (!ShowsForm(patch, form, 0)) m_Segments.RemovePatch(patch.GetId());
}
