#include "kernels/exactness.h"

#include <algorithm>
#include <cmath>

namespace {

// 0 when a coordinate has more digits.
double GetErrorOfDigits(const VRKIPolyMesh& mesh, int nbDigits) {
  constexpr int kEnough = 50;      // vertices
  constexpr double kWhole = 1e-4;  // units of the last digit
  double error = 0;
  const int last = mesh.GetMaxVertexIndex(), step = std::max(last / kEnough, 1);
  for (int vertex = last; vertex > 0; vertex -= step) {
    if (!mesh.IsValidVertex(vertex)) continue;
    const VRKMathPoint p = mesh.GetVertexPosition(vertex);
    for (const double x : {p.x, p.y, p.z}) {
      if (x == 0) continue;
      const double unit = std::pow(10, std::floor(std::log10(std::abs(x))) + 1 - nbDigits);
      if (std::abs(x / unit - std::round(x / unit)) > kWhole) return 0;
      error = std::max(error, std::sqrt(3.0) / 2 * unit);
    }
  }
  return error;
}

}  // namespace

double GetCoordinateError(const VRKIPolyMesh& mesh, int mostDigits) {
  double error = 0;
  for (int nbDigits = 6; error == 0 && nbDigits <= mostDigits; ++nbDigits)
    error = GetErrorOfDigits(mesh, nbDigits);
  return error;
}

double GetRoundingOfCorners(const VRKIPolyMesh& mesh) {
  constexpr int kMostDigits = 10;
  constexpr double kOfModel = 1e-11;  // for coordinates with more digits
  return std::max(3 * GetCoordinateError(mesh, kMostDigits), kOfModel * mesh.GetBoundingBox().GetDiagonal());
}
