// The ground that drains to a triangle: in a copy of the basins round it the triangle becomes a pit, and the
// basin of that pit is the answer.
#include <algorithm>

#include "VRKPolyWatershedContributionsOperator.h"
#include "blocks/extra_triangles.h"
#include "blocks/operator_run.h"
#include "flows_paths/basin_triangles.h"
#include "mesh/mesh_copy.h"

namespace {

using Data = VRKPolyWatershedSegmentationData_t;

class VRKPolyWatershedContributionsOperator_Triangle final
    : public VRKPolyWatershedContributionsOperatorPriv {
 public:
  VRKPolyWatershedContributionsOperator_Triangle(const VRKIPolyMesh& mesh,
                                                 const VRKPolyWatershedSegmentationOperator& segmentation,
                                                 const Data& data)
      : VRKPolyWatershedContributionsOperatorPriv(mesh),
        m_Basins(mesh, data),
        m_FineTolerance(kMargin * kMargin * segmentation.GetTolerance().GetResolution()) {}
  using VRKPolyWatershedContributionsOperator::Run;

  void SetObserver(VRKIPolyOperatorObserver* observer) override { m_Run.SetObserver(observer); }
  HRESULT Init() override;
  HRESULT Run(int triangle, VRKPolyPtr<VRKIPolyMesh>& area, std::map<int, double>& shares) override;

 private:
  // A triangle keeps a border round its pit, whose corners lie that share of the way to the centroid: water
  // that only touches a corner runs on.
  static constexpr double kMargin = 0.01;

  HRESULT BuildSubTerrainMesh(int triangle, std::vector<int>& terrainTriangles) const;
  static int DigPit(VRKIPolyMesh& terrain, int triangle);

  BasinTriangles m_Basins;
  VRKHTable_K_D<int, int> m_Extra;     // by triangle whose ground others cover: the one in its place
  const VRKTolerance m_FineTolerance;  // for the small triangles round the pit
  OperatorRun m_Run{"VRKPolyWatershedContributionsOperator_Triangle"};
};

HRESULT VRKPolyWatershedContributionsOperator_Triangle::Init() {
  m_Extra.RemoveAll();
  for (const auto& [triangle, other] : RemoveExtraTriangles(*VRKPolyMeshCopier::Copy(m_Mesh)))
    m_Extra.Insert(triangle, other);
  return m_Basins.Init();
}

// The triangles of all basins that the triangle lies in, and one ring of triangles round them.
HRESULT VRKPolyWatershedContributionsOperator_Triangle::BuildSubTerrainMesh(
    int triangle, std::vector<int>& terrainTriangles) const {
  std::vector<bool> isVertexIn(static_cast<std::size_t>(m_Mesh.GetMaxVertexIndex()) + 1, false);
  for (const int t : m_Basins.FindAround({&triangle, 1}))
    for (const int v : m_Mesh.GetTriangle(t)) isVertexIn[v] = true;
  for (const int v : m_Mesh.GetVertexIterator())
    if (isVertexIn[v])
      for (const int t : m_Mesh.GetFacetNeighborsOfVertex(v))
        if (!m_Extra.Find(t)) terrainTriangles.push_back(t);
  std::sort(terrainTriangles.begin(), terrainTriangles.end());
  terrainTriangles.erase(std::unique(terrainTriangles.begin(), terrainTriangles.end()),
                         terrainTriangles.end());
  if (!terrainTriangles.empty()) return S_OK;
  m_Run.Print("BuildSubTerrainMesh", " : can not retrieve basin !!!");
  return E_FAIL;
}

// Replaces a triangle by a border in its own plane and a pit inside, deeper than all ground. Gives the vertex
// of the pit, at the triangle's centroid.
int VRKPolyWatershedContributionsOperator_Triangle::DigPit(VRKIPolyMesh& terrain, int triangle) {
  const std::array<int, 3> outer = terrain.GetTriangle(triangle);
  const auto [a, b, c] = terrain.GetTrianglePositions(triangle);
  const VRKMathPoint centroid = a + ((b - a) + (c - a)) / 3;
  const VRKMathBox box = terrain.GetBoundingBox();
  const double low = box.GetLowLimit().z, range = box.GetHighLimit().z - low;
  std::array<int, 3> inner;
  for (int k = 0; k < 3; ++k)
    inner[k] = terrain.AddVertex(Lerp(terrain.GetVertexPosition(outer[k]), centroid, kMargin));
  const int pit = terrain.AddVertex({centroid.x, centroid.y, low - range / 2 - 1});
  terrain.RemoveTriangle(triangle);
  for (int k = 0; k < 3; ++k) {
    const int next = (k + 1) % 3;
    terrain.AddTriangle(outer[k], outer[next], inner[next]);
    terrain.AddTriangle(outer[k], inner[next], inner[k]);
    terrain.AddTriangle(inner[k], inner[next], pit);
  }
  return pit;
}

HRESULT VRKPolyWatershedContributionsOperator_Triangle::Run(int triangle, VRKPolyPtr<VRKIPolyMesh>& area,
                                                            std::map<int, double>&) {
  m_Run.Begin();
  while (const int* other = m_Extra.Find(triangle)) triangle = *other;
  std::vector<int> terrainTriangles;
  if (BuildSubTerrainMesh(triangle, terrainTriangles) < 0) {
    m_Run.Print("Run", " : can not build sub terrain mesh");
    return E_FAIL;
  }
  const VRKPolyPtr<VRKIPolyMesh> terrain = VRKPolyMeshCopyOper().Run(m_Mesh, terrainTriangles);
  const auto place = std::lower_bound(terrainTriangles.begin(), terrainTriangles.end(), triangle);
  const int ownTriangle = static_cast<int>(place - terrainTriangles.begin()) + 1;
  const auto [a, b, c] = terrain->GetTrianglePositions(ownTriangle);
  const int pit = DigPit(*terrain, ownTriangle);

  const auto watershed = VRKPolyWatershedSegmentationOperator::CreateInstance(*terrain, m_FineTolerance);
  InterruptionWatch watch(m_Run);
  watershed->SetObserver(&watch);
  Data basins;
  const HRESULT status = watershed->Run(basins);
  if (m_Run.IsInterrupted()) return S_OK;
  if (status < 0) return E_FAIL;
  const auto cell = basins.m_Cells.find(pit);
  if (cell == basins.m_Cells.end()) {
    m_Run.Print("Run", " : can not retrieve basin");
    return E_FAIL;
  }
  VRKPolyMeshCopyOper copy;
  const VRKPolyPtr<VRKIPolyMesh> found = copy.Run(*watershed->GetMesh(), cell->second.m_Triangles);
  if (!found) return E_FAIL;
  found->SetVertexPosition(copy.GetNewVertex(pit), a + ((b - a) + (c - a)) / 3);
  area = found;
  return S_OK;
}

}  // namespace

std::unique_ptr<VRKPolyWatershedContributionsOperator> VRKPolyWatershedContributionsOperator::CreateInstance2(
    const VRKIPolyMesh& mesh, VRKPolyWatershedSegmentationOperator& segmentation, const Data& data) {
  return std::make_unique<VRKPolyWatershedContributionsOperator_Triangle>(mesh, segmentation, data);
}
