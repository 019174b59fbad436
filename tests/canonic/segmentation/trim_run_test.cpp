/*
 * Checks the trimming of fillets by itself, on a partition made by hand. Each test puts a whole
 * mesh into one patch with a given form, calls RunTrimFillet, which changes partition and forms in
 * place, and inspects what is left. One test expects cuts, the other expects none, and a refusal
 * where partition and mesh do not match.
 */
#include <gtest/gtest.h>

#include "VRKPolyCanonicDetectOper.h"
#include "support/shapes.h"

namespace {

using Form = VRKPolyGeometricForm;

// One patch with one form.
struct Segmentation {
  Segmentation(const VRKIPolyMesh& mesh, const Form& form) {
    const int id = patches.MakeSubSet();
    for (const int t : mesh.GetTriangleIterator()) patches.AddElementToSubSet(t, id);
    // Forms are looked up by patch id, so this must be the id under which the triangles were
    // stored.
    forms.SetGeometricForm(id, form);
  }
  VRKPolyIntegerSetPartition patches;
  VRKPolySegmentLayer forms;
};

Form MakeFillet(double radius) {
  Form form;
  form.SetFillet(radius);
  return form;
}

TEST(TrimFillet, CutsALongFilletAcross) {
  constexpr double kSector = 3;  // radians round an axis 200 away
  const support::Shape helix = support::HelicalTube(200, 30, 5, 240, 8, kSector, support::kFullTurn / 4);
  for (const support::Shape& shape : {helix, support::Renumbered(helix, 1)}) {
    const auto mesh = support::MakeMesh(shape);
    Segmentation fillet(*mesh, MakeFillet(5));
    ASSERT_EQ(VRKPolyCanonicDetectOper().RunTrimFillet(*mesh, fillet.patches, fillet.forms), 0);
    const VRKRawCollint pieces = fillet.patches.GetSubSets();
    EXPECT_GE(pieces.Size(), 6);
    EXPECT_LE(pieces.Size(), 9);
    int nbTriangles = 0;
    for (const int piece : pieces) {
      // The limits start at opposite ends, so the first corner replaces them. The sector of 3
      // radians is less than half a turn, which keeps atan2 from jumping to negative angles inside
      // it.
      double radius = 0, first = kSector, last = 0;
      EXPECT_TRUE(fillet.forms.GetGeometricForm(piece).GetFilletParameters(radius));
      EXPECT_NEAR(radius, 5, 0.05);
      for (const int t : fillet.patches.GetSubSetElements(piece))
        for (const VRKMathPoint& p : mesh->GetTrianglePositions(t)) {
          first = std::min(first, std::atan2(p.y, p.x));
          last = std::max(last, std::atan2(p.y, p.x));
        }
      // No piece may span more than 0.75 radians, about 150 along the axis circle of radius 200.
      EXPECT_LE(last - first, kSector / 4);
      nbTriangles += fillet.patches.GetNbElements(piece);
    }
    // Cutting may only share the triangles out: the pieces together still hold as many as the
    // mesh.
    EXPECT_EQ(nbTriangles, mesh->GetNbTriangles());
  }
}

TEST(TrimFillet, LeavesTheRestAlone) {
  const auto mesh = support::MakeMesh(support::Tube(5, 12, 16, 4, support::kFullTurn / 4));
  Form cylinder;
  cylinder.SetCylinder({0, 0, 0}, {0, 0, 1}, 5);
  Segmentation without(*mesh, cylinder), shortOne(*mesh, MakeFillet(5)), foreign(*mesh, MakeFillet(5));
  VRKPolyCanonicDetectOper segmentation;
  EXPECT_EQ(segmentation.RunTrimFillet(*mesh, without.patches, without.forms), 0);
  EXPECT_TRUE(without.forms.GetGeometricForm(1).IsCylinder());
  EXPECT_EQ(segmentation.RunTrimFillet(*mesh, shortOne.patches, shortOne.forms), 0);
  EXPECT_EQ(shortOne.patches.GetSubSets().Size(), 1);
  // This triangle number lies far beyond the small mesh, and the run has to answer with 1 instead
  // of 0.
  foreign.patches.AddElementToSubSet(100000, 1);
  EXPECT_EQ(segmentation.RunTrimFillet(*mesh, foreign.patches, foreign.forms), 1);
}

}  // namespace
