/*
 * Finds the triangles that a patch surrounds without containing them, and adds them to it. The
 * borders of the patch are split by length: the long ones count as open, and from each short one a
 * HoleWalk spreads inwards until the zone is full or a limit is passed. What lies beyond the long
 * borders is collected first, since each walk needs it to notice that it has left a hole.
 */
#include "patch_growing/small_holes.h"

#include "mesh_tools/triangle_walk.h"

namespace {

double GetArea(const VRKIPolyMesh& mesh, int triangle) {
  double area = 0;
  VRKFacetNormal(mesh.GetTrianglePositions(triangle), &area);
  return area;
}

// Goes inwards from the border of a hole.
class HoleWalk {
 public:
  HoleWalk(const VRKIPolyMesh& mesh, const NumberSet& patch, const HoleRule& rule)
      : m_Mesh(mesh), m_Patch(patch), m_Rule(rule) {}

  void Enter(const BorderLoop& border) {
    for (int i = 1; i < border.vertices.Size(); ++i) {
      // One of the two triangles is in the patch and Take ignores it; the other is taken and
      // judged by the one in the patch.
      const auto [a, b] = m_Mesh.GetEdgeTrianglePair(border.vertices[i], border.vertices[i + 1]);
      Take(a, b);
      Take(b, a);
    }
  }
  // False when more than the area is met, or what does not suit, or a triangle beyond an open border: borders
  // that touch each other surround one zone together.
  bool Fill(double largestArea, const NumberSet& open) {
    // The set grows while it is read, so the loop ends when no new neighbour turns up. The limits
    // are tested before each spread, which stops a walk into open surface early.
    for (int i = 1; i <= m_Met.GetSize(); ++i) {
      const int t = m_Met.GetNumbers()[i];
      if (!m_Suits || m_Area > largestArea || open.Contains(t)) return false;
      for (const int next : VRKTrianglesBeside(m_Mesh, t))
        if (!m_Met.Contains(next)) Take(next, next);
    }
    return true;
  }
  const NumberSet& GetTriangles() const { return m_Met; }
  bool Suits() const { return m_Suits; }

 private:
  void Take(int triangle, int judged) {
    if (triangle == 0 || m_Patch.Contains(triangle)) return;
    if (m_Rule.suits && judged != 0 && !m_Rule.suits(judged)) m_Suits = false;
    // With a rule, a lone triangle of area 2 that is entered over three sides counts 6; without
    // one it counts 2. Add must stay on the left, or the triangle would not be recorded.
    if (m_Met.Add(triangle) || m_Rule.suits) m_Area += GetArea(m_Mesh, triangle);
  }

  const VRKIPolyMesh& m_Mesh;
  const NumberSet& m_Patch;
  const HoleRule& m_Rule;
  NumberSet m_Met;
  double m_Area = 0;
  bool m_Suits = true;
};

}  // namespace

VRKRawCollint FindTrianglesInHoles(const VRKIPolyMesh& mesh, const VRKRawCollint& patch,
                                   const HoleRule& rule) {
  const std::vector<BorderLoop> borders = GetBorderLoops(mesh, patch);
  if (borders.size() < 2) return {};
  const NumberSet isInPatch(patch);
  double area = 0;
  for (const int t : patch) area += GetArea(mesh, t);
  const double longest = std::ranges::max_element(borders, {}, &BorderLoop::length)->length;
  // If the longest border measures 100, one of 60 is open and one of 50 is a possible hole.
  const auto isLong = [&](const BorderLoop& border) { return border.length > longest / 2; };
  const HoleRule anything;
  // Entered but never filled: the first row of triangles beyond the open borders is enough to stop
  // a walk that gets there.
  HoleWalk outside(mesh, isInPatch, anything);
  for (const BorderLoop& border : borders)
    if (isLong(border)) outside.Enter(border);

  NumberSet found, refused;
  for (const BorderLoop& border : borders) {
    if (isLong(border)) continue;
    HoleWalk hole(mesh, isInPatch, rule);
    hole.Enter(border);
    // The walk gives up once it has met more than a quarter of the patch's area. Triangles refused
    // as unsuitable are kept out of the holes found after them.
    if (hole.Fill(area / 4, outside.GetTriangles()))
      found.Add(Without(hole.GetTriangles().GetNumbers(), refused));
    else if (!hole.Suits())
      refused.Add(hole.GetTriangles().GetNumbers());
  }
  return found.GetNumbers();
}

NumberSet FillSmallHoles(const ExpansionRun& run, const NumberSet& triangles) {
  const VRKechTimer timer;
  NumberSet filled = triangles;
  filled.Add(FindTrianglesInHoles(run._Mesh, triangles.GetNumbers()));
  ReportCPU(" ------------------ CPU FillHolesgenerateByExpand = ", timer);
  return filled;
}
