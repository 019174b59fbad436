/*
 * Evaluates a fit for a solver that sees only a vector of unknowns. The vector is filled into the
 * fixed form, the residuals and their derivatives are taken at the places of the point set,
 * divided by the radii if asked, and then weighted so that their squares sum to those over all
 * points. GetValue gives the sum with its gradient, Linearise the weighted table itself. Both go
 * through Evaluate, which overwrites shared buffers, so one problem must not be evaluated by two
 * threads at once.
 */
#include "kernels/fit_problem.h"

#include <algorithm>
#include <cmath>

#include "math/matrix.h"

// The slope stays too, being a length per length. With scale 3 a radius of 2 becomes 6, and
// TransformBack divides it by 3 again.
FormValues Transform(const FormValues& form, const FitPoints& points) {
  FormValues transformed = form;
  transformed.SetPoint(points.Transform(form.GetPoint()));
  transformed[Slot::Radius] *= points.GetScale();
  transformed[Slot::MinorRadius] *= points.GetScale();
  return transformed;
}
FormValues TransformBack(const FormValues& form, const FitPoints& points) {
  FormValues original = form;
  original.SetPoint(points.GetCentre() + (form.GetPoint() - VRKMathPoint{}) / points.GetScale());
  original[Slot::Radius] /= points.GetScale();
  original[Slot::MinorRadius] /= points.GetScale();
  return original;
}

// Keeps a reference to places owned by `points`, which therefore must outlive the problem.
// Residuals of tori are of degree 4, the others of degree 2.
FitProblem::FitProblem(FormFamily family, std::vector<Slot> unknowns, const FormValues& fixed,
                       const FitPoints& points, Residual residual)
    : m_Family(family),
      m_Unknowns(std::move(unknowns)),
      m_Fixed(fixed),
      m_Residual(residual),
      m_Places(points.GetPlaces(family == FormFamily::Torus ? 4 : 2)) {
  const auto nbPlaces = static_cast<Eigen::Index>(m_Places.positions.size());
  m_Residuals.resize(nbPlaces);
  m_Jacobian.resize(nbPlaces, static_cast<Eigen::Index>(m_Unknowns.size()));
  if (m_Family != FormFamily::Torus || m_Residual != Residual::PerRadius) return;
  const std::vector<VRKMathPoint> sample = points.GetSample();
  const auto count = static_cast<double>(sample.size());
  // Mean and spread come from the sample, not from all points; they serve only the divisor of a
  // torus.
  for (const VRKMathPoint& p : sample) m_Mean += ToEigen(p - VRKMathPoint{}) / count;
  for (const VRKMathPoint& p : sample) {
    const Eigen::Vector3d u = ToEigen(p - VRKMathPoint{}) - m_Mean;
    m_Spread += u * u.transpose() / count;
  }
}

Unknowns FitProblem::GetUnknowns(const FormValues& form) const {
  Unknowns y(static_cast<Eigen::Index>(m_Unknowns.size()));
  for (std::size_t i = 0; i < m_Unknowns.size(); ++i) y[static_cast<Eigen::Index>(i)] = form[m_Unknowns[i]];
  return y;
}

FormValues FitProblem::GetForm(const Unknowns& y) const {
  FormValues form = m_Fixed;
  for (std::size_t i = 0; i < m_Unknowns.size(); ++i) form[m_Unknowns[i]] = y[static_cast<Eigen::Index>(i)];
  return form;
}

void FitProblem::Evaluate(const Unknowns& y) const {
  const FormValues form = GetForm(y);
  std::array<double, kNbSlots> derivative;
  for (Eigen::Index i = 0; i < m_Residuals.size(); ++i) {
    m_Residuals[i] = GetResidual(m_Family, form, m_Places.positions[static_cast<std::size_t>(i)], derivative);
    for (std::size_t k = 0; k < m_Unknowns.size(); ++k)
      m_Jacobian(i, static_cast<Eigen::Index>(k)) = derivative[static_cast<std::size_t>(m_Unknowns[k])];
  }
  if (m_Residual == Residual::PerRadius) DivideByRadii(form);
}

