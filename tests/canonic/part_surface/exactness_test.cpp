#include "part_surface/exactness.h"

#include <gtest/gtest.h>

#include "support/shapes.h"

namespace {

// A part may stand far from the origin, where few digits are left for it.
TEST(GetCoordinateError, IsThatOfTheFile) {
  const support::Shape turned = support::Turned(support::Box(40, 30, 20, 4), {1, 2, 3}, 0.7);
  for (const double place : {0.0, 20e3})
    for (const int digits : {6, 7, 8}) {
      const support::Shape shape = support::Moved(turned, {place, -place, 0});
      const support::Shape rounded = support::Rounded(shape, digits);
      double largest = 0;
      for (std::size_t i = 0; i < shape.points.size(); ++i)
        largest = std::max(largest, shape.points[i].DistanceTo(rounded.points[i]));
      const double error = GetCoordinateError(*support::MakeMesh(rounded));
      EXPECT_GE(error, largest) << place << ' ' << digits;
      EXPECT_LE(error, 3 * largest) << place << ' ' << digits;
      EXPECT_EQ(GetCoordinateError(*support::MakeMesh(shape)), 0) << place;
    }
}

// The middles of sides have a digit more, and two more where a side leads over a power of ten.
TEST(GetCoordinateError, IsThatOfTheFileBeforeItWasRefined) {
  const support::Shape turned = support::Turned(support::Box(40, 30, 20, 30), {1, 2, 3}, 0.7);
  for (const int digits : {6, 8, 9}) {
    const support::Shape rounded = support::Rounded(turned, digits);
    const double error = GetCoordinateError(*support::MakeMesh(rounded), {.most = digits});
    EXPECT_GT(error, 0) << digits;
    EXPECT_EQ(GetCoordinateError(*support::MakeMesh(support::Refined(rounded)), {.most = digits}), error)
        << digits;
  }
}

// Single precision hides that the digits end, and a file in inches has other ones.
TEST(GetCoordinateError, IsThatOfFilesReadInSinglePrecision) {
  const support::Shape turned = support::Turned(support::Box(40, 30, 20, 10), {1, 2, 3}, 0.7);
  for (const double lengthUnit : {1.0, 25.4}) {
    const support::Shape stored = support::Stored(turned, lengthUnit);
    double largest = 0;
    for (std::size_t i = 0; i < turned.points.size(); ++i)
      largest = std::max(largest, turned.points[i].DistanceTo(stored.points[i]));
    const double error = GetCoordinateError(*support::MakeMesh(stored));
    EXPECT_GE(error, 0.99 * largest) << lengthUnit;
    EXPECT_LE(error, 3 * largest) << lengthUnit;
  }
}

// Such coordinates are numbers of single precision, too, but none that were rounded.
TEST(GetCoordinateError, IsNoneWhereAPartHasWholeMillimetres) {
  for (const double place : {0.0, 1e3, 5e4, 1e6})
    for (const support::Shape& shape : {support::Box(400, 300, 20, 20), support::Box(20, 20, 20, 20)}) {
      const auto mesh = support::MakeMesh(support::Moved(shape, {place, place, 0}));
      EXPECT_EQ(GetCoordinateError(*mesh), 0) << place;
      EXPECT_EQ(GetErrorOfSinglePrecision(*mesh), 0) << place;
    }
}

// Cells of a grid, some of whose sides lean.
support::Shape GetStairs() {
  support::Shape stairs = support::Patch(200, 200, 200, 200);
  for (VRKMathPoint& p : stairs.points) p.z = std::fmod(p.x + p.y, 3);
  return stairs;
}

// Read in any precision. A drawing has such numbers, too, but few of them, mostly rounder ones, or a coarse
// grid.
TEST(GetErrorOfDecimals, IsThatOfRoundedPartsAlone) {
  const support::Shape pin = support::CappedTube(1.234, 3.456, 20, 1),
                       turned = support::Turned(support::Box(4, 3, 2, 2), {1, 2, 3}, 0.7);
  for (const support::Shape& part : {pin, turned}) {
    const support::Shape rounded = support::WithDecimals(part, 3);
    for (const support::Shape& read : {rounded, support::InSinglePrecision(rounded)})
      EXPECT_NEAR(GetErrorOfDecimals(*support::MakeMesh(read)), 0.866e-3, 1e-6);
    EXPECT_NEAR(GetErrorOfDecimals(*support::MakeMesh(support::Scaled(rounded, 25.4))), 22e-3, 1e-5);
    EXPECT_EQ(GetErrorOfDecimals(*support::MakeMesh(part)), 0);
    EXPECT_EQ(GetErrorOfDecimals(*support::MakeMesh(support::Moved(part, {1e6, -3e5, 7e5}))), 0);
  }
  for (const support::Shape& drawn :
       {support::Box(12.345, 6.789, 3.21, 1), support::Box(40, 30, 20, 20), support::WithDecimals(pin, 1),
        support::Box(240, 240, 240, 240), GetStairs()})
    EXPECT_EQ(GetErrorOfDecimals(*support::MakeMesh(drawn)), 0);
}

// Also after a text with nine digits, which all single numbers survive and no others.
TEST(GetErrorOfSinglePrecision, IsThatOfTheLargestCoordinate) {
  const support::Shape turned = support::Turned(support::Box(40, 30, 20, 10), {1, 2, 3}, 0.7);
  for (const double place : {0.0, 20e3}) {
    const support::Shape shape = support::Moved(turned, {place, -place, 0});
    const support::Shape stored = support::InSinglePrecision(shape);
    double largest = 0;
    for (std::size_t i = 0; i < shape.points.size(); ++i)
      largest = std::max(largest, shape.points[i].DistanceTo(stored.points[i]));
    for (const support::Shape& read : {stored, support::Rounded(stored, 9)}) {
      const double error = GetErrorOfSinglePrecision(*support::MakeMesh(read));
      EXPECT_GE(error, largest) << place;
      EXPECT_LE(error, 3 * largest) << place;
    }
    for (const support::Shape& read : {shape, support::Rounded(shape, 9)})
      EXPECT_EQ(GetErrorOfSinglePrecision(*support::MakeMesh(read)), 0) << place;
  }
}

}  // namespace
