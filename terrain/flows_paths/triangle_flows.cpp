#include "flows_paths/triangle_flows.h"

#include <Eigen/SparseLU>
#include <algorithm>
#include <atomic>
#include <cmath>
#include <span>

#include "mesh/facet_geometry.h"
#include "system/output.h"
#include "system/parallel.h"

namespace {

using TriangleFlow = VRKPolyWatershedFlowGraph::TriangleFlow_t;
using FlowLink = VRKPolyWatershedFlowGraph::FlowLink_t;
using Shares = std::array<double, 3>;  // of a triangle's water, by side

// Water runs evenly over a triangle, so each side takes what its length across the slope lets through. None
// leaves over a side along the slope, but for a sliver that has no other.
Shares ComputeShares(const std::array<VRKMathPoint, 3>& p, const VRKMathVector& slope) {
  const VRKMathVector normal = VRKFacetDoubledArea(p).Normalized();
  Shares shares{};
  for (const double sine : {VRKGetDefaultTolerance().GetParallelEpsilon(), 0.0}) {
    double sum = 0;
    for (int k = 0; k < 3; ++k) {
      const VRKMathVector side = p[(k + 1) % 3] - p[k];
      const double through = Dot(Cross(side, normal), slope);
      shares[k] = through > sine * side.Norm() ? through : 0;
      sum += shares[k];
    }
    if (!(sum > 0)) continue;
    for (double& share : shares) share /= sum;
    break;
  }
  return shares;
}

// Where the water of each triangle goes over its sides, from the shares alone.
class Linking {
 public:
  enum Passage {
    Nothing,
    Into,
    OntoEdge,
    From
  };  // what a side is to the water of a triangle, or to that across
  struct Side_t {
    Passage m_Passage = Nothing;
    int m_Across = 0;    // triangle, 0 at the border
    double m_Share = 0;  // of the triangle's water that leaves here
  };

  Linking(const VRKIPolyMesh& mesh, VRKPolySteepestSlopeOperator& slopes)
      : m_Mesh(mesh),
        m_SlopeOpe(slopes),
        m_Shares(static_cast<std::size_t>(mesh.GetMaxTriangleIndex()) + 1) {}

  HRESULT Init() {
    const int end = m_Mesh.GetMaxTriangleIndex() + 1;
    std::atomic<bool> isConsistent{true};
    VRKParallelFor(1, end, [&](int t) {
      if (!m_Mesh.IsValidTriangle(t)) return;
      m_Shares[t] = ComputeShares(m_Mesh.GetTrianglePositions(t), GetSlope(t));
      if (!FitsItsNeighbours(t)) isConsistent = false;
    });
    return isConsistent ? S_OK : E_FAIL;
  }

  std::array<Side_t, 3> GetSides(int t) const {
    const std::array<int, 3> neighbours = m_Mesh.GetTriangleNeighbors(t);
    std::array<Side_t, 3> sides;
    double sum = 0;
    for (int k = 0; k < 3; ++k) {
      sides[k].m_Across = neighbours[k];
      sides[k].m_Passage = GetPassage(t, k, neighbours[k]);
      if (sides[k].m_Passage == Into || sides[k].m_Passage == OntoEdge) sides[k].m_Share = m_Shares[t][k];
      sum += sides[k].m_Share;
    }
    for (Side_t& side : sides)  // level ground has taken no share
      if (side.m_Share > 0) side.m_Share /= sum;
    return sides;
  }
  int GetSource(int t, int k) const {  // 0 = none
    const int across = m_Mesh.GetTriangleNeighbors(t)[k];
    return GetPassage(t, k, across) == From ? across : 0;
  }

