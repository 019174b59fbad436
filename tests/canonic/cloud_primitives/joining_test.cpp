// The rules by which the version-1 and the old pipeline join pieces, on primitives that are put there by
// hand.
#include <gtest/gtest.h>

#include "cloud_primitives/joining.h"
#include "cloud_primitives/point_neighborhoods.h"
#include "cloud_primitives/region_fits.h"
#include "cloud_primitives/region_growing.h"
#include "cloud_primitives/tube_growing.h"
#include "cloud_primitives/version1_steps.h"
#include "support/plants.h"

namespace {

constexpr double kTolerance = 5;  // of the detection
constexpr double kRadius = 100;

// Two pipes end to end, the second one turned and of another radius, as two neighbouring tubes. The sense of
// the first one's axis is arbitrary.
struct TwoPieces {
  TwoPieces(double angle, double radiusDifference, double offset = 0, double length = 1000, double sense = 1)
      : cloud(MakeCloud(angle, radiusDifference, offset, length)),
        run(cloud.points, VRKGetDefaultTolerance()) {
    BuildKDTree(run);
    BuildGraph(run);
    run._Normals = ComputePrincipalNormals(run._Points, *run._Graph);
    PrepareGrowingRegion(run);
    const double radian = angle / VRKRadianToDegree;
    Add(0, {{0, 0, 0}, {sense, 0, 0}, kRadius});
    Add(1, {{length, offset, 0}, {std::cos(radian), std::sin(radian), 0}, kRadius + radiusDifference});
    Link(*run._Primitives.Get()[0], *run._Primitives.Get()[1]);
  }
  static support::PlantCloud MakeCloud(double angle, double radiusDifference, double offset, double length) {
    const double radian = angle / VRKRadianToDegree;
    const VRKMathPoint start{length, offset, 0};
    const VRKMathVector axis{std::cos(radian), std::sin(radian), 0};
    auto cloud = support::SamplePart(support::Pipe{{0, 0, 0}, {length, 0, 0}, kRadius}, 3000, 0, 1, 0);
    cloud.Append(support::SamplePart(support::Pipe{start, start + 900 * axis, kRadius + radiusDifference},
                                     2000, 0, 2, 1));
    return cloud;
  }
  void Add(int part, const CylinderValues& cylinder) {
    auto& tube = run._Primitives.Insert(std::make_unique<TubePrimitive>());
    std::vector<int> content;
    for (int i = 0; i < run.NbOfVertices(); ++i)
      if (cloud.parts[i] == part) content.push_back(i);
    SetContent(run, tube, content);
    SetGeometry(run, tube, cylinder);
  }
  std::size_t CountTubes() const { return run._Primitives.Get().size(); }

