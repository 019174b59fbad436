#include "segments/patch_geometry.h"

#include "VRKPolySegm_Utilities.h"
#include "kernels/folded_angle.h"
#include "kernels/form_distances.h"
#include "kernels/form_fits.h"
#include "math/inertial_frame.h"

VRKRawCollint GetVerticesOfFacets(const VRKIPolyMesh& mesh, const VRKRawCollint& facets) {
  VRKRawCollint vertices;
  vertices.Reserve(3 * facets.Size());
  for (const int facet : facets)
    for (const int vertex : mesh.GetTriangle(facet)) vertices.Append(vertex);
  vertices.RemoveDuplicates();
  return vertices;
}

std::vector<VRKMathPoint> GetPositions(const VRKIPolyMesh& mesh, const VRKRawCollint& vertices) {
  std::vector<VRKMathPoint> positions;
  positions.reserve(static_cast<std::size_t>(vertices.Size()));
  for (const int vertex : vertices) positions.push_back(mesh.GetVertexPosition(vertex));
  return positions;
}

VRKMathPoint GetMeanPoint(std::span<const VRKMathPoint> points) {
  if (points.empty()) return {};
  VRKMathVector sum;
  for (const VRKMathPoint& p : points) sum += p - points.front();
  return points.front() + sum / static_cast<double>(points.size());
}

VRKMathVector GetMeanNormal(const SegmentationRun& run, const VRKRawCollint& facets) {
  VRKMathVector sum;
  for (const int facet : facets) sum += run._FacetNormals[facet];
  return sum.Normalized();
}

std::optional<VRKMathPlane> GetMeanPlane(const VRKIPolyMesh& mesh, const VRKRawCollint& facets,
                                         const VRKMathVector& side) {
  const auto frame = InertialFrame_P(GetPositions(mesh, GetVerticesOfFacets(mesh, facets)));
  if (!frame || !(frame->variances[1] > 0)) return std::nullopt;
  const auto& [first, second, normal] = frame->axes;
  return VRKMathPlane(frame->centroid, first, Dot(normal, side) < 0 ? -second : second);
}

void SetMeanPlane(const VRKIPolyMesh& mesh, VRKPolyGeometric2DPatch& patch) {
  if (!patch.IsPlane() && !patch.IsPlanar()) return;
  const auto mean = GetMeanPlane(mesh, patch.GetElements(), GetPlaneNormal(patch));
  if (!mean) return;
  if (patch.IsPlane()) {
    static_cast<VRKPolyPlanePatch&>(patch)._Plane = *mean;
  } else {
    auto& planar = static_cast<VRKPolyPlanarPatch&>(patch);
    planar._Point = mean->GetOrigin();
    planar._Normal = mean->GetNormal();
  }
}

VRKMathVector GetPlaneNormal(const VRKPolyGeometric2DPatch& patch) {
  if (patch.IsPlane()) return static_cast<const VRKPolyPlanePatch&>(patch)._Plane.GetNormal();
  if (patch.IsPlanar()) return static_cast<const VRKPolyPlanarPatch&>(patch)._Normal;
  return {};
}

std::vector<VRKMathVector> ComputeNormalsVerticesOfPatch(const SegmentationRun& run,
                                                         const VRKRawCollint& facets) {
  VRKHTable_K_D<int, int> places(3 * facets.Size());
  std::vector<VRKMathVector> normals;
  for (const int facet : facets)
    for (const int vertex : run.mesh.GetTriangle(facet)) {
      if (places.Insert(vertex, static_cast<int>(normals.size()))) normals.emplace_back();
      normals[places.Locate(vertex)] += run._FacetNormals[facet];
    }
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
  if (std::abs(*smallest) <= kOnEdge) {
    const auto corner = static_cast<std::size_t>(largest - closest.weights.begin());
    return {corners[corner], closest.triangle, positions[corner]};
  }
  const auto nearest =
      std::min_element(positions.begin(), positions.end(), [&](const auto& p, const auto& q) {
        return closest.point.SquareDistanceTo(p) < closest.point.SquareDistanceTo(q);
      });
  return {corners[static_cast<std::size_t>(nearest - positions.begin())], closest.triangle, closest.point};
}

VRKRawCollint ExpandWithNormal(const SegmentationRun& run, int seed, const VRKMathVector& direction) {
  constexpr double kAgreement = 0.5;  // degrees
  VRKRawCollint found{seed};
  VRKMapOfIntToInt isMet;
  isMet.Insert(seed, 1);
  for (int i = 1; i <= found.Size(); ++i)
    for (const int neighbour : run.mesh.GetTriangleNeighbors(found[i]))
      if (neighbour != 0 && isMet.Insert(neighbour, 1) &&
          FoldedAngle(run._FacetNormals[neighbour], direction) < kAgreement)
        found.Append(neighbour);
  return found;
}

namespace {

bool IsFlatFit(const std::array<VRKMathPoint, 3>& points, const VRKMathVector& facetNormal,
               const VRKMathPoint& origin, const VRKMathVector& normal, double angle) {
  const bool isOnPlane = std::all_of(points.begin(), points.end(), [&](const VRKMathPoint& p) {
    return DistanceToPlane(p, origin, normal) < 0.001;
  });
  return isOnPlane || FoldedAngle(facetNormal, normal) < angle;
}

}  // namespace

