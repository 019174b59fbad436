#include "segmentation_seeds/straight_runs.h"

#include <gtest/gtest.h>

#include "support/shapes.h"

namespace {

// Rows that bend by more and more, until a run no longer reaches from end to end and ends elsewhere from each
// start.
TEST(StraightRuns, EndWhereAWalkFromTheirStartDoesWhateverWasAskedBefore) {
  constexpr int kCells = 30;
  constexpr double kTolerance = 0.01;  // degrees
  support::Shape sheet = support::Patch(kCells, kCells, kCells, kCells);
  for (VRKMathPoint& p : sheet.points) p.z = 1e-8 * std::pow(1.3, p.y) * p.x * p.x;
  const auto mesh = support::MakeMesh(support::Turned(sheet, {1, 2, 3}, 0.7));
  const auto getVertex = [](int x, int y) { return y * (kCells + 1) + x + 1; };

  StraightRuns runs(*mesh, kTolerance);
  int nbWhole = 0, nbShort = 0;
  for (int y = 0; y <= kCells; ++y)
    for (int x = 0; x <= kCells; ++x)
      for (const int through : {x - 5, x - 1, x + 1, x + 5}) {
        if (through < 0 || through > kCells) continue;
        const int end = runs.GetEnd(getVertex(x, y), getVertex(through, y));
        ASSERT_EQ(end, StraightRuns(*mesh, kTolerance).GetEnd(getVertex(x, y), getVertex(through, y)));
        ++(end == getVertex(through < x ? 0 : kCells, y) ? nbWhole : nbShort);
      }
  EXPECT_GT(nbWhole, 1000);
  EXPECT_GT(nbShort, 100);
}

}  // namespace
