// Tells which form each mesh is: recognise_surface [MESH.obj ...]
#include <VRKPolyCanonicFastRecognizeOper.h>

#include <cmath>
#include <exception>
#include <iostream>
#include <sstream>

#include "support/obj_reader.h"

namespace {

// Rounding noise beside the model's own digits is not worth printing.
double Tidy(double value) {
  return std::abs(value) < 1e-6 ? 0.0 : value;
}
template <class Triple>
std::string Print(const Triple& v) {
  std::ostringstream out;
  out << Tidy(v.x) << ' ' << Tidy(v.y) << ' ' << Tidy(v.z);
  return out.str();
}
// An axis has no direction of its own: let it point up, or else along +y or +x.
VRKMathVector Upwards(const VRKMathVector& axis) {
  const double side = Tidy(axis.z) != 0 ? axis.z : Tidy(axis.y) != 0 ? axis.y : axis.x;
  return side < 0 ? -axis : axis;
}
VRKMathPoint NearestToOrigin(const VRKMathPoint& point, const VRKMathVector& axis) {
  return point - Dot(point - VRKMathPoint{}, axis) * axis;
}

std::string Describe(const VRKPolyGeometricForm& form) {
  std::ostringstream out;
  VRKMathPoint p, q;
  VRKMathVector d;
  double r = 0, s = 0;
  if (form.GetPlaneParameters(p, d)) out << "plane normal " << Print(Upwards(d)) << " point " << Print(p);
  if (form.GetCylinderParameters(p, d, r))
    out << "cylinder radius " << r << " axis " << Print(Upwards(d)) << " point "
        << Print(NearestToOrigin(p, d));
  if (form.GetConeParameters(p, q, d, r, s)) {
    const double slope = (r - s) / Dot(q - p, d);
    out << "cone half-angle " << std::abs(std::atan(slope)) * VRKRadianToDegree << " axis "
        << Print(Upwards(d)) << " tip " << Print(p + r / slope * d);
  }
  if (form.GetSphereParameters(p, r)) out << "sphere radius " << r << " centre " << Print(p);
  if (form.GetTorusParameters(p, d, r, s))
    out << "torus radii " << s << ' ' << r << " axis " << Print(Upwards(d)) << " centre " << Print(p);
  return out.str().empty() ? "no form" : out.str();
}

void Recognise(const std::string& name, const support::Shape& shape) {
  VRKPolyCanonicFastRecognizeOper recogniser;
  recogniser.SetPlaneRecognition(true);
  recogniser.SetCylinderRecognition(true);
  recogniser.SetConeRecognition(true);
  recogniser.SetSphereRecognition(true);
  recogniser.SetTorusRecognition(true);
  VRKPolyGeometricForm form;
  recogniser.Run(*support::MakeMesh(shape), form);
  std::cout << name << ": " << Describe(form) << "\n";
}

}  // namespace

int main(int argc, char** argv) {
  try {
    for (int i = 1; i < argc; ++i) Recognise(argv[i], support::ReadObj(argv[i]));
    if (argc > 1) return 0;
    Recognise("patch", support::Patch(20, 10, 8, 5));
    Recognise("half tube", support::Tube(10, 30, 40, 6, support::kFullTurn / 2));
    Recognise("cone", support::Cone(10, 5, 5, 64, 6));
    Recognise("ball", support::Icosphere(7, 4));
    Recognise("ring", support::Turned(support::Torus(30, 5, 128, 48), {1, 0, 0}, 0.5));
    Recognise("box", support::Box(10, 8, 6, 4));
  } catch (const std::exception& error) {
    std::cerr << error.what() << "\n";
    return 1;
  }
}
