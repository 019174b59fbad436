#pragma once

#include <functional>

#include "kernels/canonic_form.h"

using FormFit =
    std::function<std::optional<CanonicForm>(const CanonicForm& start, std::span<const VRKMathPoint>)>;

// Constructive modellers facet a body first and then cut it, so that corners on a cut lie inside its form,
// and a form fitted to all corners leans inwards. This one goes through those of its whole facets: it is
// fitted to the nearer half of all corners until these lie on it up to rounding, and then to all that do.
// Nothing when they never do.
std::optional<CanonicForm> FitToWholeFacets(CanonicForm form, std::vector<VRKMathPoint> corners,
                                            double rounding, const FormFit& fit);
