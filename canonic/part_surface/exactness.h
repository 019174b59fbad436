#pragma once

#include <span>

#include "kernels/canonic_form.h"
#include "mesh/mesh.h"

// The corners of an exact mesh lie on its forms up to the rounding of their coordinates; a form that suits
// them by chance never comes as near. Largest distances from a form, as shares of the extent of the points:
inline constexpr double kExact = 1e-6;        // where coordinates have all their digits
inline constexpr double kRounded = 1e-5;      // where they may have been written with six, as files often are
inline constexpr double kNearlyExact = 3e-4;  // where they have few decimals, and the face is small
inline constexpr std::size_t kEnoughVertices = 10;  // so many lie on no form by chance
// The same as a share of a round's radius, where only a strip or a triangle of it is asked.
inline constexpr double kExactOfRadius = 1e-7;

// How far corners are off because the whole mesh was written with so few digits, in millimetres or inches and
// perhaps read in single precision; else 0.
struct DigitRange {
  int fewest = 6, most = 10;
};
// Planes that hardly lean on each other cannot be told apart in five digits, rounds can.
inline constexpr DigitRange kDigitsOfRounds{.fewest = 5};
double GetCoordinateError(const VRKIPolyMesh& mesh, DigitRange digits = {});
// The same because all coordinates are whole multiples of one unit, as in a file with few decimals: a part of
// a few millimetres then has fewer digits than are looked for above. 0 for a drawing that was made in such
// units.
double GetErrorOfDecimals(const VRKIPolyMesh& mesh);
// The same because the coordinates are of single precision, as in a binary STL file: small parts of a large
// model, or far from the origin, show it. 0 for others.
double GetErrorOfSinglePrecision(const VRKIPolyMesh& mesh);
// By how much corners that stand in one plane may be off it.
double GetRoundingOfCorners(const VRKIPolyMesh& mesh);

// Whether a form holds a tolerance that a caller has set: the detectors allow for noise and coarse triangles,
// and with them for more than the caller may have done. At least half of the points must be as near; none
// is asked for less than its rounding. True where there is no form.
bool HoldsTolerance(const CanonicForm& form, std::span<const VRKMathPoint> points, double tolerance);
