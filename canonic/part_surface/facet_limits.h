#pragma once

#include <unordered_map>

#include "kernels/canonic_form.h"
#include "mesh/mesh.h"

// Which triangles may be facets of a form, whole or cut. Constructive modellers facet a body first and then
// cut it, so that corners on a cut lie on the facets, inside the form. Triangles that are known to belong to
// the form tell how deep inside it its facets run, and how far they lean.
//
//   FacetLimits limits(mesh, form, rounding);
//   for (const int t : patch) limits.Learn(t);
//   if (limits.Allow(other)) …
class FacetLimits {
 public:
  // The mesh is borrowed. The rounding is the distance by which a corner on the form may be off it.
  FacetLimits(const VRKIPolyMesh& mesh, const CanonicForm& form, double rounding)
      : m_Mesh(mesh), m_Form(form), m_Rounding(rounding) {}

  // Widens the limits by a triangle of the form's own, as far as its corners lie on the form.
  void Learn(int triangle);
  // None is allowed before one was learnt from. By one thread at a time.
  bool Allow(int triangle) const;

 private:
  using Corners = std::array<VRKMathPoint, 3>;
  struct Heights {
    double lowest = 0, highest = 0;  // the lowest of a cone per radius, with which its facets get deeper
  };
  // From the form's normal at a corner, degrees: towards the axis or along it, and round it. All round a
  // sphere.
  struct Lean {
    double along = 0, round = 0;
  };
  double GetWidth(const VRKMathPoint& p) const;  // of a cone beside that point; 1 for other forms
  Lean GetLean(const Corners& corners, const VRKMathPoint& corner) const;
  // By which the rounding of the corners may turn the triangle, or the form's normal beside its axis.
  double GetTilt(const Corners& corners) const;
  void LearnWidestOfBall(const Corners& corners);
  bool IsWithin(const Corners& corners) const;
  bool IsOnForm(const VRKMathPoint& p) const { return GetDistance(m_Form, p) <= m_Rounding; }
  bool GoesOnElsewhere(int triangle, int vertex) const;
  bool LiesOnWholeFacet(int triangle) const;
  bool HasWholeFacet(const VRKRawCollint& vertices) const;

  const VRKIPolyMesh& m_Mesh;
  const CanonicForm m_Form;
  const double m_Rounding;
  Heights m_Heights;
  Lean m_Lean;
  // Of triangles that were asked about, and all others on their flat facets: there may be thousands on each.
  mutable std::unordered_map<int, bool> m_LiesOnWhole;
};
