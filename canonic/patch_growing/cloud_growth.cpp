#include "patch_growing/cloud_growth.h"

#include "VRKPolySegm_Utilities.h"
#include "cloud_primitives/flat_faces.h"
#include "cloud_primitives/region_fits.h"
#include "kernels/form_judge.h"
#include "kernels/imposed_fits.h"
#include "kernels/normal_errors.h"
#include "math/inertial_frame.h"
#include "recognition/found_form.h"
#include "system/output.h"

using Recogniser = VRKPolyCanonicRecognizePolyFace;

namespace {

constexpr int kMostPasses = 20;  // of growing and fitting; two to four suffice

// The larger patch that holds the seed is the better one, if the other is a part of it or next to nothing.
void TakeBetter(std::optional<GrownPatch> grown, int seed, std::optional<GrownPatch>& best) {
  constexpr int kNextToNothing = 10;
  if (!grown) return;
  if (best) {
    const OrderedNumbers &former = best->points, &points = grown->points;
    const auto nbShared =
        std::count_if(former.begin(), former.end(), [&](int i) { return points.Contains(i); });
    if (points.GetSize() <= former.GetSize() || !points.Contains(seed) ||
        (2 * nbShared <= former.GetSize() && points.GetSize() < kNextToNothing * former.GetSize()))
      return;
  }
  best = std::move(grown);
}

}  // namespace

// Adds the points near the form in all leaves that are reached from the seed's over leaves that belong to the
// form: a tenth of their points must lie on it, or the patch would run on through the noise.
void CloudGrowth::GrowByLeaves(int seed, GrownPatch& patch) {
  constexpr int kShare = 10;
  int seedLeaf = 0;
  m_Octree.GetLeaf(seed, seedLeaf);
  OrderedNumbers leaves;
  VRKRawCollint around;
  m_Octree.GetOneRingOfLeaf(seedLeaf, around);
  leaves.Add(around);
  const int nbFirst = leaves.GetSize();
  for (int place = 1; place <= leaves.GetSize(); ++place) {
    VRKRawCollint points, near;
    m_Octree.GetLeaf(leaves.GetNumbers()[place], points);
    for (const int point : points)
      if (IsActive(point) && GetDistance(patch.form, m_Points[point - 1]) <= m_Settings._ToleranceDigit)
        near.Append(point);
    if (near.Size() == 0 || (place > nbFirst && kShare * near.Size() < points.Size())) continue;
    patch.points.Add(near);
    m_Octree.GetOneRingOfLeaf(leaves.GetNumbers()[place], around);
    leaves.Add(around);
  }
}

std::optional<GrownPatch> CloudGrowth::RecognizePlane(const OrderedNumbers& points, bool isClicked) const {
  const std::vector<VRKMathPoint> positions = GetPositions(points);
  Recogniser recogniser(positions);
  recogniser.SetTolOnVertices(m_Settings._ToleranceDigit);
  recogniser.SetDetectOption({true});                         // planes only
  if (!isClicked) recogniser.FixedRANSACNbiterations(0, -1);  // it need not hold the first point
  if (isClicked && m_Settings._PlaneConstraint)
    recogniser.Run_FixedConstraintsForPlane(m_Settings._FixedAxis);
  else
    recogniser.Run();
  const CanonicForm form = GetFoundForm(recogniser);
  if (!Is<PlaneValues>(form) || recogniser.GetListOfPointsOK().Size() == 0) return std::nullopt;
  OrderedNumbers accepted;
  for (const int place : recogniser.GetListOfPointsOK()) accepted.Add(points.GetNumbers()[place + 1]);
  return GrownPatch{accepted, accepted, form};
}

void CloudGrowth::ReportPlane(const GrownPatch& patch, int nbAdded) const {
  double within = 0, largest = 0, mean = 0;
  VRKPolySegm_Utilities::DistancePtsToPlane_P(GetPositions(patch.points), GetPoint(patch.form),
                                              GetAxis(patch.form), m_Settings._ToleranceDigit, within,
                                              largest, mean);
  VRKHVMOutput::GetOut() << "oCurrentMaxError/oCurrentMeanError" << largest << "       " << mean
                         << "\n NbPointsAjoute dans la deusieme fois = " << nbAdded << "\n";
}

