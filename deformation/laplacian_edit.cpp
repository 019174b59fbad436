/*
 * Makes the free vertices of a mesh follow a set of handles whose displacements are given. The
 * first run builds and factorises the equations and records the rest positions; later runs only
 * solve them for new displacements. All handles must therefore be set before the first run, while
 * their displacements may change between runs. Each result is written to the mesh as rest position
 * plus displacement, so runs do not add up.
 */
#include "laplacian_edit.h"

#include <cmath>

#include "edit_debug_files.h"
#include "norm_of_square.h"
#include "system/output.h"

namespace {

constexpr const char* kSourceFile = "VRKPolyLaplacianEditImp";

}  // namespace

std::unique_ptr<VRKPolyLaplacianEditOper> VRKCreateLaplacianEditOper(VRKIPolyMesh* iMesh) {
  return std::make_unique<VRKPolyLaplacianEditImp>(iMesh);
}

HRESULT VRKPolyLaplacianEditImp::SetHandle(int iVertex, const VRKMathVector& iDisplacement) {
  if (!m_Mesh || !m_Mesh->IsValidVertex(iVertex))
    return ReturnErrorNullPointer(E_FAIL, kSourceFile, __LINE__);
  // Rejects NaN and infinite components, and also finite ones whose square overflows, such as
  // 1e200.
  if (!std::isfinite(iDisplacement.SquareNorm())) return E_FAIL;
  // A vertex that is a handle already only gets a new displacement. GetNbFree counts on the
  // handles being distinct.
  if (const int* place = m_HandlePlaces.Find(iVertex)) {
    m_HandleDisplacements[*place] = iDisplacement;
    return S_OK;
  }
  // Another handle would change which vertices are free, and the kept matrix is split by that.
  if (m_Built) {
    VRKHVMOutput::GetOut() << " Error : Set of new Indes is forbiden !\n";
    return 1;
  }
  m_Handles.Append(iVertex);
  m_HandleDisplacements.Append(iDisplacement);
  // The size after appending is the place of the new entry, counted from 1.
  m_HandlePlaces.Insert(iVertex, m_Handles.Size());
  return S_OK;
}

HRESULT VRKPolyLaplacianEditImp::Run() {
  // Written before anything moves: the file shows the mesh as this run finds it, which after an
  // earlier run is the deformed one.
  WriteEditDebugFiles(m_Mesh, m_Handles, m_HandleDisplacements);
  if (!m_Built && BuildOperator() != S_OK) return E_FAIL;
  if (!m_System) return ReturnErrorNullPointer(E_FAIL, kSourceFile, __LINE__);
  DisplacementSystem::Displacements displacements;
  return SolveDisplacements(displacements) ? MoveVertices(displacements) : E_FAIL;
}

// What depends on the shape and the choice of handles, but not on their displacements.
HRESULT VRKPolyLaplacianEditImp::BuildOperator() {
  VRKMathSparseMxNMatrix laplacian;
  if (ComputeLaplacian(m_Mesh, m_Handles, laplacian, m_Vertices) != S_OK) return E_FAIL;
  m_RestPositions.clear();
  // Read once, before MoveVertices overwrites the positions in the mesh.
  for (const int vertex : m_Vertices) m_RestPositions.push_back(m_Mesh->GetVertexPosition(vertex));
  double share = 0;
  if (m_BiLaplacianWeight > 0 && m_Vertices.Size() > 0) {
    const double norm = laplacian.norm(), squareNorm = GetNormOfSquare(laplacian);
    VRKHVMOutput::GetOut() << " Laplacian SchurNorm = " << norm << "\n"
                           << " BiLaplacian SchurNorm = " << squareNorm << "\n"
                           << " ratio SchurNorm = " << norm / squareNorm << "\n";
    // Makes the norm of share · L² equal to the weight times that of L. Norms of 10 and 40 with
    // the weight 0.01 give 0.0025, and 0.0025 · 40 is 0.1. The weight is used only here, so
    // changing it after the first run has no effect.
    if (squareNorm > 0) share = m_BiLaplacianWeight * norm / squareNorm;
  }
  // If every vertex is a handle there is no system, and Run reports an error.
  if (GetNbFree() > 0) m_System.emplace(laplacian, share, GetNbFree());
  m_Built = true;
  return S_OK;
}

