/*
 * Picks single pipes and planes by a seed point in sampled or scanned clouds, and checks the form,
 * its points and the status. A detector needs run_init_graph once and then run_init_segmentation
 * before a pick with run_from_seed; Pick does the last two together. Seeds and the picked points
 * count from 1, while the vectors of the clouds count from 0, hence the many additions and
 * subtractions of 1. Constraints and settings stay in the detector from one pick to the next.
 */
#include <gtest/gtest.h>

#include <random>
#include <set>
#include <sstream>

#include "VRKPolyDetectPrimitivesInCloud.h"
#include "kernels/folded_angle.h"
#include "support/messages.h"
#include "support/plants.h"

namespace {

using Detector = VRKPolyDetectPrimitivesInCloud;
using support::Pipe;
using support::PlantCloud;
using support::SamplePart;
using support::Wall;

constexpr double kTolerance = 5;  // the default

class Picking : public testing::Test {
 protected:
  struct Picked {
    HRESULT status;
    VRKRawCollint points;
    VRKPolyGeometricForm form;
  };
  // The status of the pick is handed back unchecked, since some tests expect a failure. Only the
  // preparation has to succeed here.
  static Picked Pick(Detector& detector, int mode, int seed) {
    Picked picked;
    EXPECT_EQ(detector.run_init_segmentation(), S_OK);
    picked.status = detector.run_from_seed(mode, seed, picked.points, picked.form);
    return picked;
  }

