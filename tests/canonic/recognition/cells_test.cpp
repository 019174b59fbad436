/*
 * Exercises recognition of canonic forms on bodies that hold a single face or edge, and the
 * flattening of surfaces into a texture chart. Shapes from the support library become bodies
 * through BodyOf, edges come from Arc, and a detector takes them in Run. The queries that follow
 * return a status and write the form into variables of the caller. A detector may be run again,
 * after which its answers concern the new body. The chart tests go another way: a projection is
 * given a chart, and the coordinates are then read from that chart.
 */
#include <gtest/gtest.h>

#include "VRKPolyCanonicDetectionOnPolyCellOper.h"
#include "VRKPolySurfaceVertexTextureProjectionCanonic.h"
#include "support/shapes.h"

namespace {

// The braces fill faces, edges, points and sag in this order: one face with its mesh and no
// attached geometry, and a sag of 0.05. Tests that need another sag overwrite it afterwards.
VRKPolyBody BodyOf(const support::Shape& shape) {
  return {{{support::MakeMesh(shape), {}}}, {}, {}, 0.05};
}

// Spreads the vertices evenly over the turn, in radians, with both ends included, so neighbours
// are turn / (nbVertices - 1) apart. At least two vertices are needed, as one would divide zero by
// zero. A negative turn runs clockwise, and a full turn puts the last vertex on the first.
VRKPolyBody Arc(double turn, int nbVertices, double radius) {
  VRKPolyEdge edge;
  for (int i = 0; i < nbVertices; ++i) {
    const double angle = turn * i / (nbVertices - 1);
    edge.curve.AppendVertex({radius * std::cos(angle), radius * std::sin(angle), 0});
  }
  return {{}, {edge}, {}, 0.05};
}

TEST(CellDetection, RecognisesFacesAndEdges) {
  VRKMathPoint p;
  VRKMathVector d;
  double r = 0, angle = 0, length = 0;
  VRKMathPlane plane;

  VRKPolyCanonicDetectionOnPolyCellOper face;
  // The radius falls by 5 over a height of 5, hence the half angle of 45 degrees, and the sides
  // meet 10 above the base, at (0, 0, 10).
  ASSERT_EQ(face.Run(BodyOf(support::Cone(10, 5, 5, 64, 6))), S_OK);
  ASSERT_EQ(face.IsAConeBis(p, d, angle), S_OK);
  EXPECT_LT(p.DistanceTo({0, 0, 10}), 0.02);
  EXPECT_NEAR(angle * VRKRadianToDegree, 45, 0.05);
  EXPECT_EQ(face.IsACylinder(p, d, r), E_FAIL);
  // Each of the 200 strips is about 2 * pi / 200 = 0.031 wide, less than the sag of 0.05.
  ASSERT_EQ(face.Run(BodyOf(support::Tube(1, 2, 200, 1))), S_OK);  // triangles lower than the tolerance
  ASSERT_EQ(face.IsACylinder(p, d, r), S_OK);
  EXPECT_NEAR(r, 1, 1e-9);
  ASSERT_EQ(face.Run(BodyOf(support::Patch(5, 5, 2, 2))), S_OK);
  ASSERT_EQ(face.IsAPlane(plane), S_OK);
  // The normal may point to either side, so its sign is dropped.
  EXPECT_NEAR(std::abs(plane.GetNormal().z), 1, 1e-12);

  VRKPolyCanonicDetectionOnPolyCellOper edge;
  ASSERT_EQ(edge.Run(Arc(1.5 * VRKPI, 41, 4)), S_OK);
  ASSERT_EQ(edge.IsACircle(p, d, r, angle, length), S_OK);
  // The length is that of the arc, 18.850, and not the sum of the 40 chords, which is about 0.011
  // shorter.
  EXPECT_NEAR(length, 1.5 * VRKPI * 4, 1e-9);
  EXPECT_FALSE(edge.IsDecorationRead());
  // Forty vertices have 39 steps and none in the centre. From one end to the vertex 20 steps away
  // a full turn covers 360 * 20 / 39 = 184.6 degrees, which the shorter way round would turn into
  // 175.4.
  for (const double turn : {355 / VRKRadianToDegree, 2 * VRKPI}) {  // more than half a turn beside the middle
    ASSERT_EQ(edge.Run(Arc(turn, 40, 4)), S_OK);
    ASSERT_EQ(edge.IsACircle(p, d, r, angle, length), S_OK);
    EXPECT_NEAR(angle, turn, 1e-9);
  }
  // Five steps of one radian are followed by a hundred of 0.005, so the arc ends at 5.5. The
  // middle one of the 106 vertices lies near 5.24, far from the middle of the arc.
  VRKPolyBody uneven = Arc(5, 6, 4);  // close vertices at its end make no difference
  for (int i = 1; i <= 100; ++i) {
    const double turn = 5 + 0.005 * i;
    uneven.edges[0].curve.AppendVertex({4 * std::cos(turn), 4 * std::sin(turn), 0});
  }
  // A chord over one radian stays 4 * (1 - cos(0.5)) = 0.49 away from its arc, which the usual sag
  // of 0.05 would not cover.
  uneven.sag = 1;
  ASSERT_EQ(edge.Run(uneven), S_OK);
  ASSERT_EQ(edge.IsACircle(p, d, r, angle, length), S_OK);
  EXPECT_NEAR(angle, 5.5, 1e-6);
  VRKPolyBody two = Arc(1, 2, 4);
  ASSERT_EQ(edge.Run(two), S_OK);
  EXPECT_EQ(edge.IsALine(), S_OK);
}

// A body in metres, or in hundredths of a millimetre, far from the origin.
TEST(CellDetection, FindsTheSameFormsInEveryUnit) {
  // The shape is scaled before it is moved, and the shift carries the unit as well, so the bodies
  // of all three units are similar to each other and the expected angles do not change.
  const auto place = [](const support::Shape& shape, double unit) {
    return support::Moved(support::Turned(support::Scaled(shape, unit), {1, -2, 0.5}, 1.1),
                          {1e4 * unit, -1e4 * unit, 0});
  };
  VRKMathPoint p;
  VRKMathVector d;
  double r = 0, angle = 0;
  for (const double unit : {0.001, 1.0, 100.0}) {
    SCOPED_TRACE(unit);
    // The detector is returned by value and queried after the body it ran on has gone. Run is
    // checked with EXPECT because ASSERT cannot leave a function that returns a value.
    const auto run = [&](const support::Shape& shape) {
      VRKPolyBody body = BodyOf(place(shape, unit));
      body.sag = 0.05 * unit;
      VRKPolyCanonicDetectionOnPolyCellOper cell;
      EXPECT_EQ(cell.Run(body), S_OK);
      return cell;
    };
    for (const double degrees : {5.0, 20.0, 65.0}) {
      // The radius falls from 10 to 8, so this height gives the wanted half angle: 22.9 for 5
      // degrees, 0.93 for 65.
      const double height = 2 / std::tan(degrees / VRKRadianToDegree);
      ASSERT_EQ(run(support::Cone(10, 8, height, 64, 4)).IsACone(p, d, angle), S_OK) << degrees;
      EXPECT_NEAR(angle * VRKRadianToDegree, degrees, 0.01);
    }
    // A chamfer: the tolerance also admits a cylinder.
    ASSERT_EQ(run(support::Cone(10, 9.9, 0.1, 64, 1)).IsACone(p, d, angle), S_OK);
    // A cylinder of radius 9.95 would pass within 0.05 of both rings, 10 and 9.9, which is just
    // the sag. The cone must be found all the same.
    EXPECT_NEAR(angle * VRKRadianToDegree, 45, 0.01);
    ASSERT_EQ(run(support::Tube(10, 30, 48, 6)).IsACylinder(p, d, r), S_OK);
    EXPECT_NEAR(r, 10 * unit, 1e-3 * unit);
    ASSERT_EQ(run(support::Icosphere(7, 3)).IsASphere(p, r), S_OK);
    EXPECT_NEAR(r, 7 * unit, 1e-3 * unit);

    support::Shape line;
    for (int i = 0; i <= 30; ++i) line.points.push_back({1.0 * i, 0, 0});
    VRKPolyBody body{{}, {{}}, {}, 0.05 * unit};
    // Noise is added after placing and scales with the unit; at 0.002 it is small beside the sag
    // of 0.05.
    for (const VRKMathPoint& q : support::WithNoise(place(line, unit), 0.002 * unit, 3).points)
      body.edges[0].curve.AppendVertex(q);
    VRKPolyCanonicDetectionOnPolyCellOper edge;
    ASSERT_EQ(edge.Run(body), S_OK);
    EXPECT_EQ(edge.IsALine(), S_OK);
  }
}

TEST(CellDetection, FindsCurvedFacesOfABodyWithoutSag) {
  VRKPolyBody body = BodyOf(support::Tube(10, 20, 24, 1));
  // With 24 strips the flat triangles stay up to 10 * (1 - cos(7.5 degrees)) = 0.086 inside the
  // cylinder. The body no longer says so: the first run must cope without it, and the second is
  // handed 0.1.
  body.sag = 0;
  VRKMathPoint p;
  VRKMathVector d;
  double r = 0;
  VRKPolyCanonicDetectionOnPolyCellOper whole, face;
  ASSERT_EQ(whole.Run(body), S_OK);
  EXPECT_EQ(whole.IsACylinder(p, d, r), S_OK);
  ASSERT_EQ(face.Run(body, body.faces[0], 0.1), S_OK);
  EXPECT_EQ(face.IsACylinder(p, d, r), S_OK);
}

// A ball passes through both rings of their corners, too, and with rounded corners perhaps nearer.
TEST(CellDetection, FindsChamfersAsFilesHoldThem) {
  // All round a shaft, and round a corner in three strips.
  for (const auto& [degrees, strips, turn] : {std::tuple{45.0, 32, support::kFullTurn},
                                              {70.0, 32, support::kFullTurn},
                                              {45.0, 3, support::kFullTurn / 4}}) {
    // The height follows from the fall in radius of 3: it is 3 at 45 degrees and 1.09 at 70. The
    // quarter turn in three strips leaves only four corners on each ring.
    const support::Shape chamfer =
        support::Cone(10, 7, 3 / std::tan(degrees / VRKRadianToDegree), strips, 1, turn);
    // Axis, angle and shift change with each pass, so that rounding hits the coordinates
    // differently every time.
    for (int i = 0; i < 50; ++i) {
      const support::Shape placed =
          support::Moved(support::Turned(chamfer, {1, 2, 0.1 * i}, 0.3 * i), {50, -40, 5.0 * i});
      VRKPolyBody body = BodyOf(support::Rounded(placed, 6));
      body.sag = 0;
      VRKPolyCanonicDetectionOnPolyCellOper face;
      ASSERT_EQ(face.Run(body), S_OK);
      VRKMathPoint tip;
      VRKMathVector axis;
      double angle = 0;
      EXPECT_EQ(face.IsAConeBis(tip, axis, angle), S_OK) << strips << ' ' << degrees << ' ' << i;
      EXPECT_NEAR(angle * VRKRadianToDegree, degrees, 0.1) << i;
    }
  }
}

TEST(CellDetection, ReadsAttachedGeometryFirst) {
  VRKPolyBody body = BodyOf(support::Patch(5, 5, 2, 2));
  // The attached cylinder contradicts the flat mesh on purpose: a radius of 7 can only come from
  // the attachment, and it is compared exactly because nothing is fitted.
  body.faces[0].support =
      VRKPolyMathSurface{VRKPolyGeometricForm::Cylinder, {1, 2, 3}, {}, {}, {0, 0, 1}, 7, 0};
  VRKPolyCanonicDetectionOnPolyCellOper cell;
  ASSERT_EQ(cell.Run(body), S_OK);
  EXPECT_TRUE(cell.IsDecorationRead());
  VRKMathPoint p;
  VRKMathVector d;
  double r = 0;
  ASSERT_EQ(cell.IsACylinder(p, d, r), S_OK);
  EXPECT_EQ(r, 7);
  // A torus can be attached, but asking for it is answered with E_NOTIMPL.
  body.faces[0].support->kind = VRKPolyGeometricForm::Torus;
  cell.Run(body);
  EXPECT_EQ(cell.IsATore(), E_NOTIMPL);
  body.faces[0].support.reset();
  cell.Run(body);
  EXPECT_FALSE(cell.IsDecorationRead());
}

TEST(CellDetection, AsksForASingleCell) {
  VRKPolyCanonicDetectionOnPolyCellOper cell;
  VRKPolyBody body = BodyOf(support::Patch(5, 5, 2, 2));
  // Two faces make Run fail, as does an empty body, while IsASurface accepts the same two faces.
  body.faces.push_back(body.faces[0]);
  EXPECT_EQ(cell.Run(body), E_FAIL);
  EXPECT_TRUE(cell.IsASurface(body));
  EXPECT_EQ(cell.Run(VRKPolyBody{}), E_FAIL);
  VRKMathPoint p;
  const VRKPolyBody point{{}, {}, {{{1, 2, 3}}}, 0};
  EXPECT_EQ(cell.Run(point), S_OK);
  EXPECT_TRUE(cell.IsAPoint(point, p));
  EXPECT_EQ(p, (VRKMathPoint{1, 2, 3}));
}

// Unrolling keeps areas: those of the chart are the flat triangles' times arc over chord.
void CheckUnrolledTube(double turn, std::uint32_t seed) {
  const double step = turn / 60;
  const auto surface = support::MakeMesh(
      support::Renumbered(support::Turned(support::Moved(support::Tube(10, 20, 60, 10, turn), {3, 4, 5}),
                                          {1, 1, 0.3 * seed}, 2 + seed),
                          seed));
  VRKPolySurfaceVertexTextureChart chart(surface);
  VRKPolySurfaceVertexTextureProjectionCanonic projection;
  // Without a chart the projection refuses to work, so SetChart has to come first.
  EXPECT_EQ(projection.ProjectSurface(), E_POINTER);
  projection.SetChart(&chart);
  ASSERT_EQ(projection.ProjectSurface(), S_OK);
  const double arcOverChord = step / (2 * std::sin(step / 2));
  for (const int t : surface->GetTriangleIterator()) {
    const auto [a, b, c] = surface->GetTriangle(t);
    const auto p = *chart.GetTextureCoord(a), q = *chart.GetTextureCoord(b), r = *chart.GetTextureCoord(c);
    const double area = std::abs((q[0] - p[0]) * (r[1] - p[1]) - (q[1] - p[1]) * (r[0] - p[0])) / 2;
    // A cell is 20 / 10 = 2 high and one chord wide, and a triangle is half of it. A triangle cut
    // by the seam would be stretched across the chart and fail here.
    EXPECT_NEAR(area, 10 * 2 * std::sin(step / 2) * 2 / 2 * arcOverChord, 1e-3);
  }
}

TEST(TextureProjection, UnrollsATube) {
  // The seam must not cross the surface, however this lies and is numbered.
  for (const double degrees :
       {170.0, 180.0, 300.0, 355.0, 359.0})  // the last slits are narrower than a strip
    for (const std::uint32_t seed : {0u, 1u, 2u, 3u, 4u, 5u}) {
      // At 355 degrees a strip spans 5.9 degrees and the slit 5, so the widest angle between
      // neighbouring vertices lies inside the surface and does not show where the slit is.
      SCOPED_TRACE(std::to_string(degrees) + " degrees, seed " + std::to_string(seed));
      CheckUnrolledTube(degrees / VRKRadianToDegree, seed);
    }
}

// A needle that stands across says nothing about the face.
TEST(TextureProjection, UnrollsATubeWithANeedle) {
  support::Shape tube = support::Tube(10, 20, 24, 4, 3);
  tube.points.push_back(tube.points[0] + VRKMathVector{0, 0, -1e-5});
  // Triangles count vertices from one, so the size after the push is the number of the point just
  // added.
  tube.triangles.push_back({2, 1, static_cast<int>(tube.points.size())});
  tube.points.push_back(tube.points[0] + 1e-5 * (tube.points[0] - VRKMathPoint{}));
  tube.triangles.push_back({2, 1, static_cast<int>(tube.points.size())});
  const auto surface = support::MakeMesh(tube);
  VRKPolySurfaceVertexTextureChart chart(surface);
  VRKPolySurfaceVertexTextureProjectionCanonic projection;
  projection.SetChart(&chart);
  ASSERT_EQ(projection.ProjectSurface(), S_OK);
  double low = VRKMathInfinite, high = -VRKMathInfinite;
  for (const int v : surface->GetVertexIterator()) {
    low = std::min(low, (*chart.GetTextureCoord(v))[0]);
    high = std::max(high, (*chart.GetTextureCoord(v))[0]);
  }
  // Unrolled, the tube is as wide as its arc: radius 10 times 3 radians.
  EXPECT_NEAR(high - low, 30, 0.1);
}

TEST(TextureProjection, LaysAFlatPatchOnItsPlane) {
  const auto surface = support::MakeMesh(support::Moved(support::Patch(4, 3, 4, 3), {1, 2, 7}));
  VRKPolySurfaceVertexTextureChart chart(surface);
  VRKPolySurfaceVertexTextureProjectionCanonic projection;
  projection.SetChart(&chart);
  ASSERT_EQ(projection.ProjectSurface(), S_OK);
  EXPECT_EQ(*chart.GetTextureCoord(1), (std::array{1.0, 2.0}));
  EXPECT_FALSE(chart.GetTextureCoord(99));

  // The same surface once it has been raised upright.
  for (const int v : surface->GetVertexIterator()) {
    const VRKMathPoint p = surface->GetVertexPosition(v);
    surface->SetVertexPosition(v, {p.x, 7, p.y});
  }
  ASSERT_EQ(projection.ProjectSurface(), S_OK);
  const auto first = *chart.GetTextureCoord(1), last = *chart.GetTextureCoord(surface->GetNbVertices());
  // The axes of the chart may be swapped or flipped on the upright plane, so only the product of
  // both extents is compared.
  EXPECT_EQ(std::abs((last[0] - first[0]) * (last[1] - first[1])), 4 * 3);
}

TEST(CellDetection, ReadsAttachedCurvesAndFindsLinesItself) {
  VRKMathPoint p;
  VRKMathVector d;
  double r = 0, angle = 0, length = 0;
  VRKPolyBody body = Arc(VRKPI, 21, 4);
  body.edges[0].support = VRKPolyMathCurve{VRKPolyMathCurve::Circle, {0, 0, 0}, {0, 0, 1}, 4};
  VRKPolyCanonicDetectionOnPolyCellOper cell;
  ASSERT_EQ(cell.Run(body), S_OK);
  EXPECT_TRUE(cell.IsDecorationRead());
  ASSERT_EQ(cell.IsACircle(p, d, r, angle, length), S_OK);
  EXPECT_NEAR(length, 4 * VRKPI, 1e-9);
  // The first curve has two vertices that run 2 radians clockwise, and the angle must be 2 and not
  // the 4.28 left over; the empty curve gives 0.
  const std::pair<VRKIPolyCurve, double> others[] = {{Arc(-2, 2, 4).edges[0].curve, 2}, {{}, 0}};
  for (const auto& [curve, turn] : others) {  // clockwise about the axis, and without a vertex
    body.edges[0].curve = curve;
    ASSERT_EQ(cell.Run(body), S_OK);
    ASSERT_EQ(cell.IsACircle(p, d, r, angle, length), S_OK);
    EXPECT_NEAR(angle, turn, 1e-9);
  }
  EXPECT_EQ(cell.DecodeSupport(body.edges[0].curve, {}), 1);
  EXPECT_EQ(cell.DecodeSupport(nullptr), 1);

  VRKPolyCanonicDetectionOnPolyCellOper line;
  VRKIPolyCurve curve;
  for (const double x : {0.0, 1.0, 5.0}) curve.AppendVertex({x, 0.001 * x * (x - 1), 0});
  EXPECT_EQ(line.DetectLine(nullptr, {}, {1, 0, 0}), E_FAIL);
  // S_OK says only that the check was made. Whether the points follow the given direction is told
  // by IsALine, which fails for y and accepts x, although the last point is 0.02 off.
  EXPECT_EQ(line.DetectLine(&curve, {}, {0, 1, 0}), S_OK);
  EXPECT_EQ(line.IsALine(), E_FAIL);
  EXPECT_EQ(line.DetectLine(&curve, {}, {1, 0, 0}), S_OK);
  EXPECT_EQ(line.IsALine(), S_OK);

  VRKPolyCanonicDetectionOnPolyCellOper ball;
  ASSERT_EQ(ball.Run(BodyOf(support::Icosphere(7, 3))), S_OK);
  ASSERT_EQ(ball.IsASphere(p, r), S_OK);
  EXPECT_NEAR(r, 7, 1e-6);
}

}  // namespace
