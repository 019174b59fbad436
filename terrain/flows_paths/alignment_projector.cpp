/*
 * Turns a line of points into steps on the terrain. Each point is first placed in a triangle, then
 * each pair of neighbours becomes a step along an edge or across one triangle. Init has to come
 * before Run, which makes up to two tries and hands out steps only from a try that joined all its
 * points.
 */
#include "VRKPolyWatershedAlignmentProjector.h"

#include "blocks/drop_path.h"
#include "flows_paths/triangles_by_pixel.h"

namespace {

class VRKPolyWatershedAlignmentProjectorImpl final : public VRKPolyWatershedAlignmentProjector {
 public:
  VRKPolyWatershedAlignmentProjectorImpl(const VRKIPolyMesh& mesh, const VRKTolerance& tolerance)
      : m_Mesh(mesh), m_Tolerance(tolerance) {}

  HRESULT Init() override {
    m_Triangles = std::make_unique<TrianglesByPixel>(m_Mesh, m_Tolerance);
    m_DropPathOpe = std::make_unique<VRKPolyDropPathOnTerrainOperatorImpl>(m_Mesh, m_Tolerance);
    return m_Triangles->IsEmpty() ? E_FAIL : S_OK;
  }

  // Where a line passes vertical walls, heights that are not those of the ground put one point at the foot
  // and the next one at the top: such a line runs at the foot.
  HRESULT Run(const std::vector<VRKMathPoint>& points, std::vector<PathElem>& path) const override {
    if (points.empty() || !m_DropPathOpe) return E_FAIL;
    for (const bool isAtFoot : {false, true}) {
      // Positions start empty and are filled by ProjectPoint, so one that is still empty after the
      // loop marks a point that found no triangle.
      std::vector<PathPoint> located;
      for (const VRKMathPoint& p : points) located.push_back({p, {}});
      m_Run.ForEach(located, "ProjectionOpe", true, [&](PathPoint& point) { ProjectPoint(point, isAtFoot); });
      // This ends the run at once; only points that were all placed but cannot be joined lead to
      // the second try.
      for (const PathPoint& point : located)
        if (!point.m_Pos) return E_FAIL;
      if (AddSteps(located, isAtFoot, path) >= 0) return S_OK;
    }
    return E_FAIL;
  }

 private:
  void ProjectPoint(PathPoint& point, bool isAtFoot) const {
    VRKMathPoint p = point.m_Point;
    if (isAtFoot) p.z = m_Triangles->GetLowestHeight();
    // Gives the point as it was placed in the triangle, or nothing where it could not be placed
    // there.
    const auto place = [&](int triangle) -> std::optional<VRKMathPoint> {
      const PathPoint placed = m_DropPathOpe->PlaceInTriangle(p, triangle);
      return placed.m_Pos ? std::optional(placed.m_Point) : std::nullopt;
    };
    // Only the position is set: m_Point keeps the height it was given, even on the try at the
    // foot.
    if (const int triangle = m_Triangles->FindTriangle(p, place))
      point.m_Pos = m_DropPathOpe->GetPointPositionInTriangle(p, triangle);
    else
      m_Run.Print("Run", " : fail to project point");
  }

  HRESULT AddSteps(const std::vector<PathPoint>& located, bool isLastTry, std::vector<PathElem>& path) const {
    // Collected apart, so that a try that fails halfway leaves the caller's path as it was.
    std::vector<PathElem> steps;
    // A single point has no neighbour: the call succeeds and adds nothing.
    for (std::size_t i = 1; i < located.size(); ++i)
      if (AddStep(located[i - 1], located[i], isLastTry, steps) < 0) return E_FAIL;
    path.insert(path.end(), steps.begin(), steps.end());
    return S_OK;
  }

  HRESULT AddStep(const PathPoint& a, const PathPoint& b, bool isLastTry,
                  std::vector<PathElem>& steps) const {
    const bool areOnEdges = a.m_Pos.m_Kind == PointPos::OnEdge && b.m_Pos.m_Kind == PointPos::OnEdge;
    // Asked first, since a step within one edge needs no common triangle.
    if (areOnEdges && m_DropPathOpe->GetEdgeOfPosition(a) == m_DropPathOpe->GetEdgeOfPosition(b)) {
      steps.push_back({a, b, PathElem::AlongEdge, -1});
      return S_OK;
    }
    const auto [type, triangle] = m_DropPathOpe->GetCommonTriangle(a, b);
    if (triangle == 0) return E_FAIL;
    const bool isCrossing = type == PathElem::AcrossTriangle;
    // A crossing needs an end on an edge; one between two vertices, for instance, is refused. The
    // message waits for the last try, as the first may still be followed by a good one.
    if (isCrossing && a.m_Pos.m_Kind != PointPos::OnEdge && b.m_Pos.m_Kind != PointPos::OnEdge) {
      if (isLastTry) m_Run.Print("Run", " : at least one vertex should lie on edge interior");
      return E_FAIL;
    }
    steps.push_back({a, b, type, isCrossing ? triangle : -1});
    return S_OK;
  }

  const VRKIPolyMesh& m_Mesh;
  const VRKTolerance m_Tolerance;
  const OperatorRun m_Run{"VRKPolyWatershedAlignmentProjectorImpl"};
  std::unique_ptr<TrianglesByPixel> m_Triangles;
  std::unique_ptr<VRKPolyDropPathOnTerrainOperatorImpl> m_DropPathOpe;
};

}  // namespace

std::unique_ptr<VRKPolyWatershedAlignmentProjector> VRKPolyWatershedAlignmentProjector::CreateInstance(
    const VRKIPolyMesh& mesh, const VRKTolerance& tolerance) {
  return std::make_unique<VRKPolyWatershedAlignmentProjectorImpl>(mesh, tolerance);
}
