#include "fillet_sections/triangle_decision.h"

#include <algorithm>

#include "fillet_sections/corner_section.h"
#include "mesh/facet_geometry.h"

namespace {

// Of a triangle of the fillet the centres of the sections at the corners stand along a line, its spine. Those
// of a flat one, whose corners stand on the rims of fillets round it, keep its shape.
bool IsFlat(const GrowthRun& run, int triangle) {
  constexpr double kFlat = 0.5;  // height as a share of the radius; smaller ones drown in errors
  const std::array<int, 3> corners = run.mesh.GetTriangle(triangle);
  std::array<VRKMathPoint, 3> centres;
  for (int k = 0; k < 3; ++k) centres[k] = run.GetSection(corners[k])->_Center;
  return run.radii.mean > 0 && VRKFacetSmallestHeight(centres) > kFlat * run.radii.mean;
}

// Angle between the fillet and the way to a vertex from one of the triangle's other two; of the ways along
// the fillet, below 45 degrees, the first. π/2 when there is none.
double GetAngleOfWay(const GrowthRun& run, int vertex, int next, int last) {
  const SectionOnVertex *atNext = run.GetSection(next), *atLast = run.GetSection(last);
  const VRKMathPoint p = run.mesh.GetVertexPosition(vertex);
  const VRKMathVector fromNext = p - run.mesh.GetVertexPosition(next),
                      fromLast = p - run.mesh.GetVertexPosition(last);
  std::vector<double> angles;
  if (atNext) angles.push_back(GetLineAngle(fromNext, atNext->_Axis));
  if (atLast) angles.push_back(GetLineAngle(fromLast, atLast->_Axis));
  if (atNext && atLast) {
    angles.push_back(GetLineAngle(fromNext, atLast->_Axis));
    angles.push_back(GetLineAngle(fromLast, atNext->_Axis));
  }
  const auto along = std::ranges::find_if(angles, [](double angle) { return angle < kMoreOrLessAlong; });
  return along == angles.end() ? VRKPI / 2 : *along;
}

// A corner without a section waits while the region grows, up to three more trials, when it lies along the
// fillet from a corner that has one.
bool HasToWait(GrowthRun& run, int triangle, int corner) {
  const std::array<int, 3> corners = run.mesh.GetTriangle(triangle);
  VertexState& state = run.vertices[corners[corner]];
  if (state == VertexState::Unknown) {
    run.pending.push_back(triangle);
    const double angle =
        GetAngleOfWay(run, corners[corner], corners[(corner + 1) % 3], corners[(corner + 2) % 3]);
    if (run.isSecondRound && angle < kAlong) run.accepted.push_back(triangle);
    // On an open border it has too few triangles until the region has grown round it.
    const bool waits = angle < kMoreOrLessAlong || run.mesh.IsBoundaryVertex(corners[corner]);
    state = waits ? VertexState::Waiting1 : VertexState::Rejected;
  } else {
    state = state == VertexState::Waiting1   ? VertexState::Waiting2
            : state == VertexState::Waiting2 ? VertexState::Waiting3
                                             : VertexState::Rejected;
  }
  return state != VertexState::Rejected;
}

}  // namespace

void DecideTriangle(GrowthRun& run, int triangle) {
  constexpr double kDoubtful = 0.1;  // difference of a radius from the seed's, as a share of it
  TriangleState decision = TriangleState::Accepted;
  const std::array<int, 3> corners = run.mesh.GetTriangle(triangle);
  for (int k = 0; k < 3; ++k) {
    const int vertex = corners[k];
    if (run.vertices[vertex] == VertexState::HasSection) continue;
    if (run.vertices[vertex] == VertexState::Rejected) {
      decision = TriangleState::Rejected;
      break;
    }
    if (TakeSectionBeside(run, triangle, vertex)) continue;
    SectionOnVertex section = FindSection(run, triangle, vertex);
    if (!run.IsNear(section, kDoubtful) && Borrow(run, triangle, vertex)) continue;
    if (section._Radius > 0)
      run.Record(std::move(section), vertex);
    else
      decision = HasToWait(run, triangle, k) ? TriangleState::Waiting : TriangleState::Rejected;
  }
  if (decision == TriangleState::Accepted && IsFlat(run, triangle)) decision = TriangleState::Rejected;
  run.triangles[triangle] = decision;
  if (decision == TriangleState::Accepted) run.accepted.push_back(triangle);
  if (decision != TriangleState::Rejected) run.isCrossed[triangle] = 1;
}