// Fits the plane to the patch and drops what lies off it, until nothing does.
bool CloudGrowth::UpdatePlanarPatch(GrownPatch& patch) const {
  constexpr int kMostFits = 5;
  for (int fit = 0; fit < kMostFits; ++fit) {
    VRKMathPlane mean;
    if (VRKPolySegm_Utilities::ComputeMeanPlane_P(GetPositions(patch.points), mean, false) != 0) return false;
    const PlaneValues plane{mean.GetOrigin(),
                            m_Settings._PlaneConstraint ? m_Settings._FixedAxis : mean.GetNormal()};
    patch.form = plane;
    OrderedNumbers kept;
    for (const int point : patch.points)
      if (GetDistance(plane, m_Points[point - 1]) <= m_Settings._ToleranceDigit) kept.Add(point);
    if (kept.GetSize() == patch.points.GetSize()) break;
    patch.points = std::move(kept);
  }
  return patch.points.GetSize() >= 3;
}

OrderedNumbers CloudGrowth::GetActiveOf(const VRKRawCollint& leaves, OrderedNumbers active) {
  for (const int leaf : leaves) {
    VRKRawCollint points;
    m_Octree.GetLeaf(leaf, points);
    AddActive(points, active);
  }
  return active;
}

// The points of the leaves around the seed's and of those around these, nearest first.
VRKRawCollint CloudGrowth::SortNearest(int seed) {
  OrderedNumbers leaves;
  VRKRawCollint around;
  int seedLeaf = 0;
  m_Octree.GetLeaf(seed, seedLeaf);
  m_Octree.GetOneRingOfLeaf(seedLeaf, around);
  for (const int leaf : VRKRawCollint(around)) {
    m_Octree.GetOneRingOfLeaf(leaf, around);
    leaves.Add(around);
  }
  std::vector<std::pair<double, int>> byDistance;
  for (const int point : GetActiveOf(leaves.GetNumbers()))
    byDistance.emplace_back(m_Points[seed - 1].SquareDistanceTo(m_Points[point - 1]), point);
  std::sort(byDistance.begin(), byDistance.end());
  VRKRawCollint nearest;
  for (const auto& [distance, point] : byDistance) nearest.Append(point);
  return nearest;
}

std::vector<OrderedNumbers> CloudGrowth::FindFurtherStarts(int seed) {
  const VRKRawCollint nearest = SortNearest(seed);
  std::vector<OrderedNumbers> starts;
  for (const int size : {100, 400, 1600}) {  // whatever a leaf holds
    OrderedNumbers& start = starts.emplace_back(StartWith(seed));
    for (int i = 1; i <= std::min(size, nearest.Size()); ++i) start.Add(nearest[i]);
  }
  return starts;
}

std::optional<GrownPatch> CloudGrowth::GrowPlane(int seed, const OrderedNumbers& first) {
  std::optional<GrownPatch> patch = RecognizePlane(first, true);
  if (!patch) return std::nullopt;
  int size = 0;
  for (int pass = 0; pass < kMostPasses && size < patch->points.GetSize(); ++pass) {
    size = patch->points.GetSize();
    GrowByLeaves(seed, *patch);
    if (!UpdatePlanarPatch(*patch)) return std::nullopt;
    if (pass > 0) ReportPlane(*patch, patch->points.GetSize() - size);
  }
  // A few points of any clutter lie on a plane.
  const int fewest = std::min(kFewestPoints, static_cast<int>(m_Points.size()));
  if (patch->points.GetSize() < fewest || 2 * patch->points.GetSize() < first.GetSize()) return std::nullopt;
  return patch;
}

