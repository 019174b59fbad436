#include "kernels/exactness.h"

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <map>
#include <numeric>
#include <optional>
#include <utility>

namespace {

// Coordinates on one axis whose last digits have the same unit.
struct Decade {
  std::int64_t first;           // in halves of that unit, as is the next
  std::int64_t differences{0};  // their greatest common divisor; 0 while all are equal
};

constexpr int kFewestDigits = 6;

// By axis, and unit of the last digit; nothing when coordinates have more digits than these. On a refined
// mesh the middles of sides end in half a unit, and few that lead over a power of ten in less.
std::optional<std::map<std::pair<int, int>, Decade>> GetDecades(const VRKIPolyMesh& mesh, int nbDigits) {
  constexpr int kEnough = 1000;    // vertices
  constexpr double kWhole = 1e-4;  // halves of a unit
  constexpr double kFew = 0.05;    // of the coordinates
  std::map<std::pair<int, int>, Decade> decades;
  const int last = mesh.GetMaxVertexIndex(), step = std::max(last / kEnough, 1);
  const double mostLonger = kFew * 3 * last / step;
  int nbLonger = 0;
  for (int vertex = last; vertex > 0; vertex -= step) {
    if (!mesh.IsValidVertex(vertex)) continue;
    const VRKMathPoint p = mesh.GetVertexPosition(vertex);
    for (const auto& [axis, x] : {std::pair{0, p.x}, {1, p.y}, {2, p.z}}) {
      if (!std::isnormal(x)) continue;  // 0
      const int exponent = static_cast<int>(std::floor(std::log10(std::abs(x)))) + 1 - nbDigits;
      const double inHalves = 2 * x / std::pow(10, exponent);
      if (std::abs(inHalves - std::round(inHalves)) > kWhole) {
        if (++nbLonger > mostLonger) return std::nullopt;
        continue;
      }
      const auto value = static_cast<std::int64_t>(std::round(inHalves));
      Decade& decade = decades.try_emplace({axis, exponent}, Decade{value}).first->second;
      decade.differences = std::gcd(decade.differences, value - decade.first);
    }
  }
  return decades;
}

}  // namespace

double GetCoordinateError(const VRKIPolyMesh& mesh, int mostDigits) {
  constexpr double kCoarsest = 0.01;  // of the model: what is coarser is a grid on which it was drawn
  for (int nbDigits = kFewestDigits; nbDigits <= mostDigits; ++nbDigits) {
    const auto decades = GetDecades(mesh, nbDigits);
    if (!decades) continue;
    // Whole millimetres need few digits, too, but all of them lie many units of the last digit apart, while
    // rounding leaves any digit there.
    double error = 0;
    for (const auto& [key, decade] : *decades) {
      const double unit = std::pow(10, key.second);
      const bool isAnyDigit = decade.differences == 1 || decade.differences == 2;
      if (isAnyDigit && unit < kCoarsest * mesh.GetBoundingBox().GetDiagonal())
        error = std::max(error, std::sqrt(3.0) / 2 * unit);
    }
    if (error > 0) return error;
  }
  return 0;
}

double GetRoundingOfCorners(const VRKIPolyMesh& mesh) {
  constexpr int kMostDigits = 10;
  constexpr double kOfModel = 1e-11;  // for coordinates with more digits
  return std::max(3 * GetCoordinateError(mesh, kMostDigits), kOfModel * mesh.GetBoundingBox().GetDiagonal());
}
