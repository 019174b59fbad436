#include "segmentation/curve_run.h"

#include "kernels/scale_limit.h"
#include "segmentation/arc_finder.h"
#include "segmentation/curve_corners.h"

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

// The last corner at or before each of the vertices; before the first corner that is the last one of all.
std::vector<char> FindStarts(const VRKIPolyCurveVertexIterator& vertices, const std::vector<int>& corners) {
  std::vector<char> isStart(corners.size());
  for (const int vertex : vertices) {
    const auto next = std::upper_bound(corners.begin(), corners.end(), vertex);
    isStart[(next == corners.begin() ? corners.end() : next) - corners.begin() - 1] = 1;
  }
  return isStart;
}

// Standard deviation of the vertices by noise, from their distances from the circles through their
// neighbours. At the ends of arcs these say nothing, and short arcs have hardly more: so the tenth that is
// nearest tells. 0 where there are few.
double MeasureNoise(const VRKIPolyCurve& curve) {
  constexpr std::size_t kFewest = 16;
  // A tenth of all normal errors lie within 0.126 deviations; those of three neighbours make them 1.5 times
  // as large.
  constexpr double kOfTenth = 0.19;
  const VRKPolyCanonicOperData data(&curve, false);
  std::vector<double> errors;
  for (const int vertex : curve.GetVertexIterator()) {
    const int before = curve.GetPreviousVertex(vertex), after = curve.GetNextVertex(vertex),
              last = curve.GetNextVertex(after);
    if (before == 0 || last == 0 || before == last) continue;
    VRKPolyCircleChain circle(&data);
    circle._Chain = {before, after, last};
    bool ok = false;
    circle.Fit({}, ok);
    if (circle._Fitted) errors.push_back(circle.DistanceToVertex(vertex));
  }
  if (errors.size() < kFewest) return 0;
  const auto tenth = errors.begin() + static_cast<std::ptrdiff_t>(errors.size() / 10);
  std::nth_element(errors.begin(), tenth, errors.end());
  return *tenth / kOfTenth;
}

// Small rounds of a long outline are as small as others: Exact does not grow with it, unless noise hides
// them.
VRKPolyCanonicTolerances GetTolerances(const SegmentationOptions& options, double size, double noise) {
  constexpr double kLargestError = 5;  // standard deviations
  const double unit = ScaleLimit(size, 1),
               ofNoise = kLargestError * noise / VRKPolyCanonicTolerances()._Exact;
  return options._Tolerances.GetIn(std::min(unit, std::max(1.0, ofNoise)), unit);
}

}  // namespace

// Where a plane cuts a mesh, vertices also lie on the chords of the arcs, and these would break them. So the
// corners alone are searched, and the others join the arc that goes round them.
void FindArcsOfCurve(const VRKIPolyCurve& curve, const SegmentationOptions& options,
                     const VRKIPolyCurveVertexIterator& vertices, VRKPolyIntegerSetCover& cover,
                     VRKPolySegmentLayer* layer) {
  constexpr double kStraight = 0.1;  // of Exact
  cover.Empty();
  const double size = curve.GetBoundingBox().GetDiagonal();
  const std::vector<int> corners =
      FindCornersOfCurve(curve, kStraight * GetTolerances(options, size, 0)._Exact);
  const VRKIPolyCurve outline = MakeCurveOf(curve, corners);
  const double noise = MeasureNoise(outline);
  ArcFinder finder(outline, GetTolerances(options, size, noise), options._UseUVInterpolation, noise);
  finder.Run(FindStarts(vertices, corners));

  std::vector<char> isFree(static_cast<std::size_t>(curve.GetNbVertices()) + 1, 1);
  for (const VRKPolyCircleChain& arc : finder.GetArcs()) {
    if (arc._Chain.Size() == 0) continue;
    const int id = cover.MakeSubSet(), first = corners[arc._Chain[1] - 1];
    const int last =
        finder.IsRing(arc) ? curve.GetPreviousVertex(first) : corners[arc._Chain[arc._Chain.Size()] - 1];
    for (int vertex = first;; vertex = curve.GetNextVertex(vertex)) {
      cover.AddElementToSubSet(vertex, id);
      isFree[vertex] = 0;
      if (vertex == last) break;
    }
    if (!layer) continue;
    VRKPolyGeometricForm form;
    form.SetCircle(arc._Centre, arc._Axis, arc._Radius);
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
