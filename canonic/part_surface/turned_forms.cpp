/*
 * Finds the circle that folds along the border of a flat face lie on, and the cylinder or cone
 * that goes on from it. The circle comes either straight from the vertices or from a fit to the
 * facets that drops folds which do not suit. Its radius is negative where the sides face the axis,
 * and taper and form rely on that sign. A caller measures a taper first, from points or through
 * FacetedForm, and then asks the circle for the form; FacetedForm also tells which triangles are
 * facets of it.
 */
#include "part_surface/turned_forms.h"

#include "kernels/form_fits.h"
#include "math/circle.h"
#include "math/matrix.h"
#include "math/plane.h"
#include "mesh/facet_geometry.h"
#include "mesh_tools/facet_sets.h"

namespace {

constexpr std::size_t kFewestFolds = 3;  // that show a circle

// An equation for the centre's coordinates and the radius, and by how much it may be off.
struct CircleRow {
  Eigen::Vector3d factors;
  double value, error;

  double GetMiss(const Eigen::Vector3d& circle) const {  // 1 at most where it suits
    return std::abs(factors.dot(circle) - value) / error;
  }
};

// Least squares, each row weighted by the inverse square of its error: one with twice the error of
// the first counts a quarter. Null when the matrix cannot be solved.
std::optional<Eigen::Vector3d> Solve(std::span<const CircleRow> rows) {
  VRKMathNxNFullSymMatrix<3> matrix;
  Eigen::Vector3d right = Eigen::Vector3d::Zero(), found;
  for (const CircleRow& row : rows) {
    const double weight = std::pow(rows[0].error / row.error, 2);
    matrix += weight * row.factors * row.factors.transpose();
    right += weight * row.value * row.factors;
  }
  return matrix.Solve(right, found) ? std::optional(found) : std::nullopt;
}

}  // namespace

double FaceCircle::GetWayRound(const VRKMathPoint& p, const VRKMathPoint& q) const {
  // Only the part along the tangent at the middle counts, so a step towards the axis or along it
  // adds nothing.
  return std::abs(Dot(q - p, Cross(normal, Lerp(p, q, 0.5) - centre).Normalized()));
}

std::optional<double> FaceCircle::MeasureTaper(std::span<const VRKMathPoint> points) const {
  const auto getGrowth = [&](const VRKMathPoint& p) {
    // Takes the sign of the radius: at distance 6, a radius of 5 gives 1 and a radius of -5 gives
    // -1.
    return std::copysign(GetDistanceFromAxis(p), radius) - radius;
  };
  double sum = 0, weights = 0;
  for (const VRKMathPoint& p : points) {
    sum += GetDepth(p) * getGrowth(p);
    weights += std::pow(GetDepth(p), 2);
  }
  // The best line through the origin, as the growth is 0 at the face. When all points lie at depth
  // 0 this is 0 / 0, no comparison below holds, and the result is null.
  const double taper = sum / weights;
  const auto isOn = [&](const VRKMathPoint& p) {
    // The growth is measured square to the axis, the tolerance square to the surface: at a taper
    // of 1 the growth may miss by 1.41 times as much.
    return std::abs(getGrowth(p) - taper * GetDepth(p)) <= off * std::sqrt(1 + taper * taper);
  };
  return std::ranges::all_of(points, isOn) ? std::optional(taper) : std::nullopt;
}

CanonicForm FaceCircle::GetForm(double taper, std::span<const VRKMathPoint> points) const {
  double deepest = 0;
  for (const VRKMathPoint& p : points) deepest = std::max(deepest, std::abs(GetDepth(p)));
  const double growth = std::abs(taper) * deepest;
  if (growth <= off) return CylinderValues{centre, normal, std::abs(radius)};
  // Too much for a cylinder, but no more than the facets themselves deviate: neither form is
  // certain, so there is none.
  if (growth <= GetDepthOfFacets()) return {};
  const auto cone =
      Truncate(ConeValues{centre + radius / taper * normal, normal, std::atan(std::abs(taper))}, points);
  return cone ? CanonicForm(*cone) : CanonicForm();
}

std::optional<FaceCircle> FindCircleOfVertices(const std::vector<Fold>& folds, const VRKMathVector& normal,
                                               double off) {
  if (folds.size() < kFewestFolds) return std::nullopt;
  std::vector<VRKMathPoint> points;
  double turn = 0;
  for (const Fold& fold : folds) {
    points.insert(points.end(), {fold.before->start, fold.GetPlace(), fold.after->end});
    turn = std::max(turn, fold.turn);
  }
  const auto found = VRKMathSetOfPointsND::FindCircle(points, off);
  if (!found) return std::nullopt;
  // Negative where the side faces the centre, as in a hole; the radius takes over this sign.
  const double side = Dot(folds[0].before->outwards, folds[0].GetPlace() - found->centre);
  return FaceCircle{found->centre, normal, std::copysign(found->radius, side), turn, off};
}

