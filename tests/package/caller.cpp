// What an application outside the tree writes, with the installed headers only: the functions that README.md
// shows, each on something whose answer is known.
#include <array>
#include <cmath>
#include <cstdio>
#include <random>

#include "readme.h"

namespace {

constexpr double kRadius = 50, kHeight = 200;

VRKMathPoint GetPoint(double turn, double height) {
  return {kRadius * std::cos(VRKPI * turn), kRadius * std::sin(VRKPI * turn), height};
}

// The wall of a cylinder, each corner with last digits of its own.
std::vector<VRKMathPoint> ListCorners() {
  constexpr int kAround = 48;
  std::vector<VRKMathPoint> corners;
  for (int i = 0; i < kAround; ++i) {
    const std::array<double, 2> turns{2.0 * i / kAround, 2.0 * ((i + 1) % kAround) / kAround};
    for (const auto& [side, height] :
         {std::pair{0, 0.0}, {1, 0.0}, {1, kHeight}, {0, 0.0}, {1, kHeight}, {0, kHeight}})
      corners.push_back(GetPoint(turns[side], height));
  }
  std::mt19937 random(1);
  for (VRKMathPoint& p : corners) p.x += 1e-5 * (static_cast<double>(random() % 100) / 100);
  return corners;
}

std::vector<VRKMathPoint> Scan() {
  std::mt19937 random(2);
  std::uniform_real_distribution<double> share(0, 1);
  std::vector<VRKMathPoint> points;
  for (int i = 0; i < 20000; ++i) {
    const double turn = 2 * share(random);
    points.push_back(GetPoint(turn, 5 * kHeight * share(random)));
  }
  return points;
}

bool IsOnly(const std::vector<double>& radii) {
  return radii.size() == 1 && std::abs(radii[0] - kRadius) < 0.01 * kRadius;
}

// A shallow pit in a yard that was measured every 5 cm.
double GetBasinOfPit() {
  std::vector<VRKMathPoint> points;
  std::vector<std::array<int, 3>> triangles;
  for (int y = 0; y < 3; ++y)
    for (int x = 0; x < 3; ++x) points.push_back({0.05 * x, 0.05 * y, x == 1 && y == 1 ? 0 : 0.01});
  for (const int a : {1, 2, 4, 5}) {
    triangles.push_back({a, a + 1, a + 4});
    triangles.push_back({a, a + 4, a + 3});
  }
  return LargestBasin(points, triangles);
}

}  // namespace

int main() {
  const auto part = JoinTriangles(ListCorners());
  const std::array isRight{part && IsOnly(GetRadiiOfCylinders(*part)),
                           std::abs(GetBasinOfPit() - 0.01) < 1e-9, IsOnly(GetRadiiOfPipes(Scan(), 1, 20))};
  std::printf("cylinders of a part %d, basins %d, pipes %d\n", isRight[0], isRight[1], isRight[2]);
  return isRight[0] && isRight[1] && isRight[2] ? 0 : 1;
}
