/*
 * Gathers once what the fits need to know of a set of triangles, then derives forms and curvatures
 * from it. The constructor fills the lists from the tables of the run, and the functions below
 * only read them. The cone is solved directly from the normals, while the curvatures go by way of
 * a fitted quadric.
 */
#include "segments/patch_shape.h"

#include "math/inertial_frame.h"
#include "segments/patch_geometry.h"
#include "system/parallel_collect.h"

// Members are initialised in the order of their declaration, and each list is built from earlier
// ones: vertices from facets, then points from vertices. Reordering the declarations would read
// members not yet made.
PatchShape::PatchShape(const SegmentationRun& run, VRKRawCollint givenFacets)
    : facets(std::move(givenFacets)),
      vertices(GetVerticesOfFacets(run.mesh, facets)),
      points(GetPositions(run.mesh, vertices)),
      normals(ComputeNormalsVerticesOfPatch(run, facets, vertices)),
      centres(GetCentres(run, facets)),
      diagonal(GetBoxOfPoints(points).GetDiagonal()),
      unit(run.lengths.unit),
      fitPoints(points) {
  for (const int facet : facets) {
    facetNormals.push_back(run._FacetNormals[facet]);
    area += run._FacetAreas[facet];
  }
}

// Tangent planes of a cone pass through its apex, and their normals lie on a circle round its axis.
std::optional<ConeValues> GetConeOfNormals(const PatchShape& shape) {
  const VRKMathPoint& origin = shape.fitPoints.GetCentre();
  VRKMathNxNFullSymMatrix<3> matrix;
  Eigen::Vector3d right = Eigen::Vector3d::Zero(), apex;
  std::vector<VRKMathPoint> tips;
  for (std::size_t i = 0; i < shape.facetNormals.size(); ++i) {
    const Eigen::Vector3d normal = ToEigen(shape.facetNormals[i]);
    matrix += normal * normal.transpose();
    // The apex x satisfies n · x = n · c for the normal n and centre c of each triangle. Summing
    // these equations gives the least-squares system matrix · x = right, with positions taken from
    // the origin of the fit.
    right += normal.dot(ToEigen(shape.centres[i] - origin)) * normal;
    tips.push_back(VRKMathPoint{} + shape.facetNormals[i]);
  }
  const auto frame = InertialFrame_P(tips);
  // The normals of a cylinder are all square to its axis, so they leave the apex undetermined
  // along it and the matrix can't be solved.
  if (!frame || !matrix.Solve(right, apex)) return std::nullopt;
  const VRKMathVector& axis = frame->axes[2];
  // Seen as points, the unit normals lie on a circle whose plane is as far from zero as the sine
  // of the half angle: a distance of 0.5 gives 30 degrees. Rounding may lift it just above 1,
  // where asin has no value, hence the limit.
  const double sine = std::abs(Dot(frame->centroid - VRKMathPoint{}, axis));
  return ConeValues{origin + ToVector(apex), axis, std::asin(std::min(sine, 1.0))};
}

std::optional<Eigen::Matrix4d> ComputeConic(const PatchShape& shape) {
  return ComputeConic(shape.fitPoints, shape.normals, shape.unit);
}

std::vector<QuadricCurvature> ComputeCurvatures(const PatchShape& shape) {
  const auto quadric = ComputeConic(shape);
  if (!quadric) return {};
  return VRKParallelCollect<QuadricCurvature>(
      0, static_cast<int>(shape.points.size()), [&](int i, std::vector<QuadricCurvature>& curvatures) {
        curvatures.push_back(EvalCurvature(*quadric, shape.fitPoints, shape.points[i]));
      });
}
