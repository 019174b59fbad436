/*
 * Stores an open or closed polyline as points numbered from 1, with 0 standing for no vertex.
 * Closing a curve only sets a flag: stepping past the last vertex then leads back to the first,
 * and no point is repeated. Reads with an unknown number give 0, the origin or a zero vector.
 */
#pragma once

#include <vector>

#include "../math/box.h"
#include "number_iterator.h"

class VRKIPolyCurve;
struct VRKCurveVertices {
  // Declared only, since VRKIPolyCurve is still incomplete here; the body follows the class, where
  // GetNbVertices is known.
  static int Last(const VRKIPolyCurve& curve);
  static bool IsAlive(const VRKIPolyCurve&, int) { return true; }
};
using VRKIPolyCurveVertexIterator = VRKNumberIterator<VRKIPolyCurve, VRKCurveVertices>;

// A polyline with its own points, numbered 1, 2, 3 … along it; each vertex once, also on a closed curve.
class VRKIPolyCurve {
 public:
  int AppendVertex(const VRKMathPoint& p) {
    m_Points.push_back(p);
    return GetNbVertices();
  }
  void SetClosed(bool closed) { m_IsClosed = closed; }
  void SetTangent(int v, const VRKMathVector& t) {
    if (!IsVertex(v)) return;
    // New places hold zero vectors. Vertices appended later have no entry until the next call, and
    // GetTangent gives them a zero vector too.
    m_Tangents.resize(m_Points.size());
    m_Tangents[v - 1] = t;
  }

  int GetNbVertices() const { return static_cast<int>(m_Points.size()); }
  int GetFirstVertex() const { return m_Points.empty() ? 0 : 1; }  // 0 when empty
  int GetLastVertex() const { return GetNbVertices(); }
  // 0 = none; a closed curve goes round.
  int GetNextVertex(int v) const {
    // With 3 vertices, 3 leads to 1 on a closed curve and to 0 on an open one.
    return !IsVertex(v) ? 0 : v < GetNbVertices() ? v + 1 : m_IsClosed ? 1 : 0;
  }
  int GetPreviousVertex(int v) const {
    return !IsVertex(v) ? 0 : v > 1 ? v - 1 : m_IsClosed ? GetNbVertices() : 0;
  }
  bool IsClosed() const { return m_IsClosed; }
  VRKMathPoint GetVertexPosition(int v) const { return IsVertex(v) ? m_Points[v - 1] : VRKMathPoint{}; }
  bool HasTangents() const { return !m_Tangents.empty(); }
  VRKMathVector GetTangent(int v) const {
    return v > 0 && v <= static_cast<int>(m_Tangents.size()) ? m_Tangents[v - 1] : VRKMathVector{};
  }
  VRKIPolyCurveVertexIterator GetVertexIterator() const { return VRKIPolyCurveVertexIterator(*this); }
  VRKMathBox GetBoundingBox() const {
    VRKMathBox box;
    for (const VRKMathPoint& p : m_Points) box.AddInside(p);
    return box;
  }

 private:
  bool IsVertex(int v) const { return v > 0 && v <= GetNbVertices(); }

  std::vector<VRKMathPoint> m_Points;
  std::vector<VRKMathVector> m_Tangents;  // empty, or one per vertex
  bool m_IsClosed = false;
};
using VRKPolyLine = VRKIPolyCurve;

inline int VRKCurveVertices::Last(const VRKIPolyCurve& curve) {
  return curve.GetNbVertices();
}
