// The ground that drains to a line: the line becomes a trench in a copy of the terrain, and the basins that
// end in the trench are the answer.
#include <algorithm>
#include <map>

#include "VRKPolyWatershedContributionsOperator.h"
#include "blocks/operator_run.h"
#include "flows_paths/polyline_inserter.h"
#include "mesh/mesh_copy.h"
#include "mesh_tools/checks.h"
#include "mesh_tools/facet_sets.h"
#include "watershed/segmentation.h"

namespace {

class VRKPolyWatershedContributionsOperator_Polyline final
    : public VRKPolyWatershedContributionsOperatorPriv {
 public:
  VRKPolyWatershedContributionsOperator_Polyline(const VRKIPolyMesh& mesh, const VRKTolerance& tolerance)
      : VRKPolyWatershedContributionsOperatorPriv(mesh), m_Tolerance(tolerance) {}
  using VRKPolyWatershedContributionsOperator::Run;

  void SetObserver(VRKIPolyOperatorObserver* observer) override { m_Run.SetObserver(observer); }
  HRESULT Run(std::span<const VRKMathPoint> polyline, VRKPolyPtr<VRKIPolyMesh>& area) override;
  HRESULT GetInsertedPoints(std::vector<VRKMathPoint>& points) const override {
    points = m_InsertedPoints;
    return S_OK;
  }
  void GetInsertedVertices_DEBUG(std::vector<std::pair<int, double>>& vertices) const override {
    vertices = m_InsertedVertices;
  }
  VRKPolyPtr<VRKIPolyMesh> GetSubMesh_DEBUG() const override { return m_WorkMesh; }

 private:
  // Edges that leave the line are split there, so that the trench has steep sides and the ground beyond keeps
  // its slopes.
  static constexpr double kRingShare = 0.005;

  HRESULT InsertPolylineIntoMesh(std::span<const VRKMathPoint> polyline);
  void ReportBadMesh() const;
  HRESULT SplitOneRing();
  VRKTolerance GetFineTolerance() const;
  void SetPolylineProfile(const VRKMathBox& box);
  HRESULT CollectArea(const VRKPolyWatershedSegmentationOperatorImpl& watershed,
                      const VRKPolyWatershedSegmentationData_t& basins, VRKPolyPtr<VRKIPolyMesh>& area) const;

  const VRKTolerance m_Tolerance;
  OperatorRun m_Run{"VRKPolyWatershedContributionsOperator_Polyline"};

  // Of the last run:
  VRKPolyPtr<VRKIPolyMesh> m_WorkMesh;
  // Along the line, with the terrain's height there. One that the line passes again counts at its first
  // place.
  std::vector<std::pair<int, double>> m_InsertedVertices;
  std::vector<VRKMathPoint> m_InsertedPoints;  // as often as the line passes them
};

HRESULT VRKPolyWatershedContributionsOperator_Polyline::Run(std::span<const VRKMathPoint> polyline,
                                                            VRKPolyPtr<VRKIPolyMesh>& area) {
  m_Run.Begin();
  m_WorkMesh = VRKPolyMeshCopier::Copy(m_Mesh);
  const VRKMathBox box = GetBoxOfFacets(m_Mesh);
  if (InsertPolylineIntoMesh(polyline) < 0) return E_FAIL;
  if (m_InsertedVertices.empty()) return S_OK;
  SetPolylineProfile(box);

  InterruptionWatch watch(m_Run);
  VRKPolyWatershedSegmentationOperatorImpl watershed(*m_WorkMesh, GetFineTolerance());
  watershed.SetObserver(&watch);
  VRKPolyWatershedSegmentationData_t basins;
  const HRESULT status = watershed.Run(basins);
  if (m_Run.IsInterrupted()) return S_OK;
  if (status < 0) {
    m_Run.Print("Run", " : error in WatershedOpe->Run");
    return E_FAIL;
  }
  watershed.SetHeights(m_InsertedVertices);  // fills the trench up again
  return CollectArea(watershed, basins, area);
}

HRESULT VRKPolyWatershedContributionsOperator_Polyline::InsertPolylineIntoMesh(
    std::span<const VRKMathPoint> polyline) {
  m_InsertedVertices.clear();
  m_InsertedPoints.clear();
  std::vector<VRKMathPoint2D> inPlan;
  for (const VRKMathPoint& p : polyline) inPlan.push_back({p.x, p.y});
  if (inPlan.empty()) return S_OK;
  VRKPolyPolylineMeshInserterOperatorImpl inserter(*m_WorkMesh, m_Tolerance);
  if (inserter.Insert(inPlan) < 0) {
    ReportBadMesh();
    return E_FAIL;
  }
  std::vector<bool> isListed(static_cast<std::size_t>(m_WorkMesh->GetMaxVertexIndex()) + 1, false);
  for (const std::vector<int>& stretch : inserter.GetVerticesOnPolyline())
    for (const int v : stretch) {
      m_InsertedPoints.push_back(m_WorkMesh->GetVertexPosition(v));
      if (isListed[v]) continue;
      isListed[v] = true;
      m_InsertedVertices.emplace_back(v, m_InsertedPoints.back().z);
    }
  return SplitOneRing();
}

// Why the line could not be inserted.
void VRKPolyWatershedContributionsOperator_Polyline::ReportBadMesh() const {
  const VRKPolyMeshChecker defects = VRKPolyMeshChecker::Run(*m_WorkMesh);
  bool isBad = false;
  const auto report = [&](int count, const std::string& name) {
    if (count == 0) return;
    isBad = true;
    m_Run.Print("InsertPolylineIntoMesh", " : mesh has " + std::to_string(count) + " " + name);
  };
  report(defects.nbBadTriangles, "GetNbBadTriangles");
  report(defects.nbDegenerateBars, "GetNbDegenerateBars");
  report(defects.nbNonManifoldBars, "GetNbNonManifoldBars");
  report(defects.nbNonManifoldVertices, "GetNbNonManifoldVertices");
  if (isBad)
    m_Run.ReportError(kBadRing);
  else
    m_Run.Print("InsertPolylineIntoMesh", " : error in TrimOper->Run");
}

HRESULT VRKPolyWatershedContributionsOperator_Polyline::SplitOneRing() {
  std::vector<int> onLine;
  for (const auto& [vertex, height] : m_InsertedVertices) onLine.push_back(vertex);
  std::sort(onLine.begin(), onLine.end());
  std::vector<std::pair<int, int>> edges;  // that leave the line
  VRKRawCollint neighbours;
  for (const int v : onLine) {
    m_WorkMesh->GetVertexNeighborsOfVertex(v, neighbours);
    for (const int w : neighbours)
      if (!std::binary_search(onLine.begin(), onLine.end(), w)) edges.emplace_back(v, w);
  }
  for (const auto& [v, w] : edges) {
    const int vertex = m_WorkMesh->SplitBar(v, w);
    if (vertex == 0) {
      m_Run.Print("InsertPolylineIntoMesh", " : error in SplitBar");
      return E_FAIL;
    }
    m_WorkMesh->SetVertexPosition(
        vertex, Lerp(m_WorkMesh->GetVertexPosition(v), m_WorkMesh->GetVertexPosition(w), kRingShare));
  }
  return S_OK;
}

// A trench below all ground, also where that is level, that falls from both ends to the middle of the line.
// One that has no vertex between its ends lies at the bottom whole. Corners that hold a mark for missing data
// may tower over the ground: the trench is no deeper than that is wide.
void VRKPolyWatershedContributionsOperator_Polyline::SetPolylineProfile(const VRKMathBox& box) {
  const VRKMathVector extent = box.GetHighLimit() - box.GetLowLimit();
  const double lowest = box.GetLowLimit().z, relief = std::min(extent.z, std::max(extent.x, extent.y));
  const double bottom = lowest - std::max(relief / 2, 100 * m_Tolerance.GetResolution());
  std::vector<VRKMathPoint> places;
  for (const auto& [vertex, height] : m_InsertedVertices)
    places.push_back(m_WorkMesh->GetVertexPosition(vertex));
  std::vector<double> lengths{0};  // with the ways up and down walls: two vertices at one point would merge
  for (std::size_t i = 1; i < places.size(); ++i)
    lengths.push_back(lengths.back() + places[i].DistanceTo(places[i - 1]));
  const bool hasMiddle = lengths.size() > 2 && lengths.back() > 0;
  for (std::size_t i = 0; i < lengths.size(); ++i) {
    const double t = hasMiddle ? lengths[i] / lengths.back() : 0.5;
    const VRKMathPoint& p = places[i];
    m_WorkMesh->SetVertexPosition(m_InsertedVertices[i].first,
                                  {p.x, p.y, bottom + (lowest - bottom) * std::abs(2 * t - 1)});
  }
}

// For the working copy, whose triangles beside the line are small, above all where it runs close to an edge.
VRKTolerance VRKPolyWatershedContributionsOperator_Polyline::GetFineTolerance() const {
  return VRKTolerance(std::min(kRingShare * m_Tolerance.GetResolution(),
                               VRKPolyFlatAreaTilter::SuggestTolerance(*m_WorkMesh).GetResolution()));
}

// The basins of the pits in the trench.
HRESULT VRKPolyWatershedContributionsOperator_Polyline::CollectArea(
    const VRKPolyWatershedSegmentationOperatorImpl& watershed,
    const VRKPolyWatershedSegmentationData_t& basins, VRKPolyPtr<VRKIPolyMesh>& area) const {
  std::vector<int> triangles;
  for (const auto& [vertex, height] : m_InsertedVertices) {
    int kind = VRKPolyCriticalMorseIndexOperator::Undetermined;
    watershed.GetIndexOpe()->GetIndex(vertex, kind);
    if (kind != VRKPolyCriticalMorseIndexOperator::Minimum &&
        kind != VRKPolyCriticalMorseIndexOperator::BoundaryMinimum)
      continue;
    const auto cell = basins.m_Cells.find(vertex);
    if (cell == basins.m_Cells.end()) {
      m_Run.Print("Run", " : can not retrieve basin corresponding to the outlet lying of the alignment");
      return E_FAIL;
    }
    triangles.insert(triangles.end(), cell->second.m_Triangles.begin(), cell->second.m_Triangles.end());
  }
  const VRKPolyPtr<VRKIPolyMesh> found = VRKPolyMeshCopyOper().Run(*watershed.GetMesh(), triangles);
  if (!found) return E_FAIL;
  area = found;
  return S_OK;
}

}  // namespace

std::unique_ptr<VRKPolyWatershedContributionsOperator>
VRKPolyWatershedContributionsOperator::CreateInstanceForPolyline(const VRKIPolyMesh& mesh,
                                                                 const VRKTolerance& tolerance) {
  return std::make_unique<VRKPolyWatershedContributionsOperator_Polyline>(mesh, tolerance);
}
