// The way of a polyline over a terrain, from triangle to triangle.
#include <algorithm>
#include <cmath>

#include "flows_paths/polyline_inserter.h"
#include "polygon/exact_arithmetic.h"

using Inserter = VRKPolyPolylineMeshInserterOperatorImpl;

namespace {

VRKMathPoint2D InPlan(const VRKMathPoint& p) {
  return {p.x, p.y};
}

// Whether q lies between a and b, but for a bend of less than 3e-5.
bool IsBetween(const VRKMathPoint2D& q, const VRKMathPoint2D& a, const VRKMathPoint2D& b) {
  constexpr double kLargestSine = 3e-5;
  const VRKMathVector2D toA = a - q, toB = b - q;
  return Dot(toA, toB) <= 0 && std::abs(Cross(toA, toB)) < kLargestSine * toA.Norm() * toB.Norm();
}

}  // namespace

// Straight to the next point of the line, as far as the terrain reaches: the line is cut where it leaves the
// terrain, and goes on where it comes back. On a vertical wall it may end above or below that point.
HRESULT Inserter::FollowSegment(const VRKMathPoint2D& start, const Target_t& target,
                                TrianglesByPixel& pixels) {
  constexpr int kStepsPerTriangle = 5;  // more than one are needed where pieces of two triangles touch
  double entered = 0;
  std::set<int> left;  // triangles where it has changed pieces: no straight way comes back to one
  if (m_Current < 0) StartAt(EnterTerrain(start, target, -1, entered, pixels));
  for (int nbSteps = 0; m_Current >= 0 && m_Current != target.node; ++nbSteps) {
    int next = -1;
    bool isThere = false;
    const auto goesOn = [&](int node) {
      next = FindNext(node, target);
      isThere |= next == node;
      return next >= 0 && next != node;
    };
    const auto isOnBorder = [&](int node) { return IsOnBorder(m_Nodes[node].location); };
    if (nbSteps / kStepsPerTriangle > m_Mesh.GetNbTriangles()) return ReportDeadEnd();
    if (ClimbWall(goesOn))
      GoTo(next);
    else if (isThere)
      break;
    else if (ClimbWall(isOnBorder)) {
      const int inOther = FindInOtherPiece(m_Current, target, left, pixels);
      StartAt(inOther >= 0 ? inOther : EnterTerrain(start, target, m_Current, entered, pixels));
    } else
      return ReportDeadEnd();
  }
  return S_OK;
}

HRESULT Inserter::ReportDeadEnd() const {
  static constexpr const char* kHandlers[] = {"HandleOnVertex", "HandleOnEdge", "HandleInTriangle"};
  m_Run.Print(kHandlers[m_Nodes[m_Current].location.kind], " : can not find outside point");
  m_Run.Print("Run", " : error in HandleOnVertex");
  return E_FAIL;
}

// Up or down a vertical wall, whose vertices stand at one place seen from above, to the nearest node that
// will do. That may be the one reached already. Stays there when none does.
bool Inserter::ClimbWall(const std::function<bool(int node)>& willDo) {
  struct Reached {
    int node;
    std::size_t from;  // its place in the list
  };
  std::vector<Reached> reached{{m_Current, 0}};
  for (std::size_t i = 0; i < reached.size(); ++i) {
    const int node = reached[i].node;
    if (willDo(node)) {
      std::vector<int> way;
      for (std::size_t k = i; k != 0; k = reached[k].from) way.push_back(reached[k].node);
      std::for_each(way.rbegin(), way.rend(), [&](int step) { GoTo(step); });
      return true;
    }
    for (const int t : GetTrianglesAt(m_Nodes[node].location))
      for (const int v : m_Mesh.GetTriangle(t)) {
        if (!AreOnePlace(InPlan(m_Mesh.GetVertexPosition(v)), InPlan(m_Nodes[node].position))) continue;
        const int other = GetNodeOnVertex(v);
        if (std::none_of(reached.begin(), reached.end(), [&](const Reached& r) { return r.node == other; }))
          reached.push_back({other, i});
      }
  }
  return false;
}

