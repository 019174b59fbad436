#pragma once

#include <vector>

#include "VRKPolyCanonicFastRecognizeOper.h"
#include "kernels/canonic_form.h"
#include "part_surface/exactness.h"

// What the recognisers of one surface share: its vertices with their normals, and the tests that accept a
// form.
class FastSurface {
 public:
  struct Vertex {
    VRKMathPoint position;
    // Given, on the side of the triangles, or made of those triangles there that are at least as high as
    // Exact: the normals of others are rounding noise, and one folded over spoils the sum. Zero without such
    // a triangle, save on a mesh that has none.
    VRKMathVector normal;
    bool isNormalGiven;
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

  // Whether a cylinder, cone, sphere or torus is the surface's form: every vertex lies within Exact of it,
  // every normal agrees with its own and every triangle's inner point lies within Sag.
  bool Accepts(const CanonicForm& candidate) const;
  // Whether every vertex lies on the form up to the rounding of its coordinates.
  bool IsExactlyOn(const CanonicForm& form) const { return IsWithin(kExact * m_Diagonal, form); }

 private:
  bool IsWithin(double tolerance, const CanonicForm& form) const;  // every vertex
  bool CheckVertexNormals(const CanonicForm& form) const;
  bool CheckTriangles(const CanonicForm& form) const;
  bool IsTip(const CanonicForm& form, const VRKMathPoint& p) const;

  const VRKIPolySurface& m_Surface;
  const VRKPolyFastRecognizeTolerances& m_Tolerances;
  std::vector<int> m_SoundTriangles;  // those that normals are made of
  std::vector<Vertex> m_Vertices;
  VRKMathPoint m_Centroid;
  double m_Diagonal = 0;
};

// The form of the whole surface; nothing when it is another one.
//
// From kEnoughVertices on the normals that a mesh made, which are inexact on coarse triangles and at trimmed
// borders, need not be the form's own. A candidate made of them may pass every test and still have radii that
// are a hundredth off: unless the vertices lie exactly on it, it is fitted to them once.
CanonicForm RecognizePlane(const FastSurface& surface);
CanonicForm RecognizeCylinder(const FastSurface& surface);
CanonicForm RecognizeCone(const FastSurface& surface);
CanonicForm RecognizeSphere(const FastSurface& surface);
CanonicForm RecognizeTorus(const FastSurface& surface);
