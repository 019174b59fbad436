/*
 * Alternates between sorting the corners by distance from the current form and refitting it to the
 * nearest, so each form picks the corners for the next.
 */
#include "part_surface/whole_facet_fit.h"

#include <algorithm>

#include "kernels/form_measure.h"

namespace {

// The nearest corners first; gives how many lie on the form.
std::size_t SortByDistance(const CanonicForm& form, double rounding, std::vector<VRKMathPoint>& corners) {
  const auto getDistance = [&](const VRKMathPoint& p) { return GetDistance(form, p); };
  std::ranges::stable_sort(corners, {}, getDistance);
  // The binary search relies on the sort; a corner exactly at the rounding counts as on.
  return static_cast<std::size_t>(std::ranges::upper_bound(corners, rounding, {}, getDistance) -
                                  corners.begin());
}

}  // namespace

std::optional<CanonicForm> FitToWholeFacets(CanonicForm form, std::vector<VRKMathPoint> corners,
                                            double rounding, const FormFit& fit) {
  constexpr int kMostRounds = 20;
  for (int round = 0; round < kMostRounds; ++round) {
    const std::size_t nbOn = SortByDistance(form, rounding, corners);
    // Without corners this returns the start unchanged.
    if (nbOn == corners.size()) return form;
    const bool isFound = 2 * nbOn >= corners.size();
    // Of 7 corners, 4 on the form get the final fit; with fewer, the nearest 3 are fitted.
    const std::size_t count = isFound ? nbOn : corners.size() / 2;
    const auto nearer = fit(form, std::span(corners).first(count));
    if (!nearer || isFound) return nearer;
    form = *nearer;
  }
  return std::nullopt;
}
