// Bends a mesh by holding one end and moving the other: deform_mesh [MESH.obj [OUT.ply]]
#include <VRKPolyLaplacianEditOper.h>
#include <system/environment.h>
#include <system/output.h>

#include <algorithm>
#include <cmath>
#include <iostream>
#include <stdexcept>
#include <string>
#include <vector>

#include "support/obj_reader.h"
#include "support/ply_writer.h"
#include "support/program.h"

namespace {

// A fluted column.
support::Shape Sample() {
  support::Shape column = support::CappedTube(10, 120, 120, 240);
  for (VRKMathPoint& p : column.points) {
    // Twelve ridges around the axis, with the distance from it scaled by 0.92 to 1.08. Points on
    // the axis stay there.
    const double flute = 1 + 0.08 * std::cos(12 * std::atan2(p.y, p.x));
    p = {p.x * flute, p.y * flute, p.z};
  }
  return column;
}

// A few vertices of a mesh's two ends along its longest side, and the way to push the far one.
struct Handles {
  // The most vertices that are taken from one end.
  static constexpr int kPerEnd = 8;
  std::vector<int> held, moved;
  VRKMathVector push;

  explicit Handles(const VRKIPolyMesh& mesh) {
    const VRKMathBox box = mesh.GetBoundingBox();
    const VRKMathPoint low = box.GetLowLimit();
    const VRKMathVector size = box.GetHighLimit() - low;
    VRKMathVector axis{0, 0, 1};
    // The z axis wins a tie with the others, and x a tie with y.
    if (size.z < std::max(size.x, size.y))
      axis = size.x >= size.y ? VRKMathVector{1, 0, 0} : VRKMathVector{0, 1, 0};
    // A direction across the axis: x for an axis along y or z, and z for one along x.
    const VRKMathVector sideways{axis.y + axis.z, 0, axis.x};
    const double length = Dot(size, axis);
    std::vector<int> bottom, top;
    for (const int vertex : mesh.GetVertexIterator()) {
      // Runs from 0 at the low end to 1 at the high one. On a length of 120 the ends are the
      // lowest and the highest 2.4.
      const double share = Dot(mesh.GetVertexPosition(vertex) - low, axis) / length;
      if (share <= 0.02) bottom.push_back(vertex);
      if (share >= 0.98) top.push_back(vertex);
    }
    held = Thin(bottom);
    moved = Thin(top);
    // Mostly across, and a little back towards the held end: an upright mesh of length 120 gets
    // (48, 0, -12).
    push = length * (0.4 * sideways - 0.1 * axis);
  }

  // Picks vertices at even steps through the list. A hundred give the step 13 and the indices 0,
  // 13 and so on to 91, which makes eight. Fewer than eight are all taken, as the step is then 1.
  static std::vector<int> Thin(const std::vector<int>& vertices) {
    std::vector<int> some;
    const std::size_t step = vertices.size() / kPerEnd + 1;
    for (std::size_t i = 0; i < vertices.size(); i += step) some.push_back(vertices[i]);
    return some;
  }
};

// Sets the handles, moves the mesh and returns the seconds this took. A second call with the same
// handles only replaces their displacements, which the operator allows after its first run.
double RunOnce(VRKPolyLaplacianEditOper& edit, const Handles& handles, double share) {
  const VRKechTimer timer;
  for (const int vertex : handles.held) edit.SetHandle(vertex, {0, 0, 0});
  for (const int vertex : handles.moved) edit.SetHandle(vertex, share * handles.push);
  if (edit.Run() != S_OK)
    throw std::runtime_error(
        "the equations of the deformation cannot be solved: edges of very different length");
  return timer.GetElapsed() / 1000;
}

void Run(const support::Shape& shape, const std::string& output) {
  const VRKPolyPtr<VRKIPolyMesh> mesh = support::MakeMesh(shape);
  const Handles handles(*mesh);
  // At least one vertex must be free, or the operator has nothing to solve for and its run fails.
  if (static_cast<int>(handles.held.size() + handles.moved.size()) >= mesh->GetNbVertices())
    throw std::runtime_error(
        "all vertices lie at the two ends of the mesh: there is nothing to bend between them");
  const auto edit = VRKCreateLaplacianEditOper(mesh.get());
  // The first run includes building and factorising the equations, the next one reuses them; the
  // two times show the difference.
  const double first = RunOnce(*edit, handles, 0.5);
  // Displacements count from the rest positions, so the mesh ends at the full push and not at one
  // and a half.
  const double next = RunOnce(*edit, handles, 1);
  support::WritePly(output, *mesh, {});
  std::cout << "vertices: " << mesh->GetNbVertices() << "\nhandles: " << edit->GetNbHandles()
            << "\nfirst run: " << first << " s\nnext run: " << next << " s\n";
}

}  // namespace

int main(int argc, char** argv) {
  VRKHVMOutput::SetTarget(nullptr);  // the operator reports on its equations
  return support::RunProgram(argc, argv, "deform_mesh [MESH.obj [OUT.ply]]", 2,
                             [](const support::Arguments& arguments) {
                               Run(arguments.Has(0) ? support::ReadObj(arguments.Get(0)) : Sample(),
                                   arguments.Get(1, "deform_mesh.ply"));
                             });
}
