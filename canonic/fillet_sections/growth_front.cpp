#include "fillet_sections/growth_front.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "mesh_tools/triangle_walk.h"

namespace {

// Whether a point at some distance from a vertex with a section lies off the circle of that section, also
// when that is moved along a fillet that bends: by the angle `bend` per length.
bool IsBesideCircle(const SectionOnVertex& section, const VRKMathPoint& p, double distance, double bend) {
  const double radius = section._Radius, along = Dot(p - section._Center, section._Axis);
  // Sections of coarse triangles are less exact; a plane would lie off by four times as much.
  const double allowance =
      std::max(kOnCircle * radius, distance * distance / (8 * radius)) + bend * along * along / 2;
  return GetDistanceFromCircle(section, p) > allowance;
}

// The smallest angle between the right sections at a triangle's corners, per distance of their centres; 0
// where these are at one place.
double GetBend(const GrowthRun& run, int triangle) {
  const std::array<int, 3> corners = run.mesh.GetTriangle(triangle);
  double bend = VRKMathInfinite;
  for (int k = 0; k < 3; ++k) {
    const SectionOnVertex *a = run.GetSection(corners[k]), *b = run.GetSection(corners[(k + 1) % 3]);
    const double distance = run.IsRight(a) && run.IsRight(b) ? a->_Center.DistanceTo(b->_Center) : 0;
    if (distance > kOnCircle * run.radii.mean)
      bend = std::min(bend, GetLineAngle(a->_Axis, b->_Axis) / distance);
  }
  return bend < VRKMathInfinite ? bend : 0;
}

// Whether the neighbour of an accepted triangle may join. It is rejected for good where the surface leaves
// the fillet across its direction: beside the circle of a section, or beyond the fillet's width.
bool MayJoin(GrowthRun& run, int triangle, int neighbour) {
  const std::array<int, 2> edge = run.mesh.GetBar(triangle, neighbour);
  const std::array sections{run.GetSection(edge[0]), run.GetSection(edge[1])};
  if (!sections[0] && !sections[1]) return false;
  if (!run.IsSmooth(triangle, neighbour)) return false;
  const auto [a, b, c] = run.mesh.GetTriangle(neighbour);
  const int opposite = a + b + c - edge[0] - edge[1];
  const VRKMathPoint p = run.mesh.GetVertexPosition(opposite);
  const double distance = std::min(p.DistanceTo(run.mesh.GetVertexPosition(edge[0])),
                                   p.DistanceTo(run.mesh.GetVertexPosition(edge[1])));
  const double bend = GetBend(run, triangle);
  for (const int i : {0, 1}) {
    const SectionOnVertex *section = sections[i], *other = sections[1 - i];
    if (!section) continue;
    const double angle = GetLineAngle(p - run.mesh.GetVertexPosition(edge[i]), section->_Axis);
    const bool isBeside =
        angle >= kMoreOrLessAlong && IsBesideCircle(*section, p, distance, bend) &&
        (run.IsRight(section) || !run.IsRight(other) || IsBesideCircle(*other, p, distance, bend));
    const bool isBeyondWidth = angle >= kAlong && distance > 2 * std::sqrt(2) * section->_Radius;
    if (!isBeside && !isBeyondWidth) continue;
    run.triangles[neighbour] = TriangleState::Rejected;
    return false;
  }
  return true;
}

}  // namespace

std::vector<int> FindNextFront(GrowthRun& run) {
  std::vector<int> front;
  const auto join = [&](int t) {
    run.triangles[t] = TriangleState::InFront;
    front.push_back(t);
  };
  for (const int t : run.accepted)
    for (const int neighbour : VRKTrianglesBeside(run.mesh, t)) {
      const TriangleState state = run.triangles[neighbour];
      if (state == TriangleState::Waiting || (state == TriangleState::Unknown && MayJoin(run, t, neighbour)))
        join(neighbour);
    }
  if (!front.empty()) return front;
  run.isSecondRound = true;
  for (const int t : std::exchange(run.pending, {}))
    if (run.triangles[t] == TriangleState::Waiting) join(t);
  return front;
}
