#include "polygon/constrained_triangulation.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdint>
#include <utility>

#include "math/box.h"
#include "polygon/exact_arithmetic.h"

namespace {

constexpr int kBoxSide = std::numeric_limits<int>::max();  // stands for a bar: the sides of the box stay

// Place on a Hilbert curve through the cells of a 65536 × 65536 grid.
std::uint32_t GetPlaceOnCurve(std::uint32_t x, std::uint32_t y) {
  std::uint32_t place = 0;
  for (std::uint32_t half = 1u << 15; half > 0; half >>= 1) {
    const bool isRight = x & half, isUpper = y & half;
    place += half * half * ((3u * isRight) ^ (isUpper ? 1u : 0u));
    if (isUpper) continue;
    if (isRight) {
      x = ~x;
      y = ~y;
    }
    std::swap(x, y);
  }
  return place;
}

}  // namespace

ConstrainedTriangulation::ConstrainedTriangulation(std::span<const VRKMathPoint2D> points) {
  m_Points.reserve(points.size() + kFirst);
  m_Points.resize(kFirst);
  // The product of two tinier numbers would vanish, and with it the side of a line.
  const auto drop = [](double c) { return std::abs(c) < 1e-100 ? 0.0 : c; };
  for (const VRKMathPoint2D& p : points) m_Points.push_back({drop(p.x), drop(p.y)});
  m_Representatives.resize(m_Points.size());
  m_Outgoing.assign(m_Points.size(), -1);
  m_Origin.reserve(6 * m_Points.size());
  m_Next.reserve(6 * m_Points.size());
  m_Holds.reserve(3 * m_Points.size());
  MakeBox();
  int start = 0;
  for (const int v : OrderAlongCurve()) {
    const Place place = Locate(m_Points[v], start);
    if (place.kind == Place::OnVertex) {
      m_Representatives[v] = m_Origin[place.halfEdge];
      continue;
    }
    m_Representatives[v] = v;
    InsertVertex(v, place);
    start = m_Outgoing[v];
  }
}

int ConstrainedTriangulation::Side(int a, int b, int c) const {
  return VRKPolyExactArithmetic::Orient2D(m_Points[a], m_Points[b], m_Points[c]);
}

void ConstrainedTriangulation::LinkTriangle(int h0, int h1, int h2) {
  m_Next[h0] = h1;
  m_Next[h1] = h2;
  m_Next[h2] = h0;
  m_Outgoing[m_Origin[h0]] = h0;
  m_Outgoing[m_Origin[h1]] = h1;
  m_Outgoing[m_Origin[h2]] = h2;
}

// Two triangles over the box of the points, widened so that all points lie well inside.
void ConstrainedTriangulation::MakeBox() {
  VRKMathBox2D box;
  double largest = 0;
  for (std::size_t v = kFirst; v < m_Points.size(); ++v) {
    box.AddInside(m_Points[v]);
    largest = std::max({largest, std::abs(m_Points[v].x), std::abs(m_Points[v].y)});
  }
  const VRKMathPoint2D low = box.GetLowLimit(), high = box.GetHighLimit();
  const double side = std::max(high.x - low.x, high.y - low.y);
  m_Thickness = std::max(1e-11 * side, 3.7e-15 * largest);
  const double margin = std::max(side, 100 * m_Thickness);
  m_Points[0] = {low.x - margin, low.y - margin};
  m_Points[1] = {high.x + margin, low.y - margin};
  m_Points[2] = {high.x + margin, high.y + margin};
  m_Points[3] = {low.x - margin, high.y + margin};
  // Edges 0 to 3 from each corner to the next one, edge 4 from corner 2 to corner 0.
  m_Origin = {0, 1, 1, 2, 2, 3, 3, 0, 2, 0};
  m_Next.assign(10, -1);
  m_Holds = {{kBoxSide}, {kBoxSide}, {kBoxSide}, {kBoxSide}, {}};
  LinkTriangle(0, 2, 8);
  LinkTriangle(4, 6, 9);
}

// Vertices in an order in which each lies near the one before it: walks to it are short, and what is made
// together stands together in memory.
std::vector<int> ConstrainedTriangulation::OrderAlongCurve() const {
  const VRKMathPoint2D low = m_Points[0];
  const double scale = 65535 / std::max(m_Points[2].x - low.x, m_Points[2].y - low.y);
  std::vector<std::uint64_t> places;
  places.reserve(m_Points.size());
  for (std::size_t v = kFirst; v < m_Points.size(); ++v) {
    const auto x = static_cast<std::uint32_t>(scale * (m_Points[v].x - low.x));
    const auto y = static_cast<std::uint32_t>(scale * (m_Points[v].y - low.y));
    places.push_back(std::uint64_t{GetPlaceOnCurve(x, y)} << 32 | v);
  }
  std::sort(places.begin(), places.end());
  std::vector<int> order(places.size());
  std::transform(places.begin(), places.end(), order.begin(),
                 [](std::uint64_t place) { return static_cast<int>(place & 0xFFFFFFFFu); });
  return order;
}

