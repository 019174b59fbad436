#pragma once

#include <span>

#include "../host/math/vector.h"
#include "../host/system/export.h"
#include "../host/system/raw_coll.h"
#include "../host/system/status.h"

// Parts the points of a scan into those of the scanned surfaces, the inliers, and noise beside them.
//
//   VRKPolyDenoisingCloud denoiser(points);
//   denoiser.SetCoeff(3);
//   if (denoiser.Run(VRKPolyDenoisingCloud::ModelBased) != S_OK) …
//   for (int point : denoiser.GetOutliersPoints()) …      // counted from 0
//
// The points are borrowed. One with a coordinate that is not a number is an outlier.
class VRK_EXPORT VRKPolyDenoisingCloud {
 public:
  enum VRKDenoisingMethod {
    // Outliers are farther from their neighbours than the mean by the coefficient times the standard
    // deviation.
    ModelBased = 0,
    // Inliers have more neighbours that count them as neighbours too than the coefficient, or than the mean
    // when that is 0. For clouds of even density.
    Statistical = 1,
    // Inliers have more points around them than the mean. For clouds of even density.
    NeighSphere = 2
  };

  explicit VRKPolyDenoisingCloud(std::span<const VRKMathPoint> iPoints) : _Points(iPoints) {}

  // 0 at first, with which ModelBased rejects all points beyond the mean, four in ten of a scan. 3 suits
  // scans.
  void SetCoeff(double iCoeff) { _Coeff = iCoeff; }
  // 0, or E_FAIL for fewer than 3 points. A further run appends its result to the lists.
  HRESULT Run(VRKDenoisingMethod iMethod);

  const VRKRawCollint& GetInliersPoints() const { return _InliersPoints; }
  const VRKRawCollint& GetOutliersPoints() const { return _OutliersPoints; }

 private:
  std::span<const VRKMathPoint> _Points;
  double _Coeff = 0;
  VRKRawCollint _InliersPoints, _OutliersPoints;
};
