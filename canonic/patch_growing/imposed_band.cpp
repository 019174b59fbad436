/*
 * Trims a grown region to the ring between two imposed radii, measured from the axis of its form,
 * and fits the ends of a cone to what is left.
 */
#include "patch_growing/expansion_run.h"

FormRegion KeepBand(const ExpansionRun& run, const FormRegion& region, double tolerance) {
  if (!run.HasBand()) return region;
  const auto [smallest, largest] = std::minmax(run._FixedRadius1, run._FixedRadius2);
  // Radii 5 and 3 with a tolerance of 0.1 let corners from 2.9 to 5.1 pass.
  const auto isInside = [&](const VRKMathPoint& corner) {
    const double radius = GetDistanceFromAxis(region.form, corner);
    return radius >= smallest - tolerance && radius <= largest + tolerance;
  };
  VRKRawCollint band;
  for (const int t : region.triangles)
    if (std::ranges::all_of(run._Mesh.GetTrianglePositions(t), isInside)) band.Append(t);
  // The cut may split the region, so only the seed's piece stays.
  FormRegion kept{NumberSet(KeepPieceOfSeed(run, band, run._SeedTriangle)), region.form};
  // The circles of the cone go to the ends of the band.
  if (const auto* cone = std::get_if<TruncatedCone>(&region.form))
    if (const auto whole = FindApex(*cone))
      if (const auto ends = Truncate(*whole, GetVertexPositions(run, kept.triangles.GetNumbers())))
        kept.form = *ends;
  return kept;
}
