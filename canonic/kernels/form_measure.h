#pragma once

#include <span>

#include "kernels/form_fits.h"
#include "patches/geometric_form.h"

// The record of a fitted form.
VRKPolyGeometricForm MakeForm(const CylinderValues& cylinder);
VRKPolyGeometricForm MakeForm(const TruncatedCone& cone);
VRKPolyGeometricForm MakeForm(const SphereValues& sphere);
VRKPolyGeometricForm MakeForm(const TorusValues& torus);

// How far points lie from a form.
struct FormMeasure {
  double largest = VRKMathInfinite;
  double within = 0;  // percentage of the points whose distance is at most the tolerance
};

// As above when there are no points, or no surface to measure: a free form, a form without axis, a cone whose
// two circles stand at one place.
FormMeasure MeasureForm(const VRKPolyGeometricForm& form, std::span<const VRKMathPoint> points,
                        double tolerance);

// Of several fits of the same points, the one with most points within the tolerance; between equal numbers
// the one with the smallest largest distance, then the first.
class BestFit {
 public:
  BestFit(std::span<const VRKMathPoint> points, double tolerance)
      : m_Points(points), m_Tolerance(tolerance) {}

  void Offer(const VRKPolyGeometricForm& form);
  template <class Values>
  void Offer(const std::optional<Values>& fit) {
    if (fit) Offer(MakeForm(*fit));
  }
  bool IsFound() const { return std::isfinite(m_Measure.largest); }
  const VRKPolyGeometricForm& GetForm() const { return m_Form; }
  const FormMeasure& GetMeasure() const { return m_Measure; }

 private:
  std::span<const VRKMathPoint> m_Points;
  double m_Tolerance;
  VRKPolyGeometricForm m_Form;
  FormMeasure m_Measure;
};
