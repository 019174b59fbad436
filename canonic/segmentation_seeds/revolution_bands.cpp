/*
 * Grows bands of two rows of vertices from a seed triangle, both rows fitted as circles round one
 * axis. Grow puts each corner in turn on the first row, FindWalks collects ways to either side,
 * and TryBand fits a compatible pair of walks before it claims their seeds and extends both ends.
 * The state carries the circles, the sums of normals that give the axis, and the vertices whose
 * row is still open. Its orientation must be set before a side is filled or extended, since it
 * selects the end at which the rows grow.
 */
#include "segmentation_seeds/revolution_bands.h"

#include "kernels/canonic_form.h"
#include "math/matrix.h"

namespace {

bool IsNearer(const VRKMathPoint& p, const VRKPolyCircleChain& circle, const VRKPolyCircleChain& other) {
  // Measures to the planes of the circles, not to the circles: with planes at heights 0 and 10, a
  // point at height 3 is nearer to the first, 3 against 7. A tie gives false, so GetNearer then
  // answers with the second.
  return GetDistance(PlaneValues{other._Centre, other._Axis}, p) >
         GetDistance(PlaneValues{circle._Centre, circle._Axis}, p);
}

}  // namespace

void VRKPolyRevolBandState::AddNormal(const VRKPolyPlanePatch& seed) {
  for (const int vertex : seed._BoundaryVertices) {
    // The corners of a new seed came last.
    const auto found = std::find_if(m_Corners.rbegin(), m_Corners.rend(),
                                    [&](const Corner& corner) { return corner.vertex == vertex; });
    if (found == m_Corners.rend())
      m_Corners.push_back({vertex, GetAxis(seed._Form)});
    else
      found->normalSum += GetAxis(seed._Form);
  }
}

void VRKPolyRevolBandState::SetOrientation(int orientation) {
  first.SetOrientation(orientation);
  second.SetOrientation(orientation);
  m_Pending.RemoveAll();
}

const VRKPolyCircleChain& VRKPolyRevolBandState::GetNearer(const VRKMathPoint& p) const {
  return IsNearer(p, first, second) ? first : second;
}

bool VRKPolyRevolBandState::FitRevolution(const VRKPolyCanonicTolerances& tolerances) {
  // Sums the outer products of the mean normals; the axis is the direction in which they have the
  // least share. Normals (1,0,0) and (0,1,0) give diag(1,1,0), whose smallest eigenvalue, 0,
  // belongs to z.
  VRKMathNxNFullSymMatrix<3> normals;
  for (const Corner& corner : m_Corners) {
    const Eigen::Vector3d normal = ToEigen(corner.normalSum.Normalized());
    normals += normal * normal.transpose();
  }
  const VRKMathVector axis = ToVector(normals.EvalEigenVal().vectors.col(0));

  // Works on copies, so that a failed fit of either circle leaves the state as it was. The first
  // call from TryBand has nothing pending, so vertices are sorted by plane only after both circles
  // have been fitted once.
  VRKPolyCircleChain firstFit = first, secondFit = second;
  firstFit.SetCentreToCentroid();
  secondFit.SetCentreToCentroid();
  for (const int vertex : m_Pending) {
    VRKMathPoint p;
    m_Data.GetVertexPosition(vertex, p);
    (IsNearer(p, secondFit, firstFit) ? secondFit : firstFit).AddVertex(vertex);
  }
  for (VRKPolyCircleChain* circle : {&secondFit, &firstFit}) {
    circle->_Axis = axis;
    circle->_AxisOnly = true;
    bool ok = false;
    circle->Fit(tolerances, ok);
    if (!ok) return false;
  }
  firstFit._Chain = first._Chain;  // pending vertices helped to fit, but wait for their side
  secondFit._Chain = second._Chain;
  first = firstFit;
  second = secondFit;
  return true;
}

bool VRKPolyRevolBandState::TryPendingVertex(int vertex, const VRKPolyCanonicTolerances& tolerances) {
  VRKMathPoint p, q;
  m_Data.GetVertexPosition(vertex, p);
  const auto isEdgeWithin = [&](int end) {
    m_Data.GetVertexPosition(end, q);
    return GetNearer(Lerp(p, q, 0.5)).DistanceToEdgeMiddle(end, vertex) <= tolerances._Sag;
  };
  const bool isOnCircle = GetNearer(p).DistanceToVertex(vertex) <= tolerances._Exact &&
                          isEdgeWithin(first.GetLastVertex()) && isEdgeWithin(second.GetLastVertex());
  // Appended first because FitRevolution reads the pending list, and taken out again if the fit
  // fails. A vertex that already suits the circles causes no new fit.
  m_Pending.Append(vertex);
  if (isOnCircle || FitRevolution(tolerances)) return true;
  m_Pending.Remove({vertex});
  return false;
}

