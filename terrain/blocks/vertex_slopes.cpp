/*
 * Keeps for each vertex the steepest way up and the steepest way down as small records, and builds
 * full slopes from them on request. Compute must come first: it sets the slope operator that later
 * calls read, and fills the table in parallel, where each body writes only the slots of its own
 * vertex and the shared marks are atomic. FindSteepest and GetAllInto share FindLineAcross,
 * GetFlag and GetSteepness and break ties alike, so that the kept slope is also the head of the
 * full list.
 */
#include "blocks/vertex_slopes.h"

#include <algorithm>
#include <cmath>
#include <numbers>

#include "VRKPolyRingOperator.h"
#include "blocks/steepest_slope.h"
#include "mesh/facet_geometry.h"
#include "system/error.h"

namespace {

constexpr int kAscending = VRKPolyDropPathOnTerrainOperator::kAscending;
constexpr int kDescending = VRKPolyDropPathOnTerrainOperator::kDescending;

// Tells slopes apart by the height of their unit vector, which is nearly 1 on all steep ones: with x and y in
// degrees and z in metres, that is all ground. Beyond 45 degrees it goes on with the logarithm of the slope,
// so that rounding is as fine there, in relation to the slope.
double GetHeightOfSlope(const VRKMathVector& direction) {
  constexpr double kSteep = std::numbers::sqrt2 / 2;
  if (std::abs(direction.z) <= kSteep) return direction.z;
  // At 45 degrees the logarithm is 0, so both branches meet there. Plan lengths of 0.001 and 0.002
  // give about 7.27 and 6.58, though their z differ by only 0.0000015. The lower bound keeps the
  // logarithm finite for a vertical direction.
  const double onPlan = std::max(std::hypot(direction.x, direction.y), 1e-300);
  return std::copysign(kSteep + std::log(kSteep / onPlan), direction.z);
}

using Steepness = std::array<std::int64_t, 3>;  // smaller is steeper

Steepness GetSteepness(int flag, const VRKMathVector& direction) {
  // The sign makes the steeper one smaller for both flags. Descending z of -0.5 and -0.1 become
  // 15000000000 and 19000000000, so -0.5 comes first. The offset of 2e10 keeps x and y positive,
  // where adding 0.5 and cutting off rounds to the nearest.
  const double sign = flag == kDescending ? 1e10 : -1e10;
  const auto round = [&](double x) { return static_cast<std::int64_t>(sign * x + 2e10 + 0.5); };
  return {round(GetHeightOfSlope(direction)), round(direction.x), round(direction.y)};
}

}  // namespace

bool IsSteeper(int flag, const Slope& a, const Slope& b) {
  return GetSteepness(flag, a.m_Direction) < GetSteepness(flag, b.m_Direction);
}

void VertexSlopes::Compute(VRKPolySteepestSlopeOperator& slopes, const OperatorRun& run, bool isFlatTested,
                           AtomicMarks& singular) {
  const VRKPolyWatershedTimer timer("VRKPolyDropPathOnTerrainOperatorImpl::ComputeSlopesAtVertices");
  m_SlopeOpe = &slopes;
  // Element 0 in a fresh record means no slope; a vertex that hasSlopes turns down stays that way.
  m_Steepest.assign(static_cast<std::size_t>(m_Mesh.GetMaxVertexIndex()) + 1, {});
  m_IsOnBorder.assign(m_Steepest.size(), 0);
  std::vector<int> vertices = CollectNumbers(m_Mesh.GetVertexIterator(), m_Mesh.GetNbVertices());
  const auto hasSlopes = [&](int vertex) {
    const std::span<const int> around = m_Mesh.GetFacetNeighborsOfVertex(vertex);
    std::size_t nbFlat = 0;
    bool isOnLevelGround = false;
    for (const int triangle : around) {
      VRKMathVector slope;
      // One triangle without a slope leaves the vertex without any, but the other vertices go on.
      if (m_SlopeOpe->GetSlopeAtTriangle(triangle, slope) < 0) {
        run.ReportError(kVertexSlope);
        return false;
      }
      if (!isFlatTested || slope != VRKMathVector{}) continue;
      ++nbFlat;
      isOnLevelGround |= HasRoomOnPlan(m_Mesh.GetTrianglePositions(triangle), m_Tolerance);
    }
    // Of six triangles, two flat ones without room on the plan are let through, one flat one with
    // room is not, and six flat ones are refused in either case.
    if (nbFlat == 0 || (nbFlat < around.size() && !isOnLevelGround)) return true;
    run.ReportError(kVertexSlope);
    throw VRKInternalError("Null triangle slope", "VRKPolyDropPathOnTerrainOperatorImpl");
  };
  TimedParallelForEach(
      vertices,
      [&](int v) {
        if (hasSlopes(v)) FindSteepest(v, singular);
      },
      "DropPathOpe");
  timer.Stop();
}

