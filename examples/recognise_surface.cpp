// Tells which form each mesh is: recognise_surface [--sag S] [MESH.obj ...]
// S is the largest distance of a triangle's middle from the form; coarse meshes need more than 0.1.
#include <VRKPolyCanonicFastRecognizeOper.h>

#include <iostream>

#include "support/form_text.h"
#include "support/obj_reader.h"
#include "support/program.h"

namespace {

// Builds a mesh from the shape, tries the five forms on it and prints the one reported. A new
// recogniser is made per call, so no setting or result passes from one mesh to the next.
void Recognise(const std::string& name, const support::Shape& shape, double sag) {
  VRKPolyCanonicFastRecognizeOper recogniser;
  recogniser.SetToleranceSag(sag);
  recogniser.SetPlaneRecognition(true);
  recogniser.SetCylinderRecognition(true);
  recogniser.SetConeRecognition(true);
  recogniser.SetSphereRecognition(true);
  recogniser.SetTorusRecognition(true);
  VRKPolyGeometricForm form;
  // The mesh is a temporary that lives until the end of this statement, long enough for the run.
  recogniser.Run(*support::MakeMesh(shape), form);
  std::cout << name << ": " << support::GetKindName(form) << support::DescribeParameters(form) << "\n";
}

}  // namespace

int main(int argc, char** argv) {
  return support::RunProgram(
      argc, argv, "recognise_surface [--sag S] [MESH.obj ...]", support::kAnyNumber,
      [](support::Arguments& arguments) {
        // Read first, because what is left afterwards is taken as file names from index 0 on.
        const double sag = arguments.TakeNumber("--sag", 0.1);
        for (std::size_t i = 0; i < arguments.GetCount(); ++i)
          Recognise(arguments.Get(i), support::ReadObj(arguments.Get(i)), sag);
        // The samples are shown only when no file was named; --sag alone still applies to them.
        if (arguments.GetCount() > 0) return;
        Recognise("patch", support::Patch(20, 10, 8, 5), sag);
        Recognise("half tube", support::Tube(10, 30, 40, 6, support::kFullTurn / 2), sag);
        Recognise("cone", support::Cone(10, 5, 5, 64, 6), sag);
        Recognise("ball", support::Icosphere(7, 4), sag);
        Recognise("ring", support::Turned(support::Torus(30, 5, 128, 48), {1, 0, 0}, 0.5), sag);
        // A box as a whole is none of the five forms, unlike the samples before it.
        Recognise("box", support::Box(10, 8, 6, 4), sag);
      });
}
