/*
 * Builds a balanced tree of boxes over triangles and searches it for the nearest point and for the
 * crossings of a vertical line. Build halves the triangles level by level into ranges whose node
 * numbers CountNodes gives in advance, so that the parts of a level can be worked on in parallel.
 * It then copies the corners in tree order, and MeasureBoxes, which needs them, fills in the boxes
 * from the leaves up. The queries only read this state: the nearest-point search takes nearer
 * boxes first from a stack of its own, while GetVerticalHits goes through Walk and sorts what
 * HitVertically finds.
 */
#include "mesh_tools/triangle_tree.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <optional>

#include "mesh/facet_foot.h"
#include "polygon/exact_arithmetic.h"
#include "system/parallel.h"

namespace {

constexpr int kLeaf = 4;
constexpr int kSmallMesh = 256;  // up to here one leaf: many trees answer a single question

// A triangle while the tree is made. Single precision is enough to halve by.
struct Item {
  std::array<float, 3> centre;
  int triangle;
};

// Puts the lower items along the longest extent in front of place `middle`. Equal centres are ordered by
// number, so that the tree is always the same.
void HalveAt(std::span<Item> items, int middle) {
  // Needs at least one item. Build calls this only for parts larger than a leaf.
  std::array<float, 3> low = items[0].centre, high = low;
  for (const Item& item : items)
    for (int c = 0; c < 3; ++c) {
      low[c] = std::min(low[c], item.centre[c]);
      high[c] = std::max(high[c], item.centre[c]);
    }
  int axis = 0;
  for (int c = 1; c < 3; ++c)
    if (high[c] - low[c] > high[axis] - low[axis]) axis = c;
  std::nth_element(items.begin(), items.begin() + middle, items.end(), [axis](const Item& a, const Item& b) {
    return a.centre[axis] != b.centre[axis] ? a.centre[axis] < b.centre[axis] : a.triangle < b.triangle;
  });
}

// The nodes of a subtree over so many triangles, and over one more: halves differ by one at most.
std::array<int, 2> CountNodes(int nbTriangles, int leaf) {
  // One call answers for two sizes, so each level needs a single recursion instead of two. With
  // leaf 4 and 9 triangles, the call for 4 gives {1, 3}: 9 falls into 4 and 5, which makes 1 + 1 +
  // 3 = 5 nodes, and 10 into 5 and 5, which makes 1 + 2 · 3 = 7.
  if (nbTriangles < leaf) return {1, 1};
  const auto [ofHalf, ofNext] = CountNodes(nbTriangles / 2, leaf);
  const int split = 1 + ofHalf + ofNext;
  if (nbTriangles % 2 != 0) return {split, 1 + 2 * ofNext};
  // A full leaf is recognised only here, among the even numbers, so the leaf size must be even.
  return {nbTriangles == leaf ? 1 : 1 + 2 * ofHalf, split};
}

using Corners = std::array<VRKMathPoint, 3>;

// How far a number lies outside a range. Written so that it compiles without a jump.
double Outside(double value, double low, double high) {
  // At most one of the two is positive. For the range 2 to 5, the value 7 gives −5 and 2, hence 2;
  // the value 3 gives −1 and −2, hence 0.
  const double below = low - value, above = value - high;
  const double farther = below > above ? below : above;
  return farther > 0 ? farther : 0;
}

}  // namespace

VRKPolyTriangleTree::VRKPolyTriangleTree(const VRKIPolyMesh& mesh) : m_Stamp(mesh.GetStamp()) {
  m_Triangles.reserve(static_cast<std::size_t>(mesh.GetNbTriangles()));
  for (const int t : mesh.GetTriangleIterator()) m_Triangles.push_back(t);
  Build(mesh);
}

VRKPolyTriangleTree::VRKPolyTriangleTree(const VRKIPolyMesh& mesh, std::span<const int> triangles)
    : m_Stamp(mesh.GetStamp()) {
  // Invalid numbers are dropped, but one given twice stays twice and is then hit twice. IsFor
  // compares the stamp alone, so it can't tell a tree over some triangles from one over the whole
  // mesh.
  for (const int t : triangles)
    if (mesh.IsValidTriangle(t)) m_Triangles.push_back(t);
  Build(mesh);
}