// Halfway between its two facets each fold faces away from the axis, all from the same distance.
std::optional<FaceCircle> FitCircleOfFacets(const std::vector<Fold>& folds, const VRKMathVector& normal,
                                            double off) {
  constexpr double kStaying = 0.75;  // of them; together they turn once round the circle at most
  double turn = 0;
  for (const Fold& fold : folds) turn += fold.turn;
  // A quarter of the folds may be dropped below, so all together may turn by up to a third more
  // than one round.
  if (kStaying * turn > 2 * VRKPI + kAlikeFacets) return std::nullopt;
  std::vector<VRKMathPoint> places;
  for (const Fold& fold : folds) places.push_back(fold.GetPlace());
  const VRKMathPlane frame(GetMeanPoint(places), normal);
  double extent = 0;
  for (const VRKMathPoint& p : places) extent = std::max(extent, p.DistanceTo(frame.GetOrigin()));
  std::vector<CircleRow> rows;
  for (const Fold& fold : folds) {
    const VRKMathVector out = (fold.before->outwards + fold.after->outwards).Normalized();
    const auto addRow = [&](const VRKMathVector& d, double ofRadius, double error) {
      rows.push_back({{Dot(d, frame.GetFirstDirection()), Dot(d, frame.GetSecondDirection()), ofRadius},
                      Dot(d, fold.GetPlace() - frame.GetOrigin()),
                      error});
    };
    // A fold lies at centre + radius * out. Along that direction the centre and the radius add up
    // to its place; across it the radius drops out. The second row depends on how exactly the
    // direction is known, which is worse for short sides: with extent 20 and length 5 its error is
    // four times as large.
    addRow(out, 1, off);
    addRow(Cross(normal, out), 0, off * std::max(extent / fold.GetLength(), 1.0));
  }
  // Each round solves anew without the worst fold, down to three quarters of the rows and never
  // below three folds. Of 8 folds, 16 rows, at least 12 rows must stay, so two folds may go.
  for (const std::size_t fewest = std::max(2 * kFewestFolds, 3 * rows.size() / 4); rows.size() >= fewest;) {
    const auto found = Solve(rows);
    if (!found) break;
    const auto worst =
        std::ranges::max_element(rows, {}, [&](const CircleRow& r) { return r.GetMiss(*found); });
    if (worst->GetMiss(*found) <= 1)
      return FaceCircle{frame.EvalPoint((*found)[0], (*found)[1]), normal, (*found)[2],
                        std::ranges::max(folds, {}, &Fold::GetLength).turn, off};
    const auto first = rows.begin() + (worst - rows.begin()) / 2 * 2;  // both of its fold
    rows.erase(first, first + 2);
  }
  return std::nullopt;
}

// MeasureSlope reads the mesh, the circle and the shrinkage, so these members must be initialised
// before the slope.
FacetedForm::FacetedForm(const VRKIPolyMesh& mesh, const std::vector<Fold>& folds, const FaceCircle& circle)
    : m_Mesh(mesh), m_Circle(circle), m_Shrinkage(std::cos(circle.turn / 2)), m_Slope(MeasureSlope(folds)) {}

bool FacetedForm::HasFacet(int triangle) const {
  const std::array<VRKMathPoint, 3> p = m_Mesh.GetTrianglePositions(triangle);
  for (int k = 0; k < 3; ++k)
    if (!IsWithin(p[k]) || !IsWithin(Lerp(p[k], p[(k + 1) % 3], 0.5))) return false;
  // The normal of a narrow triangle is uncertain, so it may lean further off: by 45 degrees more
  // where its height is only twice the tolerance.
  const double tilt = std::atan2(2 * m_Circle.off, VRKFacetSmallestHeight(p)),
               lean = std::asin(std::min(1.0, std::abs(Dot(VRKFacetNormal(p), m_Circle.normal))));
  return std::abs(lean - std::atan(std::abs(m_Slope))) < kAlikeFacets + tilt;
}

// From the corners of the facets, by how far below the face they lie and how long their sides are.
double FacetedForm::MeasureSlope(const std::vector<Fold>& folds) const {
  double sum = 0, weights = 0;
  for (const Fold& fold : folds)
    for (const FaceSide* side : {fold.before, fold.after})
      for (const VRKMathPoint& p : m_Mesh.GetTrianglePositions(side->beyond)) {
        const double depth = m_Circle.GetDepth(p), weight = depth * std::pow(side->GetLength(), 2),
                     outwards = Dot(p - m_Circle.centre, side->outwards);
        // A facet's plane is nearer to the axis than its corners: for a turn of 60 degrees, at
        // 0.866 of the radius. What exceeds this is put down to the slope; points on the face have
        // depth 0 and do not count.
        sum += weight * (outwards - m_Circle.radius * m_Shrinkage);
        weights += weight * depth;
      }
  return sum / weights;
}

bool FacetedForm::IsWithin(const VRKMathPoint& p) const {
  constexpr double kDeepest = 1.01;  // times the depth of a facet
  const double taper = GetTaper(), cosine = 1 / std::sqrt(1 + taper * taper),
               radius = cosine * std::abs(m_Circle.radius + m_Circle.GetDepth(p) * taper),
               height = cosine * m_Circle.GetDistanceFromAxis(p) - radius;
  // Points may lie inside the round form by as much as a flat facet does in its middle: at radius
  // 10, no taper and a turn of 60 degrees by about 1.35, plus the tolerance. Outside only the
  // tolerance is allowed.
  return height <= m_Circle.off && height >= -m_Circle.off - kDeepest * (1 - m_Shrinkage) * radius;
}
