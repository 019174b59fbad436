/*
 * Measures by how much the surface bends round the blend's ball. The whole mesh is cut by the
 * plane through the seed triangle's centroid, square to the axis of the nearest section; from the
 * cut line passing closest to the seed, the angles between successive points, seen from the
 * centre, are summed both ways until a point leaves the ball.
 */
#include "patch_growing/blend_turn.h"

#include "mesh_tools/plane_section.h"

namespace {

using Wire = VRKPolyPlaneMeshIntersector::Wire;

double GetDistanceToSegment(const VRKMathPoint& p, const VRKMathPoint& a, const VRKMathPoint& b) {
  const VRKMathVector along = b - a;
  const double length = along.SquareNorm();
  // A segment without length counts as its point a, which avoids dividing by zero.
  return p.DistanceTo(Lerp(a, b, length > 0 ? std::clamp(Dot(p - a, along) / length, 0.0, 1.0) : 0));
}

// Where a line passes a point: between point `place` and the next one.
struct Passage {
  const Wire* wire = nullptr;
  std::size_t place = 0;
};
Passage FindPassage(const std::vector<Wire>& wires, const VRKMathPoint& p) {
  Passage nearest;
  double smallest = VRKMathInfinite;
  for (const Wire& wire : wires)
    for (std::size_t i = 0; i + (wire.closed ? 0 : 1) < wire.points.size(); ++i) {
      // The remainder joins the last point of a closed wire to its first.
      const VRKMathPoint& next = wire.points[(i + 1) % wire.points.size()].position;
      const double distance = GetDistanceToSegment(p, wire.points[i].position, next);
      if (distance >= smallest) continue;
      smallest = distance;
      nearest = {&wire, i};
    }
  return nearest;
}

}  // namespace

double GetTurnAcross(const ExpansionRun& run, const FilletRegion& blend) {
  if (blend.sections.empty()) return 0;
  const VRKMathPoint seed = VRKFacetCentroid(run._Mesh.GetTrianglePositions(run._SeedTriangle));
  const SectionOnVertex& section = *std::ranges::min_element(
      blend.sections, {}, [&](const SectionOnVertex& s) { return s._Center.SquareDistanceTo(seed); });
  // Slid along the axis into the cutting plane; otherwise the offset would lengthen every distance
  // compared with the radius.
  const VRKMathPoint centre = section._Center + Dot(seed - section._Center, section._Axis) * section._Axis;
  const std::vector<Wire> wires =
      VRKPolyPlaneMeshIntersector().Intersect(VRKMathPlane(seed, section._Axis), run._Mesh);
  const auto [wire, place] = FindPassage(wires, seed);
  if (!wire) return 0;

  constexpr double kOnBall = 0.01;  // of the radius
  const double tolerance = std::max(kOnBall * blend.radius, 2 * run._DigitTol);
  const auto size = static_cast<std::ptrdiff_t>(wire->points.size());
  const auto follow = [&, first = static_cast<std::ptrdiff_t>(place)](std::ptrdiff_t step) {
    double turn = 0;
    std::optional<VRKMathVector> last;
    std::ptrdiff_t i = step > 0 ? first : first + 1;
    // One step more than there are points, so that a closed wire is followed through its closing
    // segment, but not endlessly.
    for (std::ptrdiff_t count = 0; count <= size; ++count, i += step) {
      if (!wire->closed && (i < 0 || i >= size)) break;
      const VRKMathVector fromCentre = wire->points[(i + size) % size].position - centre;
      if (std::abs(fromCentre.Norm() - blend.radius) > tolerance) break;
      if (last) turn += last->GetAngleTo(fromCentre);
      last = fromCentre;
    }
    return turn;
  };
  // Both ways begin with the segment in the seed. Tangent faces stay within the tolerance for a while.
  const VRKMathVector a = wire->points[place].position - centre,
                      b = wire->points[(place + 1) % wire->points.size()].position - centre;
  // A tangent plane leaves the tolerance at this angle: with 1% of the radius, acos(1 / 1.01),
  // about 8 degrees at each end.
  const double beyond = std::acos(blend.radius / (blend.radius + tolerance));
  // Both ways counted the seed's segment, so it is taken off once; a full ring, followed twice, is
  // capped at one turn.
  return std::min(follow(1) + follow(-1) - a.GetAngleTo(b), 2 * VRKPI) - 2 * beyond;
}
