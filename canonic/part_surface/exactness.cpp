#include "part_surface/exactness.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cmath>
#include <cstdint>
#include <map>
#include <numeric>
#include <optional>
#include <set>
#include <utility>
#include <vector>

#include "kernels/form_measure.h"
#include "kernels/median.h"
#include "mesh/facet_geometry.h"
#include "mesh_tools/facet_sets.h"

namespace {

// Files are written in millimetres or inches.
constexpr std::array kLengthUnits{1.0, 25.4};
constexpr double kSinglePrecision = 6e-8;  // the largest error, of a number
constexpr double kCoarsest = 0.01;         // of the model: what is coarser is a grid on which it was drawn
constexpr int kDigitsOfSingle = 6;         // that single precision keeps for certain

struct Coordinate {
  int axis;
  double value;  // not 0
};
// Of some vertices, in that unit.
std::vector<Coordinate> GetCoordinates(const VRKIPolyMesh& mesh, double lengthUnit) {
  constexpr int kEnough = 1000;  // vertices
  std::vector<Coordinate> coordinates;
  const int last = mesh.GetMaxVertexIndex(), step = std::max(last / kEnough, 1);
  for (int vertex = last; vertex > 0; vertex -= step) {
    if (!mesh.IsValidVertex(vertex)) continue;
    const VRKMathPoint p = mesh.GetVertexPosition(vertex);
    for (const auto& [axis, x] : {std::pair{0, p.x}, {1, p.y}, {2, p.z}})
      if (std::isnormal(x)) coordinates.push_back({axis, x / lengthUnit});
  }
  return coordinates;
}

// Coordinates on one axis whose last digits have the same unit.
struct Decade {
  std::int64_t first;           // in halves of that unit, as is the next
  std::int64_t differences{0};  // their greatest common divisor; 0 while all are equal
};

// By axis, and unit of the last digit; nothing when coordinates have more digits than these. On a refined
// mesh the middles of sides end in half a unit, and few that lead over a power of ten in less.
std::optional<std::map<std::pair<int, int>, Decade>> GetDecades(const std::vector<Coordinate>& coordinates,
                                                                int nbDigits) {
  constexpr double kWhole = 1e-4;                                              // halves of a unit
  constexpr double kFew = 0.05;                                                // of the coordinates
  const double blur = nbDigits <= kDigitsOfSingle ? 2 * kSinglePrecision : 0;  // twice: the unit's, too
  std::map<std::pair<int, int>, Decade> decades;
  const double mostLonger = kFew * static_cast<double>(coordinates.size());
  int nbLonger = 0;
  for (const auto& [axis, x] : coordinates) {
    const int exponent = static_cast<int>(std::floor(std::log10(std::abs(x)))) + 1 - nbDigits;
    const double inHalves = 2 * x / std::pow(10, exponent);
    if (std::abs(inHalves - std::round(inHalves)) > std::max(kWhole, blur * std::abs(inHalves))) {
      if (++nbLonger > mostLonger) return std::nullopt;
      continue;
    }
    const auto value = static_cast<std::int64_t>(std::round(inHalves));
    Decade& decade = decades.try_emplace({axis, exponent}, Decade{value}).first->second;
    decade.differences = std::gcd(decade.differences, value - decade.first);
  }
  return decades;
}

// Whole millimetres need few digits, too, but all of them lie many units of the last digit apart, while
// rounding leaves any digit there: of those units the largest, 0 without any.
double GetLastUnit(const std::vector<Coordinate>& coordinates, int nbDigits, double coarsest) {
  const auto decades = GetDecades(coordinates, nbDigits);
  double largest = 0;
  if (decades)
    for (const auto& [key, decade] : *decades) {
      const double unit = std::pow(10, key.second);
      const bool isAnyDigit = decade.differences == 1 || decade.differences == 2;
      if (isAnyDigit && unit < coarsest) largest = std::max(largest, unit);
    }
  return largest;
}

// The largest power of ten of which all coordinates are whole multiples, as far as single precision tells; 0
// where there is none down to a millionth.
double GetCommonUnit(const std::vector<Coordinate>& coordinates) {
  constexpr int kMostDecimals = 6;
  constexpr double kWhole = 1e-4, kUncertain = 0.1;  // of the unit
  for (int decimals = 0; decimals <= kMostDecimals; ++decimals) {
    const double perUnit = std::pow(10, decimals);
    const auto isWhole = [&](const Coordinate& coordinate) {
      const double x = perUnit * coordinate.value, blur = kSinglePrecision * std::abs(x);
      return blur < kUncertain && std::abs(x - std::round(x)) <= std::max(kWhole, blur);
    };
    if (std::ranges::all_of(coordinates, isWhole)) return 1 / perUnit;
  }
  return 0;
}

// Whether corners may be off their places by such a unit: not where no triangle leans, as in a drawing of
// boxes, nor where sides are a few units long, as on a grid of cells.
bool MayBeRoundedTo(double unit, const VRKIPolyMesh& mesh) {
  constexpr int kEnough = 1000;     // triangles
  constexpr double kFewSteps = 10;  // units
  std::vector<double> sides;        // the longest of each triangle that leans
  const int last = mesh.GetMaxTriangleIndex(), step = std::max(last / kEnough, 1);
  for (int t = last; t > 0; t -= step) {
    if (!mesh.IsValidTriangle(t)) continue;
    const std::array<VRKMathPoint, 3> p = mesh.GetTrianglePositions(t);
    const VRKMathVector normal = VRKFacetDoubledArea(p);
    if ((normal.x != 0) + (normal.y != 0) + (normal.z != 0) > 1)
      sides.push_back(std::max({p[0].DistanceTo(p[1]), p[1].DistanceTo(p[2]), p[2].DistanceTo(p[0])}));
  }
  return !sides.empty() && GetMedian(std::move(sides)) >= kFewSteps * unit;
}

// Rounding leaves any digit at the end: of many different numbers a tenth end in 0. A drawing in such units
// has few numbers, or mostly rounder ones.
bool AreRoundedTo(double unit, const std::vector<Coordinate>& coordinates) {
  constexpr std::size_t kFewest = 12;  // different ones
  std::set<std::pair<int, std::int64_t>> numbers;
  for (const auto& [axis, x] : coordinates) numbers.insert({axis, std::llround(x / unit)});
  const auto nbRound =
      std::ranges::count_if(numbers, [](const auto& number) { return number.second % 10 == 0; });
  return numbers.size() >= kFewest && 3 * static_cast<std::size_t>(nbRound) <= numbers.size();
}

// Whole millimetres leave the last bits of single precision alone, rounding leaves any there.
bool UsesLastBit(double x) {
  return std::bit_cast<std::uint32_t>(static_cast<float>(x)) % 2 == 1;
}

// Single precision has no other numbers than these, whatever their digits; or they went through a text with
// nine, which tell them apart.
bool IsSinglePrecision(const std::vector<Coordinate>& coordinates) {
  constexpr int kDigitsThatTell = 9;
  constexpr double kRounding = 1e-15;  // of the number, by the change of its unit
  const auto isSingle = [](const Coordinate& coordinate) {
    const double x = std::abs(coordinate.value), difference = std::abs(static_cast<float>(x) - x);
    return difference <= kRounding * x ||
           difference <= 0.501 * std::pow(10, std::floor(std::log10(x)) + 1 - kDigitsThatTell);
  };
  return std::ranges::any_of(coordinates, UsesLastBit, &Coordinate::value) &&
         std::ranges::all_of(coordinates, isSingle);
}

}  // namespace