  TriangleFlow MakeFlow(int t, double water) const {
    const std::array<VRKMathPoint, 3> p = m_Mesh.GetTrianglePositions(t);
    const std::array<int, 3> corners = m_Mesh.GetTriangle(t);
    TriangleFlow flow;
    flow.m_Area = GetPlanArea(t);
    flow.m_CumulatedCoeff = water;
    const std::array<Side_t, 3> sides = GetSides(t);
    for (int k = 0; k < 3; ++k) {
      const auto [passage, across, share] = sides[k];
      if (passage == Nothing) continue;
      const int a = corners[k], b = corners[(k + 1) % 3];
      const auto crossing = [&](int triangle) {  // seen from above
        return Cross(p[(k + 1) % 3] - p[k], GetSlope(triangle)).z;
      };
      const double weight = across == 0 ? std::abs(crossing(t)) : crossing(t) * crossing(across);
      if (passage == OntoEdge) flow.m_Out[k] = {-1, a, b, true, share * water, weight};
      if (passage == Into) flow.m_Out[k] = {across, a, b, false, share * water, std::max(0.0, weight)};
      if (passage == From) flow.m_In[k] = {across, a, b, false, -1, std::max(0.0, weight)};
    }
    return flow;
  }
  double GetPlanArea(int t) const {
    return std::abs(VRKFacetDoubledArea(m_Mesh.GetTrianglePositions(t)).z) / 2;
  }

 private:
  VRKMathVector GetSlope(int triangle) const {
    VRKMathVector slope;
    m_SlopeOpe.GetSlopeAtTriangle(triangle, slope);
    return slope;
  }
  bool HasSlope(int triangle) const { return m_Shares[triangle] != Shares{}; }

  // Each runs along the common side in the other direction and knows the triangle as its neighbour.
  bool FitsItsNeighbours(int t) const {
    const std::array<int, 3> corners = m_Mesh.GetTriangle(t), neighbours = m_Mesh.GetTriangleNeighbors(t);
    for (int k = 0; k < 3; ++k) {
      if (neighbours[k] == 0) continue;
      const std::array<int, 3> other = m_Mesh.GetTriangle(neighbours[k]);
      const int side = VRKFacetCorner(other, corners[(k + 1) % 3]);
      if (side < 0 || other[(side + 1) % 3] != corners[k] ||
          m_Mesh.GetTriangleNeighbors(neighbours[k])[side] != t)
        return false;
    }
    return true;
  }

  Passage GetPassage(int t, int k, int across) const {
    const bool leaves = m_Shares[t][k] > 0;
    if (across == 0) return leaves ? OntoEdge : Nothing;
    const std::array<int, 3> back = m_Mesh.GetTriangleNeighbors(across);
    const int end = m_Mesh.GetTriangle(t)[(k + 1) % 3];
    const int side = VRKFacetCorner(m_Mesh.GetTriangle(across), end);
    const bool comesBack = back[side] == t && m_Shares[across][side] > 0;
    if (leaves && comesBack) return OntoEdge;
    if (leaves && HasSlope(across)) return Into;
    return comesBack && HasSlope(t) ? From : Nothing;
  }

  const VRKIPolyMesh& m_Mesh;
  VRKPolySteepestSlopeOperator& m_SlopeOpe;
  std::vector<Shares> m_Shares;  // by triangle; all 0 on level ground
};

// Adds the water up from the top. Triangles that feed each other in a circle, as on a twisted cone, are
// solved together: these groups are the strongly connected components of the links, and the search for them
// (Tarjan 1972) ends each one after all that lie above it.
class Accumulation {
 public:
  Accumulation(const VRKIPolyMesh& mesh, const Linking& links)
      : m_Mesh(mesh),
        m_Links(links),
        m_Water(static_cast<std::size_t>(mesh.GetMaxTriangleIndex()) + 1),
        m_Numbers(m_Water.size()),
        m_Lowest(m_Water.size()) {}

  HRESULT Run() {
    VRKParallelFor(1, m_Mesh.GetMaxTriangleIndex() + 1, [&](int t) { m_Water[t] = m_Links.GetPlanArea(t); });
    for (const int t : m_Mesh.GetTriangleIterator())
      if (m_Numbers[t] == 0 && Climb(t) < 0) return E_FAIL;
    return S_OK;
  }
  double GetWater(int t) const { return m_Water[t]; }

 private:
  void Visit(int t) {
    m_Numbers[t] = m_Lowest[t] = ++m_Count;
    m_Waiting.push_back(t);
    m_Walk.emplace_back(t, 0);
  }

