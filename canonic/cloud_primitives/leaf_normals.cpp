/*
 * Computes one normal for each point of a cloud, leaf by leaf of an octree. BuildOctree must come
 * first; Compute then tries to divide each leaf into planes, and where that fails fits one mean
 * plane to the leaf together with its neighbours. A normal equal to VRKMathVector{} means "not
 * known yet" throughout, and points that get no plane end with it. Both passes run in parallel,
 * which works because a leaf writes only the normals of its own points.
 */
#include "cloud_primitives/leaf_normals.h"

#include <algorithm>

#include "VRKPolyCanonicRecognizePolyFace.h"
#include "VRKPolyPointsOctreeOper.h"
#include "VRKPolySegm_Utilities.h"
#include "cloud_primitives/point_neighborhoods.h"
#include "system/environment.h"
#include "system/output.h"
#include "system/parallel.h"

namespace {

constexpr std::size_t kFewest = 3;  // points of a plane

// Copies of one point have any plane and any normal.
bool AreAtOnePlace(std::span<const VRKMathPoint> points) {
  // The comparison is exact. An empty list counts as one place, and points[0] is not read then.
  return std::all_of(points.begin(), points.end(), [&](const VRKMathPoint& p) { return p == points[0]; });
}

// Points count from 1, as in the octree.
class LeafNormals {
 public:
  explicit LeafNormals(std::span<const VRKMathPoint> points) : m_Points(points), m_Normals(points.size()) {}

  bool BuildOctree();
  void Compute();
  // Moves the normals out, so it must be the last call on the object.
  std::vector<VRKMathVector> TakeNormals() { return std::move(m_Normals); }

 private:
  std::vector<VRKMathPoint> GetPositions(std::span<const int> points) const {
    std::vector<VRKMathPoint> positions;
    for (const int point : points) positions.push_back(m_Points[point - 1]);
    return positions;
  }
  bool DivideIntoPlanes(std::span<const int> leaf);
  bool TakePlane(std::vector<int>& rest);
  bool CopyNearestNormals(std::span<const int> leaf, std::span<const int> rest);
  void FitWithSurroundings(int leaf);

