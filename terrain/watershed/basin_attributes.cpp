/*
 * Computes what is known of each basin from its triangles and frontiers: outlet, depth, frontier
 * lengths and areas. A vertex is ranked by GetSpillOrder, and the lowest one becomes the saddle of
 * a frontier and then the outlet of a basin. ChooseSaddles must therefore settle the frontiers
 * before the basins are filled. Heights come from the mesh or from a list that replaces them, and
 * the id of a cell serves as the vertex at its bottom.
 */
#include <algorithm>
#include <cmath>
#include <stdexcept>
#include <tuple>

#include "VRKPolyWatershedSegmentationData.h"
#include "mesh/facet_geometry.h"
#include "system/output.h"
#include "system/parallel.h"

using Data = VRKPolyWatershedSegmentationData_t;

namespace {

// From the list given or (null) the mesh.
double GetHeightOf(int vertex, const VRKIPolyMesh& mesh, const std::vector<double>* heights) {
  return heights ? Data::GetHeight(*heights, vertex) : mesh.GetVertexPosition(vertex).z;
}

}  // namespace

double Data::GetHeight(const std::vector<double>& heights, int vertex) {
  // Entry 0 belongs to no vertex, and NaN marks one without a height; both are refused like a
  // number beyond the list.
  if (vertex < 1 || vertex >= static_cast<int>(heights.size()) || std::isnan(heights[vertex]))
    throw std::out_of_range("invalid map<K, T> key");
  return heights[vertex];
}

// Compared from left to right: the tilted height decides only between equal heights, and the place
// on the plan only after that. The result so does not depend on how vertices are numbered.
std::array<double, 4> Data::GetSpillOrder(int vertex, const VRKIPolyMesh& mesh,
                                          const std::vector<double>* heights) const {
  const VRKMathPoint p = mesh.GetVertexPosition(vertex);
  return {GetHeightOf(vertex, mesh, heights),
          m_TiltedHeights.empty() ? 0 : GetHeight(m_TiltedHeights, vertex), p.x, p.y};
}

double Data::GetDepth(int bottom, int saddle, const VRKIPolyMesh& mesh,
                      const std::vector<double>* heights) const {
  return GetHeightOf(saddle, mesh, heights) - GetHeightOf(bottom, mesh, heights);
}

void Data::ChooseSaddles(const VRKIPolyMesh& mesh) {
  // Each step writes to its own frontier only, so they can run in parallel. A frontier without
  // edges keeps the saddle it had.
  VRKParallelFor(0, static_cast<int>(m_Frontiers.size()), [&](int i) {
    std::array<double, 4> lowest{VRKMathInfinite};
    for (const auto& [a, b] : m_Frontiers[i].m_ChainEdges)
      for (const int v : {a, b})
        if (const std::array<double, 4> order = GetSpillOrder(v, mesh, nullptr); order < lowest) {
          lowest = order;
          m_Frontiers[i].m_Saddle = v;
        }
  });
  // Only now, because the saddle is part of the sort key.
  for (auto& [id, cell] : m_Cells) SortFrontiers(cell);
  FillBasinInfos(mesh, nullptr);
}

namespace {

double PlanLength(const VRKMathVector& v) {
  return std::hypot(v.x, v.y);
}

// Edges that belong to one triangle of the cell only, the smaller vertex first.
std::vector<std::pair<int, int>> FindBorder(const VRKIPolyMesh& mesh, const Data::Cell_t& cell) {
  std::vector<std::pair<int, int>> edges, border;
  for (const int t : cell.m_Triangles) {
    const std::array<int, 3> corners = mesh.GetTriangle(t);
    for (int k = 0; k < 3; ++k) edges.push_back(std::minmax(corners[k], corners[(k + 1) % 3]));
  }
  std::sort(edges.begin(), edges.end());
  for (auto edge = edges.begin(); edge != edges.end();) {
    const auto end = std::upper_bound(edge, edges.end(), *edge);
    // Equal edges stand together after sorting. One shared by two triangles of the cell is found
    // twice and lies inside; one found once is border.
    if ((end - edge) % 2 == 1) border.push_back(*edge);
    edge = end;
  }
  return border;
}

}  // namespace

