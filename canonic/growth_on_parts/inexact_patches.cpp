#include "growth_on_parts/inexact_patches.h"

#include "growth/form_checks.h"
#include "growth/region_tools.h"
#include "growth_on_parts/answer_check.h"
#include "kernels/form_judge.h"
#include "part_surface/exactness.h"

namespace {

double GetError(const ExpansionRun& run, const FormRegion& patch) {  // of the corners, standard
  return std::sqrt(GetMeanSquare(patch.form, GetVertexPositions(run, patch.triangles.GetNumbers())));
}

// Tools that reduce a mesh move each corner off the curved faces by another amount, less than facets lie
// inside; a patch that reaches over the flats beside a round has more. Another shape, such as the side of a
// letter, leaves the form slowly: corners side by side are off alike.
bool HasErrorOfCorners(ExpansionRun& run, const FormRegion& patch) {
  constexpr double kLargest = 0.625;  // of the facets' mean depth
  constexpr double kRough = 0.2;      // of the square; 0.44 to 0.67 where corners have nothing in common
  const double error = GetError(run, patch);
  double depth = 0, rough = 0, whole = 0;
  for (const int t : patch.triangles) {
    const std::array<VRKMathPoint, 3> corners = run._Mesh.GetTrianglePositions(t);
    double sum = 0, squares = 0;
    for (const VRKMathPoint& p : corners) {
      const double height = GetHeight(patch.form, p);
      sum += height;
      squares += height * height;
    }
    const double area = GetShape(run, t).area;
    depth += area * std::abs(sum / 3 - GetHeight(patch.form, VRKFacetCentroid(corners)));
    rough += area * (squares - sum * sum / 3) / 3;
    whole += area;
  }
  return error * whole <= kLargest * depth && rough >= kRough * error * error * whole;
}

// But for the plane round the seed, the patch lies on its form exactly.
bool IsBesideExactFace(ExpansionRun& run, const FormRegion& patch) {
  const OrderedNumbers flat(GetFlatRegion(run, run._SeedTriangle).triangles);
  const VRKRawCollint rest = Without(patch.triangles.GetNumbers(), flat);
  if (rest.Size() == 0) return true;
  const auto form = Refit(run, patch.form, GetVertexPositions(run, rest));
  return IsExact(run, {OrderedNumbers(rest), patch.form}) ||
         (form && IsExact(run, {OrderedNumbers(rest), *form}));
}

// A face whose corners were moved by such a tool is grown as on a part with the noise that the start shows.
// What lies clearly nearer to another form has that one, and no error. Only a patch with more triangles than
// so many is of use.
std::optional<FormRegion> GrowReducedPatch(ExpansionRun& run, const FormRegion& start, int nbFound) {
  constexpr double kOfError = 3;  // corners on creases are farther off than the others
  ExpansionRun inexact(run, run._Type, kOfError * GetError(run, start));
  if (!IsAnswer(inexact, start)) return std::nullopt;
  Attempts attempts(inexact);
  attempts.Grow(start);
  const auto patch = attempts.GetBest();
  return patch && patch->triangles.GetSize() > nbFound && HasErrorOfCorners(run, *patch) &&
                 !HasRival(run, *patch) && !IsBesideExactFace(run, *patch) && !IsFlatOrChance(inexact, *patch)
             ? patch
             : std::nullopt;
}

std::optional<FormRegion> FindReducedPatch(ExpansionRun& run, const Attempts& attempts, int nbFound) {
  constexpr std::size_t kMostTried = 4;
  constexpr int kMany = 24;  // triangles; some walls of letters have up to so many that are off so by chance
  std::size_t nbTried = 0;
  for (FormRegion start : attempts.GetAll()) {
    start.triangles.Add(run._SeedTriangle);
    if (!HasErrorOfCorners(run, start)) continue;
    if (++nbTried > kMostTried) break;
    auto patch = GrowReducedPatch(run, start, std::max(nbFound, kMany));
    if (!patch) continue;
    // A few triangles show too small an error, which ends the patch early. What little is gained later comes
    // from neighbours.
    while (auto larger = GrowReducedPatch(run, *patch, 3 * patch->triangles.GetSize() / 2))
      patch = std::move(larger);
    return patch;
  }
  return std::nullopt;
}

// Modellers write circles as splines, which are hardly off. Such a patch is judged as on a part whose noise
// is what it shows itself.
std::optional<FormRegion> FindNearlyExactPatch(ExpansionRun& run, const Attempts& attempts) {
  const std::vector<FormRegion> all = attempts.GetAll();
  const auto largest = std::ranges::find_if(all, [&](const FormRegion& patch) {
    return patch.triangles.Contains(run._SeedTriangle) &&
           GetLargestVertexDistance(run, patch) <=
               kNearlyExact * GetBoxDiagonalOfTriangles(run, patch.triangles.GetNumbers());
  });
  if (largest == all.end()) return std::nullopt;
  ExpansionRun inexact(run, run._Type, GetError(run, *largest));
  return IsAnswer(inexact, *largest) && !MayBeOfAnotherForm(inexact, *largest) ? std::optional(*largest)
                                                                               : std::nullopt;
}

// So many lie on no form by chance. Where facets were cut, others lie inside it.
bool GoesThroughCorners(const ExpansionRun& run, const FormRegion& patch) {
  const VRKRawCollint& triangles = patch.triangles.GetNumbers();
  const double rounding = GetRounding(run, triangles);
  const auto nbOn = std::ranges::count_if(GetVertexPositions(run, triangles), [&](const VRKMathPoint& p) {
    return GetDistance(patch.form, p) <= rounding;
  });
  return nbOn >= static_cast<std::ptrdiff_t>(kEnoughVertices);
}

// Tori are so many that one would always be found.
bool MayBeInexact(const ExpansionRun& run) {
  return !run.IsNoisy() && run._Type != VRKPolyGeometricForm::Torus;
}

}  // namespace

FormRegion PreferReducedPatch(ExpansionRun& run, const Attempts& attempts, const FormRegion& found) {
  if (!MayBeInexact(run) || GoesThroughCorners(run, found)) return found;
  return FindReducedPatch(run, attempts, found.triangles.GetSize()).value_or(found);
}

std::optional<FormRegion> FindInexactPatch(ExpansionRun& run, const Attempts& attempts) {
  if (!MayBeInexact(run)) return std::nullopt;
  if (const auto reduced = FindReducedPatch(run, attempts, 0)) return reduced;
  return FindNearlyExactPatch(run, attempts);
}
