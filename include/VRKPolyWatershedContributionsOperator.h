#pragma once

#include <map>
#include <memory>
#include <span>
#include <utility>
#include <vector>

#include "VRKPolyWatershedSegmentationOperator.h"

struct VRKPolyWatershedFlowGraph;

// Finds the part of a terrain that drains to a place: a point, a polyline or a triangle. Each factory makes
// an operator for one kind of place; asked for another kind it answers E_FAIL and leaves the results alone.
// Mesh, segmentation and record are kept by address.
//
//   auto drained = VRKPolyWatershedContributionsOperator::CreateInstanceForPolyline(terrain, tolerance);
//   VRKPolyPtr<VRKIPolyMesh> area;
//   if (drained->Init() < 0 || drained->Run(polyline, area) < 0) …
//
// Water that stands on the way is not counted: what drains to a place ends at a pit or a level lake above it,
// and measured ground is full of pits. To have all of it, let the pits spill over into each other, down to
// outlets: from each edge of the border hangs a triangle that ends deeper than any pit. Ask with a closed
// line round the place, three triangles wide:
//
//   const VRKMathBox box = terrain.GetBoundingBox();
//   const double deepest = box.GetDiagonal(), outlets = box.GetLowLimit().z - 2 * deepest;
//   const auto ground = VRKPolyMeshCopier::Copy(terrain);
//   for (const int t : terrain.GetTriangleIterator())
//     for (int k = 0; k < 3; ++k) {
//       if (terrain.GetTriangleNeighbors(t)[k] != 0) continue;
//       const int a = terrain.GetTriangle(t)[k], b = terrain.GetTriangle(t)[(k + 1) % 3];
//       VRKMathPoint outlet = Lerp(terrain.GetVertexPosition(a), terrain.GetVertexPosition(b), 0.5);
//       outlet.z = outlets;
//       ground->AddTriangle(b, a, ground->AddVertex(outlet));
//     }
//   const auto watershed = VRKPolyWatershedSegmentationOperator::CreateInstance(*ground, tolerance);
//   watershed->Run(basins);
//   const auto merger = VRKPolyBasinMergerOperator::CreateInstance(*watershed->GetMesh(), basins);
//   merger->MergeBasins(merged, deepest);
//   for (const auto& [bottom, basin] : merged.m_Cells) bottoms.push_back(bottom);
//   const auto ways = VRKPolyWatershedPathExtender::CreateInstance(
//       *merger, *watershed, bottoms, basins, tolerance, nullptr);
//   ways->Run(0);
//   const auto drained =
//       VRKPolyWatershedContributionsOperator::CreateInstanceForPolyline(*ground, tolerance);
//   drained->Run(line, area);
//   all = area;
//   const auto extender = VRKPolyWatershedContributorExtender::CreateInstance(drained.get(), line, *ways);
//   extender->Run(*area, 0, all, true);
class VRK_EXPORT VRKPolyWatershedContributionsOperator {
 public:
  using Path_t = std::vector<VRKPolyDropPathOnTerrainOperator::PathElem_t>;
  // What bounds the area of one place: a chain of paths that climb from it on the left, and one on the right.
  using SidePaths_t = std::array<std::vector<Path_t>, 2>;
  struct ContributionPaths_t {
    std::vector<Path_t> Flows;       // the climb from the start to the place; none when it is one
    std::vector<SidePaths_t> Sides;  // one for each part of the area
  };

