/*
 * Grows regions of a point cloud over its neighbours graph and turns a finished region into the
 * content of a primitive. Per-point tags are the shared state: SEEDED keeps a point out of later
 * seed patches, VISITED and CLOSED serve a single run of GrowForm, and ASSIGNED marks points that
 * a primitive holds. PrepareGrowingRegion must set the tags before a SeedPool is built or a patch
 * is grown. From there a drawn seed gives a small patch, GrowForm extends a region along a plane
 * or cylinder, and SetGrownContent records the result and links it with the primitives beside it.
 */
#include "cloud_primitives/region_growing.h"

#include <algorithm>

#include "system/parallel_collect.h"

void PrepareGrowingRegion(CloudDetection& run) {
  run._Tags.assign(run._Points.size(), 0);
  // Resizing keeps the owners already known and gives added points a null owner, so these count as
  // free below.
  run._PrimitivesInv.resize(run._Points.size());
  for (std::size_t i = 0; i < run._Tags.size(); ++i)
    if (run._PrimitivesInv[i]) run._Tags[i] = CloudDetection::TAG_SEEDED | CloudDetection::TAG_ASSIGNED;
}

// The pool is a snapshot of the tags at this moment. Points seeded later stay in it; when one is
// drawn, the patch functions see its tag and return an empty patch.
SeedPool::SeedPool(const CloudDetection& run) {
  for (int point = 0; point < run.NbOfVertices(); ++point)
    if (!(run._Tags[point] & CloudDetection::TAG_SEEDED)) m_Points.push_back(point);
}

std::optional<int> SeedPool::Draw(std::mt19937& random) {
  if (m_Points.empty()) return std::nullopt;
  const auto size = static_cast<double>(m_Points.size());
  // A value of 0.73 with 5 points gives 3.65, hence place 3. The minimum guards the last place in
  // case the product rounds up to the size itself.
  const std::size_t place =
      std::min(static_cast<std::size_t>(DrawUniform(random) * size), m_Points.size() - 1);
  const int seed = m_Points[place];
  // The last point fills the gap, so a draw takes constant time however large the pool is. The
  // order of the rest does not matter, as places are drawn at random.
  m_Points[place] = m_Points.back();
  m_Points.pop_back();
  return seed;
}

double DrawUniform(std::mt19937& random) {
  return std::uniform_real_distribution<double>(0.0, 1.0)(random);
}

namespace {

// Floods the graph from the seed over the points that are not yet seeded and that `accepts` takes.
template <class Accepts>
void GrowPatch(CloudDetection& run, int seed, const Accepts& accepts, std::vector<int>& patch) {
  patch.clear();
  if (run._Tags[seed] & CloudDetection::TAG_SEEDED) return;
  std::vector<int> pending;
  // A point is tagged when it is taken, not when it is popped; otherwise several neighbours could
  // put it on the stack and it would appear in the patch more than once.
  const auto take = [&](int point) {
    run._Tags[point] |= CloudDetection::TAG_SEEDED;
    patch.push_back(point);
    pending.push_back(point);
  };
  take(seed);
  while (!pending.empty()) {
    const int point = pending.back();
    pending.pop_back();
    for (const int neighbor : run._Graph->GetNeighbors(point))
      if (!(run._Tags[neighbor] & CloudDetection::TAG_SEEDED) && accepts(neighbor)) take(neighbor);
  }
}

}  // namespace

// Unlike the other patches this one goes a single step from the seed and tests nothing but the
// tag. The check inside `take` also keeps out a neighbour that is listed twice, or the seed itself
// among its own neighbours.
void GrowMinimalPatch(CloudDetection& run, int seed, std::vector<int>& patch) {
  patch.clear();
  if (run._Tags[seed] & CloudDetection::TAG_SEEDED) return;
  const auto take = [&](int point) {
    if (run._Tags[point] & CloudDetection::TAG_SEEDED) return;
    run._Tags[point] |= CloudDetection::TAG_SEEDED;
    patch.push_back(point);
  };
  take(seed);
  for (const int neighbor : run._Graph->GetNeighbors(seed)) take(neighbor);
}