void VRKPolyTriangleTree::Build(const VRKIPolyMesh& mesh) {
  // Without nodes GetClosest returns its default answer and Walk visits nothing.
  if (m_Triangles.empty()) return;
  m_Origin = mesh.GetTrianglePositions(m_Triangles[0])[0];
  std::vector<Item> items;
  items.reserve(m_Triangles.size());
  for (const int t : m_Triangles) {
    const Corners p = mesh.GetTrianglePositions(t);
    // Three times the centre, which orders the triangles just as the centre would. The origin is
    // taken off in double precision first, so that a mesh far from zero keeps its detail in the
    // floats.
    const VRKMathVector centre = (p[0] - m_Origin) + (p[1] - m_Origin) + (p[2] - m_Origin);
    items.push_back(
        {{static_cast<float>(centre.x), static_cast<float>(centre.y), static_cast<float>(centre.z)}, t});
  }

  const int leaf = static_cast<int>(items.size()) <= kSmallMesh ? kSmallMesh : kLeaf;
  struct Part {
    int first = 0, last = 0, node = 0;
  };
  const int count = static_cast<int>(items.size()), nbNodes = CountNodes(count, leaf)[0];
  m_Nodes.resize(static_cast<std::size_t>(nbNodes) + 1);
  // The closing node gives the last leaf its end, since a leaf's triangles reach up to the next
  // node's first one.
  m_Nodes.back().first = count;
  for (std::vector<Part> level{{0, count, 0}}, next; !level.empty(); level = std::move(next)) {
    next.assign(2 * level.size(), {});
    // Parts of one level cover separate ranges of items and nodes, and each writes only its own
    // two places in `next`; so no lock is needed. The mesh is read in parallel further down as
    // well.
    VRKParallelFor(0, static_cast<int>(level.size()), [&](int i) {
      const auto [first, last, node] = level[i];
      m_Nodes[node].first = first;
      m_Nodes[node].next = node + CountNodes(last - first, leaf)[0];
      if (last - first > leaf) {
        const int middle = first + (last - first) / 2;
        HalveAt(std::span(items).subspan(first, last - first), middle - first);
        next[2 * i] = {first, middle, node + 1};
        // The second child stands behind the whole first subtree, whose size must therefore be
        // known before it is built.
        next[2 * i + 1] = {middle, last, node + 1 + CountNodes(middle - first, leaf)[0]};
      } else {
        // HalveAt settles which triangles share a leaf but not their order within it; sorting
        // makes that definite too.
        std::sort(items.begin() + first, items.begin() + last,
                  [](const Item& a, const Item& b) { return a.triangle < b.triangle; });
      }
    });
    // A leaf leaves its two places untouched, with last = 0. Real parts are never empty, so theirs
    // is above 0.
    std::erase_if(next, [](const Part& part) { return part.last == 0; });
  }

  m_Corners.resize(items.size());
  VRKParallelFor(0, count, [&](int i) {
    m_Triangles[i] = items[i].triangle;
    m_Corners[i] = mesh.GetTrianglePositions(items[i].triangle);
  });
  MeasureBoxes();
}

void VRKPolyTriangleTree::MeasureBoxes() {
  constexpr float kInfinite = std::numeric_limits<float>::infinity();
  // Starts before the closing node, which has no box.
  for (std::size_t i = m_Nodes.size() - 1; i-- > 0;) {  // children stand behind their parent
    Node& node = m_Nodes[i];
    const Node& firstChild = m_Nodes[i + 1];
    if (node.next != static_cast<int>(i) + 1) {
      const Node& secondChild = m_Nodes[firstChild.next];
      for (int c = 0; c < 3; ++c) {
        node.low[c] = std::min(firstChild.low[c], secondChild.low[c]);
        node.high[c] = std::max(firstChild.high[c], secondChild.high[c]);
      }
      continue;
    }
    VRKMathBox box;
    for (int place = node.first; place < firstChild.first; ++place)
      for (const VRKMathPoint& p : m_Corners[place]) box.AddInside(p);
    const VRKMathVector low = box.GetLowLimit() - m_Origin, high = box.GetHighLimit() - m_Origin;
    // Conversion to float rounds to the nearest value and may move a limit inwards: 0.1 becomes
    // about 0.1000000015, which as a lower limit would shut out 0.1 itself. One step further out
    // prevents that.
    const auto below = [](double x) { return std::nextafter(static_cast<float>(x), -kInfinite); };
    const auto above = [](double x) { return std::nextafter(static_cast<float>(x), kInfinite); };
    node.low = {below(low.x), below(low.y), below(low.z)};
    node.high = {above(high.x), above(high.y), above(high.z)};
  }
}

VRKPolyTriangleTree::Closest VRKPolyTriangleTree::GetClosest(const VRKMathPoint& p) const {
  Closest closest;
  if (m_Nodes.empty() || !p.IsFinite()) return closest;

  double smallest = VRKMathInfinite;
  const auto visitLeaf = [&](int first, int end) {
    for (int place = first; place < end; ++place) {
      const VRKFacetFoot foot = VRKFootOnFacet(p, m_Corners[place]);
      const double distance = p.SquareDistanceTo(foot.point);
      if (distance > smallest || (distance == smallest && m_Triangles[place] > closest.triangle)) continue;
      smallest = distance;
      closest = {m_Triangles[place], 0, foot.point, foot.weights};
    }
  };

  struct Waiting {
    int node;
    double distance;  // squared, to the node's box
  };
  const VRKMathVector q = p - m_Origin;
  const auto wait = [&](int node) {
    const auto& [low, high, first, next] = m_Nodes[node];
    const double x = Outside(q.x, low[0], high[0]), y = Outside(q.y, low[1], high[1]),
                 z = Outside(q.z, low[2], high[2]);
    return Waiting{node, x * x + y * y + z * z};
  };
  std::array<Waiting, 64> stack;  // a node per level at most; the tree is balanced
  int size = 0;
  stack[size++] = wait(0);
  while (size > 0) {
    const Waiting top = stack[--size];
    // The nearest triangle may have come closer since this node was put on the stack. Only greater
    // distances are skipped: a box at equal distance may still hold a lower triangle number.
    if (top.distance > smallest) continue;
    const int child = top.node + 1;
    if (m_Nodes[top.node].next == child) {
      visitLeaf(m_Nodes[top.node].first, m_Nodes[child].first);
      continue;
    }
    Waiting near = wait(child), far = wait(m_Nodes[child].next);
    if (far.distance < near.distance) std::swap(near, far);
    if (far.distance <= smallest) stack[size++] = far;
    // The nearer child goes on top and is searched first, which shrinks `smallest` early and lets
    // more of the waiting boxes be skipped.
    stack[size++] = near;
  }
  closest.distance = std::sqrt(smallest);
  return closest;
}