void Inserter::GoTo(int node) {
  AddPiece(m_Current, node, *GetPieceTriangle(m_Current, node));
  m_Current = node;
}

void Inserter::StartAt(int node) {
  m_Current = node;
  if (node >= 0) AddPiece(node, node, 0);
}

// The place of a node in another piece of the terrain, through which the way to the target goes on: pieces
// may overlap, or touch with points of their own along the seam. −1 = there is none.
int Inserter::FindInOtherPiece(int node, const Target_t& target, std::set<int>& left,
                               const TrianglesByPixel& pixels) {
  const VRKMathPoint p = m_Nodes[node].position;
  const std::vector<int> atHand = GetTrianglesAt(m_Nodes[node].location);
  left.insert(atHand.begin(), atHand.end());
  const int triangle = pixels.FindTriangle(p, [&](int t) -> std::optional<VRKMathPoint> {
    if (left.contains(t)) return {};
    const std::optional<Node_t> there = ClassifyPointInTriangle(InPlan(p), t);
    if (!there) return {};
    const std::vector<int> onwards = GetTrianglesAt(there->location);
    const auto leadsOn = [&](int next) {
      return !left.contains(next) && LeadsOn(next, InPlan(p), target.position);
    };
    const bool isInside = there->location.kind == PointLocation_t::InTriangle;
    if (!isInside && std::none_of(onwards.begin(), onwards.end(), leadsOn)) return {};
    return there->position;
  });
  if (triangle == 0) return -1;
  left.insert(triangle);
  return GetNodeAt(InPlan(p), triangle);
}

// Whether a point lies on a triangle itself, but for a rounding, without being moved onto a side.
bool Inserter::Covers(int triangle, const VRKMathPoint2D& p) const {
  const std::optional<Node_t> there = ClassifyPointInTriangle(p, triangle);
  return there &&
         (AreOnePlace(InPlan(there->position), p) || std::ranges::min(*GetWeights(p, triangle)) >= 0);
}

// Whether the way from a to b runs through a triangle, not only past a corner (Cyrus and Beck 1978).
bool Inserter::LeadsOn(int triangle, const VRKMathPoint2D& a, const VRKMathPoint2D& b) const {
  constexpr double kSlack = 0.1 * kBarycentricEpsilon;  // along a seam the way may lie off both sides of it
  const auto atA = GetWeights(a, triangle), atB = GetWeights(b, triangle);
  if (!atA || !atB) return false;
  double from = 0, to = 1, change = 0;
  for (int k = 0; k < 3; ++k) {
    const double weightA = (*atA)[k] + kSlack, weightB = (*atB)[k] + kSlack;
    if (weightA < 0 && weightB < 0) return false;
    if (weightA < 0) from = std::max(from, weightA / (weightA - weightB));
    if (weightB < 0) to = std::min(to, weightA / (weightA - weightB));
    change = std::max(change, std::abs(weightA - weightB));
  }
  return (to - from) * change > kBarycentricEpsilon;
}

