#include "segmentation/arc_finder.h"

#include <algorithm>
#include <cmath>
#include <tuple>
#include <utility>

#include "kernels/form_judge.h"
#include "part_surface/facets_on_form.h"

namespace {

constexpr int kFewestVertices = 4;
// Rises of a run above its chord, in deviations of the noise, times the square root of its number of
// vertices. With the error of a fitted one the radius is then known to 7 percent, and four vertices surely
// bend. Of the runs of a long straight some rise by more than that; between corners there is but one.
constexpr double kSureRise = 50, kLeastRise = 10, kRiseBetweenCorners = 5, kErrorOfRise = 3.4;

// Vertices to add on each side of a run that shows no more than this rise. On one circle it grows as the
// length to the power of 2.5: no fit is worth its time before the run can have the least one.
int GetNbMore(int size, double rise, double leastRise) {
  constexpr double kLeastGrowth = 1.5;
  const double growth = std::pow(leastRise / (rise + kErrorOfRise), 1 / 2.5);
  return static_cast<int>((std::max(kLeastGrowth, growth) - 1) * size / 2);
}

// Standard deviation of the vertex after a run from the circle fitted to it, in deviations of the noise: a
// fit to few vertices follows their errors, and errs by more ahead of them. That of a parabola through evenly
// spaced ones.
double GetErrorAhead(int size) {
  const double n = size;
  return std::sqrt(1 + 3 * (3 * n * n + 3 * n + 2) / (n * (n - 1) * (n - 2)));
}

// By how much the middles of an arc's edges are off its circle: the largest distance, and the next one.
std::pair<double, double> GetTwoDeepestEdges(const VRKPolyCircleChain& arc) {
  double deepest = 0, second = 0;
  for (int i = 1; i < arc._Chain.Size(); ++i) {
    const double depth = arc.DistanceToEdgeMiddle(arc._Chain[i], arc._Chain[i + 1]);
    second = std::max(second, std::min(depth, deepest));
    deepest = std::max(depth, deepest);
  }
  return {deepest, second};
}

}  // namespace

void ArcFinder::Run(const std::vector<char>& isStart) {
  GrowArcs(isStart, kSureRise);
  GrowArcs(isStart, kLeastRise);  // short ones, which tell no more
  FindArcsBetweenCorners(isStart);
  DissolveFalseArcs();  // else they keep the ends of long ones
  LetLongArcsTakeOver();
  DissolveFalseArcs();
  for (VRKPolyCircleChain& arc : m_Arcs) FitAllVertices(arc);
  JoinPieces();
}

// Only where there are vertices: a wide circle across a straight has some at its ends alone. A vertex at the
// distances a and b from the ends of a chord stands ab / 2r above it.
double ArcFinder::GetRise(const VRKPolyCircleChain& run) const {
  if (m_Noise == 0) return VRKMathInfinite;
  const int size = run._Chain.Size();
  const VRKMathPoint first = m_Curve.GetVertexPosition(run._Chain[1]),
                     last = m_Curve.GetVertexPosition(run._Chain[size]);
  double square = 0;  // of the largest ab
  for (const int v : run._Chain) {
    const VRKMathPoint p = m_Curve.GetVertexPosition(v);
    square = std::max(square, p.SquareDistanceTo(first) * p.SquareDistanceTo(last));
  }
  return std::sqrt(square * size) / (2 * run._Radius * m_Noise);
}

// How far the middle of an edge may be off the circle of an arc, given the deepest of the others. Both ends
// of a straight beside an arc may stand on its circle, too, and it is told by how much deeper it lies.
double ArcFinder::GetFarthestMiddle(double ofOthers) const {
  return std::min(m_Tolerances._Sag, GetDeepestStrip(ofOthers, m_Tolerances._Exact));
}

double ArcFinder::GetFarthestMiddle(const VRKPolyCircleChain& arc) const {
  return GetFarthestMiddle(GetTwoDeepestEdges(arc).first);
}

bool ArcFinder::HasStraight(const VRKPolyCircleChain& arc) const {
  const auto [deepest, second] = GetTwoDeepestEdges(arc);
  return deepest > GetFarthestMiddle(second);
}

