/*
 * Finds circles through three vertices of a patch, as starts for fitting its form.
 * ComputeInitForNewton takes them from neighbouring corners of the border, while
 * FoundInitForDetectTorus tries the middle of the patch first and the border only when that yields
 * nothing. Both rely on FitCircle to refuse triples without a usable circle.
 */
#include "segmentation_steps/start_circles.h"

#include "kernels/folded_angle.h"
#include "recognition/corners.h"
#include "segments/patch_geometry.h"
#include "segments/patch_topology.h"

namespace {

constexpr double kLargestRadius = 1000;

// The loops of the patch's border without the vertices between their corners, starting at the sharpest one.
std::vector<VRKRawCollint> GetCornersOfBorder(SegmentationRun& run, int id) {
  constexpr double kAligned = 15;  // degrees
  UpdatePatchTopologyBqv(run, id);
  std::vector<VRKRawCollint> loops;
  for (const VRKRawCollint& loop : run.segments.GetPatch(id)->GetContour().GetLoops()) {
    VRKRawCollint& corners = loops.emplace_back();
    // Places count from 0 and the loop from 1.
    for (const std::size_t place : FindCorners(GetPositions(run.mesh, loop), kAligned))
      corners.Append(loop[static_cast<int>(place) + 1]);
    const std::vector<VRKMathPoint> p = GetPositions(run.mesh, corners);
    // The turn between two sides belongs to the corner they share, p[k - 1]. The first and last
    // corners are not measured, and with fewer than three corners the order stays.
    std::size_t sharpest = 0;
    double largest = 0;
    for (std::size_t k = 2; k < p.size(); ++k)
      if (const double turn = FoldedAngle(p[k - 1] - p[k - 2], p[k] - p[k - 1]); turn > largest) {
        largest = turn;
        sharpest = k - 1;
      }
    // The callers take three corners in a row without wrapping round, so the first corner is never
    // the middle of a triple. Putting the sharpest one there keeps circles from being laid round
    // it.
    std::rotate(corners.begin(), corners.begin() + static_cast<std::ptrdiff_t>(sharpest), corners.end());
  }
  return loops;
}

std::optional<InitialCircle> FitCircle(const SegmentationRun& run, int a, int b, int c) {
  VRKPolyCircleChain chain(&run.data);
  for (const int vertex : {a, b, c}) chain.AddVertex(vertex);
  bool isCircle = false;
  // Written as a negated comparison so that a radius that is not a number is refused too.
  if (chain.Fit(run.tolerances, isCircle) < 0 || !isCircle ||
      !(chain._Radius <= kLargestRadius * run.lengths.largeUnit))
    return std::nullopt;
  // The last value is the larger distance at the middles of the two edges: three points alone
  // always lie on their circle, but the straight edges between them may stray from it.
  return InitialCircle{chain._Radius, chain._Centre, chain._Axis,
                       std::max(chain.DistanceToEdgeMiddle(a, b), chain.DistanceToEdgeMiddle(b, c))};
}

}  // namespace

std::vector<InitialCircle> ComputeInitForNewton(SegmentationRun& run, int id,
                                                std::vector<InitialCircle> circles) {
  constexpr double kCorner = 60;  // degrees
  constexpr std::size_t kMany = 10;
  for (const VRKRawCollint& corners : GetCornersOfBorder(run, id)) {
    const std::vector<VRKMathPoint> p = GetPositions(run.mesh, corners);
    for (int k = 3; k <= corners.Size(); ++k) {
      // Positions count from 0 and corners from 1: for k = 3, p[0], p[1] and p[2] belong to
      // corners 1, 2 and 3. A triple that turns by more than 60 degrees is skipped.
      if (FoldedAngle(p[k - 2] - p[k - 3], p[k - 1] - p[k - 2]) > kCorner) continue;
      if (const auto circle = FitCircle(run, corners[k - 2], corners[k - 1], corners[k]))
        circles.push_back(*circle);
      // Circles passed in by the caller count as well. This leaves only the current loop, so each
      // later one can still add a single circle.
      if (circles.size() > kMany) break;
    }
  }
  return circles;
}

namespace {

// The corners of the triangle nearest to the patch's middle, and their neighbours.
VRKRawCollint GetVerticesOfMiddle(SegmentationRun& run, int id) {
  const int seed = ComputeSeedOfPatch(run, *run.segments.GetPatch(id));
  if (seed == 0) return {};
  VRKRawCollint vertices, neighbours;
  for (const int corner : run.mesh.GetTriangle(seed)) vertices.Append(corner);
  for (const int corner : run.mesh.GetTriangle(seed)) {
    neighbours.RemoveAll();
    run.mesh.GetVertexNeighborsOfVertex(corner, neighbours);
    vertices.Append(neighbours);
  }
  // The corners of a triangle are neighbours of each other and come up repeatedly; left in, they
  // would make the caller offer the same triples again.
  vertices.RemoveDuplicates();
  return vertices;
}

class TorusStarts {
 public:
  TorusStarts(const SegmentationRun& run, double sphereRadius) : m_Run(run), m_SphereRadius(sphereRadius) {}

  void Offer(int a, int b, int c) {
    const auto circle = FitCircle(m_Run, a, b, c);
    if (!circle || !IsWanted(circle->radius)) return;
    // Of circles with nearly the same radius the first one stays. Beside a known 10, a new 10.5 is
    // dropped, as 0.5 is less than 1.05, and a new 12 is kept.
    const bool isKnown = std::any_of(found.begin(), found.end(), [&](const InitialCircle& other) {
      return std::abs(other.radius - circle->radius) < circle->radius / 10;
    });
    if (!isKnown) found.push_back(*circle);
  }

  std::vector<InitialCircle> found;

 private:
  // With a sphere of radius 30, early stages accept radii from 10 to 60, if they are also within
  // 100 large units. Late stages accept whatever FitCircle lets through.
  bool IsWanted(double radius) const {
    constexpr double kLargestEarly = 100;
    return m_Run._LateStages || (radius >= m_SphereRadius / 3 && radius <= 2 * m_SphereRadius &&
                                 radius <= kLargestEarly * m_Run.lengths.largeUnit);
  }

  const SegmentationRun& m_Run;
  double m_SphereRadius;
};

}  // namespace

std::vector<InitialCircle> FoundInitForDetectTorus(SegmentationRun& run, int id, double sphereRadius) {
  TorusStarts starts(run, sphereRadius);
  const VRKRawCollint middle = GetVerticesOfMiddle(run, id);
  // Both ways round a path make one circle, so the second end comes after the first.
  for (int i = 1; i <= middle.Size(); ++i)
    for (int j = 1; j <= middle.Size(); ++j) {
      if (j == i || !run.mesh.IsEdge(middle[i], middle[j])) continue;
      // The ends of the path must not share an edge, or the three vertices would close a triangle
      // instead of leading on across the mesh. The path 2, 5, 7 is met from 2 but not again from
      // 7.
      for (int k = i + 1; k <= middle.Size(); ++k)
        if (k != j && run.mesh.IsEdge(middle[j], middle[k]) && !run.mesh.IsEdge(middle[i], middle[k]))
          starts.Offer(middle[i], middle[j], middle[k]);
    }
  if (starts.found.empty())
    for (const VRKRawCollint& corners : GetCornersOfBorder(run, id))
      for (int k = 3; k <= corners.Size(); ++k) starts.Offer(corners[k - 2], corners[k - 1], corners[k]);
  return starts.found;
}
