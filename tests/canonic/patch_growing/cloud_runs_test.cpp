/*
 * Clicks points of generated clouds and checks what grows from them: the right form, a refusal, or
 * the same answer from a used detector as from a fresh one. Click hides which of two overloads of
 * RunCloud answers, so a test can hold both to the same expectations. Points have numbers from 1
 * towards the detector and indices from 0 in the vectors, and several tests tell from the number,
 * or from cloud.parts, to which part a point belongs. One test leaves the detector out and runs
 * CloudGrowth on an octree that it builds itself.
 */
#include <gtest/gtest.h>

#include <numeric>
#include <random>

#include "VRKPolyDetectPatch.h"
#include "kernels/folded_angle.h"
#include "patch_growing/cloud_growth.h"
#include "support/plants.h"
#include "support/shapes.h"

namespace {

using Form = VRKPolyGeometricForm;

struct Clicked {
  HRESULT status = E_FAIL;
  VRKRawCollint points;
  Form form;
};
// Through the detector, which counts kinds from 1, or through the octree.
Clicked Click(VRKPolyDetectPatch& detection, std::span<const VRKMathPoint> cloud, int type, int seed,
              double tolerance, bool byOctree) {
  // The octree run gets the cloud, and an entry of 1 for each point, with every call. The other
  // overload gets neither, so its detector must have been built from the same points.
  const std::vector<int> active(cloud.size(), 1);
  Clicked result;
  VRKRawCollint seeds;
  // Every type but Plane becomes 2 in the run without the octree, so with byOctree false only
  // Plane and Cylinder may be asked for.
  result.status =
      byOctree ? detection.RunCloud(type, seed, cloud, active, tolerance, seeds, result.points, result.form)
               : detection.RunCloud(type == Form::Plane ? 1 : 2, seed, tolerance, result.points, result.form);
  return result;
}

// A pipe above a floor, every fourth point a stray one, turned and moved.
struct Scene {
  static constexpr int kNbOfPart = 15000;
  static constexpr double kRadius = 150;
  // The order makes the numbers: 1 to 15000 are the pipe, 15001 to 30000 the floor, and the stray
  // points follow. The tests pick and count points by these ranges.
  explicit Scene(double noise) {
    support::Shape scene;
    scene.points =
        support::SamplePart(support::Pipe{{-1000, 0, 600}, {1000, 0, 600}, kRadius}, kNbOfPart, noise, 1)
            .points;
    const auto floor = support::SamplePart(support::Wall{{-1000, -1000, 0}, {2000, 0, 0}, {0, 2000, 0}},
                                           kNbOfPart, noise, 2);
    scene.points.insert(scene.points.end(), floor.points.begin(), floor.points.end());
    std::mt19937 random(5);
    std::uniform_real_distribution<double> anywhere(-1100, 1100);
    for (int i = 0; i < 2 * kNbOfPart / 3; ++i)
      scene.points.push_back({anywhere(random), anywhere(random), anywhere(random)});
    // The turn keeps the origin in place, so these two markers come out as directions. They are
    // taken off again in reverse order, up first, and before the shift below, which would spoil
    // them.
    scene.points.push_back({1, 0, 0});  // tell how all was turned
    scene.points.push_back({0, 0, 1});
    points = support::Turned(scene, {1, 2, 3}, 0.7).points;
    up = points.back() - VRKMathPoint{};
    points.pop_back();
    along = points.back() - VRKMathPoint{};
    points.pop_back();
    for (VRKMathPoint& p : points) p += VRKMathVector{1e5, -2e5, 5e4};
  }
  std::vector<VRKMathPoint> points;
  VRKMathVector along, up;
};

TEST(ClickedClouds, GiveTheWholeFormFromAnyOfItsPoints) {
  constexpr int kClicks = 10;
  for (const double noise : {1.0, 4.0}) {
    const Scene scene(noise);
    VRKPolyDetectPatch detection(scene.points);
    std::mt19937 random(3);
    for (const bool byOctree : {false, true})
      for (const int type : std::vector<int>{Form::Plane, Form::Cylinder}) {
        int nbWhole = 0;
        for (int click = 0; click < kClicks; ++click) {
          // The offset picks the part: 0 gives seeds from 1 to 15000 on the pipe, 15000 gives
          // seeds from 15001 to 30000 on the floor.
          const int offset = type == Form::Plane ? Scene::kNbOfPart : 0,
                    seed = offset + 1 + static_cast<int>(random() % Scene::kNbOfPart);
          const Clicked found = Click(detection, scene.points, type, seed, 3 * noise, byOctree);
          const auto nbOwn = std::count_if(found.points.begin(), found.points.end(), [&](int point) {
            return point > offset && point <= offset + Scene::kNbOfPart;
          });
          VRKMathPoint point;
          VRKMathVector direction;
          // A plane has no radius and leaves this value as it is, so the radius check below then
          // passes.
          double radius = Scene::kRadius;
          if (!found.form.GetPlaneParameters(point, direction))
            found.form.GetCylinderParameters(point, direction, radius);
          // Whole means more than 14700 of the part's 15000 points. Stray points that were taken
          // along do not count against it.
          nbWhole += nbOwn > 0.98 * Scene::kNbOfPart && std::abs(radius - Scene::kRadius) < noise &&
                     FoldedAngle(direction, type == Form::Plane ? scene.up : scene.along) < 0.1;
        }
        EXPECT_GE(nbWhole, 0.9 * kClicks) << noise << ' ' << byOctree << ' ' << type;
      }
  }
}

// Within the noise it lies on any cylinder that is wide enough.
TEST(ClickedClouds, TakeNoWallForAPipe) {
  const Scene scene(2);
  VRKPolyDetectPatch detection(scene.points);
  for (const bool byOctree : {false, true})
    for (int click = 0; click < 10; ++click) {
      // Seeds 15001, 16501 and so on to 28501, all on the floor.
      const int seed = Scene::kNbOfPart + 1 + click * Scene::kNbOfPart / 10;
      const Clicked found = Click(detection, scene.points, Form::Cylinder, seed, 6, byOctree);
      EXPECT_EQ(found.status, E_FAIL) << byOctree << ' ' << seed;
    }
}

// A square post, of which a scanner sees two sides.
TEST(ClickedClouds, HardlyTakeAPostForAPipe) {
  constexpr int kClicks = 40;
  int nbPipes = 0;
  for (const double width : {140.0, 300.0}) {
    const VRKMathVector x{width, 0, 0}, y{0, width, 0}, z{0, 0, 2500};
    const std::vector<support::PlantPart> post{
        support::Wall{{0, 0, 0}, x, z}, support::Wall{{0, width, 0}, x, z}, support::Wall{{0, 0, 0}, y, z},
        support::Wall{{width, 0, 0}, y, z}};
    const std::vector<VRKMathPoint> scanners{{-2000, -2000, 1500}, {2500, 2000, 1500}};
    const support::PlantCloud cloud = support::ScanPlant(post, scanners, 0.3, 1, 1);
    // It needs no points of its own, as the octree run gets the cloud with each call.
    VRKPolyDetectPatch detection;
    std::mt19937 random(1);
    for (int click = 0; click < kClicks / 2; ++click) {
      const int seed = 1 + static_cast<int>(random() % cloud.points.size());
      nbPipes += Click(detection, cloud.points, Form::Cylinder, seed, 4, true).status == S_OK;
    }
  }
  EXPECT_LT(nbPipes, 0.25 * kClicks);
}

// In a cloud of more than a million points a leaf holds a thousand: four such reach from a pipe to the wall.
TEST(ClickedClouds, GiveAPipeBesideAWallHoweverMuchALeafHolds) {
  constexpr double kRadius = 30;
  // The pipe spans y from 60 to 120, which leaves a gap of 60, its own width, to the wall at y =
  // 0.
  const std::vector<support::PlantPart> plant{support::Wall{{0, 0, 0}, {600, 0, 0}, {0, 0, 500}},
                                              support::Pipe{{0, 90, 250}, {600, 90, 250}, kRadius}};
  const std::vector<VRKMathPoint> scanners{{100, 1200, 300}, {500, 1200, 100}};
  const support::PlantCloud cloud = support::ScanPlant(plant, scanners, 0.15, 1, 1);
  std::vector<int> numbers(cloud.points.size());
  std::iota(numbers.begin(), numbers.end(), 1);
  VRKPolyPointsOctreeOper octree;
  // A thousand points for a leaf are asked for directly, so the cloud need not have a million
  // points.
  octree.BuildOctree(numbers, cloud.points, 1000);
  PatchSettings settings{VRKGetDefaultTolerance()};
  settings._ToleranceDigit = 4;
  CloudGrowth growth(settings, octree, cloud.points, {});
  constexpr int kClicks = 10;
  int nbRight = 0;
  std::mt19937 random(1);
  // Only points of the pipe, part 1 of the plant, count as clicks; others are drawn again.
  for (int click = 0; click < kClicks;) {
    const std::size_t seed = random() % cloud.points.size();
    if (cloud.parts[seed] != 1) continue;
    ++click;
    const auto patch = growth.ExpandCylinderAroundPoint(static_cast<int>(seed) + 1);
    // A click that grew nothing counts as a miss. std::get would throw if the patch held another
    // form.
    nbRight += patch && std::abs(std::get<CylinderValues>(patch->form).radius - kRadius) < 1;
  }
  EXPECT_GE(nbRight, 0.9 * kClicks);
}

// A floor with a column, a pipe that stands on it and bends at its top, and a ball, seen by a scanner.
TEST(ClickedClouds, GiveThePipesOfAHallAlsoFromTheirEndsButNoBall) {
  constexpr int kClicks = 12;
  // Parts count from 0 in this order: 1 and 2 are the upright pipes, 4 is the ball. Floor and bend
  // are never clicked.
  const std::vector<support::PlantPart> hall{
      support::Wall{{0, 0, 0}, {6000, 0, 0}, {0, 4000, 0}},
      support::Pipe{{5300, 3000, 0}, {5300, 3000, 3000}, 250},
      support::Pipe{{700, 3300, 0}, {700, 3300, 1900}, 150},
      support::Bend{{{1000, 3300, 1900}, {-1, 0, 0}, {0, 0, 1}, {0, 1, 0}}, 150, 300, VRKPI / 2},
      support::Ball{{2500, 1000, 1000}, 400}};
  const std::vector<VRKMathPoint> scanners{{1700, 1700, 1700}, {4900, 1500, 1600}};
  const support::PlantCloud cloud = support::ScanPlant(hall, scanners, 0.5, 1, 1);
  VRKPolyDetectPatch detection(cloud.points);
  std::mt19937 random(7);
  for (const bool byOctree : {false, true}) {
    int nbRight = 0, nbBalls = 0;
    for (const int part : {1, 2, 4}) {
      const auto* pipe = std::get_if<support::Pipe>(&hall[part]);
      for (int click = 0; click < kClicks;) {
        const std::size_t seed = random() % cloud.points.size();
        const bool isAtFoot = click % 2 == 0;
        // Even clicks take a pipe below z = 200, odd ones higher up. The count rises only for
        // accepted points, so the two alternate, while the ball takes any of its points.
        if (cloud.parts[seed] != part || (pipe && isAtFoot != (cloud.points[seed].z < 200))) continue;
        ++click;
        const Clicked found =
            Click(detection, cloud.points, Form::Cylinder, static_cast<int>(seed) + 1, 4, byOctree);
        VRKMathPoint point;
        VRKMathVector direction;
        double radius = 0;
        // No cylinder is a miss on a pipe, but the right answer on the ball.
        if (!found.form.GetCylinderParameters(point, direction, radius)) continue;
        if (pipe)
          nbRight += std::abs(radius - pipe->radius) < 1 && FoldedAngle(direction, {0, 0, 1}) < 0.1;
        else
          ++nbBalls;
      }
    }
    EXPECT_GE(nbRight, 0.9 * 2 * kClicks) << byOctree;
    EXPECT_EQ(nbBalls, 0) << byOctree;
  }
}

// Small clouds of clutter, flat pieces and threads: mostly there is nothing to find, but never anything else
// than was clicked, and never anything that depends on former clicks.
TEST(ClickedClouds, HoldTheClickedPointOrNothing) {
  std::mt19937 random(7);
  std::uniform_real_distribution<double> anywhere(-100, 100);
  int nbFound = 0;
  for (int cloud = 0; cloud < 150; ++cloud) {
    std::vector<VRKMathPoint> points;
    for (int piece = 0; piece < 4; ++piece) {
      const VRKMathPoint corner{anywhere(random), anywhere(random), anywhere(random)};
      const VRKMathVector side1{anywhere(random), anywhere(random), anywhere(random)},
          side2{anywhere(random), anywhere(random), anywhere(random)},
          side3{anywhere(random), anywhere(random), anywhere(random)};
      const std::size_t kind = random() % 3;  // a thread, a flat piece, clutter
      // Factors from -1 to 1 spread 60 points along one, two or three sides around the corner.
      for (int i = 0; i < 60; ++i)
        points.push_back(corner + anywhere(random) / 100 * side1 +
                         (kind > 0 ? anywhere(random) / 100 : 0) * side2 +
                         (kind > 1 ? anywhere(random) / 100 : 0) * side3);
    }
    VRKPolyDetectPatch used(points);
    for (int click = 0; click < 4; ++click) {
      const int seed = 1 + static_cast<int>(random() % points.size());
      const Clicked found = Click(used, points, Form::Plane, seed, 5, false);
      // The comparison comes before the status check, so failed clicks, too, must agree with a
      // fresh detector.
      VRKPolyDetectPatch fresh(points);
      EXPECT_TRUE(std::ranges::equal(found.points, Click(fresh, points, Form::Plane, seed, 5, false).points));
      if (found.status != S_OK) continue;
      ++nbFound;
      EXPECT_GT(found.points.Locate(seed), 0) << cloud << ' ' << seed;
    }
  }
  // Of 600 clicks. Without this the test would pass if nothing were ever found.
  EXPECT_GT(nbFound, 50);
}

}  // namespace
