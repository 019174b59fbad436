// Finds the whole face round a clicked triangle: grow_patch [MESH.obj TRIANGLE FORM [OUT.ply [TOLERANCE]]]
// FORM is plane, cylinder, cone, sphere, torus or fillet; triangles count from 1. With a TOLERANCE the mesh
// counts as a scan: degrees for planes, for other forms about three times the noise.
#include <VRKPolyDetectPatch.h>

#include <algorithm>
#include <iostream>

#include "mesh_tools/triangle_tree.h"
#include "support/form_text.h"
#include "support/obj_reader.h"
#include "support/ply_writer.h"
#include "support/program.h"
#include "system/output.h"

namespace {

using Form = VRKPolyGeometricForm;

// The word has to match exactly, case included: "Plane" throws. Both ways of growing call this
// before the detection runs, so a misspelt FORM costs no search.
int GetType(const std::string& name) {
  static const std::vector<std::pair<std::string, int>> types{
      {"plane", Form::Plane},   {"cylinder", Form::Cylinder}, {"cone", Form::Cone},
      {"sphere", Form::Sphere}, {"torus", Form::Torus},       {"fillet", Form::Fillet}};
  for (const auto& [word, type] : types)
    if (word == name) return type;
  throw std::runtime_error("FORM: '" + name + "' is no plane, cylinder, cone, sphere, torus or fillet");
}

// One found face. A default one has no triangles, and that is how both ways of growing say that
// nothing was found; Grow turns it into an error.
struct Patch {
  VRKRawCollint triangles;
  Form form;
};

// Looks for the face on an exact mesh. A failed status and a partition without subsets both end as
// an empty Patch.
Patch GrowOnPart(const VRKIPolyMesh& mesh, int triangle, const std::string& form) {
  VRKPolyDetectPatch detection;
  VRKPolyIntegerSetPartition patches;
  VRKPolySegmentLayer forms;
  if (detection.Run(GetType(form), triangle, mesh, patches, forms) != S_OK ||
      patches.GetSubSets().Size() == 0)
    return {};
  // The number of the patch, taken from the partition, is the key to its triangles as well as to
  // its form in the layer.
  const int patch = patches.GetSubSets()[1];
  return {patches.GetSubSetElements(patch), forms.GetGeometricForm(patch)};
}

// Looks for the face on a noisy mesh. The tolerance has to be set before the run, and the clicked
// triangle is the only seed.
Patch GrowOnScan(const VRKIPolyMesh& mesh, int triangle, const std::string& form, double tolerance) {
  VRKPolyDetectPatch detection;
  detection.SetToleranceDigit(tolerance);
  Patch patch;
  const VRKRawCollint seeds{triangle};
  detection.RunDigit(GetType(form), seeds, mesh, patch.triangles, patch.form);
  // Success is judged by the form that came back, not by the status: asked for a cone and given a
  // cylinder, this returns an empty Patch.
  return patch.form.GetType() == GetType(form) ? patch : Patch();  // fillets are handed over with a failure
}

// The triangles of the patch; prints what it is. A tolerance of 0 stands for the exact mesh of a part.
VRKRawCollint Grow(const VRKIPolyMesh& mesh, int triangle, const std::string& form, double tolerance = 0) {
  // A negative tolerance also takes the exact way, since only values above 0 count as one.
  const Patch patch =
      tolerance > 0 ? GrowOnScan(mesh, triangle, form, tolerance) : GrowOnPart(mesh, triangle, form);
  if (patch.triangles.Size() == 0)
    throw std::runtime_error("there is no " + form + " at triangle " + std::to_string(triangle));
  double area = 0;
  for (const int t : patch.triangles) {
    const auto [a, b, c] = mesh.GetTrianglePositions(t);
    // Half the length of the cross product is the area of a triangle: legs of 4 and 3 at a right
    // angle give 12 / 2 = 6.
    area += Cross(b - a, c - a).Norm() / 2;
  }
  std::cout << support::GetKindName(patch.form) << support::DescribeParameters(patch.form) << " triangles "
            << patch.triangles.Size() << " area " << area << "\n";
  return patch.triangles;
}

// Collects the colours and a 0/1 column for the triangles of one mesh. It keeps a reference, so
// the mesh must outlive it. Triangle t is held at index t - 1, which needs the numbers to run from
// 1 to GetNbTriangles without gaps.
class Picture {
 public:
  explicit Picture(const VRKIPolyMesh& mesh) : m_Mesh(mesh) {
    const auto nbTriangles = static_cast<std::size_t>(mesh.GetNbTriangles());
    m_Columns.colours.assign(nbTriangles, {0.8, 0.8, 0.8});
    m_Columns.properties = {{"patch", std::vector<double>(nbTriangles)}};
  }
  void Paint(const VRKRawCollint& triangles) {
    for (const int t : triangles) {
      // Where patches overlap, the one painted last gives the colour.
      m_Columns.colours[t - 1] = support::GetDistinctColour(m_NbPatches);
      m_Columns.properties[0].values[t - 1] = 1;
    }
    // Counted after the loop, so that one patch has one colour and the next call gets another.
    ++m_NbPatches;
  }
  // Vertex columns come first and stay empty here; these columns have one row per triangle.
  void Write(const std::string& path) const { support::WritePly(path, m_Mesh, {}, m_Columns); }

