#include "VRKPolyCanonicDetectOperOnCloud.h"

#include "VRKPolySegm_Utilities.h"
#include "kernels/folded_angle.h"
#include "math/matrix.h"
#include "segmentation/leaf_planes.h"
#include "system/environment.h"
#include "system/output.h"

namespace {

// Count, mean and spread of points: those of two sets together follow from both, whatever their number (Chan,
// Golub and LeVeque 1983).
struct PlaneSums {
  double count = 0;
  VRKMathPoint mean;
  VRKMathNxNFullSymMatrix<3> scatter;  // sum of (p − mean)(p − mean)ᵀ

  void Add(const PlaneSums& other) {
    const double total = count + other.count;
    if (total == 0) return;
    const VRKMathVector offset = other.mean - mean;
    const Eigen::Vector3d d = ToEigen(offset);
    scatter += other.scatter + d * d.transpose() * (count * other.count / total);
    mean += offset * (other.count / total);
    count = total;
  }
  VRKMathVector GetNormal() const { return ToVector(scatter.EvalEigenVal().vectors.col(0)); }
};

class PlaneGrower {
 public:
  PlaneGrower(std::span<const VRKMathPoint> points, double tolerance)
      : m_Points(points), m_Tolerance(tolerance) {}

  bool FindSeeds();
  void Grow();
  void DropRepeated();
  std::vector<LeafPlane> TakeLargePlanes();

  std::ptrdiff_t GetNbSeeds() const {
    return std::count_if(m_Planes.begin(), m_Planes.end(),
                         [](const LeafPlane& plane) { return plane.leaf != 0; });
  }
  std::ptrdiff_t GetNbPlanes() const { return std::ssize(GetBySize()); }

 private:
  struct Front {  // leaves round a growing plane, each once
    VRKRawCollint leaves;
    VRKMapOfIntToInt isMet;
    void Add(int leaf) {
      if (isMet.Insert(leaf, 1)) leaves.Append(leaf);
    }
  };

  const VRKMathPoint& GetPoint(int number) const { return m_Points[static_cast<std::size_t>(number) - 1]; }
  PlaneSums GetSums(const VRKRawCollint& points) const;
  bool IsOn(int point, const VRKMathPoint& origin, const VRKMathVector& normal) const {
    return std::abs(Dot(GetPoint(point) - origin, normal)) < m_Tolerance;
  }
  std::vector<int> GetBySize() const;
  bool IsOverrun(const LeafPlane& plane) const;
  void GrowFrom(LeafPlane& plane);
  void JoinLeaves(LeafPlane& plane, Front& front);
  bool TryJoin(LeafPlane& plane, PlaneSums& sums, LeafPlane& other) const;
  void TakePoints(LeafPlane& plane, Front& front);
  void Refit(LeafPlane& plane);