// Walks from triangle to triangle, always through a side that has the point beyond it. A fixed order of the
// sides could go round for ever (Devillers, Pion and Teillaud 2002).
ConstrainedTriangulation::Place ConstrainedTriangulation::Locate(const VRKMathPoint2D& p, int start) {
  const auto sideOf = [&](int h) {
    return VRKPolyExactArithmetic::Orient2D(m_Points[m_Origin[h]], m_Points[Target(h)], p);
  };
  int h = sideOf(start) < 0 ? start ^ 1 : start;  // the point is not beyond h
  for (;;) {
    m_Random = m_Random * 1664525u + 1013904223u;
    const bool isPreviousFirst = m_Random >> 31;
    const int first = isPreviousFirst ? Previous(h) : m_Next[h];
    const int firstSide = sideOf(first);
    if (firstSide < 0) {
      h = first ^ 1;
      continue;
    }
    const int second = isPreviousFirst ? m_Next[h] : Previous(h);
    const int secondSide = sideOf(second);
    if (secondSide < 0) {
      h = second ^ 1;
      continue;
    }
    const bool isOnFirst = firstSide == 0, isOnSecond = secondSide == 0, isOnH = sideOf(h) == 0;
    if (isOnFirst && isOnSecond) return {Place::OnVertex, Previous(h)};
    if (isOnH && (isOnFirst || isOnSecond))
      return {Place::OnVertex, (isOnFirst ? first : second) == m_Next[h] ? m_Next[h] : h};
    if (isOnFirst || isOnSecond) return {Place::OnEdge, isOnFirst ? first : second};
    return {isOnH ? Place::OnEdge : Place::Inside, h};
  }
}

// A vertex on an edge first makes a triangle without area there, which the flip of that edge removes.
void ConstrainedTriangulation::InsertVertex(int vertex, const Place& place) {
  const std::array<int, 3> sides{place.halfEdge, m_Next[place.halfEdge], Previous(place.halfEdge)};
  const int first = GetNbHalfEdges();  // first + 2k: from the vertex to corner k
  for (const int side : sides) {
    m_Origin.insert(m_Origin.end(), {vertex, m_Origin[side]});
    m_Next.insert(m_Next.end(), {-1, -1});
    m_Holds.emplace_back();
  }
  for (int k = 0; k < 3; ++k) LinkTriangle(sides[k], first + 2 * ((k + 1) % 3) + 1, first + 2 * k);
  m_Suspects.assign(sides.begin(), sides.end());
  if (place.kind == Place::OnEdge) {
    Hold& hold = m_Holds[sides[0] / 2];
    const int sum = sides[0] % 2 ? -hold.sum : hold.sum;
    m_Holds[first / 2] = {hold.bar, -sum};     // from the vertex back to corner 0
    m_Holds[first / 2 + 1] = {hold.bar, sum};  // and on to corner 1
    hold = {};
    const int across = sides[0] ^ 1;
    m_Suspects.insert(m_Suspects.end(), {m_Next[across], Previous(across)});
    Flip(sides[0]);
  }
  RestoreDelaunay();
}

// The other diagonal of the quadrangle round an edge.
void ConstrainedTriangulation::Flip(int h) {
  const int g = h ^ 1;
  const int h1 = m_Next[h], h2 = m_Next[h1], g1 = m_Next[g], g2 = m_Next[g1];
  m_Origin[h] = m_Origin[g2];
  m_Origin[g] = m_Origin[h2];
  LinkTriangle(h, h2, g1);
  LinkTriangle(g, g2, h1);
}

// Whether the corner across the edge lies in the circle round the triangle. Only a certain answer counts, so
// that flips come to an end (error bound: Shewchuk 1997).
bool ConstrainedTriangulation::IsFlippedForDelaunay(int h) const {
  const VRKMathPoint2D d = m_Points[Apex(h ^ 1)];
  const VRKMathVector2D a = m_Points[m_Origin[h]] - d, b = m_Points[Target(h)] - d, c = m_Points[Apex(h)] - d;
  const double aa = Dot(a, a), bb = Dot(b, b), cc = Dot(c, c);
  const double determinant = aa * Cross(b, c) + bb * Cross(c, a) + cc * Cross(a, b);
  const auto size = [](const VRKMathVector2D& u, const VRKMathVector2D& v) {
    return std::abs(u.x * v.y) + std::abs(u.y * v.x);
  };
  return determinant > 1.2e-15 * (aa * size(b, c) + bb * size(c, a) + cc * size(a, b));
}

