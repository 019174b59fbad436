/*
 * Grows a plane or a cylinder from a seed point through the leaves of an octree over a cloud that
 * the caller passes in. A run checks its input, reuses or rebuilds the kept octree, lets
 * CloudGrowth find the patch, and turns this into point numbers and a form record. The octree
 * stays in the state between runs, so another pick in the same unchanged cloud skips its
 * construction. The overload without flags passes an empty span, which counts every point as
 * active.
 */
#include <numeric>
#include <string_view>

#include "growth/report_cpu.h"
#include "patch_growing/cloud_growth.h"
#include "system/output.h"

using Form = VRKPolyGeometricForm;

namespace {

// The leaf size rises in steps with the cloud: 999 points give 25, or 10 with flags; 1000 to 9999
// give 25 either way, and from 1000000 on it is 1000.
int GetLeafSize(std::size_t nbPoints, bool hasFlags) {
  if (nbPoints < 1000) return hasFlags ? 10 : 25;
  if (nbPoints < 10000) return 25;
  if (nbPoints < 100000) return 50;
  return nbPoints < 1000000 ? 100 : 1000;
}

// Tells a cloud from the next one that stands at the same place in memory.
std::size_t GetFingerprint(std::span<const VRKMathPoint> points) {
  // Hashes the bytes of all coordinates, which costs one pass over the cloud in each run that gets
  // this far, even when the octree is then kept.
  return std::hash<std::string_view>()({reinterpret_cast<const char*>(points.data()), points.size_bytes()});
}

void BuildOctree(std::span<const VRKMathPoint> points, int leafSize, VRKPolyPointsOctreeOper& octree) {
  std::vector<int> numbers(points.size());
  // Leaves hold point numbers from 1, not indices from 0, which is why CloudGrowth looks up each
  // position at point - 1.
  std::iota(numbers.begin(), numbers.end(), 1);
  octree.BuildOctree(numbers, points, leafSize);
  std::uint8_t height = 0;
  std::uint64_t nbLeaves = 0, fewest = 0, most = 0, memory = 0;
  double smallest = 0, largest = 0, time1 = 0, time2 = 0;
  octree.GetOctreeSpec(height, nbLeaves, smallest, largest, fewest, most, time1, time2, memory);
  VRKHVMOutput::GetOut() << " Calcul d'octree avec : _MinPointsOctree = " << leafSize
                         << "      sur iNbPoints " << points.size() << "\n heigth Level : " << int{height}
                         << "         Nombre de feuilles trouve " << nbLeaves
                         << "        iNbPoints = " << points.size() << "\n oMinSize     : " << smallest
                         << "         oMaxSize " << largest << "\n oMinCount    : " << fewest
                         << "         oMaxCount " << most << "\n";
}

void PrepareOctree(KeptOctree& kept, std::span<const VRKMathPoint> points, int leafSize) {
  const std::size_t fingerprint = GetFingerprint(points);
  // Address and count alone would keep the tree of a cloud whose coordinates were changed in
  // place. The leaf size matters for small clouds: 500 points run first without flags (25) and
  // then with them (10) need another tree.
  if (kept.tree && kept.points.data() == points.data() && kept.points.size() == points.size() &&
      kept.fingerprint == fingerprint && kept.leafSize == leafSize)
    return;
  kept = {std::make_unique<VRKPolyPointsOctreeOper>(), points, fingerprint, leafSize};
  BuildOctree(points, leafSize, *kept.tree);
}

void ReportForm(int seed, const CanonicForm& form) {
  std::ostream& out = VRKHVMOutput::GetOut();
  if (const auto* plane = std::get_if<PlaneValues>(&form))
    out << " On a trouve un Plan avec la graine: " << seed << "    de centre : " << plane->origin
        << "           et d'axe : " << plane->normal << "\n\n";
  if (const auto* cylinder = std::get_if<CylinderValues>(&form))
    out << " On a trouve un Cylindre avec la graine: " << seed << "    de centre : " << cylinder->point
        << "           , d'axe : " << cylinder->axis << "           et de rayon : " << cylinder->radius
        << "\n\n";
}

}  // namespace

HRESULT VRKPolyDetectPatch::RunCloud(int iType, int iSeedPoint, std::span<const VRKMathPoint> iPoints,
                                     double iTolerance, VRKRawCollint& oSeedPoints, VRKRawCollint& oPoints,
                                     VRKPolyGeometricForm& oForm) {
  return RunCloud(iType, iSeedPoint, iPoints, std::span<const int>(), iTolerance, oSeedPoints, oPoints,
                  oForm);
}

HRESULT VRKPolyDetectPatch::RunCloud(int iType, int iSeedPoint, std::span<const VRKMathPoint> iPoints,
                                     std::span<const int> iActive, double iTolerance,
                                     VRKRawCollint& oSeedPoints, VRKRawCollint& oPoints,
                                     VRKPolyGeometricForm& oForm) {
  const VRKechTimer timer;
  State& state = *_State;
  oSeedPoints.RemoveAll();
  oPoints.RemoveAll();
  oForm.SetFreeSurf();
  const bool hasFlags = !iActive.empty(), isCylinder = iType == Form::Cylinder;
  // A cylinder needs kFewestPoints, which is 7; other types pass with 3 here and may still be
  // refused by type below. Flags must be as many as the points, since IsActive reads both at the
  // same index. The range of the seed has to be checked before its position is read in the next
  // statement.
  if (std::ssize(iPoints) < (isCylinder ? CloudGrowth::kFewestPoints : 3) || iSeedPoint < 1 ||
      iSeedPoint > std::ssize(iPoints) || (hasFlags && iActive.size() != iPoints.size()) ||
      !(iTolerance >= 0))
    return E_FAIL;
  if (!iPoints[iSeedPoint - 1].IsFinite()) return E_FAIL;
  state.settings._ToleranceDigit = iTolerance;
  const int leafSize = GetLeafSize(iPoints.size(), hasFlags);
  // Done before the type is looked at, so even a call refused for its type leaves an octree that
  // the next run over this cloud can use.
  PrepareOctree(state.octree, iPoints, leafSize);
  // A plane passes with or without flags, a cylinder only with them.
  if (iType != Form::Plane && !(isCylinder && hasFlags)) {
    VRKHVMOutput::GetOut()
        << " Pour l'instant, on traite que le Plan : Le reste viendra Apres les vacances \n";
    return E_FAIL;
  }
  if (hasFlags) VRKHVMOutput::GetOut() << " ============ On rentre dans le nouveau Run ActivePoints \n";
  // Holds the settings and the octree by reference and the points and flags as spans, so it must
  // not outlive them; here it ends with the call.
  CloudGrowth growth(state.settings, *state.octree.tree, iPoints, iActive);
  const std::optional<GrownPatch> patch =
      isCylinder ? growth.ExpandCylinderAroundPoint(iSeedPoint) : growth.ExpandPlaneAroundPoint(iSeedPoint);
  if (!patch) {
    VRKHVMOutput::GetOut() << " Error In ExpandPlaneAroundPoint \n";
    return E_FAIL;
  }
  // The results are filled only from here on; after a failure above they are still empty and the
  // form a free surface.
  oSeedPoints = patch->seeds.GetNumbers();
  oPoints = patch->points.GetNumbers();
  oForm = MakeRecord(patch->form);
  VRKHVMOutput::GetOut() << "\n";
  ReportCPU(" ------- Time for VRKPolyDetectPatch::RunCloud = ", timer);
  VRKHVMOutput::GetOut() << " ------- Input Type = " << iType << "\n";
  ReportForm(iSeedPoint, patch->form);
  return S_OK;
}
