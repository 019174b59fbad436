#include "kernels/form_judge.h"

#include <array>

#include "kernels/algebraic_sphere.h"
#include "kernels/form_fits.h"
#include "kernels/form_measure.h"
#include "math/inertial_frame.h"

double GetMeanSquare(const CanonicForm& form, std::span<const VRKMathPoint> points) {
  double squares = 0;
  for (const VRKMathPoint& p : points) squares += std::pow(GetHeight(form, p), 2);
  return squares / static_cast<double>(points.size());
}

namespace {

int GetNbParameters(const CanonicForm& form) {  // that a fit determines
  if (Is<SphereValues>(form)) return 4;
  if (Is<CylinderValues>(form)) return 5;
  if (Is<TruncatedCone>(form)) return 6;
  return Is<TorusValues>(form) ? 7 : 3;
}

// The mean square that the noise must have when points lie so far from a form fitted to them: a fit to few of
// them follows their noise. Infinite where any points would lie on it.
double GetNoiseSquare(const CanonicForm& form, std::size_t nbPoints, double square) {
  const double nbFree = static_cast<double>(nbPoints) - GetNbParameters(form);
  return nbFree > 0 ? square * static_cast<double>(nbPoints) / nbFree : VRKMathInfinite;
}

// From a line; the radius is the mean distance from it.
std::optional<CylinderValues> FitCylinderRound(const FitPoints& points, const VRKMathPoint& point,
                                               const VRKMathVector& axis) {
  double radius = 0;
  for (const VRKMathPoint& p : points.GetPoints())
    radius += Cross(p - point, axis).Norm() / static_cast<double>(points.GetPoints().size());
  return FitCylinder(points, {point, axis, radius});
}

// A piece of a torus may be a pipe, or lie between two parallels like a band of a cylinder, a cone or a ball.
std::vector<CanonicForm> FitSimplerForms(const TorusValues& torus, const FitPoints& points) {
  std::vector<CanonicForm> forms;
  const VRKMathVector toPoints = points.GetCentre() - torus.centre,
                      outwards = (toPoints - Dot(toPoints, torus.axis) * torus.axis).Normalized();
  if (const auto band = FitCylinderRound(points, torus.centre, torus.axis)) forms.push_back(*band);
  if (outwards != VRKMathVector{})
    if (const auto pipe =
            FitCylinderRound(points, torus.centre + torus.major * outwards, Cross(torus.axis, outwards)))
      forms.push_back(*pipe);
  if (const auto fit = FitCone(points, {torus.centre, torus.axis, 0.5}))
    if (const auto cone = Truncate(*fit, points.GetPoints())) forms.push_back(*cone);
  if (const auto ball = FitAlgebraicSphere(points.GetPoints())) forms.push_back(*ball);
  return forms;
}

std::vector<CanonicForm> FitSimplerForms(const CanonicForm& form, const FitPoints& points) {
  if (const auto* torus = std::get_if<TorusValues>(&form)) return FitSimplerForms(*torus, points);
  if (const auto* cone = std::get_if<TruncatedCone>(&form))
    if (const auto cylinder = FitCylinderRound(points, cone->centre1, cone->axis)) return {*cylinder};
  return {};
}

// As IsNearerThanByChance, on a mesh whose noise is known.
bool IsClearlyNearer(double square, double ofOther, std::size_t nbPoints, double noise) {
  // Of any number of points: errors of a mesh are no independent draws, and both fits share the larger ones.
  constexpr double kLeastOfNoise = 0.05, kLeast = 0.1;  // of the noise's square; of the other mean square
  const double chance = std::max(kLeastOfNoise * noise * noise,
                                 kChance / static_cast<double>(nbPoints) * std::min(noise * noise, ofOther));
  return square < (1 - kLeast) * ofOther - chance;
}

// The rims of a hole through a ball lie on the ball, too, and perhaps nearer. But its triangles do not.
bool RunsAcross(const SphereValues& ball, const CanonicForm& pipe, std::span<const VRKMathPoint> middles,
                double noise) {
  constexpr double kClearly = 2;  // times
  return !middles.empty() &&
         GetMeanDistance(ball, middles) > kClearly * GetMeanDistance(pipe, middles) + 3 * noise;
}

// How many neighbours on a curve err alike, as where a straight edge has slight waves: a sum of so many
// errors grows with their number, one of independent errors with its root.
double CountAlike(const CylinderValues& circle, std::span<const VRKMathPoint> vertices) {
  constexpr std::size_t kParts = 8;  // of the curve, each with its sum
  std::array<double, kParts> sums{};
  double ofSingle = 0, ofSums = 0;  // squares
  for (std::size_t i = 0; i < vertices.size(); ++i) {
    const double error = GetHeight(circle, vertices[i]);
    sums[i * kParts / vertices.size()] += error;
    ofSingle += error * error;
  }
  for (const double sum : sums) ofSums += sum * sum;
  return ofSums > ofSingle ? ofSums / ofSingle : 1;
}

}  // namespace