  std::span<const VRKMathPoint> m_Points;
  double m_Tolerance;
  VRKPolyPointsOctreeOper m_Octree;
  std::vector<LeafPlane> m_Planes;  // by leaf; without points once another plane has taken it
  std::vector<int> m_Owners;        // by point: the leaf whose plane took it last
};

bool PlaneGrower::FindSeeds() {
  constexpr int kFewestPoints = 4;  // any three lie on a plane
  m_Planes = FindLeafPlanes(m_Octree, m_Points, m_Tolerance, [](int) { return 10; });
  for (LeafPlane& plane : m_Planes)
    if (plane.points.Size() < kFewestPoints) plane = {};
  m_Owners.resize(m_Points.size() + 1);
  for (const LeafPlane& plane : m_Planes)
    for (const int point : plane.points) m_Owners[point] = plane.leaf;
  return GetNbSeeds() > 0;
}

// The largest first, of equal ones the lower leaf.
std::vector<int> PlaneGrower::GetBySize() const {
  std::vector<int> leaves;
  for (const LeafPlane& plane : m_Planes)
    if (plane.points.Size() > 0) leaves.push_back(plane.leaf);
  std::stable_sort(leaves.begin(), leaves.end(),
                   [&](int a, int b) { return m_Planes[a].points.Size() > m_Planes[b].points.Size(); });
  return leaves;
}

// Other planes have taken most of its points: grown once more it would only be one of them again.
bool PlaneGrower::IsOverrun(const LeafPlane& plane) const {
  const auto nbOwn = std::count_if(plane.points.begin(), plane.points.end(),
                                   [&](int point) { return m_Owners[point] == plane.leaf; });
  return 2 * nbOwn < plane.points.Size();
}

void PlaneGrower::Grow() {
  for (const int leaf : GetBySize())
    if (m_Planes[leaf].points.Size() > 0 && !IsOverrun(m_Planes[leaf])) GrowFrom(m_Planes[leaf]);
}

PlaneSums PlaneGrower::GetSums(const VRKRawCollint& points) const {
  PlaneSums sums;
  if (points.Size() == 0) return sums;
  sums.count = points.Size();
  const VRKMathPoint first = GetPoint(points[1]);
  VRKMathVector total;
  for (const int point : points) total += GetPoint(point) - first;
  sums.mean = first + total / sums.count;
  for (const int point : points) {
    const Eigen::Vector3d d = ToEigen(GetPoint(point) - sums.mean);
    sums.scatter += d * d.transpose();
  }
  return sums;
}

// Noise tilts the plane of a few leaves: each fit to more points brings farther ones within reach.
void PlaneGrower::GrowFrom(LeafPlane& plane) {
  constexpr double kWorthRepeating = 1.01;
  Front front;
  JoinLeaves(plane, front);
  plane.points.RemoveDuplicates();  // a joined plane that has grown may hold points of others
  for (double formerSize = 0; plane.points.Size() > kWorthRepeating * formerSize;) {
    formerSize = plane.points.Size();
    TakePoints(plane, front);
    Refit(plane);
  }
}

// Goes from leaf to leaf as long as their planes agree; the others make the front.
void PlaneGrower::JoinLeaves(LeafPlane& plane, Front& front) {
  PlaneSums sums = GetSums(plane.points);
  VRKRawCollint queue;
  VRKMapOfIntToInt isQueued;
  isQueued.Insert(plane.leaf, 1);
  const auto addNeighbours = [&](int leaf) {
    VRKRawCollint neighbours;
    m_Octree.GetNeighborLeaf(leaf, neighbours);
    for (const int neighbour : neighbours) {
      front.Add(neighbour);
      if (isQueued.Insert(neighbour, 1)) queue.Append(neighbour);
    }
  };
  addNeighbours(plane.leaf);
  for (int i = 1; i <= queue.Size(); ++i)
    if (const int leaf = queue[i]; TryJoin(plane, sums, m_Planes[leaf])) addNeighbours(leaf);
}

// Nearly all points of the other plane must lie on the common one: a single one near the tolerance must not
// keep two halves of a wall apart.
bool PlaneGrower::TryJoin(LeafPlane& plane, PlaneSums& sums, LeafPlane& other) const {
  constexpr double kLargestAngle = 5, kShare = 0.95;
  if (other.points.Size() == 0 || !(FoldedAngle(plane.normal, other.normal) < kLargestAngle) ||
      !(std::abs(Dot(other.origin - plane.origin, plane.normal)) <= m_Tolerance))
    return false;
  PlaneSums common = sums;
  common.Add(GetSums(other.points));
  const VRKMathVector normal = common.GetNormal();
  const auto nbOn = std::count_if(other.points.begin(), other.points.end(),
                                  [&](int point) { return IsOn(point, common.mean, normal); });
  if (static_cast<double>(nbOn) < kShare * other.points.Size()) return false;
  sums = common;
  plane.origin = common.mean;
  plane.normal = Dot(normal, plane.normal) < 0 ? -normal : normal;
  plane.points.Append(other.points);
  other.points = {};
  return true;
}

// Points of the leaves around that lie on the plane, whatever plane their leaf has, and on from there.
void PlaneGrower::TakePoints(LeafPlane& plane, Front& front) {
  for (const int point : plane.points) m_Owners[point] = plane.leaf;
  const std::span<const VRKRawCollint> leaves = m_Octree.GetAllLeaves();
  for (int i = 1; i <= front.leaves.Size(); ++i) {
    const int leaf = front.leaves[i], before = plane.points.Size();
    for (const int point : leaves[static_cast<std::size_t>(leaf) - 1]) {
      if (m_Owners[point] == plane.leaf || !IsOn(point, plane.origin, plane.normal)) continue;
      m_Owners[point] = plane.leaf;
      plane.points.Append(point);
    }
    if (plane.points.Size() == before) continue;
    VRKRawCollint neighbours;
    m_Octree.GetNeighborLeaf(leaf, neighbours);
    for (const int neighbour : neighbours) front.Add(neighbour);
  }
}

void PlaneGrower::Refit(LeafPlane& plane) {
  const PlaneSums sums = GetSums(plane.points);
  const VRKMathVector normal = sums.GetNormal();
  plane.origin = sums.mean;
  plane.normal = Dot(normal, plane.normal) < 0 ? -normal : normal;
  VRKRawCollint onPlane;
  for (const int point : plane.points) {
    if (IsOn(point, plane.origin, plane.normal))
      onPlane.Append(point);
    else
      m_Owners[point] = 0;
  }
  plane.points = std::move(onPlane);
}

// A leaf that a larger plane has run over still has its own: more than half of its points are in larger ones.
void PlaneGrower::DropRepeated() {
  std::vector<bool> isTaken(m_Points.size() + 1);
  for (const int leaf : GetBySize()) {
    VRKRawCollint& points = m_Planes[leaf].points;
    const auto nbTaken =
        std::count_if(points.begin(), points.end(), [&](int point) { return isTaken[point]; });
    if (2 * nbTaken > points.Size())
      points.RemoveAll();
    else
      for (const int point : points) isTaken[point] = true;
  }
}

std::vector<LeafPlane> PlaneGrower::TakeLargePlanes() {
  int largest = 0;
  for (const LeafPlane& plane : m_Planes) largest = std::max(largest, plane.points.Size());
  std::vector<LeafPlane> planes;
  for (LeafPlane& plane : m_Planes)
    if (plane.points.Size() > 0 && plane.points.Size() >= largest / 100) planes.push_back(std::move(plane));
  return planes;
}

}  // namespace