  support::Messages m_Messages;
};

// A pipe over a floor.
PlantCloud MakePipeOnFloor(double radius) {
  // The pipe has the seeds 1 to 20000 and the floor those from 20001 to 40000. The tests choose
  // their clicks by these ranges.
  PlantCloud cloud = SamplePart(Pipe{{0, 0, 400}, {2000, 300, 400}, radius}, 20000, 0.5, 1, 0);
  cloud.Append(SamplePart(Wall{{-500, -1000, 0}, {3000, 0, 0}, {0, 2000, 0}}, 20000, 0.5, 2, 1));
  return cloud;
}

TEST_F(Picking, FindsThePipeUnderAnyOfItsPoints) {
  constexpr int kClicks = 20;
  for (const double radius : {60.0, 100.0}) {
    const PlantCloud cloud = MakePipeOnFloor(radius);
    Detector detector(cloud.points);
    ASSERT_EQ(detector.run_init_graph(), S_OK);
    // A fixed seed, so that the clicks are the same in each run of the test.
    std::mt19937 random(3);
    int nbFound = 0;
    for (int click = 0; click < kClicks; ++click) {
      const Picked picked = Pick(detector, Detector::Tubes, 1 + static_cast<int>(random() % 20000));
      // Some clicks may find nothing, at most 2 of 20, which is checked after the loop. What is
      // found, however, has to be right.
      if (picked.status != S_OK) continue;
      ++nbFound;
      VRKMathPoint point;
      VRKMathVector axis;
      double found = 0;
      ASSERT_TRUE(picked.form.GetCylinderParameters(point, axis, found));
      EXPECT_NEAR(found, radius, 0.5);
      EXPECT_LT(FoldedAngle(axis, {2000, 300, 0}), 0.2);
      EXPECT_GT(picked.points.Size(), 19000);
      // A set drops duplicates, so equal sizes mean that no point was picked twice.
      EXPECT_EQ(std::set(picked.points.begin(), picked.points.end()).size(),
                static_cast<std::size_t>(picked.points.Size()));
      EXPECT_LE(detector.GetMaxDeviation(), kTolerance);
      EXPECT_GT(detector.GetpercentOfpointsInTolerance(), 99);
    }
    EXPECT_GE(nbFound, 0.9 * kClicks) << radius;
    // The floor is no pipe.
    for (int click = 0; click < 5; ++click)
      EXPECT_EQ(Pick(detector, Detector::Tubes, 20001 + static_cast<int>(random() % 20000)).status, E_FAIL);
  }
}

// Walls and pipes that hide one another, near the scanners and far from them.
TEST_F(Picking, FindsWhatAScannerSees) {
  constexpr int kClicks = 4;
  // The order counts: parts 0 and 1 are the floor and a wall, parts 2 to 5 the pipes. The checks
  // at the end of the test address them by these numbers.
  const std::vector<support::PlantPart> plant{
      Wall{{0, 0, 0}, {6000, 0, 0}, {0, 4000, 0}},     Wall{{0, 4000, 0}, {6000, 0, 0}, {0, 0, 3000}},
      Pipe{{500, 1500, 2300}, {5500, 1500, 2400}, 80}, Pipe{{500, 2200, 2600}, {5500, 2200, 2500}, 120},
      Pipe{{500, 3000, 500}, {5500, 3000, 500}, 160},  Pipe{{4500, 2300, 0}, {4500, 2300, 3000}, 250}};
  const std::vector<VRKMathPoint> scanners{{1500, 600, 1500}, {5300, 900, 1500}};
  const PlantCloud cloud = support::ScanPlant(plant, scanners, 0.5, 1, 1);
  // Seeds by part. How many points a part gets depends on what the scanners see of it, so a click
  // is drawn from the part's own list, which must not be empty.
  std::vector<std::vector<int>> pointsOfPart(plant.size());
  for (std::size_t i = 0; i < cloud.parts.size(); ++i)
    pointsOfPart[cloud.parts[i]].push_back(static_cast<int>(i) + 1);

  Detector detector(cloud.points);
  detector.SetToleranceOnVertices(3);
  detector.run_init_graph();
  std::mt19937 random(1);
  int nbRight = 0;
  for (std::size_t part = 0; part < plant.size(); ++part)
    for (int click = 0; click < kClicks; ++click) {
      const auto* pipe = std::get_if<Pipe>(&plant[part]);
      const int seed = pointsOfPart[part][random() % pointsOfPart[part].size()];
      const Picked picked = Pick(detector, pipe ? Detector::Tubes : Detector::Planes, seed);
      VRKMathPoint point;
      VRKMathVector direction;
      double radius = 0;
      // The getters return false for a form of another kind, so a pick that found nothing adds
      // nothing to nbRight.
      if (picked.form.GetCylinderParameters(point, direction, radius)) {
        EXPECT_NEAR(radius, pipe->radius, 1);
        EXPECT_LT(FoldedAngle(direction, pipe->end2 - pipe->end1), 0.1);
        ++nbRight;
      }
      if (picked.form.GetPlaneParameters(point, direction)) {
        const Wall& wall = std::get<Wall>(plant[part]);
        nbRight += FoldedAngle(direction, Cross(wall.side1, wall.side2)) < 0.2;
      }
    }
  // With 6 parts and 4 clicks on each the bound is 21.6, so 22 of the 24 picks have to be right.
  EXPECT_GE(nbRight, 0.9 * kClicks * static_cast<double>(plant.size()));

  // Pipes are made of planes that face anywhere.
  const auto isFound = [&](int part, int mode) {
    return Pick(detector, mode, pointsOfPart[part][pointsOfPart[part].size() / 2]).status == S_OK;
  };
  // From here on only planes that face along z are kept: the floor is still found, the wall, which
  // faces along y, is not. The pipes must not suffer from this.
  detector.SetRemovalOfPlanesBasedOnNormal({0, 0, 1}, 0.2, 0);
  EXPECT_TRUE(isFound(0, Detector::Planes));
  EXPECT_FALSE(isFound(1, Detector::Planes));
  for (int pipe = 2; pipe < 6; ++pipe) EXPECT_TRUE(isFound(pipe, Detector::Tubes)) << pipe;
}

// A scanner in a tunnel sees its points in rows, and on a few of them narrow pipes lie as well.
TEST_F(Picking, FindsATunnelAroundTheScanner) {
  constexpr double kRadius = 2000, kScanner = 2000;
  const std::vector<support::PlantPart> tunnel{Pipe{{0, 0, 0}, {12 * kRadius, 0, 0}, kRadius}};
  // The scanner stands inside the tunnel, 2000 from its start and off its axis by 200 and 400, so
  // the distances to the wall differ all round.
  const PlantCloud cloud = support::ScanPlant(tunnel, {{VRKMathPoint{kScanner, 200, 400}}}, 0.5, 2, 6);
  std::vector<int> beside;
  // Seeds from a ring only 10 wide around the scanner, where the wall is nearest to it.
  for (std::size_t i = 0; i < cloud.points.size(); ++i)
    if (std::abs(cloud.points[i].x - kScanner) < 5) beside.push_back(static_cast<int>(i) + 1);
  Detector detector(cloud.points);
  detector.SetToleranceOnVertices(7.5);
  detector.SetMinRadius(300);
  detector.SetMaxRadius(6000);
  ASSERT_EQ(detector.run_init_graph(), S_OK);
  // Takes about 15 clicks spread over the ring. It needs at least 15 points in it, as the step
  // would otherwise be 0 and the loop would not end.
  for (std::size_t i = 0; i < beside.size(); i += beside.size() / 15) {
    const Picked picked = Pick(detector, Detector::Tubes, beside[i]);
    VRKMathPoint point;
    VRKMathVector axis;
    double found = 0;
    EXPECT_TRUE(picked.form.GetCylinderParameters(point, axis, found)) << beside[i];
    EXPECT_NEAR(found, kRadius, 0.01 * kRadius) << beside[i];
  }
}

TEST_F(Picking, KeepsWhatIsImposed) {
  const PlantCloud cloud = MakePipeOnFloor(100);
  Detector detector(cloud.points);
  detector.run_init_graph();
  const int onPipe = 10, onFloor = 30000;
  VRKMathPoint point;
  VRKMathVector direction;
  double radius = 0;

  // The pipe has the radius 100, but 101 is imposed. That is well within the tolerance of 5, so
  // the pick succeeds and has to return 101 itself and not a fitted value.
  detector.FixedConstraintsForCylinder({2000, 300, 0}, 101.0);
  Picked picked = Pick(detector, Detector::Tubes, onPipe);
  ASSERT_EQ(picked.status, S_OK);
  ASSERT_TRUE(picked.form.GetCylinderParameters(point, direction, radius));
  EXPECT_NEAR(radius, 101, 1e-9);
  EXPECT_LT(FoldedAngle(direction, {2000, 300, 0}), 1e-6);
  // Axis and radius are released separately. Both have to go, or they would bind later picks of
  // tubes.
  detector.RemoveAxisConstraintsForCylinder();
  detector.RemoveRadiusConstraintsForCylinder();

  detector.FixedConstraintsForPlane({0, 0.0001, 0});  // too short to count
  // The first pass runs with the constraint that is too short, and finds the floor by itself. The
  // second one runs with the normal that is set at the end of the first.
  for (const VRKMathVector& normal : {VRKMathVector{0, 0, 1}, VRKMathVector{0, 0.001, 1}}) {
    picked = Pick(detector, Detector::Planes | Detector::Tubes, onFloor);
    ASSERT_EQ(picked.status, S_OK);
    ASSERT_TRUE(picked.form.GetPlaneParameters(point, direction));
    EXPECT_LT(FoldedAngle(direction, normal), 0.01);
    EXPECT_NEAR(point.z, 0, 0.1);
    EXPECT_GT(picked.points.Size(), 19000);
    EXPECT_GT(detector.GetAverageDeviation(), 0);
    VRKMathPoint farthest;
    // The result is a place in the list of picked points, not a point number. The entry at that
    // place counts from 1, hence the subtraction before the cloud is read.
    const int place = detector.GetPointWithMaxDeviation(farthest);
    EXPECT_EQ(cloud.points[picked.points[place] - 1], farthest);
    // The same direction as the second normal of the loop at twice its length, so the length of an
    // imposed normal must not matter.
    detector.FixedConstraintsForPlane({0, 0.002, 2});
  }
}

// Of every pipe a strip lies on cylinders that lean from it or have another radius.
TEST_F(Picking, RefusesImposedValuesThatLeaveAStrip) {
  constexpr double kRadius = 150;
  const std::vector<support::PlantPart> plant{Wall{{-1000, -1000, 0}, {2000, 0, 0}, {0, 2000, 0}},
                                              Pipe{{0, 0, 0}, {0, 0, 2500}, kRadius}};
  const std::vector<VRKMathPoint> scanners{{-2000, -500, 1600}, {1800, -900, 1500}, {300, 2000, 1700}};
  const PlantCloud cloud = support::ScanPlant(plant, scanners, 0.3, 1, 1);
  std::vector<int> onPipe;
  for (std::size_t i = 0; i < cloud.parts.size(); ++i)
    if (cloud.parts[i] == 1) onPipe.push_back(static_cast<int>(i) + 1);
  Detector detector(cloud.points);
  detector.SetToleranceOnVertices(2.5);
  ASSERT_EQ(detector.run_init_graph(), S_OK);
  // Lean in degrees, factor of the radius, and whether the pipe is found. With the tolerance 2.5,
  // a radius of 150.75 is 0.75 off and passes, while 157.5 is 7.5 off and does not.
  for (const auto& [lean, factor, isFound] : {std::tuple{0., 1., true},
                                              {0., 1.005, true},
                                              {0.1, 1., true},
                                              {0., 1.05, false},
                                              {0., 1.2, false},
                                              {0., 2., false},
                                              {1., 1., false},
                                              {3., 1., false}}) {
    // Over the height of 2500 a lean of 0.1 degrees shifts the axis by 4.4, or 2.2 to either side
    // of the middle, which the tolerance still covers. One degree shifts it by 44, so only a strip
    // of the pipe would fit.
    const VRKMathVector axis{std::tan(lean / VRKRadianToDegree), 0, 1};
    // A case imposes either the axis or the radius; the other one is passed as zero and stays
    // free.
    if (factor == 1)
      detector.FixedConstraintsForCylinder(axis, 0.0);
    else
      detector.FixedConstraintsForCylinder(VRKMathVector{}, factor * kRadius);
    for (const std::size_t click : {1, 3, 5}) {
      // Clicks at one, three and five sixths of the pipe's points, so that the answer does not
      // hang on one place.
      const Picked picked = Pick(detector, Detector::Tubes, onPipe[click * onPipe.size() / 6]);
      EXPECT_EQ(picked.status, isFound ? S_OK : E_FAIL) << lean << ' ' << factor;
      if (isFound) {
        EXPECT_GT(picked.points.Size(), 0.9 * static_cast<double>(onPipe.size()));
      }
    }
  }
}

TEST_F(Picking, AnswersWhatCannotBePicked) {
  PlantCloud cloud = MakePipeOnFloor(100);
  // It comes after the 40000 points of pipe and floor, so its seed is 40001, the last valid one.
  cloud.points.push_back({0, 0, 5000});  // on nothing
  Detector detector(cloud.points);
  EXPECT_EQ(detector.run_init_segmentation(), E_FAIL);  // no graph yet
  const VRKPolyNeighborsGraph* graph = nullptr;
  const VRKPolyKDTree* tree = nullptr;
  // This builds only the graph and the tree. The normals come with run_init_graph, and without
  // them the segmentation is refused as well.
  ASSERT_EQ(detector.RunBuildGraph(20, graph, tree), S_OK);
  EXPECT_EQ(detector.run_init_segmentation(), E_FAIL);  // no normals yet
  detector.run_init_graph();
  const int alone = 40001, onFloor = 30000;
  struct Case {
    int mode, seed;
    HRESULT status;
    const char* message;
  };
  const char* const kOutside = " ---- Index outside nb vertices ---- \n";
  const char* const kNoOwner = " ---- Internal Error Pb for BQV ---- \n";
  // Junctions cannot be picked, yet asking for them is no failure. Seeds 0 and 40002 are just
  // outside the range. The lone point fails silently for planes, but with a message for tubes and
  // spheres.
  for (const auto& [mode, seed, status, message] : {Case{Detector::Junctions, onFloor, S_OK, ""},
                                                    {Detector::Planes, 0, E_FAIL, kOutside},
                                                    {Detector::Spheres, alone + 1, E_FAIL, kOutside},
                                                    {Detector::Planes, alone, E_FAIL, ""},
                                                    {Detector::Tubes, alone, E_FAIL, kNoOwner},
                                                    {Detector::Spheres, alone, E_FAIL, kNoOwner},
                                                    {Detector::Spheres, onFloor, E_FAIL, ""}}) {
    detector.run_init_segmentation();
    // Drops what the preparation has written, so that only messages of the pick are compared.
    m_Messages.Take();
    // Not empty on purpose: a pick without a result has to clear the list it is given.
    VRKRawCollint points{1, 2, 3};
    VRKPolyGeometricForm form;
    EXPECT_EQ(detector.run_from_seed(mode, seed, points, form), status);
    EXPECT_EQ(m_Messages.Take(), message);
    EXPECT_EQ(points.Size(), 0);
    EXPECT_EQ(form.GetType(), VRKPolyGeometricForm::FreeSurface);
  }

  // What a run has found is not for picks, and stays.
  VRKRawCollint points;
  VRKPolyGeometricForm form;
  // After a full run picks are refused until run_init_segmentation is called again, and they leave
  // the primitives and the owners of the points as they were.
  for (const int version : {0, 1, 2}) {
    detector.Setversion(version, 0);
    ASSERT_EQ(detector.Run(), S_OK);
    const int nbFound = detector.GetNbPrimitives(), ofPoint = detector.GetPrimitiveOfPoint(1);
    for (const int mode : {Detector::Planes, Detector::Tubes})
      EXPECT_EQ(detector.run_from_seed(mode, 1, points, form), E_FAIL);
    EXPECT_EQ(detector.GetNbPrimitives(), nbFound);
    EXPECT_EQ(detector.GetPrimitiveOfPoint(1), ofPoint);
  }
  detector.run_init_segmentation();

  // Settings may change between the steps.
  detector.SetSizeOfNeighborhood(0);
  EXPECT_EQ(detector.run_from_seed(Detector::Tubes, 1, points, form), E_FAIL);
  EXPECT_EQ(detector.run_init_segmentation(), E_FAIL);
  detector.SetSizeOfNeighborhood(30);
  EXPECT_EQ(Pick(detector, Detector::Planes, onFloor).status, S_OK);
}

}  // namespace
