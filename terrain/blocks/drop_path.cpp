/*
 * Prepares the operator for its walks. Init guards InitInternal, which has RunSubOperators make or
 * reuse three operators, computes the slopes at the vertices and then runs a vertex slope operator
 * on them. Lent operators must be set before Init, which is where they are read. An interruption
 * also gives S_OK, so only IsComputed tells whether the preparation is complete.
 */
#include "blocks/drop_path.h"

#include <algorithm>

#include "mesh_tools/checks.h"
#include "system/error.h"

std::unique_ptr<VRKPolyDropPathOnTerrainOperator> VRKPolyDropPathOnTerrainOperator::CreateInstance(
    const VRKIPolyMesh& mesh, const VRKTolerance& tolerance) {
  return std::make_unique<VRKPolyDropPathOnTerrainOperatorImpl>(mesh, tolerance);
}

using DropPath = VRKPolyDropPathOnTerrainOperatorImpl;

DropPath::VRKPolyDropPathOnTerrainOperatorImpl(const VRKIPolyMesh& mesh, const VRKTolerance& tolerance)
    : VRKPolyDropPathOnTerrainOperatorPriv(mesh),
      m_Tolerance(tolerance),
      m_Resolution(tolerance.GetResolution()),
      m_Run("VRKPolyDropPathOnTerrainOperatorImpl"),
      m_Slopes(mesh, tolerance) {}

// Null leaves the present choice in place. The pointer is kept without ownership, so a lent
// operator must outlive its use here; the same holds for the next two setters.
void DropPath::SetSlopeOpe(VRKPolySteepestSlopeOperator* slopes) {
  if (slopes) m_SlopeOpe = slopes;
}
void DropPath::SetIndexOpe(VRKPolyCriticalMorseIndexOperator* kinds) {
  if (kinds) m_IndexOpe = kinds;
}
void DropPath::SetRidgeValleyOpe(VRKPolyRidgeValleyOperator* edges) {
  if (edges) m_RidgeValleyOpe = edges;
}

// Its own operators have no other observer, also when it changes between two runs.
void DropPath::SetObserver(VRKIPolyOperatorObserver* observer) {
  m_Run.SetObserver(observer);
  // Lent operators are left out and keep the observer they have. The own ones are null until
  // InitInternal has made them.
  if (m_OwnSlopeOpe) m_OwnSlopeOpe->SetObserver(observer);
  if (m_OwnIndexOpe) m_OwnIndexOpe->SetObserver(observer);
  if (m_OwnRidgeValleyOpe) m_OwnRidgeValleyOpe->SetObserver(observer);
  if (m_VertexSlopeOpe) m_VertexSlopeOpe->SetObserver(observer);
}

// Turns a VRKError into a failure status that carries its text; exceptions of other types pass
// through.
HRESULT DropPath::Init() {
  m_Run.Announce();
  try {
    return InitInternal();
  } catch (const VRKError& error) {
    return m_Run.Fail(kInit, "Init", std::string(" : error in InitInternal ! ") + error.what());
  }
}

HRESULT DropPath::InitInternal() {
  const VRKPolyWatershedTimer timer("VRKPolyDropPathOnTerrainOperatorImpl::Init");
  if (m_Run.IsSkipped("InitInternal")) return S_OK;
  if (VRKPolyMeshConsistentOrientationChecker::Check(m_Mesh) != 0)
    return m_Run.Fail(kBadMesh, "InitInternal",
                      " : neighbouring triangles run along their edge in the same direction");

  if (const HRESULT status = RunSubOperators(); status < 0) return status;
  // A sub-operator can stop early with a status that is no failure. Going on would build slopes on
  // incomplete results.
  if (!m_IndexOpe->IsComputed() || !m_SlopeOpe->IsComputed() || !m_RidgeValleyOpe->IsComputed()) return S_OK;
  // Sized by the highest vertex number, so that a number serves directly as index: a highest
  // number of 12 needs 13 marks.
  m_SingularVertices.Reset(m_Mesh.GetMaxVertexIndex() + 1);
  m_Slopes.Compute(*m_SlopeOpe, m_Run, m_SlopeTestStatus, m_SingularVertices);

  // Has to come after Compute, because the new operator is built on m_Slopes. The call is virtual,
  // so a derived class can supply its own kind.
  m_VertexSlopeOpe = CreateVertexSlopeOpe();
  m_VertexSlopeOpe->SetObserver(m_Run.GetObserver());
  if (m_VertexSlopeOpe->Run() < 0) {
    m_Run.ReportError(kVertexSlope);
    return E_FAIL;
  }
  if (!m_VertexSlopeOpe->IsComputed()) return S_OK;  // interrupted
  m_Run.Begin("Init");
  if (m_Run.IsInterrupted()) return S_OK;
  timer.Stop();
  return m_Run.Finish();
}

