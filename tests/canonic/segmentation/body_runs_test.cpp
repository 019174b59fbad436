/*
 * Divides meshes into faces of known form and checks that neither other bodies in the mesh nor
 * earlier runs change the result. The longer Divide runs a given operator, then reads the
 * partition and the forms, which share their ids, into a list of patches. The shorter one does so
 * for a shape with a fresh operator and the form families switched on. The tests compare such
 * lists, so the order of the patches counts as well as their contents.
 */
#include <gtest/gtest.h>

#include "VRKPolyCanonicDetectOper.h"
#include "kernels/form_record.h"
#include "mesh/mesh_copy.h"
#include "support/form_families.h"
#include "support/shapes.h"

// Whole runs on several bodies, on some triangles, and one after the other.

namespace {

using Form = VRKPolyGeometricForm;

struct Patch {
  int type = Form::Untyped;
  VRKRawCollint triangles;  // increasing
  double farthest = 0;      // corner from the form
  // The distance stays out of the comparison, since it differs by rounding between a body on its
  // own and the same body elsewhere in a larger mesh.
  friend bool operator==(const Patch& a, const Patch& b) {
    return a.type == b.type && a.triangles == b.triangles;
  }
};

std::vector<Patch> Divide(VRKPolyCanonicDetectOper& segmentation, const VRKIPolyMesh& mesh,
                          const VRKIPolySurfaceFacetIterator& facets, bool merge = true) {
  VRKPolyIntegerSetPartition patches;
  VRKPolySegmentLayer forms;
  EXPECT_EQ(segmentation.Run(mesh, facets, patches, &forms, merge), S_OK);
  std::vector<Patch> found;
  for (const int id : patches.GetSubSets()) {
    const Form form = forms.GetGeometricForm(id);
    Patch& patch = found.emplace_back(Patch{form.GetType(), patches.GetSubSetElements(id)});
    // Patches compare their triangles one by one, so without sorting the order in which a run
    // gathered them would matter.
    patch.triangles.QuickSort();
    for (const int t : patch.triangles)
      for (const VRKMathPoint& corner : mesh.GetTrianglePositions(t))
        patch.farthest = std::max(patch.farthest, GetDistance(ReadRecord(form), corner));
  }
  return found;
}

std::vector<Patch> Divide(const support::Shape& shape) {
  const auto mesh = support::MakeMesh(shape);
  VRKPolyCanonicDetectOper segmentation;
  support::SwitchOnFamilies(segmentation);
  return Divide(segmentation, *mesh, mesh->GetTriangleIterator());
}

// A pin with a draft of one degree, which is a cylinder as far as the frame's size tells.
TEST(BodyRuns, FindTheFacesOfEachBodyAsIfItWereAlone) {
  // The radius falls from 4 to 3.74 over a height of 15, and atan(0.26 / 15) is 0.99 degrees.
  const support::Shape pin = support::Revolved(
                           std::vector<VRKMathPoint2D>{{0, 0}, {4, 0}, {3.74, 15}, {0, 15}}, false, 24),
                       frame = support::Box(2000, 40, 40, 1);
  for (const double scale : {1.0, 0.001}) {
    support::Shape all = frame;
    std::vector<Patch> expected = Divide(support::Scaled(frame, scale));
    for (const double x : {100, 300, 1700}) {
      // Must be read before the pin is joined on: its triangles are numbered after those already
      // there, so its triangle 1 becomes nbBefore + 1.
      const int nbBefore = static_cast<int>(all.triangles.size());
      for (Patch patch : Divide(support::Scaled(pin, scale))) {
        for (int& t : patch.triangles) t += nbBefore;
        expected.push_back(std::move(patch));
      }
      all = support::Joined(all, support::Moved(pin, {x, 100, 0}));
    }
    // The expected patches come from a pin at the origin, the found ones from pins moved by up to
    // 1700. The division must not depend on the place.
    const std::vector<Patch> found = Divide(support::Scaled(all, scale));
    EXPECT_TRUE(found == expected);
    for (const Patch& patch : found) EXPECT_LT(patch.farthest, 1e-6 * scale) << patch.type;
    // One cone for each of the three pins. A tolerance taken from the whole mesh would make
    // cylinders of them.
    EXPECT_EQ(std::ranges::count(found, static_cast<int>(Form::Cone), &Patch::type), 3);
  }
}

// The walls of a bent bar are planar faces that grew from a seed plane, which has a number in its body's run
// alone.
TEST(BodyRuns, NameATriangleOfEachFaceAsItsSeed) {
  support::Shape bar = support::CappedTube(10, 40, 8, 4);
  for (VRKMathPoint& p : bar.points) {
    // The factor grows from 1.5 at z = 0 to 2.7 at z = 40, where the next line also shifts the bar
    // by 8. Both use z, which stays as it is.
    p.x *= 1.5 * (1 + 0.02 * p.z);
    p.y += 0.005 * p.z * p.z;
  }
  // The box comes first, so the bar's triangles have other numbers in this mesh than in a run on
  // the bar alone. A seed that kept its number from there would name a triangle of another face.
  const auto mesh =
      support::MakeMesh(support::Joined(support::Moved(support::Box(10, 20, 30, 1), {200, 0, 0}), bar));
  VRKPolyCanonicDetectOper segmentation;
  support::SwitchOnFamilies(segmentation);
  VRKPolyIntegerSetPartition patches;
  VRKPolySegmentLayer forms;
  ASSERT_EQ(segmentation.Run(*mesh, mesh->GetTriangleIterator(), patches, &forms, true), S_OK);
  int nbSeeds = 0;
  for (const int face : patches.GetSubSets())
    if (const int seed = forms.GetGeometricForm(face).GetSeed(); seed != 0) {
      EXPECT_EQ(patches.GetSubSetOfElement(seed), face);
      ++nbSeeds;
    }
  // Without a seed the loop would have checked nothing.
  EXPECT_GT(nbSeeds, 0);
}

TEST(BodyRuns, StartFromTheGivenTrianglesAlone) {
  support::Shape tube = support::CappedTube(10, 10, 24, 1);
  for (int round = 0; round < 3; ++round, tube = support::Refined(tube)) {
    const auto mesh = support::MakeMesh(tube), side = VRKPolyMeshCopier::Copy(*mesh);
    for (const int t : mesh->GetTriangleIterator()) {
      const auto [a, b, c] = mesh->GetTrianglePositions(t);
      // A wall triangle has a normal without a z component, a cap triangle one along z, so this
      // leaves the wall. The loop goes over the untouched mesh while the copy loses its triangles.
      if (Cross(b - a, c - a).Normalized().z != 0) side->RemoveTriangle(t);
    }
    VRKPolyCanonicDetectOper segmentation;
    support::SwitchOnFamilies(segmentation);
    const std::vector<Patch> found = Divide(segmentation, *mesh, side->GetTriangleIterator());
    ASSERT_EQ(found.size(), 1u) << round;
    EXPECT_EQ(found[0].type, Form::Cylinder);
    EXPECT_EQ(found[0].triangles.Size(), side->GetNbTriangles());
  }
}

// What a run estimates holds for it alone.
TEST(BodyRuns, LeaveTheSettingsAsTheyAre) {
  const auto mesh = support::MakeMesh(support::CappedTube(300, 500, 24, 1));
  VRKPolyCanonicDetectOper fresh, used;
  support::SwitchOnFamilies(fresh);
  support::SwitchOnFamilies(used);
  Divide(used, *mesh, mesh->GetTriangleIterator());
  // A chord of 24 steps at radius 300 is 300 * (1 - cos(7.5 degrees)) = 2.57 deep, which the
  // estimate has to reflect. The next run must start afresh and not from this value.
  EXPECT_GT(used.GetToleranceSag(), 1);
  EXPECT_EQ(Divide(used, *mesh, mesh->GetTriangleIterator(), false),
            Divide(fresh, *mesh, mesh->GetTriangleIterator(), false));
  EXPECT_EQ(used.GetToleranceSag(), fresh.GetToleranceSag());
}

}  // namespace
