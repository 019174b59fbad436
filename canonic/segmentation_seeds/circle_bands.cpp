/*
 * Grows bands of seed planes between two circles, starting from one seed with one of its sides on
 * the second circle. BuildCandidateCircles proposes circles for that side, Start lays out both
 * chains, and GrowBothWays steps from seed to seed across the current rung, first one way and then
 * the other. Growth carries the rung, the chains and the triangles that still wait for a first
 * circle, which TryWaiting or CommitWaiting settles. One strategy ties the first circle to the
 * axis of the second, the other fits each by itself. A band is kept only when both circles pass a
 * last fit and IsComplete.
 */
#include "segmentation_seeds/circle_bands.h"

// Finds the second circles on which the side from a to b may lie. The side is lengthened to its
// whole straight run, and each pair of run ends around its two ends gives four vertices to fit.
// The result is empty when no pair fits.
std::vector<VRKPolyCircleChain> VRKPolyBandCircleStrategy::BuildCandidateCircles(int a, int b) const {
  // The tip of a wide fan stands on no circle of a band, and its neighbours would give millions of them.
  constexpr std::size_t kWideFan = 64;
  const auto isTip = [&](int vertex) {
    return m_Surface.GetFacetNeighborsOfVertex(vertex).size() > kWideFan;
  };
  if (m_Finder.IsHopeless(a, b) || isTip(a) || isTip(b)) return {};
  // A vertex inside a straight run lies on a chord and not on the circle: with radius 10 and a run
  // of length 4 its middle is about 16 / 80 = 0.2 too deep. So only the ends of runs are fitted.
  const int end = ExtendStraight(a, b), start = ExtendStraight(end, a);
  if (isTip(start) || isTip(end)) return {};
  StraightRuns& runs = m_Finder.GetStraightRuns();
  const VRKRawCollint before = runs.GetEndsAround(start), after = runs.GetEndsAround(end);
  std::vector<VRKPolyCircleChain> circles;
  for (const int previous : before) {
    const VRKMathPoint p = GetPosition(previous);
    const VRKMathVector toEnd = GetPosition(end) - p, across = Cross(GetPosition(start) - p, toEnd);
    for (const int next : after) {
      if (previous == end || next == start || previous == next) continue;
      // Many triangles at one vertex make thousands of pairs, hardly any of them in one plane with the side:
      // the start is too far from that of the others.
      const VRKMathVector toNext = GetPosition(next) - p;
      // The dot product is the volume spanned by the four points, and divided by the norm it is
      // the distance of start from the plane through previous, end and next. Multiplying the
      // tolerance by the norm instead avoids a division by zero when those three are in line.
      if (std::abs(Dot(toNext, across)) > 1.01 * m_Tolerances._Exact * Cross(toEnd, toNext).Norm()) continue;
      // Three vertices that are not in line always have a circle through them, so the fourth is
      // the first that tests anything.
      VRKPolyCircleChain circle(&m_Data);
      circle._Chain = {previous, start, end, next};
      if (!IsCircle(circle)) continue;
      // The outer two vertices served the fit alone. Growth has to reach them through seeds, so
      // the chain goes back to the side itself while the fitted circle stays.
      circle._Chain = {start, end};
      circles.push_back(std::move(circle));
    }
  }
  return circles;
}

// Lays both chains in the same direction. For the outline 10, 11, 12, 13 and side 1, the second
// chain runs from 10 to 11 and the first is 13, 12. A triangle gives the first chain its single
// opposite corner.
VRKPolyBandCircleStrategy::Growth VRKPolyBandCircleStrategy::Start(const VRKRawCollint& outline, int side,
                                                                   const VRKPolyCircleChain& circle) const {
  Growth growth{{0, 0}, VRKPolyCircleChain(&m_Data), circle, {}, {}};
  growth.first._Chain = {GetCorner(outline, side + 2)};
  if (outline.Size() == 4) growth.first._Chain.InsertAt(1, GetCorner(outline, side + 3));
  return growth;
}