  // Of a point: one on a valley edge, or a vertex. To any other point, and to most vertices, nothing comes
  // down, or a single line of water; the latter leads up to a vertex, whose ground is then the answer. Level
  // ground is tilted for the search; the paths lie on the tilted terrain. Water that reaches the border of
  // the terrain runs on along it. Init takes about as long as a segmentation, a run little.
  //
  // From a clicked point, follow its water to the end of the first step along an edge and ask there. That may
  // be far down the slope; what drains through the clicked triangle itself is in VRKPolyWatershedFlowGraph.
  //
  //   auto* drop = dynamic_cast<VRKPolyWatershedContributionsOperatorPriv&>(*drained).GetFlowOpe();
  //   drop->Run(point, triangle, VRKPolyDropPathOnTerrainOperator::kDescending, path);
  //   for (const auto& step : path)
  //     if (step.m_Type == step.AlongEdge) {
  //       const int triangle = terrain.GetFacetNeighborsOfVertex(step.m_End.m_Pos.m_Index)[0];
  //       return drained->Run(step.m_End.m_Point, triangle, area, paths);
  //     }
  static std::unique_ptr<VRKPolyWatershedContributionsOperator> CreateInstance(const VRKIPolyMesh& mesh,
                                                                               const VRKTolerance& tolerance);
  static std::unique_ptr<VRKPolyWatershedContributionsOperator> CreateInstanceForPolyline(
      const VRKIPolyMesh& mesh, const VRKTolerance& tolerance);
  // Of a triangle, but for a hundredth of it along its sides. The mesh is the terrain from which the
  // segmentation was made.
  static std::unique_ptr<VRKPolyWatershedContributionsOperator> CreateInstance2(
      const VRKIPolyMesh& mesh, VRKPolyWatershedSegmentationOperator& segmentation,
      const VRKPolyWatershedSegmentationData_t& data);
  // Of a triangle, on a flow graph.
  static std::unique_ptr<VRKPolyWatershedContributionsOperator> CreateInstance(
      const VRKIPolyMesh& mesh, std::shared_ptr<const VRKPolyWatershedFlowGraph> graph);
  virtual ~VRKPolyWatershedContributionsOperator() = default;

  virtual void SetObserver(VRKIPolyOperatorObserver* observer) = 0;
  virtual HRESULT Init() { return S_OK; }  // before the first Run; of a point, for the terrain as it is then

  virtual HRESULT Run(std::span<const VRKMathPoint> /*polyline*/, VRKPolyPtr<VRKIPolyMesh>& /*area*/) {
    return E_FAIL;
  }
  // The triangle contains the point. Paths are appended. Fails when no ground drains there.
  virtual HRESULT Run(const VRKMathPoint& /*point*/, int /*triangle*/, VRKPolyPtr<VRKIPolyMesh>& /*area*/,
                      ContributionPaths_t& /*paths*/) {
    return E_FAIL;
  }
  // The flow graph alone fills the flows: how much ground drains through each triangle found. Its area ends
  // at valley edges, from which no water enters a triangle.
  virtual HRESULT Run(int /*triangle*/, VRKPolyPtr<VRKIPolyMesh>& /*area*/,
                      std::map<int, double>& /*flows*/) {
    return E_FAIL;
  }
  // Of a polyline: those that the last run has laid along it, each as often as the line passes there.
  virtual HRESULT GetInsertedPoints(std::vector<VRKMathPoint>& /*points*/) const { return E_FAIL; }
};

// What the other terrain operators ask for besides. Every factory gives one: dynamic_cast leads to it.
class VRK_EXPORT VRKPolyWatershedContributionsOperatorPriv : public VRKPolyWatershedContributionsOperator {
 public:
  explicit VRKPolyWatershedContributionsOperatorPriv(const VRKIPolyMesh& mesh) : m_Mesh(mesh) {}

  const VRKIPolyMesh& GetMesh() const { return m_Mesh; }

  // Of a point, after Init: on the tilted terrain. The others have none, and give a point at the origin
  // without position.
  virtual VRKPolyDropPathOnTerrainOperator* GetFlowOpe() const { return nullptr; }
  virtual VRKPolyDropPathOnTerrainOperator::PathPoint_t GetVertexPositionOnBoundary(
      const VRKMathPoint& /*point*/, int /*triangle*/) const {
    return {};
  }
  virtual void EnableSplitOneRingAroundPolyline() {}  // without effect
  virtual void EnableSnappingOnTriangleBoundary() {}  // of a point, before Run

  // Of a polyline, for debugging: its vertices with their places along it, and the mesh that was cut out.
  virtual void GetInsertedVertices_DEBUG(std::vector<std::pair<int, double>>& /*vertices*/) const {}
  virtual VRKPolyPtr<VRKIPolyMesh> GetSubMesh_DEBUG() const { return {}; }

 protected:
  const VRKIPolyMesh& m_Mesh;
};
