// Last steps of a segmentation: the watershed lines get the vertices that they became, and the terrain its
// own heights back.
#include <cmath>

#include "watershed/segmentation.h"

using Segmentation = VRKPolyWatershedSegmentationOperatorImpl;

HRESULT Segmentation::EmbeedFlows(Data&) {
  for (Flow_t& flow : m_Flows) {
    const auto append = [&](const PathPoint& point) {
      int vertex = -1;
      const HRESULT status = m_ComplexConvex->GetVertexInd(point, vertex);
      flow.m_PathVertices.push_back(vertex);
      return status;
    };
    HRESULT status = S_OK;
    for (const PathElem& element : flow.m_Path)
      if (status >= 0) status = append(element.m_Start);
    if (status >= 0 && !flow.m_Path.empty()) status = append(flow.m_Path.back().m_End);
    if (status < 0) return m_Run.Fail(28, "EmbeedFlows", " : error in m_ComplexConvex->GetVertexInd");
  }
  return S_OK;
}

HRESULT Segmentation::Unflatten(Data& data) {
  if (!m_HasStarted || m_HasOwnHeights) {  // the tilted heights are gone once the terrain has its own back
    m_Run.ReportError(kNoSubOperator);
    return E_FAIL;
  }
  m_HasOwnHeights = true;
  const std::size_t size = static_cast<std::size_t>(m_Mesh->GetMaxVertexIndex()) + 1;
  data.m_TerrainHeights.assign(size, std::nan(""));
  data.m_TiltedHeights.assign(size, std::nan(""));
  RestoreHeights(data);
  RestorePaths(data);
  return S_OK;
}

// Input vertices get their own heights; those added inside flat triangles the mean of the corners; those
// added on edges a height between the ends, by distance in plan.
void Segmentation::RestoreHeights(Data& data) const {
  std::vector<double>&terrain = data.m_TerrainHeights, &tilted = data.m_TiltedHeights;
  const auto restore = [&](int vertex, double height) {
    VRKMathPoint p = m_Mesh->GetVertexPosition(vertex);
    tilted[vertex] = p.z;
    terrain[vertex] = p.z = height;
    m_Mesh->SetVertexPosition(vertex, p);
  };
  for (int v = 1; v < static_cast<int>(m_UntiltedHeights.size()); ++v) restore(v, m_UntiltedHeights[v]);
  if (m_Tilter)
    for (const auto& [triangle, corners, vertex] : m_Tilter->GetSplitTriangles())
      restore(vertex, (terrain[corners[0]] + terrain[corners[1]] + terrain[corners[2]]) / 3);
  if (!m_ComplexConvex) return;

  for (const auto& [edge, param, point, vertex] : m_ComplexConvex->GetInsertedVertices()) {
    if (vertex == 0) continue;  // the run was interrupted before it was added
    const VRKMathPoint a = m_Mesh->GetVertexPosition(edge.first), b = m_Mesh->GetVertexPosition(edge.second);
    const double length = std::hypot(b.x - a.x, b.y - a.y);
    if (length >= m_Tolerance.GetResolution()) {
      restore(vertex, a.z + std::hypot(point.x - a.x, point.y - a.y) / length * (b.z - a.z));
    } else {
      const VRKMathPoint middle = Lerp(a, b, 0.5);
      m_Mesh->SetVertexPosition(vertex, {middle.x, middle.y, point.z});
      restore(vertex, middle.z);
    }
  }
}

void Segmentation::RestorePaths(const Data& data) {
  const auto restore = [&](PathPoint& point) {
    const PointPos& position = point.m_Pos;
    const auto heightOf = [&](int vertex) { return Data::GetHeight(data.m_TerrainHeights, vertex); };
    if (position.m_Kind == PointPos::OnVertex) {
      point.m_Point.z = heightOf(position.m_Index);
    } else if (position.m_Kind == PointPos::OnEdge) {
      const double w = position.m_Param;
      point.m_Point.z = (1 - w) * heightOf(position.m_VertexJ) + w * heightOf(position.m_VertexI);
    }
  };
  for (Saddle_t& saddle : m_Saddles)
    for (Data::PathFromSaddle& path : saddle.m_Paths)
      for (PathElem& element : path.m_Elements) {
        restore(element.m_Start);
        restore(element.m_End);
      }
}
