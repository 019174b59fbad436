// Last steps of a segmentation: the watershed lines get the vertices that they became, and the terrain its
// own heights back.
#include <cmath>

#include "blocks/vertex_height.h"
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
    for (const PathElem& element : flow.m_Path) {
      if (status < 0) break;
      status =
          element.m_Type == PathElem::AlongEdge
              ? m_ComplexConvex->AppendVerticesOnEdge(element.m_Start, element.m_End,
                                                      m_FlowOpe->GetEdgeOfElem(element), flow.m_PathVertices)
              : append(element.m_Start);
      if (const int end = m_ComplexConvex->GetExchangedEnd(element.m_Triangle, element.m_Start); end != 0)
        flow.m_PathVertices.push_back(end);
    }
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
  const bool isComplete = m_Run.IsComputed();  // an interrupted run leaves the record empty
  if (isComplete) data.m_TiltedHeights = CollectHeights();
  if (m_Tilter) m_Tilter->RestoreHeights(*m_Mesh);
  if (m_ComplexConvex) m_ComplexConvex->RestoreHeights(m_Tolerance.GetResolution());
  if (!isComplete) return S_OK;
  data.m_TerrainHeights = CollectHeights();
  data.ChooseSaddles(*m_Mesh);  // the lowest place of a frontier may have been a level one that was tilted
  return S_OK;
}

void Segmentation::SetHeights(std::span<const std::pair<int, double>> heights) {
  for (const auto& [vertex, height] : heights) SetHeight(*m_Mesh, vertex, height);
  m_Tilter->PlaceAddedVertices(*m_Mesh);
  m_ComplexConvex->RestoreHeights(m_Tolerance.GetResolution());
}

std::vector<double> Segmentation::CollectHeights() const {
  std::vector<double> heights{std::nan("")};
  heights.reserve(static_cast<std::size_t>(m_Mesh->GetMaxVertexIndex()) + 1);
  for (const int v : m_Mesh->GetVertexIterator()) heights.push_back(m_Mesh->GetVertexPosition(v).z);
  return heights;
}
