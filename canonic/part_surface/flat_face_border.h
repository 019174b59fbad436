#pragma once

#include <optional>
#include <vector>

#include "mesh/mesh.h"

// A side of a flat face, and the facet beyond it.
struct FaceSide {
  VRKMathPoint start, end;
  VRKMathVector outwards;  // in the plane of the face, across the side
  int beyond = 0;          // a triangle of the facet; 0 on the border of the mesh
  double tilt = 0;         // by which rounding may turn that triangle, radians
  // Of the facet from upright, radians; positive where it moves outwards below the face. None where the face
  // goes on.
  std::optional<double> lean = {};

  double GetLength() const { return start.DistanceTo(end); }
};

// Each loop of the border in its order. What lies on one line is one side, whatever vertices stand there.
// The rounding is the distance by which vertices may be off their place.
std::vector<std::vector<FaceSide>> GetSidesOfFace(const VRKIPolyMesh& mesh, const VRKRawCollint& face,
                                                  const VRKMathVector& normal, double rounding);

// Where two facets of a cone or cylinder may meet at the flat face. The sides are those of the loop.
struct Fold {
  const FaceSide *before, *after;
  double turn = 0;  // radians

  const VRKMathPoint& GetPlace() const { return before->end; }
  double GetLength() const { return std::min(before->GetLength(), after->GetLength()); }
  double GetLean() const { return (*before->lean + *after->lean) / 2; }
  double GetDifferenceOfLeans() const { return std::abs(*before->lean - *after->lean); }
  double GetTilt() const { return before->tilt + after->tilt; }
};

// Those that turn as the facets of a round do, and lean otherwise by no more than that.
std::vector<Fold> GetFolds(const std::vector<FaceSide>& loop);

// Whole facets of one cone or cylinder lean and turn alike, but for this; radians.
inline constexpr double kAlikeFacets = 0.02;
std::vector<std::vector<Fold>> GroupAlikeFolds(const std::vector<Fold>& folds);