void VRKPolyRevolBandState::MovePending(int vertex, VRKPolyCircleChain& circle) {
  if (m_Pending.Locate(vertex) == 0) return;
  m_Pending.Remove({vertex});
  circle.AddVertex(vertex);
}

void VRKPolyBandRevolStrategy::Grow(const VRKPolyPlanePatch& seed) {
  const VRKRawCollint& outline = seed._BoundaryVertices;
  if (outline.Size() != 3) return;
  for (int i = 1; i <= 3; ++i) {
    const int a = outline[i], b = GetCorner(outline, i + 1), c = GetCorner(outline, i + 2);
    // In braces a Rung has the vertex of the second row ahead of that of the first: b and c stand
    // on the second row, a on the first.
    const std::vector<Walk> left = FindWalks(seed, {b, a});
    if (left.empty()) continue;
    const std::vector<Walk> right = FindWalks(seed, {c, a});
    for (const Walk& l : left)
      for (const Walk& r : right)
        if (GoesOn(l.first[1], a, r.first[1]) && GoesOn(l.second[1], b, c) && GoesOn(r.second[1], c, b) &&
            AreCompatible(l, r))
          TryBand(seed, i, l, r);
  }
}

// One row goes on by one vertex, the other by any number that face it. More than a few can only be a fan
// round the tip of a cone.
std::vector<VRKPolyBandRevolStrategy::Walk> VRKPolyBandRevolStrategy::FindWalks(const VRKPolyPlanePatch& seed,
                                                                                const Rung& start) const {
  constexpr int kMostFacing = 8;
  std::vector<Walk> walks;
  for (const bool isFirstLong : {false, true}) {
    Walk walk;
    VRKRawCollint& longRow = isFirstLong ? walk.first : walk.second;
    VRKRawCollint& shortRow = isFirstLong ? walk.second : walk.first;
    Rung rung = start;
    const VRKPolyPlanePatch* current = &seed;
    while (longRow.Size() < kMostFacing) {
      const VRKPolyPlanePatch* next = FindSeedAcrossEdge(*current, rung);
      if (!next || next == &seed || next->_BoundaryVertices.Size() != 3) break;
      if (std::find(walk.seeds.begin(), walk.seeds.end(), next) != walk.seeds.end()) break;
      const int apex = GetThirdVertex(next->_BoundaryVertices, rung);
      walk.seeds.push_back(next);
      // Each further apex is first put on the short row, which completes a walk, and then on the
      // long one to go on. With the second row long, apexes x, y, z give second {x} with first
      // {y}, then second {x, y} with first {z}. The limit of 8 allows 7 walks per pass.
      if (longRow.Size() > 0) {
        shortRow = {apex};
        walks.push_back(walk);
        shortRow.RemoveAll();
      }
      longRow.Append(apex);
      (isFirstLong ? rung.first : rung.second) = apex;
      current = next;
    }
  }
  return walks;
}

// A row that turns by a right angle or more at a vertex is no circle within any sensible Sag.
bool VRKPolyBandRevolStrategy::GoesOn(int before, int vertex, int after) const {
  const VRKMathPoint p = GetPosition(vertex);
  return Dot(GetPosition(before) - p, GetPosition(after) - p) < 0;
}

bool VRKPolyBandRevolStrategy::AreCompatible(const Walk& left, const Walk& right) const {
  const auto areFree = [&](const Walk& walk) {
    return std::all_of(walk.seeds.begin(), walk.seeds.end(), [&](const VRKPolyPlanePatch* seed) {
      return m_Finder.IsSeedAvailable(seed->GetId());
    });
  };
  // FindWalks checks neither whether a seed is free nor whether the walk to the other side took it
  // too, so both are settled here.
  for (const VRKPolyPlanePatch* seed : right.seeds)
    if (std::find(left.seeds.begin(), left.seeds.end(), seed) != left.seeds.end()) return false;
  const std::array ends{left.first[1], left.second[1], right.first[1], right.second[1]};
  for (std::size_t i = 0; i < ends.size(); ++i)
    for (std::size_t j = 0; j < i; ++j)
      if (ends[i] == ends[j]) return false;
  return areFree(left) && areFree(right);
}

