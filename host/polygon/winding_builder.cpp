/*
 * Turns weighted bars into triangles with windings and hands out those that a rule keeps. Adding a
 * vertex or a bar only stores it and marks the triangulation as stale. Run then triangulates anew,
 * or else filters the faces kept from the last time, which is why these are stored with their
 * windings and before any rule is applied.
 */
#include "polygon/winding_builder.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <numeric>

#include "polygon/constrained_triangulation.h"
#include "polygon/exact_arithmetic.h"
#include "system/hash_table.h"

namespace {

// Bars in rounds, each about twice as large as the one before, in the order given within each (Amenta, Choi
// and Rote 2003): a long bar that thousands of others cross lies in short parts by the time that most of them
// come.
std::vector<int> OrderInRounds(int count) {
  std::vector<int> rounds(static_cast<std::size_t>(count)), order(rounds.size());
  // The more zero bits end the hash, the earlier the round: a hash ending in binary 1000 gives −3
  // and goes before an odd one, which gives 0. About half of the bars thus fall into the last
  // round.
  for (int i = 0; i < count; ++i) rounds[i] = -std::countr_zero(VRKHash()(i));
  std::iota(order.begin(), order.end(), 0);
  std::stable_sort(order.begin(), order.end(), [&](int a, int b) { return rounds[a] < rounds[b]; });
  return order;
}

}  // namespace

int VRKPolyPolygonWNBuilder2D::AddVertex(const VRKMathPoint2D& p) {
  m_IsTriangulated = false;
  m_Points.push_back(p);
  return static_cast<int>(m_Points.size()) - 1;
}

void VRKPolyPolygonWNBuilder2D::AddBar(int v1, int v2, int weight) {
  m_IsTriangulated = false;
  m_Bars.push_back({v1, v2, weight});
}

void VRKPolyPolygonWNBuilder2D::AddFace(int a, int b, int c) {
  const auto isKnown = [&](int v) { return v >= 0 && v < static_cast<int>(m_Points.size()); };
  int side = 1;  // bars between unknown vertices make Run fail
  if (isKnown(a) && isKnown(b) && isKnown(c))
    side = VRKPolyExactArithmetic::Orient2D(m_Points[a], m_Points[b], m_Points[c]);
  if (side == 0) return;
  if (side < 0) std::swap(b, c);
  AddBar(a, b);
  AddBar(b, c);
  AddBar(c, a);
}

HRESULT VRKPolyPolygonWNBuilder2D::Run(const WindingRule& keep) {
  m_Triangles.clear();
  if (!m_IsTriangulated && Triangulate() < 0) return E_FAIL;
  // Set only after success, so that a failed triangulation is tried again by the next call.
  m_IsTriangulated = true;
  for (const auto& [corners, winding] : m_Faces) {
    if (!keep(winding)) continue;
    m_Triangles.push_back(corners);
    // Faces arrive counter-clockwise; swapping two corners reverses them, so 0, 1, 2 with winding
    // −1 becomes 0, 2, 1.
    if (winding < 0) std::swap(m_Triangles.back()[1], m_Triangles.back()[2]);
  }
  return S_OK;
}

bool VRKPolyPolygonWNBuilder2D::AreInputsValid() const {
  const int nbPoints = static_cast<int>(m_Points.size());
  constexpr double kLargest = 1e100;
  return std::all_of(m_Points.begin(), m_Points.end(),
                     [](const VRKMathPoint2D& p) {
                       return std::abs(p.x) <= kLargest && std::abs(p.y) <= kLargest;  // false for NaN
                     }) &&
         std::all_of(m_Bars.begin(), m_Bars.end(), [&](const Bar& bar) {
           return std::min(bar.from, bar.to) >= 0 && std::max(bar.from, bar.to) < nbPoints;
         });
}

HRESULT VRKPolyPolygonWNBuilder2D::Triangulate() {
  m_Faces.clear();
  m_NewVertices.clear();
  if (!AreInputsValid()) return E_FAIL;
  ConstrainedTriangulation triangulation(m_Points);
  // Each bar keeps its place in m_Bars as its number, whatever the order of insertion, since the
  // crossings are traced back through it below.
  for (const int i : OrderInRounds(static_cast<int>(m_Bars.size())))
    if (triangulation.InsertBar(m_Bars[i].from, m_Bars[i].to, m_Bars[i].weight, i) < 0) return E_FAIL;
  constexpr double kMuchLonger = 1000;
  const auto getLength = [&](const Bar& bar) { return (m_Points[bar.to] - m_Points[bar.from]).Norm(); };
  for (const auto& [position, index, crossed] : triangulation.GetCrossings()) {
    // The later bar carries the new vertex unless the earlier one is over a thousand times longer:
    // with lengths 2 and 5000 the earlier one is taken, as 5000 > 2000.
    const bool isShort = getLength(m_Bars[crossed]) > kMuchLonger * getLength(m_Bars[index]);
    const Bar& bar = m_Bars[isShort ? crossed : index];
    const double t = (position - m_Points[bar.from]).Norm() / getLength(bar);
    // Rounding can lift the quotient slightly above 1 near the end of the bar.
    m_NewVertices.push_back({position, bar.from, bar.to, std::min(t, 1.0)});
  }
  triangulation.ForEachEnclosedTriangle([&](const std::array<int, 3>& corners, int winding) {
    m_Faces.push_back({corners, winding});
  });
  return S_OK;
}
