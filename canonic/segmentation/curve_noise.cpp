#include "segmentation/curve_noise.h"

#include <algorithm>
#include <cmath>
#include <span>
#include <vector>

#include "kernels/canonic_form.h"
#include "kernels/median.h"
#include "recognition/circle_chain.h"

namespace {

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

}  // namespace

// Rows within the rounds show far less: by chance alone hardly any curve has such ones, but small errors have
// them by symmetry where a plane cuts faces that bend both ways.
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

// In a section through a scan the vertices within one triangle err alike, so that neighbours stand about a
// side apart, and each step between them hides some of the noise.
double MeasureNoiseOfCurve(const VRKIPolyCurve& curve) {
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
