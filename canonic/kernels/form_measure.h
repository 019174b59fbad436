#pragma once

#include <span>

#include "kernels/form_fits.h"
#include "kernels/form_record.h"

// How far points lie from a form.
struct FormMeasure {
  double largest = VRKMathInfinite;
  double mean = VRKMathInfinite;
  double within = 0;  // percentage of the points whose distance is at most the tolerance
};

// As above when there are no points, or no surface to measure: a free form, a form without axis, a cone whose
// two circles stand at one place.
FormMeasure MeasureForm(const CanonicForm& form, std::span<const VRKMathPoint> points, double tolerance);
inline double GetLargestDistance(const CanonicForm& form, std::span<const VRKMathPoint> points) {
  return MeasureForm(form, points, 0).largest;
}
inline double GetMeanDistance(const CanonicForm& form, std::span<const VRKMathPoint> points) {
  return MeasureForm(form, points, 0).mean;
}
inline FormMeasure MeasureForm(const VRKPolyGeometricForm& form, std::span<const VRKMathPoint> points,
                               double tolerance) {
  return MeasureForm(ReadRecord(form), points, tolerance);
}

// How far the middles of triangles may lie from the form of their face, whatever its radii, and corners from
// their plane; a share of the face's extent.
inline constexpr double kFarthestFromForm = 0.1;

struct MeasuredForm {
  CanonicForm form;
  FormMeasure measure;
};
inline MeasuredForm Measure(const CanonicForm& form, std::span<const VRKMathPoint> points, double tolerance) {
  return {form, MeasureForm(form, points, tolerance)};
}

// Of several fits of the same points, the one with most points within the tolerance; between equal numbers
// the one with the smallest largest distance, then the first. Without a tolerance the one with the smallest
// mean distance: where a value is imposed and a little off, forms that lie across touch more points than the
// right one does.
class BestFit {
 public:
  explicit BestFit(std::span<const VRKMathPoint> points, std::optional<double> tolerance = {})
      : m_Points(points), m_Tolerance(tolerance) {}

  void Offer(const CanonicForm& form);
  template <class Values>
  void Offer(const std::optional<Values>& fit) {
    if (fit) Offer(CanonicForm(*fit));
  }
  bool IsFound() const { return std::isfinite(m_Measure.largest); }
  const CanonicForm& GetForm() const { return m_Form; }
  // Infinite while none is found.
  double GetLargestDistance() const { return m_Measure.largest; }
  double GetMeanDistance() const { return m_Measure.mean; }

 private:
  bool IsBetter(const FormMeasure& measure) const;

  std::span<const VRKMathPoint> m_Points;
  std::optional<double> m_Tolerance;
  CanonicForm m_Form;
  FormMeasure m_Measure;
};
