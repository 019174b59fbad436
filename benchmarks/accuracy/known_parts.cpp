/*
 * Builds random parts face by face: AddFace joins each new surface to the shape and labels its
 * triangles with the index of the face. Turned parts and most single faces come from Profile,
 * pipes from BentPipe; both remember where the last piece ended, so the order of calls is the
 * order of the pieces along the part. Extruded parts get their walls from Outline and their two
 * caps from a triangulated polygon. MakePart seeds one generator, hands it to the maker of the
 * family, then welds the faces and moves the whole to a random place. Each draw advances that
 * generator, so adding, dropping or reordering draws changes the parts that later numbers lead to.
 */
#include "known_parts.h"

#include <cmath>

#include "patches/geometric_form.h"
#include "polygon/winding_builder.h"

namespace {

using Form = VRKPolyGeometricForm;
using support::kFullTurn;

double Draw(Random& random, double least, double most) {
  return std::uniform_real_distribution<double>(least, most)(random);
}
// Both ends can come up, so 0 to 3 chooses among four cases.
int DrawWhole(Random& random, int least, int most) {
  return std::uniform_int_distribution<int>(least, most)(random);
}

// Expects Joined to put the new triangles behind the old ones. With 8 triangles of face 0 present
// and 12 added, entries 8 to 19 become 1.
void AddFace(KnownPart& part, const support::Shape& shape, const KnownFace& face) {
  part.shape = support::Joined(part.shape, shape);
  // Has to come before the face is added, while the number of faces is still the index of the new
  // one.
  part.faceOf.resize(part.shape.triangles.size(), static_cast<int>(part.faces.size()));
  part.faces.push_back(face);
}

// A profile of lines and arcs, each of which gives one face when it turns round the z axis.
class Profile {
 public:
  Profile(int around, double turn, const VRKMathPoint2D& start)
      : m_Around(around), m_Turn(turn), m_End(start) {}

  const VRKMathPoint2D& GetEnd() const { return m_End; }
  // The direction decides the kind of face: from (20, 0) to (20, 30) is a cylinder of radius 20,
  // on to (10, 30) a plane, on to (12, 35) a cone. More rows divide the line without adding faces.
  void LineTo(const VRKMathPoint2D& end, int rows = 1) {
    std::vector<VRKMathPoint2D> points;
    for (int i = 0; i <= rows; ++i)
      points.push_back({m_End.x + (end.x - m_End.x) * i / rows, m_End.y + (end.y - m_End.y) * i / rows});
    const auto areEqual = [](double a, double b) {
      return std::abs(a - b) < 1e-9;
    };  // ends of arcs are computed
    const int type = areEqual(end.y, m_End.y)   ? Form::Plane
                     : areEqual(end.x, m_End.x) ? Form::Cylinder
                                                : Form::Cone;
    Turn(points, {type, type == Form::Cylinder ? end.x : 0});
  }
  // Round a centre at this distance from the axis; the angle runs from outwards to upwards.
  void Arc(const VRKMathPoint2D& centre, double radius, double from, double to, int rows) {
    // Starts with the stored end rather than a computed point, so the arc meets the piece before
    // it exactly. The caller must choose centre, radius and from so that they lead there.
    std::vector<VRKMathPoint2D> points{m_End};
    for (int i = 1; i <= rows; ++i) {
      const double angle = from + (to - from) * i / rows;
      points.push_back({centre.x + radius * std::cos(angle), centre.y + radius * std::sin(angle)});
    }
    // The cosine of a computed quarter turn is tiny but not 0. This puts the top of a dome exactly
    // on the axis.
    if (std::abs(points.back().x) < 1e-9 * radius) points.back().x = 0;
    // An exact comparison suffices, as callers give a centre on the axis as a plain 0.
    if (centre.x == 0)
      Turn(points, {Form::Sphere, radius});
    else
      Turn(points, {Form::Torus, radius, centre.x});
  }
  // Moves the part out, so it is the last call on a profile.
  KnownPart TakePart() { return std::move(m_Part); }

 private:
  void Turn(const std::vector<VRKMathPoint2D>& points, const KnownFace& face) {
    AddFace(m_Part, support::Revolved(points, false, m_Around, m_Turn), face);
    m_End = points.back();
  }

