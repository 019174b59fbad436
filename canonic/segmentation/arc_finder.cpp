#include "segmentation/arc_finder.h"

#include <algorithm>

namespace {

constexpr int kFewestVertices = 4;

}  // namespace

void ArcFinder::Run(const std::vector<char>& isStart) {
  GrowArcs(isStart);
  DissolveFalseArcs();  // else they keep the ends of long ones
  LetLongArcsTakeOver();
  DissolveFalseArcs();
  for (VRKPolyCircleChain& arc : m_Arcs) FitAllVertices(arc);
}

// The circle through a free vertex, the one before it and the two after it.
std::optional<VRKPolyCircleChain> ArcFinder::FitStart(int vertex) const {
  const int before = m_Curve.GetPreviousVertex(vertex), after = m_Curve.GetNextVertex(vertex);
  const int last = m_Curve.GetNextVertex(after);
  if (before == last) return std::nullopt;  // a triangle
  VRKPolyCircleChain circle(&m_Data);
  for (const int v : {before, vertex, after, last}) {
    if (v == 0 || !IsFree(v)) return std::nullopt;
    circle._Chain.Append(v);
  }
  bool ok = false;
  return circle.Fit(m_Tolerances, ok) >= 0 && ok ? std::optional(circle) : std::nullopt;
}

// The smallest first: between two equal rounds lies a wide circle across the straight that would eat both.
void ArcFinder::GrowArcs(const std::vector<char>& isStart) {
  std::vector<std::pair<double, int>> byRadius;
  for (const int vertex : m_Curve.GetVertexIterator())
    if (isStart[vertex - 1])
      if (const auto circle = FitStart(vertex)) byRadius.emplace_back(circle->_Radius, vertex);
  std::sort(byRadius.begin(), byRadius.end());
  for (const auto& [radius, vertex] : byRadius) GrowCircleArc(vertex);
}

void ArcFinder::GrowCircleArc(int vertex) {
  const auto circle = FitStart(vertex);
  if (!circle) return;
  m_Arcs.push_back(*circle);
  const int arc = static_cast<int>(m_Arcs.size());
  for (const int v : circle->_Chain) m_Owners[v] = arc;
  for (const Direction direction : {Backward, Forward})
    Extend(arc, direction, [&](int v) { return IsFree(v); });
}

// Goes on as long as the next vertex lies on the circle, or on one fitted anew.
template <class MayTake>
void ArcFinder::Extend(int arc, Direction direction, MayTake&& mayTake) {
  VRKPolyCircleChain& circle = m_Arcs[arc - 1];
  if (circle._Chain.Size() == 0) return;
  const int first = circle._Chain[1], last = circle._Chain[circle._Chain.Size()];
  const int closing = direction == Forward ? first : last;
  VRKRawCollint gained;  // join the chain together: at its front each one would move all others
  int end = direction == Forward ? last : first;
  for (int next; (next = GetBeyond(end, direction)) != 0 && next != closing && mayTake(next); end = next) {
    gained.Append(next);
    const bool isOnCircle = circle.DistanceToVertex(next) <= m_Tolerances._Exact &&
                            circle.DistanceToEdgeMiddle(end, next) <= m_Tolerances._Sag;
    if (!isOnCircle) {
      VRKPolyCircleChain extended = circle;
      Join(extended._Chain, gained, direction);
      bool ok = false;
      if (extended.Fit(m_Tolerances, ok) < 0 || !ok) {
        gained.RemoveAt(gained.Size());
        break;
      }
      circle = extended;
      gained.RemoveAll();
    }
    m_Owners[next] = arc;
  }
  Join(circle._Chain, gained, direction);
}

void ArcFinder::Join(VRKRawCollint& chain, VRKRawCollint gained, Direction direction) {
  if (direction == Backward) {
    std::reverse(gained.begin(), gained.end());
    std::swap(chain, gained);
  }
  chain.Append(gained);
}

// In a slot, the last edge of an arc, the straight and the first edge of the next arc lie on one circle by
// symmetry. An arc that began there gives its vertices back to the longer ones.
void ArcFinder::LetLongArcsTakeOver() {
  std::vector<std::pair<int, int>> byLength;
  for (int arc = 1; arc <= static_cast<int>(m_Arcs.size()); ++arc)
    byLength.emplace_back(-m_Arcs[arc - 1]._Chain.Size(), arc);
  std::sort(byLength.begin(), byLength.end());
  std::vector<int> ranks(m_Arcs.size() + 1);
  for (std::size_t rank = 0; rank < byLength.size(); ++rank)
    ranks[byLength[rank].second] = static_cast<int>(rank);
  for (const auto& [length, arc] : byLength) {
    DropLostVertices(arc);
    FitAllVertices(m_Arcs[arc - 1]);
    for (const Direction direction : {Backward, Forward})
      Extend(arc, direction, [&](int v) { return IsFree(v) || ranks[m_Owners[v]] > ranks[arc]; });
  }
}

void ArcFinder::DropLostVertices(int arc) {
  VRKRawCollint own;
  for (const int vertex : m_Arcs[arc - 1]._Chain)
    if (m_Owners[vertex] == arc) own.Append(vertex);
  m_Arcs[arc - 1]._Chain = own;
}

// A straight run of vertices rounded to single precision lies on circles of any large radius.
bool ArcFinder::IsStraight(const VRKPolyCircleChain& arc) const {
  VRKMathLine line;
  const VRKRawCollint& chain = arc._Chain;
  return line.Set(m_Curve.GetVertexPosition(chain[1]), m_Curve.GetVertexPosition(chain[chain.Size()])) &&
         std::all_of(chain.begin(), chain.end(), [&](int vertex) {
           return line.DistanceTo(m_Curve.GetVertexPosition(vertex)) <= m_Tolerances._Exact;
         });
}

void ArcFinder::DissolveFalseArcs() {
  for (VRKPolyCircleChain& arc : m_Arcs) {
    if (arc._Chain.Size() >= kFewestVertices && !IsStraight(arc)) continue;
    for (const int vertex : arc._Chain) m_Owners[vertex] = 0;
    arc._Chain.RemoveAll();
  }
}

// The fits while growing go through three vertices.
void ArcFinder::FitAllVertices(VRKPolyCircleChain& arc) const {
  if (arc._Chain.Size() >= kFewestVertices) arc.FitAllVertices(m_Tolerances);
}

bool ArcFinder::IsRing(const VRKPolyCircleChain& arc) const {
  const int size = arc._Chain.Size();
  return m_Curve.IsClosed() && size == m_Curve.GetNbVertices() &&
         arc.DistanceToEdgeMiddle(arc._Chain[size], arc._Chain[1]) <= m_Tolerances._Sag;
}