// Whether an edge beyond the end of an arc lies deeper than those of the arc because all do from here on, as
// in a section through a shaft beside a cross hole: then the one after it does, too.
bool ArcFinder::GrowsCoarser(const VRKPolyCircleChain& arc, int end, int next, Direction direction) const {
  const int beyond = GetBeyond(next, direction);
  const double depth = arc.DistanceToEdgeMiddle(end, next);
  return beyond != 0 && std::max(depth, arc.DistanceToVertex(beyond)) <= m_Tolerances._Sag &&
         depth <= GetDeepestStrip(arc.DistanceToEdgeMiddle(next, beyond));
}

// The circle through a free vertex, the one before it and the two after it; where noise hides how much these
// bend, through as many more on both sides as tell it. The run then holds them all, also when it shows none.
bool ArcFinder::FitStart(int vertex, double leastRise, VRKPolyCircleChain& run) const {
  const int after = m_Curve.GetNextVertex(vertex);
  int first = m_Curve.GetPreviousVertex(vertex), last = m_Curve.GetNextVertex(after);
  if (first == last) return false;  // a triangle
  for (const int v : {first, vertex, after, last}) {
    if (v == 0 || !IsFree(v)) return false;
    run._Chain.Append(v);
  }
  bool ok = false;
  if (run.Fit(m_Tolerances, ok) < 0 || !ok) return false;
  for (double rise; !((rise = GetRise(run)) >= leastRise);) {
    const int nbMore = GetNbMore(run._Chain.Size(), rise, leastRise);
    if (run._Chain.Size() + 2 * nbMore >= m_Curve.GetNbVertices()) return false;
    VRKRawCollint before, behind;
    for (int i = 0; i < nbMore; ++i) {
      first = m_Curve.GetPreviousVertex(first);
      last = m_Curve.GetNextVertex(last);
      if (first == 0 || last == 0 || !IsFree(first) || !IsFree(last)) return false;
      before.Append(first);
      behind.Append(last);
    }
    Join(run._Chain, before, Backward);
    Join(run._Chain, behind, Forward);
    if (!run.FitAllVertices(m_Tolerances)) return false;
  }
  return true;
}

// The smallest first: between two equal rounds lies a wide circle across the straight that would eat both.
// Those that hold a straight come last, when the arcs beside a real one have taken its ends. In a section
// through a taper all do: there a long edge follows two short ones, over and over.
void ArcFinder::GrowArcs(const std::vector<char>& isStart, double leastRise) {
  constexpr int kShort = 8, kAlike = 3;  // longer runs that begin within this part of the rest show the same
  std::vector<std::tuple<bool, double, int>> starts;
  int next = 1;
  for (const int vertex : m_Curve.GetVertexIterator()) {
    if (!isStart[vertex - 1] || vertex < next) continue;
    VRKPolyCircleChain run(&m_Data);
    if (FitStart(vertex, leastRise, run)) starts.emplace_back(HasStraight(run), run._Radius, vertex);
    next = vertex + std::max(run._Chain.Size() - kShort, 0) / kAlike;
  }
  std::sort(starts.begin(), starts.end());
  for (const auto& [hasStraight, radius, vertex] : starts) GrowCircleArc(vertex, leastRise);
}

void ArcFinder::GrowCircleArc(int vertex, double leastRise) {
  VRKPolyCircleChain run(&m_Data);
  if (!FitStart(vertex, leastRise, run)) return;
  const bool hadStraight = HasStraight(run);
  m_Arcs.push_back(run);
  const int arc = static_cast<int>(m_Arcs.size());
  for (const int v : run._Chain) m_Owners[v] = arc;
  for (const Direction direction : {Backward, Forward})
    Extend(arc, direction, [&](int v) { return IsFree(v); });
  if (hadStraight && HasStraight(m_Arcs.back())) Dissolve(m_Arcs.back());  // a real one
}

// Or an end of the curve.
bool ArcFinder::IsCorner(int vertex) const {
  constexpr double kSharp = 20;  // height above the chord of its neighbours, in deviations of the noise
  const int before = m_Curve.GetPreviousVertex(vertex), after = m_Curve.GetNextVertex(vertex);
  VRKMathLine chord;
  return before == 0 || after == 0 ||
         !chord.Set(m_Curve.GetVertexPosition(before), m_Curve.GetVertexPosition(after)) ||
         chord.DistanceTo(m_Curve.GetVertexPosition(vertex)) > kSharp * m_Noise;
}

