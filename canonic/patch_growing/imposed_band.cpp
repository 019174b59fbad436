#include "patch_growing/expansion_run.h"

bool KeepBand(ExpansionRun& run, double tolerance) {
  if (!run.HasBand()) return true;
  const auto [smallest, largest] = std::minmax(run._FixedRadius1, run._FixedRadius2);
  const auto isInside = [&](const VRKMathPoint& corner) {
    const double radius = GetDistanceFromAxis(run._Form, corner);
    return radius >= smallest - tolerance && radius <= largest + tolerance;
  };
  VRKRawCollint band;
  for (const int t : run._Region)
    if (std::ranges::all_of(run._Mesh.GetTrianglePositions(t), isInside)) band.Append(t);
  run._Region = NumberSet(KeepPieceOfSeed(run, band, run._SeedTriangle));
  // The circles of the cone go to the ends of the band.
  if (const auto* cone = std::get_if<TruncatedCone>(&run._Form))
    if (const auto whole = FindApex(*cone))
      if (const auto ends = Truncate(*whole, GetVertexPositions(run, run._Region.GetNumbers())))
        run._Form = *ends;
  return !run._Region.IsEmpty();
}
