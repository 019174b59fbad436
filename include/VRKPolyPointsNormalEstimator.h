#pragma once

#include <span>
#include <vector>

#include "../host/math/vector.h"
#include "../host/system/export.h"
#include "../host/system/status.h"

#pragma push_macro("None")  // Xlib.h defines it
#undef None

// Computes a unit normal for each point of a cloud and turns neighbouring normals to the same side.
//
//   VRKPolyPointsNormalEstimator estimator(points);
//   estimator.Run(VRKPolyPointsNormalEstimator::PCA, VRKPolyPointsNormalEstimator::MST);
//   for (const VRKMathVector& normal : estimator.GetNormals()) …
//
// Each connected part of the cloud gets a side of its own: that of its first point, which is arbitrary. Both
// methods keep to it across right angles, only RANSAC surely does so across sharper edges.
// Points count from 0 and are borrowed.
class VRK_EXPORT VRKPolyPointsNormalEstimator {
 public:
  enum NormalEstimationMethod {
    PCA = 0,    // across the plane that lies nearest to the 10 nearest points
    RANSAC = 1  // of planes in small cubes, to 5 units: normals keep their direction up to sharp edges
  };
  enum NormalReorientationMethod {
    None = 0,
    MST = 1,  // from point to point along the tree of least turning (Hoppe et al. 1992)
    BFS = 2   // from the points that are done to the neighbour whose normal turns least
  };

  explicit VRKPolyPointsNormalEstimator(std::span<const VRKMathPoint> iPoints) : _Points(iPoints) {}

  // 0, or E_FAIL for an unknown method.
  HRESULT Run(NormalEstimationMethod iMethod, NormalReorientationMethod iReorientation);

  // Empty before a run. Zero where no normal could be computed: a coordinate is not a number, or more points
  // than a neighbourhood holds lie at one place.
  std::span<const VRKMathVector> GetNormals() const { return _Normals; }
  // False, with a zero normal, before a run and for a point that does not exist too.
  bool GetNormal(int iPoint, VRKMathVector& oNormal) const;
  bool NormalIsComputed(int iPoint) const;

 private:
  std::span<const VRKMathPoint> _Points;
  std::vector<VRKMathVector> _Normals;
};

#pragma pop_macro("None")
