#include "patches/contour.h"

#include <algorithm>
#include <cstdint>

namespace {

// Pairs equal sides, whichever way they run, two by two in the order given. Entry i: the partner of side i,
// −1 on the border.
template <class Side>
std::vector<int> PairSides(const std::vector<Side>& sides) {
  std::vector<std::pair<std::uint64_t, int>> byEnds(sides.size());
  for (std::size_t i = 0; i < sides.size(); ++i) {
    const auto [low, high] = std::minmax(sides[i].vertex1, sides[i].vertex2);
    byEnds[i] = {static_cast<std::uint64_t>(low) << 32 | static_cast<std::uint32_t>(high),
                 static_cast<int>(i)};
  }
  std::sort(byEnds.begin(), byEnds.end());
  std::vector<int> partners(sides.size(), -1);
  for (std::size_t i = 0; i + 1 < byEnds.size(); ++i)
    if (byEnds[i].first == byEnds[i + 1].first) {
      partners[byEnds[i].second] = byEnds[i + 1].second;
      partners[byEnds[i + 1].second] = byEnds[i].second;
      ++i;
    }
  return partners;
}

// Turns round a vertex from one side of the border, through the triangles there, to the next one.
template <class Side>
int TurnToBorder(const std::vector<Side>& sides, const std::vector<int>& partners, int side, int vertex) {
  for (;;) {
    const int triangle = side / 3 * 3, corner = side % 3;
    side = triangle + (corner + (sides[side].vertex2 == vertex ? 1 : 2)) % 3;
    if (partners[side] < 0) return side;
    side = partners[side];
  }
}

// The border as closed walks, each side turned the way it is walked; `next` is its successor's place.
template <class Side>
std::vector<Side> WalkBorder(const std::vector<Side>& sides) {
  std::vector<Side> border;
  const std::vector<int> partners = PairSides(sides);
  std::vector<bool> isWalked(sides.size());
  for (int first = 0; first < static_cast<int>(sides.size()); ++first) {
    if (partners[first] >= 0 || isWalked[first] || sides[first].other == VRKPolyContour::kInside) continue;
    const int start = static_cast<int>(border.size());
    int side = first, vertex = sides[first].vertex1;
    do {
      isWalked[side] = true;
      const int end = sides[side].vertex1 == vertex ? sides[side].vertex2 : sides[side].vertex1;
      border.push_back({vertex, end, sides[side].other, static_cast<int>(border.size()) + 1});
      vertex = end;
      side = TurnToBorder(sides, partners, side, vertex);
    } while (side != first);
    border.back().next = start;
  }
  return border;
}

// Where a walk comes back to one of its vertices, the part since then becomes a loop of its own. The sides
// are ordered by first vertex.
template <class Side>
void CutIntoSimpleLoops(std::vector<Side>& border) {
  const int count = static_cast<int>(border.size());
  std::vector<int> onWalk(count, -1);  // by first place of a vertex: the position of its side on the walk
  std::vector<int> walk;
  const auto placeOfVertex = [&](int vertex) {
    return std::lower_bound(border.begin(), border.end(), vertex,
                            [](const Side& side, int v) { return side.vertex1 < v; }) -
           border.begin();
  };
  std::vector<bool> isDone(count);
  for (int first = 0; first < count; ++first)
    for (int side = first; !isDone[side];) {
      isDone[side] = true;
      const int successor = border[side].next;
      onWalk[placeOfVertex(border[side].vertex1)] = static_cast<int>(walk.size());
      walk.push_back(side);
      const int loopStart = onWalk[placeOfVertex(border[side].vertex2)];
      if (loopStart >= 0) {
        for (std::size_t i = loopStart; i < walk.size(); ++i) {
          border[walk[i]].next = i + 1 < walk.size() ? walk[i + 1] : walk[loopStart];
          onWalk[placeOfVertex(border[walk[i]].vertex1)] = -1;
        }
        walk.resize(loopStart);
      }
      side = successor;
    }
}

// Orders the sides by their ends and lets `next` follow.
template <class Side>
std::vector<Side> OrderByVertex(const std::vector<Side>& border) {
  std::vector<int> order(border.size()), places(border.size());
  for (std::size_t i = 0; i < order.size(); ++i) order[i] = static_cast<int>(i);
  std::sort(order.begin(), order.end(), [&](int i, int j) {
    return std::pair(border[i].vertex1, border[i].vertex2) < std::pair(border[j].vertex1, border[j].vertex2);
  });
  for (std::size_t place = 0; place < order.size(); ++place) places[order[place]] = static_cast<int>(place);
  std::vector<Side> ordered;
  ordered.reserve(border.size());
  for (const int i : order) {
    ordered.push_back(border[i]);
    ordered.back().next = places[border[i].next];
  }
  return ordered;
}

}  // namespace

void VRKPolyContour::AddBar(int vertex1, int vertex2, int other) {
  if (HasLoops()) Clear();
  m_Sides.push_back({vertex1, vertex2, other, kUnlinked});
}

void VRKPolyContour::UpdateLoops() {
  if (HasLoops()) return;
  m_Sides.resize(m_Sides.size() / 3 * 3);
  m_Sides = OrderByVertex(WalkBorder(m_Sides));
  CutIntoSimpleLoops(m_Sides);
}

// Calls f with the places of the sides of each loop.
template <class F>
void VRKPolyContour::ForEachLoop(F&& f) const {
  if (!HasLoops()) return;
  std::vector<bool> isDone(m_Sides.size());
  std::vector<int> loop;
  for (int first = 0; first < static_cast<int>(m_Sides.size()); ++first) {
    if (isDone[first]) continue;
    loop.clear();
    for (int side = first; !isDone[side]; side = m_Sides[side].next) {
      isDone[side] = true;
      loop.push_back(side);
    }
    f(loop);
  }
}

std::vector<VRKRawCollint> VRKPolyContour::GetLoops() const {
  std::vector<VRKRawCollint> loops;
  ForEachLoop([&](const std::vector<int>& loop) {
    VRKRawCollint& vertices = loops.emplace_back();
    for (const int side : loop) vertices.Append(m_Sides[side].vertex1);
  });
  return loops;
}

VRKRawCollint VRKPolyContour::GetAllContourVertices() const {
  VRKRawCollint vertices;
  ForEachLoop([&](const std::vector<int>& loop) {
    for (const int side : loop) vertices.Append(m_Sides[side].vertex1);
  });
  vertices.RemoveDuplicates();
  return vertices;
}

VRKRawCollint VRKPolyContour::GetAllContourNeighbors() const {
  VRKRawCollint others;
  ForEachLoop([&](const std::vector<int>& loop) {
    for (const int side : loop)
      if (m_Sides[side].other != 0) others.Append(m_Sides[side].other);
  });
  others.RemoveDuplicates();
  return others;
}

std::array<int, 2> VRKPolyContour::GetNextNeighbors(int vertex) const {
  if (!HasLoops()) return {0, 0};
  const auto found = std::lower_bound(m_Sides.begin(), m_Sides.end(), vertex,
                                      [](const Side& side, int v) { return side.vertex1 < v; });
  if (found == m_Sides.end() || found->vertex1 != vertex) return {0, 0};
  return {found->vertex2, found->other};
}