// As the tips of gears, which rise no more than some run in a long noisy straight does. Corners leave no
// choice of the run.
void ArcFinder::FindArcsBetweenCorners(const std::vector<char>& isStart) {
  for (const int corner : m_Curve.GetVertexIterator()) {
    if (!isStart[corner - 1] || !IsFree(corner) || !IsCorner(corner)) continue;
    VRKPolyCircleChain run(&m_Data);
    run._Chain.Append(corner);
    int end = m_Curve.GetNextVertex(corner);
    for (; end != 0 && end != corner && IsFree(end) && !IsCorner(end); end = m_Curve.GetNextVertex(end))
      run._Chain.Append(end);
    if (end == 0 || end == corner || !IsFree(end)) continue;
    run._Chain.Append(end);
    bool ok = false;
    if (run._Chain.Size() < kFewestVertices || run.Fit(m_Tolerances, ok) < 0 || !ok ||
        !(GetRise(run) >= kRiseBetweenCorners) || HasStraight(run))
      continue;
    m_Arcs.push_back(run);
    for (const int v : run._Chain) m_Owners[v] = static_cast<int>(m_Arcs.size());
  }
}

// Goes on as long as the next vertex lies on the circle, or on one fitted anew. Only the vertices before it
// are fitted: with it, an arc would bend towards the straight that follows.
template <class MayTake>
void ArcFinder::Extend(int arc, Direction direction, MayTake&& mayTake) {
  constexpr double kLargestErrorAhead = 2.5;  // standard deviations
  VRKPolyCircleChain& circle = m_Arcs[arc - 1];
  if (circle._Chain.Size() < kFewestVertices) return;  // others took them; two tell no error ahead
  const int first = circle._Chain[1], last = circle._Chain[circle._Chain.Size()];
  const int closing = direction == Forward ? first : last;
  VRKRawCollint gained;  // join the chain together: at its front each one would move all others
  int end = direction == Forward ? last : first, nbFitted = 0;
  double farthestMiddle = GetFarthestMiddle(circle);
  const auto isOnCircle = [&](int v) {
    const double reach = kLargestErrorAhead * m_Noise * GetErrorAhead(circle._Chain.Size());
    return circle.DistanceToVertex(v) <= std::max(m_Tolerances._Exact, reach) &&
           (circle.DistanceToEdgeMiddle(end, v) <= farthestMiddle || GrowsCoarser(circle, end, v, direction));
  };
  for (int next; (next = GetBeyond(end, direction)) != 0 && next != closing && mayTake(next); end = next) {
    if (!isOnCircle(next)) {
      Join(circle._Chain, std::exchange(gained, {}), direction);
      const int size = circle._Chain.Size();
      if (size == nbFitted || !circle.FitAllVertices(m_Tolerances)) break;
      farthestMiddle = GetFarthestMiddle(circle);
      if (!isOnCircle(next)) break;
      nbFitted = size;
    }
    gained.Append(next);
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
    FitAllVertices(m_Arcs[arc - 1]);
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

// Hardly any round is drawn in so few steps. The corners of a tooth or notch stand on a circle, too, where
// both its sides are alike; and about on one where sharp corners pass for noise.
bool ArcFinder::HasLongEdge(const VRKPolyCircleChain& arc) const {
  constexpr double kLongest = 1.05;   // radii; the edges of a hexagon have one
  constexpr double kErrorsOfArc = 3;  // by which one that lies off its vertices must be shorter
  const double farthest = arc.GetFarthestVertex();
  for (int i = 1; i < arc._Chain.Size(); ++i)
    if (GetDistance(arc._Chain[i], arc._Chain[i + 1]) > kLongest * arc._Radius - kErrorsOfArc * farthest)
      return true;
  return false;
}

// Shallow ones have no long edge. Four corners on a circle that stand alike from both ends are those of a
// round only where its steps are equal.
bool ArcFinder::IsTooth(const VRKPolyCircleChain& arc) const {
  constexpr double kAlike = 0.02;      // by how much edges differ, in the middle one
  constexpr double kErrorsOfEdge = 4;  // in deviations of the noise
  const VRKRawCollint& chain = arc._Chain;
  if (chain.Size() != 4) return false;
  const double first = GetDistance(chain[1], chain[2]), middle = GetDistance(chain[2], chain[3]),
               last = GetDistance(chain[3], chain[4]), tolerance = kAlike * middle + kErrorsOfEdge * m_Noise;
  return std::abs(first - last) <= tolerance && std::abs(first - middle) > tolerance;
}

// As the sides of a corner are to its round, in however few steps that is drawn. A tooth turns the other way
// at both ends. In a drawing of few digits the arc may lack the ends of its round, which then goes on there.
bool ArcFinder::IsTangentToSides(const VRKPolyCircleChain& arc, bool mayGoOn) const {
  constexpr double kLargestSine = 0.05;
  constexpr double kLongestStep = 0.7;  // radii; notches with cut corners go on in longer ones, too
  const auto isTangent = [&](int end, Direction outwards) {
    const int beyond = GetBeyond(end, outwards);
    if (beyond == 0) return false;
    const VRKMathPoint p = m_Curve.GetVertexPosition(end);
    const VRKMathVector side = m_Curve.GetVertexPosition(beyond) - p;
    const double length = side.Norm(), most = kLargestSine * length,
                 rise = Dot(side, p - arc._Centre) / arc._Radius,
                 riseOfStep = -length * length / (2 * arc._Radius);
    return std::abs(rise) <= most ||
           (mayGoOn && length <= kLongestStep * arc._Radius && std::abs(rise - riseOfStep) <= most);
  };
  return isTangent(arc._Chain[1], Backward) && isTangent(arc._Chain[arc._Chain.Size()], Forward);
}

void ArcFinder::DissolveFalseArcs() {
  for (VRKPolyCircleChain& arc : m_Arcs) {
    if (arc._Chain.Size() < kFewestVertices || IsStraight(arc) ||
        (HasLongEdge(arc) && !IsTangentToSides(arc, false)) || (IsTooth(arc) && !IsTangentToSides(arc, true)))
      Dissolve(arc);
  }
}

void ArcFinder::Dissolve(VRKPolyCircleChain& arc) {
  for (const int vertex : arc._Chain) m_Owners[vertex] = 0;
  arc._Chain.RemoveAll();
}

// Until a straight that follows an arc has left it by Exact, its vertices count as the arc's. They spoil the
// radius, so that such an end is left out where the rest tells it. A straight whose next vertex is far has
// none so near.
void ArcFinder::FitAllVertices(VRKPolyCircleChain& arc) const {
  constexpr double kFar = 2;  // times as far as vertices of a straight can count as the arc's
  const VRKRawCollint chain = arc._Chain;
  if (chain.Size() < kFewestVertices || !arc.FitAllVertices(m_Tolerances) || IsRing(arc)) return;
  const double largestExcess = std::sqrt(2 * arc._Radius * m_Tolerances._Exact);
  const auto isSpoilt = [&](int end, Direction outwards) {
    const int beyond = GetBeyond(end, outwards);
    return beyond != 0 && GetDistance(end, beyond) < kFar * largestExcess;
  };
  const int first = chain[1], last = chain[chain.Size()];
  const bool isFirstSpoilt = isSpoilt(first, Backward), isLastSpoilt = isSpoilt(last, Forward);
  VRKPolyCircleChain inner = arc;
  inner._Chain.RemoveAll();
  for (const int v : chain)
    if (!(isFirstSpoilt && GetDistance(v, first) < largestExcess) &&
        !(isLastSpoilt && GetDistance(v, last) < largestExcess))
      inner._Chain.Append(v);
  if (inner._Chain.Size() < kFewestVertices || !(GetRise(inner) >= kSureRise) ||
      !inner.FitAllVertices(m_Tolerances))
    return;
  arc = inner;
  arc._Chain = chain;
}

// From the end of an arc to the beginning of the next one, both included; empty where that is far or not
// free.
VRKRawCollint ArcFinder::GetGap(const VRKPolyCircleChain& arc, const VRKPolyCircleChain& next) const {
  constexpr int kMostBetween = 10;
  const int end = next._Chain[1];
  VRKRawCollint gap{arc._Chain[arc._Chain.Size()]};
  for (int v = m_Curve.GetNextVertex(gap[1]); v != 0 && gap.Size() <= kMostBetween + 1;
       v = m_Curve.GetNextVertex(v)) {
    gap.Append(v);
    if (v == end) return gap;
    if (!IsFree(v)) break;
  }
  return {};
}

// The circle of two arcs together, where it lies as near as their own two, but for chance.
std::optional<VRKPolyCircleChain> ArcFinder::FitBoth(const VRKPolyCircleChain& arc,
                                                     const VRKPolyCircleChain& next) {
  const auto getSquares = [](const VRKPolyCircleChain& circle, const VRKRawCollint& vertices) {
    double sum = 0;
    for (const int v : vertices) sum += std::pow(circle.DistanceToVertex(v), 2);
    return sum;
  };
  VRKPolyCanonicTolerances noLimit;
  noLimit._Exact = noLimit._Sag = VRKMathInfinite;
  VRKPolyCircleChain both = arc;
  both._Chain.Append(next._Chain);
  const double size = both._Chain.Size(),
               ofOwn = (getSquares(arc, arc._Chain) + getSquares(next, next._Chain)) / size;
  if (!both.FitAllVertices(noLimit) ||
      IsNearerThanByChance(ofOwn, getSquares(both, both._Chain) / size, both._Chain.Size()))
    return std::nullopt;
  return both;
}

// One vertex that errs by more than Exact ends an arc, and another one goes on from there. A flat on a shaft
// has an edge that lies deeper than theirs.
bool ArcFinder::JoinWithNext(int arc, int next) {
  constexpr double kLargestError = 5;  // standard deviations
  VRKPolyCircleChain &first = m_Arcs[arc - 1], &second = m_Arcs[next - 1];
  const VRKRawCollint gap = GetGap(first, second);
  if (gap.Size() == 0) return false;
  const auto both = arc == next ? first : FitBoth(first, second);
  if (!both) return false;
  const double deepest = std::max(GetFarthestMiddle(first), GetFarthestMiddle(second)),
               farthest = std::max(m_Tolerances._Exact, kLargestError * m_Noise);
  for (int i = 1; i < gap.Size(); ++i)
    if (both->DistanceToEdgeMiddle(gap[i], gap[i + 1]) > deepest || both->DistanceToVertex(gap[i]) > farthest)
      return false;

  VRKRawCollint chain = first._Chain;
  for (int i = 2; i < gap.Size(); ++i) chain.Append(gap[i]);
  if (arc != next) chain.Append(std::exchange(second._Chain, {}));
  first = *both;
  first._Chain = chain;
  for (const int v : chain) m_Owners[v] = arc;
  return true;
}

// In pairs, over and over: so each vertex is fitted a few times only, however many pieces there are.
void ArcFinder::JoinPieces() {
  std::vector<int> arcs;  // in their order along the curve
  for (int arc = 1; arc <= static_cast<int>(m_Arcs.size()); ++arc)
    if (m_Arcs[arc - 1]._Chain.Size() != 0) arcs.push_back(arc);
  std::ranges::sort(arcs, {}, [&](int arc) { return m_Arcs[arc - 1]._Chain[1]; });
  for (std::size_t nbBefore = 0; nbBefore != arcs.size();) {
    nbBefore = arcs.size();
    std::vector<int> joined;
    for (std::size_t i = 0; i < arcs.size(); ++i) {
      joined.push_back(arcs[i]);
      if (i + 1 < arcs.size() && JoinWithNext(arcs[i], arcs[i + 1])) ++i;
    }
    arcs = std::move(joined);
  }
  if (m_Curve.IsClosed() && !arcs.empty()) JoinWithNext(arcs.back(), arcs.front());
}

bool ArcFinder::IsRing(const VRKPolyCircleChain& arc) const {
  const int size = arc._Chain.Size();
  return m_Curve.IsClosed() && size == m_Curve.GetNbVertices() &&
         arc.DistanceToEdgeMiddle(arc._Chain[size], arc._Chain[1]) <= GetFarthestMiddle(arc);
}