// Each direction stands in one list: downhill ones lead to a point that is not higher than the vertex.
int VertexSlopes::GetFlag(int vertex, const VRKMathPoint& target) const {
  return VRKPolyRingOperator::LocalCmpPoint(m_Mesh.GetVertexPosition(vertex), target) ? kAscending
                                                                                      : kDescending;
}

void VertexSlopes::FindSteepest(int vertex, AtomicMarks& singular) {
  std::array<Record, 2>& steepest = m_Steepest[vertex];
  std::array<Steepness, 2> best;
  // Larger than any real steepness, so the first candidate for each flag is taken.
  best.fill({INT64_MAX, 0, 0});
  const auto add = [&](const VRKMathPoint& target, const VRKMathVector& direction, const Record& record) {
    const int flag = GetFlag(vertex, target);
    const Steepness steepness = GetSteepness(flag, direction);
    // Of equally steep ways an edge goes before a triangle, then the lower number wins: the edge
    // to 7 beats triangle 3, and the edge to 5 beats both. The result does not hang on the order
    // of the triangles.
    const auto rank = [](const Record& r) { return std::pair(r.corner >= 0, r.element); };
    if (steepness > best[flag] || (steepness == best[flag] && rank(steepest[flag]) < rank(record))) return;
    best[flag] = steepness;
    steepest[flag] = record;
  };
  const VRKMathPoint p = m_Mesh.GetVertexPosition(vertex);
  for (const int triangle : m_Mesh.GetFacetNeighborsOfVertex(vertex)) {
    const std::array<int, 3> corners = m_Mesh.GetTriangle(triangle);
    const int corner = VRKFacetCorner(corners, vertex), last = (corner + 2) % 3;
    const auto addNeighbour = [&](int neighbour) {
      const VRKMathPoint target = m_Mesh.GetVertexPosition(neighbour);
      add(target, (target - p).Normalized(), {neighbour, -1, 0});
    };
    const std::array<int, 3> across = m_Mesh.GetTriangleNeighbors(triangle);
    addNeighbour(corners[(corner + 1) % 3]);  // the other one is next in the triangle across
    // Side i runs from corner i to the next, so side last joins the last corner to the vertex. In
    // a closed ring of six triangles each neighbour is added once; a lone triangle adds both of
    // its own here.
    if (across[last] == 0) addNeighbour(corners[last]);
    if (across[last] == 0 || across[corner] == 0) m_IsOnBorder[vertex] = 1;
    const std::optional<Record> line = FindLineAcross(vertex, triangle, &singular);
    if (!line) continue;
    const VRKMathPoint exit = MakePointOnEdge(m_Mesh, triangle, (line->corner + 1) % 3, line->param).m_Point;
    VRKMathVector slope;
    m_SlopeOpe->GetSlopeAtTriangle(triangle, slope);
    // The triangle's slope points downhill, so it is turned round when the exit is higher than the
    // vertex, as MakeSlope does later.
    add(exit, GetFlag(vertex, exit) == kDescending ? slope : -slope, *line);
  }
}

