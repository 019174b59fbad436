#include "segmentation/leaf_planes.h"

#include <numeric>

#include "VRKPolyCanonicRecognizePolyFace.h"
#include "system/environment.h"
#include "system/output.h"
#include "system/parallel.h"

namespace {

LeafPlane FitPlane(const VRKRawCollint& leaf, std::span<const VRKMathPoint> points, double tolerance,
                   int nbDraws) {
  LeafPlane plane;
  if (leaf.Size() < 3) return plane;
  std::vector<VRKMathPoint> positions;
  for (const int point : leaf) positions.push_back(points[static_cast<std::size_t>(point) - 1]);
  VRKPolyCanonicRecognizePolyFace recogniser(positions);
  recogniser.SetTolOnVertices(tolerance);
  recogniser.FixedRANSACNbiterations(nbDraws, -1);
  recogniser.SetDetectOption({true, false, false, false, false, false});
  VRKPolyGeometricForm form;
  if (recogniser.Run() != 0) return plane;
  recogniser.GetType(form);
  const VRKRawCollint& onPlane = recogniser.GetListOfPointsOK();
  if (onPlane.Size() <= leaf.Size() / 4 || !form.GetPlaneParameters(plane.origin, plane.normal)) return plane;
  double largest = 0, within = 0;
  recogniser.GetMaxError(tolerance, largest, within);
  if (!(largest < tolerance)) return plane;
  for (const int place : onPlane) plane.points.Append(leaf[place + 1]);
  plane.leaf = 1;
  return plane;
}

}  // namespace

std::vector<LeafPlane> FindLeafPlanes(VRKPolyPointsOctreeOper& octree, std::span<const VRKMathPoint> points,
                                      double tolerance, int (*nbDraws)(int nbPoints)) {
  const VRKechTimer timer;
  const bool isVerbose = VRKGetEnv("Activate_PolyPrint") != nullptr;
  std::ostream& out = VRKHVMOutput::GetOut();
  std::vector<int> numbers(points.size());
  std::iota(numbers.begin(), numbers.end(), 1);
  octree.BuildOctree(numbers, points, points.size() < 100'000 ? 100 : points.size() < 1'000'000 ? 250 : 500);
  const std::span<const VRKRawCollint> leaves = octree.GetAllLeaves();
  if (isVerbose)
    out << "\n --------------> Global CPU Of VRKPolyPointsOctreeOper + Visu  = " << timer.GetCPU() / 1000
        << " de " << points.size() << " points \n\n";
  std::vector<LeafPlane> planes(leaves.size() + 1);
  VRKParallelFor(1, static_cast<int>(planes.size()), [&](int leaf) {
    const VRKRawCollint& members = leaves[static_cast<std::size_t>(leaf) - 1];
    planes[leaf] = FitPlane(members, points, tolerance, nbDraws(members.Size()));
    if (planes[leaf].leaf != 0) planes[leaf].leaf = leaf;
  });
  if (isVerbose)
    out << "\n --------------> Global CPU Of ComputeInitPlanes + Nb Seed  = " << timer.GetCPU() / 1000
        << "       Nb Seed = "
        << std::count_if(planes.begin(), planes.end(), [](const LeafPlane& plane) { return plane.leaf != 0; })
        << " sur " << leaves.size() << " feuilles\n\n";
  return planes;
}
