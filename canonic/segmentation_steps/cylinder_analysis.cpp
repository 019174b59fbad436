/*
 * Checks the patches that were recognised as cylinders and lets them spread over neighbours on the
 * same surface. Each cylinder is judged by the curvatures at its own points: one that bends like a
 * saddle or is not sound loses its form, and one that is clearly developable absorbs fitting
 * neighbours. Absorbing changes the patches in the run itself, so curvatures are computed afresh
 * on each pass, and passes go on until one absorbs nothing.
 */
#include "kernels/folded_angle.h"
#include "kernels/form_measure.h"
#include "segmentation_steps/steps.h"
#include "segmentation_steps/sub_zones.h"
#include "segments/patch_comparison.h"
#include "segments/patch_geometry.h"
#include "segments/patch_shape.h"
#include "segments/patch_topology.h"
#include "segments/surface_on_form.h"

namespace {

constexpr double kMost = 90;  // percent

// One of both curvatures is much smaller than the other.
bool IsDevelopable(const QuadricCurvature& curvature) {
  // With curvatures 1 and 0.02 the product is 0.02 and the squared mean 0.26, so 0.02 < 0.026
  // passes; with 1 and 0.03 it is 0.03 against 0.0265 and fails. Where both are zero the strict
  // comparison fails, so a flat spot does not count as developable.
  constexpr double kFlat = 0.1;
  return std::abs(curvature.gaussian) < kFlat * curvature.mean * curvature.mean;
}
bool IsSaddle(const QuadricCurvature& curvature) {
  return curvature.shape >= 4 && curvature.shape <= 6;
}

double GetTolerance(const SegmentationRun& run, const VRKPolyBandPatch& cylinder) {
  // An own tolerance below a millionth of the unit counts as not set, and that of the run takes
  // its place. Either one is widened.
  const double unknown = 1e-6 * run.lengths.unit;
  return run.lengths.Widen(cylinder._BandTolerance < unknown ? run._BandTolerance : cylinder._BandTolerance);
}

// Large enough to tell, and bent or placed like a cylinder.
bool IsSoundCylinder(const SegmentationRun& run, const VRKPolyBandPatch& cylinder,
                     const std::vector<QuadricCurvature>& curvatures) {
  constexpr double kSmallestShare = 1.0 / 16, kAligned = 0.5;  // of the whole cylinder; degrees
  const VRKMathVector between = cylinder.GetFirstCircle()->_Centre - cylinder.GetSecondCircle()->_Centre;
  // The side area between both end circles: with radius 2 and circles 8 apart it is about 100.5,
  // so the patch must cover more than 6.28.
  const double whole = 2 * VRKPI * GetRadii(cylinder._Form).first * between.Norm();
  if (EstimateAreaOfPatch(run, cylinder) <= kSmallestShare * whole) return false;
  return FoldedAngle(between, GetAxis(cylinder._Form)) < kAligned ||
         GetShare(curvatures, IsDevelopable) > kMost;
}

// Serves one cylinder during one pass. Both limits are taken at the start, so what is absorbed on
// the way does not loosen them for the next neighbour.
class CylinderGrowth {
 public:
  CylinderGrowth(SegmentationRun& run, VRKPolyBandPatch& cylinder)
      : m_Run(run), m_Cylinder(cylinder), m_Tolerance(GetTolerance(run, cylinder)) {
    m_LargestDeviation = GetLargestDistance(cylinder._Form, GetCentres(run, cylinder.GetElements()));
  }

  // Absorbs neighbours that lie on the same cylinder. True when there were some. At first each waits for the
  // cylinder that is most like it.
  bool Grow(bool isFirstPass) {
    bool hasGrown = false;
    const int id = m_Cylinder.GetId();
    for (const int next : m_Run.segments.GetPatchNeighbors(id)) {
      const VRKPolyGeometric2DPatch& other = *m_Run.segments.GetPatch(next);
      if (other.IsPlane() || other.IsPlanar() || !ComparePatches(m_Run, m_Cylinder, other)) continue;
      if (!LiesOnCylinder(other) || (isFirstPass && HasBetterPartner(other))) continue;
      m_Run.segments.AbsorbPatch(id, next);
      hasGrown = true;
    }
    return hasGrown;
  }

 private:
  bool LiesOnCylinder(const VRKPolyGeometric2DPatch& other) const;
  int CountNewVertices(const VRKRawCollint& facets) const;
  bool IsOfOwnForm(const VRKPolyFreeSurfPatch::SubZone& zone) const;
  bool HasBetterPartner(const VRKPolyGeometric2DPatch& other) const;

