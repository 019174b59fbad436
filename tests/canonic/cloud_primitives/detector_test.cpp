/*
 * Runs the primitive detector on made-up clouds whose shapes are known and compares what it
 * reports with them: types, radii, ends, point lists, neighbours, status codes and messages. A
 * test samples or scans its parts, configures a detector, calls Run and only then asks for
 * primitives. Primitives and points count from 1 in the detector's answers, while the clouds' own
 * vectors count from 0, hence the many "point - 1". GetTubes gathers the tubes for checks of
 * geometry, Describe turns a result into text for exact comparison, and kVersions takes many tests
 * through the variants of the algorithm.
 */
#include "VRKPolyDetectPrimitivesInCloud.h"

#include <gtest/gtest.h>
#include <tbb/global_control.h>

#include <limits>
#include <random>
#include <set>
#include <sstream>

#include "support/messages.h"
#include "support/plants.h"
#include "support/shapes.h"
#include "support/tally.h"
#include "system/error.h"

namespace {

using Detector = VRKPolyDetectPrimitivesInCloud;
using support::Pipe;
using support::PlantCloud;
using support::SamplePart;
using support::Wall;

constexpr double kNoise = 0.5;

// The number goes to Setversion, and SetCoverage is called on top where coverage is set. Loops
// unpack the two fields by position as [version, coverage], so their order matters.
struct Version {
  int number;
  bool coverage;
};

// Coverage is paired with number 1 only; the entry before it runs the same number without it, so a
// failure that prints "11" but not "10" points at coverage.
constexpr std::array kVersions{Version{0, false}, Version{1, false}, Version{1, true}, Version{2, false}};

// One tube as the detector tells it. Which end is end1 is up to the detector, so checks on ends
// have to accept both orders; nbPoints is the length of its point list.
struct FoundTube {
  VRKMathPoint end1, end2;
  double radius = 0;
  int nbPoints = 0;
};

// Keeps the order of the detector's primitives, on which tests rely that compare tubes by index.
// Other types are skipped, so an index in this list is not the number of the primitive once
// something else stands before a tube.
std::vector<FoundTube> GetTubes(const Detector& detector) {
  std::vector<FoundTube> tubes;
  for (int i = 1; i <= detector.GetNbPrimitives(); ++i) {
    if (detector.GetPrimitiveType(i) != Detector::Tube) continue;
    FoundTube tube;
    detector.GetTubePrimitive(i, tube.end1, tube.end2, tube.radius);
    VRKRawCollint points;
    detector.GetPrimitiveContent(i, points);
    tube.nbPoints = points.Size();
    tubes.push_back(tube);
  }
  return tubes;
}

// With a noise of 1.5.
void SetUpForScan(Detector& detector) {
  detector.SetSearchMode(Detector::Planes | Detector::Tubes);
  detector.Setversion(2, false);
  // A little over three times the noise: 3 * 1.5 = 4.5.
  detector.SetToleranceOnVertices(5);
  detector.SetMinPrimitiveNbrPoints(300);
}

// Lines have no sense of direction, so opposite vectors count as parallel: 170 degrees becomes 10.
// The result is in degrees, from 0 to 90; limits given in radians must be converted before
// comparing.
double GetAngleBetweenLines(const VRKMathVector& a, const VRKMathVector& b) {
  return std::min(a.AngleTo(b), 180 - a.AngleTo(b));
}

// Floor, wall, two pipes and a column; `thinning` leaves out points.
PlantCloud MakePlant(int thinning = 1) {
  // The last argument of each call is the part number that later appears in parts: 0 for the
  // floor, 1 for the wall, 2 and 3 for the pipes and 4 for the column. The one before it is the
  // seed, different for each part so that their noise is not the same. With a thinning of 6 the
  // floor has 10000 points and the first pipe 6666.
  PlantCloud cloud;
  cloud.Append(SamplePart(Wall{{0, 0, 0}, {6000, 0, 0}, {0, 6000, 0}}, 60000 / thinning, 1, 1, 0));
  cloud.Append(SamplePart(Wall{{0, 6000, 0}, {6000, 0, 0}, {0, 0, 3000}}, 30000 / thinning, 1, 2, 1));
  cloud.Append(SamplePart(Pipe{{500, 1000, 800}, {5500, 1000, 800}, 100}, 40000 / thinning, 1, 3, 2));
  cloud.Append(SamplePart(Pipe{{500, 2000, 1200}, {5500, 2000, 1200}, 60}, 30000 / thinning, 1, 4, 3));
  cloud.Append(SamplePart(Pipe{{3000, 4000, 0}, {3000, 4000, 3000}, 250}, 30000 / thinning, 1, 5, 4));
  return cloud;
}

// Every number that a caller can read.
std::string Describe(const Detector& detector) {
  std::ostringstream out;
  // 17 significant digits tell any two different doubles apart, so equal text means equal numbers
  // to the last bit. With fewer digits, small differences between runs would go unnoticed.
  out.precision(17);
  VRKRawCollint list;
  for (int i = 1; i <= detector.GetNbPrimitives(); ++i) {
    VRKPolyGeometricForm form;
    detector.GetGeometricForm(i, form);
    // Declared anew for each primitive, because both getters below are called whatever its type
    // is; values of the primitive before it cannot slip into the text.
    VRKMathPoint p;
    VRKMathVector d;
    double r = 0;
    form.GetPlaneParameters(p, d);
    form.GetCylinderParameters(p, d, r);
    out << detector.GetPrimitiveType(i) << ' ' << p << ' ' << d << ' ' << r << " points";
    detector.GetPrimitiveContent(i, list);
    for (const int point : list) out << ' ' << point;
    detector.GetPrimitiveNeighbors(i, list);
    out << " neighbours";
    for (const int neighbor : list) out << ' ' << neighbor;
    out << '\n';
  }
  return out.str();
}

class CloudPrimitives : public testing::Test {
 protected:
  // Holds what the detector has written. Take returns the text and empties it, so a test calls it
  // just before the step whose messages it wants to see alone.
  support::Messages m_Messages;
};

TEST_F(CloudPrimitives, AreTheFloorWallAndPipesOfAPlant) {
  const PlantCloud plant = MakePlant();
  Detector detector(plant.points);
  detector.SetSearchMode(Detector::Planes | Detector::Tubes);
  ASSERT_EQ(detector.Run(), S_OK);
  ASSERT_EQ(detector.GetNbPrimitives(), 5);
  const std::vector<FoundTube> tubes = GetTubes(detector);
  ASSERT_EQ(tubes.size(), 3u);
  // In the order of the parts 2, 3 and 4. The three tubes are primitives 1 to 3 and the two planes
  // follow as 4 and 5, which the checks below take for granted.
  const std::array radii{100.0, 60.0, 250.0}, lengths{5000.0, 5000.0, 3000.0};
  for (int i = 0; i < 3; ++i) {
    EXPECT_NEAR(tubes[i].radius, radii[i], 0.5);
    EXPECT_NEAR(tubes[i].end1.DistanceTo(tubes[i].end2), lengths[i], 5);
  }
  // The floor is expected as primitive 4 and the wall as 5. The sign of a plane's normal is left
  // open, so the angle is taken between lines.
  for (const auto& [primitive, normal] : {std::pair{4, VRKMathVector{0, 0, 1}}, {5, {0, 1, 0}}}) {
    VRKMathPoint origin;
    VRKMathVector found;
    detector.GetPlanePrimitive(primitive, origin, found);
    EXPECT_LT(GetAngleBetweenLines(found, normal), 0.01);
  }

  // Points know their primitive, and nearly all come from one part of the plant.
  for (int i = 1; i <= 5; ++i) {
    VRKRawCollint points;
    detector.GetPrimitiveContent(i, points);
    // Counts by part which points the primitive holds; the largest count must exceed 99 % of its
    // points. Primitive and part numbers need not agree, so the test only asks that one part
    // dominates.
    std::array<int, 5> perPart{};
    for (const int point : points) {
      ++perPart[plant.parts[point - 1]];
      ASSERT_EQ(detector.GetPrimitiveOfPoint(point), i);
    }
    EXPECT_GT(*std::max_element(perPart.begin(), perPart.end()), 0.99 * points.Size());
    double largest = 0, mean = 0, within = 0;
    detector.GetMaxMeanDistance(i, largest, mean, within);
    // A percentage: more than 99 of 100 points lie within the tolerance.
    EXPECT_GT(within, 99);
    EXPECT_LT(mean, 1);
  }
  VRKRawCollint unaffected;
  detector.GetUnaffectedPoints(unaffected);
  // The plant is asked for 190000 points in all, so fewer than 3800 may stay without a primitive.
  EXPECT_LT(unaffected.Size(), 0.02 * plant.points.size());
}

// Wall and column stand on the floor, pipes and a plate hang free.
TEST_F(CloudPrimitives, AreNeighborsWhereTheyTouch) {
  PlantCloud plant = MakePlant();
  plant.Append(SamplePart(Wall{{500, 500, 2000}, {2000, 0, 0}, {0, 400, 0}}, 8000, 1, 6, 5));
  // Both directions are listed because each primitive names its own neighbours; a contact told by
  // one side only would lack its mirror pair and fail. The plate, part 5, and the pipes, 2 and 3,
  // must not appear at all.
  const std::set<std::pair<int, int>> touching{{0, 1}, {1, 0}, {0, 4}, {4, 0}};
  for (const auto& [version, coverage] : kVersions) {
    Detector detector(plant.points);
    detector.SetSearchMode(Detector::Planes | Detector::Tubes);
    detector.Setversion(version, 0);
    if (coverage) detector.SetCoverage();
    ASSERT_EQ(detector.Run(), S_OK);
    const auto getPart = [&](int primitive) {
      VRKRawCollint points;
      detector.GetPrimitiveContent(primitive, points);
      return plant.parts[points[points.Size() / 2] - 1];  // the first ones may lie on the floor
    };
    // Pairs are kept by part and not by primitive, so it does not matter in which order a version
    // lists its primitives, or whether it splits one contact over several.
    std::set<std::pair<int, int>> told;
    for (int i = 1; i <= detector.GetNbPrimitives(); ++i) {
      VRKRawCollint neighbors;
      detector.GetPrimitiveNeighbors(i, neighbors);
      for (const int neighbor : neighbors) told.insert({getPart(i), getPart(neighbor)});
    }
    EXPECT_EQ(told, touching) << version << coverage;
  }
}

TEST_F(CloudPrimitives, AreTheSameInEveryRunOfEqualClouds) {
  const PlantCloud plant = MakePlant(6);
  const auto run = [&] {
    Detector detector(plant.points);
    detector.SetSearchMode(Detector::Planes | Detector::Tubes);
    detector.Run();
    return Describe(detector);
  };
  const std::string first = run();
  {  // other addresses, one thread
    // Strings of 0 to 299 characters fill the heap before the next run, so that its allocations
    // land elsewhere. A result that hung on the order of addresses, as of pointers in a sorted
    // set, would then change.
    std::vector<std::unique_ptr<std::string>> clutter;
    for (int i = 0; i < 100000; ++i) clutter.push_back(std::make_unique<std::string>(i % 300, ' '));
    // The step alternates between 1 and 2: indices 0, 1, 3, 4, 6, 7 and so on are freed, which
    // leaves holes of many sizes between the strings that stay.
    for (std::size_t i = 0; i < clutter.size(); i += 1 + i % 3) clutter[i].reset();
    // The limit holds as long as this object lives, so it ends with the block and the later runs
    // may use several threads again.
    const tbb::global_control oneThread(tbb::global_control::max_allowed_parallelism, 1);
    EXPECT_TRUE(run() == first);
  }

  // The program starts anew, comes here and tells what it has found.
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  // The death test matches the child's output against a regular expression. A digest consists of
  // digits only, whereas the description itself holds points and may hold plus signs, which would
  // have a meaning there.
  const auto getDigest = [](const std::string& text) {
    return std::to_string(std::hash<std::string>()(text));
  };
  EXPECT_EXIT(
      {
        std::cerr << getDigest(run());
        std::exit(0);
      },
      testing::ExitedWithCode(0), getDigest(first));

  // A second run of one detector takes the planes up again, but not when a setting has changed.
  Detector detector(plant.points);
  // From here on one detector is kept and changed step by step, so the order of the checks counts:
  // each setting stays in force for those that follow.
  detector.SetSearchMode(Detector::Planes | Detector::Tubes);
  detector.Run();
  const auto growsPlanes = [&] {
    // Drops the messages of earlier runs; otherwise a growth of planes reported before would be
    // taken for one of this run.
    m_Messages.Take();
    detector.Run();
    return m_Messages.Contain("DetectPlanesWithGrowingRegion");
  };
  EXPECT_FALSE(growsPlanes());
  EXPECT_TRUE(Describe(detector) == first);
  detector.SetMinRadius(20);  // also where strips are left to be grown from random points
  detector.Run();
  // The reference: a fresh detector with the same settings has no earlier planes to take up. If
  // the reused ones differed from newly grown ones in any number, the two descriptions would
  // differ.
  Detector other(plant.points);
  other.SetSearchMode(Detector::Planes | Detector::Tubes);
  other.SetMinRadius(20);
  other.Run();
  EXPECT_TRUE(Describe(detector) == Describe(other));
  detector.SetPlaneHorizontalOrVerticalOnly(true);
  EXPECT_TRUE(growsPlanes());
  detector.SetRemovalOfPlanesBasedOnNormal({0, 0, 0.5}, 0.1, 0);  // keeps horizontal planes
  EXPECT_TRUE(growsPlanes());
  int nbPlanes = 0;
  for (int i = 1; i <= detector.GetNbPrimitives(); ++i) {
    if (detector.GetPrimitiveType(i) != Detector::Plane) continue;
    VRKMathPoint origin;
    VRKMathVector normal;
    detector.GetPlanePrimitive(i, origin, normal);
    // The tolerance of 0.1 was given in radians; here it becomes 5.7 degrees.
    EXPECT_LT(GetAngleBetweenLines(normal, {0, 0, 1}), 0.1 * VRKRadianToDegree);
    ++nbPlanes;
  }
  // Without this the loop above would also pass if no plane were found at all.
  EXPECT_GE(nbPlanes, 1);
}

TEST_F(CloudPrimitives, FindOnePipeInAnyDirection) {
  // The allowed error of the radius goes with the version: 1 for number 2, but 0.05 for number 1,
  // with or without coverage.
  struct Pipeline {
    int version;
    bool coverage;
    double radiusError;
  };
  std::mt19937 random(5);
  std::normal_distribution<double> component;
  for (const auto& [version, coverage, radiusError] :
       {Pipeline{2, false, 1}, {1, false, 0.05}, {1, true, 0.05}})
    for (const double radius : {60.0, 80.0, 130.0, 400.0}) {
      // Three normal deviates, scaled to length 1, give a direction that favours no axis. The
      // generator lives outside the loops, so each case draws another axis, and adding or moving a
      // case changes those of the cases after it.
      const VRKMathVector axis =
          VRKMathVector{component(random), component(random), component(random)}.Normalized();
      // Coordinates in the millions leave fewer digits for the small differences between points;
      // fits that square them without first moving the cloud near the origin lose accuracy.
      const VRKMathPoint start{400000, 5800000, 100};  // as in a national grid
      const PlantCloud pipe = SamplePart(Pipe{start, start + 2000 * axis, radius}, 20000, kNoise, 7);
      Detector detector(pipe.points);
      detector.Setversion(version, 0);
      if (coverage) detector.SetCoverage();
      detector.Run();
      const std::vector<FoundTube> tubes = GetTubes(detector);
      ASSERT_EQ(tubes.size(), 1u) << version << ' ' << radius;
      // The thinnest pipe gets half as much again: 1.5 for version 2 and 0.075 for version 1.
      EXPECT_NEAR(tubes[0].radius, radius, radius > 60 ? radiusError : 1.5 * radiusError);
      // Over the length of 2000, 0.35 degrees amount to about 12 sideways.
      EXPECT_LT(GetAngleBetweenLines(tubes[0].end2 - tubes[0].end1, axis), 0.35);
      EXPECT_NEAR(tubes[0].end1.DistanceTo(tubes[0].end2), 2000, 5);
      EXPECT_GT(tubes[0].nbPoints, 0.96 * 20000);
    }
}

// Both limits are the nominal radius of the pipe wanted; the other one has the next size of a catalogue.
// Single normals of the caller are no numbers.
TEST_F(CloudPrimitives, AreFoundByTheirOwnRadius) {
  constexpr double kNaN = std::numeric_limits<double>::quiet_NaN();
  for (const auto& [radius, next] : {std::pair{57.15, 69.85}, {84.15, 79.5}, {136.5, 161.95}}) {
    PlantCloud pipes = SamplePart(Pipe{{0, 0, 0}, {2000, 0, 0}, radius}, 12000, 1, 1);
    pipes.Append(SamplePart(Pipe{{0, 500, 0}, {2000, 500, 0}, next}, 12000, 1, 2));
    // Computes normals and nothing else, so that they can be handed to the detectors below as the
    // caller's own.
    Detector estimator(pipes.points);
    estimator.SetComputeOnlyNormals();
    ASSERT_EQ(estimator.Run(), S_OK);
    std::vector<VRKMathVector> normals(estimator.GetNormals().begin(), estimator.GetNormals().end());
    // Puts NaN in place of 80 of the 24000 normals. The copy above is what gets changed, and each
    // detector below receives the same damaged list.
    for (std::size_t i = 0; i < normals.size(); i += 300) normals[i] = {kNaN, kNaN, kNaN};
    for (const auto& [version, coverage] : kVersions) {
      Detector detector(pipes.points);
      detector.Setversion(version, 0);
      if (coverage) detector.SetCoverage();
      detector.SetToleranceOnVertices(2.5);
      detector.SetNormals(normals);
      // Both limits are equal, so a fitted radius hardly ever meets them exactly and the detector
      // must allow some slack. It must not allow much: 84.15 and 79.5 are only 4.65 apart, less
      // than twice the tolerance of 2.5, and yet the second pipe may not be reported.
      detector.SetMinRadius(radius);
      detector.SetMaxRadius(radius);
      ASSERT_EQ(detector.Run(), S_OK);
      const std::vector<FoundTube> tubes = GetTubes(detector);
      ASSERT_EQ(tubes.size(), 1u) << radius << ' ' << version << coverage;
      EXPECT_NEAR(tubes[0].radius, radius, 0.5);
    }
  }
}

TEST_F(CloudPrimitives, KeepPipesSideBySideApart) {
  PlantCloud pipes = SamplePart(Pipe{{0, 0, 0}, {2000, 0, 0}, 100}, 20000, kNoise, 1);
  // The axes are 204 apart and both radii are 100, which leaves a gap of 4 between the surfaces,
  // or eight times the noise.
  pipes.Append(SamplePart(Pipe{{0, 204, 0}, {2000, 204, 0}, 100}, 20000, kNoise, 2));
  for (const int version : {1, 2}) {
    Detector detector(pipes.points);
    detector.Setversion(version, 0);
    detector.Run();
    const std::vector<FoundTube> tubes = GetTubes(detector);
    ASSERT_EQ(tubes.size(), 2u);
    for (const FoundTube& tube : tubes) EXPECT_NEAR(tube.radius, 100, 1.5);
  }
}

TEST_F(CloudPrimitives, AreOnePipeWhenTwoScannersSeeASideEach) {
  const std::vector<support::PlantPart> pipe{Pipe{{0, 0, 0}, {0, 0, 3000}, 150}};
  // Each scanner stands 2500 from the axis and can see 2 * acos(150 / 2500), about 173 degrees of
  // the round. The two views therefore do not meet: on either side a strip of about 7 degrees, or
  // 18 along the surface, stays empty. Both halves must still end up in one tube.
  const std::vector<VRKMathPoint> scanners{{-2500, 0, 1500}, {2500, 0, 1500}};
  const PlantCloud cloud = support::ScanPlant(pipe, scanners, 0.15, kNoise, 1);
  for (const auto& [version, coverage] : {std::pair{0, false}, {1, false}, {1, true}, {2, false}}) {
    Detector detector(cloud.points);
    detector.SetToleranceOnVertices(3);
    detector.Setversion(version, 0);
    if (coverage) detector.SetCoverage();
    ASSERT_EQ(detector.Run(), S_OK);
    const std::vector<FoundTube> tubes = GetTubes(detector);
    ASSERT_EQ(tubes.size(), 1u) << version << coverage;
    EXPECT_NEAR(tubes[0].radius, 150, 1);
    // Neither half alone could reach this share, so the tube must hold points of both views.
    EXPECT_GT(tubes[0].nbPoints, 0.9 * static_cast<double>(cloud.points.size()));
  }
}

// A long pipe above the scanners: the lines of points along it lie close together or far apart, and normals
// are all but arbitrary. In the corner of a room narrow strips of both walls lie on a cylinder.
TEST_F(CloudPrimitives, TellPipesFromCornersWhateverTheNormals) {
  const std::vector<support::PlantPart> pipe{Pipe{{3800, 5000, 2800}, {7400, 5000, 2800}, 55}};
  const std::vector<support::PlantPart> room{Wall{{0, 0, 0}, {8000, 0, 0}, {0, 4000, 0}},
                                             Wall{{0, 4000, 0}, {8000, 0, 0}, {0, 0, 3000}}};
  const std::vector<VRKMathPoint> scanners{{1500, 700, 1600}, {6500, 700, 1700}, {7000, 4900, 1700}};
  // The third scanner, at y = 4900, stands almost beneath the pipe, whose axis is at y = 5000. It
  // would be behind the room's wall at y = 4000, so the room is scanned by the first two only. The
  // last number is how many tubes must come out: one for the pipe, none for the room.
  for (const auto& [plant, nbScanners, step, nbTubes] : {std::tuple{&pipe, 3, 0.3, 1}, {&room, 2, 0.5, 0}}) {
    const PlantCloud cloud = support::ScanPlant(*plant, std::span(scanners).first(nbScanners), step, 1, 3);
    for (const int version : {0, 1, 2}) {
      Detector detector(cloud.points);
      detector.SetToleranceOnVertices(2.5);
      detector.SetMinRadius(30);
      detector.Setversion(version, 0);
      ASSERT_EQ(detector.Run(), S_OK);
      EXPECT_EQ(std::ssize(GetTubes(detector)), nbTubes) << version;
    }
  }
}

// A flat-oval duct above the scanners: its round sides go on in its flat one without an edge.
TEST_F(CloudPrimitives, IncludeTheRoundSidesOfADuct) {
  constexpr double kRadius = 90;
  for (const double width : {150.0, 400.0}) {  // between the axes
    // The two cylinders are given whole; their inner halves lie inside the duct, between the flat
    // sides at z = -90 and z = 90, which touch the cylinders along their lowest and highest lines.
    const std::vector<support::PlantPart> duct{Pipe{{0, 0, 0}, {4000, 0, 0}, kRadius},
                                               Pipe{{0, width, 0}, {4000, width, 0}, kRadius},
                                               Wall{{0, 0, -kRadius}, {4000, 0, 0}, {0, width, 0}},
                                               Wall{{0, 0, kRadius}, {4000, 0, 0}, {0, width, 0}}};
    const std::vector<VRKMathPoint> scanners{{1000, -2000, -1500}, {3000, width + 2000, -1500}};
    const PlantCloud cloud = support::ScanPlant(duct, scanners, 0.35, 1.5, 5);
    Detector detector(cloud.points);
    SetUpForScan(detector);
    ASSERT_EQ(detector.Run(), S_OK);
    // Both scanners stand far below, at z = -1500, and cannot see the flat side at z = 90. That
    // leaves two round sides and one plane.
    EXPECT_EQ(detector.GetNbPrimitives(), 3) << width;
    const std::vector<FoundTube> tubes = GetTubes(detector);
    EXPECT_EQ(tubes.size(), 2u) << width;
    for (const FoundTube& tube : tubes) EXPECT_NEAR(tube.radius, kRadius, 2) << width;
  }
}

// Scanners look into a bin: the far side of its wall shows its inner face close behind the outer one.
TEST_F(CloudPrimitives, IncludeOpenVesselsWhoseWallIsSeenFromBothSides) {
  constexpr double kRadius = 300, kScanNoise = 1.5;
  for (const double wall : {6.0, 9.0, 15.0}) {
    // Outer and inner face are two cylinders about one axis, only 6 to 15 apart, while the
    // tolerance is 5.
    const std::vector<support::PlantPart> bin{Wall{{-3000, -3000, 0}, {6000, 0, 0}, {0, 6000, 0}},
                                              Pipe{{0, 0, 0}, {0, 0, 700}, kRadius},
                                              Pipe{{0, 0, 0}, {0, 0, 700}, kRadius - wall}};
    const std::vector<VRKMathPoint> scanners{{2500, 0, 1700}, {-1200, 2000, 1700}, {-1200, -2000, 1700}};
    const PlantCloud cloud = support::ScanPlant(bin, scanners, 0.25, kScanNoise, 5);
    Detector detector(cloud.points);
    SetUpForScan(detector);
    ASSERT_EQ(detector.Run(), S_OK);
    const std::vector<FoundTube> tubes = GetTubes(detector);
    ASSERT_FALSE(tubes.empty()) << wall;
    // Accepts the radius of either face, anything between them and 3 more at both ends. For a wall
    // of 15 the range is 292.5 ± 10.5, from 282 to 303. How many tubes come out is left open, as
    // long as there is one.
    for (const FoundTube& tube : tubes) EXPECT_NEAR(tube.radius, kRadius - wall / 2, wall / 2 + 3) << wall;
  }
}

// The rings of a profiler stand much farther apart than the points of each.
TEST_F(CloudPrimitives, IncludeASewerSeenInRings) {
  // Points of a ring are 8 apart and rings 120, with about 629 points to a ring and 100 rings.
  constexpr double kRadius = 800, kStep = 8, kApart = 15 * kStep;
  std::mt19937 random(3);
  std::normal_distribution<double> noise(0, 2);
  std::vector<VRKMathPoint> points;
  for (int ring = 0; ring < 100; ++ring)
    for (double angle = 0; angle < 2 * VRKPI; angle += kStep / kRadius) {
      const double radius = kRadius + noise(random);
      points.push_back({ring * kApart, radius * std::cos(angle), radius * std::sin(angle)});
    }
  Detector detector(points);
  detector.SetSearchMode(Detector::Planes | Detector::Tubes);
  // Along a single ring 40 neighbours would reach 160 to either side, more than the 120 to the
  // next ring, so a neighbourhood of this size takes in points of other rings. Were it to stay
  // within one ring, its points would lie on a curve and tell no direction of the surface.
  detector.SetSizeOfNeighborhood(40);
  ASSERT_EQ(detector.Run(), S_OK);
  ASSERT_EQ(detector.GetNbPrimitives(), 1);
  const std::vector<FoundTube> tubes = GetTubes(detector);
  ASSERT_EQ(tubes.size(), 1u);
  EXPECT_NEAR(tubes[0].radius, kRadius, 1);
}

// From plane to plane one comes through a bend from one pipe into the next.
TEST_F(CloudPrimitives, PartAPipeAtItsBends) {
  constexpr double kRadius = 70, kBend = 210, kQuarter = VRKPI / 2;
  // Three straight pipes joined by two quarter bends that lie in different planes: along x, then
  // up, then along y. Each bend's frame has its origin at the centre of the arc, the first
  // direction pointing to where the arc starts and the second the way it sets out.
  const std::vector<support::PlantPart> plant{
      Pipe{{0, 0, 0}, {1500, 0, 0}, kRadius},
      support::Bend{{{1500, 0, kBend}, {0, 0, -1}, {1, 0, 0}, {0, -1, 0}}, kRadius, kBend, kQuarter},
      Pipe{{1500 + kBend, 0, kBend}, {1500 + kBend, 0, 1800}, kRadius},
      support::Bend{
          {{1500 + kBend, kBend, 1800}, {0, -1, 0}, {0, 0, 1}, {-1, 0, 0}}, kRadius, kBend, kQuarter},
      Pipe{{1500 + kBend, kBend, 1800 + kBend}, {1500 + kBend, 2000, 1800 + kBend}, kRadius}};
  for (const auto& [version, coverage] : kVersions)
    for (const std::uint32_t seed : {1, 3, 5}) {
      const PlantCloud cloud = support::SamplePlant(plant, 12000, kNoise, seed);
      Detector detector(cloud.points);
      detector.SetToleranceOnVertices(3.5);
      detector.SetSearchMode(Detector::Tubes);
      detector.SetMinPrimitiveNbrPoints(50);  // fewer than a short piece of a bend has
      detector.Setversion(version, 0);
      if (coverage) detector.SetCoverage();
      ASSERT_EQ(detector.Run(), S_OK);
      const std::vector<FoundTube> tubes = GetTubes(detector);
      EXPECT_EQ(tubes.size(), 3u) << version << coverage << ' ' << seed;
      double length = 0;
      // Pieces of a bend have enough points to pass the limit of 50, so the count of three is what
      // shows that none of them was taken for a pipe.
      for (const FoundTube& tube : tubes) {
        EXPECT_NEAR(tube.radius, kRadius, 2) << version << coverage << ' ' << seed;
        length += tube.end1.DistanceTo(tube.end2);
      }
      // The straight parts are 1500, 1800 - 210 = 1590 and 2000 - 210 = 1790 long, 4880 together.
      // The slack is 7.5 * 70 = 525, shared by the four ends that meet a bend; the two outer ends
      // are free.
      EXPECT_NEAR(length, 4880, 7.5 * kRadius) << "four ends reach into bends";
    }
}

// Beside a bend a piece of the pipe may come up with another radius, and gets the right one only later.
TEST_F(CloudPrimitives, AreTwoPipesWhereOneBendsAlongAWall) {
  constexpr double kRadius = 70, kBend = 280, kHeight = 1800;
  // The arc begins at (1280 - 280, 400, 1800), the top of the upright pipe, and after a quarter
  // turn arrives at (1280, 400, 2080), which is end1 below. Changing kBend or kHeight moves all
  // three parts together.
  const VRKMathAxis frame{{1000 + kBend, 400, kHeight}, {-1, 0, 0}, {0, 0, 1}, {0, 1, 0}};
  const VRKMathPoint end1{1000 + kBend, 400, kHeight + kBend}, end2{3000 + kBend, 400, kHeight + kBend};
  for (const std::uint32_t seed : {1, 17}) {
    // The offsets 100, 200 and 300 give each part its own noise, and since the seeds are 1 and 17,
    // no seed is used twice.
    PlantCloud cloud = SamplePart(Wall{{0, 0, 0}, {4000, 0, 0}, {0, 0, 2500}}, 50000, 1, seed);
    cloud.Append(SamplePart(Pipe{{1000, 400, 0}, {1000, 400, kHeight}, kRadius}, 15000, 1, seed + 100));
    cloud.Append(SamplePart(support::Bend{frame, kRadius, kBend, VRKPI / 2}, 4000, 1, seed + 200));
    cloud.Append(SamplePart(Pipe{end1, end2, kRadius}, 15000, 1, seed + 300));
    Detector detector(cloud.points);
    detector.SetSearchMode(Detector::Planes | Detector::Tubes);
    detector.SetToleranceOnVertices(2.5);
    detector.SetMinRadius(25);
    detector.SetMinPrimitiveNbrPoints(200);
    ASSERT_EQ(detector.Run(), S_OK);
    // Two and not three: the bend must not count as a pipe, nor may a piece beside it be left over
    // as a tube of its own.
    EXPECT_EQ(GetTubes(detector).size(), 2u) << seed;
  }
}

TEST_F(CloudPrimitives, IncludeAPipeOfWhichAQuarterIsSeen) {
  PlantCloud pipe = SamplePart(Pipe{{0, 0, 0}, {2500, 0, 0}, 80}, 60000, kNoise, 1);
  // Keeps the quarter with y and z not below 0, about 15000 of the 60000 points. Only points is
  // thinned, so parts no longer matches it by index and must not be used afterwards.
  std::erase_if(pipe.points, [](const VRKMathPoint& p) { return p.y < 0 || p.z < 0; });
  for (const auto& [version, coverage] : kVersions) {
    Detector detector(pipe.points);
    detector.SetToleranceOnVertices(2.5 * kNoise);
    detector.Setversion(version, 0);
    if (coverage) detector.SetCoverage();
    ASSERT_EQ(detector.Run(), S_OK);
    const std::vector<FoundTube> tubes = GetTubes(detector);
    ASSERT_EQ(tubes.size(), 1u) << version << coverage;
    EXPECT_NEAR(tubes[0].radius, 80, 1);
    // The share is taken from what is left after the cut.
    EXPECT_GT(tubes[0].nbPoints, 0.95 * static_cast<double>(pipe.points.size()));
  }
}

// Thin pipes on a noisy scan, and one that a single scanner sees from one side, come as no row of planes.
TEST_F(CloudPrimitives, IncludeThinPipesOfNoisyScans) {
  const std::vector<support::PlantPart> plant{
      Wall{{0, 0, 0}, {6000, 0, 0}, {0, 4000, 0}},      Pipe{{500, 3000, 700}, {5500, 3000, 700}, 60},
      Pipe{{500, 3300, 1200}, {5500, 3300, 1200}, 80},  Pipe{{1000, 2500, 0}, {1000, 2500, 2500}, 70},
      Pipe{{500, 2900, 2200}, {5500, 2900, 2200}, 100}, Pipe{{4700, 2400, 0}, {4700, 2400, 2500}, 60}};
  const std::vector<VRKMathPoint> scanners{{1800, 700, 1500}, {4200, 700, 1500}};
  for (const double noise : {1.0, 3.0}) {
    const PlantCloud cloud = support::ScanPlant(plant, scanners, 0.5, noise, 1);
    for (const auto& [version, coverage] : kVersions) {
      Detector detector(cloud.points);
      // The tolerance follows the noise, 2.5 for the first and 7.5 for the second. At 7.5 it is an
      // eighth of the radius of the thinnest pipe, 60.
      detector.SetToleranceOnVertices(2.5 * noise);
      detector.SetMinRadius(30);
      detector.SetMinPrimitiveNbrPoints(300);
      detector.SetSearchMode(Detector::Planes | Detector::Tubes);
      detector.Setversion(version, 0);
      if (coverage) detector.SetCoverage();
      ASSERT_EQ(detector.Run(), S_OK);
      // The floor and five pipes make six, with nothing left over: a pipe that came in two pieces
      // would raise the count, and one that was missed would lower it.
      EXPECT_EQ(detector.GetNbPrimitives(), std::ssize(plant)) << version << coverage << ' ' << noise;
      for (const FoundTube& tube : GetTubes(detector)) {
        // Tells whether a tube is this part of the plant. A wall gives a null pointer and never
        // matches. The tube's ends may come in either order, so each end of the pipe is compared
        // with the nearer one, and must have it within 30; the radius may be off by less than the
        // noise.
        const auto isSame = [&](const support::PlantPart& part) {
          const Pipe* pipe = std::get_if<Pipe>(&part);
          return pipe && std::abs(tube.radius - pipe->radius) < noise &&
                 std::min(tube.end1.DistanceTo(pipe->end1), tube.end2.DistanceTo(pipe->end1)) < 30 &&
                 std::min(tube.end1.DistanceTo(pipe->end2), tube.end2.DistanceTo(pipe->end2)) < 30;
        };
        // Exactly one match for each tube: none would mean a wrong tube.
        EXPECT_EQ(std::count_if(plant.begin(), plant.end(), isSame), 1)
            << version << coverage << ' ' << noise << ' ' << tube.radius << tube.end1 << tube.end2;
      }
    }
  }
}

// Two pipes and the bend between them, each seen whole. The bend is no pipe, and draws neither pipe askew.
TEST_F(CloudPrimitives, AreJoinedByElbowsOfAnyAngle) {
  constexpr double kLength = 1500;
  const VRKMathVector along{1, 0, 0}, up{0, 0, 1};
  // The fields are given by position in the list below: angle in degrees, radius of the pipe,
  // radius of the bend, noise and seed.
  struct Case {
    double degrees, radius, bend, noise;
    std::uint32_t seed;
  };
  for (const auto& [degrees, radius, bend, noise, seed] : {Case{45, 100, 300, 0.5, 1},
                                                           {60, 100, 300, 0.5, 1},
                                                           {90, 100, 300, 0.5, 1},
                                                           {45, 162, 324, 2, 10},
                                                           {90, 162, 324, 2, 20},
                                                           {45, 110, 220, 2, 50},
                                                           {90, 110, 330, 1, 10},
                                                           {90, 70, 420, 1, 1}}) {
    const double angle = degrees / VRKRadianToDegree;
    // The first pipe runs along x and ends where the arc begins, straight below the centre of the
    // bend.
    const VRKMathPoint end{kLength, 0, 0}, centre = end + bend * up;
    const VRKMathVector further = std::cos(angle) * along + std::sin(angle) * up;
    // The point of the arc after the full angle, from where the second pipe leaves along its
    // tangent. At 90 degrees and a bend of 300 this is (1800, 0, 300) and the pipe goes straight
    // up; at 45 degrees it is about (1712, 0, 88).
    const VRKMathPoint start = centre + bend * (std::sin(angle) * along - std::cos(angle) * up);
    const std::vector<support::PlantPart> plant{
        Pipe{{0, 0, 0}, end, radius}, support::Bend{{centre, -up, along, {0, -1, 0}}, radius, bend, angle},
        Pipe{start, start + kLength * further, radius}};
    const PlantCloud cloud = support::SamplePlant(plant, 12000, noise, seed);
    for (const auto& [version, coverage] : kVersions) {
      Detector detector(cloud.points);
      // The tolerance is never below 3: a noise of 0.5 or 1 gives 3, a noise of 2 gives 5.
      detector.SetToleranceOnVertices(std::max(3.0, 2.5 * noise));
      detector.SetMinPrimitiveNbrPoints(200);
      detector.Setversion(version, 0);
      if (coverage) detector.SetCoverage();
      ASSERT_EQ(detector.Run(), S_OK);
      const std::vector<FoundTube> tubes = GetTubes(detector);
      ASSERT_EQ(tubes.size(), 2u) << degrees << ' ' << radius << ' ' << version << coverage;
      for (const FoundTube& tube : tubes) EXPECT_NEAR(tube.radius, radius, noise);
      // The bend as a primitive of its own, and pipes that end just where it begins, are asked of
      // version 0 alone; the other versions only have to find both pipes with the right radius.
      if (version != 0) continue;
      for (const FoundTube& tube : tubes)
        EXPECT_NEAR(tube.end1.DistanceTo(tube.end2), kLength, 0.1 * radius) << degrees;
      ASSERT_EQ(detector.GetNbPrimitives(), 3) << degrees << ' ' << radius;
      VRKMathAxis axis;
      double tubeRadius = 0, bendRadius = 0, found = 0;
      // The elbow is primitive 3, after the two tubes. Its angle comes in radians and may be off
      // by 0.02, a little more than one degree.
      detector.GetElbowPrimitive(3, axis, tubeRadius, bendRadius, found);
      EXPECT_NEAR(tubeRadius, radius, noise);
      EXPECT_NEAR(bendRadius, bend, 0.05 * bend) << degrees << ' ' << radius;
      EXPECT_NEAR(found, angle, 0.02);
    }
  }
}

// Circles on a ceiling lie on balls, and scan lines on two walls on a pipe. Above the scanner, where the scan
// is denser than its noise, normals point anywhere.
TEST_F(CloudPrimitives, AreOnlyThePlanesOfAnEmptyRoom) {
  const std::vector<support::PlantPart> room{
      Wall{{0, 0, 0}, {6000, 0, 0}, {0, 5000, 0}}, Wall{{0, 0, 3000}, {6000, 0, 0}, {0, 5000, 0}},
      Wall{{0, 0, 0}, {6000, 0, 0}, {0, 0, 3000}}, Wall{{0, 5000, 0}, {6000, 0, 0}, {0, 0, 3000}},
      Wall{{0, 0, 0}, {0, 5000, 0}, {0, 0, 3000}}, Wall{{6000, 0, 0}, {0, 5000, 0}, {0, 0, 3000}}};
  const std::vector<VRKMathPoint> scanners{{2000, 2500, 1600}, {4500, 2000, 1600}};
  for (const double noise : {1.0, 3.0}) {
    const PlantCloud cloud = support::ScanPlant(room, std::span(scanners).first(1), 0.45, noise, 3);
    for (const int version : {0, 1, 2}) {
      Detector detector(cloud.points);
      detector.SetSearchMode(Detector::Planes | Detector::Tubes | Detector::Spheres);
      // 2.5 for the lower noise and 7.5 for the higher. The wider it is, the more easily a ring of
      // scan points on the ceiling fits a sphere, or strips of two walls a cylinder.
      detector.SetToleranceOnVertices(2.5 * noise);
      detector.SetMinRadius(15);
      detector.SetMinPrimitiveNbrPoints(150);
      detector.Setversion(version, 0);
      ASSERT_EQ(detector.Run(), S_OK);
      // Floor, ceiling and four walls. The count rules out walls in pieces, and the loop below
      // rules out that a tube or a sphere has taken the place of one.
      EXPECT_EQ(detector.GetNbPrimitives(), 6) << noise << ' ' << version;
      for (int i = 1; i <= detector.GetNbPrimitives(); ++i)
        EXPECT_EQ(detector.GetPrimitiveType(i), Detector::Plane) << noise << ' ' << version;
    }
  }
}

// Right above a scanner a single line of the scan crosses a beam in the ceiling: its arcs at both heights lie
// on balls and on an upright pipe.
TEST_F(CloudPrimitives, AreOnlyThePlanesOfACeilingWithABeam) {
  const struct {
    double height, depth, x, width, noise;
  } cases[]{{6476, 44, 252, 304, 2}, {6300, 120, 60, 2000, 1}};
  for (const auto& [height, depth, x, width, noise] : cases) {
    // The underside of the beam, the ceiling above it and the upright face that joins them at x.
    const std::vector<support::PlantPart> ceiling{
        Wall{{x, -2000, height}, {width, 0, 0}, {0, 4000, 0}},
        Wall{{-2000, -2000, height + depth}, {4000, 0, 0}, {0, 4000, 0}},
        Wall{{x, -2000, height}, {0, 0, depth}, {0, 4000, 0}}};
    const PlantCloud cloud =
        support::ScanPlant(ceiling, std::vector<VRKMathPoint>{{0, 0, 1700}}, 0.3, noise, 3);
    Detector detector(cloud.points);
    detector.SetSearchMode(Detector::Planes | Detector::Tubes | Detector::Spheres);
    detector.SetToleranceOnVertices(2.5 * noise);
    detector.SetMinRadius(15);
    detector.SetMinPrimitiveNbrPoints(150);
    ASSERT_EQ(detector.Run(), S_OK);
    // The two heights must come out. The upright face, 44 or 120 high, may be found or not, so
    // there is only a lower limit.
    EXPECT_GE(detector.GetNbPrimitives(), 2) << depth;
    for (int i = 1; i <= detector.GetNbPrimitives(); ++i)
      EXPECT_EQ(detector.GetPrimitiveType(i), Detector::Plane) << depth;
  }
}

// Two walls that meet in a round, as plaster and smoothing leave it.
TEST_F(CloudPrimitives, AreNoPipesInTheRoundedCornersOfARoom) {
  for (const double radius : {100.0, 120.0}) {
    // The walls begin at a distance of radius from the corner, which leaves room for the round
    // between them.
    PlantCloud cloud = support::SamplePlant(
        std::vector<support::PlantPart>{Wall{{radius, 0, 0}, {2000, 0, 0}, {0, 0, 2500}},
                                        Wall{{0, radius, 0}, {0, 2000, 0}, {0, 0, 2500}}},
        10000, 1, 3);
    // A whole cylinder that touches both walls. Only its quarter towards the corner, where x and y
    // are both below radius, is added, so the surface passes from one wall into the other without
    // an edge. These points get no part number.
    const Pipe round{{radius, radius, 0}, {radius, radius, 2500}, radius};
    for (const VRKMathPoint& p :
         support::SamplePlant(std::vector<support::PlantPart>{round}, 10000, 1, 4).points)
      if (p.x < radius && p.y < radius) cloud.points.push_back(p);
    Detector detector(cloud.points);
    detector.SetSearchMode(Detector::Planes | Detector::Tubes);
    detector.SetToleranceOnVertices(2.5);
    detector.SetMinRadius(15);
    detector.SetMinPrimitiveNbrPoints(150);
    ASSERT_EQ(detector.Run(), S_OK);
    // The round may be left out or come as narrow planes of its own, so more than two primitives
    // are fine as long as none is a tube.
    EXPECT_GE(detector.GetNbPrimitives(), 2) << radius;
    for (int i = 1; i <= detector.GetNbPrimitives(); ++i)
      EXPECT_EQ(detector.GetPrimitiveType(i), Detector::Plane) << radius;
  }
}

// A depth camera errs alike on neighbouring points: a row of faces bent by a millimetre comes near a pipe.
TEST_F(CloudPrimitives, KeepTheFacesOfBoxesBesidePipes) {
  for (const std::uint32_t seed : {1, 3, 13}) {
    std::mt19937 random(seed);
    const auto draw = [&](double low, double high) {
      return std::uniform_real_distribution<double>(low, high)(random);
    };
    // Face 0 is the table, 700 by 500. Each box then adds its front, its top and the side at its
    // lower x, so there are ten faces, numbered 0 to 9.
    std::vector<Wall> faces{{{0, 0, 0}, {700, 0, 0}, {0, 500, 0}}};
    for (int box = 0; box < 3; ++box) {
      // Boxes begin at x = 60, 280 and 500 and are at most 160 wide, which keeps at least 60
      // between them. The order of the draws fixes the shapes for a seed; another order gives
      // other boxes.
      const VRKMathPoint corner{60.0 + 220 * box, draw(100, 250), 0};
      const VRKMathVector width{draw(80, 160), 0, 0}, depth{0, draw(60, 150), 0}, height{0, 0, draw(60, 200)};
      faces.insert(faces.end(), {Wall{corner, width, height}, Wall{corner + height, width, depth},
                                 Wall{corner, depth, height}});
    }
    PlantCloud table;
    for (std::size_t i = 0; i < faces.size(); ++i) {
      // One point for 5 units of area. The table gets 70000, and the smallest face possible, 60 by
      // 60, still gets 720, above the limit of 500 points set below.
      const double area = faces[i].side1.Norm() * faces[i].side2.Norm();
      table.Append(SamplePart(faces[i], static_cast<int>(area / 5), 0.4,
                              10 * seed + static_cast<std::uint32_t>(i), static_cast<int>(i)));
    }
    for (VRKMathPoint& p : table.points) {
      // The shift depends on the place alone and repeats every 120, so neighbouring points move
      // together and a flat face becomes gently wavy. It is at most 1.5 in y and in z, half the
      // tolerance of 3, and 0.75 in x.
      const double wave = 120 / (2 * VRKPI), across = 1.5 * std::sin(p.z / wave) * std::cos(p.x / wave);
      p += VRKMathVector{across / 2, across, 1.5 * std::sin(p.x / wave + 1) * std::sin(p.y / wave)};
    }

    Detector detector(table.points);
    detector.SetSearchMode(Detector::Planes | Detector::Tubes);
    detector.SetToleranceOnVertices(3);
    detector.SetMinRadius(20);
    detector.SetMinPrimitiveNbrPoints(500);
    ASSERT_EQ(detector.Run(), S_OK);
    std::vector<int> all(faces.size()), found(faces.size());
    for (int i = 1; i <= std::ssize(table.points); ++i) {
      const int primitive = detector.GetPrimitiveOfPoint(i), face = table.parts[i - 1];
      ++all[face];
      // Any plane counts, even if it is not the same for all points of the face. The test for a
      // positive number comes first, because primitives count from 1 and a point without one has
      // no type to ask for.
      found[face] += primitive > 0 && detector.GetPrimitiveType(primitive) == Detector::Plane;
    }
    for (std::size_t i = 0; i < faces.size(); ++i) EXPECT_GT(found[i], 0.7 * all[i]) << seed << ' ' << i;
  }
}

TEST_F(CloudPrimitives, IncludeOnlyThePlanesThatAreWanted) {
  PlantCloud cloud = SamplePart(Wall{{0, 0, 0}, {3000, 0, 0}, {0, 2000, 0}}, 20000, kNoise, 1);
  cloud.Append(SamplePart(Wall{{0, 2000, 0}, {3000, 0, 0}, {0, 0, 1500}}, 15000, kNoise, 2));
  // This one leans by 45 degrees. Its sides are (0, 2000, 0) and (1000, 0, 1000), so the z of its
  // normal has a size of 1 / √2 = 0.707.
  cloud.Append(SamplePart(Wall{{3000, 0, 0}, {0, 2000, 0}, {1000, 0, 1000}}, 10000, kNoise, 3));
  const VRKMathVector up{0, 0, 1};
  for (const auto& [version, coverage] : kVersions) {
    // Runs a detector with the given settings and returns how upright each plane's normal is, from
    // 0 for a wall to 1 for a floor. Sorting makes the result independent of the order of the
    // planes.
    const auto getUprights = [&, version = version](const auto& choose) {  // |z| of the normals, sorted
      Detector detector(cloud.points);
      detector.SetSearchMode(Detector::Planes);
      detector.Setversion(version, 0);
      choose(detector);
      EXPECT_EQ(detector.Run(), S_OK);
      std::vector<double> uprights;
      for (int i = 1; i <= detector.GetNbPrimitives(); ++i) {
        VRKMathPoint origin;
        VRKMathVector normal;
        detector.GetPlanePrimitive(i, origin, normal);
        // The sign of a normal is left open, so it is dropped. Two decimals swallow the noise:
        // 0.707 becomes 0.71, and the lists below can be compared exactly.
        uprights.push_back(std::round(100 * std::abs(normal.z)) / 100);
      }
      std::sort(uprights.begin(), uprights.end());
      return uprights;
    };
    const double tilted = 0.71;
    EXPECT_EQ(getUprights([](Detector&) {}), (std::vector{0.0, tilted, 1.0})) << version;
    EXPECT_EQ(getUprights([](Detector& d) { d.SetPlaneHorizontalOrVerticalOnly(true); }),
              (std::vector{0.0, 1.0}))
        << version;
    // A last argument of 0 keeps planes whose normal lies along the given vector, the floor here;
    // with 1 it keeps those whose normal is square to it, the wall. The tilted plane goes in both
    // cases.
    EXPECT_EQ(getUprights([&](Detector& d) { d.SetRemovalOfPlanesBasedOnNormal(up, 0.2, 0); }),
              (std::vector{1.0}))
        << version;
    EXPECT_EQ(getUprights([&](Detector& d) { d.SetRemovalOfPlanesBasedOnNormal(up, 0.2, 1); }),
              (std::vector{0.0}))
        << version;
  }
}

// A floor that falls by 1 % has left a horizontal plane after half a metre. The slope beside it is none of
// both.
TEST_F(CloudPrimitives, AreStraightPlanesOfARoomThatIsHardlyLevel) {
  const VRKMathVector x{6000, 0, 0}, y{0, 4000, 0}, z{0, 0, 2700};
  // The floor rises by 60 over 6000, the first wall leans by 45 over 2700, the second is upright
  // and the last part slopes by 45 degrees. The first three must come out as planes, put straight.
  const std::vector<support::PlantPart> room{Wall{{0, 0, 0}, {6000, 0, 60}, y},
                                             Wall{{0, 0, 0}, {45, 0, 2700}, y}, Wall{{0, 4000, 0}, x, z},
                                             Wall{{7000, 0, 0}, {1500, 0, 1500}, y}};
  const PlantCloud cloud = support::SamplePlant(room, 1000, 1, 1);
  Detector detector(cloud.points);
  detector.SetSearchMode(Detector::Planes);
  detector.SetPlaneHorizontalOrVerticalOnly(true);
  const auto expectStraight = [&](const VRKPolyGeometricForm& form) {
    VRKMathPoint origin;
    VRKMathVector normal;
    ASSERT_TRUE(form.GetPlaneParameters(origin, normal));
    // Compared exactly and on purpose without a tolerance: the reported normal must be set to
    // level or upright. The normal of the floor as it lies would have a z of 0.99995, which is not
    // enough.
    EXPECT_TRUE(normal.z == 0 || std::abs(normal.z) == 1) << normal;
  };
  for (const int version : {0, 1, 2}) {
    detector.Setversion(version, 0);
    ASSERT_EQ(detector.Run(), S_OK);
    // The 45-degree slope, part 3, is neither horizontal nor vertical and must be missing.
    ASSERT_EQ(detector.GetNbPrimitives(), 3) << version;
    for (int i = 1; i <= 3; ++i) {
      VRKPolyGeometricForm form;
      detector.GetGeometricForm(i, form);
      expectStraight(form);
    }
  }

  // The same room again, grown one plane at a time. The graph is made once, but the segmentation
  // starts anew before each seed, so that no part finds its points already taken by an earlier
  // one.
  ASSERT_EQ(detector.run_init_graph(), S_OK);
  for (int part = 0; part < 3; ++part) {
    // The point 1000 places after the first of this part, which needs a part of more than 1000
    // points whose points stand together. Seeds count from 1, hence the 1 added in the call.
    const auto onPart = std::find(cloud.parts.begin(), cloud.parts.end(), part) + 1000;
    VRKRawCollint points;
    VRKPolyGeometricForm form;
    ASSERT_EQ(detector.run_init_segmentation(), S_OK);
    ASSERT_EQ(detector.run_from_seed(Detector::Planes, static_cast<int>(onPart - cloud.parts.begin()) + 1,
                                     points, form),
              S_OK);
    // One seed must be enough to gather 95 % of the part.
    EXPECT_GT(points.Size(),
              0.95 * static_cast<double>(std::count(cloud.parts.begin(), cloud.parts.end(), part)));
    expectStraight(form);
  }
}

// Planes that start askew run across the foot of a ramp, and points that they left behind as they turned
// would hold them back.
TEST_F(CloudPrimitives, ArePlanesAloneWholeWhereTheNextOneHardlyLeans) {
  const VRKMathVector across{0, 2500, 0};
  // The ramp rises by 150 over 2500, about 3.4 degrees, and is expected as a plane of its own even
  // where only horizontal and vertical ones are wanted. Those of the channel lean by 60 over 700,
  // about 4.9 degrees, under a noise three times as high.
  const std::vector<support::PlantPart> floors{Wall{{0, 0, 0}, {3000, 0, 0}, across},
                                               Wall{{3000, 0, 0}, {2500, 0, 150}, across},
                                               Wall{{5500, 0, 150}, {2000, 0, 0}, across}};
  const std::vector<support::PlantPart> channel{
      Wall{{0, 0, 60}, {1000, 0, 0}, across}, Wall{{1000, 0, 60}, {700, 0, -60}, across},
      Wall{{1700, 0, 0}, {2500, 0, 0}, across}, Wall{{4200, 0, 0}, {700, 0, 60}, across},
      Wall{{4900, 0, 60}, {1000, 0, 0}, across}};
  support::Tally tally;
  for (const bool isStraight : {true, false})
    for (std::uint32_t draw = 1; draw <= 8; ++draw) {
      const auto& faces = isStraight ? floors : channel;
      const PlantCloud cloud = support::SamplePlant(faces, 1000, isStraight ? 2 : 6, draw);
      Detector detector(cloud.points);
      detector.SetSearchMode(Detector::Planes);
      // 2.5 times the noise in both cases: 5 for 2 and 15 for 6.
      detector.SetToleranceOnVertices(isStraight ? 5 : 15);
      detector.SetMinPrimitiveNbrPoints(150);
      detector.SetPlaneHorizontalOrVerticalOnly(isStraight);
      ASSERT_EQ(detector.Run(), S_OK);
      tally.Add(detector.GetNbPrimitives() == std::ssize(faces),
                (isStraight ? "floors " : "channel ") + std::to_string(draw));
    }
  // Of 16 draws at least 13 must give the right number of planes, since 0.8 * 16 = 12.8. The draws
  // that failed are named in the message.
  EXPECT_GE(tally.GetShare(), 0.8) << tally.GetMissed();
}

TEST_F(CloudPrimitives, TakeFloorsForNoPipe) {
  PlantCloud floors;
  for (int i = 0; i < 4; ++i)
    floors.Append(SamplePart(Wall{{0, 0, 300.0 * i}, {2000, 0, 0}, {0, 2000, 0}}, 10000, kNoise, 1 + i));
  // Level first, then turned about a slanting axis, so that the result cannot rest on floors that
  // lie square to z.
  for (const double turn : {0.0, 0.6}) {
    const std::vector<VRKMathPoint> points = support::Turned({floors.points, {}}, {1, 2, 3}, turn).points;
    Detector detector(points);
    detector.SetSearchMode(Detector::Planes | Detector::Tubes);
    detector.Setversion(1, 0);
    detector.SetCoverage();
    ASSERT_EQ(detector.Run(), S_OK);
    EXPECT_EQ(detector.GetNbPrimitives(), 4);
    EXPECT_TRUE(GetTubes(detector).empty());
  }
}

// A pipe that sags comes in two pieces; after a gap, the next one begins.
TEST_F(CloudPrimitives, ReachFromOneEndOfAPipeToTheOther) {
  const VRKMathVector sagging{std::cos(0.02), std::sin(0.02), 0};
  // The second piece leans by 0.02 radians, which takes its far end 40 aside. A straight line from
  // the first end to the last passes the knee at a distance of about 24, eight times the
  // tolerance. The third piece follows after a gap of 150.
  const VRKMathPoint knee{3000, 0, 0}, end = knee + 2000 * sagging, next = end + 150 * sagging;
  const std::vector<support::PlantPart> plant{Pipe{{0, 0, 0}, knee, 100}, Pipe{knee, end, 100},
                                              Pipe{next, next + 1500 * sagging, 100}};
  const PlantCloud cloud = support::SamplePlant(plant, 20000, kNoise, 1);
  const auto run = [&](Detector& detector) {
    detector.SetToleranceOnVertices(3);
    detector.SetMinPrimitiveNbrPoints(0);
    EXPECT_EQ(detector.Run(), S_OK);
    return GetTubes(detector);
  };
  Detector old(cloud.points);
  old.Setversion(0, 0);
  const std::vector<FoundTube> tubes = run(old);
  // The first two pieces are one tube here, the third is the other, and the gap between them
  // becomes a coupler, the third primitive.
  ASSERT_EQ(tubes.size(), 2u);
  // The tube's ends may come in either order, so the smaller x is compared with the start and the
  // larger with the end.
  EXPECT_NEAR(std::min(tubes[0].end1.x, tubes[0].end2.x), 0, 10);
  EXPECT_NEAR(std::max(tubes[0].end1.x, tubes[0].end2.x), end.x, 10);
  ASSERT_EQ(old.GetNbPrimitives(), 3);
  EXPECT_EQ(old.GetPrimitiveType(3), Detector::Coupler);

  // Version 2 keeps the pieces apart, and no cylinder between them drops most of both.
  Detector recent(cloud.points);
  int nbPoints = 0;
  for (const FoundTube& tube : run(recent)) nbPoints += tube.nbPoints;
  EXPECT_GT(nbPoints, 0.8 * cloud.points.size());
}

TEST_F(CloudPrimitives, SurviveHostileClouds) {
  constexpr double kNaN = std::numeric_limits<double>::quiet_NaN();
  const PlantCloud floor = SamplePart(Wall{{0, 0, 0}, {2000, 0, 0}, {0, 2000, 0}}, 5000, kNoise, 3);
  std::vector<VRKMathPoint> withCopies = floor.points, withGaps, line;
  // 200000 copies of the origin, forty times the floor's own points, stand in the middle of the
  // list. Neighbourhoods made up of copies alone have no extent and so no normal.
  withCopies.insert(withCopies.begin() + 100, 200000, VRKMathPoint{});
  // Missing points alternate with real ones, so the real ones have the odd numbers 1, 3, 5 and so
  // on in the detector's lists.
  for (const VRKMathPoint& p : floor.points) withGaps.insert(withGaps.end(), {p, {kNaN, kNaN, kNaN}});
  // An exactly straight line with 0.022 between its points, which runs from a height of 100 up to
  // 300. Any number of planes and cylinders hold it, and none may be reported.
  for (int i = 0; i < 200000; ++i) line.push_back({0.01 * i, 0.02 * i, 100 + 0.001 * i});
  std::vector<VRKMathPoint> withLine = floor.points;
  withLine.insert(withLine.end(), line.begin(), line.end());
  struct Case {
    const char* name;
    std::vector<VRKMathPoint> points;
    HRESULT status;
    int nbPlanes;
  };
  // Fewer than three points are an error. Three or more that yield nothing are not: Run succeeds
  // with no primitives, also where all points are equal or missing.
  const std::vector<Case> cases{{"none", {}, E_FAIL, 0},
                                {"two", std::vector<VRKMathPoint>(2), E_FAIL, 0},
                                {"three", {{0, 0, 0}, {1, 0, 0}, {0, 1, 0}}, S_OK, 0},
                                {"all equal", std::vector<VRKMathPoint>(3000, {7, 8, 9}), S_OK, 0},
                                {"all missing", std::vector<VRKMathPoint>(3000, {kNaN, 0, 0}), S_OK, 0},
                                {"line", line, S_OK, 0},
                                {"copies", withCopies, S_OK, 1},
                                {"line over a floor", withLine, S_OK, 1},
                                {"every second point missing", withGaps, S_OK, 1}};
  for (const auto& [name, points, status, nbPlanes] : cases) {
    Detector detector(points);
    detector.SetSearchMode(Detector::Planes | Detector::Tubes | Detector::Spheres);
    EXPECT_EQ(detector.Run(), status) << name;
    EXPECT_EQ(detector.GetNbPrimitives(), nbPlanes) << name;
    if (nbPlanes == 0) continue;
    VRKRawCollint content;
    detector.GetPrimitiveContent(1, content);
    // 96 % of the floor's 5000 points. There may be more than 5000, as the copies of the origin
    // lie on the floor too.
    EXPECT_GT(content.Size(), 4800) << name;
    for (const int point : content) ASSERT_FALSE(std::isnan(points[point - 1].x)) << name;
  }
}

// Two pipes with a bend between them, and two others whose gap a third one faces, before a wall.
TEST_F(CloudPrimitives, IncludeTheJunctionsOfAScan) {
  const double quarter = VRKPI / 2;
  // The upright pipe, the bend and the pipe at z = 1900 form one run. The next two lie in line
  // with a gap from x = 2200 to 2500, and the last pipe, at x = 2350, points at the middle of it,
  // which makes a tee.
  const std::vector<support::PlantPart> plant{
      Wall{{0, 1500, 0}, {4000, 0, 0}, {0, 0, 2500}},
      Pipe{{500, 1000, 300}, {500, 1000, 1650}, 100},
      support::Bend{{{750, 1000, 1650}, {-1, 0, 0}, {0, 0, 1}, {0, 1, 0}}, 100, 250, quarter},
      Pipe{{750, 1000, 1900}, {3000, 1000, 1900}, 100},
      Pipe{{1200, 900, 1000}, {2200, 900, 1000}, 100},
      Pipe{{2500, 900, 1000}, {3500, 900, 1000}, 100},
      Pipe{{2350, 700, 1000}, {2350, 0, 1000}, 80}};
  const std::vector<VRKMathPoint> scanners{{900, -900, 1500}, {3300, -800, 1400}};
  const PlantCloud cloud = support::ScanPlant(plant, scanners, 0.35, 0.5, 1);
  for (const int version : {0, 1, 2}) {
    Detector detector(cloud.points);
    detector.SetSearchMode(Detector::Planes | Detector::Tubes | Detector::Junctions);
    detector.SetMinPrimitiveNbrPoints(0);  // couplers and tees have no points
    detector.SetToleranceOnVertices(2);
    detector.Setversion(version, 0);
    ASSERT_EQ(detector.Run(), S_OK);
    // One place more than there are points, because point numbers count from 1. A 0 means that no
    // primitive has claimed the point so far.
    std::vector<int> owners(cloud.points.size() + 1);
    std::array<int, 8> perType{};
    for (int i = 1; i <= detector.GetNbPrimitives(); ++i) {
      ++perType[detector.GetPrimitiveType(i)];
      VRKRawCollint points;
      detector.GetPrimitiveContent(i, points);
      // Only a tee may come without points.
      EXPECT_TRUE(points.Size() > 0 || detector.GetPrimitiveType(i) == Detector::Tee);
      for (const int point : points) {
        ASSERT_EQ(owners[point], 0) << "two primitives hold one point";
        owners[point] = i;
        // The list of a primitive and the answer for a single point must agree.
        ASSERT_EQ(detector.GetPrimitiveOfPoint(point), i);
      }
      if (detector.GetPrimitiveType(i) != Detector::Elbow) continue;
      VRKMathAxis axis;
      double tubeRadius = 0, bendRadius = 0, angle = 0;
      detector.GetElbowPrimitive(i, axis, tubeRadius, bendRadius, angle);
      EXPECT_NEAR(tubeRadius, 100, 1);
      EXPECT_NEAR(bendRadius, 250, 20);
      EXPECT_NEAR(angle, quarter, 0.05);
    }
    // Version 2 takes two pipes in line with each other for one.
    EXPECT_EQ(perType[Detector::Tube], version == 2 ? 4 : 5);
    // Kept to compare with a second run of this detector that asks for tubes and junctions through
    // the one combined flag.
    const std::string found = Describe(detector);
    detector.SetSearchMode(Detector::Planes | Detector::TubesWithJunctions);
    detector.Run();
    EXPECT_TRUE(Describe(detector) == found) << "one bit asks for both";
    // Junctions are expected of version 0 alone: the bend as an elbow and the gap as a tee. The
    // gap must not count as a coupler in addition.
    const int nbJunctions = version == 0 ? 1 : 0;
    EXPECT_EQ(perType[Detector::Elbow], nbJunctions);
    EXPECT_EQ(perType[Detector::Tee], nbJunctions);
    EXPECT_EQ(perType[Detector::Coupler], 0);
  }
}

TEST_F(CloudPrimitives, ArePatchesOfSimilarNormalsInFreeForm) {
  PlantCloud corner = SamplePart(Wall{{0, 0, 0}, {2000, 0, 0}, {0, 2000, 0}}, 6000, 0, 1, 0);
  corner.Append(SamplePart(Wall{{0, 0, 0}, {2000, 0, 0}, {0, 0, 2000}}, 5000, 0, 2, 1));
  // One exact normal for each point, made from its part: z for the floor and y for the wall. With
  // these the patches follow from the caller's normals and not from estimated ones.
  std::vector<VRKMathVector> normals;
  for (const int part : corner.parts)
    normals.push_back(part == 0 ? VRKMathVector{0, 0, 1} : VRKMathVector{0, 1, 0});
  Detector detector(corner.points);
  detector.SegmentationInFreeForm(30);
  detector.SetNormals(std::span(normals).first(10));  // too few: passed over
  detector.SetNormals(normals);
  ASSERT_EQ(detector.Run(), S_OK);
  ASSERT_EQ(detector.GetNbPrimitives(), 2);
  // The larger patch, the floor, comes first.
  for (const auto& [primitive, size] : {std::pair{1, 6000}, {2, 5000}}) {
    VRKRawCollint points;
    detector.GetPrimitiveContent(primitive, points);
    EXPECT_EQ(detector.GetPrimitiveType(primitive), Detector::FreeForm);
    EXPECT_NEAR(points.Size(), size, 5);  // single points may have no mutual neighbour
  }
}

TEST_F(CloudPrimitives, RefuseSettingsOutOfRange) {
  const PlantCloud floor = SamplePart(Wall{{0, 0, 0}, {2000, 0, 0}, {0, 2000, 0}}, 100, 0, 3);
  // Each case changes one setting and gives the status expected of Run and the end of its message.
  // Values on the limit stand beside values just past it: 6 and 5 neighbours, a tolerance of 0.001
  // and 0.0009. The lambdas capture nothing, which is what lets them turn into plain function
  // pointers.
  const std::vector<std::tuple<void (*)(Detector&), HRESULT, const char*>> cases{
      {[](Detector& d) { d.SetSizeOfNeighborhood(6); }, S_OK, ""},
      {[](Detector& d) { d.SetSizeOfNeighborhood(5); }, E_FAIL, "_ParamSizeOfNeighborhood  = 5\n"},
      {[](Detector& d) { d.SetToleranceOnVertices(0.001); }, S_OK, ""},
      {[](Detector& d) { d.SetToleranceOnVertices(0.0009); }, E_FAIL, "_ParamToleranceOnVertices = 0.0009\n"},
      {[](Detector& d) { d.SetMinPrimitiveNbrPoints(-1); }, E_FAIL, "_MinPrimitiveNbrPoints    = -1\n"},
      {[](Detector& d) { d.SetMinRadius(0); }, E_FAIL, "_ParamMinRadius           = 0\n"},
      {[](Detector& d) { d.SetMaxRadius(1e6); }, S_OK, ""},
      {[](Detector& d) { d.SetMaxRadius(2e6); }, E_FAIL, "_ParamMaxRadius           = 2e+06\n"}};
  for (const auto& [change, status, message] : cases) {
    Detector detector(floor.points);
    // The setter itself reports nothing to the test; a value out of range shows only when Run is
    // called.
    change(detector);
    m_Messages.Take();
    EXPECT_EQ(detector.Run(), status) << message;
    if (status == S_OK) continue;
    // The whole text must match, so one bad setting gives one message and nothing more.
    EXPECT_EQ(m_Messages.Take(), std::string(" --- Invalid Input data --- ") + message);
  }
}

TEST_F(CloudPrimitives, AnswerWrongQuestionsWithAFatalError) {
  // The handler throws instead of ending the program, which lets the test go on after each wrong
  // question. The former one is kept and set again at the end, so that later tests are not
  // affected.
  const VRKFatalHandler former =
      VRKSetFatalHandler([](const char* text, const char*, int) { throw std::runtime_error(text); });
  const PlantCloud floor = SamplePart(Wall{{0, 0, 0}, {2000, 0, 0}, {0, 2000, 0}}, 5000, kNoise, 3);
  Detector detector(floor.points);
  VRKMathPoint p, q;
  VRKMathVector n;
  double r = 0;
  // Asked before Run, the normal of a valid point is a zero vector and no error.
  detector.GetNormal(1, n);
  EXPECT_EQ(n, VRKMathVector{});
  detector.SetSearchMode(Detector::Planes);
  detector.Run();
  // The right question as a control. The floor is the only primitive, so 0 and 2 lie just outside
  // on either side, and asking for a tube or a cone under number 1 is wrong by type.
  detector.GetPlanePrimitive(1, p, n);
  EXPECT_THROW(detector.GetPlanePrimitive(0, p, n), std::runtime_error);
  EXPECT_THROW(detector.GetPlanePrimitive(2, p, n), std::runtime_error);
  EXPECT_THROW(detector.GetTubePrimitive(1, p, q, r), std::runtime_error);
  EXPECT_THROW(detector.GetConePrimitive(1, p, r, r, n), std::runtime_error);
  EXPECT_THROW(detector.GetNormal(5001, n), std::runtime_error);
  EXPECT_THROW(detector.GetPrimitiveOfPoint(0), std::runtime_error);
  VRKSetFatalHandler(former);
}

}  // namespace
