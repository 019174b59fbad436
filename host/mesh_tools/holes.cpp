/*
 * Finds the border loops of a mesh or of a part of it. BorderWalk looks at the sides of the given
 * triangles, and from each border side not yet done Trace goes on from side to side, while CutLoop
 * takes out a loop whenever the walk returns to one of its vertices. The sides done are remembered
 * for the whole run, but the walk and the places in it start afresh with each trace. The loops are
 * moved out at the end, so a BorderWalk serves one run.
 */
#include "mesh_tools/holes.h"

#include <algorithm>

#include "mesh_tools/border_sides.h"
#include "system/number_set.h"

namespace {

template <class IsInside>
class BorderWalk {
 public:
  BorderWalk(const VRKIPolyMesh& mesh, IsInside isInside) : m_Border(mesh, isInside) {}

  template <class Triangles>
  std::vector<VRKRawCollint> Run(const Triangles& triangles) {
    for (const int t : triangles)
      for (int k = 0; k < 3; ++k)
        if (const VRKTriangleSide side{t, k}; m_Border.Contains(side) && !m_IsDone.Contains(side.GetNumber()))
          Trace(side);
    std::sort(m_Loops.begin(), m_Loops.end(), [](const VRKRawCollint& a, const VRKRawCollint& b) {
      return a[1] != b[1] ? a[1] < b[1] : a[2] < b[2];
    });
    return std::move(m_Loops);
  }

 private:
  // Follows the border from a side. When the walk meets a vertex already on it, the part since then is a
  // loop.
  void Trace(VRKTriangleSide side) {
    m_Walk = {m_Border.GetStart(side)};
    m_Place.RemoveAll();
    m_Place.Update(m_Walk[0], 0);
    // Insert fails on a side already passed, which ends the walk once it is back at its first
    // side.
    while (side.triangle != 0 && m_IsDone.Insert(side.GetNumber())) {
      const int vertex = m_Border.GetEnd(side);
      if (const int* place = m_Place.Find(vertex); place && *place >= 0) {
        CutLoop(*place);
      } else {
        m_Place.Update(vertex, static_cast<int>(m_Walk.size()));
        m_Walk.push_back(vertex);
      }
      side = m_Border.GetNext(side);
    }
    if (m_Walk.size() > 1) CutLoop(0);  // a walk that cannot close, on a mesh that is not manifold
  }

  // The vertex at first stays, since the walk goes on from it: when 5 8 3 9 returns to 8, 5 8
  // remains and the loop becomes 3 9 8 3.
  void CutLoop(int first) {
    std::vector<int> loop(m_Walk.begin() + first, m_Walk.end());
    for (std::size_t i = static_cast<std::size_t>(first) + 1; i < m_Walk.size(); ++i)
      m_Place.Update(m_Walk[i], -1);
    m_Walk.resize(static_cast<std::size_t>(first) + 1);
    std::rotate(loop.begin(), std::min_element(loop.begin(), loop.end()), loop.end());
    loop.push_back(loop[0]);
    m_Loops.emplace_back(std::move(loop));
  }

  const VRKBorderSides<IsInside> m_Border;
  VRKNumberSet m_IsDone;     // sides
  VRKMapOfIntToInt m_Place;  // of a vertex in the walk, −1 = no longer on it
  std::vector<int> m_Walk;
  std::vector<VRKRawCollint> m_Loops;
};

}  // namespace

std::vector<VRKRawCollint> VRKPolyGetHolesOper::Run(const VRKIPolyMesh& mesh) {
  return BorderWalk(mesh, [](int) { return true; }).Run(mesh.GetTriangleIterator());
}

std::vector<VRKRawCollint> VRKPolyGetHolesOper::Run(const VRKIPolyMesh& mesh, std::span<const int> triangles,
                                                    const std::function<bool(int triangle)>& isInside) {
  return BorderWalk(mesh, std::cref(isInside)).Run(triangles);
}
