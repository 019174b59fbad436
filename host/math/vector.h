#pragma once

#include <algorithm>
#include <cmath>
#include <compare>
#include <cstddef>
#include <ostream>
#include <span>
#include <type_traits>

#include "../system/raw_coll.h"
#include "tolerance.h"

// Directions and displacements. Nothing here throws or gives NaN for finite input; a vector without a
// direction (zero, too small to square, not finite) normalises to the zero vector, and its angle with
// anything is 90 degrees, so that it agrees with nothing.
struct VRKMathVector {
  double x = 0, y = 0, z = 0;

  double SquareNorm() const { return x * x + y * y + z * z; }
  double Norm() const { return std::sqrt(SquareNorm()); }
  double Normalize();  // gives back the former length
  VRKMathVector Normalized() const;
  double GetAngleTo(const VRKMathVector& v) const;  // radians, 0 … π
  // 0 ≤ angle < 2π, counter-clockwise seen from the tip of the reference.
  double GetAngleTo(const VRKMathVector& v, const VRKMathVector& reference) const;
  double AngleTo(const VRKMathVector& v) const {
    return GetAngleTo(v) * VRKRadianToDegree;
  }  // degrees, 0 … 180

  VRKMathVector& operator+=(const VRKMathVector& v) { return *this = {x + v.x, y + v.y, z + v.z}; }
  VRKMathVector& operator-=(const VRKMathVector& v) { return *this = {x - v.x, y - v.y, z - v.z}; }
  VRKMathVector& operator*=(double s) { return *this = {x * s, y * s, z * s}; }
  VRKMathVector& operator/=(double s) { return *this = {x / s, y / s, z / s}; }
  auto operator<=>(const VRKMathVector&) const = default;
};

inline VRKMathVector operator+(VRKMathVector a, const VRKMathVector& b) {
  return a += b;
}
inline VRKMathVector operator-(VRKMathVector a, const VRKMathVector& b) {
  return a -= b;
}
inline VRKMathVector operator-(const VRKMathVector& a) {
  return {-a.x, -a.y, -a.z};
}
inline VRKMathVector operator*(VRKMathVector a, double s) {
  return a *= s;
}
inline VRKMathVector operator*(double s, VRKMathVector a) {
  return a *= s;
}
inline VRKMathVector operator/(VRKMathVector a, double s) {
  return a /= s;
}
inline double Dot(const VRKMathVector& a, const VRKMathVector& b) {
  return a.x * b.x + a.y * b.y + a.z * b.z;
}
inline VRKMathVector Cross(const VRKMathVector& a, const VRKMathVector& b) {
  return {a.y * b.z - a.z * b.y, a.z * b.x - a.x * b.z, a.x * b.y - a.y * b.x};
}
inline std::ostream& operator<<(std::ostream& out, const VRKMathVector& v) {
  return out << v.x << ' ' << v.y << ' ' << v.z;
}

// A position, in model units. Compares exactly: x, then y, then z.
struct VRKMathPoint {
  double x = 0, y = 0, z = 0;

  double SquareDistanceTo(const VRKMathPoint& p) const;
  double DistanceTo(const VRKMathPoint& p) const { return std::sqrt(SquareDistanceTo(p)); }
  bool IsFinite() const { return std::isfinite(x) && std::isfinite(y) && std::isfinite(z); }

  VRKMathPoint& operator+=(const VRKMathVector& v) { return *this = {x + v.x, y + v.y, z + v.z}; }
  VRKMathPoint& operator-=(const VRKMathVector& v) { return *this = {x - v.x, y - v.y, z - v.z}; }
  auto operator<=>(const VRKMathPoint&) const = default;
};

inline VRKMathVector operator-(const VRKMathPoint& a, const VRKMathPoint& b) {
  return {a.x - b.x, a.y - b.y, a.z - b.z};
}
inline VRKMathPoint operator+(VRKMathPoint p, const VRKMathVector& v) {
  return p += v;
}
inline VRKMathPoint operator-(VRKMathPoint p, const VRKMathVector& v) {
  return p -= v;
}
inline std::ostream& operator<<(std::ostream& out, const VRKMathPoint& p) {
  return out << p.x << ' ' << p.y << ' ' << p.z;
}
inline double VRKMathPoint::SquareDistanceTo(const VRKMathPoint& p) const {
  return (*this - p).SquareNorm();
}

// (1 − t) a + t b. Coordinates in which both are equal stay so: a last digit more or less would make slopes
// of level land.
inline VRKMathPoint Lerp(const VRKMathPoint& a, const VRKMathPoint& b, double t) {
  const auto mix = [&](double from, double to) { return from == to ? from : (1 - t) * from + t * to; };
  return {mix(a.x, b.x), mix(a.y, b.y), mix(a.z, b.z)};
}

