#include "cloud_primitives/bend_pieces.h"

namespace {

constexpr double kWidestBend = 10;  // in radii of the pipe

// Far from the ends of such a piece the arc has left the cylinder by many tolerances.
bool IsTooLong(const CloudDetection& run, double length, const CylinderValues& cylinder) {
  constexpr double kMostTolerances = 16;
  return length * length / (8 * kWidestBend * cylinder.radius) >
         kMostTolerances * run._ParamToleranceOnVertices;
}

// Where the axis is moved across, the wall is moved as far in the direction of its normal. The moves are a
// polynomial of the place along the axis: with the radius that makes 5 unknowns for a line, 7 for an arc.
class WallFit {
 public:
  static constexpr int kLine = 5, kArc = 7;

  WallFit(std::span<const VRKMathPoint> points, const CylinderValues& cylinder) {
    const VRKMathPlane across(cylinder.point, cylinder.axis);
    for (const VRKMathPoint& p : points) {
      double u = 0, v = 0;
      across.Project(p, u, v);
      const double distance = std::hypot(u, v), x = u / distance, y = v / distance;
      const double z = Dot(p - cylinder.point, cylinder.axis) / cylinder.radius;
      const Eigen::Matrix<double, kArc, 1> row{1, x, y, z * x, z * y, z * z * x, z * z * y};
      const double height = distance / cylinder.radius - 1;
      m_Matrix += row * row.transpose();
      m_Right += height * row;
      m_Squares += height * height;
    }
  }

  Eigen::VectorXd Solve(int size) const {
    return m_Matrix.topLeftCorner(size, size).ldlt().solve(m_Right.head(size));
  }
  double GetSquares(const Eigen::VectorXd& solution) const {  // that remain
    return m_Squares - solution.dot(m_Right.head(solution.size()));
  }

 private:
  Eigen::Matrix<double, kArc, kArc> m_Matrix = Eigen::Matrix<double, kArc, kArc>::Zero();
  Eigen::Matrix<double, kArc, 1> m_Right = Eigen::Matrix<double, kArc, 1>::Zero();
  double m_Squares = 0;
};

}  // namespace

bool IsPieceOfBend(const CloudDetection& run, std::span<const int> region, const CylinderValues& cylinder) {
  constexpr double kClearlyNearer = 0.9;
  if (region.empty() || IsTooLong(run, GetAxialExtent(run, region, cylinder).GetLength(), cylinder))
    return false;
  const WallFit fit(GetPositions(run, region), cylinder);
  const Eigen::VectorXd line = fit.Solve(WallFit::kLine), arc = fit.Solve(WallFit::kArc);
  const double curvature = 2 * arc.tail<2>().norm();  // 1 when the bend is as wide as the pipe
  return curvature * kWidestBend > 1 &&
         fit.GetSquares(arc) < kClearlyNearer * kClearlyNearer * fit.GetSquares(line);
}
