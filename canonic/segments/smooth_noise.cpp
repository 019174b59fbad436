#include "segments/smooth_noise.h"

#include <algorithm>
#include <cmath>

#include "kernels/height_remainders.h"
#include "kernels/median.h"
#include "mesh/facet_geometry.h"
#include "part_surface/ordered_numbers.h"
#include "part_surface/plain_mesh.h"
#include "segments/surface_exactness.h"
#include "segments/typical_edge.h"
#include "system/parallel.h"

namespace {

// Corners of triangles, spread evenly over the surface: a modeller puts most of them on small rounds.
std::vector<int> GetMiddles(const VRKIPolySurface& mesh) {
  constexpr double kEnough = 600;
  double whole = 0, passed = 0;
  for (const int t : mesh.GetTriangleIterator())
    whole += VRKFacetDoubledArea(mesh.GetTrianglePositions(t)).Norm();
  std::vector<int> middles;
  for (const int t : mesh.GetTriangleIterator()) {
    passed += VRKFacetDoubledArea(mesh.GetTrianglePositions(t)).Norm();
    while (passed * kEnough > whole * (static_cast<double>(middles.size()) + 0.5))
      middles.push_back(mesh.GetTriangle(t)[0]);
  }
  return middles;
}

// Of the vertices within so many typical edges from one of them; 0 where the surface bends as over an edge of
// the part, and where triangles are larger, or so much smaller or narrower than others as on no scan: there a
// disc might hold most of a fine part.
double GetRoughnessRound(const VRKIPolySurface& mesh, int middle, double nbEdges, double edge) {
  constexpr double kSmooth = 0.95;  // the mean of the normals
  constexpr double kCrowded = 4;    // vertices, of as many as there are in even triangles
  const double radius = nbEdges * edge,
               mostVertices = kCrowded * 2 / std::sqrt(3) * VRKPI * nbEdges * nbEdges;
  const VRKMathPoint origin = mesh.GetVertexPosition(middle);
  OrderedNumbers vertices(VRKRawCollint{middle});
  std::vector<VRKMathPoint> points;
  VRKMathVector sum;
  double area = 0;
  for (int i = 1; i <= vertices.GetSize(); ++i) {
    if (vertices.GetSize() > mostVertices) return 0;
    const int from = vertices.GetNumbers()[i];
    points.push_back(mesh.GetVertexPosition(from));
    for (const int t : mesh.GetFacetNeighborsOfVertex(from)) {
      const VRKMathVector own = VRKFacetDoubledArea(mesh.GetTrianglePositions(t));
      sum += own;
      area += own.Norm();
      for (const int v : mesh.GetTriangle(t)) {
        const VRKMathPoint p = mesh.GetVertexPosition(v);
        if (p.DistanceTo(points.back()) > radius) return 0;
        if (p.DistanceTo(origin) <= radius) vertices.Add(v);
      }
    }
  }
  return sum.Norm() >= kSmooth * area ? GetRoughness(points, sum.Normalized()) : 0;
}

// In the smoother quarter of the discs, which lie inside a face; 0 with too few of them.
double GetRoughnessOfDiscs(const VRKIPolySurface& mesh, const std::vector<int>& middles, double nbEdges,
                           double edge) {
  std::vector<double> found(middles.size());
  VRKParallelFor(0, static_cast<int>(found.size()),
                 [&](int i) { found[i] = GetRoughnessRound(mesh, middles[i], nbEdges, edge); });
  std::erase(found, 0);
  if (found.empty() || 12 * found.size() < middles.size()) return 0;
  return GetQuantile(found, 0.25);
}

// The flat facets of a curve in much finer triangles look like waves, too.
bool IsRefined(const VRKIPolySurface& mesh, double deviation) {
  const PlainMesh plain(mesh, deviation);
  return plain.GetMesh() && 2 * plain.GetMesh()->GetNbTriangles() < mesh.GetNbTriangles();
}

}  // namespace

double MeasureSmoothNoise(const VRKIPolySurface& mesh, double deviation, double areaOfBody) {
  constexpr double kNarrowest = 4, kWidest = 16, kWider = 1.2;  // radii, in edges, and their steps
  constexpr double kLevel = 0.25, kOfShape = 3;  // powers of the radius; the fifth tells shape alone
  constexpr double kMuchMore = 1.5;
  // Where flat faces turn into rounds, discs reach over both, which looks like waves.
  if (IsSurfaceExact(mesh, deviation)) return 0;
  const double edge = GetTypicalEdge(mesh);
  const double wholeBody = std::sqrt(areaOfBody / VRKPI) / edge;  // the radius of a disc as large
  const std::vector<int> middles = GetMiddles(mesh);
  double found = GetRoughnessOfDiscs(mesh, middles, kNarrowest, edge), power = 0, widest = kNarrowest;
  for (double radius = kNarrowest * kWider; found > 0 && radius < std::min(kWidest, wholeBody);
       radius *= kWider) {
    const double wider = GetRoughnessOfDiscs(mesh, middles, radius, edge);
    if (wider == 0) break;
    widest = radius;
    power = std::max(std::log(wider / found) / std::log(kWider), 0.0);
    found = std::max(found, wider);
    if (power < kLevel) break;
  }
  // Of errors that are smooth over a length a, discs of a radius r show about exp(-(a / r)²), which grows
  // with the power 2 (a / r)². So it tells what is missing where no wider disc fits into the faces. What is
  // smooth over a length as large as the body is its shape.
  if (power > kOfShape || widest * std::sqrt(power / 2) > wholeBody) return 0;
  found *= std::exp(power / 2);
  return found > kMuchMore * deviation && !IsRefined(mesh, deviation) ? found : 0;
}