void GrowPatchGivenNormalAngle(CloudDetection& run, int seed, double angle, std::vector<int>& patch) {
  const double cosine = std::cos(angle / VRKRadianToDegree);
  // Points are compared with the seed, not with the neighbour they are reached from, so the patch
  // cannot drift round a gentle curve. The dot product is a cosine only for normals of unit
  // length. At 60 degrees it must exceed 0.5; a normal that points the opposite way fails.
  const auto isParallel = [&](int point) { return Dot(run._Normals[seed], run._Normals[point]) > cosine; };
  GrowPatch(run, seed, isParallel, patch);
}

void GrowPatchGivenRadius(CloudDetection& run, int seed, double radius, std::vector<int>& patch) {
  // Squares are compared to spare the root. The seed is taken without this test, so a radius of 0
  // yields the seed alone.
  const auto isNear = [&](int point) {
    return run._Points[seed].SquareDistanceTo(run._Points[point]) < radius * radius;
  };
  GrowPatch(run, seed, isNear, patch);
}

namespace {

// A plane turns as it grows, and leaves points behind that would hold it back. Where planes alone are sought
// these do not count; pipes and balls are made of planes that keep them.
bool UpdateForm(const CloudDetection& run, std::span<const int> region,
                std::span<const VRKMathPoint> positions, PlaneValues& plane) {
  // Only a search for planes and nothing else gets past this line; a mode that combines planes
  // with other kinds fits to the whole region.
  if (run._SearchMode != CloudDetection::PLANES) return FitLeastSquarePlaneGeneral(positions, plane);
  std::vector<VRKMathPoint> welcome;
  // The test uses the plane of the former pass, and `positions` must run parallel to `region`.
  // Points left out of the fit stay in the region until KeepWelcome decides with the final plane.
  for (std::size_t i = 0; i < region.size(); ++i)
    if (IsWelcome(run, region[i], plane)) welcome.push_back(positions[i]);
  return FitLeastSquarePlaneGeneral(welcome, plane);
}

bool UpdateForm(const CloudDetection& run, std::span<const int> region, std::span<const VRKMathPoint>,
                CylinderValues& cylinder) {
  OrientedPoints points;
  points.Append(run, region);
  return FitLeastSquareCylinder(run, points, cylinder);
}

// Adds what can be reached from the front; false when that is nothing. A point all of whose neighbours are
// taken can add nothing in a later pass either, whatever the form is then: it leaves the front.
template <class Form>
bool GrowOnce(CloudDetection& run, const Form& form, std::vector<int>& region, std::vector<int>& front) {
  constexpr int kTaken = CloudDetection::TAG_VISITED | CloudDetection::TAG_ASSIGNED;
  const std::size_t formerSize = region.size();
  // Points welcomed during the pass are pushed here as well, so one pass floods as far as the
  // given form reaches.
  std::vector<int> pending = front;
  while (!pending.empty()) {
    const int point = pending.back();
    pending.pop_back();
    bool isClosed = true;
    for (const int neighbor : run._Graph->GetNeighbors(point)) {
      if (run._Tags[neighbor] & kTaken) continue;
      if (IsWelcome(run, neighbor, form)) {
        run._Tags[neighbor] |= CloudDetection::TAG_VISITED;
        region.push_back(neighbor);
        pending.push_back(neighbor);
      } else {
        // A refused neighbour may suit the form after the next fit, so this point has to stay in
        // the front.
        isClosed = false;
      }
    }
    if (isClosed) run._Tags[point] |= CloudDetection::TAG_CLOSED;
  }
  front.insert(front.end(), region.begin() + static_cast<std::ptrdiff_t>(formerSize), region.end());
  std::erase_if(front, [&](int point) { return (run._Tags[point] & CloudDetection::TAG_CLOSED) != 0; });
  return region.size() > formerSize;
}

// Points that the final form no longer takes leave; the last one fills the gap.
template <class Form>
void KeepWelcome(const CloudDetection& run, const Form& form, std::vector<int>& region) {
  for (std::size_t i = 0; i < region.size();) {
    if (IsWelcome(run, region[i], form)) {
      ++i;
    } else {
      region[i] = region.back();
      region.pop_back();
    }
  }
}

}  // namespace