  support::PlantCloud cloud;
  CloudDetection run;
};

TEST(Joining, TakesEqualParallelTubesForOnePipe) {
  struct Case {
    double angle, radiusDifference, offset;
    bool isJoined;
  };
  for (const auto& [angle, radiusDifference, offset, isJoined] :
       {Case{4, 0.5 * kTolerance, 0, true},
        {6, 0, 0, false},
        {0, 1.1 * kTolerance, 0, false},
        {0, 0, 2.04 * kRadius, false}}) {  // side by side
    TwoPieces pieces(angle, radiusDifference, offset);
    MergeCylinders(pieces.run);
    EXPECT_EQ(pieces.CountTubes(), isJoined ? 1u : 2u) << angle << ' ' << radiusDifference << ' ' << offset;
    if (!isJoined) continue;
    const AbstractPrimitive* joined = pieces.run._Primitives.Get()[0];
    EXPECT_EQ(joined->_Content.size(), 5000u);
    for (const AbstractPrimitive* owner : pieces.run._PrimitivesInv) ASSERT_EQ(owner, joined);
  }
}

TEST(Joining, JoinsTheBrokenTubesOfOnePipe) {
  for (const auto& [radiusDifference, offset, isJoined] :
       {std::tuple{0.1 * kRadius, 0.0, true}, {0.2 * kRadius, 0.0, false}, {0.0, 1.5 * kRadius, false}}) {
    TwoPieces pieces(0, radiusDifference, offset);
    MergeBrokenPrimitives(pieces.run);
    EXPECT_EQ(pieces.CountTubes(), isJoined ? 1u : 2u) << radiusDifference << ' ' << offset;
  }
}

// A sagging pipe comes in pieces that lie in line only where they meet. Seen from its other end it is the
// same pipe; joined, it is as long as its pieces.
TEST(Joining, FollowsASaggingPipeFromEitherEnd) {
  for (const auto& join :
       {MergeCylinders, MergeBrokenPrimitives, +[](CloudDetection& run) { MergeCylindersBqv(run); }})
    for (const auto& [length, angle] : {std::pair{3000.0, 3.0}, {10000.0, 1.0}})
      for (const double sense : {1.0, -1.0}) {
        TwoPieces pieces(angle, 0, 0, length, sense);
        join(pieces.run);
        const auto tubes = pieces.run._Primitives.GetAll<TubePrimitive>();
        ASSERT_EQ(tubes.size(), 1u) << length << ' ' << sense;
        const auto [first, last] = std::minmax({tubes[0]->_End1.x, tubes[0]->_End2.x});
        EXPECT_NEAR(first, 0, kRadius / 5);
        EXPECT_NEAR(last, length + 900, kRadius / 5);
      }
}

// The first tube has taken a few points along the second one, which goes on out of its line, or sags: then
// their axes cross.
TEST(Joining, KeepsPipesApartThatAreOutOfLine) {
  for (const auto& [angle, offset, isJoined] :
       {std::tuple{0.0, 0.3 * kRadius, false}, {0.0, kTolerance, true}, {2.0, -0.15 * kRadius, true}}) {
    TwoPieces pieces(angle, 0, offset);
    pieces.run._Primitives.GetAll<TubePrimitive>()[0]->_End2.x = 1900;
    JoinPiecesOfPipes(pieces.run);
    EXPECT_EQ(pieces.CountTubes(), isJoined ? 1u : 2u) << angle << ' ' << offset;
  }
}

// A plane on the wall of a tube joins it, one across its end does not.
TEST(Joining, GivesTubesThePlanesOnTheirWall) {
  for (const auto& [normal, share, isJoined] : {std::tuple{VRKMathVector{0, 0, 1}, 0.95, true},
                                                {VRKMathVector{0, 0, 1}, 0.6, true},
                                                {VRKMathVector{0, 0, 1}, 0.4, false},
                                                {VRKMathVector{0.5, 0, 0.866}, 0.6, false},
                                                {VRKMathVector{0.5, 0, 0.866}, 0.95, true},
                                                {VRKMathVector{1, 0, 0}, 0.95, false}}) {
    TwoPieces pieces(0, 0);
    const std::vector<AbstractPrimitive*> tubes = pieces.run._Primitives.Get();
    auto& plane = pieces.run._Primitives.Insert(std::make_unique<PlanePrimitive>());
    plane._Plane.normal = normal;
    // So many of its points lie on the first tube, which gives them; the others are moved off it.
    const std::vector<int> content = tubes[1]->_Content;
    RemovePrimitive(pieces.run, *tubes[1]);
    for (std::size_t i = 0; i < content.size(); ++i)
      if (static_cast<double>(i) >= share * static_cast<double>(content.size()))
        pieces.cloud.points[content[i]] += VRKMathVector{0, 0, 500};
    SetContent(pieces.run, plane, content);
    Link(plane, *tubes[0]);
    EXPECT_EQ(MergeCylindersWithPlanesBqv(pieces.run), isJoined ? 1 : 0) << normal << ", " << share;
    const auto& tube = *As<TubePrimitive>(tubes[0]);
    EXPECT_EQ(GetWelcomePercentage(pieces.run, GetPositions(pieces.run, tube._Content), tube._Cylinder), 100);
  }
}

}  // namespace
