// Tells which form each mesh is: recognise_surface [--sag S] [MESH.obj ...]
// S is the largest distance of a triangle's middle from the form; coarse meshes need more than 0.1.
#include <VRKPolyCanonicFastRecognizeOper.h>

#include <cmath>
#include <iostream>
#include <sstream>

#include "support/obj_reader.h"
#include "support/program.h"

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

void Recognise(const std::string& name, const support::Shape& shape, double sag) {
  VRKPolyCanonicFastRecognizeOper recogniser;
  recogniser.SetToleranceSag(sag);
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
  return support::RunProgram(
      argc, argv, "recognise_surface [--sag S] [MESH.obj ...]", support::kAnyNumber,
      [](support::Arguments& arguments) {
        const double sag = arguments.TakeNumber("--sag", 0.1);
        for (std::size_t i = 0; i < arguments.GetCount(); ++i)
          Recognise(arguments.Get(i), support::ReadObj(arguments.Get(i)), sag);
        if (arguments.GetCount() > 0) return;
        Recognise("patch", support::Patch(20, 10, 8, 5), sag);
        Recognise("half tube", support::Tube(10, 30, 40, 6, support::kFullTurn / 2), sag);
        Recognise("cone", support::Cone(10, 5, 5, 64, 6), sag);
        Recognise("ball", support::Icosphere(7, 4), sag);
        Recognise("ring", support::Turned(support::Torus(30, 5, 128, 48), {1, 0, 0}, 0.5), sag);
        Recognise("box", support::Box(10, 8, 6, 4), sag);
      });
}