std::optional<GrownPatch> CloudGrowth::ExpandPlaneAroundPoint(int seed) {
  int leaf = 0;
  m_Octree.GetLeaf(seed, leaf);
  std::optional<GrownPatch> best = GrowPlane(seed, GetActiveOf({leaf}, StartWith(seed)));
  for (const OrderedNumbers& start : FindFurtherStarts(seed)) TakeBetter(GrowPlane(seed, start), seed, best);
  if (!best) VRKHVMOutput::GetOut() << " ------------------ On a pas trouve de Plan a l'Init : voir BQV \n";
  return best;
}

bool CloudGrowth::IsFlat(int leaf) {
  constexpr double kThin = 0.3;  // smallest extent over the middle one
  const OrderedNumbers active = GetActiveOf({leaf});
  if (active.GetSize() < kFewestPoints) return false;
  const auto frame = InertialFrame_P(GetPositions(active));
  return frame && frame->variances[2] < kThin * kThin * frame->variances[1];
}

std::optional<CylinderValues> CloudGrowth::SearchCylinder(std::span<const VRKMathPoint> points) const {
  const double tolerance = m_Settings._ToleranceDigit;
  Recogniser recogniser(points, {}, true);
  recogniser.SetTolOnVertices(tolerance);
  recogniser.ForceDetection(Recogniser::Cylinder + 1);
  VRKMathVector axis = m_Settings._FixedAxis;
  // A point alone counts only once the axis is known.
  if (m_Settings._CylinderConstraint && (axis != VRKMathVector{} || !m_Settings._PointConstraint)) {
    const bool hasPoint = m_Settings._PointConstraint;
    recogniser.Run_FixedConstraintsForCylinder(tolerance, axis, hasPoint ? 0 : m_Settings._FixedRadius1,
                                               hasPoint ? &m_Settings._FixedPoint : nullptr);
  } else {
    recogniser.Run();
  }
  const CanonicForm form = GetFoundForm(recogniser);
  const auto* cylinder = std::get_if<CylinderValues>(&form);
  return cylinder ? std::optional(*cylinder) : std::nullopt;
}

// Once with all points and once without those far off the first result: stray points bend it.
std::optional<CylinderValues> CloudGrowth::FindCylinder(const OrderedNumbers& points) const {
  const std::vector<VRKMathPoint> positions = GetPositions(points);
  const auto first = SearchCylinder(positions);
  if (!first) return std::nullopt;
  const auto second = SearchCylinder(DropStrays(positions, *first, m_Settings._ToleranceDigit));
  const FormMeasure ofFirst = MeasureForm(*first, positions, m_Settings._ToleranceDigit),
                    ofSecond =
                        second ? MeasureForm(*second, positions, m_Settings._ToleranceDigit) : FormMeasure();
  VRKHVMOutput::GetOut() << "==== MaxDist0/oMaxDist" << ofFirst.largest << "       " << ofSecond.largest
                         << "                   PerctPts0/oPerctIsOK  " << ofFirst.within << "       "
                         << ofSecond.within << "\n";
  return ofSecond.within > ofFirst.within ? second : first;
}

// Keeps what is imposed, and the start when the fit fails.
CylinderValues CloudGrowth::FitCylinderTo(const OrderedNumbers& points, const CylinderValues& start) const {
  const std::vector<VRKMathPoint> positions = GetPositions(points);
  ImposedCylinder imposed;
  if (m_Settings._CylinderConstraint) {
    if (m_Settings._FixedAxis != VRKMathVector{}) imposed.axis = m_Settings._FixedAxis;
    if (m_Settings._FixedRadius1 > 0) imposed.radius = m_Settings._FixedRadius1;
    if (m_Settings._PointConstraint) imposed.axisPoint = m_Settings._FixedPoint;
  }
  return FitCylinder(FitPoints(positions), imposed, start).value_or(start);
}

