#include "kernels/folded_angle.h"
#include "part_surface/exactness.h"
#include "segmentation_steps/patch_type.h"
#include "segmentation_steps/start_circles.h"
#include "segmentation_steps/steps.h"
#include "segments/patch_comparison.h"
#include "segments/patch_geometry.h"
#include "segments/patch_topology.h"
#include "segments/surface_on_form.h"

namespace {

constexpr double kMostArea = 1.01;  // of the patch that takes another one in

// What a patch's form tells about the search for its neighbours.
struct Expansion {
  TypeRequest request;
  double coneAngle = 90;  // between its sides and the plane across the axis, degrees
};

std::optional<Expansion> GetExpansion(const VRKPolyGeometric2DPatch& patch) {
  Expansion expansion;
  expansion.request.areaRatio = 1000;
  const CanonicForm form = GetTrueForm(patch._Form);
  expansion.request.sphere = Is<SphereValues>(form);
  expansion.request.torus = false;  // tori grow out of cylinders by GrowTori
  expansion.request.cylinder = expansion.request.cone = !expansion.request.sphere;
  if (const auto* cylinder = std::get_if<CylinderValues>(&form)) {
    expansion.request.circles = {{cylinder->radius, cylinder->point, cylinder->axis}};
  } else if (const auto* cone = std::get_if<TruncatedCone>(&form)) {
    expansion.coneAngle =
        std::atan2(cone->centre1.DistanceTo(cone->centre2), std::abs(cone->radius2 - cone->radius1)) *
        VRKRadianToDegree;
    expansion.request.circles = {{cone->radius1, cone->centre1, cone->axis},
                                 {cone->radius2, cone->centre2, cone->axis}};
  } else if (!expansion.request.sphere) {
    return std::nullopt;
  }
  return expansion;
}

class Expander {
 public:
  explicit Expander(SegmentationRun& run) : m_Run(run) {}

  // Takes in what continues the patch. Gives the last patch made, 0 for none.
  int Expand(int id);

 private:
  bool Continues(const VRKPolyGeometric2DPatch& patch, const VRKPolyGeometric2DPatch& other,
                 double coneAngle) const;
  bool KeepsForm(const VRKPolyGeometric2DPatch& patch, const VRKPolyGeometric2DPatch& other) const;
  int Join(int id, int other);

