#include <gtest/gtest.h>

#include <random>

#include "canonic/patch_growing/clicked_face.h"
#include "kernels/folded_angle.h"
#include "mesh/facet_geometry.h"
#include "support/shapes.h"

namespace {

using Form = VRKPolyGeometricForm;
using support::Shape;

TEST(DetectPatch, RefusesWhatIsNotThere) {
  const auto box = support::MakeMeshWithGaps(support::Box(10, 10, 10, 4));
  for (const bool newVersion : {false, true}) {
    VRKPolyDetectPatch detection;
    detection.SetNewVersion(newVersion);
    for (const int type :
         std::vector<int>{Form::Cylinder, Form::Cone, Form::Sphere, Form::Torus, Form::Fillet, 99})
      EXPECT_EQ(Click(detection, type, box->GetMaxTriangleIndex(), *box).status, E_FAIL) << type;
    for (const int seed : {-1, 0, 1, box->GetMaxTriangleIndex() + 1})
      EXPECT_EQ(Click(detection, Form::Plane, seed, *box).status, E_FAIL) << seed;
    VRKPolyIntegerSetPartition patches;
    VRKPolySegmentLayer forms;
    patches.AddElementToSubSet(5, patches.MakeSubSet());  // of an earlier run
    EXPECT_EQ(detection.Run(Form::Plane, 0, *box, patches, forms), E_FAIL);
    EXPECT_EQ(patches.GetSubSets().Size(), 0);
  }
}

// The edges of its end and of the chamfer beside lie on a ball.
TEST(DetectPatch, TakesNoPrismWithChamfersForABall) {
  for (const int sides : {5, 6, 8, 9})
    for (const double depth : {1.2, 2.0, 3.5}) {
      const std::vector<VRKMathPoint2D> profile{{0, 0},           {8, 0},  {10, depth},
                                                {10, 20 - depth}, {8, 20}, {0, 20}};
      const auto prism =
          support::MakeMesh(support::Turned(support::Revolved(profile, false, sides), {1, 2, 3}, 0.7));
      VRKPolyDetectPatch detection;
      for (const int seed : prism->GetTriangleIterator())
        EXPECT_EQ(Click(detection, Form::Sphere, seed, *prism).status, E_FAIL) << sides << ' ' << depth;
    }
}

// All corners lie in two circles, and so also on a sphere and on tori.
TEST(DetectPatch, TakesNoPipeForABall) {
  for (const double height : {3, 8, 20}) {
    const auto pipe = support::MakeMesh(support::CappedTube(10, height, 72, 1));
    VRKPolyDetectPatch detection;
    EXPECT_EQ(Click(detection, Form::Cylinder, 145, *pipe).triangles.Size(), 2 * 72);
    for (const int type : {Form::Sphere, Form::Torus})
      EXPECT_EQ(Click(detection, type, 145, *pipe).status, E_FAIL) << height << ' ' << type;
  }
}

// Some of its corners lie on such a form, but no whole triangle does.
TEST(DetectPatch, TakesNoShaftWithATaperForABallOrCone) {
  const struct {
    double thin, low, taper;
    int type, strip;  // row of the clicked triangle
  } shafts[] = {{18, 10, 10, Form::Cone, 2}, {18, 15, 10, Form::Cone, 2}, {12, 25, 20, Form::Sphere, 0}};
  constexpr int kAround = 32;
  for (const auto& [thin, low, taper, type, strip] : shafts) {
    const double end = low + taper;
    const std::vector<VRKMathPoint2D> profile{{20, 0}, {20, low}, {thin, end}, {thin, end + 10}};
    const auto shaft = support::MakeMesh(support::Revolved(profile, false, kAround));
    const int seed = (2 * strip + 1) * kAround;
    VRKPolyDetectPatch detection;
    EXPECT_EQ(Click(detection, type, seed, *shaft).status, E_FAIL) << thin << ' ' << low;
    EXPECT_EQ(Click(detection, Form::Cylinder, seed, *shaft).triangles.Size(), 2 * kAround)
        << thin << ' ' << low;
  }
}

// All its corners lie on the rod.
TEST(DetectPatch, TakesTheFlatEndOfARodForNoRod) {
  Shape rod = support::Tube(3, 12, 32, 1);
  const int nbTriangles = static_cast<int>(rod.triangles.size());
  std::vector<int> rim;
  for (std::size_t v = 0; v < rod.points.size(); ++v)
    if (rod.points[v].z > 6) rim.push_back(static_cast<int>(v) + 1);
  for (std::size_t i = 2; i < rim.size(); ++i) rod.triangles.push_back({rim[0], rim[i - 1], rim[i]});
  const auto mesh = support::MakeMesh(rod);
  VRKPolyDetectPatch detection;
  EXPECT_EQ(Click(detection, Form::Cylinder, nbTriangles + 12, *mesh).status, E_FAIL);
  EXPECT_EQ(Click(detection, Form::Cylinder, 12, *mesh).triangles.Size(), nbTriangles);
}

// Strips across their faces lie on other forms to the tolerance, but not exactly.
TEST(DetectPatch, TakesNoStripOfAnotherFormForAnAnswer) {
  for (const bool isRounded : {false, true}) {
    support::Shape torus = support::Torus(20, 5, 60, 40), ball = support::Icosphere(10, 3);
    for (support::Shape* shape : {&torus, &ball})
      for (VRKMathPoint& p : shape->points)
        if (isRounded)
          p = {std::round(1e4 * p.x) / 1e4, std::round(1e4 * p.y) / 1e4, std::round(1e4 * p.z) / 1e4};
    const auto ring = support::MakeMesh(torus), sphere = support::MakeMesh(ball);
    for (const int type : {Form::Cylinder, Form::Cone, Form::Sphere, Form::Torus}) {
      VRKPolyDetectPatch detection;
      EXPECT_EQ(Click(detection, type, 777, *ring).triangles.Size(),
                type == Form::Torus ? ring->GetNbTriangles() : 0)
          << type << isRounded;
      EXPECT_EQ(Click(detection, type, 777, *sphere).triangles.Size(),
                type == Form::Sphere ? sphere->GetNbTriangles() : 0)
          << type << isRounded;
    }
  }
}

// Within its noise a strip across a face lies on other forms as well; the whole face does not.
TEST(DetectPatch, TakesNoStripOfAnotherFormOnANoisyPart) {
  const struct {
    int type;
    Shape shape;
  } faces[] = {{Form::Torus, support::Torus(20, 5, 60, 40)}, {Form::Cone, support::Cone(20, 8, 25, 72, 20)}};
  for (const auto& face : faces) {
    const auto mesh = support::MakeMesh(support::WithNoise(face.shape, 0.01, 5));
    VRKPolyDetectPatch detection;
    for (const int type : {Form::Cylinder, Form::Cone, Form::Sphere, Form::Torus})
      for (const int seed : {777, 1401}) {
        const int count = Click(detection, type, seed, *mesh).triangles.Size();
        if (type == face.type)
          EXPECT_GE(count, 0.95 * mesh->GetNbTriangles()) << type << ' ' << seed;
        else
          EXPECT_EQ(count, 0) << face.type << " as " << type << ' ' << seed;
      }
  }
}

TEST(DetectPatch, TakesNoPieceOfANoisyRingForAPipe) {
  const auto ring = support::MakeMesh(support::WithNoise(support::Torus(20, 2, 60, 12), 0.01, 0));
  for (const int seed : {7, 367, 727, 1087}) {
    VRKPolyDetectPatch detection;
    EXPECT_LT(Click(detection, Form::Cylinder, seed, *ring).status, 0) << seed;
  }
}

// A narrow chamfer lies near a wide cylinder, ball and torus, but on none of them. Noise may cost a corner.
TEST(DetectPatch, TakesNoChamferForAnotherForm) {
  for (const double turn : {1.0, 1.5, 3.0}) {
    const Shape chamfer = support::Cone(30, 27, std::sqrt(3.0), 24, 2, turn);
    const auto mesh = support::MakeMesh(support::WithNoise(chamfer, 0.0001, 3));
    VRKPolyDetectPatch detection;
    EXPECT_GE(Click(detection, Form::Cone, 48, *mesh).triangles.Size(), 0.95 * mesh->GetNbTriangles())
        << turn;
    for (const int type : {Form::Cylinder, Form::Sphere, Form::Torus})
      EXPECT_EQ(Click(detection, type, 48, *mesh).status, E_FAIL) << turn << ' ' << type;
  }
}

// Where facets may lean by more, a click for a plane had spread over bent faces as over uneven ones.
TEST(DetectPatch, KeepsAPlaneSmallOnBentFacesOnly) {
  for (const float align : {3.F, 5.F, 10.F}) {
    VRKPolyDetectPatch detection;
    detection.SetToleranceAlign(align);
    for (const Shape& shape : {support::Torus(20, 5, 90, 36), support::Icosphere(12, 4)}) {
      const auto mesh = support::MakeMesh(shape);
      const auto getNormal = [&](int t) { return VRKFacetNormal(mesh->GetTrianglePositions(t)); };
      for (int seed = 1; seed <= mesh->GetNbTriangles(); seed += 305)
        for (const int t : Click(detection, Form::Plane, seed, *mesh).triangles)
          EXPECT_LE(FoldedAngle(getNormal(seed), getNormal(t)), 2 * align) << seed;
    }
    Shape plate = support::Patch(100, 60, 20, 12);
    std::mt19937 random(3);
    for (std::size_t i = 0; i < plate.points.size(); i += 5)
      plate.points[i].z += 0.1 * align * (random() / 2147483648.0 - 1);
    const auto uneven = support::MakeMesh(plate);
    const int nb = uneven->GetNbTriangles();
    int nbWhole = 0;
    for (const int seed : uneven->GetTriangleIterator())
      nbWhole += Click(detection, Form::Plane, seed, *uneven).triangles.Size() >= 0.95 * nb;
    EXPECT_GE(nbWhole, 0.8 * nb) << align;
  }
}

// Noise and dents bend a plane in every way, but none of them all over.
TEST(DetectPatch, TakesNoDentedPlaneForAWideForm) {
  std::mt19937 random(3);
  for (int plate = 0; plate < 10; ++plate) {
    Shape shape = support::WithNoise(support::Patch(40, 30, 20, 20), 0.01 * (plate % 5), 7 + plate);
    for (int dent = 0; dent < 4; ++dent) shape.points[random() % shape.points.size()].z += 0.4;
    const auto mesh = support::MakeMesh(support::Turned(shape, {1, 2, 3}, 0.7));
    for (const int type : std::vector<int>{Form::Cylinder, Form::Cone, Form::Sphere}) {
      VRKPolyDetectPatch detection;
      const int seed = 1 + static_cast<int>(random() % 800);
      const Clicked found = Click(detection, type, seed, *mesh);
      EXPECT_LT(found.triangles.Size(), 100) << plate << ' ' << type << ' ' << seed;  // a dent may have one
    }
  }
}

// A few triangles of a noisy plane lie near many forms.
TEST(DetectPatch, TakesNoNoiseForAForm) {
  const auto sheet = support::MakeMesh(support::WithNoise(support::Patch(40, 40, 40, 40), 0.2, 3));
  VRKPolyDetectPatch detection;
  for (int seed = 500; seed < 2700; seed += 240) {
    VRKPolyIntegerSetPartition partition;
    VRKPolySegmentLayer layer;
    EXPECT_EQ(detection.Run(Form::Cylinder, seed, *sheet, partition, layer), E_FAIL) << seed;
  }
}

// Pieces of it lie near cylinders, whose corners are off by little more than those of reduced meshes.
TEST(DetectPatch, FindsNoCylinderOnAnOval) {
  for (const int around : {36, 48, 72}) {
    Shape oval = support::CappedTube(10, 4, around, 1);
    for (VRKMathPoint& p : oval.points) p.y *= 0.6;
    const auto mesh = support::MakeMesh(support::Turned(oval, {1, 2, 3}, 0.7));
    VRKPolyDetectPatch detection;
    for (int seed = 1; seed <= 2 * around; seed += 5)
      EXPECT_EQ(Click(detection, Form::Cylinder, seed, *mesh).status, E_FAIL) << around << ' ' << seed;
  }
}

}  // namespace
