#pragma once

#include <array>
#include <memory>
#include <mutex>
#include <span>
#include <vector>

#include "math/vector.h"

struct FitPlaces;  // kernels/fit_places.h

// A point set prepared for many fits. Fits work in the coordinates p′ = (p − centre) · scale, in which the
// points fill a box of diagonal 30 round the origin, so that their accuracy depends neither on size nor on
// place.
//
// All residuals are polynomials in a point's coordinates, of degree 2, for tori 4. So their sum of squares
// over any number of points follows from their values at a few fixed places: 10, or 35. Finding the weights
// costs one pass over the points, the fits after it do not depend on their number.
class FitPoints {
 public:
  explicit FitPoints(std::span<const VRKMathPoint> points);  // borrowed
  // A set that grows: `points` begins with those of `known`. Weights found for these are taken over, so that
  // the first fit costs a pass over the further points alone.
  FitPoints(const FitPoints& known, std::span<const VRKMathPoint> points);
  ~FitPoints();

  std::span<const VRKMathPoint> GetPoints() const { return m_Points; }
  const VRKMathPoint& GetCentre() const { return m_Centre; }
  double GetScale() const { return m_Scale; }
  bool IsFinite() const { return m_IsFinite; }  // no coordinate is infinite or not a number
  VRKMathPoint Transform(const VRKMathPoint& p) const { return VRKMathPoint{} + (p - m_Centre) * m_Scale; }
  std::vector<VRKMathPoint> GetSample() const;  // at most 1000 points, transformed
  const FitPlaces& GetPlaces(int degree) const;  // 2 or 4; made at the first call, from any thread

 private:
  void SetFrame();
  const FitPlaces* FindPlaces(int degree) const;  // null before the first call of GetPlaces
  FitPlaces MakePlaces(int degree) const;
  FitPlaces ExtendPlaces(const FitPlaces& known, std::size_t nbKnown, int degree) const;

  std::span<const VRKMathPoint> m_Points;
  VRKMathPoint m_Centre;
  double m_Scale = 1;
  bool m_IsFinite = true;
  mutable std::mutex m_Mutex;
  mutable std::array<std::unique_ptr<const FitPlaces>, 2> m_Places;  // for degree 2 and 4
};
