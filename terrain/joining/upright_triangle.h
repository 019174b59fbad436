#pragma once

#include <array>
#include <cmath>

#include "joining/height_range.h"
#include "math/vector.h"

// A triangle that seen from above is a line, by the place along that line: 0 at its start, 1 at its end.
class UprightTriangle {
 public:
  explicit UprightTriangle(const std::array<VRKMathPoint, 3>& corners) {
    double longest = -1;
    for (int k = 0; k < 3; ++k) {
      const VRKMathPoint &a = corners[k], &b = corners[(k + 1) % 3];
      const double length = std::hypot(b.x - a.x, b.y - a.y);
      if (length <= longest) continue;
      longest = length;
      m_Start = a;
      m_End = b;
      m_Between = corners[(k + 2) % 3];
      m_First = k;
    }
    m_Place = GetPlace(m_Between);
  }

  const VRKMathPoint& GetStart() const { return m_Start; }
  const VRKMathPoint& GetEnd() const { return m_End; }
  // The corner (0, 1 or 2) at the start; that at the end follows it.
  int GetFirstCorner() const { return m_First; }
  bool HasUprightSide() const {
    const auto areOne = [](const VRKMathPoint& p, const VRKMathPoint& q) { return p.x == q.x && p.y == q.y; };
    return areOne(m_Between, m_Start) || areOne(m_Between, m_End) || areOne(m_Start, m_End);
  }

  double GetPlace(const VRKMathPoint& p) const {  // kept within the triangle
    const double x = m_End.x - m_Start.x, y = m_End.y - m_Start.y, square = x * x + y * y;
    return square > 0 ? std::clamp(((p.x - m_Start.x) * x + (p.y - m_Start.y) * y) / square, 0.0, 1.0) : 0;
  }
  HeightRange GetHeights(double place) const {
    HeightRange heights;
    heights.Add(std::lerp(m_Start.z, m_End.z, place));
    if (place < m_Place)
      heights.Add(std::lerp(m_Start.z, m_Between.z, place / m_Place));
    else if (place > m_Place)
      heights.Add(std::lerp(m_End.z, m_Between.z, (1 - place) / (1 - m_Place)));
    else
      heights.Add(m_Between.z);
    return heights;
  }

 private:
  VRKMathPoint m_Start, m_End, m_Between;
  int m_First = 0;
  double m_Place;  // of the corner between them
};
