#include "blocks/vertex_slopes.h"

#include <algorithm>
#include <cmath>

#include "VRKPolyRingOperator.h"
#include "mesh/facet_geometry.h"
#include "system/error.h"

namespace {
constexpr int kDescending = VRKPolyDropPathOnTerrainOperator::kDescending;
constexpr double kNoExit = -1;
}  // namespace

bool IsSteeper(int flag, const Slope& a, const Slope& b) {
  const auto round = [](const VRKMathVector& v) {
    constexpr double kGrid = 1e10;
    return VRKMathVector{std::round(v.x * kGrid), std::round(v.y * kGrid), std::round(v.z * kGrid)};
  };
  const VRKMathVector p = round(a.m_Direction), q = round(b.m_Direction);
  return flag == kDescending ? VRKPolyRingOperator::LocalCmpVector(p, q)
                             : VRKPolyRingOperator::LocalCmpVector(q, p);
}

void VertexSlopes::Compute(VRKPolySteepestSlopeOperator& slopes, const OperatorRun& run, bool isFlatTested,
                           AtomicMarks& singular) {
  const VRKPolyWatershedTimer timer("VRKPolyDropPathOnTerrainOperatorImpl::ComputeSlopesAtVertices");
  m_SlopeOpe = &slopes;
  std::vector<Lists> lists(static_cast<std::size_t>(m_Mesh.GetMaxVertexIndex()) + 1);
  std::vector<int> vertices = CollectNumbers(m_Mesh.GetVertexIterator(), m_Mesh.GetNbVertices());
  TimedParallelForEach(
      vertices, [&](int v) { lists[v] = ComputeAt(v, run, isFlatTested, singular); }, "DropPathOpe");

  std::size_t size = 0;
  for (const Lists& list : lists) size += list[0].size() + list[1].size();
  m_Records.clear();
  m_Records.reserve(size);
  m_Starts.assign(1, 0);
  m_Starts.reserve(2 * lists.size() + 1);
  for (const Lists& list : lists)
    for (const std::vector<Record>& records : list) {
      m_Records.insert(m_Records.end(), records.begin(), records.end());
      m_Starts.push_back(m_Records.size());
    }
  timer.Stop();
}

// Each direction stands in one list: downhill ones lead to a point that is not higher than the vertex.
VertexSlopes::Lists VertexSlopes::ComputeAt(int vertex, const OperatorRun& run, bool isFlatTested,
                                            AtomicMarks& singular) const {
  const VRKMathPoint p = m_Mesh.GetVertexPosition(vertex);
  std::array<std::vector<std::pair<Slope, Record>>, 2> found;
  const auto add = [&](const VRKMathPoint& target, const Record& record) {
    const int flag = VRKPolyRingOperator::LocalCmpPoint(p, target) ? 0 : 1;
    found[flag].emplace_back(MakeSlope(vertex, flag, record), record);
  };

  VRKRawCollint neighbours;
  m_Mesh.GetVertexNeighborsOfVertex(vertex, neighbours);
  for (const int neighbour : neighbours) add(m_Mesh.GetVertexPosition(neighbour), {neighbour, -1, 0});
  for (const int triangle : m_Mesh.GetFacetNeighborsOfVertex(vertex)) {
    VRKMathVector slope;
    if (m_SlopeOpe->GetSlopeAtTriangle(triangle, slope) < 0) {
      run.ReportError(kVertexSlope);
      return {};
    }
    if (isFlatTested && slope == VRKMathVector{}) {
      run.ReportError(kVertexSlope);
      throw VRKInternalError("Null triangle slope", "VRKPolyDropPathOnTerrainOperatorImpl");
    }
    if (slope.Norm() < m_Resolution * m_Resolution) continue;
    const int corner = VRKFacetCorner(m_Mesh.GetTriangle(triangle), vertex);
    const double param = FindExit(vertex, triangle, corner, slope, singular);
    if (param == kNoExit) continue;
    const PathPoint exit = MakePointOnEdge(m_Mesh, triangle, (corner + 1) % 3, param);
    add(exit.m_Point, {triangle, corner, exit.m_Pos.m_Param});
  }

  Lists lists;
  for (int flag = 0; flag < 2; ++flag) {
    std::stable_sort(found[flag].begin(), found[flag].end(),
                     [&](const auto& a, const auto& b) { return IsSteeper(flag, a.first, b.first); });
    lists[flag].reserve(found[flag].size());
    for (const auto& [slope, record] : found[flag]) lists[flag].push_back(record);
  }
  return lists;
}

