#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>

#include "canonic/patch_growing/clicked_face.h"
#include "support/shapes.h"

// Faces that are one row of flat facets wide.
namespace {

using Form = VRKPolyGeometricForm;

// Cut along diagonals that run either way, a row of quads is no strip of triangles by turns.
TEST(DetectPatch, TellsTapersThatLeanByLittleMore) {
  constexpr int kAround = 36, kRow = 2 * kAround;
  for (const auto& [low, high] : {std::pair{3.0, 6.0}, {1.5, 3.5}, {10.0, 12.0}}) {  // degrees
    const double middle = 40 - 16 * std::tan(low / VRKRadianToDegree),
                 top = middle - 11 * std::tan(high / VRKRadianToDegree);
    const std::vector<VRKMathPoint2D> profile{{40, -20}, {40, 0}, {middle, 16}, {top, 27}, {top, 40}};
    support::Shape shaft = support::Revolved(profile, false, kAround);
    for (std::size_t t = 0; t + 1 < shaft.triangles.size(); t += 2)
      if (t % 6 == 0) {  // every third quad
        std::array<int, 3>&a = shaft.triangles[t], &b = shaft.triangles[t + 1];
        const auto isOfB = [&](int corner) { return std::ranges::find(b, corner) != b.end(); };
        while (isOfB(a[0])) std::ranges::rotate(a, a.begin() + 1);  // the corner that a alone has comes first
        const int across =
            *std::ranges::find_if(b, [&](int corner) { return corner != a[1] && corner != a[2]; });
        b = {a[0], across, a[2]};
        a = {a[0], a[1], across};
      }
    const auto mesh = support::MakeMesh(support::Turned(shaft, {1, 2, 3}, 0.7));
    VRKPolyDetectPatch detection;
    for (const int row : {1, 2})
      for (const int seed : {row * kRow + 13, row * kRow + 40}) {
        const VRKRawCollint found = Click(detection, Form::Cone, seed, *mesh).triangles;
        EXPECT_EQ(found.Size(), kRow) << low << ' ' << seed;
        EXPECT_TRUE(std::ranges::all_of(found, [&](int t) { return (t - 1) / kRow == row; }))
            << low << ' ' << seed;
      }
  }
}

// The middles of its sides lie inside the tube, and rounding hides that they are.
TEST(DetectPatch, FindsARefinedTubeInAFileWithFewDecimals) {
  int nbFound = 0, nbClicked = 0;
  for (const int around : {16, 24, 36}) {
    support::Shape tube = support::Turned(support::Refined(support::Tube(12, 24, around, 1)), {1, 2, 3}, 0.4);
    for (VRKMathPoint& p : tube.points)
      p = {std::round(p.x * 1e3) / 1e3, std::round(p.y * 1e3) / 1e3, std::round(p.z * 1e3) / 1e3};
    const auto mesh = support::MakeMesh(tube);
    VRKPolyDetectPatch detection;
    for (int seed = 1; seed <= mesh->GetNbTriangles(); seed += 15, ++nbClicked)
      nbFound += Click(detection, Form::Cylinder, seed, *mesh).status == S_OK;
  }
  EXPECT_GE(nbFound, 0.95 * nbClicked);
}

// Five metres away, in single precision or seven digits, the corners of gentle tapers beside a collar hardly
// leave its cylinder.
TEST(DetectPatch, FindsACollarBetweenGentleTapersInFewDigits) {
  constexpr int kAround = 48;
  const std::vector<VRKMathPoint2D> profile{{0, 0},     {10, 0},  {10, 10}, {10.3, 11},
                                            {10.3, 12}, {10, 13}, {10, 25}, {0, 25}};
  const support::Shape shaft = support::Moved(
      support::Turned(support::Revolved(profile, false, kAround), {1, 2, 3}, 0.7), {5000, 3500, 1500});
  for (const support::Shape& stored : {support::InSinglePrecision(shaft), support::Rounded(shaft, 7)}) {
    const auto mesh = support::MakeMesh(stored);
    VRKPolyDetectPatch detection;
    for (int seed = 5 * kAround + 1; seed <= 7 * kAround; seed += 13)
      EXPECT_EQ(Click(detection, Form::Cylinder, seed, *mesh).triangles.Size(), 2 * kAround) << seed;
  }
}

}  // namespace