  const int m_Around;
  const double m_Turn;
  VRKMathPoint2D m_End;
  KnownPart m_Part;
};

// From the shoulder of a shaft to the next, thinner step: straight, chamfered, or with a round on the outer
// edge or in the inner corner.
void AddShoulder(Profile& profile, Random& random, double next) {
  // Copies both values, since the calls below move the end of the profile. Whatever the case, the
  // profile ends at the radius next, where the next cylinder rises.
  const auto [radius, height] = profile.GetEnd();
  // At most six tenths of the ledge, so a flat ring always remains beside the chamfer or round.
  const double size = Draw(random, 0.2, 0.6) * (radius - next);
  const int rows = DrawWhole(random, 4, 10);
  switch (DrawWhole(random, 0, 3)) {
    case 0:
      profile.LineTo({next, height});
      break;
    case 1:
      profile.LineTo({radius - size, height + Draw(random, 0.5, 2) * size});
      profile.LineTo({next, profile.GetEnd().y});
      break;
    case 2:
      // From radius 20 to 12 with a size of 4 at height 30, this arc runs from (20, 30) to (16,
      // 34) and the line goes on to (12, 34).
      profile.Arc({radius - size, height}, size, 0, kFullTurn / 4, rows);
      profile.LineTo({next, profile.GetEnd().y});
      break;
    default:
      profile.LineTo({next + size, height});
      // With the same numbers the line stops at (16, 30) and the arc, centred at (16, 34), rises
      // to (12, 34).
      profile.Arc({next + size, height + size}, size, -kFullTurn / 4, -kFullTurn / 2, rows);
  }
}

KnownPart MakeTurnedPart(Random& random) {
  double radius = Draw(random, 10, 50);
  Profile profile(8 * DrawWhole(random, 3, 9), kFullTurn, {0, 0});
  profile.LineTo({radius, 0});
  for (int step = DrawWhole(random, 1, 4); step > 0; --step) {
    profile.LineTo({radius, profile.GetEnd().y + Draw(random, 0.2, 2) * radius});
    // The last cylinder gets no shoulder, because one of the ends below closes it. A single step
    // is thus a plain cylinder with an end.
    if (step == 1) break;
    radius *= Draw(random, 0.5, 0.8);
    AddShoulder(profile, random, radius);
  }
  const auto [x, z] = profile.GetEnd();
  switch (DrawWhole(random, 0, 3)) {
    case 0:
      profile.LineTo({0, z});
      break;
    case 1:  // pointed
      profile.LineTo({0, z + Draw(random, 0.3, 2) * x});
      break;
    case 2:  // tapered
      profile.LineTo({0.6 * x, z + Draw(random, 0.5, 2) * x});
      profile.LineTo({0, profile.GetEnd().y});
      break;
    default: {  // domed
      // The ball is chosen to pass through the rim: with x = 40 and below = 30 its radius is 50,
      // the arc starts at about 37 degrees, and the top lies 20 above the rim.
      const double below = Draw(random, 0.2, 1) * x, ball = std::hypot(x, below);
      profile.Arc({0, z - below}, ball, std::atan2(below, x), kFullTurn / 4, DrawWhole(random, 6, 16));
    }
  }
  return profile.TakePart();
}

// A closed line of straight pieces and arcs; the surface is on its left.
struct Outline {
  struct Corner {
    VRKMathPoint2D place;
    double radius = 0;  // of the round that takes its place
  };
  struct Wall {
    std::vector<VRKMathPoint2D> points;
    KnownFace face;
  };

  // A sharp corner comes back as one point and adds no wall of its own; a rounded one adds a
  // cylinder. A square with two rounded corners has six walls. Neighbouring walls share their end
  // points exactly.
  static std::vector<Wall> MakeWalls(const std::vector<Corner>& corners, int rows) {
    std::vector<std::vector<VRKMathPoint2D>> rounds;
    const std::size_t n = corners.size();
    // Adding n before subtracting 1 keeps the unsigned index from wrapping at the first corner.
    for (std::size_t i = 0; i < n; ++i)
      rounds.push_back(
          MakeRound(corners[(i + n - 1) % n].place, corners[i], corners[(i + 1) % n].place, rows));
    std::vector<Wall> walls;
    for (std::size_t i = 0; i < n; ++i) {
      if (rounds[i].size() > 1) walls.push_back({rounds[i], {Form::Cylinder, corners[i].radius}});
      walls.push_back({{rounds[i].back(), rounds[(i + 1) % n].front()}, {Form::Plane}});
    }
    return walls;
  }
  // Clockwise, as the material is outside.
  static Wall MakeHole(const VRKMathPoint2D& centre, double radius, int around) {
    Wall wall{{}, {Form::Cylinder, radius}};
    for (int i = 0; i <= around; ++i) {
      // The modulo gives the last point the same angle as the first, so the circle closes exactly.
      const double angle = -kFullTurn * (i % around) / around;
      wall.points.push_back({centre.x + radius * std::cos(angle), centre.y + radius * std::sin(angle)});
    }
    return wall;
  }

