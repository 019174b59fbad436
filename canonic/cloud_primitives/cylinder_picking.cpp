#include <algorithm>
#include <variant>

#include "cloud_primitives/adjacency.h"
#include "cloud_primitives/first_planes.h"
#include "cloud_primitives/flat_faces.h"
#include "cloud_primitives/picking.h"
#include "cloud_primitives/region_growing.h"
#include "cloud_primitives/two_plane_forms.h"
#include "kernels/folded_angle.h"
#include "kernels/imposed_fits.h"
#include "mesh_tools/facet_sets.h"
#include "system/output.h"

namespace {

constexpr std::size_t kEnoughToFit = 5000;  // points

// Grows a tube from the plane that owns the picked point.
class CylinderPick {
 public:
  CylinderPick(CloudDetection& run, PlanePrimitive& plane) : m_Run(run), m_Plane(plane) {}

  bool detect_adjacent_planes_for_one_cylinder();
  void convergence_one_cylinder();
  void propagation_cylinder_by_neighborhood();
  bool IsPlausible(int seed) const;
  PickedForm Measure() const;

 private:
  double GetDistanceOf(int point) const { return GetDistance(m_Cylinder, m_Run._Points[point]); }
  bool IsOnCylinder(int point) const { return GetDistanceOf(point) <= m_Run._ParamToleranceOnVertices; }
  std::vector<int> Filter(std::span<const int> points) const {
    std::vector<int> kept;
    std::copy_if(points.begin(), points.end(), std::back_inserter(kept),
                 [&](int i) { return IsOnCylinder(i); });
    return kept;
  }
  bool HasMostOf(std::span<const int> points, double share) const {
    return static_cast<double>(Filter(points).size()) > share * static_cast<double>(points.size());
  }
  bool FindTouchingPartner(std::span<PlanePrimitive* const> neighbors);
  bool FindPartnerByDistance();
  std::vector<PlanePrimitive*> FindUnknownPlanesAround(const PlanePrimitive& plane,
                                                       const AbstractPrimitive::Set& known) const;
  void Refit(std::span<const int> points);
  bool RefineTube();
  std::vector<int> FindPointsAround(std::span<const int> added, std::vector<char>& isKnown) const;