template <class Form>
bool GrowForm(CloudDetection& run, std::vector<int>& region, Form& form, bool update) {
  constexpr std::size_t kFewest = 11;
  // The longest pipes take 23. In clutter, as the crown of a tree, a form would wander for hundreds, each
  // with a fit to all that it has swept over.
  constexpr int kMostPasses = 30;
  // Without this mark the flood would add the region's own starting points a second time.
  for (const int point : region) run._Tags[point] |= CloudDetection::TAG_VISITED;
  std::vector<int> front = region;
  std::vector<VRKMathPoint> positions;  // of the region
  bool isFitted = true;
  // `update` is tested after GrowOnce, so a fixed form still gets its one full pass. With updates
  // the loop ends without another fit as soon as a pass adds nothing.
  for (int pass = 0; pass < kMostPasses && isFitted && GrowOnce(run, form, region, front) && update; ++pass) {
    // During the passes the region grows only at its end, so the positions already stored stay
    // valid and just the new ones are added.
    for (std::size_t i = positions.size(); i < region.size(); ++i)
      positions.push_back(run._Points[region[i]]);
    isFitted = UpdateForm(run, region, positions, form);
  }
  // Cleared before any return, so that a failed region leaves its points free for others. The
  // SEEDED tag is left as it was.
  for (const int point : region)
    run._Tags[point] &= ~(CloudDetection::TAG_VISITED | CloudDetection::TAG_CLOSED);
  if (!isFitted) return false;
  KeepWelcome(run, form, region);
  if (region.size() < kFewest) return false;
  // KeepWelcome may have removed points that shaped the last fit, so the form is fitted once more
  // to those that remain.
  return !update || UpdateForm(run, region, GetPositions(run, region), form);
}

// The template is defined in this source file, so other files can link only against the forms
// instantiated here.
template bool GrowForm(CloudDetection&, std::vector<int>&, PlaneValues&, bool);
template bool GrowForm(CloudDetection&, std::vector<int>&, CylinderValues&, bool);

AbstractPrimitive::Set GetAdjacentPrimitives(const CloudDetection& run, std::span<const int> region,
                                             const AbstractPrimitive* self) {
  using Owners = std::vector<AbstractPrimitive*>;
  const auto collect = [&](int i, Owners& owners) {
    for (const int neighbor : run._Graph->GetNeighbors(region[i])) {
      AbstractPrimitive* owner = run._PrimitivesInv[neighbor];
      // Comparing with the last entry drops only runs of the same owner: A, A, B, A becomes A, B,
      // A. The set built at the end removes the remaining repeats.
      if (owner && owner != self && (owners.empty() || owners.back() != owner)) owners.push_back(owner);
    }
  };
  const Owners owners = VRKParallelCollect<AbstractPrimitive*>(0, static_cast<int>(region.size()), collect);
  return {owners.begin(), owners.end()};
}

void SetGrownContent(CloudDetection& run, AbstractPrimitive& primitive, std::vector<int> region) {
  for (const int point : region) run._Tags[point] = CloudDetection::TAG_SEEDED | CloudDetection::TAG_ASSIGNED;
  SetContent(run, primitive, std::move(region));
  // This reads the content that SetContent has just been given, so it must come after it. The loop
  // below enters the link on the other side too, which keeps the neighbour relation mutual.
  primitive._Neighbors = GetAdjacentPrimitives(run, primitive._Content, &primitive);
  for (AbstractPrimitive* neighbor : primitive._Neighbors) neighbor->_Neighbors.insert(&primitive);
}
