#include "segmentation/curve_run.h"

#include <algorithm>
#include <memory>
#include <optional>
#include <vector>

#include "kernels/canonic_form.h"
#include "kernels/scale_limit.h"
#include "part_surface/exactness.h"
#include "recognition/curve_corners.h"
#include "recognition/even_circle.h"
#include "segmentation/arc_finder.h"
#include "segmentation/curve_noise.h"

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

constexpr double kLargestError = 5;  // of a vertex, in standard deviations

// Noise puts edges deeper than the chord height that a caller gives as Sag. Where it is large beside that, it
// is sharp corners that pass for noise.
double AddNoiseToSag(double sag, double noise) {
  constexpr double kMostNoise = 0.15, kMostAdded = 0.5;  // of the Sag
  return noise <= kMostNoise * sag ? sag + std::min(kLargestError * noise, kMostAdded * sag) : sag;
}

// Small rounds of a long outline are as small as others: Exact does not grow with it, unless noise hides
// them. It is never so small that noise alone breaks arcs. The middle of an edge is as far off as its ends:
// where Exact is set, Sag is at least as large.
VRKPolyCanonicTolerances GetTolerances(const SegmentationOptions& options, double size, double noise) {
  constexpr double kLeastError = 2.5;  // standard deviations
  const double unit = ScaleLimit(size, 1), deviation = noise / VRKPolyCanonicTolerances()._Exact;
  const double exact = std::min(unit, std::max(1.0, kLargestError * deviation));
  VRKPolyCanonicTolerances tolerances =
      options._Tolerances.GetIn(std::max(exact, kLeastError * deviation), unit);
  if (options._Tolerances.IsSagSet()) tolerances._Sag = AddNoiseToSag(tolerances._Sag, noise);
  if (options._Tolerances.IsExactSet()) tolerances._Sag = std::max(tolerances._Sag, tolerances._Exact);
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

// The corners of a curve. Where a plane cuts a mesh, vertices also lie on the chords of the arcs, and these
// would break them.
struct Outline {
  std::vector<int> corners;  // vertices of the whole curve
  VRKIPolyCurve curve;       // of the corners alone
  double noise = 0;          // their standard deviation
};

struct Arc {
  std::vector<int> vertices;  // of the whole curve, in their order
  CylinderValues circle;
  double farthest;  // of its corners from the circle
};

class ArcSearch {
 public:
  ArcSearch(const VRKIPolyCurve& curve, const SegmentationOptions& options,
            const VRKIPolyCurveVertexIterator& starts)
      : m_Curve(curve),
        m_Options(options),
        m_Starts(starts),
        m_Size(curve.GetBoundingBox().GetDiagonal()),
        m_Exact(GetTolerances(options, m_Size, 0)._Exact) {}

  std::vector<Arc> Run() const {
    const Outline outline = MakeOutline(kStraight);
    if (outline.corners.empty()) return {};
    std::vector<Arc> arcs = FindArcs(outline, 1);
    if (outline.noise > m_Exact) return arcs;  // sharp corners may pass for it, and for chords
    AddSmallArcs(arcs);
    TryWithoutChords(outline, arcs);
    return arcs;
  }

 private:
  static constexpr double kStraight = 0.1;  // of Exact: vertices so near a chord are no corners

  Outline MakeOutline(double straight) const {
    Outline outline;
    outline.corners = FindCorners(m_Curve, straight * m_Exact);
    outline.curve = MakeCurveOf(m_Curve, outline.corners);
    outline.noise = MeasureNoiseOfCurve(outline.curve);
    return outline;
  }

  // With so much of Exact. Where the rounds of an outline show less noise than all its corners do, it is
  // searched with both, and that with more corners on arcs is right.
  std::vector<Arc> FindArcs(const Outline& outline, double share) const {
    const std::vector<char> isStart = FindStarts(m_Starts, outline.corners);
    const auto run = [&](double noise) {
      VRKPolyCanonicTolerances tolerances = GetTolerances(m_Options, m_Size, noise);
      tolerances._Exact *= share;
      auto finder =
          std::make_unique<ArcFinder>(outline.curve, tolerances, m_Options._UseUVInterpolation, noise);
      finder->Run(isStart);
      return finder;
    };
    std::unique_ptr<ArcFinder> finder = run(outline.noise);
    if (const auto ofRounds = FindNoiseOfRounds(outline.curve, outline.noise))
      if (auto other = run(*ofRounds); other->CountVerticesOnArcs() > finder->CountVerticesOnArcs())
        finder = std::move(other);

    std::vector<Arc> arcs;
    for (const VRKPolyCircleChain& arc : finder->GetArcs()) {
      if (arc._Chain.Size() == 0) continue;
      const int first = outline.corners[arc._Chain[1] - 1];
      const int last = finder->IsRing(arc) ? m_Curve.GetPreviousVertex(first)
                                           : outline.corners[arc._Chain[arc._Chain.Size()] - 1];
      arcs.push_back(
          {GetVerticesBetween(first, last), {arc._Centre, arc._Axis, arc._Radius}, arc.GetFarthestVertex()});
    }
    return arcs;
  }

  // The vertices on the chords of an arc join it.
  std::vector<int> GetVerticesBetween(int first, int last) const {
    std::vector<int> vertices{first};
    while (vertices.back() != last) vertices.push_back(m_Curve.GetNextVertex(vertices.back()));
    return vertices;
  }

  // Whether the corners lie as near as those of a real arc do. Bends that grow narrower, as the transitions
  // of roads, fall into arcs that use up Exact.
  bool IsNear(const Arc& arc, double noise) const {
    return arc.farthest <= std::max(kExact * m_Size, kLargestError * noise);
  }

  // Few digits put vertices off the chords on which they lie, and these break arcs, too. Noise does not
  // shrink without them.
  void TryWithoutChords(const Outline& outline, std::vector<Arc>& arcs) const {
    constexpr double kFarFromChord = 0.5;  // of Exact
    const Outline corners = MakeOutline(kFarFromChord);
    if (corners.corners.size() == outline.corners.size() ||
        kLargestError * corners.noise > GetTolerances(m_Options, m_Size, outline.noise)._Exact)
      return;
    std::vector<Arc> found = FindArcs(corners, 1);
    std::size_t nbBefore = 0, nbFound = 0;
    for (const Arc& arc : arcs) nbBefore += arc.vertices.size();
    for (const Arc& arc : found)
      if (IsNear(arc, corners.noise)) nbFound += arc.vertices.size();
    if (nbFound > nbBefore) arcs = std::move(found);
  }

  // Exact grows with the outline, in other units than millimetres beyond what it is in these, and small
  // rounds are lost in it.
  void AddSmallArcs(std::vector<Arc>& arcs) const {
    constexpr double kShare = 0.25;      // of Exact
    constexpr double kMostNoise = 0.05;  // of that
    if (m_Options._Tolerances.IsExactSet()) return;
    const Outline outline = MakeOutline(kStraight * kShare);
    if (outline.noise > kMostNoise * kShare * m_Exact) return;
    std::vector<char> isOnArc(static_cast<std::size_t>(m_Curve.GetNbVertices()) + 1);
    for (const Arc& arc : arcs)
      for (const int vertex : arc.vertices) isOnArc[vertex] = 1;
    for (Arc& arc : FindArcs(outline, kShare))
      if (IsNear(arc, outline.noise) &&
          std::ranges::none_of(arc.vertices, [&](int vertex) { return isOnArc[vertex]; }))
        arcs.push_back(std::move(arc));
  }

  const VRKIPolyCurve& m_Curve;
  const SegmentationOptions& m_Options;
  const VRKIPolyCurveVertexIterator& m_Starts;
  const double m_Size, m_Exact;  // Exact as it is without noise
};

std::vector<Arc> FindArcs(const VRKIPolyCurve& curve, const SegmentationOptions& options,
                          const VRKIPolyCurveVertexIterator& starts) {
  if (starts.IsEnd()) return {};
  const auto circle = FindCircleOfDeepEdges(curve, options);
  if (!circle) return ArcSearch(curve, options, starts).Run();
  Arc arc{{}, *circle, 0};
  for (const int vertex : curve.GetVertexIterator()) arc.vertices.push_back(vertex);
  return {arc};
}

}  // namespace

void FindArcsOfCurve(const VRKIPolyCurve& curve, const SegmentationOptions& options,
                     const VRKIPolyCurveVertexIterator& vertices, VRKPolyIntegerSetCover& cover,
                     VRKPolySegmentLayer* layer) {
  cover.Empty();
  std::vector<char> isFree(static_cast<std::size_t>(curve.GetNbVertices()) + 1, 1);
  for (const Arc& arc : FindArcs(curve, options, vertices)) {
    const int id = cover.MakeSubSet();
    for (const int vertex : arc.vertices) {
      if (!curve.GetVertexPosition(vertex).IsFinite()) continue;
      cover.AddElementToSubSet(vertex, id);
      isFree[vertex] = 0;
    }
    if (!layer) continue;
    VRKPolyGeometricForm form;
    form.SetCircle(arc.circle.point, arc.circle.axis, arc.circle.radius);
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
