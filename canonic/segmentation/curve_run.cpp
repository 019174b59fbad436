#include "segmentation/curve_run.h"

#include "kernels/scale_limit.h"

namespace {

constexpr int kFewestVertices = 4;

VRKPolyCanonicTolerances GetTolerances(const VRKIPolyCurve& curve, const SegmentationOptions& options) {
  const double unit = ScaleLimit(curve.GetBoundingBox().GetDiagonal(), 1);
  return options._Tolerances.GetIn(unit, unit);
}

class ArcFinder {
 public:
  ArcFinder(const VRKIPolyCurve& curve, const SegmentationOptions& options)
      : m_Curve(curve),
        m_Data(&curve, options._UseUVInterpolation),
        m_Tolerances(GetTolerances(curve, options)),
        m_Owners(static_cast<std::size_t>(curve.GetNbVertices()) + 1) {}

  void GrowCircleArc(int vertex);
  void LetLongArcsTakeOver();
  void DissolveFalseArcs();

  bool IsFree(int vertex) const { return m_Owners[vertex] == 0; }
  const std::vector<VRKPolyCircleChain>& GetArcs() const { return m_Arcs; }

 private:
  enum Direction { Forward, Backward };

  int GetBeyond(int vertex, Direction direction) const {
    return direction == Forward ? m_Curve.GetNextVertex(vertex) : m_Curve.GetPreviousVertex(vertex);
  }
  template <class MayTake>
  void Extend(int arc, Direction direction, MayTake&& mayTake);
  static void Join(VRKRawCollint& chain, VRKRawCollint gained, Direction direction);
  void DropLostVertices(int arc);
  bool IsStraight(const VRKPolyCircleChain& arc) const;

