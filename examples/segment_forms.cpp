// Divides the mesh of a part into its faces and tells which form each one is: segment_forms [MESH.obj
// [OUT.ply]]
#include <VRKPolyCanonicDetectOper.h>

#include <algorithm>
#include <chrono>
#include <iostream>

#include "support/form_text.h"
#include "support/obj_reader.h"
#include "support/ply_writer.h"
#include "support/program.h"
#include "system/output.h"

namespace {

// One patch with its form. Segment fills the first three fields by position, so their order
// matters; area starts at 0 and is summed up later.
struct Face {
  int patch;
  VRKPolyGeometricForm form;
  VRKRawCollint triangles;
  double area = 0;
};

// Runs the detection with its switches set beforehand, then gathers a Face for each subset of the
// partition, largest first.
std::vector<Face> Segment(const VRKIPolyMesh& mesh) {
  VRKPolyCanonicDetectOper segmentation;
  segmentation.SetBands2Circles(1);
  segmentation.SetBands1Circle(1);
  segmentation.SetBandsUniform(1);
  segmentation.SetBandsRevol(1);
  segmentation.SetCylinderConeDetection(1);
  segmentation.SetTorusDetection(1);
  segmentation.SetFilletDetection(1);
  segmentation.SetPlaneSurfDetection(1);
  VRKPolyIntegerSetPartition patches;
  VRKPolySegmentLayer forms;
  if (segmentation.Run(mesh, mesh.GetTriangleIterator(), patches, &forms, true) != S_OK)
    throw std::runtime_error("the mesh has no triangle");

  std::vector<Face> faces;
  for (const int patch : patches.GetSubSets()) {
    // The reference holds only until the next emplace_back may move the vector, so it is not used
    // beyond this round.
    Face& face = faces.emplace_back(patch, forms.GetGeometricForm(patch), patches.GetSubSetElements(patch));
    for (const int triangle : face.triangles) {
      const auto [a, b, c] = mesh.GetTrianglePositions(triangle);
      face.area += Cross(b - a, c - a).Norm() / 2;
    }
  }
  // Stable, so that faces of equal area keep the order of the partition and the output does not
  // vary.
  std::stable_sort(faces.begin(), faces.end(), [](const Face& a, const Face& b) { return a.area > b.area; });
  return faces;
}

// Writes one row per triangle, with triangle t at index t - 1. Triangles that belong to no face
// stay grey with 0 in both columns.
void Write(const std::string& path, const VRKIPolyMesh& mesh, std::span<const Face> faces) {
  const auto nbTriangles = static_cast<std::size_t>(mesh.GetNbTriangles());
  support::PlyColumns columns;
  columns.colours.assign(nbTriangles, {0.8, 0.8, 0.8});
  columns.properties = {{"patch", std::vector<double>(nbTriangles)},
                        {"kind", std::vector<double>(nbTriangles)}};
  for (const Face& face : faces)
    for (const int triangle : face.triangles) {
      // The colour follows the form, not the patch: two cylinders look alike, and the patch column
      // tells them apart.
      columns.colours[triangle - 1] = support::GetDistinctColour(face.form.GetType());
      columns.properties[0].values[triangle - 1] = face.patch;
      columns.properties[1].values[triangle - 1] = face.form.GetType();
    }
  support::WritePly(path, mesh, {}, columns);
}

void Run(const support::Arguments& arguments) {
  const auto mesh =
      support::MakeMesh(arguments.Has(0) ? support::ReadObj(arguments.Get(0)) : support::TurnedPart());
  // Has to come before the mesh is dereferenced for the segmentation.
  if (!mesh) throw std::runtime_error("the file holds no mesh");
  VRKHVMOutput::SetTarget(nullptr);  // the operator's own report of its stages
  // The time covers the segmentation alone, neither reading nor writing.
  const auto start = std::chrono::steady_clock::now();
  const std::vector<Face> faces = Segment(*mesh);
  const std::chrono::duration<double> seconds = std::chrono::steady_clock::now() - start;
  // The faces are listed in the order of Segment, so the largest comes first.
  for (const Face& face : faces)
    std::cout << support::GetKindName(face.form) << " area " << face.area
              << support::DescribeParameters(face.form) << "\n";
  std::cout << "triangles: " << mesh->GetNbTriangles() << "\npatches: " << faces.size()
            << "\nseconds: " << seconds.count() << "\n";
  Write(arguments.Get(1, "segment_forms.ply"), *mesh, faces);
}

}  // namespace

int main(int argc, char** argv) {
  return support::RunProgram(argc, argv, "segment_forms [MESH.obj [OUT.ply]]", 2, Run);
}
