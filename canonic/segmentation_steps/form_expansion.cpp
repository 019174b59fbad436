#include "kernels/folded_angle.h"
#include "segmentation_steps/patch_type.h"
#include "segmentation_steps/start_circles.h"
#include "segmentation_steps/steps.h"
#include "segments/patch_comparison.h"
#include "segments/patch_geometry.h"
#include "segments/patch_topology.h"

namespace {

constexpr double kLargestTolerance = 0.1;
constexpr double kMostArea = 1.01;  // of the patch that takes another one in

InitialCircle MakeStart(double radius, const VRKMathPoint& centre, const VRKMathVector& axis) {
  return {radius, centre, axis, std::min(radius / 100, kLargestTolerance)};
}

// What a patch's kind tells about the search for its neighbours.
struct Expansion {
  TypeRequest request;
  VRKMathVector axis;     // zero for a sphere
  double coneAngle = 90;  // between its sides and the plane across the axis, degrees
  std::vector<InitialCircle> starts;
};

std::optional<Expansion> GetExpansion(const VRKPolyGeometric2DPatch& patch) {
  Expansion expansion;
  expansion.request.areaRatio = 1000;
  expansion.request.sphere = false;
  if (patch.IsCylinder()) {
    const auto& cylinder = static_cast<const VRKPolyCylinderPatch&>(patch);
    expansion.axis = cylinder._Axis;
    expansion.starts = {MakeStart(cylinder._Radius, cylinder._Centre, cylinder._Axis)};
    return expansion;
  }
  if (patch.IsCone()) {
    const auto& cone = static_cast<const VRKPolyConePatch&>(patch);
    expansion.axis = cone._Axis;
    expansion.coneAngle = std::atan2(cone._FirstPoint.DistanceTo(cone._SecondPoint),
                                     std::abs(cone._SecondRadius - cone._FirstRadius)) *
                          VRKRadianToDegree;
    expansion.starts = {MakeStart(cone._FirstRadius, cone._FirstPoint, cone._Axis),
                        MakeStart(cone._SecondRadius, cone._SecondPoint, cone._Axis)};
    return expansion;
  }
  if (patch.IsTorus()) {
    const auto& torus = static_cast<const VRKPolyTorusPatch&>(patch);
    if (torus._MajorRadius >= std::max(torus._MinorRadius, torus._MajorRadius) / 100) return std::nullopt;
    expansion.request = {false, false, true, 1000};
    return expansion;
  }
  return std::nullopt;
}

class Expander {
 public:
  explicit Expander(SegmentationRun& run) : m_Run(run) {}

  // Takes in what continues the patch. Gives the last patch made, 0 for none.
  int Expand(int id);

 private:
  bool Continues(const VRKPolyGeometric2DPatch& patch, const VRKPolyGeometric2DPatch& other,
                 const Expansion& expansion) const;
  int Join(int id, int other);

  SegmentationRun& m_Run;
};

// Together with what continues it, a patch lies on its form about as closely as alone. A plain tolerance
// would take in the first strip of every fillet.
double GetAccuracy(const SegmentationRun& run, const VRKPolyGeometric2DPatch& patch) {
  const std::vector<VRKMathPoint> points =
      GetPositions(run.mesh, GetVerticesOfFacets(run.mesh, patch.GetElements()));
  return std::max(run.options._Tolerances._Exact / 4, 2 * GetLargestDistance(patch, points));
}

bool Expander::Continues(const VRKPolyGeometric2DPatch& patch, const VRKPolyGeometric2DPatch& other,
                         const Expansion& expansion) const {
  constexpr double kSmooth = 45;  // degrees
  if (EstimateAreaOfPatch(m_Run, other) > kMostArea * EstimateAreaOfPatch(m_Run, patch)) return false;
  const VRKRawCollint facets = other.GetElements();
  const double largest = m_Run._CurrentMaxDist, tolerance = std::min(largest / 10, kLargestTolerance);
  const double leastAngle = std::min(expansion.coneAngle / 2, 30.0);
  int nbNear = 0, nbAcross = 0;
  for (const int facet : facets) {
    if (m_Run._ExtractedPlaneFacets.Find(facet)) return false;
    nbNear += patch.DistanceToPoint(m_Run._FacetCenters[facet]) <= largest + tolerance;
    nbAcross += FoldedAngle(m_Run._FacetNormals[facet], expansion.axis) > leastAngle;
  }
  return 2 * nbNear >= facets.Size() && 2 * nbAcross >= facets.Size() &&
         AreSmoothlyJoined(m_Run, patch.GetId(), other.GetId(), kSmooth);
}

int Expander::Join(int id, int otherId) {
  VRKPolySegmentManager& segments = m_Run.segments;
  const VRKPolyGeometric2DPatch &patch = *segments.GetPatch(id), &other = *segments.GetPatch(otherId);
  Expansion expansion = *GetExpansion(patch);
  m_Run._Inits.clear();
  if (other.IsCylinder()) m_Run._Inits = GetExpansion(other)->starts;
  m_Run._Inits.insert(m_Run._Inits.end(), expansion.starts.begin(), expansion.starts.end());
  ComputeInitForNewton(m_Run, id);
  constexpr std::size_t kMostOnCoarseMesh = 10;
  if (m_Run.options._CoarseMeshSet && m_Run._Inits.size() > kMostOnCoarseMesh)
    m_Run._Inits.resize(kMostOnCoarseMesh);

  m_Run._CurrentPatch = id;
  expansion.request.others = GetPositions(m_Run.mesh, GetVerticesOfFacets(m_Run.mesh, other.GetElements()));
  expansion.request.farthest = GetAccuracy(m_Run, patch);
  // The rings of a wall and of one strip beside it lie on a torus as well, which bulges far over the wall.
  expansion.request.farthestCentre =
      std::max(m_Run.options._Tolerances._Exact / 4, 2 * m_Run._CurrentMaxDist);
  VRKRawCollint facets = patch.GetElements();
  facets.Append(other.GetElements());
  const int joined = DetectTypeOfPatch(m_Run, PatchShape(m_Run, facets), expansion.request);
  if (joined == 0) return 0;
  segments.RemovePatch(id);
  segments.RemovePatch(otherId);
  return joined;
}

int Expander::Expand(int id) {
  constexpr int kMostOnCoarseMesh = 10;
  VRKPolySegmentManager& segments = m_Run.segments;
  if (!segments.IsPatchRegistred(id)) return 0;
  const VRKPolyGeometric2DPatch& patch = *segments.GetPatch(id);
  const auto expansion = GetExpansion(patch);
  if (!expansion) return 0;
  m_Run._CurrentMaxDist = GetLargestDistance(patch, PatchShape(m_Run, patch.GetElements()).centres);
  VRKRawCollint candidates;
  for (const int next : segments.GetPatchNeighbors(id))
    if (Continues(patch, *segments.GetPatch(next), *expansion)) candidates.Append(next);
  if (m_Run.options._CoarseMeshSet && candidates.Size() > kMostOnCoarseMesh) return 0;

  int last = 0;
  for (const int next : candidates) {
    const int current = last != 0 ? last : id;
    if (!GetExpansion(*segments.GetPatch(current))) break;  // it has become a plane
    if (const int joined = Join(current, next)) last = joined;
  }
  return last;
}

}  // namespace

void NewMethodForExpandCanonicsForms(SegmentationRun& run) {
  Expander expander(run);
  for (VRKRawCollint work = run.segments.GetPartition().GetSubSets(), next; work.Size() > 0;
       work = std::exchange(next, {}))
    for (const int id : work)
      if (const int grown = expander.Expand(id)) next.Append(grown);
}
