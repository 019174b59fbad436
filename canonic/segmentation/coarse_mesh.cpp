#include "segmentation/coarse_mesh.h"

#include <Eigen/Dense>
#include <algorithm>

#include "math/matrix.h"
#include "mesh/facet_geometry.h"

namespace {

// Finds the place nearest to the planes of all triangles that touch a cell (Lindstrom 2000): on an edge or a
// corner of the part that edge or corner, where the middle of the vertices would cut it off.
class CellPlace {
 public:
  void AddVertex(const VRKMathPoint& p) {
    if (m_NbVertices++ == 0) m_Origin = p;
    m_Sum += ToEigen(p - m_Origin);
  }
  void AddTriangle(const std::array<VRKMathPoint, 3>& p) {
    const Eigen::Vector3d normal = ToEigen(VRKFacetDoubledArea(p));
    m_Matrix += normal * normal.transpose();
    m_Right += normal.dot(ToEigen(p[0] - m_Origin)) * normal;
  }

  VRKMathPoint Get(double mostFromMiddle) const {
    constexpr double kNoise = 0.1;  // turns triangles so that this share of them faces anywhere
    Eigen::SelfAdjointEigenSolver<Eigen::Matrix3d> directions;
    directions.computeDirect(m_Matrix);
    const Eigen::Vector3d weights = directions.eigenvalues(), middle = m_Sum / m_NbVertices,
                          rest = m_Right - m_Matrix * middle;
    Eigen::Vector3d move = Eigen::Vector3d::Zero();
    for (int k = 0; k < 3; ++k) {
      const Eigen::Vector3d direction = directions.eigenvectors().col(k);
      if (weights[k] > kNoise * weights[2]) move += direction.dot(rest) / weights[k] * direction;
    }
    if (move.norm() > mostFromMiddle) move *= mostFromMiddle / move.norm();
    return m_Origin + ToVector(middle + move);
  }

 private:
  VRKMathPoint m_Origin;  // the first vertex
  int m_NbVertices = 0;
  Eigen::Vector3d m_Sum = Eigen::Vector3d::Zero(), m_Right = Eigen::Vector3d::Zero();
  Eigen::Matrix3d m_Matrix = Eigen::Matrix3d::Zero();
};

}  // namespace

CoarseMesh::CoarseMesh(const VRKIPolyMesh& mesh, double spacing)
    : m_Cells(static_cast<std::size_t>(mesh.GetMaxVertexIndex()) + 1) {
  FindCells(mesh, spacing);
  m_Mesh = VRKIPolyMesh::New(PlaceVertices(mesh, spacing), FindTriangles(mesh));
}

// A vertex that is not within the spacing of a middle begins a cell; each one belongs to the nearest middle.
void CoarseMesh::FindCells(const VRKIPolyMesh& mesh, double spacing) {
  std::vector<double> distances(m_Cells.size(), spacing * spacing);  // squared
  std::vector<int> lastMet(m_Cells.size());
  std::vector<int> reached;
  for (const int middle : mesh.GetVertexIterator()) {
    if (m_Cells[middle] != 0) continue;
    const int cell = lastMet[middle] = m_Cells[middle] = ++m_NbCells;
    const VRKMathPoint p = mesh.GetVertexPosition(middle);
    distances[middle] = 0;
    reached = {middle};
    for (std::size_t i = 0; i < reached.size(); ++i)
      for (const int t : mesh.GetFacetNeighborsOfVertex(reached[i]))
        for (const int v : mesh.GetTriangle(t)) {
          if (std::exchange(lastMet[v], cell) == cell) continue;
          const double distance = p.SquareDistanceTo(mesh.GetVertexPosition(v));
          if (distance >= distances[v]) continue;
          distances[v] = distance;
          m_Cells[v] = cell;
          reached.push_back(v);
        }
  }
}

std::vector<VRKMathPoint> CoarseMesh::PlaceVertices(const VRKIPolyMesh& mesh, double spacing) const {
  std::vector<CellPlace> places(static_cast<std::size_t>(m_NbCells));
  for (const int v : mesh.GetVertexIterator()) places[m_Cells[v] - 1].AddVertex(mesh.GetVertexPosition(v));
  for (const int t : mesh.GetTriangleIterator()) {
    const std::array<VRKMathPoint, 3> corners = mesh.GetTrianglePositions(t);
    for (const int v : mesh.GetTriangle(t)) places[m_Cells[v] - 1].AddTriangle(corners);
  }
  std::vector<VRKMathPoint> points;
  points.reserve(places.size());
  for (const CellPlace& place : places) points.push_back(place.Get(spacing));
  return points;
}

// One where three cells meet. Where they do so twice, turned in opposite ways, the surface is folded: both
// go, so that a closed surface stays closed.
std::vector<std::array<int, 3>> CoarseMesh::FindTriangles(const VRKIPolyMesh& mesh) const {
  struct Meeting {
    std::array<int, 3> cells;  // by increasing number
    int turn;                  // 1 when the triangle names them in this order, else -1
  };
  std::vector<Meeting> meetings;
  for (const int t : mesh.GetTriangleIterator()) {
    const std::array<int, 3> corners = mesh.GetTriangle(t);
    const int a = m_Cells[corners[0]], b = m_Cells[corners[1]], c = m_Cells[corners[2]];
    if (a == b || b == c || c == a) continue;
    std::array<int, 3> cells{a, b, c};
    std::ranges::sort(cells);
    meetings.push_back({cells, (a < b) + (b < c) + (c < a) == 2 ? 1 : -1});
  }
  std::ranges::sort(meetings, {}, &Meeting::cells);
  std::vector<std::array<int, 3>> triangles;
  for (std::size_t i = 0; i < meetings.size();) {
    const auto [a, b, c] = meetings[i].cells;
    int turn = 0;
    for (; i < meetings.size() && meetings[i].cells == std::array{a, b, c}; ++i) turn += meetings[i].turn;
    if (turn != 0) triangles.push_back(turn > 0 ? std::array{a, b, c} : std::array{a, c, b});
  }
  return triangles;
}