// Far from the seed other parts of the cloud may lie on the same cylinder.
std::vector<VRKMathPoint> CloudGrowth::GetNearerHalf(std::vector<VRKMathPoint> positions, int seed) const {
  const VRKMathPoint& clicked = m_Points[seed - 1];
  const auto half = positions.begin() + std::max<std::ptrdiff_t>(std::ssize(positions) / 2, kFewestPoints);
  std::ranges::nth_element(positions, half, {}, [&](const auto& p) { return clicked.SquareDistanceTo(p); });
  positions.erase(half, positions.end());
  return positions;
}

std::optional<GrownPatch> CloudGrowth::GrowCylinder(int seed, const OrderedNumbers& first) {
  if (first.GetSize() < kFewestPoints) return std::nullopt;
  const auto found = FindCylinder(first);
  if (!found) return std::nullopt;
  CylinderValues cylinder = m_Settings._CylinderConstraint ? FitCylinderTo(first, *found) : *found;
  GrownPatch patch{first, {}, {}};
  int size = 0;
  for (int pass = 0; pass < kMostPasses; ++pass) {
    if (pass > 0) cylinder = FitCylinderTo(patch.points, cylinder);
    patch.form = cylinder;
    patch.points = {};
    GrowByLeaves(seed, patch);
    if (patch.points.GetSize() <= size) break;
    size = patch.points.GetSize();
  }
  // Imposed values that do not suit the cloud still have a few points near their cylinder.
  const auto nbKept = std::ranges::count_if(first, [&](int i) { return patch.points.Contains(i); });
  if (patch.points.GetSize() < kFewestPoints || 2 * nbKept < first.GetSize()) return std::nullopt;
  const std::vector<VRKMathPoint> positions = GetPositions(patch.points);
  const double noise = m_Settings._ToleranceDigit / kTolerancePerDeviation;
  if (!IsShown(patch.form, GetNearerHalf(positions, seed), noise)) return std::nullopt;
  // Posts and beams have room for a cylinder between their faces.
  if (!patch.points.Contains(seed) || AreRatherOfFlatFaces(positions, cylinder)) return std::nullopt;
  // A strip of every pipe lies within the tolerance of a cylinder with another radius.
  if (m_Settings._CylinderConstraint) {
    const auto free = FitCylinder(FitPoints(positions), cylinder);
    if (free && !IsAsNear(cylinder, *free, positions, noise)) return std::nullopt;
  }
  MoveToMiddle(positions, patch.form);
  return patch;
}

// Where a pipe ends on a wall or floor, most points around belong to that. None when the seed does, too.
OrderedNumbers CloudGrowth::LeaveOutWall(const OrderedNumbers& points, int seed) const {
  const auto wall = RecognizePlane(points, false);
  OrderedNumbers others;
  const auto isOff = [&](int point) {
    return GetDistance(wall->form, m_Points[point - 1]) > m_Settings._ToleranceDigit;
  };
  if (!wall || !isOff(seed)) return others;
  for (const int point : points)
    if (isOff(point)) others.Add(point);
  return others;
}

std::optional<GrownPatch> CloudGrowth::ExpandCylinderAroundPoint(int seed) {
  int seedLeaf = 0;
  m_Octree.GetLeaf(seed, seedLeaf);
  VRKRawCollint leaves, flat{seedLeaf};
  m_Octree.GetOneRingOfLeaf(seedLeaf, leaves);
  for (const int leaf : leaves)
    if (leaf != seedLeaf && IsFlat(leaf)) flat.Append(leaf);
  const OrderedNumbers first = GetActiveOf(flat, StartWith(seed));
  std::optional<GrownPatch> best = GrowCylinder(seed, first);
  const std::vector<OrderedNumbers> starts = FindFurtherStarts(seed);
  for (const OrderedNumbers& start : starts) TakeBetter(GrowCylinder(seed, start), seed, best);
  for (std::size_t i = 0; i < starts.size() && !best; ++i)
    TakeBetter(GrowCylinder(seed, LeaveOutWall(starts[i], seed)), seed, best);
  if (!best)
    VRKHVMOutput::GetOut() << " ------------------ On n'a pas trouve de cylindre a l'Init : voir BQV "
                           << first.GetSize() << "\n";
  return best;
}