 private:
  static std::vector<VRKMathPoint2D> MakeRound(const VRKMathPoint2D& before, const Corner& corner,
                                               const VRKMathPoint2D& after, int rows) {
    const auto& [p, radius] = corner;
    if (radius == 0) return {p};
    const double in = std::atan2(p.y - before.y, p.x - before.x);
    // Brings the change of direction to within half a turn either way; positive is a turn to the
    // left.
    const double turn = std::remainder(std::atan2(after.y - p.y, after.x - p.x) - in, kFullTurn);
    const double side = turn > 0 ? 1 : -1, length = radius * std::tan(std::abs(turn) / 2);
    // Goes back from the corner by the length of the tangent, then sideways by the radius.
    // Arriving at (40, 0) along x and leaving upwards with radius 5, the centre is (35, 5) and the
    // round runs from (35, 0) to (40, 5).
    const VRKMathPoint2D centre{p.x - length * std::cos(in) - side * radius * std::sin(in),
                                p.y - length * std::sin(in) + side * radius * std::cos(in)};
    std::vector<VRKMathPoint2D> round;
    for (int i = 0; i <= rows; ++i) {
      const double angle = in + turn * i / rows;
      round.push_back(
          {centre.x + side * radius * std::sin(angle), centre.y - side * radius * std::cos(angle)});
    }
    return round;
  }
};

void AddCaps(KnownPart& part, const std::vector<Outline::Wall>& walls, double height) {
  VRKPolyPolygonWNBuilder2D area;
  support::Shape bottom, top;
  for (const Outline::Wall& wall : walls)
    for (std::size_t i = 0; i < wall.points.size(); ++i) {
      const VRKMathPoint2D& p = wall.points[i];
      const int vertex = area.AddVertex(p);
      // Joins points within a wall only; the next wall starts at the same place with a vertex of
      // its own.
      if (i > 0) area.AddBar(vertex - 1, vertex);
      bottom.points.push_back({p.x, p.y, 0});
      top.points.push_back({p.x, p.y, height});
    }
  // The outline winds once counter-clockwise and a hole once clockwise, so the winding is 1 in the
  // material and 1 - 1 = 0 in the hole.
  area.Run([](int winding) { return winding > 0; });
  for (const auto& [a, b, c] : area.GetTriangles()) {
    top.triangles.push_back({a + 1, b + 1, c + 1});
    // The other order of corners makes the bottom face down. The shift by 1 turns vertex numbers
    // from 0 into point numbers from 1, which works because both shapes store their points in the
    // order of the vertices.
    bottom.triangles.push_back({a + 1, c + 1, b + 1});
  }
  AddFace(part, bottom, {Form::Plane});
  AddFace(part, top, {Form::Plane});
}

KnownPart MakeExtrudedPart(Random& random) {
  // On a grid of 4 × 4, counter-clockwise; holes fit round the first corner's neighbour on the diagonal.
  static const std::vector<std::vector<VRKMathPoint2D>> kOutlines{
      {{0, 0}, {4, 0}, {4, 4}, {0, 4}},
      {{0, 0}, {4, 0}, {4, 2}, {2, 2}, {2, 4}, {0, 4}},
      {{0, 0}, {4, 0}, {4, 2}, {3, 2}, {3, 4}, {1, 4}, {1, 2}, {0, 2}},
      {{0, 0}, {3, 0}, {4, 2}, {3, 4}, {0, 3}}};
  const auto& outline = kOutlines[DrawWhole(random, 0, static_cast<int>(kOutlines.size()) - 1)];
  const double width = Draw(random, 3, 25), depth = Draw(random, 0.5, 2) * width,
               height = Draw(random, 2, 60);
  const double smaller = std::min(width, depth);
  std::vector<Outline::Corner> corners;
  // Half of the corners on average stay sharp, with a radius of exactly 0. At a right angle a
  // round takes its radius from both sides, so two of at most 0.45 × smaller leave room on a side
  // one grid unit long.
  for (const VRKMathPoint2D& p : outline)
    corners.push_back(
        {{width * p.x, depth * p.y}, DrawWhole(random, 0, 1) * Draw(random, 0.05, 0.45) * smaller});
  std::vector<Outline::Wall> walls = Outline::MakeWalls(corners, DrawWhole(random, 3, 10));
  // Two parts in three get a hole. The bottom side is depth away and the left one 1.2 × width, so
  // at least 0.4 × smaller of material remains towards them.
  if (DrawWhole(random, 0, 2) > 0)
    walls.push_back(Outline::MakeHole({1.2 * width, depth}, Draw(random, 0.1, 0.6) * smaller,
                                      8 * DrawWhole(random, 2, 6)));
  KnownPart part;
  for (const auto& [points, face] : walls) {
    // Used for its triangles; the points are replaced by the wall at height 0 followed by the same
    // wall at full height. A straight wall has points 0 and 1 below, 2 and 3 above.
    support::Shape wall = support::Patch(1, 1, static_cast<int>(points.size()) - 1, 1);
    for (std::size_t i = 0; i < wall.points.size(); ++i) {
      const VRKMathPoint2D& p = points[i % points.size()];
      wall.points[i] = {p.x, p.y, i < points.size() ? 0 : height};
    }
    AddFace(part, wall, face);
  }
  AddCaps(part, walls, height);
  return part;
}

// Straight pieces with bends between them, in any directions. The first ring lies in the plane z = 0.
class BentPipe {
 public:
  BentPipe(double radius, int around) : m_Radius(radius) {
    for (int i = 0; i < around; ++i)
      m_Ring.push_back(
          {radius * std::cos(kFullTurn * i / around), radius * std::sin(kFullTurn * i / around), 0});
  }

