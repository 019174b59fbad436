/*
 * Cuts the listed triangles out into a mesh of their own, refines that once if it is small, and
 * sets an error when the result is still too poor to work on.
 */
#include "fillet_sections/working_patch.h"

#include "VRKPolyP2D_UtilKTW.h"

namespace {

constexpr int kFewestTriangles = 25, kFewestToRefine = 8;
constexpr double kSmallestArea = 1e-5;  // of the squared diagonal: less is a needle without a width

}  // namespace

WorkingPatch::WorkingPatch(const VRKIPolyMesh* source, std::span<const int> triangles) {
  if (VRKPolyP2D_UtilKTW(source).ExtractPolyMesh(triangles, extracted) < 0 && !extracted) {
    error = 1000002;
    return;
  }
  mesh = extracted;
  int level = 0;
  // Each level counts as four times the triangles: 8 become 32, so one level is enough from 8
  // upwards. The limit of 3 also ends the loop for an empty patch, whose count stays 0.
  for (int count = extracted->GetNbTriangles(); count < kFewestTriangles && level < 3; count *= 4) ++level;
  VRKPolyPtr<VRKIPolyMesh> refined;
  if (extracted->GetNbTriangles() >= kFewestToRefine && level > 0 &&
      VRKPolyP2D_UtilKTW(extracted.get()).LOD_PolyMesh(level, refined, true) == 0)
    mesh = refined;
  double area = 0;
  VRKPolyP2D_UtilKTW(mesh.get()).ComputeArea(area);
  const double diagonal = extracted->GetBoundingBox().GetDiagonal();
  if (mesh->GetNbTriangles() < kFewestTriangles || area <= kSmallestArea * diagonal * diagonal)
    error = 9001000;
}