// Adds the seed to the band, then calls growAcross once for each direction with the rung set to
// the matching side of the seed. In a triangle d equals c, so both rungs meet in the apex.
template <class GrowAcross>
void VRKPolyBandCircleStrategy::GrowBothWays(const VRKPolyPlanePatch& seed, int side, Growth& growth,
                                             GrowingBand& band, GrowAcross&& growAcross) {
  const VRKRawCollint& outline = seed._BoundaryVertices;
  const int a = outline[side], b = GetCorner(outline, side + 1), c = GetCorner(outline, side + 2);
  const int d = outline.Size() == 4 ? GetCorner(outline, side + 3) : c;
  m_Finder.AddSeedToBand(seed.GetId(), band);
  for (const bool isForward : {true, false}) {
    growth.rung = isForward ? Rung{b, c} : Rung{a, d};
    // Whatever still waits from the way forward was never confirmed, so it must not enter the band
    // on the way back.
    growth.waitingVertices.RemoveAll();
    growth.waitingSeeds.RemoveAll();
    // The way back leaves from a and d, which are at the front of the two chains, so new vertices
    // have to go to that end.
    growth.first.SetOrientation(isForward ? 0 : 1);
    growth.second.SetOrientation(isForward ? 0 : 1);
    growAcross(growth, band);
  }
}

// Waiting seeds are not in a band yet and would still count as available. Without the look into
// waitingSeeds, growth could step back onto them.
const VRKPolyPlanePatch* VRKPolyBandCircleStrategy::FindNext(const VRKPolyPlanePatch& seed,
                                                             const Growth& growth) const {
  const VRKPolyPlanePatch* next = FindSeedAcrossEdge(seed, growth.rung);
  return next && growth.waitingSeeds.Locate(next->GetId()) == 0 ? next : nullptr;
}

// Accepts all that waits. It has to run before a newer vertex is added to the first chain, or the
// chain would lose its order along the circle.
void VRKPolyBandCircleStrategy::CommitWaiting(Growth& growth, GrowingBand& band) {
  for (const int seed : growth.waitingSeeds) m_Finder.AddSeedToBand(seed, band);
  for (const int vertex : growth.waitingVertices) growth.first.AddVertex(vertex);
  growth.waitingSeeds.RemoveAll();
  growth.waitingVertices.RemoveAll();
}

// Tries to fit the first circle once its chain and the waiting vertices make four, for instance
// two of each. True also means that there is nothing to test yet or that the circle is fitted
// already. On failure growth is left as it was.
bool VRKPolyBandCircleStrategy::TryWaiting(Growth& growth, GrowingBand& band) {
  if (growth.first._Fitted || growth.first._Chain.Size() + growth.waitingVertices.Size() < 4) return true;
  VRKPolyCircleChain circle = growth.first;
  for (const int vertex : growth.waitingVertices) circle.AddVertex(vertex);
  SimplifyChain(circle._Chain);
  if (!IsCircle(circle)) return false;
  growth.first = std::move(circle);
  // These vertices are in the new chain already. CommitWaiting would add them a second time, so
  // only the seeds are left to it.
  growth.waitingVertices.RemoveAll();
  CommitWaiting(growth, band);
  return true;
}

// Leaves out vertices where the chain goes straight on, and moves its ends to the ends of their straight
// runs.
void VRKPolyBandCircleStrategy::SimplifyChain(VRKRawCollint& chain) const {
  VRKRawCollint straight, neighbours;
  // One neighbour within the chain marks an end of it, two mark an inner vertex.
  for (int& vertex : chain) {
    m_Surface.GetVertexNeighborsOfVertex(vertex, neighbours);
    const VRKRawCollint beside = VRKRawCollint::Intersection(neighbours, chain);
    if (beside.Size() == 1)
      vertex = ExtendStraight(beside[1], vertex);
    else if (beside.Size() == 2 && IsStraight(GetPosition(beside[1]), GetPosition(vertex),
                                              GetPosition(beside[2]), m_Tolerances._AlignExact))
      straight.Append(vertex);
  }
  // Removed only after the loop: if an inner vertex went earlier, the one beside it would have a
  // single neighbour left and be taken for an end.
  chain.Remove(straight);
}

