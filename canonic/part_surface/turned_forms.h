#pragma once

#include <span>

#include "kernels/canonic_form.h"
#include "part_surface/flat_face_border.h"

// The circle of a cone or cylinder in the plane of a flat face, whose normal is the axis.
struct FaceCircle {
  VRKMathPoint centre;
  VRKMathVector normal;
  double radius = 0;  // negative where the face lies outside of it
  double turn = 0;    // from facet to facet, radians
  double off = 0;     // by which vertices may be off the form

  double GetDepth(const VRKMathPoint& p) const { return Dot(centre - p, normal); }  // below the face
  double GetDistanceFromAxis(const VRKMathPoint& p) const { return Cross(p - centre, normal).Norm(); }
  double GetDepthOfFacets() const { return (1 - std::cos(turn / 2)) * std::abs(radius); }
  // How far it is from point to point round the axis.
  double GetWayRound(const VRKMathPoint& p, const VRKMathPoint& q) const;

  // By how much the radius grows per depth, where all points stand on one cone or cylinder.
  std::optional<double> MeasureTaper(std::span<const VRKMathPoint> points) const;
  // With that taper, between the ends of the points. Nothing for a cone whose radii differ by less than
  // facets lie inside: a few triangles that are turned make one of any cylinder.
  CanonicForm GetForm(double taper, std::span<const VRKMathPoint> points) const;
};

// By the vertices of the folding sides, where all of them stand on it.
std::optional<FaceCircle> FindCircleOfVertices(const std::vector<Fold>& folds, const VRKMathVector& normal,
                                               double off);
// By where the facets at the folds face. Needles on the border may have moved a few.
std::optional<FaceCircle> FitCircleOfFacets(const std::vector<Fold>& folds, const VRKMathVector& normal,
                                            double off);

// The cone or cylinder on such a circle of which some whole facets are left.
class FacetedForm {
 public:
  FacetedForm(const VRKIPolyMesh& mesh, const std::vector<Fold>& folds, const FaceCircle& circle);

  double GetTaper() const { return m_Slope / m_Shrinkage; }
  // Nothing of it lies outside of the form, or deeper inside than the middle of a whole facet. A flat beside
  // the facets has its corners on the form, too.
  bool HasFacet(int triangle) const;

 private:
  double MeasureSlope(const std::vector<Fold>& folds) const;
  bool IsWithin(const VRKMathPoint& p) const;

  const VRKIPolyMesh& m_Mesh;
  const FaceCircle m_Circle;
  const double m_Shrinkage;  // of facets towards the axis
  const double m_Slope;      // by which these move outwards per depth below the face
};
