/*
 * Builds triangle shapes from formulas and passes them on by value through functions that move,
 * cut, merge, disturb or renumber them. Bodies of revolution all go through Revolved and sections
 * through Loft, while Box and the chamfered prism rely on welding to close their seams.
 * Throughout, triangles hold point numbers from 1, so an access to the points subtracts 1 and 0
 * can stand for no point. The order of a triangle's corners tells its outside, and each step that
 * makes triangles has to keep it. Random steps take a seed. The last functions turn a shape into a
 * point cloud or a mesh.
 */
#include "support/shapes.h"

#include <algorithm>
#include <cmath>
#include <iomanip>
#include <map>
#include <numeric>
#include <random>
#include <sstream>
#include <stdexcept>

namespace support {

Shape Patch(double width, double depth, int cellsX, int cellsY) {
  Shape shape;
  for (int j = 0; j <= cellsY; ++j)
    for (int i = 0; i <= cellsX; ++i) shape.points.push_back({width * i / cellsX, depth * j / cellsY, 0});
  for (int j = 0; j < cellsY; ++j)
    for (int i = 0; i < cellsX; ++i) {
      // Points lie row by row, cellsX + 1 in each. With cellsX = 2, cell (1, 1) has a = 5, b = 6,
      // d = 8 and c = 9; both triangles share the diagonal from a to c.
      const int a = j * (cellsX + 1) + i + 1, b = a + 1, d = a + cellsX + 1, c = d + 1;
      shape.triangles.push_back({a, b, c});
      shape.triangles.push_back({a, c, d});
    }
  return shape;
}

// Sorts the points along one direction, so that each is compared only with those just after it
// instead of with all. Triangles keep their number and order, even where two corners become one;
// Cleaned removes those.
Shape Welded(const Shape& shape) {
  constexpr double kNear = 1e-6;  // of the shape's size
  const std::vector<VRKMathPoint>& points = shape.points;
  VRKMathBox box;
  for (const VRKMathPoint& p : points) box.AddInside(p);
  // Relative to the size, so that a scaled shape welds in the same way.
  const double near = kNear * box.GetDiagonal();
  // Few faces stand across this direction, so that few points come between two at one place.
  const auto place = [&](int i) { return Dot(points[i] - points[0], VRKMathVector{0.48, 0.6, 0.64}); };
  std::vector<int> order(points.size()), firstThere(points.size(), -1);
  std::iota(order.begin(), order.end(), 0);
  std::ranges::sort(order, {}, place);
  for (auto i = order.begin(); i != order.end(); ++i) {
    if (firstThere[*i] >= 0) continue;
    // The direction has length 1, so two points never differ more in place than in distance, and
    // the scan may stop at the first gap above the limit. Starting at j = i makes a point its own
    // first. Distances are taken to that first point alone: of three in a row, 0.8 limits apart,
    // the third stays separate.
    for (auto j = i; j != order.end() && place(*j) - place(*i) <= near; ++j)
      if (firstThere[*j] < 0 && points[*j].DistanceTo(points[*i]) <= near) firstThere[*j] = *i;
  }

  Shape welded;
  std::vector<int> numbers(points.size() + 1), numberOfFirst(points.size());
  for (std::size_t i = 0; i < points.size(); ++i) {
    // 0 means that the group has no number yet. Going through the points in their old order keeps
    // that order, and a group gets the position of its lowest-numbered member.
    int& number = numberOfFirst[firstThere[i]];
    if (number == 0) {
      welded.points.push_back(points[i]);
      number = static_cast<int>(welded.points.size());
    }
    numbers[i + 1] = number;
  }
  for (const auto& [a, b, c] : shape.triangles)
    welded.triangles.push_back({numbers[a], numbers[b], numbers[c]});
  return welded;
}
Shape Cleaned(const Shape& shape) {
  Shape clean = Welded(shape);
  // Removes triangles alone; the points and their numbers stay as they are.
  std::erase_if(clean.triangles, [](const std::array<int, 3>& corners) {
    return corners[0] == corners[1] || corners[1] == corners[2] || corners[2] == corners[0];
  });
  return clean;
}

Shape Joined(const Shape& a, const Shape& b) {
  Shape joined = a;
  // With 8 points in a, corner 1 of b becomes 9.
  const int offset = static_cast<int>(a.points.size());
  joined.points.insert(joined.points.end(), b.points.begin(), b.points.end());
  for (const auto& [i, j, k] : b.triangles) joined.triangles.push_back({i + offset, j + offset, k + offset});
  return joined;
}

Shape Box(double width, double depth, double height, int cells) {
  // Each face is a grid (s, t) of whole numbers, so that shared edges get equal positions.
  const auto place = [&](int x, int y, int z) {
    return VRKMathPoint{width * x / cells, depth * y / cells, height * z / cells};
  };
  // With as many units as cells, the grid's coordinates are the whole numbers s and t themselves.
  const Shape grid = Patch(cells, cells, cells, cells);
  Shape box;
  for (int face = 0; face < 6; ++face) {
    Shape side = grid;
    for (VRKMathPoint& p : side.points) {
      const int s = static_cast<int>(std::lround(p.x)), t = static_cast<int>(std::lround(p.y)), n = cells;
      // s and t change places on the faces at 0, which turns the grid over so that its triangles
      // face outwards there too.
      const std::array<VRKMathPoint, 6> places{place(s, t, n), place(t, s, 0), place(n, s, t),
                                               place(0, t, s), place(t, n, s), place(s, 0, t)};
      p = places[face];
    }
    box = Joined(box, side);
  }
  // Merges the points that faces have in common: with 2 cells, 6 · 9 = 54 points become 26.
  return Welded(box);
}

Shape HelicalTube(double major, double rise, double minor, int around, int tube, double sector,
                  double tubeTurn) {
  // The torus serves as a grid: each point's two angles are read back from its position and placed
  // anew along the helix.
  Shape shape = Torus(major, minor, around, tube, sector, 0, tubeTurn);
  for (VRKMathPoint& p : shape.points) {
    // atan2 gives angles from -π to π, so a sector beyond half a turn would jump back to negative
    // turns and tear the tube.
    const double turn = std::atan2(p.y, p.x), angle = std::atan2(p.z, std::hypot(p.x, p.y) - major);
    const VRKMathVector out{std::cos(turn), std::sin(turn), 0};
    // The helix's tangent. It is at right angles to `out`, so `out` and Cross(out, along) are unit
    // vectors that span the plane across the helix, and the section stays a circle. With a rise of
    // 0 the cross product is the z axis and the torus comes back.
    const VRKMathVector along = VRKMathVector{-major * out.y, major * out.x, rise}.Normalized();
    p = VRKMathPoint{0, 0, rise * turn} + major * out +
        minor * (std::cos(angle) * out + std::sin(angle) * Cross(out, along));
  }
  return shape;
}

// Lays one row of points for each profile point and joins neighbouring rows by two triangles a
// cell. Full turns and closed profiles wrap round to the first column or row instead of repeating
// its points.
Shape Revolved(std::span<const VRKMathPoint2D> profile, bool closedProfile, int around, double turn) {
  const bool isFullTurn = turn >= kFullTurn;
  const int nbColumns = isFullTurn ? around : around + 1, nbRows = static_cast<int>(profile.size());
  Shape shape;
  std::vector<std::vector<int>> numbers(profile.size());  // by row and column
  for (int row = 0; row < nbRows; ++row)
    for (int column = 0; column < nbColumns; ++column) {
      const double radius = profile[row].x, angle = turn * column / around;
      // On the axis only column 0 adds a point, and the other columns get its number again. The
      // test is exact: a radius of 1e-17 would make a ring of points at nearly one place, so
      // callers must pass a true 0.
      if (radius != 0 || column == 0)
        shape.points.push_back({radius * std::cos(angle), radius * std::sin(angle), profile[row].y});
      numbers[row].push_back(static_cast<int>(shape.points.size()));
    }
  for (int row = 0; row < (closedProfile ? nbRows : nbRows - 1); ++row)
    for (int column = 0; column < around; ++column) {
      // For a partial turn there is one column more than there are cells, so the column never
      // wraps; the row wraps for a closed profile alone.
      const int nextRow = (row + 1) % nbRows, nextColumn = (column + 1) % nbColumns;
      const int a = numbers[row][column], b = numbers[row][nextColumn];
      const int c = numbers[nextRow][nextColumn], d = numbers[nextRow][column];
      // Equal numbers mean a row on the axis, where the cell shrinks to one triangle.
      if (a != b) shape.triangles.push_back({a, b, c});
      if (c != d) shape.triangles.push_back({a, c, d});
    }
  return shape;
}

Shape Cone(double bottomRadius, double topRadius, double height, int around, int along, double turn) {
  std::vector<VRKMathPoint2D> profile;
  for (int i = 0; i <= along; ++i)
    profile.push_back({bottomRadius + (topRadius - bottomRadius) * i / along, height * i / along});
  // A radius of 0 at the bottom reaches Revolved as an exact 0 and becomes a single apex.
  return Revolved(profile, false, around, turn);
}

Shape Tube(double radius, double height, int around, int along, double turn) {
  return Cone(radius, radius, height, around, along, turn);
}

Shape CappedTube(double radius, double height, int around, int along) {
  // From the axis outwards, up the wall and back to the axis, so that both caps are fans around
  // one vertex. With 12 around and 1 along, that gives 12 + 24 + 12 = 48 triangles.
  std::vector<VRKMathPoint2D> profile{{0, 0}};
  for (int i = 0; i <= along; ++i) profile.push_back({radius, height * i / along});
  profile.push_back({0, height});
  return Revolved(profile, false, around);
}

Shape LatitudeSphere(double radius, int around, int along) {
  std::vector<VRKMathPoint2D> profile{{0, -radius}};
  // The poles are set by hand, as the cosine of a rounded quarter turn is not exactly 0. With 4
  // along, the rows between them lie at -45, 0 and 45 degrees.
  for (int i = 1; i < along; ++i) {
    const double latitude = kFullTurn / 2 * i / along - kFullTurn / 4;
    profile.push_back({radius * std::cos(latitude), radius * std::sin(latitude)});
  }
  profile.push_back({0, radius});
  return Revolved(profile, false, around);
}

Shape Torus(double major, double minor, int around, int tube, double sector, double tubeStart,
            double tubeEnd) {
  const bool isFullTube = tubeEnd - tubeStart >= kFullTurn;
  std::vector<VRKMathPoint2D> profile;
  // A full tube leaves out the last point, which would repeat the first, and has Revolved close
  // the profile instead.
  for (int i = 0; i < (isFullTube ? tube : tube + 1); ++i) {
    const double angle = tubeStart + (tubeEnd - tubeStart) * i / tube;
    profile.push_back({major + minor * std::cos(angle), minor * std::sin(angle)});
  }
  return Revolved(profile, isFullTube, around, sector);
}

Shape Icosphere(double radius, int subdivisions) {
  // The golden ratio, with which these 12 corners form a regular icosahedron.
  const double g = (1 + std::sqrt(5.0)) / 2;
  Shape shape{{{-1, g, 0},
               {1, g, 0},
               {-1, -g, 0},
               {1, -g, 0},
               {0, -1, g},
               {0, 1, g},
               {0, -1, -g},
               {0, 1, -g},
               {g, 0, -1},
               {g, 0, 1},
               {-g, 0, -1},
               {-g, 0, 1}},
              {{1, 12, 6},  {1, 6, 2},  {1, 2, 8},  {1, 8, 11}, {1, 11, 12}, {2, 6, 10}, {6, 12, 5},
               {12, 11, 3}, {11, 8, 7}, {8, 2, 9},  {4, 10, 5}, {4, 5, 3},   {4, 3, 7},  {4, 7, 9},
               {4, 9, 10},  {5, 10, 6}, {3, 5, 12}, {7, 3, 11}, {9, 7, 8},   {10, 9, 2}}};
  // Refined on the flat faces and moved to the sphere once at the end. The length of the starting
  // corners does not matter, as each point is normalised. One level gives 42 points and 80
  // triangles.
  for (int level = 0; level < subdivisions; ++level) shape = Refined(shape);
  for (VRKMathPoint& p : shape.points) p = VRKMathPoint{} + radius * (p - VRKMathPoint{}).Normalized();
  return shape;
}

Shape Loft(std::vector<VRKMathPoint> points, int around) {
  Shape shape{std::move(points), {}};
  // The number of the last section's first point: with 3 sections of 4 points it is 9, and walls
  // start at 1 and 5. The number of points must be a multiple of `around`.
  const int top = static_cast<int>(shape.points.size()) - around + 1;
  for (int first = 1; first < top; first += around)
    for (int i = 0; i < around; ++i) {
      // b wraps within its own section, so the last side leads back to the first point.
      const int a = first + i, b = first + (i + 1) % around;
      shape.triangles.insert(shape.triangles.end(), {{a, b, b + around}, {a, b + around, a + around}});
    }
  return shape;
}

Shape CappedLoft(std::vector<VRKMathPoint> points, int around) {
  Shape shape = Loft(std::move(points), around);
  const int top = static_cast<int>(shape.points.size()) - around + 1;
  // Both caps are fans from their section's first point, around - 2 triangles each. The bottom one
  // runs the other way round, to face down.
  for (int i = 1; i + 1 < around; ++i)
    shape.triangles.insert(shape.triangles.end(), {{1, i + 2, i + 1}, {top, top + i, top + i + 1}});
  return shape;
}

Shape RoundedLBlock(double radius, int strips, double height, int along) {
  std::vector<VRKMathPoint2D> base;
  for (int i = 0; i <= strips; ++i) {
    // The arc runs from (0, radius) through the third quarter of its circle to (radius, 0), so the
    // base goes counter-clockwise.
    const double angle = kFullTurn * (0.5 + 0.25 * i / strips);
    base.push_back({radius + radius * std::cos(angle), radius + radius * std::sin(angle)});
  }
  // The index of (10, 10), third of the points added next. A fan from any other point could leave
  // the L across its notch.
  const int innerCorner = static_cast<int>(base.size()) + 2;  // sees all of the base
  base.insert(base.end(), {{20, 0}, {20, 10}, {10, 10}, {10, 20}, {0, 20}});
  const int n = static_cast<int>(base.size());
  Shape block;
  for (int row = 0; row <= along; ++row)
    for (const VRKMathPoint2D& p : base) block.points.push_back({p.x, p.y, height * row / along});
  // Sides are the outer loop, since callers may count on the round's triangles, from the first
  // `strips` sides, to stand first.
  for (int i = 0; i < n; ++i)
    for (int row = 0; row < along; ++row) {
      const int a = row * n + i + 1, b = row * n + (i + 1) % n + 1;
      block.triangles.push_back({a, b, b + n});
      block.triangles.push_back({a, b + n, a + n});
    }
  for (int i = 1; i + 1 < n; ++i) {
    // Counts on from the inner corner and wraps: with 4 strips, innerCorner is 7 and n is 10, so b
    // runs through 9, 10, 1 and on.
    const int a = innerCorner + 1, b = (innerCorner + i) % n + 1, c = (innerCorner + i + 1) % n + 1;
    block.triangles.push_back({a, c, b});
    block.triangles.push_back({a + along * n, b + along * n, c + along * n});
  }
  return block;
}

Shape TurnedPart() {
  std::vector<VRKMathPoint2D> profile{{0, 0}, {28, 0}, {30, 2}, {30, 12}};
  // Adds 13 points, both ends included. Falling angles give a hollow round and rising ones a
  // bulge, because the profile keeps the outside on its right.
  const auto addArc = [&](double radius, double z, double tube, double from, double to) {
    constexpr int kSteps = 12;
    for (int i = 0; i <= kSteps; ++i) {
      const double angle = from + (to - from) * i / kSteps;
      profile.push_back({radius + tube * std::cos(angle), z + tube * std::sin(angle)});
    }
  };
  // From (20, 12) to (15, 17). The line to its start from (30, 12) is the flat shoulder, and the
  // one from its end to (15, 40) the shaft.
  addArc(20, 17, 5, -VRKPI / 2, -VRKPI);
  profile.push_back({15, 40});
  const double neck = std::asin(0.75);  // where the taper's end, of radius 9, meets the ball
  // The centre comes out at z = 59. The arc starts at radius 9 and z ≈ 51.06, so the line from
  // (15, 40) to there forms the taper, and it ends on top at z = 71.
  addArc(0, 50 + 12 * std::sin(neck), 12, -std::acos(0.75), VRKPI / 2);
  // The cosine of the rounded quarter turn leaves a tiny radius; Revolved needs an exact 0 to make
  // one vertex here.
  profile.back().x = 0;
  return Revolved(profile, false, 64);
}

Shape Moved(Shape shape, const VRKMathVector& by) {
  for (VRKMathPoint& p : shape.points) p += by;
  return shape;
}

Shape Turned(Shape shape, const VRKMathVector& axis, double angle) {
  const VRKMathVector a = axis.Normalized();
  for (VRKMathPoint& p : shape.points) {
    const VRKMathVector v = p - VRKMathPoint{};
    // Rodrigues' formula. About z by a quarter turn, (1, 0, 0) goes to (0, 1, 0). The axis may
    // have any length but 0.
    p = VRKMathPoint{} +
        (std::cos(angle) * v + std::sin(angle) * Cross(a, v) + (1 - std::cos(angle)) * Dot(a, v) * a);
  }
  return shape;
}

Shape Scaled(Shape shape, double factor) {
  // A negative factor would also mirror the shape and so turn it inside out.
  for (VRKMathPoint& p : shape.points) p = {factor * p.x, factor * p.y, factor * p.z};
  return shape;
}

Shape WithUnevenStrips(Shape shape, int around) {
  const double strip = kFullTurn / around;
  for (VRKMathPoint& p : shape.points) {
    const double radius = std::hypot(p.x, p.y), angle = std::atan2(p.y, p.x);
    // Angles below 0 give negative line numbers, whose remainder may be -1, hence the test against
    // 0. An even number of lines keeps the parity the same whichever way they are counted.
    const bool isOdd = std::lround(angle / strip) % 2 != 0;
    // With 8 lines the one at 45 degrees moves to 67.5, which leaves strips of 67.5 and 22.5
    // degrees.
    const double moved = isOdd ? angle + strip / 2 : angle;
    p = {radius * std::cos(moved), radius * std::sin(moved), p.z};
  }
  return shape;
}

Shape Inverted(Shape shape) {
  for (auto& triangle : shape.triangles) std::swap(triangle[1], triangle[2]);
  return shape;
}

Shape WithNoise(Shape shape, double amplitude, std::uint32_t seed) {
  std::mt19937 random(seed);
  std::uniform_real_distribution<double> noise(-amplitude, amplitude);
  for (VRKMathPoint& p : shape.points) {
    // Drawn in a fixed order, so that a seed gives the same shape again; another standard library
    // may draw other values.
    const double dx = noise(random), dy = noise(random), dz = noise(random);
    p += VRKMathVector{dx, dy, dz};
  }
  return shape;
}

// Waves of all directions, whose lengths are spread as those of noise under a Gaussian filter.
Shape WithSmoothNoise(Shape shape, double deviation, double length, std::uint32_t seed) {
  constexpr int kWaves = 100;
  struct Wave {
    VRKMathVector number;
    double phase;
  };
  std::mt19937 random(seed);
  // Wave numbers with this deviation make the errors of two points correlate by about exp(-d² / (2
  // · length²)) at distance d: 0.61 at one length, 0.14 at two. The length must be above 0.
  std::normal_distribution<double> number(0, 1 / length);
  std::uniform_real_distribution<double> phase(0, kFullTurn);
  // Each coordinate has waves of its own, so that its errors do not follow those of the others.
  std::array<std::vector<Wave>, 3> waves;  // of the coordinates
  for (std::vector<Wave>& own : waves)
    for (int i = 0; i < kWaves; ++i) {
      const double x = number(random), y = number(random), z = number(random);
      own.push_back({{x, y, z}, phase(random)});
    }
  for (VRKMathPoint& p : shape.points) {
    // Collected first and added at the end, so that all three are taken at the point's old
    // position.
    std::array<double, 3> errors{};
    for (std::size_t k = 0; k < 3; ++k)
      for (const Wave& wave : waves[k])
        errors[k] +=
            deviation * std::sqrt(2.0 / kWaves) * std::cos(Dot(p - VRKMathPoint{}, wave.number) + wave.phase);
    p += VRKMathVector{errors[0], errors[1], errors[2]};
  }
  return shape;
}

Shape Refined(const Shape& shape) {
  // Old points keep their numbers, and the middles follow them.
  Shape refined{shape.points, {}};
  std::map<std::pair<int, int>, int> middles;
  const auto getMiddle = [&](int a, int b) {
    // The smaller number comes first in the key, so both triangles at an edge find the same middle
    // and no crack opens between them.
    const auto [place, isNew] =
        middles.try_emplace(std::minmax(a, b), static_cast<int>(refined.points.size()) + 1);
    if (isNew) refined.points.push_back(Lerp(refined.points[a - 1], refined.points[b - 1], 0.5));
    return place->second;
  };
  for (const auto& [a, b, c] : shape.triangles) {
    const int ab = getMiddle(a, b), bc = getMiddle(b, c), ca = getMiddle(c, a);
    // Three corner triangles and then the middle one, each with the winding of the old triangle.
    refined.triangles.insert(refined.triangles.end(), {{a, ab, ca}, {b, bc, ab}, {c, ca, bc}, {ab, bc, ca}});
  }
  return refined;
}

// Clips the triangles one by one, noting the edge that the plane leaves in each, and then closes
// the hole with a fan along these edges. The shape must be closed as well as convex.
Shape CutOff(const Shape& convex, const VRKMathPoint& at, const VRKMathVector& normal) {
  Shape rest;
  std::map<std::pair<int, int>, int> numbers;  // by the ends of an edge; a corner that stays is both
  const auto getHeight = [&](int v) { return Dot(convex.points[v - 1] - at, normal); };
  // Both triangles at a cut edge get the same point, worked out once. Heights of -1 and 3 put it
  // at -1 / (-1 - 3) = 0.25 of the way from a to b.
  const auto getNumber = [&](int a, int b) {
    const auto [place, isNew] = numbers.try_emplace(std::minmax(a, b), rest.points.size() + 1);
    if (isNew)
      rest.points.push_back(a == b ? convex.points[a - 1]
                                   : Lerp(convex.points[a - 1], convex.points[b - 1],
                                          getHeight(a) / (getHeight(a) - getHeight(b))));
    return place->second;
  };
  std::map<int, int> nextOnCut;
  for (const std::array<int, 3>& corners : convex.triangles) {
    std::vector<int> kept;
    int left = 0, entered = 0;
    for (int k = 0; k < 3; ++k) {
      const int a = corners[k], b = corners[(k + 1) % 3];
      // A corner exactly on the plane counts as outside; an edge that reaches it from inside is
      // then cut at its very end.
      const bool isInside = getHeight(a) < 0, goesInside = getHeight(b) < 0;
      if (isInside) kept.push_back(getNumber(a, a));
      if (isInside == goesInside) continue;
      kept.push_back(getNumber(a, b));
      (isInside ? left : entered) = kept.back();
    }
    // One corner inside leaves 3 points, two leave 4, and none leaves nothing to add.
    for (std::size_t k = 2; k < kept.size(); ++k) rest.triangles.push_back({kept[0], kept[k - 1], kept[k]});
    // The clipped triangle runs along the cut from `left` to `entered`. The cap lies on the other
    // side of that edge and must run against it.
    if (left != 0) nextOnCut[entered] = left;
  }
  // The plane met no edge: the result is the whole shape, numbered by first use, or an empty one
  // if all of it lay in front.
  if (nextOnCut.empty()) return rest;
  const int first = nextOnCut.begin()->first;
  // Follows the cut until it is back at its start. An open ring would find no next point, read 0
  // from the map and never end.
  for (int a = nextOnCut[first], b = nextOnCut[a]; b != first; a = std::exchange(b, nextOnCut[b]))
    rest.triangles.push_back({first, a, b});
  return rest;
}

Shape Sharpened(Shape convex, double radius, double slope, int around) {
  for (int i = 0; i < around; ++i) {
    const double angle = kFullTurn * (i + 0.5) / around;
    const VRKMathVector outwards(std::cos(angle), std::sin(angle), 0);
    // The planes stand nearer by cos(π / around), so that the edges between neighbours, not the
    // facets' middles, lie on the cone of radius - slope · z. With radius 10 and slope 0.5 these
    // edges are 8 from the axis at z = 4.
    convex = CutOff(convex, VRKMathPoint() + radius * std::cos(kFullTurn / 2 / around) * outwards,
                    outwards + slope * std::cos(kFullTurn / 2 / around) * VRKMathVector(0, 0, 1));
  }
  return convex;
}

Shape ChamferedPrism(int sides, double cornerRadius, double height, double radius, double slope, int strips) {
  // acos(flat / radius) is the angle from a flat's middle to where the circle crosses it. With 6
  // sides, cornerRadius 10 and radius 9, flat is 8.66 and reach about 14.2 degrees. The radius
  // must lie between flat and cornerRadius.
  const double halfSide = kFullTurn / sides / 2, flat = cornerRadius * std::cos(halfSide),
               reach = halfSide - std::acos(flat / radius);  // of the chamfer to both sides of a corner
  std::array<std::vector<VRKMathPoint>, 3> sections;         // at the bottom, where the cone ends, at the top
  for (int corner = 0; corner < sides; ++corner)
    for (int i = 0; i <= strips; ++i) {
      // The distance is that of the prism's wall in this direction: cornerRadius at the corner
      // itself, which an even number of strips meets, and `radius` at both ends of the reach.
      const double aside = reach * (2.0 * i / strips - 1), angle = 2 * halfSide * corner + aside,
                   distance = flat / std::cos(halfSide - std::abs(aside));
      const auto add = [&](int section, double r, double z) {
        sections[section].push_back({r * std::cos(angle), r * std::sin(angle), z});
      };
      add(0, distance, -height);
      // Here the cone is as wide as the wall is far. From 10 down to 9 with slope 0.5 that is z =
      // -2, so the height must be more than 2.
      add(1, distance, (radius - distance) / slope);
      add(2, radius, 0);
    }
  std::vector<VRKMathPoint> all;
  for (const std::vector<VRKMathPoint>& section : sections)
    all.insert(all.end(), section.begin(), section.end());
  // Where they meet, rounding keeps the positions slightly apart, so welding has to join them
  // before the empty triangles can go.
  return Cleaned(CappedLoft(all, sides * (strips + 1)));  // the last two sections meet on the flats
}

Shape TurnedBar(int sides, double flat, double radius, double height, int strips) {
  const double halfSide = kFullTurn / sides / 2, reach = halfSide - std::acos(flat / radius);
  std::vector<VRKMathPoint> points;
  for (const double z : {0.0, height})
    for (int corner = 0; corner < sides; ++corner)
      for (int i = 0; i <= strips; ++i) {
        // Neighbouring corners end acos(flat / radius) from the middle of the side between them,
        // so the chord that joins them lies `flat` from the axis. With 6 sides, flat 9 and radius
        // 10, reach is about 4.2 degrees.
        const double angle = 2 * halfSide * corner + reach * (2.0 * i / strips - 1);
        points.push_back({radius * std::cos(angle), radius * std::sin(angle), z});
      }
  return CappedLoft(points, sides * (strips + 1));
}

Shape Rounded(Shape shape, int digits) {
  for (VRKMathPoint& p : shape.points)
    for (double* x : {&p.x, &p.y, &p.z}) {
      std::ostringstream text;
      // The stream's default format counts significant digits: with 6, 1234.5678 becomes 1234.57,
      // so the error grows with the coordinate.
      text << std::setprecision(digits) << *x;
      *x = std::stod(text.str());
    }
  return shape;
}

Shape WithDecimals(Shape shape, int decimals) {
  // The step is the same at any size: with 2 decimals, 1.237 becomes 1.24.
  const double units = std::pow(10, decimals);
  for (VRKMathPoint& p : shape.points)
    p = {std::round(units * p.x) / units, std::round(units * p.y) / units, std::round(units * p.z) / units};
  return shape;
}

Shape InSinglePrecision(Shape shape) {
  for (VRKMathPoint& p : shape.points)
    for (double* x : {&p.x, &p.y, &p.z}) {
      // Else GCC 12 leaves the rounding out behind the last whole step of the loop that it vectorises.
      const volatile auto stored = static_cast<float>(*x);
      *x = stored;
    }
  return shape;
}

Shape Stored(const Shape& shape, double lengthUnit) {
  // From the inside out: into the unit, to six digits, to float, and back. With a unit of 25.4, a
  // coordinate of 100 is held as 3.93701 and returns about 0.00005 larger.
  return Scaled(InSinglePrecision(Rounded(Scaled(shape, 1 / lengthUnit), 6)), lengthUnit);
}

Shape Renumbered(Shape shape, std::uint32_t seed) {
  std::mt19937 random(seed);
  std::vector<int> order(shape.points.size());  // new place → old place
  std::iota(order.begin(), order.end(), 0);
  std::shuffle(order.begin(), order.end(), random);
  std::vector<int> newNumber(order.size() + 1);
  std::vector<VRKMathPoint> points;
  for (std::size_t i = 0; i < order.size(); ++i) {
    // The inverse of `order`, counted from 1: if order is 2, 0, 1, old point 3 becomes 1, old 1
    // becomes 2 and old 2 becomes 3.
    newNumber[order[i] + 1] = static_cast<int>(i) + 1;
    points.push_back(shape.points[order[i]]);
  }
  shape.points = std::move(points);
  for (auto& triangle : shape.triangles) {
    for (int& corner : triangle) corner = newNumber[corner];
    // A rotation changes the first corner but keeps the winding; a shuffle of the corners could
    // turn the triangle over.
    std::rotate(triangle.begin(), triangle.begin() + random() % 3, triangle.end());
  }
  std::shuffle(shape.triangles.begin(), shape.triangles.end(), random);
  return shape;
}

std::vector<VRKMathPoint> SamplePoints(const Shape& shape, int count, std::uint32_t seed) {
  std::vector<double> areaUpTo;  // by triangle, itself included
  double area = 0;
  for (const auto& [a, b, c] : shape.triangles) {
    const VRKMathPoint& p = shape.points[a - 1];
    // Twice the triangle's area; the factor is in every sum and cancels out in the draw.
    area += Cross(shape.points[b - 1] - p, shape.points[c - 1] - p).Norm();
    areaUpTo.push_back(area);
  }
  std::mt19937 random(seed);
  std::uniform_real_distribution<double> unit;
  std::vector<VRKMathPoint> cloud;
  for (int i = 0; i < count && area > 0; ++i) {
    // Chooses a triangle in proportion to its area: sums of 1 and 4 and a draw of 0.5 look for 2
    // and find the second. Leaving the last sum out of the search keeps the result a valid place
    // even if rounding reaches the total. Without any area the loop does not run and the cloud is
    // empty.
    const auto place = std::upper_bound(areaUpTo.begin(), areaUpTo.end() - 1, area * unit(random));
    const auto& [a, b, c] = shape.triangles[place - areaUpTo.begin()];
    // The part of a triangle within a share t of the way from a is t² of its area, hence the root;
    // without it the points would crowd towards a.
    const double fromA = std::sqrt(unit(random)), fromB = unit(random);
    cloud.push_back(Lerp(shape.points[a - 1], Lerp(shape.points[b - 1], shape.points[c - 1], fromB), fromA));
  }
  return cloud;
}

std::vector<int> NumberFrom1(std::size_t count) {
  std::vector<int> numbers(count);
  std::iota(numbers.begin(), numbers.end(), 1);
  return numbers;
}

VRKPolyPtr<VRKIPolyMesh> MakeMesh(const Shape& shape) {
  VRKPolyPtr<VRKIPolyMesh> mesh = VRKIPolyMesh::New(shape.points, shape.triangles);
  // New reports a refused shape by a null pointer, which becomes an exception here, so callers
  // need no check.
  if (!mesh) throw std::invalid_argument("the shape is no mesh");
  return mesh;
}

VRKPolyPtr<VRKIPolyMesh> MakeMeshWithGaps(const Shape& shape) {
  VRKPolyPtr<VRKIPolyMesh> mesh = VRKIPolyMesh::New();
  // Added in order to an empty mesh, since the triangles below refer to the vertices by these
  // numbers.
  for (const VRKMathPoint& p : shape.points) mesh->AddVertex(p);
  for (std::size_t i = 0; i < shape.triangles.size(); ++i) {
    const auto& [a, b, c] = shape.triangles[i];
    // Before the first triangle and every third one after it, the same triangle is added and
    // removed at once, which uses up a number. It has to be gone before the lasting one is added.
    if (i % 3 == 0) mesh->RemoveTriangle(mesh->AddTriangle(a, b, c));
    if (mesh->AddTriangle(a, b, c) == 0) throw std::invalid_argument("the shape is no mesh");
  }
  return mesh;
}

}  // namespace support