bool VRKPolyLaplacianEditImp::SolveDisplacements(DisplacementSystem::Displacements& displacements) const {
  const int nbFree = GetNbFree();
  displacements.setZero(4, m_Vertices.Size());
  // The handles stand behind the free vertices in the order of the mesh, not in that of SetHandle,
  // so each displacement is looked up by vertex.
  for (int slot = nbFree + 1; slot <= m_Vertices.Size(); ++slot)
    displacements.col(slot - 1).head<3>() =
        ToEigen(m_HandleDisplacements[m_HandlePlaces.Locate(m_Vertices[slot])]);

  // Entries of one triangle with its diagonal: 1000 free vertices give 500500. With 100000 the
  // product no longer fits 32 bits.
  const std::int64_t size = nbFree, full = size * (size + 1) / 2, stored = m_System->GetNbEntries();
  std::ostream& out = VRKHVMOutput::GetOut();
  out << " Size Syteme = " << size << "\n";
  out << " NoNulls in Hessian = " << stored << " / " << full << " => "
      << 100 * static_cast<double>(stored) / static_cast<double>(full) << "%\n";
  double energy = 0;
  // Checked before the mesh is touched, so a failed solution leaves it as it was.
  if (!m_System->Solve(displacements, energy) || !displacements.allFinite()) return false;
  out << "Energie finale =" << energy << "\n";
  return true;
}

HRESULT VRKPolyLaplacianEditImp::MoveVertices(const DisplacementSystem::Displacements& displacements) {
  for (int slot = 0; slot < m_Vertices.Size(); ++slot)
    m_Mesh->SetVertexPosition(m_Vertices[slot + 1],
                              m_RestPositions[slot] + ToVector(displacements.col(slot).head<3>()));
  return S_OK;
}

// Looks at the direct neighbours of iVertex only, not at everything within the radius. The vertex
// itself comes first, whatever its distance from the centre.
HRESULT VRKPolyLaplacianEditImp::GetNeighborsInSphere(const VRKMathPoint& iCenter, int iVertex,
                                                      double iRadius, VRKRawCollint& oVertices) const {
  oVertices.RemoveAll();
  if (!m_Mesh) return ReturnErrorNullPointer(E_FAIL, kSourceFile, __LINE__);
  oVertices.Append(iVertex);
  VRKRawCollint ring;
  m_Mesh->GetVertexNeighborsOfVertex(iVertex, ring);
  for (const int neighbor : ring)
    if (m_Mesh->GetVertexPosition(neighbor).SquareDistanceTo(iCenter) < iRadius * iRadius)
      oVertices.Append(neighbor);
  return S_OK;
}

int VRKPolyLaplacianEditImp::ProjectOnMesh(const VRKMathPoint& iPoint, VRKMathPoint& oProjected,
                                           int& oNearestVertex) {
  if (!m_Mesh) return ReturnErrorNullPointer(666, kSourceFile, __LINE__);
  // The tree is kept between calls and rebuilt once it is not for this mesh any more.
  if (!m_Tree || !m_Tree->IsFor(*m_Mesh)) m_Tree.emplace(*m_Mesh);
  const VRKPolyTriangleTree::Closest closest = m_Tree->GetClosest(iPoint);
  if (closest.triangle == 0) return ReturnErrorNullPointer(666, kSourceFile, __LINE__);
  oProjected = closest.point;
  const auto& weights = closest.weights;
  // The corner with the largest weight is taken as the nearest: 0.2, 0.5 and 0.3 choose corner 1.
  int corner = weights[0] > weights[1] ? 0 : 1;
  if (weights[2] > weights[corner]) corner = 2;
  oNearestVertex = m_Mesh->GetTriangle(closest.triangle)[corner];
  return 0;
}
