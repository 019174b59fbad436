#pragma once

#include <vector>

#include "VRKPolyCanonicFastRecognizeOper.h"
#include "kernels/canonic_oper_data.h"

// What the recognisers of one surface share: its vertices with their normals, and the tests that accept a
// form.
class FastSurface {
 public:
  struct Vertex {
    VRKMathPoint position;
    // Of the triangles there that are at least as high as Exact: the normals of others are rounding noise,
    // and one folded over spoils the sum. Zero without such a triangle, save on a mesh that has none at all.
    VRKMathVector normal;
  };

  FastSurface(const VRKIPolySurface& surface, const VRKPolyFastRecognizeTolerances& tolerances);

  const std::vector<Vertex>& GetVertices() const { return m_Vertices; }
  std::vector<VRKMathPoint> GetPositions() const;
  const VRKIPolySurface& GetSurface() const { return m_Surface; }
  const VRKPolyFastRecognizeTolerances& GetTolerances() const { return m_Tolerances; }
  const VRKMathPoint& GetCentroid() const { return m_Centroid; }
  double GetDiagonal() const { return m_Diagonal; }
  bool HasNormals() const;  // false for points, and for triangles without area: they are no form
  // A radius of twice the surface's extent or more says that it is flat.
  bool IsRadiusPlausible(double radius) const { return radius < 2 * m_Diagonal; }

  // Every vertex within Exact, every normal aligned, every triangle's inner point within Sag: stops at the
  // first failure.
  template <class Distance, class IsAligned>
  bool IsAccepted(Distance&& distance, IsAligned&& isAligned) const {
    return AreVerticesAccepted(distance, isAligned) && AreTrianglesWithin(distance);
  }
  template <class Distance, class IsAligned>
  bool AreVerticesAccepted(Distance&& distance, IsAligned&& isAligned) const {
    for (const Vertex& v : m_Vertices)
      if (!(distance(v.position) <= m_Tolerances.Exact)) return false;
    for (const Vertex& v : m_Vertices)
      if (v.normal != VRKMathVector{} && !isAligned(v)) return false;
    return true;
  }
  template <class Distance>
  bool AreTrianglesWithin(Distance&& distance) const {
    return AreTrianglesWithin(distance, [](int) { return false; });
  }
  // Triangles for which isFlat answers true are measured flat even where the others are interpolated.
  template <class Distance, class IsFlat>
  bool AreTrianglesWithin(Distance&& distance, IsFlat&& isFlat) const {
    const VRKPolyCanonicOperData flat(&m_Surface, false), curved(&m_Surface, true);
    VRKMathPoint inner;
    for (const int t : m_Surface.GetTriangleIterator()) {
      (m_Tolerances.UseUVInterpolation && !isFlat(t) ? curved : flat).GetTriangleCenter(t, inner);
      if (!(distance(inner) <= m_Tolerances.Sag)) return false;
    }
    return true;
  }
  // A normal may point to either side of the form.
  bool IsParallel(const VRKMathVector& normal, const VRKMathVector& expected) const {
    return std::abs(std::abs(Dot(normal, expected)) - 1) <= m_Tolerances.Align;
  }

 private:
  const VRKIPolySurface& m_Surface;
  const VRKPolyFastRecognizeTolerances& m_Tolerances;
  std::vector<Vertex> m_Vertices;
  VRKMathPoint m_Centroid;
  double m_Diagonal = 0;
};

// From this number of vertices on a candidate that fails a test is refitted once: host-made normals are
// inexact at trimmed borders.
inline constexpr std::size_t kSmallestRefit = 10;

// True when the whole surface is the form, which is then written.
bool RecognizePlane(const FastSurface& surface, VRKPolyGeometricForm& form);
bool RecognizeCylinder(const FastSurface& surface, VRKPolyGeometricForm& form);
bool RecognizeCone(const FastSurface& surface, VRKPolyGeometricForm& form);
bool RecognizeSphere(const FastSurface& surface, VRKPolyGeometricForm& form);
bool RecognizeTorus(const FastSurface& surface, VRKPolyGeometricForm& form);