  void GoStraight(double length) {
    const Rings rings{m_Ring, support::Moved({m_Ring, {}}, length * m_Direction).points};
    AddRings(rings, {Form::Cylinder, m_Radius});
    m_Centre += length * m_Direction;
  }
  // Towards a direction across the pipe.
  void Bend(const VRKMathVector& towards, double radius, double turn, int rows) {
    const VRKMathVector axis = Cross(m_Direction, towards),
                        toCentre = VRKMathPoint{} - (m_Centre + radius * towards);
    const auto turned = [&](const support::Shape& shape, double angle) {
      return support::Moved(support::Turned(support::Moved(shape, toCentre), axis, angle), -toCentre);
    };
    Rings rings;
    for (int i = 0; i <= rows; ++i) rings.push_back(turned({m_Ring, {}}, turn * i / rows).points);
    AddRings(rings, {Form::Torus, m_Radius, radius});
    m_Centre = turned({{m_Centre}, {}}, turn).points[0];
    // Stays a unit vector, being a mix of two perpendicular ones. A quarter turn from z towards x
    // with radius 50 moves the centre from the origin to (50, 0, 50) and leaves the pipe pointing
    // along x.
    m_Direction = std::cos(turn) * m_Direction + std::sin(turn) * towards;
  }
  const VRKMathVector& GetDirection() const { return m_Direction; }
  KnownPart TakePart() { return std::move(m_Part); }

 private:
  using Rings = std::vector<std::vector<VRKMathPoint>>;

  void AddRings(const Rings& rings, const KnownFace& face) {
    const int around = static_cast<int>(m_Ring.size());
    // Supplies the triangles between rings; its points give way to the given ones, which must be
    // as many per ring and in the same order.
    support::Shape shape = support::Tube(1, 1, around, static_cast<int>(rings.size()) - 1);
    shape.points.clear();
    for (const auto& ring : rings) shape.points.insert(shape.points.end(), ring.begin(), ring.end());
    AddFace(m_Part, shape, face);
    m_Ring = rings.back();
  }

