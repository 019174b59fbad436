#pragma once

#include <Eigen/Dense>

#include "kernels/fit_objective.h"
#include "kernels/fit_places.h"
#include "kernels/fit_points.h"
#include "kernels/line_search.h"

// A form between the caller's coordinates and those of the fit: lengths grow by the scale and points are
// moved, directions and angles stay.
FormValues Transform(const FormValues& form, const FitPoints& points);
FormValues TransformBack(const FormValues& form, const FitPoints& points);

// One fit in the transformed coordinates of its points. The unknowns y are some slots of a form whose other
// slots are fixed.
class FitProblem {
 public:
  // The residuals of cylinders, spheres and tori grow with the radii, so that noisy arcs of them shrink.
  // Divided by these they are nearly twice the distances (Pratt 1987, Taubin 1991).
  enum class Residual { Algebraic, PerRadius };

  FitProblem(FormFamily family, std::vector<Slot> unknowns, const FormValues& fixed, const FitPoints& points,
             Residual residual = Residual::Algebraic);

  Unknowns GetUnknowns(const FormValues& form) const;
  FormValues GetForm(const Unknowns& y) const;
  double GetValue(const Unknowns& y, Unknowns& gradient) const;
  // A free axis keeps length 1 in the last steps; else noisy arcs turn into hyperboloids.
  void NormaliseAxis(Unknowns& y) const;
  // Weighted residuals and their derivatives, without those that would change the axis' length or move the
  // point of a cylinder along its axis. Gives the sum of squares.
  double Linearise(const Unknowns& y, Eigen::VectorXd& residuals, Eigen::MatrixXd& jacobian) const;

 private:
  void Evaluate(const Unknowns& y) const;
  void DivideByRadii(const FormValues& form) const;
  int Find(Slot slot) const;  // place among the unknowns, −1 = fixed
  void RemoveComponent(Slot first, const VRKMathVector& direction, Eigen::MatrixXd& jacobian) const;

  FormFamily m_Family;
  std::vector<Slot> m_Unknowns;
  FormValues m_Fixed;
  Residual m_Residual;
  const FitPlaces& m_Places;
  // Of the points, as a torus needs them per radius.
  Eigen::Vector3d m_Mean = Eigen::Vector3d::Zero();
  Eigen::Matrix3d m_Spread = Eigen::Matrix3d::Zero();  // mean square distances from the mean
  mutable Eigen::VectorXd m_Residuals;                 // at the places, before the weights
  mutable Eigen::MatrixXd m_Jacobian;
};
