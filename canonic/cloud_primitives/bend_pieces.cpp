#include "cloud_primitives/bend_pieces.h"

#include <algorithm>
#include <bitset>
#include <map>

#include "math/matrix.h"

namespace {

// Far from the ends of such a piece the arc has left the cylinder by many tolerances.
bool IsTooLong(const CloudDetection& run, double length, const CylinderValues& cylinder) {
  constexpr double kMostTolerances = 16;
  return length * length / (8 * kWidestBend * cylinder.radius) >
         kMostTolerances * run._ParamToleranceOnVertices;
}

constexpr int kSectors = 24;             // of the circumference
constexpr double kShortestSlice = 0.25;  // of the length, in radii: about as long as a sector is wide

int GetSector(double u, double v) {
  const double turn = std::atan2(v, u) / (2 * VRKPI) + 0.5;
  return std::min(static_cast<int>(turn * kSectors), kSectors - 1);
}

// Where the axis is moved across, the wall is moved as far in the direction of its normal. The moves are a
// polynomial of the place along the axis: with the radius that makes 5 unknowns for a line, 7 for an arc.
// Points beside one another err alike, so that only the means of patches count as independent measurements.
class WallFit {
 public:
  static constexpr int kLine = 5, kArc = 7;

  WallFit(std::span<const VRKMathPoint> points, const CylinderValues& cylinder) {
    struct Patch {
      Eigen::Matrix<double, kArc, 1> row = Eigen::Matrix<double, kArc, 1>::Zero();
      double height = 0, nbPoints = 0;
    };
    std::map<std::pair<int, int>, Patch> patches;  // by slice and sector
    const VRKMathPlane across(cylinder.point, cylinder.axis);
    for (const VRKMathPoint& p : points) {
      double u = 0, v = 0;
      across.Project(p, u, v);
      const double distance = std::hypot(u, v), x = u / distance, y = v / distance;
      const double z = Dot(p - cylinder.point, cylinder.axis) / cylinder.radius;
      Patch& patch = patches[{static_cast<int>(std::floor(z / kShortestSlice)), GetSector(u, v)}];
      patch.row += Eigen::Matrix<double, kArc, 1>{1, x, y, z * x, z * y, z * z * x, z * z * y};
      patch.height += distance / cylinder.radius - 1;
      ++patch.nbPoints;
    }
    for (const auto& [place, patch] : patches) {
      const Eigen::Matrix<double, kArc, 1> row = patch.row / patch.nbPoints;
      const double height = patch.height / patch.nbPoints;
      m_Matrix += row * row.transpose();
      m_Right += height * row;
      m_Squares += height * height;
    }
    m_NbPatches = static_cast<int>(patches.size());
  }

  Eigen::VectorXd Solve(int size) const {
    return m_Matrix.topLeftCorner(size, size).ldlt().solve(m_Right.head(size));
  }
  // The mean square that each of its further unknowns takes away from the line, in those that the arc leaves
  // to each measurement: about 1 when the wall is straight (Fisher's ratio).
  double GetGain(const Eigen::VectorXd& line, const Eigen::VectorXd& arc) const {
    const double ofLine = GetSquares(line), ofArc = GetSquares(arc);
    return (ofLine - ofArc) / (kArc - kLine) * (m_NbPatches - kArc) / ofArc;
  }

 private:
  double GetSquares(const Eigen::VectorXd& solution) const {  // that remain
    return m_Squares - solution.dot(m_Right.head(solution.size()));
  }

  Eigen::Matrix<double, kArc, kArc> m_Matrix = Eigen::Matrix<double, kArc, kArc>::Zero();
  Eigen::Matrix<double, kArc, 1> m_Right = Eigen::Matrix<double, kArc, 1>::Zero();
  double m_Squares = 0;
  int m_NbPatches = 0;
};

bool AreRatherOfArc(std::span<const VRKMathPoint> points, const CylinderValues& cylinder) {
  constexpr double kSignificant = 10;
  const WallFit fit(points, cylinder);
  const Eigen::VectorXd line = fit.Solve(WallFit::kLine), arc = fit.Solve(WallFit::kArc);
  const double curvature = 2 * arc.tail<2>().norm();  // 1 when the bend is as wide as the pipe
  return curvature * kWidestBend > 1 && fit.GetGain(line, arc) > kSignificant;
}

}  // namespace

bool IsPieceOfBend(const CloudDetection& run, std::span<const int> points, const CylinderValues& cylinder) {
  const AxialExtent extent = GetAxialExtent(run, points, cylinder);
  if (points.empty() || IsTooLong(run, extent.GetLength(), cylinder)) return false;
  if (AreRatherOfArc(GetPositions(run, points), cylinder)) return true;
  // Towards the ends only both sides of the bend are still near the cylinder, and these look straight.
  std::vector<int> middle(points.begin(), points.end());
  std::erase_if(middle, [&](int point) {
    return std::abs(GetPlaceAlong(run, point, cylinder) - (extent.low + extent.high) / 2) >
           extent.GetLength() / 4;
  });
  return AreRatherOfArc(GetPositions(run, middle), cylinder);
}

std::vector<int> CutTails(const CloudDetection& run, std::vector<int>& region,
                          const CylinderValues& cylinder) {
  constexpr int kMostSlices = 1000;
  constexpr double kEnoughPoints = 100;
  constexpr double kEnough = 0.5;
  const VRKMathPlane across(cylinder.point, cylinder.axis);
  const AxialExtent extent = GetAxialExtent(run, region, cylinder);
  const double sliceLength = std::max(
      kShortestSlice * cylinder.radius,
      extent.GetLength() * std::max(1.0 / kMostSlices, kEnoughPoints / static_cast<double>(region.size())));
  const auto getSlice = [&](int point) {
    return static_cast<std::size_t>((GetPlaceAlong(run, point, cylinder) - extent.low) / sliceLength);
  };
  std::vector<std::bitset<kSectors>> isSeen(static_cast<std::size_t>(extent.GetLength() / sliceLength) + 1);
  for (const int point : region) {
    double u = 0, v = 0;
    across.Project(run._Points[point], u, v);
    isSeen[getSlice(point)].set(GetSector(u, v));
  }
  std::vector<double> counts;
  for (const auto& sectors : isSeen) counts.push_back(static_cast<double>(sectors.count()));
  const double enough = kEnough * GetMedian(std::move(counts));
  const auto isWhole = [&](const auto& sectors) { return static_cast<double>(sectors.count()) >= enough; };
  const std::size_t first = std::find_if(isSeen.begin(), isSeen.end(), isWhole) - isSeen.begin();
  const std::size_t end = isSeen.rend() - std::find_if(isSeen.rbegin(), isSeen.rend(), isWhole);
  const auto tails = std::stable_partition(region.begin(), region.end(), [&](int point) {
    const std::size_t slice = getSlice(point);
    return slice >= first && slice < end;
  });
  const std::vector<int> cut(tails, region.end());
  region.erase(tails, region.end());
  return cut;
}
