#include "segments/mesh_noise.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <optional>

#include "kernels/height_remainders.h"
#include "kernels/median.h"
#include "mesh/facet_geometry.h"
#include "part_surface/surroundings.h"
#include "system/parallel.h"

namespace {

// Cosines between the normals of triangles and their mean, below which they meet in an edge: of any surface,
// and of one in triangles so coarse that its edges are as blunt as others bend.
constexpr double kSharpEdge = 0.7, kBluntEdge = 0.97;

// None at an edge. Beyond the second degree it takes two rings of vertices.
HeightRemainders GetRemainders(const VRKIPolySurface& mesh, int vertex, int degree, double edge) {
  const Surroundings around(mesh, vertex, degree > 2 ? 2 : 1);
  return around.smallestCosine >= edge ? GetHeightRemainders(around.points, around.normal, degree)
                                       : HeightRemainders();
}

// Of the values that noise alone has made, which are spread normally round 0. Creases and curvature add
// larger ones, often more than half of all: only those within one and a half deviations count, which is asked
// again and again with the deviation that they have themselves.
double GetDeviation(std::vector<double>& sizes) {
  constexpr double kWithin = 1.5, kTheirShare = 0.7426;  // of the deviation, what the values within it have
  constexpr int kMostTurns = 100;
  double deviation = GetQuantile(sizes, 0.125) / 0.1573;
  for (int turn = 0; turn < kMostTurns; ++turn) {
    double squares = 0, count = 0;
    for (const double size : sizes)
      if (size < kWithin * deviation) squares += size * size, ++count;
    const double next = count > 0 ? std::sqrt(squares / count) / kTheirShare : 0;
    if (next >= deviation) break;
    deviation = next;
  }
  return deviation;
}

struct Estimate {
  double deviation = 0;
  double bend = 0;           // in the flattest tenth of the places; about the deviation on planes
  double shareOfPlaces = 0;  // smooth ones, of the vertices
};

Estimate EstimateNoise(const VRKIPolySurface& mesh, int degree, double edge = kSharpEdge) {
  constexpr int kMostVertices = 10'000;
  constexpr std::size_t kFewestValues = 90;
  const int nbVertices = mesh.GetMaxVertexIndex(), step = 1 + nbVertices / kMostVertices;
  std::vector<HeightRemainders> found(static_cast<std::size_t>(nbVertices / step));
  VRKParallelFor(0, static_cast<int>(found.size()),
                 [&](int i) { found[i] = GetRemainders(mesh, 1 + i * step, degree, edge); });
  std::vector<double> bends, values;
  for (const HeightRemainders& remainders : found) {
    if (remainders.values.empty()) continue;
    bends.push_back(remainders.bend);
    values.insert(values.end(), remainders.values.begin(), remainders.values.end());
  }
  const double share = static_cast<double>(bends.size()) / static_cast<double>(found.size());
  if (values.size() < kFewestValues) return {0, 0, share};
  return {GetDeviation(values), GetQuantile(bends, 0.1) / 0.7644, share};
}

// Noise as large as the triangles turns many of them over, which edges of a part do not.
bool AreTurnedOver(const VRKIPolySurface& mesh, int step) {
  constexpr double kTurned = -0.3, kMany = 0.1;  // cosine, of the folds
  int nbFolds = 0, nbTurned = 0;
  for (int facet = 1; facet <= mesh.GetMaxTriangleIndex(); facet += step) {
    const VRKMathVector area = VRKFacetDoubledArea(mesh.GetTrianglePositions(facet));
    for (const int neighbour : mesh.GetTriangleNeighbors(facet)) {
      const VRKMathVector other = VRKFacetDoubledArea(mesh.GetTrianglePositions(neighbour));
      ++nbFolds;
      nbTurned += Dot(area, other) < kTurned * area.Norm() * other.Norm();
    }
  }
  return nbTurned > kMany * nbFolds;
}

// Of the surface round a triangle, as wide as its corners' surroundings: what noise does to single triangles
// cancels out.
VRKMathVector GetWideNormal(const VRKIPolySurface& mesh, int facet) {
  VRKMathVector sum;
  for (const int corner : mesh.GetTriangle(facet))
    for (const int around : mesh.GetFacetNeighborsOfVertex(corner))
      sum += VRKFacetDoubledArea(mesh.GetTrianglePositions(around));
  return sum.Normalized();
}

// How far the four corners of two triangles with a common side are from one plane, as one value with the
// noise's deviation: their heights, weighted by the triangles that the other three form, add up to it.
// Positive at a ridge. The triangles count as seen from above, or as they are without such a direction.
double GetFold(const VRKIPolySurface& mesh, const VRKMathVector& up, int facet, int neighbour) {
  const std::array<int, 3> corners = mesh.GetTriangle(facet), others = mesh.GetTriangle(neighbour);
  const auto opposite = std::find_if(others.begin(), others.end(), [&](int corner) {
    return std::find(corners.begin(), corners.end(), corner) == corners.end();
  });
  if (opposite == others.end()) return 0;
  const std::array<VRKMathPoint, 3> p = mesh.GetTrianglePositions(facet);
  const VRKMathPoint q = mesh.GetVertexPosition(*opposite);
  const auto square = [&](const VRKMathVector& area) {
    return up == VRKMathVector{} ? area.SquareNorm() : std::pow(Dot(area, up), 2);
  };
  double squares = square(VRKFacetDoubledArea(p));
  for (int k = 0; k < 3; ++k) squares += square(VRKFacetDoubledArea({p[k], p[(k + 1) % 3], q}));
  return squares > 0 ? Dot(p[0] - q, VRKFacetDoubledArea(p)) / std::sqrt(squares) : 0;
}

// Between all neighbouring triangles, or many of them.
std::vector<double> GetFolds(const VRKIPolySurface& mesh) {
  constexpr int kMostFacets = 30'000;
  std::vector<double> folds;
  const int step = 1 + mesh.GetMaxTriangleIndex() / kMostFacets;
  // At the edges of a part the surroundings of a triangle are other faces.
  const bool areTurnedOver = AreTurnedOver(mesh, step);
  for (int facet = 1; facet <= mesh.GetMaxTriangleIndex(); facet += step) {
    const VRKMathVector up = areTurnedOver ? GetWideNormal(mesh, facet) : VRKMathVector();
    for (const int neighbour : mesh.GetTriangleNeighbors(facet))
      if (neighbour > facet) folds.push_back(GetFold(mesh, up, facet, neighbour));
  }
  return folds;
}

struct FoldEstimate {
  double deviation = 0;
  double edges = 0;  // the same measure of the larger folds