// Where the steepest line through a corner meets the opposite side, as the weight of the next corner. A line
// that ends on a vertex, or runs along a side, gives none: the edge there leads the same way.
std::optional<VertexSlopes::Record> VertexSlopes::FindLineAcross(int vertex, int triangle,
                                                                 AtomicMarks* singular) const {
  // Only Compute passes marks; later queries pass null and leave them as they were.
  const auto mark = [&](int v) {
    if (singular) singular->Set(v);
  };
  VRKMathVector slope;
  m_SlopeOpe->GetSlopeAtTriangle(triangle, slope);
  if (slope == VRKMathVector{}) return std::nullopt;
  const int corner = VRKFacetCorner(m_Mesh.GetTriangle(triangle), vertex);
  const std::optional<double> param = CrossOppositeSide(m_Mesh, triangle, corner, slope);
  // Without a crossing, or with one before the start of the side, the vertex is marked; one beyond
  // the end gives no line and no mark. The small margin lets values just outside the side go on to
  // MakeExit.
  if (!param || *param < -kWeightResolution) {
    mark(vertex);
    return std::nullopt;
  }
  if (*param > 1 + kWeightResolution) return std::nullopt;
  const PathPoint exit = MakeExit(m_Mesh, triangle, (corner + 1) % 3, *param);
  if (exit.m_Pos.m_Kind == PointPos::OnEdge) return Record{triangle, corner, exit.m_Pos.m_Param};
  // The exit was placed on a vertex, so the line ends there and that vertex is marked instead.
  mark(exit.m_Pos.m_Index);
  return std::nullopt;
}

// Positions and slopes are read afresh, so the mesh and the slope operator must still be as
// Compute found them, or direction and flag may no longer agree.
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

Slope VertexSlopes::GetSteepest(int vertex, int flag) const {
  // Has must be true: an empty record looks like an edge to vertex 0.
  return MakeSlope(vertex, flag, m_Steepest[vertex][flag]);
}

std::vector<Slope> VertexSlopes::GetAll(int vertex, int flag) const {
  std::vector<std::pair<int, int>> elements;
  VRKRawCollint neighbours;
  m_Mesh.GetVertexNeighborsOfVertex(vertex, neighbours);
  for (const int neighbour : neighbours) elements.emplace_back(1, neighbour);
  for (const int triangle : m_Mesh.GetFacetNeighborsOfVertex(vertex)) elements.emplace_back(0, triangle);
  return GetAllInto(vertex, flag, elements);
}

std::vector<Slope> VertexSlopes::GetAllInto(int vertex, int flag,
                                            std::span<const std::pair<int, int>> elements) const {
  std::vector<Slope> slopes;
  if (!Has(vertex, flag)) return slopes;
  for (const auto& [isNeighbour, number] : elements) {
    const std::optional<Record> record =
        isNeighbour ? Record{number, -1, 0} : FindLineAcross(vertex, number, nullptr);
    if (!record) continue;
    const Slope slope = MakeSlope(vertex, flag, *record);
    // The flag depends on where the way ends: the neighbour itself, or the exit on the opposite
    // side. Ways that belong to the other list are dropped.
    const VRKMathPoint target = isNeighbour ? m_Mesh.GetVertexPosition(number) : slope.m_Elem.m_Exit;
    if (GetFlag(vertex, target) == flag) slopes.push_back(slope);
  }
  const auto rank = [](const Slope& slope) {  // of equally steep ones
    const StepElem& way = slope.m_Elem;
    return way.m_Type == StepElem::Edge ? std::pair(0, way.m_Other) : std::pair(1, way.m_Index);
  };
  // With the rank as a second key no two different ways compare equal, so a plain sort gives the
  // same order whatever order the elements came in.
  std::sort(slopes.begin(), slopes.end(), [&](const Slope& a, const Slope& b) {
    return std::pair(GetSteepness(flag, a.m_Direction), rank(a)) <
           std::pair(GetSteepness(flag, b.m_Direction), rank(b));
  });
  return slopes;
}
