#include "fillet_sections/fillet_growth.h"

#include <algorithm>

#include "fillet_sections/growth_front.h"
#include "fillet_sections/growth_seed.h"
#include "fillet_sections/triangle_decision.h"

namespace {

// Whether a triangle was left out though the fillet goes on all round it: it lay beside the circle of one
// section, as where that leans, but by now all of its corners have right ones.
bool IsGap(const GrowthRun& run, int triangle) {
  return run.triangles[triangle] != TriangleState::Accepted &&
         std::ranges::all_of(run.mesh.GetTriangleNeighbors(triangle),
                             [&](int t) { return t != 0 && run.triangles[t] == TriangleState::Accepted; }) &&
         std::ranges::all_of(run.mesh.GetTriangle(triangle),
                             [&](int v) { return run.IsRight(run.GetSection(v)); });
}

}  // namespace

void FilletGrowth::Run(int seed) {
  if (!SettleSeed(m_Run, seed)) return;
  for (std::vector<int> front = FindNextFront(m_Run); !front.empty(); front = FindNextFront(m_Run)) {
    m_Run.accepted.clear();
    for (const int t : front) DecideTriangle(m_Run, t);
  }
  for (const int t : m_Run.mesh.GetTriangleIterator())
    if (IsGap(m_Run, t)) DecideTriangle(m_Run, t);
}

bool FilletGrowth::IsFillet() const {
  return m_Run.turn > VRKPI / 12 && std::ranges::count(m_Run.triangles, TriangleState::Accepted) > 0;
}

VRKRawCollint FilletGrowth::GetTriangles() const {
  VRKRawCollint triangles;
  for (const int t : m_Run.mesh.GetTriangleIterator())
    if (m_Run.triangles[t] == TriangleState::Accepted) triangles.Append(t);
  return triangles;
}