  // Than the noise folds flat faces, a chamfer folds its sides, and a curve the sides of its facets.
  bool HasEdges() const {
    constexpr double kMuchSharper = 5;
    return edges > kMuchSharper * deviation;
  }
};

// For meshes without smooth places: those with vertices on the edges of the part alone, and those whose noise
// is as large as their triangles. Clean parts have flat faces of several triangles; what bends everywhere
// bends mostly one way, and tells none.
std::optional<FoldEstimate> EstimateNoiseFromFolds(const std::vector<double>& folds) {
  constexpr std::size_t kFewestFolds = 40;  // tell it within a fifth
  constexpr double kBothWays = 1.0 / 3;     // of the small folds
  std::vector<double> sizes;
  if (folds.size() < kFewestFolds) return std::nullopt;
  for (const double fold : folds) sizes.push_back(std::abs(fold));
  const double small = GetQuantile(sizes, 0.25);
  const auto count = [&](auto&& holds) {
    return static_cast<double>(std::count_if(folds.begin(), folds.end(), holds));
  };
  const double nbRidges = count([&](double fold) { return fold > 0 && fold <= small; }),
               nbValleys = count([&](double fold) { return fold < 0 && fold >= -small; });
  if (std::min(nbRidges, nbValleys) < kBothWays * (nbRidges + nbValleys)) return std::nullopt;
  return FoldEstimate{GetDeviation(sizes), GetQuantile(sizes, 0.75)};
}

VRKRawCollint GetRing(const VRKIPolySurface& mesh, int vertex) {
  VRKRawCollint ring;
  mesh.GetVertexNeighborsOfVertex(vertex, ring);
  return ring;
}

// How far vertices stand out, kept: the surroundings of neighbours overlap.
class Bumps {
 public:
  explicit Bumps(const VRKIPolySurface& mesh)
      : m_Mesh(mesh),
        m_Heights(static_cast<std::size_t>(mesh.GetMaxVertexIndex()) + 1, kUnknown),
        m_Excesses(m_Heights) {}

  // How much more a vertex stands out than its neighbours: 0 on a round surface.
  double GetExcess(int vertex) {
    double& excess = m_Excesses[vertex];
    if (!std::isnan(excess)) return excess;
    const VRKRawCollint ring = GetRing(m_Mesh, vertex);
    double sum = 0;
    for (const int next : ring) sum += GetHeight(next);
    return excess = ring.Size() > 0 ? GetHeight(vertex) - sum / ring.Size() : 0;
  }

 private:
  static constexpr double kUnknown = std::numeric_limits<double>::quiet_NaN();

