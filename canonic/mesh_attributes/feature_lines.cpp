#include "VRKPolyFeatureLinesDetector.h"
#include "mesh/facet_geometry.h"
#include "mesh_attributes/curvature_family.h"
#include "mesh_attributes/triangle_gradient.h"
#include "mesh_tools/facet_sets.h"
#include "mesh_tools/triangle_walk.h"
#include "part_surface/exactness.h"
#include "system/hash_table.h"
#include "system/parallel_collect.h"

VRKPolyFeatureLinesDetector::VRKPolyFeatureLinesDetector(const VRKIPolyMesh& mesh, FeatureLineFilter* filter)
    : _Mesh(&mesh), _Filter(filter) {}

VRKPolyFeatureLinesDetector::VRKPolyFeatureLinesDetector(const VRKPolyFeatureLinesDetector& other)
    : _Mesh(other._Mesh), _Ridge(other._Ridge), _Valley(other._Valley), _Filter(other._Filter) {}

VRKPolyFeatureLinesDetector::~VRKPolyFeatureLinesDetector() = default;

namespace {

enum class Line { Ridge, Valley };

bool HaveSameSign(double a, double b) {
  return (a > 0 && b > 0) || (a < 0 && b < 0);
}

// Where the linear function with the values ep and eq at the ends of an edge is 0. Counted from the
// lower-numbered end, so that both triangles there get the same point.
VRKMathPoint Zero(const VRKIPolyMesh& mesh, int p, int q, double ep, double eq) {
  if (p > q) return Zero(mesh, q, p, eq, ep);
  return Lerp(mesh.GetVertexPosition(p), mesh.GetVertexPosition(q), ep / (ep - eq));
}

// A line that runs along an edge comes from both triangles there.
std::vector<VRKMathPoint> WithoutRepeatedSegments(const std::vector<VRKMathPoint>& ends) {
  const auto place = [](const VRKMathPoint& p) { return std::array{p.x, p.y, p.z}; };
  VRKHTable_K_D<std::pair<std::array<double, 3>, std::array<double, 3>>, char> met;
  std::vector<VRKMathPoint> kept;
  for (std::size_t i = 0; i < ends.size(); i += 2)
    if (met.Insert(std::minmax({place(ends[i]), place(ends[i + 1])}), 1))
      kept.insert(kept.end(), {ends[i], ends[i + 1]});
  return kept;
}

// Up to one crossing per side of a triangle.
struct Crossings {
  std::array<VRKMathPoint, 3> points;
  int count = 0;
  void Add(const VRKMathPoint& p) { points[count++] = p; }
};

// Finds the segments of one kind of line: first on regular triangles, then on singular ones beside them.
class LineSearch {
 public:
  LineSearch(const VRKIPolyMesh& mesh, const FeatureLineFilter* filter, Line line, const CurvatureFamily& own,
             const CurvatureFamily& other)
      : m_Mesh(mesh),
        m_Filter(filter),
        m_Line(line),
        m_Own(own),
        m_Other(other),
        m_SmallestExtremality(kSmallestExtremality / std::pow(GetBoxOfFacets(mesh).GetDiagonal(), 2)),
        m_HasCrossing(own.signs.size()) {}

  std::vector<VRKMathPoint> Run() {
    const int end = m_Mesh.GetMaxTriangleIndex() + 1;
    std::vector<VRKMathPoint> points = VRKParallelCollect<VRKMathPoint>(
        1, end, [&](int t, std::vector<VRKMathPoint>& list) { SearchRegularTriangle(t, list); });
    if (m_Filter && !m_Filter->SkipSingularTriangles) {
      const std::vector<VRKMathPoint> more = VRKParallelCollect<VRKMathPoint>(
          1, end, [&](int t, std::vector<VRKMathPoint>& list) { SearchSingularTriangle(t, list); });
      points.insert(points.end(), more.begin(), more.end());
    }
    return WithoutRepeatedSegments(points);
  }

