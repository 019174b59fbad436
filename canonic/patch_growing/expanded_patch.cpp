#include "VRKPolySegm_Utilities.h"
#include "mesh/facet_geometry.h"
#include "patch_growing/expansion.h"
#include "patches/patch_from_form.h"
#include "patches/patch_geometry.h"

namespace {

// Moves the cylinder's axis to the imposed point. Of the two cylinders round it that touch the found one half
// way, the one that keeps more triangles counts.
void ajust_result(const VRKIPolyMesh& mesh, const ExpansionSettings& settings, Expansion& patch) {
  constexpr int kFewTriangles = 6;
  VRKMathPoint point;
  VRKMathVector axis;
  double radius = 0;
  if (patch.triangles.Size() < kFewTriangles || !patch.form.GetCylinderParameters(point, axis, radius))
    return;
  if (settings.axis.Normalized() != VRKMathVector{}) axis = settings.axis.Normalized();
  const VRKMathPoint moved = *settings.point + Dot(point - *settings.point, axis) * axis;
  const double shift = point.DistanceTo(moved);
  const auto keepNear = [&](double newRadius) {
    VRKRawCollint kept;
    double distance = 0;
    for (const int t : patch.triangles)
      if (VRKPolySegm_Utilities::DistancePtToCylinder_P(VRKFacetCentroid(mesh.GetTrianglePositions(t)),
                                                        newRadius, moved, axis, settings.pointTolerance,
                                                        distance))
        kept.Append(t);
    return kept;
  };
  const double wide = radius + shift / 2, narrow = std::abs(radius - shift / 2);
  const VRKRawCollint ofWide = keepNear(wide), ofNarrow = keepNear(narrow);
  const bool isNarrow = ofNarrow.Size() > ofWide.Size();
  patch.triangles = isNarrow ? ofNarrow : ofWide;
  patch.form.SetCylinder(moved, axis, isNarrow ? narrow : wide);
}

void MoveSphere(const VRKIPolyMesh& mesh, const VRKMathPoint& centre, Expansion& patch) {
  const VRKRawCollint vertices = GetVerticesOfFacets(mesh, patch.triangles);
  double sum = 0;
  for (const int vertex : vertices) sum += mesh.GetVertexPosition(vertex).DistanceTo(centre);
  patch.form.SetSphere(centre, sum / vertices.Size());
}

VRKPolyGeometric2DPatch& AddPatch(VRKPolySegmentManager& segments, const VRKPolyGeometricForm& form) {
  if (!form.IsSphere()) return AddPatchOfForm(segments, form);
  VRKPolySpherePatch& sphere = segments.AddSpherePatch();
  form.GetSphereParameters(sphere._Centre, sphere._Radius);
  return sphere;
}

}  // namespace

HRESULT GrowExpandedPatch(const VRKIPolySurface& surface, int type, int seed,
                          const ExpansionSettings& settings, VRKPolyIntegerSetPartition& partition,
                          VRKPolySegmentLayer& layer) {
  partition.Empty();
  Expansion found;
  if (ExpandPatch(surface, type, seed, settings, found) != 0) return E_FAIL;
  if (settings.point && found.form.IsCylinder()) ajust_result(surface, settings, found);
  if (settings.point && found.form.IsSphere()) MoveSphere(surface, *settings.point, found);
  if (found.triangles.Size() == 0) return E_FAIL;
  const VRKPolyCanonicOperData data(&surface, false);
  VRKPolySegmentManager segments(data, partition);
  const int id = AddPatch(segments, found.form).GetId();
  for (const int triangle : found.triangles) segments.AddElementToPatch(triangle, id);
  layer.SetGeometricForm(id, found.form);
  return S_OK;
}
