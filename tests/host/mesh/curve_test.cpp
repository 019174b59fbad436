/*
 * Walks a three-vertex curve forwards and backwards, first open and then closed, and checks what
 * vertex numbers outside it give. Vertices count from 1, which leaves 0 to mean that there is
 * none.
 */
#include "mesh/curve.h"

#include <gtest/gtest.h>

namespace {

TEST(Curve, GoesRoundOnlyWhenClosed) {
  VRKIPolyCurve curve;
  EXPECT_EQ(curve.GetFirstVertex(), 0);
  EXPECT_EQ(curve.GetLastVertex(), 0);
  EXPECT_TRUE(curve.GetVertexIterator().IsEnd());
  for (int i = 1; i <= 3; ++i) EXPECT_EQ(curve.AppendVertex({i * 1.0, 0, 0}), i);
  const auto next = [&] { return std::vector{curve.GetNextVertex(2), curve.GetNextVertex(3)}; };
  const auto previous = [&] { return std::vector{curve.GetPreviousVertex(2), curve.GetPreviousVertex(1)}; };
  EXPECT_EQ(next(), (std::vector{3, 0}));
  EXPECT_EQ(previous(), (std::vector{1, 0}));
  curve.SetClosed(true);
  EXPECT_EQ(next(), (std::vector{3, 1}));
  EXPECT_EQ(previous(), (std::vector{1, 3}));

  double sum = 0;
  for (const int v : curve.GetVertexIterator()) sum += curve.GetVertexPosition(v).x;
  EXPECT_EQ(sum, 6);
  EXPECT_FALSE(curve.HasTangents());
  // Setting one tangent is enough for the curve to report that it has them.
  curve.SetTangent(2, {0, 1, 0});
  EXPECT_TRUE(curve.HasTangents());
  EXPECT_EQ(curve.GetTangent(2), (VRKMathVector{0, 1, 0}));
  // Numbers just outside 1 to 3: writing changes nothing that can be read back, and reading gives
  // zeros.
  for (const int v : {-1, 0, 4}) {
    curve.SetTangent(v, {1, 0, 0});
    EXPECT_EQ(curve.GetVertexPosition(v), VRKMathPoint{});
    EXPECT_EQ(curve.GetTangent(v), VRKMathVector{});
    EXPECT_EQ(curve.GetNextVertex(v) + curve.GetPreviousVertex(v), 0);
  }
}

}  // namespace