// Where the steepest line through a corner meets the opposite side, as the weight of the next corner. A line
// that ends on a vertex, or runs along a side, gives no exit: the edge there leads the same way.
double VertexSlopes::FindExit(int vertex, int triangle, int corner, const VRKMathVector& slope,
                              AtomicMarks& singular) const {
  const std::optional<double> param = CrossOppositeSide(m_Mesh, triangle, corner, slope);
  if (!param || *param < -m_Resolution) {
    singular.Set(vertex);
    return kNoExit;
  }
  if (*param > 1 + m_Resolution) return kNoExit;
  const PathPoint exit = MakeExit(m_Mesh, triangle, (corner + 1) % 3, *param, m_Resolution);
  if (exit.m_Pos.m_Kind == PointPos::OnEdge) return *param;
  singular.Set(exit.m_Pos.m_Index);
  return kNoExit;
}

Slope VertexSlopes::MakeSlope(int vertex, int flag, const Record& record) const {
  Slope slope;
  if (record.corner < 0) {
    slope.m_Elem.m_Type = StepElem::Edge;
    slope.m_Elem.m_Index = vertex;
    slope.m_Elem.m_Other = record.element;
    slope.m_Direction =
        (m_Mesh.GetVertexPosition(record.element) - m_Mesh.GetVertexPosition(vertex)).Normalized();
    return slope;
  }
  slope.m_Elem.m_Type = StepElem::Triangle;
  slope.m_Elem.m_Index = record.element;
  slope.m_Elem.m_Corner = record.corner;
  slope.m_Elem.m_Param = record.param;
  slope.m_Elem.m_Exit =
      MakePointOnEdge(m_Mesh, record.element, (record.corner + 1) % 3, record.param).m_Point;
  m_SlopeOpe->GetSlopeAtTriangle(record.element, slope.m_Direction);
  if (flag != kDescending) slope.m_Direction = -slope.m_Direction;
  return slope;
}

int VertexSlopes::GetCount(int vertex, int flag) const {
  if (vertex < 1 || 2 * static_cast<std::size_t>(vertex) + 2 >= m_Starts.size()) return 0;
  return static_cast<int>(m_Starts[2 * static_cast<std::size_t>(vertex) + flag + 1] - GetStart(vertex, flag));
}

Slope VertexSlopes::Get(int vertex, int flag, int place) const {
  return MakeSlope(vertex, flag, m_Records[GetStart(vertex, flag) + static_cast<std::size_t>(place)]);
}

std::vector<Slope> VertexSlopes::GetAll(int vertex, int flag) const {
  std::vector<Slope> slopes;
  for (int i = 0; i < GetCount(vertex, flag); ++i) slopes.push_back(Get(vertex, flag, i));
  return slopes;
}

std::vector<Slope> VertexSlopes::GetAllInto(int vertex, int flag,
                                            std::span<const std::pair<int, int>> elements) const {
  std::vector<Slope> slopes;
  for (int i = 0; i < GetCount(vertex, flag); ++i) {
    const Record& record = m_Records[GetStart(vertex, flag) + static_cast<std::size_t>(i)];
    const std::pair<int, int> target{record.corner < 0 ? 1 : 0, record.element};
    if (std::binary_search(elements.begin(), elements.end(), target))
      slopes.push_back(MakeSlope(vertex, flag, record));
  }
  return slopes;
}
