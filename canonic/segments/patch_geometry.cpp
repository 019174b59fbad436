/*
 * Measures patches and sets of triangles, and fits forms to them. Many answers take the same path:
 * triangles give vertices, these give positions, and a plane or form is judged by its largest
 * distance from them. Normals and centres of triangles come from the run's tables instead. Only
 * the mean plane and the refitting change a patch, and then only its form; a failed fit leaves
 * that as it was.
 */
#include "segments/patch_geometry.h"

#include "VRKPolySegm_Utilities.h"
#include "kernels/folded_angle.h"
#include "kernels/form_measure.h"
#include "math/inertial_frame.h"
#include "mesh_tools/triangle_walk.h"
#include "segments/patch_topology.h"
#include "system/parallel.h"

std::vector<VRKMathPoint> GetCentres(const SegmentationRun& run, const VRKRawCollint& facets) {
  std::vector<VRKMathPoint> centres;
  centres.reserve(static_cast<std::size_t>(facets.Size()));
  for (const int facet : facets) centres.push_back(run._FacetCenters[facet]);
  return centres;
}

// Every triangle counts alike, whatever its area, so many small ones outweigh a large one.
VRKMathVector GetMeanNormal(const SegmentationRun& run, const VRKRawCollint& facets) {
  VRKMathVector sum;
  for (const int facet : facets) sum += run._FacetNormals[facet];
  return sum.Normalized();
}

void SetMeanPlane(const VRKIPolyMesh& mesh, VRKPolyGeometric2DPatch& patch) {
  if (!patch.IsFlat()) return;
  // The present axis is passed in to settle the side. Without a mean plane the old form stays.
  if (const auto mean = GetMeanPlane(mesh, patch.GetElements(), GetAxis(patch._Form)))
    patch._Form = PlaneValues{mean->GetOrigin(), mean->GetNormal()};
}

double GetUnevenness(const SegmentationRun& run, const VRKRawCollint& facets) {
  const auto plane = GetMeanPlane(run.mesh, facets, {});
  double largest = 0;
  if (plane)
    for (const VRKMathPoint& p : GetPositions(run.mesh, GetVerticesOfFacets(run.mesh, facets)))
      largest = std::max(largest, plane->DistanceTo(p));
  return largest;
}

// The limit grows with the set: a box diagonal of 2000 allows 1, unless the wavy length is larger.
// A set without a mean plane has an unevenness of 0 and passes.
bool IsNearlyFlat(const SegmentationRun& run, const VRKRawCollint& facets) {
  constexpr double kOfExtent = 0.0005;  // waves of large plates
  return GetUnevenness(run, facets) <=
         std::max(run.lengths.wavy, kOfExtent * GetBoxOfFacets(run.mesh, facets).GetDiagonal());
}

namespace {
// What is so much smaller than a plane follows its waves.
bool IsMuchSmaller(double area, double ofPlane) {
  // Against a plane of 100, an area of 4 is much smaller, as 80 < 100, but 5 is not.
  return 20 * area < ofPlane;
}
}  // namespace

bool LieInOnePlane(const SegmentationRun& run, const VRKPolyGeometric2DPatch& p,
                   const VRKPolyGeometric2DPatch& q) {
  // The braces matter: given a list, std::minmax returns copies, while given two arguments it
  // would return references to temporaries that are gone after this line.
  const auto [smaller, larger] = std::minmax({EstimateAreaOfPatch(run, p), EstimateAreaOfPatch(run, q)});
  if (IsMuchSmaller(smaller, larger)) return true;
  VRKRawCollint facets = p.GetElements();
  facets.Append(q.GetElements());
  return IsNearlyFlat(run, facets);
}

std::vector<VRKMathVector> ComputeNormalsVerticesOfPatch(const SegmentationRun& run,
                                                         const VRKRawCollint& facets,
                                                         const VRKRawCollint& vertices) {
  // The result of Find is used unchecked, so the vertices must include every corner of the
  // triangles. Places count from 0 but the list from 1: normals[0] belongs to vertices[1].
  VRKHTable_K_D<int, int> places(vertices.Size());
  for (const int vertex : vertices) places.Insert(vertex, places.Size());
  std::vector<VRKMathVector> normals(static_cast<std::size_t>(vertices.Size()));
  for (const int facet : facets)
    for (const int vertex : run.mesh.GetTriangle(facet))
      normals[*places.Find(vertex)] += run._FacetNormals[facet];
  for (VRKMathVector& normal : normals) normal.Normalize();
  return normals;
}

int ComputeSeedOfPatch(SegmentationRun& run, const VRKPolyGeometric2DPatch& patch) {
  const std::vector<VRKMathPoint> points =
      GetPositions(run.mesh, GetVerticesOfFacets(run.mesh, patch.GetElements()));
  if (points.empty()) return 0;
  return run.GetTriangleTree().GetClosest(GetMeanPoint(points)).triangle;
}