  // Above the middle of the neighbours.
  double GetHeight(int vertex) {
    double& height = m_Heights[vertex];
    if (!std::isnan(height)) return height;
    VRKMathVector up, offset;
    for (const int facet : m_Mesh.GetFacetNeighborsOfVertex(vertex))
      up += VRKFacetDoubledArea(m_Mesh.GetTrianglePositions(facet));
    const VRKRawCollint ring = GetRing(m_Mesh, vertex);
    const VRKMathPoint p = m_Mesh.GetVertexPosition(vertex);
    for (const int next : ring) offset += p - m_Mesh.GetVertexPosition(next);
    return height = ring.Size() > 0 ? Dot(offset, up.Normalized()) / ring.Size() : 0;
  }

  const VRKIPolySurface& m_Mesh;
  std::vector<double> m_Heights, m_Excesses;  // by vertex
};

// Noise moves neighbours to different sides rather than to the same one. Where triangles are too coarse for a
// surface, they leave it to the same side over several of them.
// Gives the share of neighbours on the same side: 0.4 with noise alone, 0.6 and more on smooth surfaces.
double GetShareOfAlikeNeighbours(const VRKIPolySurface& mesh) {
  constexpr int kMostVertices = 2000;
  Bumps bumps(mesh);
  int nbPairs = 0, nbAlike = 0;
  for (int vertex = 1, step = 1 + mesh.GetMaxVertexIndex() / kMostVertices;
       vertex <= mesh.GetMaxVertexIndex(); vertex += step) {
    const double excess = bumps.GetExcess(vertex);
    for (const int next : GetRing(mesh, vertex)) {
      const double product = excess * bumps.GetExcess(next);
      nbPairs += product != 0;
      nbAlike += product > 0;
    }
  }
  return nbPairs > 0 ? static_cast<double>(nbAlike) / nbPairs : 1;
}

// Noise leaves hardly any two triangles in one plane.
bool HasFlatFaces(const std::vector<double>& folds, double deviation) {
  constexpr double kFlat = 0.01, kMany = 0.05;  // of the deviation, of the folds
  const auto nbFlat =
      std::ranges::count_if(folds, [&](double fold) { return std::abs(fold) < kFlat * deviation; });
  return static_cast<double>(nbFlat) > kMany * static_cast<double>(folds.size());
}

// On a refined mesh the flat facets of a curve show the noise, though the curve hides it from the higher
// degrees: vertices and folds then tell the same.
bool IsOfFlatFacets(const Estimate& second, const std::optional<FoldEstimate>& ofFolds) {
  constexpr double kSame = 0.2;
  return ofFolds && ofFolds->HasEdges() &&
         std::abs(second.deviation - ofFolds->deviation) < kSame * ofFolds->deviation;
}

// Of a curved surface the next degree leaves much less, of noise nearly as much. The third says little: many
// surfaces bend alike to both sides. Only of triangles too coarse for their rounds, between exact flat faces,
// it leaves much more.
double GetDeviationBesideCurvature(const VRKIPolySurface& mesh, const Estimate& second,
                                   const std::vector<double>& folds) {
  constexpr double kMuchLess = 1.0 / 3, kMuchMore = 2;
  if (second.deviation == 0 || second.deviation > second.bend / 2) return second.deviation;
  const double third = EstimateNoise(mesh, 3).deviation;
  if (third > kMuchMore * second.deviation && HasFlatFaces(folds, second.deviation)) return 0;
  const double fourth = EstimateNoise(mesh, 4).deviation;
  return fourth > kMuchLess * third ? std::min({second.deviation, third, fourth}) : 0;
}

}  // namespace

double MeasureVertexNoise(const VRKIPolySurface& mesh) {
  constexpr double kFewPlaces = 0.4;  // of the vertices
  // Noise correlates neighbours by -0.3, a shape by nearly 1, and both by the mean where they do as much. So
  // many of them are alike then (Sheppard 1899): with more, the triangles are too coarse for the shape.
  const double kOnCurves = 0.5 + std::asin((1 - 0.3) / 2) / VRKPI;
  const Estimate estimate = EstimateNoise(mesh, 2);
  const std::vector<double> folds = GetFolds(mesh);
  const std::optional<FoldEstimate> ofFolds = EstimateNoiseFromFolds(folds);
  if (estimate.shareOfPlaces < kFewPlaces) return ofFolds ? ofFolds->deviation : 0;
  // The higher degrees take longest: clean parts can do without them.
  if (estimate.deviation > 0 && GetShareOfAlikeNeighbours(mesh) <= kOnCurves) {
    const double deviation = IsOfFlatFacets(estimate, ofFolds)
                                 ? estimate.deviation
                                 : GetDeviationBesideCurvature(mesh, estimate, folds);
    if (deviation > 0)  // shape only adds to what either finds
      return ofFolds ? std::min(deviation, ofFolds->deviation) : deviation;
  }
  // What looked like curvature may have been chamfers.
  if (!ofFolds || !ofFolds->HasEdges()) return 0;
  return EstimateNoise(mesh, 2, kBluntEdge).shareOfPlaces < kFewPlaces ? ofFolds->deviation : 0;
}