inline VRKMathPoint ProjectOnSegment(const VRKMathPoint& p, const VRKMathPoint& a, const VRKMathPoint& b) {
  const VRKMathVector along = b - a;
  const double length2 = along.SquareNorm();
  return length2 > 0 ? Lerp(a, b, std::clamp(Dot(p - a, along) / length2, 0.0, 1.0)) : a;
}

// Points and vectors are three packed doubles, so that an application's coordinates are read in place.
static_assert(sizeof(VRKMathPoint) == 24 && std::is_standard_layout_v<VRKMathPoint> &&
              std::is_trivially_copyable_v<VRKMathPoint>);
static_assert(sizeof(VRKMathVector) == 24 && std::is_standard_layout_v<VRKMathVector> &&
              std::is_trivially_copyable_v<VRKMathVector>);
inline std::span<const VRKMathPoint> AsPoints(std::span<const double> xyz) {
  return {reinterpret_cast<const VRKMathPoint*>(xyz.data()), xyz.size() / 3};
}

using VRKListValVRKMathPoint = VRKRawColl<VRKMathPoint>;
using VRKListValVRKMathVector = VRKRawColl<VRKMathVector>;

struct VRKMathVector2D {
  double x = 0, y = 0;
  double Norm() const { return std::sqrt(x * x + y * y); }
  auto operator<=>(const VRKMathVector2D&) const = default;
};
struct VRKMathPoint2D {
  double x = 0, y = 0;
  auto operator<=>(const VRKMathPoint2D&) const = default;
};
inline VRKMathVector2D operator+(const VRKMathVector2D& a, const VRKMathVector2D& b) {
  return {a.x + b.x, a.y + b.y};
}
inline VRKMathVector2D operator-(const VRKMathVector2D& a, const VRKMathVector2D& b) {
  return {a.x - b.x, a.y - b.y};
}
inline VRKMathVector2D operator-(const VRKMathVector2D& a) {
  return {-a.x, -a.y};
}
inline VRKMathVector2D operator*(const VRKMathVector2D& a, double s) {
  return {a.x * s, a.y * s};
}
inline VRKMathVector2D operator*(double s, const VRKMathVector2D& a) {
  return a * s;
}
inline VRKMathVector2D operator/(const VRKMathVector2D& a, double s) {
  return {a.x / s, a.y / s};
}
inline VRKMathVector2D operator-(const VRKMathPoint2D& a, const VRKMathPoint2D& b) {
  return {a.x - b.x, a.y - b.y};
}
inline VRKMathPoint2D operator+(const VRKMathPoint2D& p, const VRKMathVector2D& v) {
  return {p.x + v.x, p.y + v.y};
}
inline VRKMathPoint2D operator-(const VRKMathPoint2D& p, const VRKMathVector2D& v) {
  return {p.x - v.x, p.y - v.y};
}
inline double Dot(const VRKMathVector2D& a, const VRKMathVector2D& b) {
  return a.x * b.x + a.y * b.y;
}
inline double Cross(const VRKMathVector2D& a, const VRKMathVector2D& b) {
  return a.x * b.y - a.y * b.x;
}

inline double VRKMathVector::Normalize() {
  const double square = SquareNorm();
  const double length = std::sqrt(square);
  if (square >= std::numeric_limits<double>::min() && std::isfinite(square))
    *this /= length;
  else
    *this = {};
  return length;
}

inline VRKMathVector VRKMathVector::Normalized() const {
  VRKMathVector unit = *this;
  unit.Normalize();
  return unit;
}

// By atan2 of sine and cosine: the arc cosine loses angles below 0.01 degree and gives NaN for unit vectors
// that are a rounding step too long.
inline double VRKMathVector::GetAngleTo(const VRKMathVector& v) const {
  const VRKMathVector a = Normalized(), b = v.Normalized();
  if (a == VRKMathVector{} || b == VRKMathVector{}) return VRKPI / 2;
  return std::atan2(Cross(a, b).Norm(), Dot(a, b));
}

inline double VRKMathVector::GetAngleTo(const VRKMathVector& v, const VRKMathVector& reference) const {
  const double angle = GetAngleTo(v);
  const bool beyondHalfTurn = Dot(Cross(Normalized(), v.Normalized()), reference.Normalized()) < 0;
  const double fullTurn = 2 * VRKPI;
  if (!beyondHalfTurn) return angle;
  return fullTurn - angle < fullTurn ? fullTurn - angle : 0.0;  // the difference may round to a full turn
}
