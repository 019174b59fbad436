#pragma once

#include <array>
#include <cstdint>
#include <span>
#include <vector>

#include "mesh/mesh.h"

// Triangulated shapes of known dimensions, for tests, benchmarks and examples. Corners count from 1 and run
// counter-clockwise seen from outside; axes of revolution are z, and shapes stand on or round the origin.
namespace support {

struct Shape {
  std::vector<VRKMathPoint> points;
  std::vector<std::array<int, 3>> triangles;
};

inline constexpr double kFullTurn = 6.283185307179586;

Shape Patch(double width, double depth, int cellsX, int cellsY);  // flat, from (0, 0, 0), seen from above
Shape Box(double width, double depth, double height,
          int cells);  // each face its own cells × cells grid, edges shared
Shape Tube(double radius, double height, int around, int along, double turn = kFullTurn);
Shape CappedTube(double radius, double height, int around, int along);
// Radius at z = 0 and at the top; 0 gives an apex. The axis runs up.
Shape Cone(double bottomRadius, double topRadius, double height, int around, int along,
           double turn = kFullTurn);
Shape LatitudeSphere(double radius, int around, int along);
Shape Icosphere(double radius, int subdivisions);  // 20 · 4^subdivisions triangles
// `sector` is the turn round the axis, `tubeStart` to `tubeEnd` the part of the tube's circle, from its
// outermost point.
Shape Torus(double major, double minor, int around, int tube, double sector = kFullTurn, double tubeStart = 0,
            double tubeEnd = kFullTurn);
// A tube of constant radius along less than half a turn of a helix, which rises so much per radian.
// `tubeTurn` is the part of the tube's circle, from its outermost point.
Shape HelicalTube(double major, double rise, double minor, int around, int tube, double sector,
                  double tubeTurn);
// A turned part: the profile of (distance from the axis, z) revolved. It runs with the outside on its right;
// a point on the axis becomes one vertex.
Shape Revolved(std::span<const VRKMathPoint2D> profile, bool closedProfile, int around,
               double turn = kFullTurn);

// The wall through sections of so many points each, the lowest first: section by section two triangles for
// each side. Capped, the first and the last one are closed, which must be flat and convex.
Shape Loft(std::vector<VRKMathPoint> points, int around);
Shape CappedLoft(std::vector<VRKMathPoint> points, int around);

// Block with an L-shaped base, legs 20 long and 10 wide, whose outer upright edge is a round of that many
// strips. The round's triangles come first, 2 · strips · along of them.
Shape RoundedLBlock(double radius, int strips, double height, int along);

// With every kind of face: chamfered foot of radius 30, shoulder with a round of 5, shaft of radius 15, taper
// and a ball of radius 12 on top.
Shape TurnedPart();

Shape Moved(Shape shape, const VRKMathVector& by);
Shape Turned(Shape shape, const VRKMathVector& axis, double angle);  // about the origin, radians
Shape Scaled(Shape shape, double factor);
// Of a shape round the z axis with an even number of lines: its strips in turn three times as wide and once.
Shape WithUnevenStrips(Shape shape, int around);
Shape Inverted(Shape shape);                                         // turned inside out
Shape WithNoise(Shape shape, double amplitude, std::uint32_t seed);  // each coordinate by up to ± amplitude
// As reconstructed from a scan: errors that points about so far apart have in common, each coordinate with
// this standard deviation.
Shape WithSmoothNoise(Shape shape, double deviation, double length, std::uint32_t seed);
Shape Rounded(Shape shape, int digits);         // as a file with so many significant digits a number holds it
Shape WithDecimals(Shape shape, int decimals);  // as one with so many decimals does
Shape InSinglePrecision(Shape shape);           // as a binary file holds it
Shape Stored(const Shape& shape,
             double lengthUnit);  // with six digits in that unit, read in single precision
// Each triangle cut in four at the middles of its sides: number t gives 4t − 3 to 4t. The new corners lie off
// curved faces.
Shape Refined(const Shape& shape);
// Vertices and triangles in random order, first corners at random.
Shape Renumbered(Shape shape, std::uint32_t seed);
// What of a convex shape lies behind a plane, closed where it is cut. As with constructive modellers, corners
// on the cut stand on the facets, inside the form that these were made of.
Shape CutOff(const Shape& convex, const VRKMathPoint& at, const VRKMathVector& normal);
// Cut all around the z axis by so many planes, which lie along the triangles of a cone from z = 0 on.
Shape Sharpened(Shape convex, double radius, double slope, int around);
// A prism below z = 0 on whose corners alone the same cone was turned, its radius reaching beyond the flats.
// As modellers mesh it, with so many strips on each corner, all of whose vertices stand on the cone.
Shape ChamferedPrism(int sides, double cornerRadius, double height, double radius, double slope, int strips);
// A bar along z whose corners alone were turned to that radius, its sides as far from the axis as told. Each
// corner has so many strips and one side follows it, of two triangles each; the ends come last.
Shape TurnedBar(int sides, double flat, double radius, double height, int strips);
Shape Joined(const Shape& a, const Shape& b);  // side by side, nothing merged
// One vertex where positions agree to 1e-6 of the size: bodies that were joined share the vertices where they
// touch.
Shape Welded(const Shape& shape);
Shape Cleaned(const Shape& shape);  // and no triangle that has lost a side by it

// A cloud: random points spread evenly over the triangles. Where a regular one will do, take shape.points.
std::vector<VRKMathPoint> SamplePoints(const Shape& shape, int count, std::uint32_t seed);

std::vector<int> NumberFrom1(std::size_t count);  // 1, 2, 3, …: the numbers of so many points

VRKPolyPtr<VRKIPolyMesh> MakeMesh(const Shape& shape);
// The same triangles in the same order, with missing numbers among them and before the first.
VRKPolyPtr<VRKIPolyMesh> MakeMeshWithGaps(const Shape& shape);

}  // namespace support