// By the radius; for a torus by both, and by how far the points lie from its axis.
void FitProblem::DivideByRadii(const FormValues& form) const {
  double divisor = form[Slot::Radius];
  FormValues derivative;  // of its logarithm
  derivative[Slot::Radius] = 1 / divisor;
  if (m_Family == FormFamily::Torus) {
    const Eigen::Vector3d d = ToEigen(form.GetAxis()), u = m_Mean - ToEigen(form.GetPoint() - VRKMathPoint{});
    // Moves the spread from the mean to the form's point, by adding the square of the offset
    // between them. So no pass over the points is needed when the form changes.
    const Eigen::Matrix3d spread = m_Spread + u * u.transpose();
    const double square = spread.trace() - d.dot(spread * d);  // of the distance from the axis
    // Near the surface the torus residual is about 8 · R · r · distance from the axis · distance
    // from the surface, so this divisor leaves twice the last. With R = 5, r = 1 and a point 6.1
    // from the axis in the middle plane, 25.66 / 122 = 0.21, for a distance of 0.1.
    divisor *= 4 * form[Slot::MinorRadius] * std::sqrt(square);
    derivative[Slot::MinorRadius] = 1 / form[Slot::MinorRadius];
    derivative.SetPoint(VRKMathPoint{} + ToVector((u.dot(d) * d - u) / square));
    derivative.SetAxis(ToVector(-spread * d / square));
  }
  m_Residuals /= divisor;
  m_Jacobian /= divisor;
  // Quotient rule: (e/g)′ = e′/g − (e/g) · (ln g)′. The residuals must already be divided here.
  for (std::size_t k = 0; k < m_Unknowns.size(); ++k)
    m_Jacobian.col(static_cast<Eigen::Index>(k)) -= derivative[m_Unknowns[k]] * m_Residuals;
}

double FitProblem::GetValue(const Unknowns& y, Unknowns& gradient) const {
  Evaluate(y);
  // Without weights the places are the points themselves, and a plain sum of squares will do.
  if (m_Places.weights.size() == 0) {
    gradient.noalias() = 2 * m_Jacobian.transpose() * m_Residuals;
    return m_Residuals.squaredNorm();
  }
  const Eigen::VectorXd weighted = m_Places.weights * m_Residuals;
  // The brackets keep every step a product of a matrix with a vector, instead of multiplying whole
  // matrices.
  gradient.noalias() = 2 * m_Jacobian.transpose() * (m_Places.weights.transpose() * weighted);
  return weighted.squaredNorm();
}

int FitProblem::Find(Slot slot) const {
  const auto found = std::find(m_Unknowns.begin(), m_Unknowns.end(), slot);
  return found == m_Unknowns.end() ? -1 : static_cast<int>(found - m_Unknowns.begin());
}

void FitProblem::NormaliseAxis(Unknowns& y) const {
  const int axis = Find(Slot::AxisX);
  if (axis < 0) return;
  const double length = y.segment<3>(axis).norm();
  // Also true when the length is not a number; the unknowns then stay as they are.
  if (!(length > 0)) return;
  y.segment<3>(axis) /= length;
  // The radius grows by slope · (u·d), so a shorter d needs a steeper slope for the same form:
  // axis (0, 0, 2) with slope 0.1 becomes (0, 0, 1) with 0.2.
  if (const int slope = Find(Slot::Slope); slope >= 0) y[slope] *= length;
}

double FitProblem::Linearise(const Unknowns& y, Eigen::VectorXd& residuals, Eigen::MatrixXd& jacobian) const {
  Evaluate(y);
  if (m_Places.weights.size() == 0) {
    residuals = m_Residuals;
    jacobian = m_Jacobian;
  } else {
    residuals.noalias() = m_Places.weights * m_Residuals;
    jacobian.noalias() = m_Places.weights * m_Jacobian;
  }
  const VRKMathVector axis = GetForm(y).GetAxis().Normalized();
  // Afterwards the three columns depend on each other, so whoever solves with this table cannot
  // count on full rank.
  RemoveComponent(Slot::AxisX, axis, jacobian);
  if (m_Family == FormFamily::Cylinder) RemoveComponent(Slot::PointX, axis, jacobian);
  return residuals.squaredNorm();
}

// Makes three columns blind to changes along a direction.
void FitProblem::RemoveComponent(Slot first, const VRKMathVector& direction,
                                 Eigen::MatrixXd& jacobian) const {
  const int column = Find(first);
  if (column < 0) return;
  const Eigen::Vector3d d(direction.x, direction.y, direction.z);
  auto columns = jacobian.middleCols<3>(column);
  // Subtracts from each row its part along d, which must have length 1. For d = (0, 0, 1) the
  // third column becomes 0 and the others stay.
  columns -= (columns * d).eval() * d.transpose();
}
