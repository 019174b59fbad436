#include "segmentation/curve_run.h"

#include <memory>
#include <optional>
#include <span>

#include "kernels/canonic_form.h"
#include "kernels/median.h"
#include "kernels/scale_limit.h"
#include "recognition/curve_corners.h"
#include "recognition/even_circle.h"
#include "segmentation/arc_finder.h"

namespace {

// A curve of these vertices alone.
VRKIPolyCurve MakeCurveOf(const VRKIPolyCurve& curve, const std::vector<int>& vertices) {
  VRKIPolyCurve part;
  part.SetClosed(curve.IsClosed());
  for (const int vertex : vertices) {
    const int own = part.AppendVertex(curve.GetVertexPosition(vertex));
    if (curve.HasTangents()) part.SetTangent(own, curve.GetTangent(vertex));
  }
  return part;
}

// As if the curve had no vertices with a coordinate that is infinite or not a number.
std::vector<int> FindCorners(const VRKIPolyCurve& curve, double tolerance) {
  std::vector<int> known;
  known.reserve(static_cast<std::size_t>(curve.GetNbVertices()));
  for (const int vertex : curve.GetVertexIterator())
    if (curve.GetVertexPosition(vertex).IsFinite()) known.push_back(vertex);
  if (std::ssize(known) == curve.GetNbVertices()) return FindCornersOfCurve(curve, tolerance);
  std::vector<int> corners = FindCornersOfCurve(MakeCurveOf(curve, known), tolerance);
  for (int& corner : corners) corner = known[corner - 1];
  return corners;
}

// The last corner at or before each of the vertices; before the first corner that is the last one of all.
std::vector<char> FindStarts(const VRKIPolyCurveVertexIterator& vertices, const std::vector<int>& corners) {
  std::vector<char> isStart(corners.size());
  for (const int vertex : vertices) {
    const auto next = std::upper_bound(corners.begin(), corners.end(), vertex);
    isStart[(next == corners.begin() ? corners.end() : next) - corners.begin() - 1] = 1;
  }
  return isStart;
}

struct Neighbor {
  int vertex = 0;  // 0 = none
  int nbSteps = 0;
};

// The nearest vertex ahead that stands so far off along the curve.
Neighbor FindNeighbor(const VRKIPolyCurve& curve, int vertex, double distance) {
  constexpr int kMostSteps = 20;  // through a crowd
  Neighbor found{vertex, 0};
  for (double length = 0; found.vertex != 0 && length < distance && found.nbSteps < kMostSteps;
       ++found.nbSteps) {
    const VRKMathPoint from = curve.GetVertexPosition(found.vertex);
    found.vertex = curve.GetNextVertex(found.vertex);
    length += from.DistanceTo(curve.GetVertexPosition(found.vertex));
  }
  return found;
}

double GetMedianSide(const VRKIPolyCurve& curve) {
  std::vector<double> sides;
  for (const int vertex : curve.GetVertexIterator())
    if (const int next = curve.GetNextVertex(vertex); next != 0)
      sides.push_back(curve.GetVertexPosition(vertex).DistanceTo(curve.GetVertexPosition(next)));
  return GetMedian(std::move(sides));
}

// Whether vertices lie by errors at these signed distances from the circles or planes of their neighbours,
// which stood so many places off. Where a smooth curve winds or bends more and more, the mean of the two
// beside it tells the distance of nearly each vertex better than none would.
bool AreErrors(std::span<const double> distances, std::size_t apart) {
  constexpr double kFewest = 1 / 3.0;  // of the vertices
  int nbErrors = 0;
  for (std::size_t i = 0; i < distances.size(); ++i) {
    const double before = i >= apart ? distances[i - apart] : 0,
                 after = i + apart < distances.size() ? distances[i + apart] : 0;
    // Both are 0 across a plane curve.
    nbErrors += std::abs(distances[i] - (before + after) / 2) >= std::abs(distances[i]);
  }
  return nbErrors >= kFewest * static_cast<double>(distances.size());
}

// Standard deviation of vertices by these signed distances from the circles through their neighbours, in the
// planes of the circles and across them. They err independently in both: hardly any has both errors small. At
// the ends of arcs the first ones say nothing, and short arcs have hardly more: so the tenth that is nearest
// tells. Of few vertices that may be none, and of others the first ones may tell how the curve bends: the
// second ones still tell the noise, as bends lie in one plane with the straights beside them.
double GetDeviation(std::vector<double>& inPlane, std::vector<double>& across, std::size_t apart) {
  constexpr std::size_t kFew = 16;
  // A tenth of all normal errors lie within 0.126 deviations, a quarter within 0.319; those of three
  // neighbours make them 1.5 times as large.
  constexpr double kOfTenth = 0.19, kOfQuarter = 0.48;
  if (!AreErrors(across, apart)) return 0;
  const bool doBothTell = inPlane.size() >= kFew && AreErrors(inPlane, apart);
  for (std::vector<double>* distances : {&inPlane, &across})
    for (double& distance : *distances) distance = std::abs(distance);
  return doBothTell ? std::hypot(GetQuantile(inPlane, 0.1), GetQuantile(across, 0.1)) / kOfTenth
                    : std::sqrt(2) * GetQuantile(across, 0.25) / kOfQuarter;
}

// Of all rows of so many neighbouring vertices, a fiftieth is no farther off one circle than this.
double GetDistanceOfNearestRows(const VRKIPolyCurve& curve, int size) {
  constexpr double kShare = 0.02;
  const VRKPolyCanonicOperData data(&curve, false);
  std::vector<double> distances;
  for (const int first : curve.GetVertexIterator()) {
    VRKPolyCircleChain row(&data);
    for (int v = first; v != 0 && row._Chain.Size() < size; v = curve.GetNextVertex(v)) row._Chain.Append(v);
    bool ok = false;
    if (row._Chain.Size() < size || row.Fit({}, ok) < 0 || !row._Fitted) continue;
    double square = 0;
    for (const int v : row._Chain) square += std::pow(row.DistanceToVertex(v), 2);
    distances.push_back(std::sqrt(square));
  }
  return distances.empty() ? VRKMathInfinite : GetQuantile(distances, kShare);
}

// Where many vertices of an outline are sharp corners, these pass for noise, and it hides the rounds between
// them. Rows within the rounds then show far less: by chance alone hardly any curve has such ones, but small
// errors have them by symmetry where a plane cuts faces that bend both ways. Nothing where none are found.
std::optional<double> FindNoiseOfRounds(const VRKIPolyCurve& curve, double noise) {
  constexpr struct {
    int size;
    double ofNearest;  // distance of the nearest rows, in deviations of the noise in a plane
    double least;      // noise in median sides
    double farLess;    // than the noise; four vertices lie on a circle more easily than five
  } kRows[]{{4, 0.037, 0.1, 0.001}, {5, 0.257, 0.03, 0.02}};
  const double medianSide = GetMedianSide(curve);
  for (const auto& [size, ofNearest, least, farLess] : kRows) {
    if (noise < least * medianSide) continue;
    const double ofRounds = GetDistanceOfNearestRows(curve, size) / ofNearest;
    if (ofRounds < farLess * noise) return ofRounds;
  }
  return std::nullopt;
}

// Standard deviation of the vertices by noise; hardly any for smooth curves, and for a few vertices that all
// lie in one plane. In a section through a scan those within one triangle err alike, so that neighbours stand
// about a side apart, and each step between them hides some of the noise.
double MeasureNoise(const VRKIPolyCurve& curve) {
  constexpr double kApart = 0.7;  // median sides
  const double apart = kApart * GetMedianSide(curve);
  const VRKPolyCanonicOperData data(&curve, false);
  std::vector<double> inPlane, across;
  VRKMathVector up;  // signs stay the same along the curve, also where it begins to bend the other way
  int nbSteps = 0;
  for (const int before : curve.GetVertexIterator()) {
    const Neighbor middle = FindNeighbor(curve, before, apart),
                   after = FindNeighbor(curve, middle.vertex, apart),
                   last = FindNeighbor(curve, after.vertex, apart);
    if (last.vertex == 0 || before == last.vertex) continue;
    VRKPolyCircleChain circle(&data);
    circle._Chain = {before, after.vertex, last.vertex};
    bool ok = false;
    circle.Fit({}, ok);
    if (!circle._Fitted) continue;
    const VRKMathPoint p = curve.GetVertexPosition(middle.vertex);
    const double sense = Dot(circle._Axis, up) < 0 ? -1 : 1;
    up = sense * circle._Axis;
    inPlane.push_back(sense * GetHeight(CylinderValues{circle._Centre, up, circle._Radius}, p));
    across.push_back(GetHeight(PlaneValues{circle._Centre, up}, p));
    nbSteps += middle.nbSteps + after.nbSteps + last.nbSteps;
  }
  if (inPlane.empty()) return 0;
  const double meanSteps = nbSteps / (3.0 * static_cast<double>(inPlane.size()));
  return std::sqrt(meanSteps) *
         GetDeviation(inPlane, across, static_cast<std::size_t>(std::lround(meanSteps)));
}

constexpr double kLargestError = 5;  // of a vertex, in standard deviations

// Noise puts edges deeper than the chord height that a caller gives as Sag. Where it is large beside that, it
// is sharp corners that pass for noise.
double AddNoiseToSag(double sag, double noise) {
  constexpr double kMostNoise = 0.15, kMostAdded = 0.5;  // of the Sag
  return noise <= kMostNoise * sag ? sag + std::min(kLargestError * noise, kMostAdded * sag) : sag;
}

// Small rounds of a long outline are as small as others: Exact does not grow with it, unless noise hides
// them. It is never so small that noise alone breaks arcs.
VRKPolyCanonicTolerances GetTolerances(const SegmentationOptions& options, double size, double noise) {
  constexpr double kLeastError = 2.5;  // standard deviations
  const double unit = ScaleLimit(size, 1), deviation = noise / VRKPolyCanonicTolerances()._Exact;
  const double exact = std::min(unit, std::max(1.0, kLargestError * deviation));
  VRKPolyCanonicTolerances tolerances =
      options._Tolerances.GetIn(std::max(exact, kLeastError * deviation), unit);
  if (options._Tolerances.IsSagSet()) tolerances._Sag = AddNoiseToSag(tolerances._Sag, noise);
  return tolerances;
}

// A Sag that is set bounds how deep edges lie inside their circle, and so do tangents that bend them. An
// Exact that is not set is no bound here.
std::optional<CylinderValues> FindCircleOfDeepEdges(const VRKIPolyCurve& curve,
                                                    const SegmentationOptions& options) {
  if (options._Tolerances.IsSagSet() || (options._UseUVInterpolation && curve.HasTangents()))
    return std::nullopt;
  return FindEvenCircle(curve, options._Tolerances.GetIn(VRKMathInfinite, 1)._Exact);
}

// Runs the search on a curve whose vertices are all corners, which must outlive it. Where its rounds show
// less noise than all vertices do, it runs with both, and that with more vertices on arcs is right.
std::unique_ptr<ArcFinder> RunArcFinder(const VRKIPolyCurve& outline, const SegmentationOptions& options,
                                        double size, const std::vector<char>& isStart) {
  const auto run = [&](double noise) {
    auto finder = std::make_unique<ArcFinder>(outline, GetTolerances(options, size, noise),
                                              options._UseUVInterpolation, noise);
    finder->Run(isStart);
    return finder;
  };
  const double noise = MeasureNoise(outline);
  std::unique_ptr<ArcFinder> finder = run(noise);
  if (const auto ofRounds = FindNoiseOfRounds(outline, noise))
    if (auto other = run(*ofRounds); other->CountVerticesOnArcs() > finder->CountVerticesOnArcs())
      return other;
  return finder;
}

struct Arc {
  int first, last;  // vertices
  CylinderValues circle;
};

// Where a plane cuts a mesh, vertices also lie on the chords of the arcs, and these would break them. So the
// corners alone are searched, and the others join the arc that goes round them.
std::vector<Arc> FindArcs(const VRKIPolyCurve& curve, const SegmentationOptions& options,
                          const VRKIPolyCurveVertexIterator& starts) {
  constexpr double kStraight = 0.1;  // of Exact
  if (starts.IsEnd()) return {};
  if (const auto circle = FindCircleOfDeepEdges(curve, options))
    return {{curve.GetFirstVertex(), curve.GetLastVertex(), *circle}};
  const double size = curve.GetBoundingBox().GetDiagonal();
  const std::vector<int> corners = FindCorners(curve, kStraight * GetTolerances(options, size, 0)._Exact);
  if (corners.empty()) return {};
  const VRKIPolyCurve outline = MakeCurveOf(curve, corners);
  const std::unique_ptr<ArcFinder> finder = RunArcFinder(outline, options, size, FindStarts(starts, corners));

  std::vector<Arc> arcs;
  for (const VRKPolyCircleChain& arc : finder->GetArcs()) {
    if (arc._Chain.Size() == 0) continue;
    const int first = corners[arc._Chain[1] - 1];
    const int last =
        finder->IsRing(arc) ? curve.GetPreviousVertex(first) : corners[arc._Chain[arc._Chain.Size()] - 1];
    arcs.push_back({first, last, {arc._Centre, arc._Axis, arc._Radius}});
  }
  return arcs;
}

}  // namespace

