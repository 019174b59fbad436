/*
 * Grows one patch from a seed triangle and hands it over as a partition of the mesh plus a form in
 * the layer, both under the same patch id. When a point is imposed, a found cylinder or sphere is
 * first moved to it, and the triangles are then filtered again, since the moved form no longer
 * fits all of them. Both moves change triangles and form together and signal failure only by
 * leaving no triangles, which the entry function checks before it makes any patch.
 */
#include "kernels/form_distances.h"
#include "patch_growing/expansion.h"
#include "segments/patch_from_form.h"
#include "segments/patch_geometry.h"

namespace {

// By their corners: the middle of a coarse triangle lies off the surface that it was made of.
template <class GetDistance>
VRKRawCollint KeepNear(const VRKIPolyMesh& mesh, const VRKRawCollint& triangles, double tolerance,
                       GetDistance&& getDistance) {
  VRKRawCollint kept;
  for (const int t : triangles) {
    const std::array<VRKMathPoint, 3> corners = mesh.GetTrianglePositions(t);
    // One corner beyond the tolerance drops the whole triangle; a distance equal to it still
    // counts.
    if (std::all_of(corners.begin(), corners.end(),
                    [&](const VRKMathPoint& p) { return getDistance(p) <= tolerance; }))
      kept.Append(t);
  }
  return kept;
}

// Moves the cylinder's axis to the imposed point. Of the two cylinders round it that touch the found one half
// way, the one that keeps more triangles counts.
void ajust_result(const VRKIPolyMesh& mesh, const ExpansionSettings& settings, Expansion& patch) {
  constexpr int kFewTriangles = 6;
  VRKMathPoint point;
  VRKMathVector axis;
  double radius = 0;
  // Five triangles or fewer stay on the form as found, without the imposed point.
  if (patch.triangles.Size() < kFewTriangles || !patch.form.GetCylinderParameters(point, axis, radius))
    return;
  if (settings.axis.Normalized() != VRKMathVector{}) axis = settings.axis.Normalized();
  // The point of the new axis level with the found one, so that the shift is measured square to
  // the axis: with the imposed point at the origin, axis z and a found point (2, 0, 7), it is (0,
  // 0, 7) and the shift 2.
  const VRKMathPoint moved = *settings.point + Dot(point - *settings.point, axis) * axis;
  const double shift = point.DistanceTo(moved);
  const auto keepNear = [&](double newRadius) {
    return KeepNear(mesh, patch.triangles, settings.pointTolerance,
                    [&](const VRKMathPoint& p) { return DistanceToCylinder(p, newRadius, moved, axis); });
  };
  // Radius 10 and shift 2 give 11 and 9. The absolute value keeps the radius from going negative
  // once the shift exceeds the diameter: 1 and 4 give 3 and 1.
  const double wide = radius + shift / 2, narrow = std::abs(radius - shift / 2);
  const VRKRawCollint ofWide = keepNear(wide), ofNarrow = keepNear(narrow);
  // On a tie the wide one stays.
  const bool isNarrow = ofNarrow.Size() > ofWide.Size();
  patch.triangles = isNarrow ? ofNarrow : ofWide;
  patch.form.SetCylinder(moved, axis, isNarrow ? narrow : wide);
}

// Nothing is left when most triangles lie off the sphere round the imposed centre.
void MoveSphere(const VRKIPolyMesh& mesh, const ExpansionSettings& settings, Expansion& patch) {
  const VRKMathPoint& centre = *settings.point;
  const VRKRawCollint vertices = GetVerticesOfFacets(mesh, patch.triangles);
  double radius = 0;
  // The mean distance of the vertices from the imposed centre replaces the fitted radius.
  for (const int vertex : vertices)
    radius += mesh.GetVertexPosition(vertex).DistanceTo(centre) / vertices.Size();
  VRKRawCollint kept = KeepNear(mesh, patch.triangles, settings.pointTolerance,
                                [&](const VRKMathPoint& p) { return DistanceToSphere(p, radius, centre); });
  // Exactly half is enough: of 10 triangles, 5 stay, but 4 are dropped too.
  if (2 * kept.Size() < patch.triangles.Size()) kept.RemoveAll();
  patch.triangles = kept;
  patch.form.SetSphere(centre, radius);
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
  // Emptied before anything can fail, so a failed call leaves no earlier patch behind.
  partition.Empty();
  Expansion found;
  if (ExpandPatch(surface, type, seed, settings, found) != 0) return E_FAIL;
  // The form that was found decides, not the requested type; forms other than these two keep their
  // place.
  if (settings.point && found.form.IsCylinder()) ajust_result(surface, settings, found);
  if (settings.point && found.form.IsSphere()) MoveSphere(surface, settings, found);
  if (found.triangles.Size() == 0) return E_FAIL;
  const VRKPolyCanonicOperData data(&surface, false);
  VRKPolySegmentManager segments(data, partition);
  // The patch comes first because its triangles are added by its id.
  const int id = AddPatch(segments, found.form).GetId();
  for (const int triangle : found.triangles) segments.AddElementToPatch(triangle, id);
  layer.SetGeometricForm(id, found.form);
  return S_OK;
}
