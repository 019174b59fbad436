#include "fillet_sections/fillet_growth.h"

#include <algorithm>

#include "fillet_sections/growth_front.h"
#include "fillet_sections/growth_seed.h"
#include "fillet_sections/triangle_decision.h"

void FilletGrowth::Run(int seed) {
  if (!SettleSeed(m_Run, seed)) return;
  for (std::vector<int> front = FindNextFront(m_Run); !front.empty(); front = FindNextFront(m_Run)) {
    m_Run.accepted.clear();
    for (const int t : front) DecideTriangle(m_Run, t);
  }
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