 private:
  void SearchRegularTriangle(int t, std::vector<VRKMathPoint>& list) {
    if (!m_Own.IsRegular(t)) return;
    const Crossings crossings = CrossRegularTriangle(t);
    if (crossings.count == 0 || !IsSalient(t)) return;
    m_HasCrossing[t] = true;
    if (crossings.count == 2 && IsLongEnough(crossings))
      AddSegment(crossings.points[0], crossings.points[1], list);
  }

  // The family dominates and its curvature has an extremum of the right kind.
  bool IsSalient(int t) const {
    const std::array<int, 3> corners = m_Mesh.GetTriangle(t);
    const std::array<VRKMathVector, 3> directions = m_Own.GetDirections(m_Mesh, t);
    const std::array<std::int8_t, 3>& signs = m_Own.signs[t];
    std::array<double, 3> extremality;
    VRKMathVector direction;
    double own = 0, other = 0;
    for (int k = 0; k < 3; ++k) {
      extremality[k] = signs[k] * m_Own.extremality[corners[k]];
      direction += signs[k] * directions[k];
      own += std::abs(m_Own.curvature[corners[k]]);
      other += std::abs(m_Other.curvature[corners[k]]);
    }
    const double slope = Dot(direction, TriangleGradient(m_Mesh.GetTrianglePositions(t), extremality));
    const bool isExtremum = m_Line == Line::Ridge ? slope < 0 : slope > 0;
    return isExtremum && own > (m_Filter ? m_Filter->DominanceRatio : 1.0) * other && HasAllowedRadius(own);
  }

  bool HasAllowedRadius(double summedCurvature) const {
    if (!m_Filter) return true;
    const double measure = 1 / (3 * summedCurvature);
    return !(m_Filter->MaxRadius > 0 && measure > m_Filter->MaxRadius) &&
           !(m_Filter->MinRadius > 0 && measure < m_Filter->MinRadius);
  }

  // A corner with the value 0 belongs to the side that starts there.
  Crossings CrossRegularTriangle(int t) const {
    const std::array<int, 3> corners = m_Mesh.GetTriangle(t);
    const std::array<VRKMathPoint, 3> p = m_Mesh.GetTrianglePositions(t);
    const std::array<std::int8_t, 3>& signs = m_Own.signs[t];
    std::array<double, 3> e;
    for (int k = 0; k < 3; ++k) e[k] = signs[k] * Clean(m_Own.extremality[corners[k]]);
    Crossings crossings;
    if (e[0] == 0 && e[1] == 0 && e[2] == 0) return crossings;
    for (int i = 0; i < 3; ++i) {
      const int j = (i + 1) % 3;
      if (e[i] == 0)
        crossings.Add(p[i]);
      else if (e[j] != 0 && !HaveSameSign(e[i], e[j]))
        crossings.Add(Zero(m_Mesh, corners[i], corners[j], e[i], e[j]));
    }
    return crossings;
  }

  void SearchSingularTriangle(int t, std::vector<VRKMathPoint>& list) const {
    if (m_Own.IsRegular(t) || !m_Mesh.IsValidTriangle(t)) return;
    const Crossings crossings = CrossSingularTriangle(t);
    if (crossings.count >= 2 && !IsLongEnough(crossings)) return;
    if (crossings.count == 2) AddSegment(crossings.points[0], crossings.points[1], list);
    if (crossings.count == 3) {
      const std::array<VRKMathPoint, 3> p = m_Mesh.GetTrianglePositions(t);
      const VRKMathPoint barycentre = VRKFacetCentroid(p);
      for (const VRKMathPoint& crossing : crossings.points) AddSegment(barycentre, crossing, list);
    }
  }

  // Only sides shared with a regular triangle that has crossings count. A corner with the value 0 belongs to
  // the side that ends there.
  Crossings CrossSingularTriangle(int t) const {
    const std::array<int, 3> corners = m_Mesh.GetTriangle(t);
    const std::array<VRKMathPoint, 3> p = m_Mesh.GetTrianglePositions(t);
    Crossings crossings;
    for (int i = 0; i < 3; ++i) {
      const int j = (i + 1) % 3;
      const VRKTrianglesBeside across(m_Mesh, t, i);
      if (std::ranges::none_of(across, [&](int next) { return m_HasCrossing[next] != 0; })) continue;
      const double ep = Clean(m_Own.extremality[corners[i]]), eq = Clean(m_Own.extremality[corners[j]]);
      if (eq == 0)
        crossings.Add(p[j]);
      else if (ep != 0 && !HaveSameSign(ep, eq))
        crossings.Add(Zero(m_Mesh, corners[i], corners[j], ep, eq));
    }
    return crossings;
  }