double GetLargestDistance(const VRKPolyGeometric2DPatch& patch, std::span<const VRKMathPoint> points) {
  double largest = 0;
  for (const VRKMathPoint& p : points) largest = std::max(largest, patch.DistanceToPoint(p));
  return largest;
}

bool AddFacetToCanonicPatch(const SegmentationRun& run, int facet, const VRKPolyGeometric2DPatch& patch) {
  const std::array<VRKMathPoint, 3> points = run.mesh.GetTrianglePositions(facet);
  const VRKPolyCanonicTolerances& tolerances = run.options._Tolerances;
  const auto isWithin = [&](double radius) {
    const double tolerance = std::min(radius / 100, 0.1);
    return std::all_of(points.begin(), points.end(),
                       [&](const VRKMathPoint& p) { return patch.DistanceToPoint(p) <= tolerance; });
  };
  switch (patch.GetPatchType()) {
    case VRKPolyGeometric2DPatch::Plane: {
      const VRKMathPlane& plane = static_cast<const VRKPolyPlanePatch&>(patch)._Plane;
      return IsFlatFit(points, run._FacetNormals[facet], plane.GetOrigin(), plane.GetNormal(),
                       tolerances._AlignExact);
    }
    case VRKPolyGeometric2DPatch::Planar: {
      const auto& planar = static_cast<const VRKPolyPlanarPatch&>(patch);
      return IsFlatFit(points, run._FacetNormals[facet], planar._Point, planar._Normal, tolerances._Align);
    }
    case VRKPolyGeometric2DPatch::Cylinder:
      return isWithin(static_cast<const VRKPolyCylinderPatch&>(patch)._Radius);
    case VRKPolyGeometric2DPatch::Cone: {
      const auto& cone = static_cast<const VRKPolyConePatch&>(patch);
      return isWithin(std::max(cone._FirstRadius, cone._SecondRadius));
    }
    case VRKPolyGeometric2DPatch::Torus: {
      const auto& torus = static_cast<const VRKPolyTorusPatch&>(patch);
      return isWithin(std::max(torus._MinorRadius, torus._MajorRadius));
    }
    default:
      return true;
  }
}

namespace {

template <class Distance>
double GetLargest(std::span<const VRKMathPoint> points, Distance&& distance) {
  double largest = 0;
  for (const VRKMathPoint& p : points) largest = std::max(largest, distance(p));
  return largest;
}

// The new form is nearer to the vertices. When its axis has turned by more than 60 degrees, the triangles'
// centres must agree: few vertices fit many forms.
template <class Distance, class NewDistance>
bool IsBetterFit(const SegmentationRun& run, const VRKRawCollint& facets,
                 std::span<const VRKMathPoint> vertices, Distance&& distance, NewDistance&& newDistance,
                 double turn, double newRadius) {
  if (!(GetLargest(vertices, newDistance) < GetLargest(vertices, distance))) return false;
  if (turn <= 60) return true;
  std::vector<VRKMathPoint> centres;
  for (const int facet : facets) centres.push_back(run._FacetCenters[facet]);
  const double largest = GetLargest(centres, newDistance);
  return largest <= 1.1 * GetLargest(centres, distance) && largest <= newRadius / 10;
}

}  // namespace

void UpdateParametersOfPatch(SegmentationRun& run, int id) {
  constexpr double kGoodEnough = 0.01;
  const VRKPolyGeometric2DPatch* patch = run.segments.GetPatch(id);
  if (!patch || !(patch->IsCylinder() || patch->IsTorus())) return;
  const VRKRawCollint facets = patch->GetElements();
  const std::vector<VRKMathPoint> points = GetPositions(run.mesh, GetVerticesOfFacets(run.mesh, facets));
  const auto distance = [&](const VRKMathPoint& p) { return patch->DistanceToPoint(p); };
  if (GetLargest(points, distance) < kGoodEnough) return;

  if (auto* cylinder = run.segments.GetPatchAs<VRKPolyCylinderPatch>(id)) {
    const auto fit = FitCylinder(FitPoints(points), {cylinder->_Centre, cylinder->_Axis, cylinder->_Radius});
    if (!fit) return;
    const auto newDistance = [&](const VRKMathPoint& p) {
      return DistanceToCylinder(p, fit->radius, fit->point, fit->axis);
    };
    const double turn = FoldedAngle(cylinder->_Axis, fit->axis);
    if (!IsBetterFit(run, facets, points, distance, newDistance, turn, fit->radius)) return;
    cylinder->_Radius = fit->radius;
    cylinder->_Centre = fit->point;
    cylinder->_Axis = fit->axis;
  } else if (auto* torus = run.segments.GetPatchAs<VRKPolyTorusPatch>(id)) {
    const auto fit =
        FitTorus(FitPoints(points), {torus->_Centre, torus->_Axis, torus->_MinorRadius, torus->_MajorRadius});
    if (!fit) return;
    const auto newDistance = [&](const VRKMathPoint& p) {
      return DistanceToTorus(p, fit->minor, fit->major, fit->centre, fit->axis);
    };
    const double turn = FoldedAngle(torus->_Axis, fit->axis);
    if (!IsBetterFit(run, facets, points, distance, newDistance, turn, fit->minor)) return;
    torus->_MinorRadius = fit->minor;
    torus->_MajorRadius = fit->major;
    torus->_Centre = fit->centre;
    torus->_Axis = fit->axis;
  }
}