void ConstrainedTriangulation::RestoreDelaunay() {
  while (!m_Suspects.empty()) {
    const int h = m_Suspects.back();
    m_Suspects.pop_back();
    if (m_Holds[h / 2].bar >= 0 || !IsFlippedForDelaunay(h)) continue;
    const int g = h ^ 1;
    m_Suspects.insert(m_Suspects.end(), {m_Next[h], Previous(h), m_Next[g], Previous(g)});
    Flip(h);
  }
}

HRESULT ConstrainedTriangulation::InsertBar(int from, int to, int weight, int bar) {
  // Each edge that is held may be crossed, and a crossing makes a few pieces.
  const int mostPieces = 1000 + 8 * GetNbHalfEdges();
  m_Pieces = {{m_Representatives[from + kFirst], m_Representatives[to + kFirst], weight, bar}};
  for (int count = 0; !m_Pieces.empty(); ++count) {
    if (count == mostPieces) return E_FAIL;
    const Piece piece = m_Pieces.back();
    m_Pieces.pop_back();
    if (piece.from != piece.to) LayPiece(piece);
  }
  return S_OK;
}

// Turns round both ends at once, so that the one with few edges decides the time. −1 = there is none.
int ConstrainedTriangulation::FindEdge(int a, int b) const {
  for (int h = m_Outgoing[a], g = m_Outgoing[b];;) {
    if (Target(h) == b) return h;
    if (Target(g) == a) return g ^ 1;
    h = TurnLeft(h);
    g = TurnLeft(g);
    if (h == m_Outgoing[a] || g == m_Outgoing[b]) return -1;
  }
}

// Makes the piece an edge, unless it has been put back in parts.
void ConstrainedTriangulation::LayPiece(const Piece& piece) {
  int edge = FindEdge(piece.from, piece.to);
  if (edge < 0) {
    if (!CollectCrossed(piece)) return;
    FlipAway(piece.from, piece.to);
    edge = FindEdge(piece.from, piece.to);
  }
  Hold& hold = m_Holds[edge / 2];
  hold.bar = piece.bar;
  hold.sum += edge % 2 ? -piece.weight : piece.weight;
  RestoreDelaunay();
}

// Lists the edges that cross the piece. False when it meets a vertex or another bar: it is then put back in
// parts.
bool ConstrainedTriangulation::CollectCrossed(const Piece& piece) {
  const int a = piece.from, b = piece.to;
  m_Crossed.clear();
  int h = FindFirstCrossed(a, b);  // always from the right of the way to its left
  if (m_Origin[h] == a || IsOnWay(Target(h), a, b)) return LeadThrough(piece, Target(h));
  for (int met = m_Origin[h];;) {
    if (IsOnWay(met, a, b)) return LeadThrough(piece, met);
    if (m_Holds[h / 2].bar >= 0) return CrossBar(piece, h);
    m_Crossed.push_back(h);
    met = Apex(h ^ 1);
    if (met == b) return true;
    const int side = Side(a, b, met);
    if (side == 0) return LeadThrough(piece, met);
    h = side > 0 ? m_Next[h ^ 1] : Previous(h ^ 1);
  }
}

// The side across a where the way to b leaves the triangles round a; or the edge from a that lies on it.
int ConstrainedTriangulation::FindFirstCrossed(int a, int b) const {
  int h = m_Outgoing[a];
  for (int side = Side(a, b, Target(h));;) {
    if (side == 0 && Dot(m_Points[Target(h)] - m_Points[a], m_Points[b] - m_Points[a]) > 0) return h;
    const int left = TurnLeft(h);
    const int nextSide = Side(a, b, Target(left));
    if (side < 0 && nextSide > 0) return m_Next[h];
    h = left;
    side = nextSide;
  }
}

// Points computed on an edge lie beside it by a rounding error. Leading bars through them leaves no slivers,
// and makes the crossings of nearly equal bars come to an end.
bool ConstrainedTriangulation::IsOnWay(int vertex, int a, int b) const {
  const VRKMathVector2D way = m_Points[b] - m_Points[a], fromA = m_Points[vertex] - m_Points[a],
                        fromB = m_Points[vertex] - m_Points[b];
  const double length = way.Norm();
  return std::abs(Cross(way, fromA)) <= m_Thickness * length && fromA.Norm() < length &&
         fromB.Norm() < length;
}

