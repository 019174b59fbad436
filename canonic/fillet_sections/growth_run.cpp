#include "fillet_sections/growth_run.h"

#include <algorithm>
#include <cmath>

#include "kernels/canonic_form.h"
#include "mesh_tools/geo_util.h"

double GetLineAngle(const VRKMathVector& a, const VRKMathVector& b) {
  const double angle = a.GetAngleTo(b);
  return std::min(angle, VRKPI - angle);
}

double GetDistanceFromCircle(const SectionOnVertex& section, const VRKMathPoint& p) {
  return GetDistance(CylinderValues{section._Center, section._Axis, section._Radius}, p);
}

GrowthRun::GrowthRun(const VRKIPolyMesh& givenMesh, bool keepsAllPoints, double largestError)
    : mesh(givenMesh),
      keepsPoints(keepsAllPoints),
      errorOfSections(largestError),
      cutter(mesh, SectionMarch::Normals::OfSmoothTriangles),
      isCrossed(static_cast<std::size_t>(mesh.GetMaxTriangleIndex()) + 1),
      normals(isCrossed.size()),
      triangles(isCrossed.size()),
      vertices(static_cast<std::size_t>(mesh.GetMaxVertexIndex()) + 1),
      sectionOfVertex(vertices.size()) {
  cutter.march.SetRegion(&isCrossed);
  cutter.fewestPoints = 3;  // a ring of triangles gives no more
  // Vertices stand a little off their row where coordinates are rounded. The plane is bent to them: sections
  // through vertices tell the radius best, and on the last row of the region there are no others.
  cutter.march.SetSnapping(0.03);
  // Reached on very fine bands only, where the sections grow longer with the number of triangles.
  cutter.march.SetWorkLimit(50000000 + std::int64_t{1200} * mesh.GetNbTriangles());
  const VRKPolyGeoUtil geometry(mesh);
  for (const int t : mesh.GetTriangleIterator()) normals[t] = geometry.GetTriangleNormal(t);
}

namespace {

// Any three points lie on a circle, also one of a face and two of the strip beside it.
bool ShowsCircle(const std::vector<VRKMathPoint>& points) {
  constexpr double kMostUneven = 3;  // longest step by the shortest
  if (points.size() != 3) return points.size() > 3;
  const auto [shorter, longer] =
      std::minmax({points[0].DistanceTo(points[1]), points[1].DistanceTo(points[2])});
  return longer <= kMostUneven * shorter;
}

}  // namespace

void GrowthRun::Record(SectionOnVertex section, int vertexOfCut) {
  turn = std::max(turn, ShowsCircle(section._Points) ? section._Angle : 0);
  if (!keepsPoints) section._Points = {};
  meanFitError = (meanFitError + section._FitError) / 2;
  sectionOfVertex[section._Vertex] = static_cast<int>(sections.size()) + 1;
  vertices[section._Vertex] = VertexState::HasSection;
  sections.push_back(std::move(section));
  cutAt.push_back(vertexOfCut);
}

SectionOnVertex GrowthRun::MoveAlong(SectionOnVertex section, int vertex) const {
  const VRKMathVector way = mesh.GetVertexPosition(vertex) - mesh.GetVertexPosition(section._Vertex);
  const VRKMathVector along = Dot(way, section._Axis) * section._Axis;
  section._Vertex = vertex;
  section._Center += along;
  for (VRKMathPoint& q : section._Points) q += along;
  return section;
}

bool GrowthRun::IsSmooth(int triangle, int neighbour) const {
  return normals[triangle].GetAngleTo(normals[neighbour]) < kSmoothAngle;
}

bool GrowthRun::IsNear(const SectionOnVertex& section, double share) const {
  return std::abs(section._Radius - radii.mean) <= share * radii.mean;
}

// Sections of another radius lean, and the fillet soon leaves their circles.
bool GrowthRun::IsRight(const SectionOnVertex* section) const {
  return section && IsNear(*section, kRightRadius);
}