  SegmentationRun& m_Run;
  VRKPolyBandPatch& m_Cylinder;
  double m_Tolerance, m_LargestDeviation = 0;
};

// The tolerance is as large as the bulge of the cylinder over its triangles. Between wide ones a chamfer lies
// within it, but much nearer to its cone.
bool CylinderGrowth::IsOfOwnForm(const VRKPolyFreeSurfPatch::SubZone& zone) const {
  // A zone whose corners are up to 0.5 off the cylinder must be within 0.1 of its own form to
  // count. Zones that are on the cylinder to within the exact length are left out first, as the
  // ratio would tell nothing there.
  constexpr double kMuchCloser = 0.2;
  const std::vector<VRKMathPoint> points =
      GetPositions(m_Run.mesh, GetVerticesOfFacets(m_Run.mesh, zone.facets));
  const double distance = GetLargestDistance(m_Cylinder._Form, points);
  return distance > m_Run.lengths.Widen(m_Run.lengths.exact) &&
         GetLargestDistance(zone.form, points) < kMuchCloser * distance;
}

// Those that the cylinder has not yet.
int CylinderGrowth::CountNewVertices(const VRKRawCollint& facets) const {
  const auto isOfCylinder = [&](int facet) {
    return m_Run.segments.GetElementPatch(facet) == m_Cylinder.GetId();
  };
  const VRKRawCollint vertices = GetVerticesOfFacets(m_Run.mesh, facets);
  return static_cast<int>(std::ranges::count_if(vertices, [&](int vertex) {
    return std::ranges::none_of(m_Run.mesh.GetFacetNeighborsOfVertex(vertex), isOfCylinder);
  }));
}

bool CylinderGrowth::LiesOnCylinder(const VRKPolyGeometric2DPatch& other) const {
  constexpr double kEnough = 0.75, kSmooth = 45;  // of the area; degrees
  const VRKRawCollint facets = other.GetElements();
  const FacetDistance most{m_Tolerance, 2 * m_LargestDeviation};
  if (GetShareOnForm(m_Run.data, facets, m_Cylinder._Form, most) < kEnough) return false;
  if (!AreSmoothlyJoined(m_Run, m_Cylinder.GetId(), other.GetId(), kSmooth) ||
      std::ranges::any_of(GetSubZones(other), [&](const auto& zone) { return IsOfOwnForm(zone); }))
    return false;

  // Corners shared with the cylinder are near it anyway and say little about the patch. The
  // division is between integers: 25 triangles need at least 3 new corners, fewer than 10 need
  // one.
  if (CountNewVertices(facets) <= facets.Size() / 10) return false;
  if (HardlyChanges(m_Cylinder.GetNbElements(), facets.Size())) return true;
  VRKRawCollint all = m_Cylinder.GetElements();
  all.Append(facets);
  const PatchShape joined(m_Run, all);
  double sum = 0;
  for (const VRKMathPoint& p : joined.points) sum += GetDistanceFromAxis(m_Cylinder._Form, p);
  // Distances of 9 and 11 also average to a radius of 10, so the mean alone is not enough and the
  // curvatures of the joined patch must agree. Without curvatures the neighbour is refused.
  const double mean = sum / static_cast<double>(joined.points.size());
  const std::vector<QuadricCurvature> curvatures = ComputeCurvatures(joined);
  return std::abs(mean - GetRadii(m_Cylinder._Form).first) < m_Tolerance && !curvatures.empty() &&
         GetShare(curvatures, IsDevelopable) > kMost;
}

bool CylinderGrowth::HasBetterPartner(const VRKPolyGeometric2DPatch& other) const {
  const double diagonal = EstimateDiagonalOfPatch(m_Run, other);
  // Likeness is likeness of size: with diagonals of 10 for this cylinder, 4 for the patch and 5
  // for another cylinder beside it, 1 < 6 and the patch waits. A tie does not hold it back.
  const double difference = std::abs(EstimateDiagonalOfPatch(m_Run, m_Cylinder) - diagonal);
  const VRKRawCollint neighbours = m_Run.segments.GetPatchNeighbors(other.GetId());
  return std::any_of(neighbours.begin(), neighbours.end(), [&](int id) {
    const VRKPolyGeometric2DPatch& partner = *m_Run.segments.GetPatch(id);
    return id != m_Cylinder.GetId() && partner.IsCylinder() &&
           std::abs(EstimateDiagonalOfPatch(m_Run, partner) - diagonal) < difference;
  });
}

}  // namespace

void AnalyseCylinderPatchs(SegmentationRun& run) {
  if (run._AnalysisRound > 1) return;
  bool isFirstPass = true;
  for (bool hasMerged = true; hasMerged; isFirstPass = false) {
    hasMerged = false;
    for (const int id : run.segments.GetPartition().GetSubSets()) {
      auto* cylinder = run.segments.GetPatchOn<CylinderValues>(id);
      if (!cylinder || !cylinder->GetFirstCircle() || !cylinder->GetSecondCircle()) continue;
      const std::vector<QuadricCurvature> curvatures =
          ComputeCurvatures(PatchShape(run, cylinder->GetElements()));
      if (curvatures.empty()) continue;
      // A cylinder that is sound only by its axis, with too few developable points, keeps its form
      // but does not grow. Grow stands before hasMerged in the condition below, as otherwise the
      // first merge of a pass would keep later cylinders from growing.
      if (GetShare(curvatures, IsSaddle) > kMost || !IsSoundCylinder(run, *cylinder, curvatures))
        GiveUpForm(run, id);
      else if (GetShare(curvatures, IsDevelopable) >= kMost)
        hasMerged = CylinderGrowth(run, *cylinder).Grow(isFirstPass) || hasMerged;
    }
  }
}