// Both circles need four vertices, except that the first may be a single vertex, the tip of a
// cone. Two or three vertices on the first circle are too few.
bool VRKPolyBandCircleStrategy::IsComplete(const Growth& growth) const {
  const int nbFirst = growth.first._Chain.Size();
  return growth.second._Fitted && growth.second._Chain.Size() >= 4 &&
         ((growth.first._Fitted && nbFirst >= 4) || nbFirst == 1);
}

// Tries each candidate circle on each side with a new band. The first circle is fitted with its
// axis given by the second, so the second is fitted for the last time before its axis is handed on
// and the first is tested.
void VRKPolyBand1CircleStrategy::Grow(const VRKPolyPlanePatch& seed) {
  const VRKRawCollint& outline = seed._BoundaryVertices;
  for (int i = 1; i <= outline.Size(); ++i)
    for (const VRKPolyCircleChain& circle : BuildCandidateCircles(outline[i], GetCorner(outline, i + 1))) {
      GrowingBand band(m_Data);
      Growth growth = Start(outline, i, circle);
      growth.first._Axis = circle._Axis;
      growth.first._AxisOnly = true;
      GrowBothWays(seed, i, growth, band, [&](Growth& g, GrowingBand& b) { GrowAcrossSeeds(seed, g, b); });

      bool isKept = IsCircle(growth.second);
      growth.first._Axis = growth.second._Axis;
      isKept = isKept && IsCircle(growth.first) && IsComplete(growth);
      band.first = std::move(growth.first);
      band.second = std::move(growth.second);
      isKept ? m_Finder.KeepBand(std::move(band)) : m_Finder.DropBand(band);
    }
}

// A step without a seed ends this direction. A step with an apex has taken a triangle whose apex
// may belong to either circle, and the next step has to decide.
void VRKPolyBand1CircleStrategy::GrowAcrossSeeds(const VRKPolyPlanePatch& seed, Growth& growth,
                                                 GrowingBand& band) {
  Step step = TakeNext(seed, growth, band);
  while (step.seed)
    step = step.apex != 0 ? TakeNextWithApex(step, growth, band) : TakeNext(*step.seed, growth, band);
}

VRKPolyBand1CircleStrategy::Step VRKPolyBand1CircleStrategy::TakeNext(const VRKPolyPlanePatch& seed,
                                                                      Growth& growth, GrowingBand& band) {
  const VRKPolyPlanePatch* next = FindNext(seed, growth);
  if (!next) return {};
  const bool isQuadrangle = next->_BoundaryVertices.Size() == 4;
  const Step step = isQuadrangle ? StepQuad(*next, growth, band) : StepTriangle(*next, growth, band);
  if (step.seed && step.apex == 0 && !TryWaiting(growth, band)) return {};
  return step;
}

// The apex goes to the side from which the band can grow on, the second one first. At the end of a strip it
// stays on the second circle.
VRKPolyBand1CircleStrategy::Step VRKPolyBand1CircleStrategy::TakeNextWithApex(const Step& step,
                                                                              Growth& growth,
                                                                              GrowingBand& band) {
  // Each trial changes the rung and the chains, so growth is put back from this copy before the
  // next one.
  const Growth undecided = growth;
  growth.rung.second = step.apex;
  growth.second.AddVertex(step.apex);
  if (const Step next = TakeNext(*step.seed, growth, band); next.seed) return next;
  growth = undecided;
  growth.rung.first = step.apex;
  growth.first.AddVertex(step.apex);
  if (const Step next = TakeNext(*step.seed, growth, band); next.seed) return next;
  growth = undecided;
  growth.second.AddVertex(step.apex);
  return {};
}

