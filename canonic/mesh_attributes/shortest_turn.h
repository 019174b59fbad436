#pragma once

#include "math/vector.h"

// Turns directions with the unit normal `from` onto the unit normal `to`, the shortest way (Rodrigues'
// rotation). Parallel normals leave them as they are.
class ShortestTurn {
 public:
  ShortestTurn(const VRKMathVector& from, const VRKMathVector& to, double parallelSine = 1e-9)
      : m_SineTimesAxis(Cross(from, to)), m_Cosine(Dot(from, to)) {
    const double squareSine = m_SineTimesAxis.SquareNorm();
    m_IsNeeded = squareSine >= parallelSine * parallelSine;
    m_Share = m_IsNeeded ? (1 - m_Cosine) / squareSine : 0;
  }

  VRKMathVector operator()(const VRKMathVector& d) const {
    if (!m_IsNeeded) return d;
    return m_Cosine * d + Cross(m_SineTimesAxis, d) + m_Share * Dot(m_SineTimesAxis, d) * m_SineTimesAxis;
  }

 private:
  VRKMathVector m_SineTimesAxis;
  double m_Cosine, m_Share;
  bool m_IsNeeded;
};
