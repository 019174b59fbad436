/*
 * Checks plane, circle, rectangle and distance routines, the minimizer and the mesh reader against
 * answers worked out another way: singular vectors, a linear least squares solution, or shapes of
 * known size. Most routines hand back their results through reference arguments and report success
 * or a verdict as return value, so the tests look at both. Several tests end with empty or
 * degenerate input and pin down what is returned then. Where the sign of a direction is open, the
 * length of a cross product is compared instead of the vectors.
 */
#include "VRKPolySegm_Utilities.h"

#include <gtest/gtest.h>

#include <random>

#include "VRKPolyCanonicDetectFlags.h"
#include "VRKPolyCanonicTolerances.h"
#include "kernels/canonic_oper_data.h"
#include "kernels/form_fits.h"
#include "math/circle.h"
#include "math/inertial_frame.h"
#include "math/matrix.h"
#include "support/shapes.h"

namespace {

using Utilities = VRKPolySegm_Utilities;

// With the axes permuted in all ways, so that a wrong hand or a lost sign shows.
TEST(MeanPlane, EqualsTheSingularVectors) {
  std::mt19937 random(1);
  std::uniform_real_distribution<double> unit(-1, 1);
  for (const std::array<int, 3>& order :
       {std::array{0, 1, 2}, {0, 2, 1}, {1, 0, 2}, {1, 2, 0}, {2, 0, 1}, {2, 1, 0}}) {
    std::vector<VRKMathPoint> points;
    Eigen::MatrixXd rows(400, 3);
    for (int i = 0; i < 400; ++i) {
      const double u = 30 * unit(random), v = 10 * unit(random);
      // The spreads of 30, 10 and 0.05 differ clearly, so each of the three axes is determined but
      // for its sign.
      const std::array<double, 3> p{u, v, 0.2 * u - 0.4 * v + 0.05 * unit(random)};
      points.push_back({1000 + p[order[0]], 500 + p[order[1]], p[order[2]]});
      rows.row(i) << points.back().x, points.back().y, points.back().z;
    }
    // Without eval() the means could be read from rows that are already being changed.
    rows.rowwise() -= rows.colwise().mean().eval();
    const Eigen::JacobiSVD<Eigen::MatrixXd> svd(rows, Eigen::ComputeThinV);
    VRKMathPlane plane;
    ASSERT_EQ(Utilities::ComputeMeanPlane_P(points, plane, false), 0);
    EXPECT_LT(Cross(plane.GetNormal(), ToVector(svd.matrixV().col(2))).Norm(), 1e-9);
    const auto frame = InertialFrame_P(points);
    ASSERT_TRUE(frame);
    for (int k = 0; k < 3; ++k) {
      EXPECT_LT(Cross(frame->axes[k], ToVector(svd.matrixV().col(k))).Norm(), 1e-9);
      // A squared singular value is the sum of squares along its axis; divided by the 400 points
      // it is the variance.
      EXPECT_NEAR(frame->variances[k], std::pow(svd.singularValues()[k], 2) / 400, 1e-9);
    }
    // The axes must form a right-handed frame, whatever the permutation.
    EXPECT_LT((Cross(frame->axes[0], frame->axes[1]) - frame->axes[2]).Norm(), 1e-12);
  }
  VRKMathPlane plane;
  EXPECT_EQ(Utilities::ComputeMeanPlane_P({}, plane, true), 1);
  const std::vector<VRKMathPoint> level{{0, 0, 1}, {10, 0, 1 + 1e-7}, {0, 10, 1}, {10, 10, 1}};
  EXPECT_EQ(Utilities::ComputeMeanPlane_P(level, plane, true), 0);
  // The raised corner tilts the fitted plane by some 5e-9, and still the normal must compare equal
  // to z.
  EXPECT_EQ(plane.GetNormal(), (VRKMathVector{0, 0, 1}));
}

// Both ends are included, so the steps are turn / (count − 1): a count of 1 would divide by zero,
// and a full turn would repeat the first point.
std::vector<VRKMathPoint> Arc(const VRKMathPlane& plane, double radius, double turn, int count) {
  std::vector<VRKMathPoint> points;
  for (int i = 0; i < count; ++i) {
    const double angle = turn * i / (count - 1);
    points.push_back(plane.EvalPoint(radius * std::cos(angle), radius * std::sin(angle)));
  }
  return points;
}

TEST(Circles, AreFoundInAnyPlane) {
  std::mt19937 random(2);
  std::uniform_real_distribution<double> unit(-1, 1);
  for (int i = 0; i < 300; ++i) {
    // Every third one lies level, where a normal a rounding step too long once gave no angle.
    const VRKMathVector normal =
        i % 3 ? VRKMathVector{unit(random), unit(random), unit(random)} : VRKMathVector{0, 0, 1};
    const VRKMathPlane plane({100 * unit(random), 100 * unit(random), 7}, normal);
    // Arcs of 1.2 to 5.2 radians, from a short piece to most of the circle.
    const std::vector<VRKMathPoint> points = Arc(plane, 12, 1.2 + 4 * std::abs(unit(random)), 24);
    for (const bool isBest : {true, false}) {
      double radius = 0, error = 0;
      VRKMathPoint centre;
      VRKMathVector axis;
      ASSERT_TRUE(isBest ? Utilities::DetectBestCircle(points, radius, centre, axis, error)
                         : Utilities::DetectCircle(points, true, radius, centre, axis, error));
      EXPECT_NEAR(radius, 12, 1e-7);
      EXPECT_LT(centre.DistanceTo(plane.GetOrigin()), 1e-7);
      EXPECT_LT(Cross(axis, plane.GetNormal()).Norm(), 1e-7);
    }
  }
  double radius = 7, error = 7;
  VRKMathPoint centre;
  VRKMathVector axis;
  EXPECT_FALSE(Utilities::DetectBestCircle({}, radius, centre, axis, error));
  // A straight row is none, however rounding bends it; a very shallow arc is one.
  for (int i = 0; i < 100; ++i) {
    const VRKMathVector way{unit(random), unit(random), unit(random)};
    std::vector<VRKMathPoint> row;
    for (int k = 0; k < 12; ++k) row.push_back(VRKMathPoint{1000, 20, 3} + k * way);
    EXPECT_FALSE(Utilities::DetectCircle(row, true, radius, centre, axis, error));
    EXPECT_FALSE(Utilities::DetectBestCircle(row, radius, centre, axis, error));
  }
  // This arc is only 0.1 long and bulges by about 1.25e-7, which is still far above the rounding
  // of its coordinates.
  ASSERT_TRUE(Utilities::DetectBestCircle(Arc({}, 1e4, 1e-5, 12), radius, centre, axis, error));
  EXPECT_NEAR(radius, 1e4, 10);
}

// A cylinder of imposed axis is the circle across the axis.
TEST(LeastSquaresEngine, CylinderOfImposedAxisEqualsTheCircleAcrossIt) {
  std::mt19937 random(3);
  std::uniform_real_distribution<double> unit(-1, 1);
  std::vector<VRKMathPoint> points;
  std::vector<VRKMathPoint2D> flat;
  for (int i = 0; i < 500; ++i) {
    // The points cover 1.6 radians to either side, about half the circle, with radii within 0.01
    // of 5.
    const double angle = 1.6 * unit(random), r = 5 + 0.01 * unit(random);
    flat.push_back({r * std::cos(angle), r * std::sin(angle)});
    points.push_back({flat.back().x, flat.back().y, 20 * unit(random)});
  }
  // Least squares of |p − c|² − r²: linear in c and |c|² − r².
  Eigen::MatrixXd rows(500, 3);
  Eigen::VectorXd right(500);
  for (int i = 0; i < 500; ++i) {
    rows.row(i) << 2 * flat[i].x, 2 * flat[i].y, 1;
    right[i] = flat[i].x * flat[i].x + flat[i].y * flat[i].y;
  }
  const Eigen::Vector3d solution = rows.householderQr().solve(right);
  // The third unknown is r² − |c|², so adding |c|² leaves the squared radius.
  const double expected = std::sqrt(solution[2] + solution.head<2>().squaredNorm());

  VRKPolyLBFGSMinimizer engine;
  engine.SetImposedAxis({0, 0, 1});
  // The radius comes first, then the centre across the axis, as the checks below read them; the
  // start is off in all three.
  std::vector<double> x{4, 0.5, -0.3, 0};
  int status = 0;
  engine.Minimize(ObjCylinderImposedAxis, points, x, {}, status);
  EXPECT_GE(status, 0);
  EXPECT_NEAR(x[0], expected, 1e-6);
  EXPECT_NEAR(x[1], solution[0], 1e-6);
  EXPECT_NEAR(x[2], solution[1], 1e-6);
}

TEST(Rectangle, FollowsATurnedPatch) {
  for (const double degrees : {0.0, 17.0, 45.0, 88.0}) {
    const double a = degrees / VRKRadianToDegree;
    std::vector<VRKMathPoint> points;
    for (int i = 0; i <= 20; ++i)
      for (int j = 0; j <= 10; ++j)
        points.push_back({i * std::cos(a) - j * std::sin(a), i * std::sin(a) + j * std::cos(a), 3});
    VRKMathPoint c1, c2, c3, c4;
    // The margin of 0.5 is added on every side, so the 20 by 10 patch becomes 21 by 11.
    ASSERT_TRUE(Utilities::ReajustPlane({{0, 0, 3}, {0, 0, 1}}, points, c1, c2, c3, c4, 0.5));
    // Which of the two sides is the longer one is left open; c4 must lie diagonally across from
    // c1.
    const double side = c1.DistanceTo(c2), other = c1.DistanceTo(c3);
    EXPECT_NEAR(std::min(side, other), 11, 1e-9) << degrees;
    EXPECT_NEAR(std::max(side, other), 21, 1e-9) << degrees;
    EXPECT_NEAR(c4.DistanceTo(c1), std::hypot(side, other), 1e-9);
  }
  VRKMathPoint c;
  // With no points there is no rectangle, so one variable can stand in for all four corners.
  EXPECT_FALSE(Utilities::ReajustPlane({}, {}, c, c, c, c, 1));
}

TEST(Distances, CountSinglePointsWithSlackAndSetsWithout) {
  const VRKMathPoint o{};
  const VRKMathVector z{0, 0, 1};
  double d = 0, within = 0, largest = 0, mean = 0;
  const struct {
    double x, tolerance;
    bool isWithin;
  } cases[] = {{10.105, 0.1, true}, {10.12, 0.1, false}, {10.0058, 0.005, true}, {10.0061, 0.005, false}};
  // At a tolerance of 0.1 a distance of 0.105 still passes and 0.12 does not; at 0.005 the same
  // holds for 0.0058 and 0.0061.
  for (const auto& [x, tolerance, isWithin] : cases) {
    EXPECT_EQ(Utilities::DistancePtToCylinder_P({x, 0, 5}, 10, o, z, tolerance, d), isWithin);
    EXPECT_NEAR(d, x - 10, 1e-12);
    EXPECT_EQ(Utilities::DistancePtToSphere_P({x, 0, 0}, 10, o, tolerance, d), isWithin);
  }
  const std::vector<VRKMathPoint> points{{10, 0, 0}, {0, 10.5, 1}, {0, 8, 2}, {10.6, 0, 9}};
  EXPECT_FALSE(Utilities::DistancePtsToCylinder_P(points, 10, o, z, 0.5, within, largest, mean));
  // A percentage: the distances are 0, 0.5, 2 and 0.6, and of these 0 and 0.5 count. A distance
  // equal to the tolerance is within.
  EXPECT_EQ(within, 50);
  EXPECT_NEAR(largest, 2, 1e-12);
  EXPECT_NEAR(mean, 3.1 / 4, 1e-12);
  // An empty set is refused, and all three results are set to 0 rather than left as they were.
  EXPECT_FALSE(Utilities::DistancePtsToTorus_P({}, 1, 5, o, z, 1, within, largest, mean));
  EXPECT_EQ(within + largest + mean, 0);

  // On the axis of a torus every direction leads to the tube.
  EXPECT_FALSE(Utilities::DistancePtToTorus_P({0, 0, 3}, 1, 4, o, z, 0.1, d));
  // The ring of radius 4 is hypot(4, 3) = 5 away from the point, less the tube's radius of 1.
  EXPECT_NEAR(d, 4, 1e-12);
  // A cone of radius 2 at the bottom and 4 at height 10.
  EXPECT_TRUE(Utilities::DistancePtToCone_P({0, 3, 5}, 2, 4, o, {0, 0, 10}, z, 1e-9, d));
  // At height 5 the radius is 3, so the point is 1 off when measured level; square to the slope it
  // would be about 0.98.
  EXPECT_FALSE(Utilities::DistancePtToCone_P({0, 4, 5}, 2, 4, o, {0, 0, 10}, z, 0.9, d));
  EXPECT_NEAR(d, 1, 1e-12);                                                               // across its axis
  EXPECT_TRUE(Utilities::DistancePtToCone_P({0, 9, 5}, 2, 4, o, {1, 0, 0}, z, 1e-9, d));  // without height
  EXPECT_TRUE(Utilities::DistancePtsToCone_P(points, 2, 4, o, {1, 0, 0}, z, 1e-9, within, largest, mean));
  // Without height the verdict is true although the mean is infinite, so the verdict alone does
  // not tell that points lie on the cone.
  EXPECT_EQ(mean, VRKMathInfinite);
}

TEST(SharpEdges, AreFoundOnABoxAndNotOnASphere) {
  const auto box = support::MakeMesh(support::Box(10, 10, 10, 4));
  // The faces of a box meet at 90 degrees, between the two limits tried; a missing mesh has no
  // sharp edges.
  EXPECT_TRUE(Utilities::IsSharpInMesh(box.get(), 80));
  EXPECT_FALSE(Utilities::IsSharpInMesh(box.get(), 91));
  EXPECT_FALSE(Utilities::IsSharpInMesh(support::MakeMesh(support::Icosphere(10, 4)).get(), 20));
  EXPECT_FALSE(Utilities::IsSharpInMesh(nullptr, 20));
}

// Interpolated centres and middles lie far nearer to the sphere than flat ones.
TEST(OperData, MeasuresACoarseSphereOnItsFace) {
  const auto mesh = support::MakeMesh(support::Icosphere(10, 1));
  const VRKPolyCanonicOperData flat(mesh.get(), false), curved(mesh.get(), true);
  // The distance from the sphere of radius 10 on which all vertices lie.
  const auto gap = [](const VRKMathPoint& p) { return std::abs((p - VRKMathPoint{}).Norm() - 10); };
  for (const int t : mesh->GetTriangleIterator()) {
    VRKMathPoint p, q;
    VRKMathVector normal;
    ASSERT_EQ(flat.GetTriangleCenter(t, p), S_OK);
    ASSERT_EQ(curved.GetTriangleCenter(t, q), S_OK);
    EXPECT_LT(gap(q), gap(p) / 5);
    const auto corners = mesh->GetTriangle(t);
    ASSERT_EQ(flat.GetEdgeMiddle(corners[0], corners[1], p), S_OK);
    ASSERT_EQ(curved.GetEdgeMiddle(corners[0], corners[1], q), S_OK);
    EXPECT_LT(gap(q), gap(p) / 5);
    ASSERT_EQ(flat.GetFacetNormal(t, normal), S_OK);
    // By now p is the middle of a flat edge; seen from the centre of the ball, the normal must
    // point outward.
    EXPECT_GT(Dot(normal, p - VRKMathPoint{}), 0);
  }
  VRKMathPoint p{7, 7, 7};
  // Triangle 0 and vertex 9999 do not exist here: both calls return a negative code and leave p
  // untouched.
  EXPECT_LT(flat.GetTriangleCenter(0, p), 0);
  EXPECT_LT(flat.GetVertexPosition(9999, p), 0);
  EXPECT_EQ(p, (VRKMathPoint{7, 7, 7}));

  // A small triangle keeps its own normal, in whatever unit.
  const auto box = support::MakeMesh(support::Box(2, 1, 3, 2));
  // Edges of about 1e-6 give areas of about 1e-12, which a fixed limit on area could take for
  // none.
  const auto smallBox = support::MakeMesh(support::Scaled(support::Box(2, 1, 3, 2), 1e-6));
  for (const int t : box->GetTriangleIterator()) {
    VRKMathVector expected, found;
    VRKPolyCanonicOperData(box.get(), false).GetFacetNormal(t, expected);
    VRKPolyCanonicOperData(smallBox.get(), false).GetFacetNormal(t, found);
    EXPECT_GT(Dot(expected, found), 1 - 1e-12);
  }

  // A triangle without area takes the normal of its surroundings.
  auto shape = support::Patch(4, 4, 4, 4);
  // Corners are counted from 1, so this point is number 26. It coincides with number 13, the
  // middle of the 5 by 5 grid, and the triangle on both has no area.
  shape.points.push_back({2, 2, 0});
  shape.triangles.push_back({13, 26, 14});
  const auto patch = support::MakeMesh(shape);
  VRKMathVector normal;
  ASSERT_EQ(VRKPolyCanonicOperData(patch.get(), false).GetFacetNormal(patch->GetMaxTriangleIndex(), normal),
            S_OK);
  EXPECT_EQ(normal, (VRKMathVector{0, 0, 1}));
}

TEST(Distances, MeasureEveryKindOfForm) {
  const VRKMathPoint o{};
  const VRKMathVector z{0, 0, 1};
  const std::vector<VRKMathPoint> points{{5, 0, 0}, {0, 6, 0}, {0, 0, 7}};
  double within = 0, largest = 0, mean = 0;
  EXPECT_FALSE(Utilities::DistancePtsToSphere_P(points, 5, o, 1, within, largest, mean));
  // The distances are 0, 1 and 2, of which two are within the tolerance of 1.
  EXPECT_NEAR(within, 200. / 3, 1e-12);
  EXPECT_NEAR(largest, 2, 1e-12);
  EXPECT_NEAR(mean, 1, 1e-12);
  EXPECT_TRUE(Utilities::DistancePtsToPlane_P(points, o, z, 7, within, largest, mean));
  EXPECT_NEAR(mean, 7. / 3, 1e-12);
  EXPECT_FALSE(Utilities::DistancePtsToCone_P(points, 4, 8, o, {0, 0, 10}, z, 1.5, within, largest, mean));
  // The radius grows from 4 to 8 over a height of 10, so at 7 it is 4 + 0.4 · 7 = 6.8, all of
  // which separates the axis from the cone.
  EXPECT_NEAR(largest, 6.8, 1e-12);  // the axis point at height 7
  EXPECT_NEAR(mean, (1 + 2 + 6.8) / 3, 1e-12);
}

// An arc that climbs a cylinder lies in no plane: the cylinder's section takes the circle's place.
TEST(Circles, AreRefinedOnACylinder) {
  std::vector<VRKMathPoint> helix;
  // The heights form saw teeth that grow with i, up to 3.3 at i = 55, while the distance from the
  // axis stays 20.
  for (int i = 0; i <= 60; ++i)
    helix.push_back({20 * std::cos(0.1 * i), 20 * std::sin(0.1 * i), 0.01 * (i % 7) * i});
  double plain = 0, refined = 0, error = 0;
  VRKMathPoint centre;
  VRKMathVector axis;
  // Only the second argument differs between the calls: false keeps the plain circle, true lets
  // the cylinder refine it.
  Utilities::DetectCircle(helix, false, plain, centre, axis, error);
  Utilities::DetectCircle(helix, true, refined, centre, axis, error);
  EXPECT_NEAR(refined, 20, 1e-3);
  EXPECT_LT(std::abs(refined - 20), std::abs(plain - 20));
}

TEST(OptionRecords, KeepWhatTheyAreGiven) {
  VRKPolyCanonicTolerances tolerances;
  EXPECT_EQ(tolerances.SetToleranceExact(0.1f), 0);
  // The setter takes a float, and 0.1f widened to double is this number, not 0.1; the other
  // tolerance keeps its default.
  EXPECT_EQ(tolerances._Exact, 0.10000000149011612);
  EXPECT_EQ(tolerances._Sag, 0.2);
  VRKPolyCanonicDetectFlags flags;
  EXPECT_EQ(flags.SetTorusDetection(-2), 0);
  // A negative setting is stored as given, neither clamped nor refused, and does not touch the
  // other flag.
  EXPECT_EQ(flags._TorusDetection, -2);
  EXPECT_EQ(flags._FilletDetection, 0);
}

}  // namespace
