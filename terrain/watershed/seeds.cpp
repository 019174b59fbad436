// First step of a segmentation: prepares the terrain and its operators, finds the pits, and at every saddle
// the directions in which water leaves it.
#include "mesh/facet_geometry.h"
#include "mesh/mesh_copy.h"
#include "watershed/segmentation.h"

using Segmentation = VRKPolyWatershedSegmentationOperatorImpl;
using Kind = VRKPolyCriticalMorseIndexOperator;

HRESULT Segmentation::InitSeeds(Data&) {
  const VRKPolyWatershedTimer timer("VRKPolyWatershedSegmentationOperatorImpl::InitSeeds");
  if (const HRESULT status = RunSubOperators(); status < 0) return status;
  // RunSubOperators also returns S_OK when an operator was interrupted, so success alone does not
  // show that the flow operator exists.
  if (!m_FlowOpe || !m_FlowOpe->IsComputed()) return S_OK;  // interrupted
  m_Run.Begin("InitSeeds");
  if (FindCriticalVertices() < 0) return E_FAIL;
  std::atomic<bool> hasFailed{false};
  // Each call writes only to the descents of its own saddle and the list does not grow meanwhile,
  // so only the failure flag has to be atomic. After an interruption the remaining saddles are
  // left without descents.
  VRKParallelFor(0, static_cast<int>(m_Saddles.size()), [&](int i) {
    if (!m_Run.IsInterrupted() && FindDescents(m_Saddles[i]) < 0) hasFailed = true;
  });
  if (hasFailed) return E_FAIL;
  timer.Stop();
  return S_OK;
}

// Each needs the ones before it; one that was interrupted has not computed and stops the rest.
HRESULT Segmentation::RunSubOperators() {
  const auto fail = [&](int code, const char* text) { return m_Run.Fail(code, "Init", text); };
  VRKIPolyOperatorObserver* const observer = m_Run.GetObserver();

  m_Tilter = std::make_unique<VRKPolyFlatAreaTilterImpl>(*m_Mesh, m_Tolerance);
  m_Tilter->SetObserver(observer);
  if (m_Tilter->RunImpl() < 0) return fail(33, " : error in VRKPolyFlatAreaTilter::Run");
  if (!m_Tilter->HasResults()) return S_OK;
  if (m_CollectsDegenerateEdges) CollectDegenerateEdges();

  // Copied after the tilting, so the operators below see the tilted heights, and go on seeing them
  // when m_Mesh gets its own back.
  m_TiltedTerrain = VRKPolyMeshCopier::Copy(*m_Mesh);
  m_RingOpe = std::make_unique<VRKPolyRingOperatorImpl>(*m_TiltedTerrain);
  m_RingOpe->SetObserver(observer);
  if (m_RingOpe->Run() < 0) return fail(kRingRun, " : error in m_RingOpe ");
  if (!m_RingOpe->IsComputed()) return S_OK;

  m_SlopeOpe = std::make_unique<VRKPolySteepestSlopeOperatorImpl>(*m_TiltedTerrain, m_Tolerance);
  m_SlopeOpe->SetObserver(observer);
  if (m_SlopeOpe->RunImpl() < 0) return fail(kSlopeRun, " : error in SlopeOpeImpl ");
  if (!m_SlopeOpe->IsComputed()) return S_OK;

  m_IndexOpe = std::make_unique<VRKPolyCriticalMorseIndexOperatorImplGen>(*m_TiltedTerrain);
  m_IndexOpe->SetObserver(observer);
  if (const HRESULT status = m_IndexOpe->RunImpl(); status < 0) {
    m_Run.ReportError(kIndexRun);
    return status;
  }
  if (!m_IndexOpe->IsComputed()) return S_OK;

  m_FlowOpe = std::make_unique<VRKPolyDropPathOnTerrainOperatorImpl>(*m_TiltedTerrain, m_Tolerance);
  m_FlowOpe->SetObserver(observer);
  m_FlowOpe->ChangeSlopeTestStatus(false);
  // The flow operator gets plain pointers to operators that this class owns. They are handed over
  // before InitInternal and must stay alive as long as it uses them.
  m_FlowOpe->SetIndexOpe(m_IndexOpe.get());
  m_FlowOpe->SetSlopeOpe(m_SlopeOpe.get());
  const HRESULT status = m_FlowOpe->InitInternal();
  if (status < 0) m_Run.ReportError(kInit);
  if (m_FlowOpe->IsComputed()) m_Parting = std::make_unique<WaterParting>(*m_FlowOpe);
  return status;
}

void Segmentation::CollectDegenerateEdges() {
  for (const int t : m_Mesh->GetTriangleIterator()) {
    // Only triangles with a negative z component are collected; those with exactly zero are passed
    // over.
    if (VRKFacetDoubledArea(m_Mesh->GetTrianglePositions(t)).z >= 0) continue;
    const std::array<int, 3> corners = m_Mesh->GetTriangle(t);
    // Corners 7, 3, 9 give the pairs 3-7, 3-9 and 7-9. With the smaller index first, two
    // neighbouring triangles give the same pair for their common edge.
    for (int k = 0; k < 3; ++k) m_DegenerateEdges.insert(std::minmax(corners[k], corners[(k + 1) % 3]));
  }
}

HRESULT Segmentation::FindCriticalVertices() {
  // The vertices come from m_Mesh but their kinds from an operator on the tilted copy, so both
  // must number the vertices alike. Minima and saddles are listed in the order of this iteration,
  // with the descents still empty; other kinds are passed over.
  for (const int v : m_Mesh->GetVertexIterator()) {
    int kind = Kind::Undetermined;
    if (const HRESULT status = m_IndexOpe->GetIndex(v, kind); status < 0) {
      m_Run.ReportError(kNoKind);
      return status;
    }
    if (kind == Kind::Minimum || kind == Kind::BoundaryMinimum) m_Minima.push_back(v);
    if (kind == Kind::Saddle || kind == Kind::BoundarySaddle) m_Saddles.push_back({v, {}});
  }
  return S_OK;
}

// Water runs from a saddle into each wedge of lower neighbours, first into the steepest.
HRESULT Segmentation::FindDescents(Saddle_t& saddle) {
  const int vertex = saddle.m_Vertex;
  // The last argument, 1, asks for the wedges of lower neighbours; AddWaysThroughWedges passes 0
  // for the higher ones.
  for (const auto& wedge : m_RingOpe->GetWedges(vertex, m_RingOpe->GetDecomposedOneRing(vertex), 1).parts) {
    std::vector<Slope> slopes;
    m_FlowOpe->GetVertexSlopeOpe()->GetSlopesAtVertex(vertex, wedge, 1, slopes);
    // A wedge without a slope fails the whole step, so after success each saddle that was handled
    // has one descent per wedge.
    if (slopes.empty())
      return m_Run.Fail(kNoSlope, "Init", " : failure in FlowOpeImpl->ComputeSlopesAtVertex ");
    saddle.m_Descents.push_back(slopes[0]);
  }
  // A stable sort leaves equally steep descents in the order of their wedges.
  std::ranges::stable_sort(saddle.m_Descents, [](const Slope& a, const Slope& b) {
    return IsSteeper(VRKPolyDropPathOnTerrainOperator::kDescending, a, b);
  });
  return S_OK;
}

// If GetIndex sets no kind, the result is Undetermined, which IsSaddle and TraceDescent take as
// neither a saddle nor a minimum.
int Segmentation::GetKind(int vertex) const {
  int kind = Kind::Undetermined;
  m_IndexOpe->GetIndex(vertex, kind);
  return kind;
}