  CloudDetection& m_Run;
  PlanePrimitive& m_Plane;
  PlanePrimitive* m_Partner = nullptr;       // makes the first cylinder with the plane
  std::vector<PlanePrimitive*> m_OnTheSame;  // other neighbours on it
  CylinderValues m_Cylinder;
  TubePrimitive* m_Tube = nullptr;
};

double GetLargestExtent(const CloudDetection& run, std::span<const int> points) {
  const VRKMathBox box = GetBoxOfPoints(GetPositions(run, points));
  const VRKMathVector extent = box.GetHighLimit() - box.GetLowLimit();
  return std::max({extent.x, extent.y, extent.z});
}

std::vector<int> Join(const AbstractPrimitive& a, const AbstractPrimitive& b) {
  std::vector<int> points = a._Content;
  points.insert(points.end(), b._Content.begin(), b._Content.end());
  return points;
}

// The largest neighbour that forms a cylinder with the plane, no wider than both together.
bool CylinderPick::FindTouchingPartner(std::span<PlanePrimitive* const> neighbors) {
  constexpr double kMost = 0.5;
  CylinderValues best;
  for (PlanePrimitive* neighbor : neighbors) {
    const auto cylinder = RansacCylinder(m_Plane._Plane, neighbor->_Plane);
    if (!cylinder || cylinder->radius > GetLargestExtent(m_Run, Join(m_Plane, *neighbor))) continue;
    m_Cylinder = *cylinder;
    if ((m_Partner && neighbor->_Content.size() <= m_Partner->_Content.size()) ||
        !HasMostOf(Join(m_Plane, *neighbor), kMost))
      continue;
    m_Partner = neighbor;
    best = *cylinder;
  }
  m_Cylinder = best;
  return m_Partner != nullptr;
}

// A plane in line with this one, nearly parallel: both are strips along the pipe.
bool CylinderPick::FindPartnerByDistance() {
  // In degrees, no half turn: a strip farther round the pipe says nothing of its axis.
  double smallestAngle = 3.14;
  for (PlanePrimitive* plane :
       Select<PlanePrimitive>(compute_the_nearest_neighbors_by_distance(m_Run, m_Plane))) {
    const double angle = FoldedAngle(plane->_Plane.normal, m_Plane._Plane.normal);
    if (angle >= smallestAngle) continue;
    smallestAngle = angle;
    m_Partner = plane;
  }
  if (!m_Partner) return false;
  const VRKMathPoint &origin1 = m_Plane._Plane.origin, &origin2 = m_Partner->_Plane.origin;
  const VRKMathPoint middle = Lerp(origin1, origin2, 0.5);
  const VRKMathVector axis = (origin2 - origin1).Normalized();
  m_Cylinder = {middle, axis, GetMeanDistanceToLine(m_Run, Join(m_Plane, *m_Partner), middle, axis)};
  return axis != VRKMathVector{};
}

// Fits the cylinder to the points. It stays when that fails.
void CylinderPick::Refit(std::span<const int> points) {
  constexpr int kNbIterations = 10000;
  const std::vector<VRKMathPoint> positions = DropStrays(
      GetPositions(m_Run, TakeAtMost(kEnoughToFit, points)), m_Cylinder, m_Run._ParamToleranceOnVertices);
  RefineCylinder(m_Run, positions, kNbIterations, m_Cylinder);
}

bool CylinderPick::detect_adjacent_planes_for_one_cylinder() {
  constexpr double kNearlyAll = 0.75;
  const std::vector<PlanePrimitive*> neighbors = Select<PlanePrimitive>(GetNeighbors(m_Plane));
  if (!FindTouchingPartner(neighbors) && !FindPartnerByDistance()) return false;
  Refit(Join(m_Plane, *m_Partner));
  for (PlanePrimitive* neighbor : neighbors)
    if (neighbor != m_Partner && HasMostOf(neighbor->_Content, kNearlyAll)) m_OnTheSame.push_back(neighbor);
  return true;
}

// What compute_the_nearest_neighbors_by_distance gives, without those that are known: of a pipe round the
// scanner the room of each plane holds nearly the whole cloud, but few planes that are not known yet.
std::vector<PlanePrimitive*> CylinderPick::FindUnknownPlanesAround(
    const PlanePrimitive& plane, const AbstractPrimitive::Set& known) const {
  if (!SearchesByDistance(m_Run)) return {};
  const SphereValues surroundings = GetSurroundings(m_Run, plane);
  std::vector<PlanePrimitive*> around = m_Run._Primitives.GetAll<PlanePrimitive>();
  std::erase_if(around, [&](PlanePrimitive* other) {
    return known.contains(other) || std::ranges::none_of(other->_Content, [&](int point) {
             return m_Run._Points[point].DistanceTo(surroundings.centre) <= surroundings.radius;
           });
  });
  return around;
}

// Makes a tube of the two planes and of what lies on their cylinder in the planes beyond.
void CylinderPick::convergence_one_cylinder() {
  constexpr double kWorthFollowing = 0.05;
  std::vector<int> points = Join(m_Plane, *m_Partner);
  AbstractPrimitive::Set known{&m_Plane, m_Partner};
  std::vector<PlanePrimitive*> pending;
  const auto push = [&](std::span<PlanePrimitive* const> planes) {
    for (PlanePrimitive* plane : planes)
      if (known.insert(plane).second) pending.push_back(plane);
  };
  push(m_OnTheSame);
  for (std::size_t next = 0; next < pending.size(); ++next) {
    const PlanePrimitive& plane = *pending[next];
    const std::vector<int> fitting = Filter(plane._Content);
    points.insert(points.end(), fitting.begin(), fitting.end());
    if (static_cast<double>(fitting.size()) < kWorthFollowing * static_cast<double>(plane._Content.size()))
      continue;
    const std::size_t formerSize = pending.size();
    push(Select<PlanePrimitive>(GetNeighbors(plane)));
    if (pending.size() == formerSize) push(FindUnknownPlanesAround(plane, known));
  }
  m_Tube = &m_Run._Primitives.Insert(std::make_unique<TubePrimitive>());
  m_Tube->_State = AbstractPrimitive::TUBE_OF_PLANES;
  SetContent(m_Run, *m_Tube, std::move(points));
}

// Fits the cylinder to the tube's points and keeps those that lie on it; false, and all stays, when too many
// do not.
bool CylinderPick::RefineTube() {
  constexpr double kNearlyAll = 0.9;
  const CylinderValues former = m_Cylinder;
  Refit(m_Tube->_Content);
  std::vector<int> kept = Filter(m_Tube->_Content);
  if (static_cast<double>(kept.size()) <= kNearlyAll * static_cast<double>(m_Tube->_Content.size())) {
    m_Cylinder = former;
    return false;
  }
  for (const int point : m_Tube->_Content) m_Run._PrimitivesInv[point] = nullptr;
  SetContent(m_Run, *m_Tube, std::move(kept));
  return true;
}

// Points on the cylinder that primitives near the tube hold, as far as most of a primitive's new points are
// there. Those near its earlier points are neighbours of the tube already.
std::vector<int> CylinderPick::FindPointsAround(std::span<const int> added,
                                                std::vector<char>& isKnown) const {
  constexpr double kMost = 0.5;
  AbstractPrimitive::Set around = GetAdjacentPrimitives(m_Run, added, m_Tube);
  for (const AbstractPrimitive* neighbor : std::vector(around.begin(), around.end()))
    around.insert(neighbor->_Neighbors.begin(), neighbor->_Neighbors.end());
  around.insert(m_Tube->_Neighbors.begin(), m_Tube->_Neighbors.end());
  around.erase(m_Tube);
  for (AbstractPrimitive* neighbor : around) Link(*m_Tube, *neighbor);

  std::vector<int> points;
  for (const AbstractPrimitive* neighbor : around) {
    std::vector<int> unknown;
    for (const int point : neighbor->_Content) {
      if (isKnown[point]) continue;
      isKnown[point] = true;
      unknown.push_back(point);
    }
    const std::vector<int> fitting = Filter(unknown);
    if (static_cast<double>(fitting.size()) > kMost * static_cast<double>(unknown.size()))
      points.insert(points.end(), fitting.begin(), fitting.end());
  }
  return points;
}

void CylinderPick::propagation_cylinder_by_neighborhood() {
  constexpr int kMostRefinements = 20;
  std::vector<char> isKnown(m_Run._Points.size());
  int nbRefinements = 0;
  std::vector<int> added = m_Tube->_Content;
  for (;;) {
    if (nbRefinements <= kMostRefinements && RefineTube()) {
      // A better cylinder may hold points that the former one has refused.
      ++nbRefinements;
      isKnown.assign(isKnown.size(), false);
    } else {
      nbRefinements = kMostRefinements + 1;
    }
    for (const int point : m_Tube->_Content) isKnown[point] = true;
    added = FindPointsAround(added, isKnown);
    if (added.empty()) break;
    m_Tube->_Content.insert(m_Tube->_Content.end(), added.begin(), added.end());
    for (const int point : added) m_Run._PrimitivesInv[point] = m_Tube;
  }
  AddLeftOverPoints(
      m_Run, [&](int point) { return IsOnCylinder(point); }, m_Tube->_Content);
  SetGeometry(m_Run, *m_Tube, m_Cylinder);
}

// Two walls also have a cylinder that touches both, any few points lie near one that is hardly thicker than
// the tolerance, a wall lies on one that is much wider than itself, and the belt of a ball on one as wide.
bool CylinderPick::IsPlausible(int seed) const {
  constexpr double kThinnest = 2;  // radius, in tolerances
  const std::vector<int>& points = m_Tube->_Content;
  const std::vector<VRKMathPoint> onCylinder = GetPositions(m_Run, Filter(points));
  return m_Cylinder.radius > kThinnest * m_Run._ParamToleranceOnVertices && IsOnCylinder(seed) &&
         std::find(points.begin(), points.end(), seed) != points.end() &&
         m_Cylinder.radius <= GetLargestExtent(m_Run, points) &&
         2 * Filter(m_Plane._Content).size() >= m_Plane._Content.size() &&
         !AreRatherOfFlatFaces(onCylinder, m_Cylinder) && !AreRatherOfBall(onCylinder, m_Cylinder);
}

// Keeps the points on the cylinder, and tells how far they lie from it.
PickedForm TakeFitting(CloudDetection& run, std::span<const int> points, const CylinderValues& cylinder) {
  PickedForm picked;
  picked.form = cylinder;
  run._Pick = {};
  auto& [distances, farthest, farthestPoint] = run._Pick;
  double sum = 0;
  for (std::size_t i = 0; i < points.size(); ++i) {
    const double distance = GetDistance(cylinder, run._Points[points[i]]);
    if (distance > run._ParamToleranceOnVertices) continue;
    picked.points.push_back(points[i]);
    sum += distance;
    if (distance <= distances.largest) continue;
    distances.largest = distance;
    farthest = static_cast<int>(i) + 1;
    farthestPoint = run._Points[points[i]];
  }
  const double nbKept = static_cast<double>(picked.points.size());
  distances.mean = nbKept > 0 ? sum / nbKept : 0;
  distances.within = 100 * nbKept / static_cast<double>(points.size());
  return picked;
}

PickedForm CylinderPick::Measure() const {
  PickedForm picked = TakeFitting(m_Run, m_Tube->_Content, m_Cylinder);
  picked.form = CylinderValues{Lerp(m_Tube->_End1, m_Tube->_End2, 0.5), m_Cylinder.axis, m_Cylinder.radius};
  return picked;
}

// A step that failed, as messages name it.
struct Refusal {
  const char* step;
};

std::variant<PickedForm, Refusal> PickFrom(CloudDetection& run, int start, int seed) {
  PlanePrimitive* plane = FindPlaneUnder(run, start);
  if (!plane) return Refusal{""};
  CylinderPick pick(run, *plane);
  if (!pick.detect_adjacent_planes_for_one_cylinder())
    return Refusal{"(detect_adjacent_planes_for_one_cylinder) "};
  pick.convergence_one_cylinder();
  pick.propagation_cylinder_by_neighborhood();
  if (!pick.IsPlausible(seed)) return Refusal{"(create_cylinder_by_picking) "};
  return pick.Measure();
}

// The picked point, and one in each of the largest planes around: noise may have left it without a plane, or
// with one that is too small or too skew to start from. Where a scan is thin there are only such planes
// beside it, but a pipe that is sought is at least so wide that others lie within its smallest radius.
std::vector<int> GetStarts(CloudDetection& run, int seed) {
  constexpr std::size_t kMostPlanes = 3;
  const PlanePrimitive* clicked = FindPlaneUnder(run, seed);
  AbstractPrimitive::Set around =
      clicked ? clicked->_Neighbors : GetAdjacentPrimitives(run, std::array{seed});
  std::vector<int> near;
  run._Tree->FindNeighborsInSphere(run._Points[seed], run._ParamMinRadius, near);
  for (const int point : near)
    if (AbstractPrimitive* owner = run._PrimitivesInv[point]; owner && owner != clicked) around.insert(owner);
  std::vector<PlanePrimitive*> planes = Select<PlanePrimitive>(std::vector(around.begin(), around.end()));
  std::stable_sort(planes.begin(), planes.end(), [](const PlanePrimitive* a, const PlanePrimitive* b) {
    return a->_Content.size() > b->_Content.size();
  });
  std::vector<int> starts{seed};
  for (const PlanePrimitive* plane : std::span(planes).first(std::min(planes.size(), kMostPlanes)))
    starts.push_back(plane->_Content.front());
  return starts;
}

// All is as before the first start.
void TakeBackTubes(CloudDetection& run) {
  for (TubePrimitive* tube : run._Primitives.GetAll<TubePrimitive>()) RemovePrimitive(run, *tube);
  GiveBackToPlanes(run);
}

// Whether it takes most points of the other one and more of its own: that one is a part of it, then.
bool HoldsMore(const CloudDetection& run, const PickedForm& picked, const PickedForm& other) {
  if (picked.points.size() <= other.points.size()) return false;
  std::vector<char> isHeld(run._Points.size());
  for (const int point : picked.points) isHeld[point] = true;
  const auto nbShared =
      std::count_if(other.points.begin(), other.points.end(), [&](int point) { return isHeld[point] != 0; });
  return 2 * nbShared > std::ssize(other.points);
}

bool IsBetter(const CloudDetection& run, const PickedForm& picked, const PickedForm& other) {
  const auto hasSoughtRadius = [&](const PickedForm& pick) {
    return HasSoughtRadius(run, GetSmallestRadius(pick.form));
  };
  if (hasSoughtRadius(picked) != hasSoughtRadius(other)) return hasSoughtRadius(picked);
  return HoldsMore(run, picked, other);
}

// Fits the cylinder with the imposed values to the tube that was found without. Values that are off leave a
// strip of it: none when that is less than half of what lies between its ends, or as good as flat. Beyond
// them a sleeve, or the next pipe after a slight bend, may have been found with the tube.
std::optional<PickedForm> Impose(CloudDetection& run, const ImposedCylinder& imposed, const PickedForm& tube,
                                 int seed) {
  constexpr int kMostFits = 10;
  auto cylinder = std::get<CylinderValues>(tube.form);
  PickedForm picked = tube;
  for (std::size_t fit = 0, size = 0; fit < kMostFits && size != picked.points.size(); ++fit) {
    size = picked.points.size();
    const std::vector<VRKMathPoint> positions = GetPositions(run, TakeAtMost(kEnoughToFit, picked.points));
    const auto fitted = FitCylinder(FitPoints(positions), imposed, cylinder);
    if (!fitted) return std::nullopt;
    cylinder = *fitted;
    picked = TakeFitting(run, tube.points, cylinder);
    if (picked.points.empty()) return std::nullopt;
  }
  const AxialExtent extent = GetAxialExtent(run, picked.points, cylinder);
  const auto nbAbreast = std::ranges::count_if(tube.points, [&](int point) {
    const double place = GetPlaceAlong(run, point, cylinder);
    return place >= extent.low && place <= extent.high;
  });
  if (2 * std::ssize(picked.points) < nbAbreast ||
      std::ranges::find(picked.points, seed) == picked.points.end() ||
      AreRatherOfFlatFaces(GetPositions(run, picked.points), cylinder))
    return std::nullopt;
  cylinder.point += (extent.low + extent.high) / 2 * cylinder.axis;
  picked.form = cylinder;
  return picked;
}

// The largest tube that one of the starts gives, whatever the caller imposes.
std::optional<PickedForm> FindTube(CloudDetection& run, int seed, const char*& firstRefusal) {
  std::optional<PickedForm> best;
  PickStatistics ofBest;
  for (const int start : GetStarts(run, seed)) {
    if (best || firstRefusal) TakeBackTubes(run);
    auto result = PickFrom(run, start, seed);
    if (const auto* refusal = std::get_if<Refusal>(&result)) {
      if (!firstRefusal) firstRefusal = refusal->step;
      continue;
    }
    auto& picked = std::get<PickedForm>(result);
    if (best && !IsBetter(run, picked, *best)) continue;
    best = std::move(picked);
    ofBest = run._Pick;
  }
  run._Pick = ofBest;
  return best;
}

}  // namespace

std::optional<PickedForm> PickCylinder(CloudDetection& run, int seed) {
  const ImposedCylinder imposed{run._Constraints.cylinderAxis, run._Constraints.cylinderRadius,
                                run._Constraints.point};
  const char* refusal = nullptr;
  std::optional<PickedForm> picked = FindTube(run, seed, refusal);
  if (picked && (imposed.axis || imposed.radius || imposed.axisPoint)) {
    picked = Impose(run, imposed, *picked, seed);
    refusal = "(create_cylinder_by_picking) ";
  }
  if (picked) return picked;
  run._Pick = {};
  VRKHVMOutput::GetOut() << " ---- Internal Error Pb for BQV " << refusal << "---- \n";
  return std::nullopt;
}