bool IsShown(const CanonicForm& form, std::span<const VRKMathPoint> points, double noise,
             std::span<const VRKMathPoint> middles) {
  const auto frame = InertialFrame_P(points);
  if (!frame) return false;
  const double square = GetMeanSquare(form, points), explained = std::max(noise * noise, square);
  const double ofNoise = std::max(explained, GetNoiseSquare(form, points.size(), square));
  if (!(frame->variances[2] - square > 3 * ofNoise)) return false;  // than a plane
  const FitPoints fitPoints(points);
  for (const CanonicForm& simpler : FitSimplerForms(form, fitPoints))
    if (!(GetMeanSquare(simpler, points) - square > explained)) return false;
  // Two rings of corners lie on both a cylinder and a ball.
  const auto isClearlyNearer = [&](const auto& other) {
    return other && IsClearlyNearer(GetMeanSquare(*other, points), square, points.size(), noise);
  };
  if (Is<CylinderValues>(form)) {
    const auto ball = FitAlgebraicSphere(points);
    return !isClearlyNearer(ball) || (square <= 2 * noise * noise && RunsAcross(*ball, form, middles, noise));
  }
  if (const auto* ball = std::get_if<SphereValues>(&form))
    return std::ranges::none_of(frame->axes, [&](const VRKMathVector& axis) {
      const auto pipe = FitCylinderRound(fitPoints, frame->centroid, axis);
      return isClearlyNearer(pipe) || (pipe && GetMeanSquare(*pipe, points) - square <= explained &&
                                       RunsAcross(*ball, *pipe, middles, noise));
    });
  return true;
}

bool IsAsNear(const CanonicForm& form, const CanonicForm& other, std::span<const VRKMathPoint> points,
              double noise) {
  const double square = GetMeanSquare(other, points);
  return GetMeanSquare(form, points) - square <= std::max(noise * noise, square);
}

bool IsPlaneAsNear(const CanonicForm& fitted, std::span<const VRKMathPoint> points, double noise) {
  const auto frame = InertialFrame_P(points);
  const double square = GetMeanSquare(fitted, points);
  return frame && frame->variances[2] - square <=
                      std::max(noise * noise, GetNoiseSquare(fitted, points.size(), square));
}

// A circle through few vertices follows their errors, which are then larger than their distances from it.
// Many show a slighter bend: by how much the circle must be nearer follows from the ratio of both likelihoods
// (Wilks 1938), in which errors count that are independent.
bool IsLineAsNear(const CylinderValues& circle, std::span<const VRKMathPoint> vertices, double enough) {
  constexpr double kClearly = 9;  // times the squared errors; enough for any number of vertices
  const double nbErrors = static_cast<double>(vertices.size()) / CountAlike(circle, vertices),
               nbFree = std::max(nbErrors - 3, 1.0);
  const double square = GetMeanSquare(circle, vertices) * nbErrors / nbFree;
  return InertialFrame_P(vertices)->variances[1] <
         std::min(kClearly, std::exp(enough * enough / nbFree)) * square;
}

std::optional<CanonicForm> FindSimplerForm(const CanonicForm& form, std::span<const VRKMathPoint> points,
                                           double noise, std::span<const VRKMathPoint> middles) {
  std::optional<CanonicForm> closest;
  double smallest = VRKMathInfinite;
  for (const CanonicForm& simpler : FitSimplerForms(form, FitPoints(points))) {
    const double square = GetMeanSquare(simpler, middles);
    if (!(square < smallest) || !IsAsNear(simpler, form, points, noise)) continue;
    smallest = square;
    closest = simpler;
  }
  return closest;
}
