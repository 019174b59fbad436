#pragma once

#include <cstddef>
#include <optional>
#include <span>

#include "kernels/canonic_form.h"

// Of the distances of points from a form.
double GetMeanSquare(const CanonicForm& form, std::span<const VRKMathPoint> points);

// Whether one of two fits to the same independent points is nearer than the other by more than chance, given
// the mean squares of their distances: an F-test. A ball takes up 4 and a pipe 5 squares of the noise, and
// their difference varies by √(2 · 4 + 2 · 5) = 4.2 squares in all: the usual limit is 2.4 times as much.
inline constexpr double kChance = 10;  // squares
inline bool IsNearerThanByChance(double square, double ofOther, std::size_t nbPoints,
                                 double chance = kChance) {
  return (ofOther - square) * static_cast<double>(nbPoints) > chance * square;
}

// Whether points show a form, and not a simpler one on which they lie nearly as well. Within its noise every
// wall lies on a cylinder that is wide enough, and a pipe on cones and tori: the form counts only when it
// follows the points better than a simpler one by more than noise explains.
//
// The noise is the standard deviation of the points, about a third of a tolerance that suits them; of exact
// ones it is their rounding. The middles of the triangles between the points, where there are any, tell a
// pipe from a ball where the points do not.
bool IsShown(const CanonicForm& form, std::span<const VRKMathPoint> points, double noise,
             std::span<const VRKMathPoint> middles = {});

// Whether points lie on a form about as well as on another one, as far as the noise lets tell.
bool IsAsNear(const CanonicForm& form, const CanonicForm& other, std::span<const VRKMathPoint> points,
              double noise);

// The same of their plane and a curved form that was fitted to them. A fit to few points follows their noise,
// which is then larger than their distances from it.
bool IsPlaneAsNear(const CanonicForm& fitted, std::span<const VRKMathPoint> points, double noise);

// Whether an open curve, given by its vertices in order, is as near to a straight line as to a circle that
// was fitted to it, given as the cylinder through it: within its errors a straight lies on circles of any
// large radius. So many standard deviations are enough to tell.
bool IsLineAsNear(const CylinderValues& circle, std::span<const VRKMathPoint> vertices, double enough);

// The closest of the simpler forms on which points lie about as well: a cylinder for a cone that hardly
// tapers. The middles of the triangles between the points tell which is closest: two circles lie on a
// cylinder and on a ball. None where the form is shown, and for planes, cylinders and spheres.
std::optional<CanonicForm> FindSimplerForm(const CanonicForm& form, std::span<const VRKMathPoint> points,
                                           double noise, std::span<const VRKMathPoint> middles);
