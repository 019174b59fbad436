/*
 * Workers flag in parallel the triangles that pass IsFromAbove yet have a negative doubled area,
 * and a serial pass then gathers their numbers.
 */
#include <algorithm>

#include "VRKPolyTerrainChecker.h"
#include "blocks/flat_triangle.h"
#include "blocks/operator_run.h"

HRESULT VRKPolyTerrainChecker::GetOverhangingTriangles(std::vector<int>& triangles) const {
  const VRKPolyWatershedTimer timer("VRKPolyTerrainChecker::GetOverhangingTriangles");
  std::vector<int> all = CollectNumbers(m_Mesh->GetTriangleIterator(), m_Mesh->GetNbTriangles());
  // One char for each number, as neighbouring bits of a vector<bool> could not be written from
  // several threads at once.
  std::vector<char> isOverhanging(static_cast<std::size_t>(m_Mesh->GetMaxTriangleIndex()) + 1);
  const OperatorRun run("VRKPolyTerrainChecker");
  run.ForEach(all, "TerrainChecker", true, [&](int t) {
    const std::array<int, 3> corners = m_Mesh->GetTriangle(t);
    if (m_IgnoreBoundaryTriangles &&
        std::any_of(corners.begin(), corners.end(), [&](int v) { return m_Mesh->IsBoundaryVertex(v); }))
      return;
    const TriangleView view(m_Mesh->GetTrianglePositions(t));
    isOverhanging[t] = view.IsFromAbove() && view.GetDoubledArea() < 0;
  });
  // Appends in the iterator's order, whichever thread finished first.
  for (const int t : all)
    if (isOverhanging[t]) triangles.push_back(t);
  timer.Stop();
  return S_OK;
}