HRESULT VRKPolyCanonicDetectOperOnCloud::Run() {
  const VRKechTimer timer;
  m_Planes.clear();
  std::ostream& out = VRKHVMOutput::GetOut();
  PlaneGrower grower(m_Points, m_Tolerance);
  if (!grower.FindSeeds()) {
    out << " --------------> ERROR in ComputeInitPlanes    \n";
    return E_FAIL;
  }
  out << " Init : _MapBetweenLeafAndPlane SIZE = " << grower.GetNbSeeds()
      << "      _MapOfPatchDoNotPropagate SIZE : " << 0 << "\n";
  grower.Grow();
  out << " Propagate : _MapBetweenLeafAndPlane SIZE = " << grower.GetNbSeeds()
      << "        _MapOfPatchDoNotPropagate SIZE : " << grower.GetNbSeeds() - grower.GetNbPlanes() << "\n";
  grower.DropRepeated();
  const std::ptrdiff_t nbCandidates = grower.GetNbPlanes();
  int nbPoints = 0, largest = 0;
  for (LeafPlane& plane : grower.TakeLargePlanes()) {
    nbPoints += plane.points.Size();
    largest = std::max(largest, plane.points.Size());
    m_Planes.push_back({VRKMathPlane(plane.origin, plane.normal), std::move(plane.points)});
  }
  out << " Nombre de Plans apres merge = " << GetNbOfPlanes() << "       NbOfPlanerPoints = " << nbPoints
      << "     MaxRegion = " << largest << "\n";
  constexpr const char* kCPU = "\n --------------> Global CPU Of VRKPolyCanonicDetectOperOnCloud::Run  = ";
  out << kCPU << timer.GetCPU() / 1000 << "   " << nbCandidates << "\n\n";
  out << kCPU << timer.GetCPU() / 1000 << "     MaxRegion = " << largest << "\n\n";
  return S_OK;
}

void VRKPolyCanonicDetectOperOnCloud::GetPlane(int i, VRKMathPlane& plane, VRKRawCollint& points) const {
  if (i < 1 || i > GetNbOfPlanes()) return;
  plane = m_Planes[static_cast<std::size_t>(i) - 1].plane;
  points = m_Planes[static_cast<std::size_t>(i) - 1].points;
}
