/*
 * Translates in both directions between the variant CanonicForm and the record type
 * VRKPolyGeometricForm. Writing asks the variant which alternative it holds and calls the matching
 * setter; reading tries the getters in turn and takes the first that succeeds. Fillets go one way
 * only: their record is built from sections, and ReadRecord has no branch for them.
 */
#include "kernels/form_record.h"

VRKPolyGeometricForm MakeRecord(const CanonicForm& form) {
  VRKPolyGeometricForm record;
  if (const auto* plane = std::get_if<PlaneValues>(&form)) record.SetPlane(plane->origin, plane->normal);
  if (const auto* cylinder = std::get_if<CylinderValues>(&form))
    record.SetCylinder(cylinder->point, cylinder->axis, cylinder->radius);
  if (const auto* cone = std::get_if<TruncatedCone>(&form))
    record.SetCone(cone->centre1, cone->centre2, cone->axis, cone->radius1, cone->radius2);
  if (const auto* sphere = std::get_if<SphereValues>(&form)) record.SetSphere(sphere->centre, sphere->radius);
  // The minor radius goes before the major one, here as in the getter that ReadRecord calls.
  if (const auto* torus = std::get_if<TorusValues>(&form))
    record.SetTorus(torus->centre, torus->axis, torus->minor, torus->major);
  return record;
}

VRKPolyGeometricForm MakeFilletRecord(double radius, std::span<const SectionOnVertex> sections,
                                      bool isClosed) {
  VRKRawColldouble centres, axes;
  // Both lists grow together, so entry i of each belongs to section i.
  for (const SectionOnVertex& section : sections) {
    centres.Append({section._Center.x, section._Center.y, section._Center.z});
    axes.Append({section._Axis.x, section._Axis.y, section._Axis.z});
  }
  VRKPolyGeometricForm record;
  record.SetFillet(radius);
  record.SetFilletSpine(centres, axes, isClosed);
  return record;
}

CanonicForm ReadRecord(const VRKPolyGeometricForm& record) {
  PlaneValues plane;
  if (record.GetPlaneParameters(plane.origin, plane.normal)) return plane;
  CylinderValues cylinder;
  if (record.GetCylinderParameters(cylinder.point, cylinder.axis, cylinder.radius)) return cylinder;
  TruncatedCone cone;
  if (record.GetConeParameters(cone.centre1, cone.centre2, cone.axis, cone.radius1, cone.radius2))
    return cone;
  SphereValues sphere;
  if (record.GetSphereParameters(sphere.centre, sphere.radius)) return sphere;
  TorusValues torus;
  if (record.GetTorusParameters(torus.centre, torus.axis, torus.minor, torus.major)) return torus;
  // This is the first alternative of the variant, index 0, which GetRecordType maps to Untyped.
  return {};
}

int GetRecordType(const CanonicForm& form) {
  using Record = VRKPolyGeometricForm;
  constexpr std::array kTypes{Record::Untyped, Record::Plane,  Record::Cylinder,
                              Record::Cone,    Record::Sphere, Record::Torus};  // in the order of the variant
  // Catches an alternative added to the variant without a type here, but not two that change
  // places: index 2 must stay the cylinder.
  static_assert(kTypes.size() == std::variant_size_v<CanonicForm>);
  return kTypes[form.index()];
}
