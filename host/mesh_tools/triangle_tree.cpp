#include "mesh_tools/triangle_tree.h"

#include <algorithm>
#include <cmath>

#include "polygon/exact_arithmetic.h"

namespace {

constexpr int kLeaf = 4;
constexpr int kSmallMesh = 256;  // up to here one leaf: many trees answer a single question

// A triangle while the tree is made. Single precision is enough to halve by.
struct Item {
  std::array<float, 3> centre;
  int triangle;
};

// The nearest point of a segment, as the weight of its end b.
double NearestOnSegment(const VRKMathPoint& p, const VRKMathPoint& a, const VRKMathPoint& b) {
  const VRKMathVector ab = b - a;
  const double along = Dot(p - a, ab), square = ab.SquareNorm();
  return along <= 0 || square <= 0 ? 0.0 : along >= square ? 1.0 : along / square;
}

// Weights of the nearest point of a triangle (Ericson 2005, section 5.1.5). Triangles without area are taken
// as their sides.
std::array<double, 3> NearestOnTriangle(const VRKMathPoint& p, const std::array<VRKMathPoint, 3>& t) {
  const VRKMathVector ab = t[1] - t[0], ac = t[2] - t[0], ap = p - t[0], bp = p - t[1], cp = p - t[2];
  const double d1 = Dot(ab, ap), d2 = Dot(ac, ap), d3 = Dot(ab, bp), d4 = Dot(ac, bp), d5 = Dot(ab, cp),
               d6 = Dot(ac, cp);
  const double va = d3 * d6 - d5 * d4, vb = d5 * d2 - d1 * d6, vc = d1 * d4 - d3 * d2;
  const double sum = va + vb + vc;
  if (va > 0 && vb > 0 && vc > 0 && sum > 1e-14 * ab.SquareNorm() * ac.SquareNorm())
    return {va / sum, vb / sum, vc / sum};

  std::array<double, 3> best{};
  double smallest = VRKMathInfinite;
  for (int k = 0; k < 3; ++k) {
    const int j = (k + 1) % 3;
    const double w = NearestOnSegment(p, t[k], t[j]);
    const double distance = p.SquareDistanceTo(Lerp(t[k], t[j], w));
    if (distance >= smallest) continue;
    smallest = distance;
    best = {};
    best[k] = 1 - w;
    best[j] = w;
  }
  return best;
}

VRKMathPoint At(const std::array<VRKMathPoint, 3>& t, const std::array<double, 3>& w) {
  for (int k = 0; k < 3; ++k)
    if (w[k] == 1) return t[k];  // exactly the corner, so that all triangles there are equally near
  const auto blend = [&](double a, double b, double c) { return w[0] * a + w[1] * b + w[2] * c; };
  return {blend(t[0].x, t[1].x, t[2].x), blend(t[0].y, t[1].y, t[2].y), blend(t[0].z, t[1].z, t[2].z)};
}

double SquareDistance(const VRKMathBox& box, const VRKMathPoint& p) {
  const VRKMathPoint low = box.GetLowLimit(), high = box.GetHighLimit();
  const auto outside = [](double value, double from, double to) {
    return value < from ? from - value : value > to ? value - to : 0.0;
  };
  return VRKMathVector{outside(p.x, low.x, high.x), outside(p.y, low.y, high.y), outside(p.z, low.z, high.z)}
      .SquareNorm();
}

}  // namespace

VRKPolyTriangleTree::VRKPolyTriangleTree(const VRKIPolyMesh& mesh) : m_Stamp(mesh.GetStamp()) {
  m_Triangles.reserve(static_cast<std::size_t>(mesh.GetNbTriangles()));
  for (const int t : mesh.GetTriangleIterator()) m_Triangles.push_back(t);
  Build(mesh);
}

VRKPolyTriangleTree::VRKPolyTriangleTree(const VRKIPolyMesh& mesh, std::span<const int> triangles)
    : m_Stamp(mesh.GetStamp()) {
  for (const int t : triangles)
    if (mesh.IsValidTriangle(t)) m_Triangles.push_back(t);
  Build(mesh);
}