// Where the way to the target first crosses the border inwards, after the node where it has left the terrain
// (−1: none); else the target itself, which may lie on the border. Never before the place where it has
// entered last: that node may lie behind it by a rounding.
int Inserter::EnterTerrain(const VRKMathPoint2D& start, const Target_t& target, int left, double& entered,
                           TrianglesByPixel& pixels) {
  const VRKMathVector2D way = target.position - start;
  const auto along = [&](const VRKMathPoint2D& p) { return Dot(p - start, way); };
  const double after = left >= 0 ? std::max(entered, along(InPlan(m_Nodes[left].position))) : 0;
  double nearest = Dot(way, way);
  struct Entry {
    int v = 0, w = 0;
    double weight = 0;  // of v
  } entry;
  pixels.ForEachTriangleAlong(start, target.position, [&](int t) {
    const std::array<int, 3> corners = m_Mesh.GetTriangle(t), neighbours = m_Mesh.GetTriangleNeighbors(t);
    for (int k = 0; k < 3; ++k) {
      if (neighbours[k] != 0) continue;
      int v = corners[k], w = corners[(k + 1) % 3];  // seen along the way, from left to right
      if (m_IsClockwise) std::swap(v, w);
      const VRKMathPoint2D a = InPlan(m_Mesh.GetVertexPosition(v)), b = InPlan(m_Mesh.GetVertexPosition(w));
      const int sideOfA = VRKPolyExactArithmetic::Orient2D(start, target.position, a),
                sideOfB = VRKPolyExactArithmetic::Orient2D(start, target.position, b);
      if (sideOfA < 0 || sideOfB > 0 || sideOfA == sideOfB) continue;
      const double toA = std::abs(Cross(way, a - start)), toB = std::abs(Cross(way, b - start));
      const double weight = toB / (toA + toB), place = along(b + weight * (a - b));
      if (place > after && place < nearest) {
        nearest = place;
        entry = {v, w, weight};
      }
    }
  });
  if (entry.v == 0) return target.node;
  entered = nearest;
  const int node = GetNodeOnEdge(entry.v, entry.w, entry.weight);
  return node != left ? node : target.node;
}

bool Inserter::IsOnBorder(const PointLocation_t& location) const {
  if (location.kind == PointLocation_t::OnVertex) return m_Mesh.IsBoundaryVertex(location.first);
  return location.kind == PointLocation_t::OnEdge && m_Mesh.IsBoundaryEdge(location.first, location.second);
}

bool Inserter::IsOnWall(const PointLocation_t& location) const {
  const std::vector<int> triangles = GetTrianglesAt(location);
  return std::any_of(triangles.begin(), triangles.end(),
                     [&](int t) { return !TriangleView(m_Mesh.GetTrianglePositions(t)).IsFromAbove(); });
}

std::vector<int> Inserter::GetTrianglesAt(const PointLocation_t& location) const {
  if (location.kind == PointLocation_t::InTriangle) return {location.first};
  if (location.kind == PointLocation_t::OnVertex) {
    const std::span<const int> around = m_Mesh.GetFacetNeighborsOfVertex(location.first);
    return {around.begin(), around.end()};
  }
  VRKRawCollint triangles;
  m_Mesh.GetEdgeTriangles(location.first, location.second, triangles);
  return {triangles.begin(), triangles.end()};
}

bool Inserter::IsAlongEdge(const PointLocation_t& a, const PointLocation_t& b) const {
  if (a.kind == PointLocation_t::InTriangle || b.kind == PointLocation_t::InTriangle) return false;
  if (a.kind == PointLocation_t::OnVertex && b.kind == PointLocation_t::OnVertex)
    return m_Mesh.IsEdge(a.first, b.first);
  const PointLocation_t &edge = a.kind == PointLocation_t::OnEdge ? a : b, &other = &edge == &a ? b : a;
  if (other.kind == PointLocation_t::OnEdge) return edge.first == other.first && edge.second == other.second;
  return other.first == edge.first || other.first == edge.second;
}

// The triangle that holds both nodes, 0 when both lie on one edge; nothing when they are farther apart.
std::optional<int> Inserter::GetPieceTriangle(int from, int to) const {
  const PointLocation_t &a = m_Nodes[from].location, &b = m_Nodes[to].location;
  if (IsAlongEdge(a, b)) return 0;
  const std::vector<int> atA = GetTrianglesAt(a), atB = GetTrianglesAt(b);  // both increasing
  const auto common = std::find_first_of(atA.begin(), atA.end(), atB.begin(), atB.end());
  return common != atA.end() ? std::optional(*common) : std::nullopt;
}