  HRESULT Climb(int start) {
    Visit(start);
    while (!m_Walk.empty()) {
      auto& [t, side] = m_Walk.back();
      if (side < 3) {
        const int above = m_Links.GetSource(t, side++);
        if (above == 0) continue;
        if (m_Numbers[above] == 0)
          Visit(above);
        else if (!IsDone(above))
          m_Lowest[t] = std::min(m_Lowest[t], m_Numbers[above]);
        continue;
      }
      const int done = t;
      m_Walk.pop_back();
      if (!m_Walk.empty())
        m_Lowest[m_Walk.back().first] = std::min(m_Lowest[m_Walk.back().first], m_Lowest[done]);
      if (m_Lowest[done] != m_Numbers[done]) continue;
      const auto first = std::find(m_Waiting.rbegin(), m_Waiting.rend(), done).base() - 1;
      if (Solve({first, m_Waiting.end()}) < 0) return E_FAIL;
      m_Waiting.erase(first, m_Waiting.end());
    }
    return S_OK;
  }

  static constexpr int kDone = -1;  // in place of the first visit that can be reached
  bool IsDone(int t) const { return m_Lowest[t] == kDone; }

  HRESULT Solve(std::span<int> group) {
    if (group.size() > 1 && SolveCircle(group) < 0) return E_FAIL;
    for (const int t : group) m_Lowest[t] = kDone;
    for (const int t : group)
      for (const Linking::Side_t& side : m_Links.GetSides(t))
        if (side.m_Passage == Linking::Into && !IsDone(side.m_Across))
          m_Water[side.m_Across] += side.m_Share * m_Water[t];
    return S_OK;
  }

  // water(t) − Σ share(u → t) · water(u) = what comes from outside and from t itself.
  HRESULT SolveCircle(std::span<int> group) {
    std::sort(group.begin(), group.end());
    const auto n = static_cast<Eigen::Index>(group.size());
    std::vector<Eigen::Triplet<double>> entries;
    Eigen::VectorXd water(n);
    for (int i = 0; i < n; ++i) {
      water[i] = m_Water[group[i]];
      entries.emplace_back(i, i, 1.0);
      for (const Linking::Side_t& side : m_Links.GetSides(group[i])) {
        if (side.m_Passage != Linking::Into) continue;
        const auto next = std::lower_bound(group.begin(), group.end(), side.m_Across);
        if (next != group.end() && *next == side.m_Across)
          entries.emplace_back(static_cast<int>(next - group.begin()), i, -side.m_Share);
      }
    }
    Eigen::SparseMatrix<double> matrix(n, n);
    matrix.setFromTriplets(entries.begin(), entries.end());
    const Eigen::SparseLU<Eigen::SparseMatrix<double>> factors(matrix);
    if (factors.info() != Eigen::Success) return E_FAIL;
    water = factors.solve(water);
    if (!water.allFinite()) return E_FAIL;  // no way out of the circle
    for (int i = 0; i < n; ++i) m_Water[group[i]] = std::max(0.0, water[i]);
    return S_OK;
  }

  const VRKIPolyMesh& m_Mesh;
  const Linking& m_Links;
  // By triangle: its area and what has run in so far; the order of the visits, from 1; the first visit that
  // can be reached against the water.
  std::vector<double> m_Water;
  std::vector<int> m_Numbers, m_Lowest;
  std::vector<int> m_Waiting;               // visited, of a group that is not complete
  std::vector<std::pair<int, int>> m_Walk;  // a triangle, and the side where its search goes on
  int m_Count = 0;
};

}  // namespace

HRESULT ComputeTriangleFlows(const VRKIPolyMesh& mesh, VRKPolySteepestSlopeOperator& slopes,
                             VRKPolyWatershedFlowGraph& graph) {
  Linking links(mesh, slopes);
  if (links.Init() < 0) {
    VRKHVMOutput::GetOut() << "ComputeTriangleFlows : neighbouring triangles do not fit together\n";
    return E_FAIL;
  }
  Accumulation water(mesh, links);
  if (water.Run() < 0) return E_FAIL;
  const int end = mesh.GetMaxTriangleIndex() + 1;
  graph.m_TriangleFlows.assign(static_cast<std::size_t>(end),
                               TriangleFlow{});  // copies: twice as fast as resize
  graph.m_TriangleNodes.resize(static_cast<std::size_t>(end));
  VRKParallelFor(1, end, [&](int t) {
    if (!mesh.IsValidTriangle(t)) return;
    graph.m_TriangleFlows[t] = links.MakeFlow(t, water.GetWater(t));
    graph.m_TriangleNodes[t] = {t, water.GetWater(t)};
  });
  return S_OK;
}