// Those that are lent skip what they have done. The others are made here, anew after a run that failed: the
// terrain may have been edited since.
HRESULT DropPath::RunSubOperators() {
  // An operator is lent when its pointer is set and differs from the own one. On the first run
  // both are null, so one is made; on a later run both are equal, so it is replaced.
  const auto isLent = [](const auto* ope, const auto& own) { return ope && ope != own.get(); };
  if (!isLent(m_SlopeOpe, m_OwnSlopeOpe)) {
    m_OwnSlopeOpe = std::make_unique<VRKPolySteepestSlopeOperatorImpl>(m_Mesh, m_Tolerance);
    m_OwnSlopeOpe->SetObserver(m_Run.GetObserver());
    m_SlopeOpe = m_OwnSlopeOpe.get();
  }
  // Comes after the slope block because an own ridge and valley operator is given m_SlopeOpe,
  // which must already point to the operator of this run.
  if (!isLent(m_RidgeValleyOpe, m_OwnRidgeValleyOpe)) {
    m_OwnRidgeValleyOpe = std::make_unique<VRKPolyRidgeValleyOperatorImpl2>(m_Mesh, m_Tolerance);
    m_OwnRidgeValleyOpe->SetObserver(m_Run.GetObserver());
    m_OwnRidgeValleyOpe->SetSlopeOpe(m_SlopeOpe);
    m_RidgeValleyOpe = m_OwnRidgeValleyOpe.get();
  }
  if (!isLent(m_IndexOpe, m_OwnIndexOpe)) {
    m_OwnIndexOpe = std::make_unique<VRKPolyCriticalMorseIndexOperatorImplGen>(
        m_Mesh, "VRKPolyCriticalMorseIndexOperatorImpl");  // as it is announced
    m_OwnIndexOpe->SetObserver(m_Run.GetObserver());
    m_IndexOpe = m_OwnIndexOpe.get();
  }
  const auto run = [&](auto& ope, int code) {
    const HRESULT status = ope.Run();
    if (status < 0) m_Run.ReportError(code);
    return status;
  };
  HRESULT status = run(*m_IndexOpe, kIndexRun);
  // Each operator runs only if the one before it is computed. Otherwise the status so far is
  // returned and InitInternal makes the final check.
  if (status >= 0 && m_IndexOpe->IsComputed()) status = run(*m_SlopeOpe, kSlopeRun);
  if (status >= 0 && m_SlopeOpe->IsComputed()) status = run(*m_RidgeValleyOpe, kRidgeValleyRun);
  return status;
}

std::unique_ptr<VRKPolyVertexSlopeOperator> DropPath::CreateVertexSlopeOpe() const {
  return std::make_unique<VRKPolyVertexSlopeOperator>(m_Slopes);
}

// Gives E_POINTER as long as no vertex slope operator has been made.
HRESULT DropPath::GetFirstSlope(int vertex, int flag, Slope& slope) const {
  return m_VertexSlopeOpe ? m_VertexSlopeOpe->GetFirstSlope(vertex, flag, slope) : E_POINTER;
}
