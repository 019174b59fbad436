/*
 * Measures how far points lie from a form and keeps the best of several forms offered. MeasureForm
 * picks the form's type once, then gathers largest distance, sum and count within the tolerance,
 * in parallel parts for many points, and turns them into mean and percentage. BestFit::Offer
 * measures each candidate this way and replaces form and measure together.
 */
#include "kernels/form_measure.h"

#include "system/parallel_collect.h"

namespace {

struct Measured {
  double largest = 0, sum = 0;
  std::size_t nbWithin = 0;
};

template <class Values>
Measured Measure(const Values& values, std::span<const VRKMathPoint> points, double tolerance,
                 double rounding) {
  Measured measured;
  for (const VRKMathPoint& q : points) {
    // Added before the comparison, so a huge radius cannot pass for an exact fit: 1e9 adds about
    // 2.2e-7 to each distance.
    const double distance = GetDistance(values, q) + rounding;
    measured.largest = std::max(measured.largest, distance);
    measured.sum += distance;
    if (distance <= tolerance) ++measured.nbWithin;
  }
  return measured;
}

template <class Values>
Measured MeasureInParts(const Values& values, std::span<const VRKMathPoint> points, double tolerance,
                        double rounding) {
  constexpr int kPart = 4096;
  const int count = static_cast<int>(points.size());
  if (count <= kPart) return Measure(values, points, tolerance, rounding);
  Measured all;
  // The parts share no state; each gives its own sums, which are merged here. The mean has to wait
  // until all are in.
  for (const Measured& part : VRKParallelByParts(0, count, kPart, [&](int first, int end) {
         return Measure(values, points.subspan(first, end - first), tolerance, rounding);
       })) {
    all.largest = std::max(all.largest, part.largest);
    all.sum += part.sum;
    all.nbWithin += part.nbWithin;
  }
  return all;
}

}  // namespace

FormMeasure MeasureForm(const CanonicForm& form, std::span<const VRKMathPoint> points, double tolerance) {
  // A sphere has no axis to test; a plane or another form with a zero axis gets the infinite
  // measure.
  const bool hasAxis = Is<SphereValues>(form) || GetAxis(form).Normalized() != VRKMathVector{};
  if (points.empty() || !hasAxis) return {};
  // Distances to a form that has run away to infinity round to 0: they are no better known than its radius.
  const double rounding = std::numeric_limits<double>::epsilon() * GetLargestRadius(form);
  return std::visit(
      [&](const auto& values) {
        const Measured measured = MeasureInParts(values, points, tolerance, rounding);
        const auto count = static_cast<double>(points.size());
        return FormMeasure{.largest = measured.largest,
                           .mean = measured.sum / count,
                           .within = 100 * static_cast<double>(measured.nbWithin) / count};
      },
      form);
}

void BestFit::Offer(const CanonicForm& form) {
  const FormMeasure measure = MeasureForm(form, m_Points, m_Tolerance.value_or(0));
  // Refuses infinite and NaN distances, so IsFound stays false until a form could be measured.
  if (!std::isfinite(measure.largest) || !IsBetter(measure)) return;
  m_Form = form;
  m_Measure = measure;
}

bool BestFit::IsBetter(const FormMeasure& measure) const {
  if (!m_Tolerance) return measure.mean < m_Measure.mean;
  // Exact equality works because both percentages come from whole counts over the same points. The
  // strict comparisons leave the earlier form in place on a tie.
  return measure.within > m_Measure.within ||
         (measure.within == m_Measure.within && measure.largest < m_Measure.largest);
}
