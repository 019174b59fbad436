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
  const VRKMathVector normal = Cross(p[1] - p[0], p[2] - p[0]).Normalized();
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

// Links each triangle with its neighbours; the coefficients of outflows are shares.
class Linking {
 public:
  Linking(const VRKIPolyMesh& mesh, VRKPolySteepestSlopeOperator& slopes)
      : m_Mesh(mesh),
        m_SlopeOpe(slopes),
        m_Shares(static_cast<std::size_t>(mesh.GetMaxTriangleIndex()) + 1) {}

  HRESULT Run(std::vector<TriangleFlow>& flows) {
    const int end = m_Mesh.GetMaxTriangleIndex() + 1;
    flows.assign(static_cast<std::size_t>(end), {});
    VRKParallelFor(1, end, [&](int t) {
      if (m_Mesh.IsValidTriangle(t)) m_Shares[t] = ComputeShares(m_Mesh.GetTrianglePositions(t), GetSlope(t));
    });
    std::atomic<bool> isConsistent{true};
    VRKParallelFor(1, end, [&](int t) {
      if (m_Mesh.IsValidTriangle(t) && !Link(t, flows[t])) isConsistent = false;
    });
    return isConsistent ? S_OK : E_FAIL;
  }

 private:
  VRKMathVector GetSlope(int triangle) const {
    VRKMathVector slope;
    m_SlopeOpe.GetSlopeAtTriangle(triangle, slope);
    return slope;
  }
  bool HasSlope(int triangle) const { return m_Shares[triangle] != Shares{}; }

  bool Link(int t, TriangleFlow& flow) const {
    const std::array<VRKMathPoint, 3> p = m_Mesh.GetTrianglePositions(t);
    const std::array<int, 3> corners = m_Mesh.GetTriangle(t), neighbours = m_Mesh.GetTriangleNeighbors(t);
    flow.m_Area = std::abs(Cross(p[1] - p[0], p[2] - p[0]).z) / 2;
    double sum = 0;
    for (int k = 0; k < 3; ++k) {
      const int a = corners[k], b = corners[(k + 1) % 3], across = neighbours[k];
      const double share = m_Shares[t][k];
      const auto crossing = [&](int triangle) {  // seen from above
        return Cross(p[(k + 1) % 3] - p[k], GetSlope(triangle)).z;
      };
      if (across == 0) {
        if (share > 0) flow.m_Out[k] = {-1, a, b, true, share, std::abs(crossing(t))};
      } else {
        const std::array<int, 3> other = m_Mesh.GetTriangle(across);
        const int side = VRKFacetCorner(other, b);
        if (side < 0 || other[(side + 1) % 3] != a || m_Mesh.GetTriangleNeighbors(across)[side] != t)
          return false;
        const bool comesBack = m_Shares[across][side] > 0;
        const double weight = crossing(t) * crossing(across);
        if (share > 0 && comesBack)
          flow.m_Out[k] = {-1, a, b, true, share, weight};
        else if (share > 0 && HasSlope(across))
          flow.m_Out[k] = {across, a, b, false, share, std::max(0.0, weight)};
        else if (comesBack && HasSlope(t))
          flow.m_In[k] = {across, a, b, false, -1, std::max(0.0, weight)};
      }
      sum += std::max(0.0, flow.m_Out[k].m_Coeff);
    }
    for (FlowLink& link : flow.m_Out)  // level ground has taken no share
      if (link.m_Coeff > 0) link.m_Coeff /= sum;
    return true;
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
  explicit Accumulation(std::vector<TriangleFlow>& flows)
      : m_Flows(flows), m_Water(flows.size()), m_Numbers(flows.size()), m_Lowest(flows.size()) {
    for (std::size_t t = 0; t < flows.size(); ++t) m_Water[t] = flows[t].m_Area;
  }

  HRESULT Run() {
    for (int t = 1; t < static_cast<int>(m_Flows.size()); ++t)
      if (m_Flows[t].m_Area >= 0 && m_Numbers[t] == 0 && Climb(t) < 0) return E_FAIL;
    return S_OK;
  }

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
        const int above = m_Flows[t].m_In[side++].m_Triangle;
        if (above < 0) continue;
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

  bool IsDone(int t) const { return m_Flows[t].m_CumulatedCoeff >= 0; }

  HRESULT Solve(std::span<int> group) {
    if (group.size() > 1 && SolveCircle(group) < 0) return E_FAIL;
    for (const int t : group) m_Flows[t].m_CumulatedCoeff = m_Water[t];
    for (const int t : group)
      for (FlowLink& link : m_Flows[t].m_Out) {
        if (link.m_Coeff < 0) continue;
        link.m_Coeff *= m_Water[t];
        if (link.m_Triangle > 0 && !IsDone(link.m_Triangle)) m_Water[link.m_Triangle] += link.m_Coeff;
      }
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
      for (const FlowLink& link : m_Flows[group[i]].m_Out) {
        const auto next = std::lower_bound(group.begin(), group.end(), link.m_Triangle);
        if (next != group.end() && *next == link.m_Triangle)
          entries.emplace_back(static_cast<int>(next - group.begin()), i, -link.m_Coeff);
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

  std::vector<TriangleFlow>& m_Flows;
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
  if (Linking(mesh, slopes).Run(graph.m_TriangleFlows) < 0) {
    VRKHVMOutput::GetOut() << "ComputeTriangleFlows : neighbouring triangles do not fit together\n";
    return E_FAIL;
  }
  if (Accumulation(graph.m_TriangleFlows).Run() < 0) return E_FAIL;
  graph.m_TriangleNodes.assign(graph.m_TriangleFlows.size(), {});
  for (const int t : mesh.GetTriangleIterator())
    graph.m_TriangleNodes[t] = {t, graph.m_TriangleFlows[t].m_CumulatedCoeff};
  return S_OK;
}