  std::span<const VRKMathPoint> m_Points;
  std::vector<VRKMathVector> m_Normals;
  VRKPolyPointsOctreeOper m_Octree;
  std::span<const VRKRawCollint> m_Leaves;
};

bool LeafNormals::BuildOctree() {
  constexpr int kMaxPointsPerLeaf = 100;
  std::vector<int> numbers;
  // Points with coordinates that are not finite stay out of the octree and keep the empty normal,
  // so the result still has one entry for each input point.
  for (std::size_t i = 0; i < m_Points.size(); ++i)
    if (m_Points[i].IsFinite()) numbers.push_back(static_cast<int>(i) + 1);
  if (numbers.empty()) return false;
  m_Octree.BuildOctree(numbers, m_Points, kMaxPointsPerLeaf);
  m_Leaves = m_Octree.GetAllLeaves();
  return !m_Leaves.empty();
}

void LeafNormals::Compute() {
  const int nbLeaves = static_cast<int>(m_Leaves.size());
  // Elements of type char can be written by several threads at once; std::vector<bool> packs its
  // values into shared words and could not.
  std::vector<char> isDivided(m_Leaves.size());
  VRKParallelFor(0, nbLeaves, [&](int i) { isDivided[i] = DivideIntoPlanes(m_Leaves[i]); });
  // The second pass reads positions of neighbouring leaves but not their normals, so the order of
  // the leaves does not change the result. Leaf numbers count from 1, hence i + 1.
  VRKParallelFor(0, nbLeaves, [&](int i) {
    if (!isDivided[i]) FitWithSurroundings(i + 1);
  });
}

// False when some points are left without a plane.
bool LeafNormals::DivideIntoPlanes(std::span<const int> leaf) {
  std::vector<int> rest(leaf.begin(), leaf.end());
  // A leaf of 100 points with planes of 60 and 38 ends the loop with 2 points, too few for a
  // plane, which then copy a normal.
  while (rest.size() >= kFewest)
    if (!TakePlane(rest)) return false;
  return rest.empty() || CopyNearestNormals(leaf, rest);
}

// Gives the normal of the plane of most points to these, which leave the list. False when there is no plane.
bool LeafNormals::TakePlane(std::vector<int>& rest) {
  constexpr double kTolerance = 5;
  constexpr int kNbDraws = 10;
  const std::vector<VRKMathPoint> positions = GetPositions(rest);
  // Without this test, copies of one point could pass as a plane with an arbitrary normal.
  if (AreAtOnePlace(positions)) return false;
  VRKPolyCanonicRecognizePolyFace recogniser(positions);
  recogniser.SetTolOnVertices(kTolerance);
  recogniser.FixedRANSACNbiterations(kNbDraws, -1);
  recogniser.SetDetectOption({true, false, false, false, false, false});
  recogniser.Run();
  VRKPolyGeometricForm form;
  recogniser.GetType(form);
  VRKMathPoint origin;
  VRKMathVector normal;
  const VRKRawCollint& onPlane = recogniser.GetListOfPointsOK();
  if (!form.GetPlaneParameters(origin, normal) || static_cast<std::size_t>(onPlane.Size()) < kFewest)
    return false;
  // The recogniser numbers the positions it was given from 0, in the order of the list. If i is 4
  // and rest[4] is point 37, the normal goes to m_Normals[36]. The list may therefore only be
  // shortened after this loop.
  for (const int i : onPlane) m_Normals[rest[i] - 1] = normal;
  std::erase_if(rest, [&](int point) { return m_Normals[point - 1] != VRKMathVector{}; });
  return true;
}

// One or two points that are left over take the normal of the nearest point of their leaf.
bool LeafNormals::CopyNearestNormals(std::span<const int> leaf, std::span<const int> rest) {
  // A leaf of one or two points has had no plane, so there is no normal to copy and the search
  // below would have an empty list.
  if (rest.size() == leaf.size()) return false;
  // Collected before any copying, so both points left over take their normals from points on a
  // plane, not from each other.
  std::vector<int> known;
  for (const int point : leaf)
    if (m_Normals[point - 1] != VRKMathVector{}) known.push_back(point);
  for (const int point : rest) {
    const VRKMathPoint& position = m_Points[point - 1];
    const int nearest = *std::min_element(known.begin(), known.end(), [&](int a, int b) {
      return m_Points[a - 1].SquareDistanceTo(position) < m_Points[b - 1].SquareDistanceTo(position);
    });
    m_Normals[point - 1] = m_Normals[nearest - 1];
  }
  return true;
}

// The mean plane of the leaf and of those across its faces.
void LeafNormals::FitWithSurroundings(int leaf) {
  VRKRawCollint leaves;
  m_Octree.GetNeighborLeaf(leaf, leaves);  // itself first
  std::vector<int> around;
  for (const int neighbor : leaves)
    around.insert(around.end(), m_Leaves[neighbor - 1].begin(), m_Leaves[neighbor - 1].end());
  const std::vector<VRKMathPoint> positions = GetPositions(around);
  VRKMathPlane plane;
  // On failure the points keep what the first pass gave them, which may be normals for a part of
  // the leaf only.
  if (around.size() < kFewest || AreAtOnePlace(positions) ||
      VRKPolySegm_Utilities::ComputeMeanPlane_P(positions, plane, true) != 0)
    return;
  // Only the leaf's own points get the normal, and it replaces those that an unfinished division
  // has set. The neighbours merely help to fix the plane.
  for (const int point : m_Leaves[leaf - 1]) m_Normals[point - 1] = plane.GetNormal();
}

}  // namespace

std::vector<VRKMathVector> ComputeNormalsWithRANSAC(std::span<const VRKMathPoint> points) {
  std::ostream& out = VRKHVMOutput::GetOut();
  LeafNormals normals(points);
  const VRKechTimer building;
  out << "[CONSTRUCTION OF THE OCTREE]\n";
  const bool hasLeaves = normals.BuildOctree();
  out << "Computation time : " << building.GetElapsed() << " ms.\n";
  const VRKechTimer timer;
  out << "[COMPUTATION OF NORMALS WITH RANSAC]\n";
  // Without leaves the normals are still returned in full number, all of them empty.
  if (!hasLeaves) {
    out << " ------------------------- Error In ComputeNormalsWithRANSAC() ------------------------- \n";
    return normals.TakeNormals();
  }
  normals.Compute();
  out << "Computation time : " << timer.GetElapsed() << " ms.\n";
  return normals.TakeNormals();
}