 private:
  const VRKIPolyMesh& m_Mesh;
  support::PlyColumns m_Columns;
  int m_NbPatches = 0;
};

void ClickOnSample() {
  const auto mesh = support::MakeMesh(support::TurnedPart());
  const VRKPolyTriangleTree tree(*mesh);
  Picture picture(*mesh);
  // The points need not lie on the surface, as the tree gives the closest triangle. Torus and
  // fillet are clicked at mirrored places, y = 1 and y = -1.
  const std::vector<std::pair<std::string, VRKMathPoint>> clicks{
      {"plane", {25, 1, 12}},  {"cylinder", {15, 1, 30}},  {"cone", {12, 1, 45}},
      {"sphere", {10, 1, 63}}, {"torus", {16.5, 1, 13.5}}, {"fillet", {16.5, -1, 13.5}}};
  // Grow throws at the first form it does not find, and then no picture is written.
  for (const auto& [form, point] : clicks) picture.Paint(Grow(*mesh, tree.GetClosest(point).triangle, form));
  picture.Write("grow_patch.ply");
}

void Run(const support::Arguments& arguments) {
  VRKHVMOutput::SetTarget(nullptr);  // the operator's own report of its steps
  if (arguments.GetCount() == 0) return ClickOnSample();
  if (arguments.GetCount() < 3) throw std::runtime_error("TRIANGLE and FORM are missing");
  const auto mesh = support::MakeMesh(support::ReadObj(arguments.Get(0)));
  if (!mesh) throw std::runtime_error("the file holds no mesh");
  const double triangle = arguments.GetNumber(1, "TRIANGLE", 0);
  // The number is read as a double so that 2.5 can be refused instead of cut to 2. Written as a
  // negated range, the test also refuses a value that is not a number.
  if (!(triangle >= 1 && triangle <= mesh->GetNbTriangles()) || triangle != std::floor(triangle))
    throw std::runtime_error("TRIANGLE: from 1 to " + std::to_string(mesh->GetNbTriangles()));
  Picture picture(*mesh);
  // Without a fifth argument the tolerance is 0, which selects the exact way.
  picture.Paint(
      Grow(*mesh, static_cast<int>(triangle), arguments.Get(2), arguments.GetNumber(4, "TOLERANCE", 0)));
  picture.Write(arguments.Get(3, "grow_patch.ply"));
}

}  // namespace

int main(int argc, char** argv) {
  return support::RunProgram(argc, argv, "grow_patch [MESH.obj TRIANGLE FORM [OUT.ply [TOLERANCE]]]", 5, Run);
}