void Data::FillBasinInfos(Cell_t& cell, const VRKIPolyMesh& mesh, const std::vector<double>* heights) const {
  const auto heightOf = [&](int v) { return heights ? GetHeight(*heights, v) : mesh.GetVertexPosition(v).z; };
  std::array<double, 4> lowest{VRKMathInfinite};
  int outlet = 0;  // stays so on a closed mesh
  const auto offer = [&](int vertex) {
    const std::array<double, 4> order = GetSpillOrder(vertex, mesh, heights);
    if (!(order < lowest)) return;
    lowest = order;
    outlet = vertex;
  };
  cell.m_FrontierLength3D = cell.m_FrontierLength2D = 0;
  for (const int i : cell.m_Frontiers) {
    const Frontier_t& frontier = m_Frontiers[i];
    offer(frontier.m_Saddle);
    for (const auto& [a, b] : frontier.m_ChainEdges) {
      const VRKMathVector edge = mesh.GetVertexPosition(b) - mesh.GetVertexPosition(a);
      cell.m_FrontierLength3D += edge.Norm();
      cell.m_FrontierLength2D += PlanLength(edge);
    }
  }
  // Set before the border is looked at: a basin without frontiers keeps 0 here, although its depth
  // is then measured from the lowest border vertex.
  cell.m_SaddleVertex = outlet;
  // A basin without neighbours spills over the border of the terrain.
  if (cell.m_Frontiers.empty())
    for (const auto& [a, b] : FindBorder(mesh, cell)) {
      cell.m_FrontierLength3D += mesh.GetVertexPosition(a).DistanceTo(mesh.GetVertexPosition(b));
      offer(a);
      offer(b);
    }
  // A saddle at 12 over a bottom at 10 gives 2. Without any outlet the water cannot leave, so the
  // depth is infinite; a minimum on the boundary holds none.
  cell.m_Depth = outlet == 0 ? VRKMathInfinite : GetDepth(cell.m_Id, outlet, mesh, heights);
  if (cell.m_Kind == VRKPolyCriticalMorseIndexOperator::BoundaryMinimum) cell.m_Depth = 0;
  if (cell.m_Depth < 0)
    VRKHVMOutput::GetOut() << "VRKPolyWatershedSegmentationData::Cell_t::FillBasinInfos : bad depth value ("
                           << cell.m_Depth << ")\n";

  double area3D = 0, area2D = 0;
  for (const int t : cell.m_Triangles) {
    std::array<VRKMathPoint, 3> p = mesh.GetTrianglePositions(t);
    if (heights) {
      const std::array<int, 3> corners = mesh.GetTriangle(t);
      for (int k = 0; k < 3; ++k) p[k].z = heightOf(corners[k]);
    }
    // The length of this vector is twice the area of the triangle, and its z twice the area on the
    // plan. For (0,0,0), (2,0,0), (0,2,2) it is (0,−4,4): after halving, about 2.83 in space and 2
    // on the plan.
    const VRKMathVector normal = VRKFacetDoubledArea(p);
    area3D += normal.Norm();
    area2D += std::abs(normal.z);
  }
  cell.m_Area3D = area3D / 2;
  cell.m_Area2D = area2D / 2;
}

void Data::FillBasinInfos(const VRKIPolyMesh& mesh, const std::vector<double>* heights) {
  std::vector<Cell_t*> cells;
  for (auto& [id, cell] : m_Cells) cells.push_back(&cell);
  // Each step changes one cell and only reads the frontiers. The pointers are there because a map
  // cannot be reached by index.
  VRKParallelFor(0, static_cast<int>(cells.size()), [&](int i) { FillBasinInfos(*cells[i], mesh, heights); });
}

void Data::SortFrontiers(Cell_t& cell) const {
  const auto key = [&](int i) {
    const Frontier_t& f = m_Frontiers[i];
    return std::tie(f.m_Start, f.m_End, f.m_Saddle, f.m_Basins);
  };
  std::stable_sort(cell.m_Frontiers.begin(), cell.m_Frontiers.end(),
                   [&](int a, int b) { return key(a) < key(b); });
}