void FindArcsOfCurve(const VRKIPolyCurve& curve, const SegmentationOptions& options,
                     const VRKIPolyCurveVertexIterator& vertices, VRKPolyIntegerSetCover& cover,
                     VRKPolySegmentLayer* layer) {
  cover.Empty();
  std::vector<char> isFree(static_cast<std::size_t>(curve.GetNbVertices()) + 1, 1);
  for (const auto& [first, last, circle] : FindArcs(curve, options, vertices)) {
    const int id = cover.MakeSubSet();
    for (int vertex = first;; vertex = curve.GetNextVertex(vertex)) {
      if (curve.GetVertexPosition(vertex).IsFinite()) {
        cover.AddElementToSubSet(vertex, id);
        isFree[vertex] = 0;
      }
      if (vertex == last) break;
    }
    if (!layer) continue;
    VRKPolyGeometricForm form;
    form.SetCircle(circle.point, circle.axis, circle.radius);
    layer->SetGeometricForm(id, form);
  }
  int remainder = 0;
  for (const int vertex : vertices) {
    if (!isFree[vertex]) continue;
    if (remainder == 0) remainder = cover.MakeSubSet();
    cover.AddElementToSubSet(vertex, remainder);
  }
  if (remainder != 0 && layer) layer->SetGeometricForm(remainder, {});
}