// The next node on the straight way to the target. Where this stands above or below it on a vertical wall,
// that place is taken instead, also when it is the node itself. −1 where the way leaves the terrain.
int Inserter::FindNext(int from, const Target_t& target) {
  if (target.node >= 0) {
    if (GetPieceTriangle(from, target.node)) return target.node;
    if (AreOnePlace(InPlan(m_Nodes[from].position), InPlan(m_Nodes[target.node].position))) return from;
  }
  for (const int t : GetTrianglesAt(m_Nodes[from].location))
    if (const std::optional<Node_t> there = ClassifyPointInTriangle(target.position, t);
        there && (IsOnWall(there->location) || Covers(t, target.position)))
      return GetNodeAt(target.position, t);
  const int vertex = FindVertexAhead(from, target.position);
  return vertex != 0 ? GetNodeOnVertex(vertex) : FindCrossing(from, target.position);
}

// The nearest one on the way to b, on a vertical wall the lowest; 0 = there is none.
int Inserter::FindVertexAhead(int from, const VRKMathPoint2D& b) const {
  const PointLocation_t& here = m_Nodes[from].location;
  const VRKMathPoint2D a = InPlan(m_Nodes[from].position);
  int found = 0;
  NearestInPlan nearest(m_Rounding);
  for (const int t : GetTrianglesAt(here))
    for (const int v : m_Mesh.GetTriangle(t)) {
      if (here.kind == PointLocation_t::OnVertex && v == here.first) continue;
      const VRKMathPoint p = m_Mesh.GetVertexPosition(v);
      const VRKMathPoint2D q = InPlan(p);
      const bool isAhead = !AreOnePlace(q, a) && (AreOnePlace(q, b) || IsBetween(q, a, b));
      if (isAhead && nearest.Improves((q - a).Norm(), p.z)) found = v;
    }
  return found;
}

// Where the way to b leaves the triangles at a node: on an edge that runs from right to left, seen along it.
int Inserter::FindCrossing(int from, const VRKMathPoint2D& b) {
  const PointLocation_t here = m_Nodes[from].location;
  const VRKMathPoint2D a = InPlan(m_Nodes[from].position);
  for (const int t : GetTrianglesAt(here)) {
    const std::array<int, 3> corners = m_Mesh.GetTriangle(t);
    for (int k = 0; k < 3; ++k) {
      int v = corners[k], w = corners[(k + 1) % 3];
      if (m_IsClockwise) std::swap(v, w);
      const auto isHere = [&](int vertex) { return vertex == here.first || vertex == here.second; };
      if (here.kind == PointLocation_t::OnVertex
              ? isHere(v) || isHere(w)
              : here.kind == PointLocation_t::OnEdge && isHere(v) && isHere(w))
        continue;
      const VRKMathPoint2D right = InPlan(m_Mesh.GetVertexPosition(v)),
                           left = InPlan(m_Mesh.GetVertexPosition(w));
      if (VRKPolyExactArithmetic::Orient2D(a, b, right) >= 0 ||
          VRKPolyExactArithmetic::Orient2D(a, b, left) <= 0)
        continue;
      const double toRight = std::abs(Cross(b - a, right - a)), toLeft = std::abs(Cross(b - a, left - a));
      const double weight = toLeft / (toRight + toLeft);
      // Where a wall hangs over, the way leads back. Edges along the way, as of a wall, cross it anywhere or
      // nowhere (0 / 0): they count ahead only.
      const bool isAcross = toRight + toLeft > m_Rounding * (b - a).Norm();
      const VRKMathVector2D ahead = left + weight * (right - left) - a;
      const bool endsAboveOrBelow = AreOnePlace(left, a) || AreOnePlace(right, a);
      if (!endsAboveOrBelow && (isAcross || Dot(ahead, b - a) >= 0)) return GetNodeOnEdge(v, w, weight);
    }
  }
  return -1;
}

void Inserter::AddPiece(int from, int to, int triangle) {
  if (triangle != 0) m_Divided[triangle].pieces.push_back(static_cast<int>(m_Pieces.size()));
  m_Pieces.push_back({from, to, triangle});
}
