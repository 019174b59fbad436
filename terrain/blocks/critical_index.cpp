#include "blocks/critical_index.h"

std::unique_ptr<VRKPolyCriticalMorseIndexOperator> VRKPolyCriticalMorseIndexOperator::CreateInstance(
    const VRKIPolyMesh& mesh) {
  return std::make_unique<VRKPolyCriticalMorseIndexOperatorImpl>(mesh);
}
std::unique_ptr<VRKPolyCriticalMorseIndexOperator> VRKPolyCriticalMorseIndexOperator::CreateInstance2(
    const VRKIPolyMesh& mesh) {
  return std::make_unique<VRKPolyCriticalMorseIndexOperatorImplGen>(mesh);
}

HRESULT CriticalIndexBase::GetIndex(int vertex, int& kind) {
  if (vertex < 1 || vertex >= static_cast<int>(m_Kinds.size()) || m_Kinds[vertex] == kNone) {
    m_Run.ReportError(kNoKind);
    return E_FAIL;
  }
  kind = m_Kinds[vertex];
  return S_OK;
}

void CriticalIndexBase::SetObserver(VRKIPolyOperatorObserver* observer) {
  m_Run.SetObserver(observer);
  m_RingOpe.SetObserver(observer);
}

HRESULT VRKPolyCriticalMorseIndexOperatorImpl::RunImpl() {
  const VRKPolyWatershedTimer timer("VRKPolyCriticalMorseIndexOperatorImpl::RunImpl");
  if (m_Run.IsSkipped("RunImpl")) return m_Run.GetStatus();
  m_Run.Begin();
  if (m_RingOpe.Run() < 0) return m_Run.Fail(kRingRun, "RunImpl", " : error in m_RingOpe.Run();");
  if (!m_RingOpe.IsComputed()) return S_OK;  // interrupted

  std::vector<std::int8_t> kinds(static_cast<std::size_t>(m_Mesh.GetMaxVertexIndex()) + 1, kNone);
  std::atomic<HRESULT> status{S_OK};
  std::vector<int> vertices = CollectNumbers(m_Mesh.GetVertexIterator(), m_Mesh.GetNbVertices());
  const bool isComplete = m_Run.ForEach(vertices, "CriticalOpe", false, [&](int vertex) {
    if (m_Mesh.IsBoundaryVertex(vertex)) return;
    std::vector<int> ring;
    if (m_RingOpe.GetOrderedOneRing(vertex, ring) < 0)
      status = E_FAIL;
    else
      kinds[vertex] = static_cast<std::int8_t>(Classify(vertex, ring));
  });
  if (!isComplete) return S_OK;
  m_Kinds = std::move(kinds);
  timer.Stop();
  return m_Run.Finish(status);
}

int VRKPolyCriticalMorseIndexOperatorImpl::Classify(int vertex, const std::vector<int>& ring) {
  if (ring.empty()) return Undetermined;
  int nbChanges = 0;
  for (std::size_t i = 0; i < ring.size(); ++i)
    if (m_RingOpe.IsLower(vertex, ring[i]) != m_RingOpe.IsLower(vertex, ring[(i + 1) % ring.size()]))
      ++nbChanges;
  if (nbChanges == 0) return m_RingOpe.IsLower(vertex, ring[0]) ? Minimum : Maximum;
  return nbChanges == 2 ? Regular : Saddle;
}

HRESULT VRKPolyCriticalMorseIndexOperatorImplGen::RunImpl() {
  if (m_Run.IsSkipped("RunImpl")) return m_Run.GetStatus();
  const VRKPolyWatershedTimer timer("VRKPolyCriticalMorseIndexOperatorImplGen::RunImpl");
  if (m_RingOpe.Run() < 0) {
    m_Run.ReportError(kRingRun);
    m_Run.Print("RunImpl", " : error in RingOpe.Run");
    return E_FAIL;
  }
  if (!m_RingOpe.IsComputed()) return S_OK;  // interrupted
  m_Run.Begin();

  std::vector<std::int8_t> kinds(static_cast<std::size_t>(m_Mesh.GetMaxVertexIndex()) + 1, kNone);
  std::vector<int> vertices = CollectNumbers(m_Mesh.GetVertexIterator(), m_Mesh.GetNbVertices());
  const bool isComplete = m_Run.ForEach(vertices, "CriticalOpe", false, [&](int vertex) {
    kinds[vertex] = static_cast<std::int8_t>(Classify(vertex));
  });
  if (!isComplete) return S_OK;
  m_Kinds = std::move(kinds);
  timer.Stop();
  return m_Run.Finish();
}

int VRKPolyCriticalMorseIndexOperatorImplGen::Classify(int vertex) {
  const VRKPolyRingDecomposition ring = m_RingOpe.GetDecomposedOneRing(vertex);
  const std::size_t nbLower = m_RingOpe.GetWedges(vertex, ring, 1).parts.size();
  const std::size_t nbHigher = m_RingOpe.GetWedges(vertex, ring, 0).parts.size();
  const bool isBoundary = m_Mesh.IsBoundaryVertex(vertex);
  if (nbLower == nbHigher && nbLower <= 1) return Regular;  // none: alone, or where fans meet
  if (nbHigher == 0 && nbLower == 1) return isBoundary ? BoundaryMaximum : Maximum;
  if (nbLower == 0 && nbHigher == 1) return isBoundary ? BoundaryMinimum : Minimum;
  if (nbLower == 0 || nbHigher == 0) {
    m_Run.Print("RunImpl::classify::operator ()", " : can not deduce kind of vertex");
    return Undetermined;
  }
  return isBoundary ? BoundarySaddle : Saddle;
}
