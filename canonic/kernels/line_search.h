#pragma once

#include <Eigen/Dense>
#include <functional>

// The unknowns of a fit, or as many numbers about them; never allocates.
using Unknowns = Eigen::Matrix<double, Eigen::Dynamic, 1, 0, 8, 1>;

// Value of a function at x; fills its gradient.
using GradientFunction = std::function<double(const Unknowns& x, Unknowns& gradient)>;

// Line search with guaranteed sufficient decrease (Moré and Thuente 1994; the code keeps the paper's names).
// Starts with `stp`, moves x along the direction and updates f, g and stp. Gives 1 when the decrease and
// curvature conditions hold, 2 to 6 when the search ended at a limit with the best step it had, 0 when the
// direction does not descend: nothing is moved then.
int SearchAlongLine(const GradientFunction& function, const Unknowns& direction, Unknowns& x, double& f,
                    Unknowns& g, double& stp);