// False, since the piece is not laid yet.
bool ConstrainedTriangulation::LeadThrough(const Piece& piece, int vertex) {
  m_Pieces.push_back({vertex, piece.to, piece.weight, piece.bar});
  m_Pieces.push_back({piece.from, vertex, piece.weight, piece.bar});
  return false;
}

// Both bars are led through the point where they cross. The crossed one stays where it is, in two parts, when
// that can be: to lay a long bar again at every crossing would take far too long.
bool ConstrainedTriangulation::CrossBar(const Piece& piece, int crossed) {
  // By the distances of the piece's ends from the other bar: in between also when the two are nearly
  // parallel.
  const VRKMathPoint2D a = m_Points[piece.from], b = m_Points[piece.to], u = m_Points[m_Origin[crossed]];
  const VRKMathVector2D across = m_Points[Target(crossed)] - u;
  const double distanceA = std::abs(Cross(across, a - u)), distanceB = std::abs(Cross(across, b - u));
  const double t = distanceA + distanceB > 0 ? distanceA / (distanceA + distanceB) : 0.5;
  const VRKMathPoint2D point = a + t * (b - a);

  const Place place = Locate(point, crossed);
  int vertex = -1;
  double nearest = m_Thickness;
  for (int k = 0, h = place.halfEdge; k < 3; ++k, h = m_Next[h])
    if (const double distance = (m_Points[m_Origin[h]] - point).Norm(); distance <= nearest) {
      nearest = distance;
      vertex = m_Origin[h];
    }
  if (vertex < 0) {
    vertex = static_cast<int>(m_Points.size());
    m_Points.push_back(point);
    m_Outgoing.push_back(-1);
    m_Crossings.push_back({point, piece.bar, m_Holds[crossed / 2].bar});
    if (CanBeSplitAt(crossed, vertex)) {
      InsertVertex(vertex, {Place::OnEdge, crossed});
      return LeadThrough(piece, vertex);
    }
    const Piece other = Release(crossed);
    InsertVertex(vertex, place);
    LeadThrough(other, vertex);
  } else if (vertex != m_Origin[crossed] && vertex != Target(crossed)) {
    LeadThrough(Release(crossed), vertex);
  }
  return LeadThrough(piece, vertex);
}

// The four triangles round a point on an edge turn the right way, although rounding has put it beside the
// edge.
bool ConstrainedTriangulation::CanBeSplitAt(int h, int vertex) const {
  const int a = m_Origin[h], b = Target(h), left = Apex(h), right = Apex(h ^ 1);
  return Side(b, left, vertex) > 0 && Side(left, a, vertex) > 0 && Side(a, right, vertex) > 0 &&
         Side(right, b, vertex) > 0;
}

// Frees an edge from its bar, which must be laid again.
ConstrainedTriangulation::Piece ConstrainedTriangulation::Release(int h) {
  const Hold hold = std::exchange(m_Holds[h / 2], {});
  return {m_Origin[h], Target(h), h % 2 ? -hold.sum : hold.sum, hold.bar};
}

// Flips the edges that cross the way from a to b until none does (Sloan 1993). No vertex lies on it.
void ConstrainedTriangulation::FlipAway(int a, int b) {
  for (std::size_t i = 0; i < m_Crossed.size(); ++i) {
    const int h = m_Crossed[i], left = Apex(h), right = Apex(h ^ 1);
    if (Side(right, left, m_Origin[h]) * Side(right, left, Target(h)) >= 0) {  // not convex: later
      m_Crossed.push_back(h);
      continue;
    }
    Flip(h);
    const bool touches = left == a || left == b || right == a || right == b;
    if (!touches && Side(a, b, left) != Side(a, b, right))
      m_Crossed.push_back(h);
    else
      m_Suspects.push_back(h);
  }
}

// By half-edge: how often the bars turn round the triangle on its left. Flooded from outside, where it is 0.
std::vector<int> ConstrainedTriangulation::ComputeWindings() const {
  std::vector<int> windings(m_Origin.size(), 0);
  std::vector<bool> isReached(m_Origin.size(), false);
  std::vector<int> front;
  const auto reach = [&](int h, int winding) {
    for (int k = 0; k < 3; ++k, h = m_Next[h]) {
      isReached[h] = true;
      windings[h] = winding;
    }
    front.push_back(h);
  };
  reach(0, 0);
  while (!front.empty()) {
    int h = front.back();
    front.pop_back();
    for (int k = 0; k < 3; ++k, h = m_Next[h]) {
      const int twin = h ^ 1;
      if (isReached[twin] || m_Next[twin] < 0) continue;
      const int sum = m_Holds[h / 2].sum;
      reach(twin, windings[h] - (h % 2 ? -sum : sum));
    }
  }
  return windings;
}
