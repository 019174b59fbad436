#include "growth_of_rounds/rolling_ball.h"

#include "fillet_sections/section_march.h"

double GetHeight(const ExpansionRun& run, const SectionOnVertex& section) {
  return Dot(section._Center - run._Mesh.GetVertexPosition(section._Vertex),
             run._GeoUtil.GetVertexNormal(section._Vertex));
}

// Farther away, rounds that the growth has taken may bend the other way. But on a rim that two rounds share
// those at the seed stand on both sides, and the whole blend tells which of them it is.
double FindSignedRadius(const ExpansionRun& run, const FilletRegion& blend, int seed) {
  const std::array<int, 3> corners = run._Mesh.GetTriangle(seed);
  double all = 0, lowest = 0, highest = 0;
  for (const SectionOnVertex& section : blend.sections) {
    if (section._Vertex == 0) continue;
    const double height = GetHeight(run, section);
    all += height;
    if (!IsRadiusOfBall(section._Radius, blend.radius) ||
        std::ranges::find(corners, section._Vertex) == corners.end())
      continue;
    lowest = std::min(lowest, height);
    highest = std::max(highest, height);
  }
  const double atSeed = lowest < 0 && highest > 0 ? 0 : lowest + highest;
  return std::copysign(blend.radius, atSeed != 0 ? atSeed : all);
}

VRKMathVector GetDirectionOfBall(const CanonicForm& round, const VRKMathPoint& p) {
  if (const auto* cylinder = std::get_if<CylinderValues>(&round)) return cylinder->axis;
  const auto* torus = std::get_if<TorusValues>(&round);
  return torus ? Cross(torus->axis, p - torus->centre) : VRKMathVector();
}

// No angles: this is asked of all neighbours at each corner.
bool IsSmooth(const ExpansionRun& run, int from, int to) {
  const double smooth = std::pow(std::cos(kSmoothAngle), 2);
  const VRKMathVector a = run._GeoUtil.GetTriangleNormal(from), b = run._GeoUtil.GetTriangleNormal(to);
  const double product = Dot(a, b);
  return product >= 0 && product * product >= smooth * a.SquareNorm() * b.SquareNorm();
}