  SegmentationRun& m_Run;
  FacetDistance m_Own;    // the largest of the patch before it takes in others
  double m_Rounding = 0;  // of the coordinates there
};

// Together with what continues it, a patch lies on its form about as closely as alone. A plain tolerance
// would take in the first strip of every fillet. Twice the distance each time would end nowhere: on a free
// form a cylinder would swallow hills and valleys.
double GetAccuracy(const SegmentationRun& run, const VRKPolyGeometric2DPatch& patch) {
  const double own = GetLargestDistances(run, patch).ofVertices;
  const double rounding = kRounded * EstimateDiagonalOfPatch(run, patch);
  if (run.lengths.noise == 0 && own <= rounding) return rounding;
  return std::max({run.lengths.Widen(run.lengths.exact / 4), own,
                   std::min(2 * own, run.lengths.GetTolerance(GetLargestRadius(patch._Form)))});
}

bool Expander::Continues(const VRKPolyGeometric2DPatch& patch, const VRKPolyGeometric2DPatch& other,
                         double coneAngle) const {
  constexpr double kSmooth = 45;  // degrees
  if (EstimateAreaOfPatch(m_Run, other) > kMostArea * EstimateAreaOfPatch(m_Run, patch)) return false;
  const VRKRawCollint facets = other.GetElements();
  const double farthest =
      m_Own.ofCentre + m_Run.lengths.Widen(std::min(m_Own.ofCentre / 10, 0.1 * m_Run.lengths.unit));
  const double leastAngle = std::min(coneAngle / 2, 30.0);
  const VRKMathVector axis = GetAxis(GetTrueForm(patch._Form));
  int nbNear = 0, nbAcross = 0;
  for (const int facet : facets) {
    if (m_Run._ExtractedPlaneFacets.Find(facet)) return false;
    nbNear += GetDistance(patch._Form, m_Run._FacetCenters[facet]) <= farthest;
    nbAcross += FoldedAngle(m_Run._FacetNormals[facet], axis) > leastAngle;
  }
  return 2 * nbNear >= facets.Size() && 2 * nbAcross >= facets.Size() &&
         AreSmoothlyJoined(m_Run, patch.GetId(), other.GetId(), kSmooth);
}

// Another fit would give the same form: the other patch lies exactly on it, or is a speck that lies on it
// within the noise, or without noise as closely as the patch itself. The latter is off its form where flat
// triangles were cut in many.
bool Expander::KeepsForm(const VRKPolyGeometric2DPatch& patch, const VRKPolyGeometric2DPatch& other) const {
  constexpr double kSpeck = 0.1;  // of the patch's area
  const bool isSpeck = EstimateAreaOfPatch(m_Run, other) < kSpeck * EstimateAreaOfPatch(m_Run, patch);
  const double within = isSpeck ? m_Run.lengths.Widen(m_Rounding) : m_Rounding,
               farthest = isSpeck && m_Run.lengths.noise == 0 ? std::max(within, m_Own.ofVertices) : within;
  const VRKRawCollint facets = other.GetElements();
  const std::vector<VRKMathPoint> points = GetPositions(m_Run.mesh, GetVerticesOfFacets(m_Run.mesh, facets));
  return GetLargestDistance(patch._Form, points) <= farthest &&
         GetLargestDistance(patch._Form, GetCentres(m_Run, facets)) <= m_Own.ofCentre + within;
}

int Expander::Join(int id, int otherId) {
  VRKPolySegmentManager& segments = m_Run.segments;
  const VRKPolyGeometric2DPatch &patch = *segments.GetPatch(id), &other = *segments.GetPatch(otherId);
  if (KeepsForm(patch, other)) {
    segments.AbsorbPatch(id, otherId);
    return id;
  }
  TypeRequest request = GetExpansion(patch)->request;
  if (other.IsCylinder()) {
    const TypeRequest ofOther = GetExpansion(other)->request;
    request.circles.insert(request.circles.begin(), ofOther.circles.begin(), ofOther.circles.end());
  }
  request.circles = ComputeInitForNewton(m_Run, id, std::move(request.circles));
  constexpr std::size_t kMostOnCoarseMesh = 10;
  if (m_Run.options._CoarseMeshSet && request.circles.size() > kMostOnCoarseMesh)
    request.circles.resize(kMostOnCoarseMesh);

  request.isLate = m_Run._LateStages;
  request.largestChange = m_Run._BandTolerance;
  request.grown = patch._Form;
  request.grownDistance = m_Own.ofCentre;
  request.others = GetPositions(m_Run.mesh, GetVerticesOfFacets(m_Run.mesh, other.GetElements()));
  request.farthest = GetAccuracy(m_Run, patch);
  // The rings of a wall and of one strip beside it lie on a torus as well, which bulges far over the wall.
  request.farthestCentre = std::max(m_Run.lengths.Widen(m_Run.lengths.exact / 4), 2 * m_Own.ofCentre);
  VRKRawCollint facets = patch.GetElements();
  facets.Append(other.GetElements());
  const int joined = DetectTypeOfPatch(m_Run, PatchShape(m_Run, facets), request);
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
  constexpr double kRounding = 1e-9;  // of the patch's extent, also where its form is carried on beyond it
  m_Own = GetLargestDistances(m_Run, patch);
  const double diagonal = EstimateDiagonalOfPatch(m_Run, patch);
  m_Rounding = kRounding * diagonal;
  if (m_Run.lengths.noise == 0 && m_Own.ofVertices <= kRounded * diagonal)  // exact but for its digits
    m_Rounding = std::max(m_Rounding, 2 * m_Own.ofVertices);
  VRKRawCollint candidates;
  for (const int next : segments.GetPatchNeighbors(id))
    if (Continues(patch, *segments.GetPatch(next), expansion->coneAngle)) candidates.Append(next);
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