void VRKPolyTriangleTree::Build(const VRKIPolyMesh& mesh) {
  if (m_Triangles.empty()) return;
  std::vector<Item> items;
  items.reserve(m_Triangles.size());
  const VRKMathPoint origin = mesh.GetTrianglePositions(m_Triangles[0])[0];
  for (const int t : m_Triangles) {
    const std::array<VRKMathPoint, 3> p = mesh.GetTrianglePositions(t);
    const VRKMathVector centre = (p[0] - origin) + (p[1] - origin) + (p[2] - origin);
    items.push_back(
        {{static_cast<float>(centre.x), static_cast<float>(centre.y), static_cast<float>(centre.z)}, t});
  }

  const int leaf = static_cast<int>(items.size()) <= kSmallMesh ? kSmallMesh : kLeaf;
  // Halves at the median of the longest extent; equal centres are ordered by number, so that the tree is
  // always the same.
  const auto split = [&](auto&& self, int first, int last) -> void {
    const std::size_t node = m_Nodes.size();
    m_Nodes.emplace_back();
    if (last - first <= leaf) {
      std::sort(items.begin() + first, items.begin() + last,
                [](const Item& a, const Item& b) { return a.triangle < b.triangle; });
      m_Nodes[node].first = first;
      m_Nodes[node].count = last - first;
    } else {
      std::array<float, 3> low = items[first].centre, high = low;
      for (int i = first; i < last; ++i)
        for (int c = 0; c < 3; ++c) {
          low[c] = std::min(low[c], items[i].centre[c]);
          high[c] = std::max(high[c], items[i].centre[c]);
        }
      int axis = 0;
      for (int c = 1; c < 3; ++c)
        if (high[c] - low[c] > high[axis] - low[axis]) axis = c;
      const int middle = first + (last - first) / 2;
      std::nth_element(items.begin() + first, items.begin() + middle, items.begin() + last,
                       [axis](const Item& a, const Item& b) {
                         return a.centre[axis] != b.centre[axis] ? a.centre[axis] < b.centre[axis]
                                                                 : a.triangle < b.triangle;
                       });
      self(self, first, middle);
      self(self, middle, last);
    }
    m_Nodes[node].next = static_cast<int>(m_Nodes.size());
  };
  split(split, 0, static_cast<int>(items.size()));

  m_Corners.reserve(items.size());
  for (std::size_t i = 0; i < items.size(); ++i) {
    m_Triangles[i] = items[i].triangle;
    m_Corners.push_back(mesh.GetTrianglePositions(items[i].triangle));
  }
  for (std::size_t i = m_Nodes.size(); i-- > 0;) {  // children stand behind their parent
    Node& node = m_Nodes[i];
    for (int k = node.first; k < node.first + node.count; ++k)
      for (const VRKMathPoint& p : m_Corners[k]) node.box.AddInside(p);
    if (node.count > 0) continue;
    const Node& firstChild = m_Nodes[i + 1];
    node.box.AddInside(firstChild.box);
    node.box.AddInside(m_Nodes[firstChild.next].box);
  }
}

VRKPolyTriangleTree::Closest VRKPolyTriangleTree::GetClosest(const VRKMathPoint& p) const {
  Closest closest;
  if (m_Nodes.empty() || !std::isfinite(p.x) || !std::isfinite(p.y) || !std::isfinite(p.z)) return closest;

  double smallest = VRKMathInfinite;
  const auto visitLeaf = [&](const Node& node) {
    for (int k = node.first; k < node.first + node.count; ++k) {
      const std::array<double, 3> weights = NearestOnTriangle(p, m_Corners[k]);
      const VRKMathPoint point = At(m_Corners[k], weights);
      const double distance = p.SquareDistanceTo(point);
      if (distance > smallest || (distance == smallest && m_Triangles[k] > closest.triangle)) continue;
      smallest = distance;
      closest = {m_Triangles[k], 0, point, weights};
    }
  };

  struct Waiting {
    int node;
    double distance;
  };
  std::array<Waiting, 64> stack;  // a node per level at most; the tree is balanced
  int size = 0;
  stack[size++] = {0, SquareDistance(m_Nodes[0].box, p)};
  while (size > 0) {
    const Waiting top = stack[--size];
    if (top.distance > smallest) continue;
    const Node& node = m_Nodes[top.node];
    if (node.count > 0) {
      visitLeaf(node);
      continue;
    }
    Waiting near{top.node + 1, SquareDistance(m_Nodes[top.node + 1].box, p)};
    const int second = m_Nodes[top.node + 1].next;
    Waiting far{second, SquareDistance(m_Nodes[second].box, p)};
    if (far.distance < near.distance) std::swap(near, far);
    stack[size++] = far;
    stack[size++] = near;
  }
  closest.distance = std::sqrt(smallest);
  return closest;
}

namespace {

// Where the vertical line through q meets a triangle, sides and corners included.
bool HitVertically(const VRKMathPoint2D& q, const std::array<VRKMathPoint, 3>& t, VRKMathPoint& hit) {
  const std::array<VRKMathPoint2D, 3> flat{{{t[0].x, t[0].y}, {t[1].x, t[1].y}, {t[2].x, t[2].y}}};
  const int turn = VRKPolyExactArithmetic::Orient2D(flat[0], flat[1], flat[2]);
  if (turn == 0) return false;
  for (int k = 0; k < 3; ++k)
    if (turn * VRKPolyExactArithmetic::Orient2D(flat[k], flat[(k + 1) % 3], q) < 0) return false;
  for (int k = 0; k < 3; ++k)
    if (flat[k] == q) {
      hit = t[k];
      return true;
    }
  const double area = Cross(flat[1] - flat[0], flat[2] - flat[0]);
  const double w1 = Cross(q - flat[0], flat[2] - flat[0]) / area,
               w2 = Cross(flat[1] - flat[0], q - flat[0]) / area;
  hit = {q.x, q.y, t[0].z + w1 * (t[1].z - t[0].z) + w2 * (t[2].z - t[0].z)};
  return true;
}

}  // namespace

std::vector<VRKPolyTriangleTree::Hit> VRKPolyTriangleTree::GetVerticalHits(double x, double y) const {
  std::vector<Hit> hits;
  Walk(
      [&](const VRKMathBox& box) {
        const VRKMathPoint low = box.GetLowLimit(), high = box.GetHighLimit();
        return x >= low.x && x <= high.x && y >= low.y && y <= high.y;
      },
      [&](std::size_t place) {
        VRKMathPoint point;
        if (HitVertically({x, y}, m_Corners[place], point)) hits.push_back({m_Triangles[place], point});
      });
  std::sort(hits.begin(), hits.end(), [](const Hit& a, const Hit& b) {
    return a.point.z != b.point.z ? a.point.z < b.point.z : a.triangle < b.triangle;
  });
  return hits;
}
