#include "VRKPolyKDTree.h"
#include "kernels/form_judge.h"
#include "kernels/height_remainders.h"
#include "mesh/facet_geometry.h"
#include "part_surface/exactness.h"
#include "recognition/face_candidates.h"

namespace {

// The half of the vertices that stands farthest from the borders.
std::vector<VRKMathPoint> GetMiddle(const FaceRecognition& state) {
  std::vector<VRKMathPoint> border;
  for (const VRKRawCollint& hole : state._Holes)
    for (const int v : hole) border.push_back(state._Points[v - 1]);
  if (border.empty()) return {};
  VRKPolyKDTree tree;
  tree.Build(border, 60);
  std::vector<std::pair<double, std::size_t>> byDepth;
  std::vector<int> nearest;
  for (std::size_t i = 0; i < state._Points.size(); ++i) {
    tree.FindKNearestNeighbors(state._Points[i], 1, nearest);
    byDepth.emplace_back(state._Points[i].SquareDistanceTo(border[nearest.at(0)]), i);
  }
  std::sort(byDepth.begin(), byDepth.end(), std::greater());
  std::vector<VRKMathPoint> middle;
  for (std::size_t k = 0; k < byDepth.size() / 2; ++k) middle.push_back(state._Points[byDepth[k].second]);
  return middle;
}

// Of the triangles with all corners within the tolerance.
double GetShareOfArea(const FaceRecognition& state, const CanonicForm& form, double tolerance) {
  double near = 0, all = 0;
  for (const int t : state._Triangles) {
    const auto corners = state._Mesh->GetTrianglePositions(t);
    const double area = VRKFacetDoubledArea(corners).Norm();
    all += area;
    if (GetLargestDistance(form, corners) <= tolerance) near += area;
  }
  return near / all;
}

// The middle of a round along a rim lies in a plane, too, but leans across it. The normals of vertices tell,
// which noise turns less than triangles.
bool FacesAsItsPlane(const FaceRecognition& state, const PlaneValues& plane, double tolerance) {
  constexpr double kAlike = 0.97;  // mean cosine; of 14 degrees
  double sum = 0, count = 0;
  for (std::size_t i = 0; i < state._Points.size(); ++i) {
    if (GetDistance(plane, state._Points[i]) > tolerance) continue;
    sum += std::abs(Dot(state._Normals[i], plane.normal));
    ++count;
  }
  return sum >= kAlike * count;
}

}  // namespace

bool DetectPlaneWithRims(FaceRecognition& state) {
  constexpr std::size_t kFewest = 50;  // vertices that tell a noise
  constexpr double kMostOfArea = 0.5;
  constexpr double kSlightBend = 0.8;  // of the noise; an arch that rises by six times as much bends so
  const std::vector<VRKMathPoint> middle = GetMiddle(state);
  const auto mean = middle.size() >= kFewest ? FindMeanPlane(middle) : std::nullopt;
  if (!mean) return false;
  const PlaneValues plane{mean->GetOrigin(), mean->GetNormal()};
  const double noise = MeasureNoiseOfFlat(state, middle, plane.normal);
  const double tolerance = GetPlaneTolerance(state, noise);
  const bool isFlat =
      GetBend(middle, plane.normal) <= std::max(kSlightBend * noise, kRounded * state._BoxDiagonal) &&
      GetLargestDistance(plane, state._Points) <= kFarthestFromForm * state._BoxDiagonal &&
      GetShareOfArea(state, plane, tolerance) >= kMostOfArea && FacesAsItsPlane(state, plane, tolerance);
  return isFlat && Accept(state, plane);
}
