/*
 * Tests the finding of circles in three settings: a chain of vertices fitted as a whole, a line of
 * points cut into arcs, and the borders of a mesh. A chain stores vertex numbers and reads
 * positions through the data given to its constructor, so it can grow without that data but not
 * measure distances. The line fitter takes points, is run, and then hands out its circles. AddArc
 * builds lines for it, and FindCircles places them and brings the radii back to millimetres.
 */
#include <gtest/gtest.h>

#include "recognition/circle_chain.h"
#include "recognition/face_recognition.h"
#include "recognition/scan_line_circles.h"
#include "support/shapes.h"

namespace {

TEST(CircleChain, GrowsAtOneEndAndNeverCloses) {
  VRKPolyCircleChain chain(nullptr);
  for (const int v : {4, 5, 6}) EXPECT_EQ(chain.AddVertex(v), S_OK);
  EXPECT_EQ(chain.AddVertex(4), E_FAIL);
  EXPECT_EQ(chain.GetLastVertex(), 6);
  // Orientation 1 makes the front the growing end: the last vertex becomes 4, and 3 is put before
  // it. A vertex already in the chain is refused at either end, so the chain cannot close.
  chain.SetOrientation(1);
  EXPECT_EQ(chain.GetLastVertex(), 4);
  EXPECT_EQ(chain.AddVertex(6), E_FAIL);
  EXPECT_EQ(chain.AddVertex(3), S_OK);
  EXPECT_EQ(chain._Chain, (VRKRawCollint{3, 4, 5, 6}));
  // With orientation 2 the chain takes no vertex, not even a new one.
  chain.SetOrientation(2);
  EXPECT_EQ(chain.AddVertex(9), E_FAIL);
  EXPECT_EQ(chain.DistanceToVertex(4), VRKMathInfinite);
}

TEST(CircleChain, FitsACircleAndAHelix) {
  VRKIPolyCurve curve;
  // Eight vertices lie on a circle of radius 2 in the plane z = 0; the ninth continues the turn
  // but is lifted to z = 3.
  for (int i = 0; i < 9; ++i)
    curve.AppendVertex({2 * std::cos(0.2 * i), 2 * std::sin(0.2 * i), i == 8 ? 3.0 : 0.0});
  const VRKPolyCanonicOperData data(&curve, false);
  const VRKPolyCanonicTolerances tolerances;
  VRKPolyCircleChain chain(&data);
  bool ok = false;
  EXPECT_EQ(chain.Fit(tolerances, ok), E_FAIL);
  for (int v = 1; v <= 8; ++v) chain.AddVertex(v);
  ASSERT_EQ(chain.Fit(tolerances, ok), S_OK);
  EXPECT_TRUE(ok);
  EXPECT_NEAR(chain._Radius, 2, 1e-12);
  EXPECT_LT(chain._Centre.DistanceTo({}), 1e-12);
  // The circle rests on three vertices of the chain: the first, the one at index 8 / 2 = 4, and
  // the last.
  ASSERT_EQ(chain._FitVertices, (VRKRawCollint{1, 5, 8}));
  const VRKMathPoint first = curve.GetVertexPosition(1), middle = curve.GetVertexPosition(5),
                     last = curve.GetVertexPosition(8);
  // The centre is a weighted sum of the three vertices with weights that add up to one. Once the
  // share of the last is taken away, what remains of centre minus middle must be a multiple of
  // first minus middle, so their cross product vanishes.
  const VRKMathVector rest = chain._Centre - middle - chain._FitCoefficients[2] * (last - middle);
  EXPECT_LT(Cross(rest, first - middle).Norm(), 1e-12);  // the first vertex has the other weight

  chain.AddVertex(9);  // off the plane
  chain.Fit(tolerances, ok);
  EXPECT_FALSE(ok);
  // With the axis given and only the distance from it counting, the height of the ninth vertex no
  // longer matters, and the radius is 2 again.
  chain._AxisOnly = true;
  chain._Axis = {0, 0, 1};
  ASSERT_EQ(chain.Fit(tolerances, ok), S_OK);
  EXPECT_TRUE(ok);
  EXPECT_NEAR(chain._Radius, 2, 1e-9);
}

// Rounding must not bend a line into a huge circle, wherever it lies.
TEST(CircleChain, FindsNoCircleOnALine) {
  const VRKPolyCanonicTolerances tolerances;
  for (const double away : {0.0, 100000.0})
    for (const VRKMathVector& step : {VRKMathVector{0.1, 0.2, 0.3}, {1, 0.7, -0.3}, {0, 0, 0}}) {
      VRKIPolyCurve curve;
      // The steps are uneven, and a step of zero puts all five vertices on one point. At 100000
      // neighbouring doubles are about 1.5e-11 apart, so the points are no longer exactly in line.
      for (const double t : {0.0, 1.1, 2.7, 4.3, 5.0})
        curve.AppendVertex(VRKMathPoint{away, 0.3, 7} + t * step);
      const VRKPolyCanonicOperData data(&curve, false);
      VRKPolyCircleChain chain(&data);
      for (int v = 1; v <= 5; ++v) chain.AddVertex(v);
      bool ok = true;
      // A status of S_OK does not mean that a circle was found. The flag starts as true, so the
      // fit has to clear it, and the radius stays 0.
      EXPECT_EQ(chain.Fit(tolerances, ok), S_OK);
      EXPECT_FALSE(ok);
      EXPECT_FALSE(chain._Fitted);
      EXPECT_EQ(chain._Radius, 0);
    }
}

// Points of an arc in the plane z = 1, added to a line that ends where it starts.
void AddArc(std::vector<VRKMathPoint>& line, const VRKMathPoint& centre, double radius, double from,
            double to, int count) {
  // The first point is left out when the line already has points, since the joint would otherwise
  // be there twice.
  for (int i = line.empty() ? 0 : 1; i <= count; ++i) {
    const double angle = from + (to - from) * i / count;
    line.push_back(centre + radius * VRKMathVector{std::cos(angle), std::sin(angle), 0});
  }
}

// The circles of a line given in millimetres, found where it lies turned and far away, in another unit.
std::vector<VRKPolyScanLineCircleFitter::Circle> FindCircles(const std::vector<VRKMathPoint>& line,
                                                             double unit, double away) {
  const support::Shape placed =
      support::Moved(support::Turned(support::Scaled({line, {}}, unit), {1, -2, 0.5}, away == 0 ? 0 : 1.1),
                     {away * unit, -away * unit, 0});
  VRKPolyScanLineCircleFitter fitter(placed.points, 0.001 * unit);
  EXPECT_EQ(fitter.Run(), 0);
  auto circles = fitter.GetResults();
  // Only the radii are scaled back; the centres stay where the placed line lies.
  for (auto& circle : circles) circle.radius /= unit;
  return circles;
}

TEST(ScanLineCircles, FindTheArcsBesideACorner) {
  for (const int count : {40, 80})
    for (const double unit : {0.001, 1.0, 1000.0})
      for (const double away : {0.0, 1e4}) {
        SCOPED_TRACE(std::to_string(count) + " points, unit " + std::to_string(unit) + " at " +
                     std::to_string(away));
        std::vector<VRKMathPoint> line;  // runs up to (10, 10), then on to the right and down
        // This arc reaches (10, 10) going up, and the next leaves it to the right, which makes a
        // corner of 90 degrees.
        AddArc(line, {0, 10, 1}, 10, -VRKPI / 2, 0, count);
        AddArc(line, {10, 4, 1}, 6, VRKPI / 2, -VRKPI / 4, count);
        const auto circles = FindCircles(line, unit, away);
        ASSERT_GE(circles.size(), 2u);  // an arc may come in several pieces, but none runs over the corner
        EXPECT_NEAR(circles.front().radius, 10, 1e-6);
        EXPECT_NEAR(circles.back().radius, 6, 1e-6);
        for (const auto& circle : circles)
          EXPECT_LT(std::min(std::abs(circle.radius - 10), std::abs(circle.radius - 6)), 1e-6);
      }
}

TEST(ScanLineCircles, CutWhereAnArcBecomesStraight) {
  std::vector<VRKMathPoint> line;
  AddArc(line, {0, 10, 1}, 10, -VRKPI / 2, 0, 40);
  // The line goes on upwards as the arc ended, so there is no corner. Its spacing of 0.4 is also
  // close to the 0.393 along the arc, and only the curvature changes. Two results are expected,
  // but only the radius of the first is compared.
  for (int i = 1; i <= 40; ++i) line.push_back({10, 10 + 0.4 * i, 1});
  for (const double unit : {0.001, 1.0, 1000.0})
    for (const double away : {0.0, 1e4}) {
      const auto circles = FindCircles(line, unit, away);
      ASSERT_EQ(circles.size(), 2u) << unit << ' ' << away;
      EXPECT_NEAR(circles.front().radius, 10, 1e-6);
    }
}

TEST(ScanLineCircles, AnswerForShortAndStraightLines) {
  const VRKMathPoint p{1, 2, 3}, q{4, 6, 3.5};
  EXPECT_EQ(VRKPolyScanLineCircleFitter({}).Run(), 1);
  for (const std::vector<VRKMathPoint>& line :
       {std::vector{p}, {p, p}, {p, p, p, p}, {p, q}, {p, p, q}, {p, q, p, q}, {p, Lerp(p, q, 0.37), q}}) {
    // An empty line makes Run return 1. Lines that have points but no circle are a success without
    // results, also when points coincide or the line runs back on itself.
    VRKPolyScanLineCircleFitter fitter(line);
    EXPECT_EQ(fitter.Run(), 0);
    EXPECT_TRUE(fitter.GetResults().empty());
  }
}

// A closed line is cut at its corners wherever it starts.
TEST(ScanLineCircles, FindTheTwoArcsOfALens) {
  std::vector<VRKMathPoint> lens;
  for (int side = 0; side < 2; ++side)
    for (int i = 0; i < 60; ++i) {
      const double angle = VRKPI * (1.0 / 6 + 2.0 / 3 * i / 60);  // 120 degrees of a circle of radius 10
      const VRKMathPoint p{10 * std::cos(angle), 10 * std::sin(angle) - 5, 2};
      // The second side is the first turned by half a turn about the origin. Each side omits its
      // end point, because the other side begins there.
      lens.push_back(side == 0 ? p : VRKMathPoint{-p.x, -p.y, 2});
    }
  // Starts at one corner, within an arc and at the other corner.
  for (const std::size_t start : {0u, 17u, 60u}) {
    std::vector<VRKMathPoint> line = lens;
    std::rotate(line.begin(), line.begin() + static_cast<std::ptrdiff_t>(start), line.end());
    line.push_back(line.front());
    VRKPolyScanLineCircleFitter fitter(line);
    ASSERT_EQ(fitter.Run(), 0);
    ASSERT_GE(fitter.GetResults().size(), 2u);
    for (const auto& circle : fitter.GetResults()) {
      EXPECT_NEAR(circle.radius, 10, 1e-6) << start;
      EXPECT_NEAR(std::abs(circle.centre.y), 5, 1e-6);
    }
  }
}

TEST(CircleChain, CopiesWithoutItsAccessor) {
  const auto mesh = support::MakeMesh(support::Tube(5, 10, 24, 2));
  const VRKPolyCanonicOperData data(mesh.get(), false);
  VRKPolyCircleChain chain(&data);
  for (int v = 1; v <= 12; ++v) ASSERT_EQ(chain.AddVertex(v), S_OK);
  // The mean of twelve vertices on one half of the ring is not the centre of the circle; the fit
  // below replaces it.
  ASSERT_EQ(chain.SetCentreToCentroid(), S_OK);
  VRKMathVector sum;
  for (int v = 1; v <= 12; ++v) sum += mesh->GetVertexPosition(v) - VRKMathPoint{};
  EXPECT_LT((chain._Centre - VRKMathPoint{} - sum / 12).Norm(), 1e-12);
  bool ok = false;
  ASSERT_EQ(chain.Fit(VRKPolyCanonicTolerances(), ok), S_OK);
  EXPECT_TRUE(ok);
  // Vertex 20 is not in the chain but on the same ring of 24, and the vertex 24 further on lies
  // one ring higher, 10 / 2 = 5 away.
  EXPECT_NEAR(chain.DistanceToVertex(20), 0, 1e-9);
  EXPECT_NEAR(chain.DistanceToVertex(24 + 20), 5, 1e-9);  // on the next ring
  VRKPolyCircleChain copy(nullptr);
  // Vertices and radius are copied, but the copy cannot look up positions, so its distances are
  // infinite.
  copy = chain;
  EXPECT_EQ(copy._Radius, chain._Radius);
  EXPECT_EQ(copy.GetLastVertex(), 12);
  EXPECT_EQ(copy.DistanceToVertex(20), VRKMathInfinite);
}

// Each circle costs several fits, and sheets may have thousands of holes.
TEST(CirclesOfBorders, AreThoseOfTheLongest) {
  support::Shape tubes;
  for (int i = 0; i < 40; ++i)
    tubes =
        support::Joined(tubes, support::Moved(support::Tube(i == 39 ? 20 : 1, 5, 24, 1), {3.0 * i, 0, 0}));
  const auto mesh = support::MakeMesh(tubes);
  FaceRecognition state;
  state._Surface = mesh.get();
  // PrepareFace collects the holes, two open ends for each of the 40 tubes, and has to run before
  // the circles are computed.
  ASSERT_TRUE(PrepareFace(state));
  ASSERT_EQ(state._Holes.size(), 80u);
  ASSERT_TRUE(ComputeInitsOnMesh(state));
  EXPECT_LE(state._InitCircles.size(), 50u);
  // The widest tube was added last, yet its border comes first.
  EXPECT_NEAR(state._InitCircles.front().radius, 20, 1e-6);
}

}  // namespace