double GetCoordinateError(const VRKIPolyMesh& mesh, DigitRange digits) {
  for (const double lengthUnit : kLengthUnits) {
    const std::vector<Coordinate> coordinates = GetCoordinates(mesh, lengthUnit);
    const double coarsest = kCoarsest * mesh.GetBoundingBox().GetDiagonal() / lengthUnit;
    for (int nbDigits = digits.fewest; nbDigits <= digits.most; ++nbDigits)
      if (const double unit = GetLastUnit(coordinates, nbDigits, coarsest); unit > 0)
        return std::sqrt(3.0) / 2 * unit * lengthUnit;
  }
  return 0;
}

double GetErrorOfDecimals(const VRKIPolyMesh& mesh) {
  double largest = 0;  // thousandths of an inch are whole multiples of a small part of a millimetre, too
  for (const double lengthUnit : kLengthUnits) {
    const std::vector<Coordinate> coordinates = GetCoordinates(mesh, lengthUnit);
    const double unit = GetCommonUnit(coordinates),
                 coarsest = kCoarsest * mesh.GetBoundingBox().GetDiagonal() / lengthUnit;
    if (unit > 0 && unit < coarsest && AreRoundedTo(unit, coordinates) &&
        MayBeRoundedTo(unit * lengthUnit, mesh))
      largest = std::max(largest, std::sqrt(3.0) / 2 * unit * lengthUnit);
  }
  return largest;
}

double GetErrorOfSinglePrecision(const VRKIPolyMesh& mesh) {
  const bool isSingle = std::ranges::any_of(
      kLengthUnits, [&](double unit) { return IsSinglePrecision(GetCoordinates(mesh, unit)); });
  if (!isSingle) return 0;
  const VRKMathPoint low = mesh.GetBoundingBox().GetLowLimit(), high = mesh.GetBoundingBox().GetHighLimit();
  const double largest = std::max({-low.x, -low.y, -low.z, high.x, high.y, high.z});
  return std::sqrt(3.0) * kSinglePrecision * largest;
}

double GetRoundingOfCorners(const VRKIPolyMesh& mesh) {
  constexpr double kOfModel = 1e-11, kOfModelInSingle = 1e-7;  // for coordinates with more digits
  const double diagonal = mesh.GetBoundingBox().GetDiagonal(), ofSingle = GetErrorOfSinglePrecision(mesh);
  return std::max(
      {3 * GetCoordinateError(mesh), ofSingle, (ofSingle > 0 ? kOfModelInSingle : kOfModel) * diagonal});
}

bool HoldsTolerance(const CanonicForm& form, std::span<const VRKMathPoint> points, double tolerance) {
  constexpr double kFewest = 50;  // percent
  const double rounding = kRounded * GetBoxOfPoints(points).GetDiagonal();
  return IsNothing(form) || MeasureForm(form, points, std::max(tolerance, rounding)).within >= kFewest;
}