// Takes a quadrangle when both of its far corners, moved to the ends of their straight runs, fit
// their circles. A tip is tried first, since there both far corners belong to the second circle.
VRKPolyBand1CircleStrategy::Step VRKPolyBand1CircleStrategy::StepQuad(const VRKPolyPlanePatch& next,
                                                                      Growth& growth, GrowingBand& band) {
  const Rung opposite = GetOppositeSide(next._BoundaryVertices, growth.rung);
  if (const Step step = StepRoundTip(next, opposite, growth, band); step.seed) return step;
  const Rung end{ExtendStraight(growth.rung.second, opposite.second),
                 ExtendStraight(growth.rung.first, opposite.first)};
  auto second = TryAddVertex(growth.second, end.second);
  auto first = second ? TryAddVertex(growth.first, end.first) : std::nullopt;
  if (!first) return {};
  CommitWaiting(growth, band);
  m_Finder.AddSeedToBand(next.GetId(), band);
  // The trial chain was copied before CommitWaiting and lacks the vertices that waited, so it may
  // replace the first chain only when that was fitted.
  if (growth.first._Fitted)
    growth.first = std::move(*first);
  else
    growth.first.AddVertex(end.first);  // after those that waited
  growth.second = std::move(*second);
  growth.first._Axis = growth.second._Axis;
  growth.rung = end;
  return {&next, 0};
}

// Two triangles at the tip of a cone that are nearly in one plane make a quadrangle with three corners on the
// circle.
VRKPolyBand1CircleStrategy::Step VRKPolyBand1CircleStrategy::StepRoundTip(const VRKPolyPlanePatch& next,
                                                                          const Rung& opposite,
                                                                          Growth& growth, GrowingBand& band) {
  // For a quadrangle 7, 8, 9, 10 with tip 10 and the rung from 7 to 10, the second chain takes 8
  // and then 9. The rung then runs from 9 to 10, with the tip unchanged.
  if (growth.first._Chain.Size() != 1 || growth.waitingSeeds.Size() > 0) return {};
  const auto middle = TryAddVertex(growth.second, opposite.second);
  auto second = middle ? TryAddVertex(*middle, opposite.first) : std::nullopt;
  if (!second) return {};
  m_Finder.AddSeedToBand(next.GetId(), band);
  growth.second = std::move(*second);
  growth.rung.second = opposite.first;
  return {&next, 0};
}

// Tries the apex on both circles. If only one accepts it, the rung moves along that one; if both
// do, rung and chains stay as they are and the apex is returned for TakeNextWithApex.
VRKPolyBand1CircleStrategy::Step VRKPolyBand1CircleStrategy::StepTriangle(const VRKPolyPlanePatch& next,
                                                                          Growth& growth, GrowingBand& band) {
  const int apex = GetThirdVertex(next._BoundaryVertices, growth.rung);
  const int onFirst = ExtendStraight(growth.rung.first, apex);
  auto second = TryAddVertex(growth.second, ExtendStraight(growth.rung.second, apex));
  auto first = TryAddVertex(growth.first, onFirst);
  if (!growth.first._Fitted) {
    // Without a fitted first circle nothing can confirm an apex that is off the second one. The
    // triangle waits, but the rung moves on so that growth can collect more vertices.
    if (!second) {
      growth.waitingSeeds.Append(next.GetId());
      growth.waitingVertices.Append(onFirst);
      growth.rung.first = apex;
      return {&next, 0};
    }
    // A first circle that is not fitted cannot refuse the apex, so the step counts as undecided.
    first = growth.first;
  }
  if (!first && !second) return {};
  if (first && second) CommitWaiting(growth, band);
  m_Finder.AddSeedToBand(next.GetId(), band);
  if (first && second) return {&next, apex};
  if (second) {
    growth.rung.second = apex;
    growth.second = std::move(*second);
    growth.first._Axis = growth.second._Axis;
  } else {
    growth.rung.first = apex;
    growth.first = std::move(*first);
  }
  return {&next, 0};
}

