#include "cloud_primitives/flat_faces.h"

#include <array>

#include "kernels/median.h"

namespace {

// A face as it is seen along the axis: the mean line of its points.
class Face {
 public:
  void Fit(std::span<const VRKMathPoint2D> points, const std::vector<char>& faceOf, int face) {
    VRKMathVector2D sum;
    double count = 0;
    for (std::size_t i = 0; i < points.size(); ++i)
      if (faceOf[i] == face) {
        sum = sum + (points[i] - VRKMathPoint2D{});
        ++count;
      }
    if (count == 0) return;
    m_Centre = VRKMathPoint2D{} + sum / count;
    double xx = 0, xy = 0, yy = 0;
    for (std::size_t i = 0; i < points.size(); ++i)
      if (faceOf[i] == face) {
        const VRKMathVector2D v = points[i] - m_Centre;
        xx += v.x * v.x;
        xy += v.x * v.y;
        yy += v.y * v.y;
      }
    const double angle = std::atan2(2 * xy, xx - yy) / 2;
    m_Normal = {-std::sin(angle), std::cos(angle)};
  }
  double GetDistance(const VRKMathPoint2D& p) const {
    const VRKMathVector2D v = p - m_Centre;
    return std::abs(v.x * m_Normal.x + v.y * m_Normal.y);
  }

 private:
  VRKMathPoint2D m_Centre;
  VRKMathVector2D m_Normal;
};

// Seen along the axis, with the middle of the region on the first coordinate's side.
std::vector<VRKMathPoint2D> GetSection(std::span<const VRKMathPoint> points, const CylinderValues& cylinder) {
  VRKMathVector outwards;
  for (const VRKMathPoint& p : points) outwards += p - cylinder.point;
  outwards = (outwards - Dot(outwards, cylinder.axis) * cylinder.axis).Normalized();
  const VRKMathVector side = Cross(cylinder.axis, outwards);
  std::vector<VRKMathPoint2D> section;
  for (const VRKMathPoint& p : points)
    section.push_back({Dot(p - cylinder.point, outwards), Dot(p - cylinder.point, side)});
  return section;
}

}  // namespace

// The points are parted at the middle of the region, and then given to the nearer face again and again (Lloyd
// 1982).
bool AreRatherOfFlatFaces(std::span<const VRKMathPoint> points, const CylinderValues& cylinder) {
  constexpr int kNbRounds = 10;
  constexpr double kClearly = 0.9;  // a pipe lies nearer than this share of the distance from the faces
  const std::vector<VRKMathPoint2D> section = GetSection(points, cylinder);
  std::vector<char> faceOf(section.size());
  std::vector<double> fromFaces(section.size()), fromCylinder;
  for (std::size_t i = 0; i < section.size(); ++i) faceOf[i] = section[i].y > 0;
  std::array<Face, 2> faces;
  for (int round = 0; round < kNbRounds; ++round) {
    for (int face = 0; face < 2; ++face) faces[face].Fit(section, faceOf, face);
    for (std::size_t i = 0; i < section.size(); ++i) {
      const double first = faces[0].GetDistance(section[i]), second = faces[1].GetDistance(section[i]);
      faceOf[i] = second < first;
      fromFaces[i] = std::min(first, second);
    }
  }
  for (const VRKMathPoint& p : points) fromCylinder.push_back(GetDistance(cylinder, p));
  return GetMedian(std::move(fromCylinder)) > kClearly * GetMedian(std::move(fromFaces));
}