  const VRKIPolyCurve& m_Curve;
  const VRKPolyCanonicOperData m_Data;
  const VRKPolyCanonicTolerances m_Tolerances;
  std::vector<int> m_Owners;  // by vertex: number of its arc from 1, 0 = free
  std::vector<VRKPolyCircleChain> m_Arcs;
};

void ArcFinder::GrowCircleArc(int vertex) {
  const int before = m_Curve.GetPreviousVertex(vertex), after = m_Curve.GetNextVertex(vertex);
  const int last = m_Curve.GetNextVertex(after);
  if (before == last) return;  // a triangle
  VRKPolyCircleChain circle(&m_Data);
  for (const int v : {before, vertex, after, last}) {
    if (v == 0 || !IsFree(v)) return;
    circle._Chain.Append(v);
  }
  bool ok = false;
  if (circle.Fit(m_Tolerances, ok) < 0 || !ok) return;
  m_Arcs.push_back(circle);
  const int arc = static_cast<int>(m_Arcs.size());
  for (const int v : circle._Chain) m_Owners[v] = arc;
  for (const Direction direction : {Backward, Forward})
    Extend(arc, direction, [&](int v) { return IsFree(v); });
}

// Goes on as long as the next vertex lies on the circle, or on one fitted anew.
template <class MayTake>
void ArcFinder::Extend(int arc, Direction direction, MayTake&& mayTake) {
  VRKPolyCircleChain& circle = m_Arcs[arc - 1];
  if (circle._Chain.Size() == 0) return;
  const int first = circle._Chain[1], last = circle._Chain[circle._Chain.Size()];
  const int closing = direction == Forward ? first : last;
  VRKRawCollint gained;  // join the chain together: at its front each one would move all others
  int end = direction == Forward ? last : first;
  for (int next; (next = GetBeyond(end, direction)) != 0 && next != closing && mayTake(next); end = next) {
    gained.Append(next);
    const bool isOnCircle = circle.DistanceToVertex(next) <= m_Tolerances._Exact &&
                            circle.DistanceToEdgeMiddle(end, next) <= m_Tolerances._Sag;
    if (!isOnCircle) {
      VRKPolyCircleChain extended = circle;
      Join(extended._Chain, gained, direction);
      bool ok = false;
      if (extended.Fit(m_Tolerances, ok) < 0 || !ok) {
        gained.RemoveAt(gained.Size());
        break;
      }
      circle = extended;
      gained.RemoveAll();
    }
    m_Owners[next] = arc;
  }
  Join(circle._Chain, gained, direction);
}

void ArcFinder::Join(VRKRawCollint& chain, VRKRawCollint gained, Direction direction) {
  if (direction == Backward) {
    std::reverse(gained.begin(), gained.end());
    std::swap(chain, gained);
  }
  chain.Append(gained);
}

// In a slot, the last edge of an arc, the straight and the first edge of the next arc lie on one circle by
// symmetry. An arc that began there gives its vertices back to the longer ones.
void ArcFinder::LetLongArcsTakeOver() {
  std::vector<std::pair<int, int>> byLength;
  for (int arc = 1; arc <= static_cast<int>(m_Arcs.size()); ++arc)
    byLength.emplace_back(-m_Arcs[arc - 1]._Chain.Size(), arc);
  std::sort(byLength.begin(), byLength.end());
  std::vector<int> ranks(m_Arcs.size() + 1);
  for (std::size_t rank = 0; rank < byLength.size(); ++rank)
    ranks[byLength[rank].second] = static_cast<int>(rank);
  for (const auto& [length, arc] : byLength) {
    DropLostVertices(arc);
    for (const Direction direction : {Backward, Forward})
      Extend(arc, direction, [&](int v) { return IsFree(v) || ranks[m_Owners[v]] > ranks[arc]; });
  }
}

void ArcFinder::DropLostVertices(int arc) {
  VRKRawCollint own;
  for (const int vertex : m_Arcs[arc - 1]._Chain)
    if (m_Owners[vertex] == arc) own.Append(vertex);
  m_Arcs[arc - 1]._Chain = own;
}

// A straight run of vertices rounded to single precision lies on circles of any large radius.
bool ArcFinder::IsStraight(const VRKPolyCircleChain& arc) const {
  VRKMathLine line;
  const VRKRawCollint& chain = arc._Chain;
  return line.Set(m_Curve.GetVertexPosition(chain[1]), m_Curve.GetVertexPosition(chain[chain.Size()])) &&
         std::all_of(chain.begin(), chain.end(), [&](int vertex) {
           return line.DistanceTo(m_Curve.GetVertexPosition(vertex)) <= m_Tolerances._Exact;
         });
}

void ArcFinder::DissolveFalseArcs() {
  for (VRKPolyCircleChain& arc : m_Arcs) {
    if (arc._Chain.Size() >= kFewestVertices && !IsStraight(arc)) continue;
    for (const int vertex : arc._Chain) m_Owners[vertex] = 0;
    arc._Chain.RemoveAll();
  }
}

}  // namespace

void FindArcsOfCurve(const VRKIPolyCurve& curve, const SegmentationOptions& options,
                     const VRKIPolyCurveVertexIterator& vertices, VRKPolyIntegerSetCover& cover,
                     VRKPolySegmentLayer* layer) {
  cover.Empty();
  ArcFinder finder(curve, options);
  for (const int vertex : vertices) finder.GrowCircleArc(vertex);
  finder.LetLongArcsTakeOver();
  finder.DissolveFalseArcs();

  for (const VRKPolyCircleChain& arc : finder.GetArcs()) {
    if (arc._Chain.Size() == 0) continue;
    const int id = cover.MakeSubSet();
    for (const int vertex : arc._Chain) cover.AddElementToSubSet(vertex, id);
    if (!layer) continue;
    VRKPolyGeometricForm form;
    form.SetCircle(arc._Centre, arc._Axis, arc._Radius);
    layer->SetGeometricForm(id, form);
  }
  int remainder = 0;
  for (const int vertex : vertices) {
    if (!finder.IsFree(vertex)) continue;
    if (remainder == 0) remainder = cover.MakeSubSet();
    cover.AddElementToSubSet(vertex, remainder);
  }
  if (remainder != 0 && layer) layer->SetGeometricForm(remainder, {});
}