MeshPlace DistancePointToPolyMesh(SegmentationRun& run, const VRKMathPoint& point) {
  const VRKPolyTriangleTree::Closest closest = run.GetTriangleTree().GetClosest(point);
  if (closest.triangle == 0) return {};
  const std::array<int, 3> corners = run.mesh.GetTriangle(closest.triangle);
  const std::array<VRKMathPoint, 3> positions = run.mesh.GetTrianglePositions(closest.triangle);
  const auto [smallest, largest] = std::minmax_element(closest.weights.begin(), closest.weights.end());
  constexpr double kOnEdge = 0.001;
  // A weight near 0 means that the point lies on the opposite edge, where the larger weight marks
  // the nearer end: 0.6, 0.4 and 0 slip to the first corner.
  if (std::abs(*smallest) <= kOnEdge) {
    const auto corner = static_cast<std::size_t>(largest - closest.weights.begin());
    return {corners[corner], closest.triangle, positions[corner]};
  }
  // Inside a triangle the weights do not tell the nearest corner, as it may be long and thin, so
  // distances are compared. The point itself stays where it is.
  const auto nearest =
      std::min_element(positions.begin(), positions.end(), [&](const auto& p, const auto& q) {
        return closest.point.SquareDistanceTo(p) < closest.point.SquareDistanceTo(q);
      });
  return {corners[static_cast<std::size_t>(nearest - positions.begin())], closest.triangle, closest.point};
}

VRKRawCollint ExpandWithNormal(const SegmentationRun& run, int seed, const VRKMathVector& direction) {
  constexpr double kAgreement = 0.5;  // degrees
  // Each triangle is held against the one direction, not against its neighbour, or a gentle bend
  // would be followed: at 0.3 degrees a step from that direction, the second triangle is 0.6 off
  // and stops the walk.
  return VRKWalkTriangles(run.mesh, {seed}, [&](int next) {
    return FoldedAngle(run._FacetNormals[next], direction) < kAgreement;
  });
}

bool AddFacetToCanonicPatch(const SegmentationRun& run, int facet, const VRKPolyGeometric2DPatch& patch) {
  const std::array<VRKMathPoint, 3> points = run.mesh.GetTrianglePositions(facet);
  const auto areWithin = [&](double tolerance) {
    return GetLargestDistance(patch._Form, points) <= tolerance;
  };
  if (patch.IsCurved()) return areWithin(run.lengths.GetTolerance(GetLargestRadius(patch._Form)));
  // Corners this close suffice without asking the normal, which tiny errors can tilt far on a thin
  // triangle.
  if (!patch.IsFlat() || areWithin(run.lengths.Get(0.001))) return true;
  const double degrees = patch.IsPlane() ? run.tolerances._AlignExact : run.tolerances._Align;
  constexpr double kOfSmall = 5;  // times as far
  const bool isSmall = IsMuchSmaller(run._FacetAreas[facet], EstimateAreaOfPatch(run, patch));
  return FoldedAngle(run._FacetNormals[facet], GetAxis(patch._Form)) < degrees &&
         areWithin((isSmall ? kOfSmall : 1) * run.lengths.wavy);
}

std::optional<CanonicForm> FitAnew(const CanonicForm& form, std::span<const VRKMathPoint> positions) {
  const FitPoints points(positions);
  if (const auto* cylinder = std::get_if<CylinderValues>(&form)) return FitCylinder(points, *cylinder);
  if (const auto* sphere = std::get_if<SphereValues>(&form)) return FitSphere(points, *sphere);
  if (const auto* torus = std::get_if<TorusValues>(&form)) return FitTorus(points, *torus);
  if (const auto* cone = std::get_if<TruncatedCone>(&form)) {
    // The fitted cone has no ends; the positions are needed again to cut it to their extent.
    const auto fit = FitCone(points, {cone->centre1, cone->axis, 0});
    return fit ? Truncate(*fit, positions) : std::nullopt;
  }
  // The frame knows only the points, so the new normal may point to the other side than the old
  // one.
  const auto frame = Is<PlaneValues>(form) ? InertialFrame_P(positions) : std::nullopt;
  if (!frame) return std::nullopt;
  return PlaneValues{frame->centroid, frame->axes[2]};
}

void UpdateParametersOfPatch(SegmentationRun& run, int id) {
  constexpr double kSameAxis = 60;  // degrees
  VRKPolyGeometric2DPatch* patch = run.segments.GetPatch(id);
  if (!patch || !(patch->IsCylinder() || patch->IsTorus())) return;
  const VRKRawCollint facets = patch->GetElements();
  const std::vector<VRKMathPoint> points = GetPositions(run.mesh, GetVerticesOfFacets(run.mesh, facets));
  const double before = GetLargestDistance(patch->_Form, points);
  if (before < run.lengths.Get(0.01)) return;
  const auto fit = FitAnew(patch->_Form, points);
  // Written as a negated "less than" so that a distance that is not a number is refused too.
  if (!fit || !(GetLargestDistance(*fit, points) < before)) return;
  // Few vertices fit many forms: where the axis turns, the triangles' centres must agree.
  if (FoldedAngle(GetAxis(patch->_Form), GetAxis(*fit)) > kSameAxis) {
    const std::vector<VRKMathPoint> centres = GetCentres(run, facets);
    const double largest = GetLargestDistance(*fit, centres);
    // Both limits must hold: if the old form misses the centres by 1 and the new first radius is
    // 5, the new one may miss them by 0.5, not by 1.1.
    if (largest > 1.1 * GetLargestDistance(patch->_Form, centres) || largest > GetRadii(*fit).first / 10)
      return;
  }
  patch->_Form = *fit;
}

void UpdateParametersOfPatches(SegmentationRun& run) {
  const VRKRawCollint patches = run.segments.GetPartition().GetSubSets();
  // Patches count from 1, and the end is exclusive. Each task writes only the form of its own
  // patch, so a step added to the update must not touch other patches or move triangles.
  VRKParallelFor(1, patches.Size() + 1, [&](int i) { UpdateParametersOfPatch(run, patches[i]); });
}
