#include "kernels/form_measure.h"

FormMeasure MeasureForm(const CanonicForm& form, std::span<const VRKMathPoint> points, double tolerance) {
  const bool hasAxis = Is<SphereValues>(form) || GetAxis(form).Normalized() != VRKMathVector{};
  if (points.empty() || !hasAxis) return {};
  // Distances to a form that has run away to infinity round to 0: they are no better known than its radius.
  const double rounding = std::numeric_limits<double>::epsilon() * GetLargestRadius(form);
  return std::visit(
      [&](const auto& values) {
        double largest = 0;
        std::size_t nbWithin = 0;
        for (const VRKMathPoint& q : points) {
          const double distance = GetDistance(values, q) + rounding;
          largest = std::max(largest, distance);
          if (distance <= tolerance) ++nbWithin;
        }
        return FormMeasure{largest, 100 * static_cast<double>(nbWithin) / static_cast<double>(points.size())};
      },
      form);
}

void BestFit::Offer(const CanonicForm& form) {
  const FormMeasure measure = MeasureForm(form, m_Points, m_Tolerance);
  const bool isBetter = measure.within > m_Measure.within ||
                        (measure.within == m_Measure.within && measure.largest < m_Measure.largest);
  if (!std::isfinite(measure.largest) || !isBetter) return;
  m_Form = form;
  m_Measure = measure;
}