  const double m_Radius;
  std::vector<VRKMathPoint> m_Ring;
  VRKMathPoint m_Centre;
  VRKMathVector m_Direction{0, 0, 1};
  KnownPart m_Part;
};

KnownPart MakePipe(Random& random) {
  const double radius = Draw(random, 2, 15);
  BentPipe pipe(radius, 8 * DrawWhole(random, 2, 6));
  pipe.GoStraight(Draw(random, 1, 8) * radius);
  // A pipe has a first straight piece plus a bend and a straight piece per round: 3, 5 or 7 faces.
  for (int bend = DrawWhole(random, 1, 3); bend > 0; --bend) {
    const VRKMathVector any{Draw(random, -1, 1), Draw(random, -1, 1), Draw(random, -1, 1)};
    // The cross product makes a random vector perpendicular to the pipe. A bend radius above the
    // pipe's own keeps the inner side of the torus from crossing itself.
    pipe.Bend(Cross(pipe.GetDirection(), any).Normalized(), Draw(random, 1.3, 6) * radius,
              kFullTurn * Draw(random, 0.06, 0.25), DrawWhole(random, 4, 12));
    pipe.GoStraight(Draw(random, 1, 8) * radius);
  }
  return pipe.TakePart();
}

KnownPart MakeSingleFace(Random& random) {
  const double radius = Draw(random, 3, 50), turn = kFullTurn * Draw(random, 0.1, 1);
  // Keeps the density of a full turn: 32 columns become 8 on a quarter turn, and at least 4 remain
  // on a narrow strip.
  const int columns = std::max(4, static_cast<int>(std::ceil(Draw(random, 16, 64) * turn / kFullTurn)));
  const int rows = DrawWhole(random, 1, 8);
  const double length = Draw(random, 0.2, 3) * radius;
  switch (DrawWhole(random, 0, 4)) {
    case 0: {
      KnownPart part;
      AddFace(part, support::Patch(radius, length, columns, rows), {Form::Plane});
      return part;
    }
    case 1: {
      Profile profile(columns, turn, {radius, 0});
      profile.LineTo({radius, length}, rows);
      return profile.TakePart();
    }
    case 2: {
      Profile profile(columns, turn, {radius, 0});
      profile.LineTo({Draw(random, 0.1, 0.8) * radius, length}, rows);
      return profile.TakePart();
    }
    case 3: {
      // Ends at 0.3 + 1.2 = 1.5 at most, short of a quarter turn, so the strip does not reach the
      // pole.
      const double from = Draw(random, -1, 0.3), to = from + Draw(random, 0.5, 1.2);
      Profile profile(columns, turn, {radius * std::cos(from), radius * std::sin(from)});
      profile.Arc({0, 0}, radius, from, to, rows + 3);
      return profile.TakePart();
    }
    default: {
      // A ring of at least 1.2 radii keeps the tube clear of the axis. The start below is computed
      // from the same angle that Arc begins with.
      const double ring = Draw(random, 1.2, 6) * radius, from = Draw(random, 0, kFullTurn);
      Profile profile(columns, turn, {ring + radius * std::cos(from), radius * std::sin(from)});
      profile.Arc({ring, 0}, radius, from, from + Draw(random, 1, 3), rows + 3);
      return profile.TakePart();
    }
  }
}

}  // namespace

std::vector<int> KnownPart::GetTriangles(int face) const {
  std::vector<int> triangles;
  for (std::size_t i = 0; i < faceOf.size(); ++i)
    if (faceOf[i] == face) triangles.push_back(static_cast<int>(i) + 1);
  return triangles;
}

const std::vector<PartFamily>& GetPartFamilies() {
  static const std::vector<PartFamily> families{{"turned", MakeTurnedPart},
                                                {"extruded", MakeExtrudedPart},
                                                {"pipe", MakePipe},
                                                {"single face", MakeSingleFace}};
  return families;
}

// Expects welding and moving to keep the number and order of the triangles, since faceOf is not
// touched any more.
KnownPart MakePart(const PartFamily& family, std::uint32_t seed) {
  Random random(seed);
  KnownPart part = family.make(random);
  const auto drawVector = [&] {
    // Separate variables fix the order of the three draws.
    const double x = Draw(random, -1, 1), y = Draw(random, -1, 1), z = Draw(random, -1, 1);
    return VRKMathVector{x, y, z};
  };
  const VRKMathVector axis = drawVector(), shift = drawVector();
  part.shape = support::Moved(support::Turned(support::Welded(part.shape), axis, Draw(random, 0, kFullTurn)),
                              100 * shift);
  return part;
}