  // Small values are rounding, and count as 0.
  double Clean(double extremality) const {
    return std::abs(extremality) < m_SmallestExtremality ? 0.0 : extremality;
  }

  bool IsLongEnough(const Crossings& crossings) const {
    return !m_Filter || crossings.points[0].DistanceTo(crossings.points[1]) > m_Filter->MinSegmentLength;
  }

  static void AddSegment(const VRKMathPoint& a, const VRKMathPoint& b, std::vector<VRKMathPoint>& list) {
    list.push_back(a);
    list.push_back(b);
  }

  const VRKIPolyMesh& m_Mesh;
  const FeatureLineFilter* m_Filter;
  Line m_Line;
  const CurvatureFamily &m_Own, &m_Other;
  // Extremality is a curvature over a length: the larger a shape, the smaller, with the square of its size.
  static constexpr double kSmallestExtremality = 1e-2;  // of a mesh whose box has a diagonal of 1
  double m_SmallestExtremality;
  std::vector<std::uint8_t> m_HasCrossing;  // by triangle, regular ones only
};

// How far corners may be off a flat face, also when a mesh was turned after it had been written with single
// precision.
double GetLargestRounding(const VRKIPolyMesh& mesh) {
  constexpr double kSinglePrecision = 1e-7;
  return std::max(3 * GetRoundingOfCorners(mesh), kSinglePrecision * GetBoxOfFacets(mesh).GetDiagonal());
}

double GetShortestSquaredSide(const VRKIPolyMesh& mesh, int vertex) {
  const VRKMathPoint position = mesh.GetVertexPosition(vertex);
  double shortest = VRKMathInfinite;
  for (const int triangle : mesh.GetFacetNeighborsOfVertex(vertex))
    for (const int corner : mesh.GetTriangle(triangle))
      if (corner != vertex)
        shortest = std::min(shortest, position.SquareDistanceTo(mesh.GetVertexPosition(corner)));
  return shortest;
}

}  // namespace

HRESULT VRKPolyFeatureLinesDetector::Run() {
  _CurvatureOpe =
      std::make_unique<VRKPolyVertexCurvatureAttributeOpe>(*_Mesh, VRKGetDefaultTolerance(), true);
  _CurvatureOpe->Run();

  const std::size_t size = static_cast<std::size_t>(_Mesh->GetNbVertices()) + 1;
  std::vector<double> kMax(size), kMin(size);
  std::vector<VRKMathVector> dMax(size), dMin(size), normals(size);
  const double rounding = GetLargestRounding(*_Mesh);
  VRKParallelFor(1, _Mesh->GetNbVertices() + 1, [&](int v) {
    const auto data = _CurvatureOpe->Get(v);
    kMax[v] = data.MaxCurvature;
    kMin[v] = data.MinCurvature;
    // Where both are the same, as on flat faces and at the corners of a box, any direction is a principal
    // one. None is taken then: those that rounding chooses would draw lines.
    if ((kMax[v] - kMin[v]) * GetShortestSquaredSide(*_Mesh, v) <= rounding) return;
    dMax[v] = data.MaxDirection;
    dMin[v] = data.MinDirection;
    normals[v] = Cross(data.MinDirection, data.MaxDirection);
  });
  const CurvatureFamily largest = MakeCurvatureFamily(*_Mesh, std::move(kMax), std::move(dMax), normals);
  const CurvatureFamily smallest = MakeCurvatureFamily(*_Mesh, std::move(kMin), std::move(dMin), normals);

  _Ridge = LineSearch(*_Mesh, _Filter, Line::Ridge, largest, smallest).Run();
  _Valley = LineSearch(*_Mesh, _Filter, Line::Valley, smallest, largest).Run();
  return S_OK;
}
