#pragma once

#include <array>
#include <cmath>

#include "joining/height_range.h"
#include "math/vector.h"

// A triangle that seen from above is a line, or nearly one, by the share of that line: 0 at its start, 1 at
// its end.
class UprightTriangle {
 public:
  // Times the reach: what rises less above its foot may be a sliver of steep ground.
  static constexpr double kLowest = 4;

  explicit UprightTriangle(const std::array<VRKMathPoint, 3>& corners) {
    double longest = -1;  // squared
    for (int k = 0; k < 3; ++k) {
      const VRKMathPoint &a = corners[k], &b = corners[(k + 1) % 3];
      const double x = b.x - a.x, y = b.y - a.y, square = x * x + y * y;
      if (square <= longest) continue;
      longest = square;
      m_Start = a;
      m_End = b;
      m_Between = corners[(k + 2) % 3];
      m_First = k;
    }
    m_Share = GetShare(m_Between);
  }

  const VRKMathPoint& GetStart() const { return m_Start; }
  const VRKMathPoint& GetEnd() const { return m_End; }
  // The corner (0, 1 or 2) at the start; that at the end follows it.
  int GetFirstCorner() const { return m_First; }
  int GetCornerBetween() const { return (m_First + 2) % 3; }
  double GetWidth() const {
    const double x = m_End.x - m_Start.x, y = m_End.y - m_Start.y, length = std::sqrt(x * x + y * y);
    return length > 0 ? std::abs(x * (m_Between.y - m_Start.y) - y * (m_Between.x - m_Start.x)) / length : 0;
  }
  double GetRise() const {  // from the line to the corner between its ends, or back
    const HeightRange heights = GetHeights(m_Share);
    return heights.high - heights.low;
  }
  // Whether the corner between the ends stands at one of them.
  bool HasUprightSide(double apart) const {
    const auto areOne = [&](const VRKMathPoint& p, const VRKMathPoint& q) {
      return std::hypot(p.x - q.x, p.y - q.y) <= apart;
    };
    return areOne(m_Between, m_Start) || areOne(m_Between, m_End) || areOne(m_Start, m_End);
  }

  double GetShare(const VRKMathPoint& p) const {  // kept within the triangle
    const double x = m_End.x - m_Start.x, y = m_End.y - m_Start.y, square = x * x + y * y;
    return square > 0 ? std::clamp(((p.x - m_Start.x) * x + (p.y - m_Start.y) * y) / square, 0.0, 1.0) : 0;
  }
  HeightRange GetHeights(double share) const {
    HeightRange heights;
    heights.Add(std::lerp(m_Start.z, m_End.z, share));
    if (share < m_Share)
      heights.Add(std::lerp(m_Start.z, m_Between.z, share / m_Share));
    else if (share > m_Share)
      heights.Add(std::lerp(m_End.z, m_Between.z, (1 - share) / (1 - m_Share)));
    else
      heights.Add(m_Between.z);
    return heights;
  }

 private:
  VRKMathPoint m_Start, m_End, m_Between;
  int m_First = 0;
  double m_Share;  // of the corner between them
};