// Here the first circle has an axis of its own, and so it is fitted without regard to the second.
void VRKPolyBand2CirclesStrategy::Grow(const VRKPolyPlanePatch& seed) {
  const VRKRawCollint& outline = seed._BoundaryVertices;
  for (int i = 1; i <= outline.Size(); ++i)
    for (const VRKPolyCircleChain& circle : BuildCandidateCircles(outline[i], GetCorner(outline, i + 1))) {
      GrowingBand band(m_Data);
      Growth growth = Start(outline, i, circle);
      GrowBothWays(seed, i, growth, band, [&](Growth& g, GrowingBand& b) { GrowAcrossSeeds(seed, g, b); });

      const bool isKept = IsCircle(growth.first) && IsCircle(growth.second) && IsComplete(growth);
      band.first = std::move(growth.first);
      band.second = std::move(growth.second);
      isKept ? m_Finder.KeepBand(std::move(band)) : m_Finder.DropBand(band);
    }
}

void VRKPolyBand2CirclesStrategy::GrowAcrossSeeds(const VRKPolyPlanePatch& seed, Growth& growth,
                                                  GrowingBand& band) {
  const VRKPolyPlanePatch* next = &seed;
  while ((next = FindNext(*next, growth))) {
    const bool hasGrown = next->_BoundaryVertices.Size() == 4 ? StepQuad(*next, growth, band)
                                                              : StepTriangle(*next, growth, band);
    if (!hasGrown || !TryWaiting(growth, band)) return;
    // TryWaiting also returns true when there are too few vertices for a test. What waits is then
    // accepted at once, so nothing waits for longer than one step.
    CommitWaiting(growth, band);
    // Quadrangles add to the first chain untested. This stops a bad one at 8, 16 or 32 vertices,
    // long before the last test in Grow.
    if (!MayBeCircle(growth.first)) return;
  }
}

bool VRKPolyBand2CirclesStrategy::StepQuad(const VRKPolyPlanePatch& next, Growth& growth, GrowingBand& band) {
  const Rung end = GetOppositeSide(next._BoundaryVertices, growth.rung);
  auto second = TryAddVertex(growth.second, ExtendStraight(growth.rung.second, end.second));
  if (!second) return false;
  CommitWaiting(growth, band);
  m_Finder.AddSeedToBand(next.GetId(), band);
  growth.second = std::move(*second);
  growth.first.AddVertex(end.first);  // tested when the band is complete
  growth.rung = end;
  return true;
}

// The second circle has precedence: an apex that fits it is never tried on the first, so no step
// stays undecided here.
bool VRKPolyBand2CirclesStrategy::StepTriangle(const VRKPolyPlanePatch& next, Growth& growth,
                                               GrowingBand& band) {
  const int apex = GetThirdVertex(next._BoundaryVertices, growth.rung);
  if (auto second = TryAddVertex(growth.second, ExtendStraight(growth.rung.second, apex))) {
    CommitWaiting(growth, band);
    m_Finder.AddSeedToBand(next.GetId(), band);
    growth.rung.second = apex;
    growth.second = std::move(*second);
    return true;
  }
  const int onFirst = ExtendStraight(growth.rung.first, apex);
  if (growth.first._Fitted) {
    auto first = TryAddVertex(growth.first, onFirst);
    if (!first) return false;
    m_Finder.AddSeedToBand(next.GetId(), band);
    growth.first = std::move(*first);
  } else {
    growth.waitingSeeds.Append(next.GetId());
    // If the straight run goes on beyond the apex, the apex is no corner of the circle and stays
    // out of the chain, though its triangle still waits.
    if (onFirst == apex) growth.waitingVertices.Append(apex);
  }
  growth.rung.first = apex;
  return true;
}