void VRKPolyBandRevolStrategy::TryBand(const VRKPolyPlanePatch& seed, int corner, const Walk& left,
                                       const Walk& right) {
  const VRKRawCollint& outline = seed._BoundaryVertices;
  VRKPolyRevolBandState state(m_Data);
  state.first._Chain = {outline[corner]};
  state.second._Chain = {GetCorner(outline, corner + 1), GetCorner(outline, corner + 2)};
  state.AddNormal(seed);
  for (const Walk* walk : {&left, &right}) {
    state.SetOrientation(walk == &left ? 1 : 0);
    for (const int vertex : walk->first) state.first.AddVertex(vertex);
    for (const int vertex : walk->second) state.second.AddVertex(vertex);
    for (const VRKPolyPlanePatch* passed : walk->seeds) state.AddNormal(*passed);
  }
  // No seed is claimed before this fit, so a pair of walks that fails leaves them free for the
  // next.
  if (!state.FitRevolution(m_Tolerances)) return;

  GrowingBand band(m_Data);
  m_Finder.AddSeedToBand(seed.GetId(), band);
  for (const Walk* walk : {&left, &right})
    for (const VRKPolyPlanePatch* passed : walk->seeds) m_Finder.AddSeedToBand(passed->GetId(), band);
  for (const Walk* walk : {&left, &right}) {
    state.SetOrientation(walk == &left ? 1 : 0);
    Extend(*walk->seeds.back(), state, band);
  }
  band.first = state.first;
  band.second = state.second;
  band.isRevolution = true;
  // A start with one vertex added to each row on each side has 1 + 2 = 3 on the first row and 2 +
  // 2 = 4 on the second, so it is kept only if the first row gains another.
  const bool isKept = band.first._Chain.Size() >= 4 && band.second._Chain.Size() >= 4;
  isKept ? m_Finder.KeepBand(std::move(band)) : m_Finder.DropBand(band);
}

VRKPolyBandRevolStrategy::Step VRKPolyBandRevolStrategy::ExtendStep(const VRKPolyPlanePatch& seed,
                                                                    const Rung& rung,
                                                                    VRKPolyRevolBandState& state) const {
  const VRKPolyPlanePatch* next = FindSeedAcrossEdge(seed, rung);
  if (!next) return {};
  Step step{next, {GetThirdVertex(next->_BoundaryVertices, rung), 0}};
  if (next->_BoundaryVertices.Size() == 4) step.end = GetOppositeSide(next->_BoundaryVertices, rung);
  for (const int vertex : {step.end.second, step.end.first})
    if (vertex != 0 && !state.TryPendingVertex(vertex, m_Tolerances)) return {};
  // Comes after the vertices are accepted: a refit in TryPendingVertex uses the normals of earlier
  // seeds alone.
  state.AddNormal(*next);
  return step;
}

void VRKPolyBandRevolStrategy::Extend(const VRKPolyPlanePatch& end, VRKPolyRevolBandState& state,
                                      GrowingBand& band) {
  Rung rung{state.second.GetLastVertex(), state.first.GetLastVertex()};
  Step step = ExtendStep(end, rung, state);
  while (step.seed) {
    const VRKPolyPlanePatch& joined = *step.seed;
    m_Finder.AddSeedToBand(joined.GetId(), band);
    if (step.end.first != 0) {
      state.MovePending(step.end.second, state.second);
      state.MovePending(step.end.first, state.first);
      rung = step.end;
      step = ExtendStep(joined, rung, state);
      continue;
    }
    // The apex belongs to the row from which the band can go on.
    const int apex = step.end.second;
    // With 7 last on the second row, 3 on the first and apex 9, the edge 9–3 is tried first; if a
    // seed follows there, 9 joins the second row. Otherwise 7–9 is tried, and 9 joins the first.
    // If neither leads on, the triangle stays in the band and its apex joins no row.
    step = ExtendStep(joined, {apex, rung.first}, state);
    if (step.seed) {
      state.MovePending(apex, state.second);
      rung.second = apex;
      continue;
    }
    step = ExtendStep(joined, {rung.second, apex}, state);
    if (!step.seed) return;
    state.MovePending(apex, state.first);
    rung.first = apex;
  }
}