namespace {

double HeightOnSide(const VRKMathPoint2D& q, const Corners& t, int k) {
  const auto [from, to] = VRKOrderedEnds(t, k);
  const VRKMathVector side = t[to] - t[from];
  // Divides by the larger component, which isn't zero because HitVertically has already turned
  // away triangles that are flat seen from above. From (0, 0, 1) to (4, 1, 3), x = 1 gives along =
  // 0.25 and the height 0.75 · 1 + 0.25 · 3 = 1.5.
  const double along =
      std::abs(side.x) >= std::abs(side.y) ? (q.x - t[from].x) / side.x : (q.y - t[from].y) / side.y;
  return (1 - along) * t[from].z + along * t[to].z;  // exact at both ends
}

// Where the vertical line through q meets a triangle, sides and corners included.
std::optional<VRKMathPoint> HitVertically(const VRKMathPoint2D& q, const Corners& t) {
  const std::array<VRKMathPoint2D, 3> flat{{{t[0].x, t[0].y}, {t[1].x, t[1].y}, {t[2].x, t[2].y}}};
  const int turn = VRKPolyExactArithmetic::Orient2D(flat[0], flat[1], flat[2]);
  if (turn == 0) return {};
  int sideOfQ = -1;  // the one that q lies on
  for (int k = 0; k < 3; ++k) {
    // Multiplying by the triangle's own turn makes inside positive for either winding. At a corner
    // two sides give 0 and the later one is kept; both end there, so either yields the corner's
    // height.
    const int side = turn * VRKPolyExactArithmetic::Orient2D(flat[k], flat[(k + 1) % 3], q);
    if (side < 0) return {};
    if (side == 0) sideOfQ = k;
  }
  // On a side the height comes from its two ends alone; the third corner has no part in it.
  if (sideOfQ >= 0) return VRKMathPoint{q.x, q.y, HeightOnSide(q, t, sideOfQ)};
  const double area = Cross(flat[1] - flat[0], flat[2] - flat[0]);
  // Beside a sliver's sides its area is rounding noise; then q lies as good as on the longest one.
  constexpr double kSliver = 1e-10;
  // Entry k must be the length of side k, from corner k to the next, as its place is handed to
  // HeightOnSide. With a longest side of 10, the test below holds for a triangle up to 1e-9 wide.
  const std::array lengths{(flat[1] - flat[0]).Norm(), (flat[2] - flat[1]).Norm(),
                           (flat[0] - flat[2]).Norm()};
  const auto longest = std::max_element(lengths.begin(), lengths.end());
  if (std::abs(area) <= kSliver * *longest * *longest)
    return VRKMathPoint{q.x, q.y, HeightOnSide(q, t, static_cast<int>(longest - lengths.begin()))};
  // Weights of corners 1 and 2; corner 0 has the rest. For (0, 0, 0), (4, 0, 4), (0, 4, 8) and q =
  // (1, 1), area is 16, both weights are 4 / 16 and the height is 0.25 · 4 + 0.25 · 8 = 3.
  const double w1 = Cross(q - flat[0], flat[2] - flat[0]) / area,
               w2 = Cross(flat[1] - flat[0], q - flat[0]) / area;
  return VRKMathPoint{q.x, q.y, t[0].z + w1 * (t[1].z - t[0].z) + w2 * (t[2].z - t[0].z)};
}

}  // namespace

std::vector<VRKPolyTriangleTree::Hit> VRKPolyTriangleTree::GetVerticalHits(double x, double y) const {
  std::vector<Hit> hits;
  // The box test has its own x and y, measured from m_Origin like the boxes, while the triangle
  // test below uses the caller's, as the corners are stored unshifted. NaN passes no box and gives
  // an empty list.
  Walk(
      [x = x - m_Origin.x, y = y - m_Origin.y](const Node& node) {
        return x >= node.low[0] && x <= node.high[0] && y >= node.low[1] && y <= node.high[1];
      },
      [&](std::size_t place) {
        if (const auto point = HitVertically({x, y}, m_Corners[place]))
          hits.push_back({m_Triangles[place], *point});
      });
  std::sort(hits.begin(), hits.end(), [](const Hit& a, const Hit& b) {
    return a.point.z != b.point.z ? a.point.z < b.point.z : a.triangle < b.triangle;
  });
  return hits;
}
