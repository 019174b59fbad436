/*
 * Adds to a patch the triangles of small holes inside it. The borders of the patch are split by
 * length: long ones count as its outside, and from each short one a HoleWalk floods inwards over
 * triangles that are not in the patch. A flood that grows too large or reaches the outside is
 * dropped whole, so a hole is filled completely or not at all.
 */
#include "growth/small_holes.h"

#include "growth/region_tools.h"
#include "growth/report_cpu.h"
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
  HoleWalk(const VRKIPolyMesh& mesh, const OrderedNumbers& patch) : m_Mesh(mesh), m_Patch(patch) {}

  // Both triangles of each border edge are offered; Take drops the one that belongs to the patch.
  // The border must be closed, or its last edge would be missed.
  void Enter(const BorderLoop& border) {
    for (int i = 1; i < border.vertices.Size(); ++i)
      for (const int t : m_Mesh.GetEdgeTrianglePair(border.vertices[i], border.vertices[i + 1])) Take(t);
  }
  // False when more than the area is met, or a triangle beyond an open border: borders that touch each other
  // surround one zone together.
  bool Fill(double largestArea, const OrderedNumbers& open) {
    // The set is both the queue and the record of what was met: Take appends to it while the loop
    // reads it.
    for (int i = 1; i <= m_Met.GetSize(); ++i) {
      const int t = m_Met.GetNumbers()[i];
      if (m_Area > largestArea || open.Contains(t)) return false;
      for (const int next : VRKTrianglesBeside(m_Mesh, t)) Take(next);
    }
    return true;
  }
  const OrderedNumbers& GetTriangles() const { return m_Met; }

 private:
  void Take(int triangle) {
    // 0 stands for no triangle. Add comes last, so that an area is counted only for a triangle
    // that is new.
    if (triangle != 0 && !m_Patch.Contains(triangle) && m_Met.Add(triangle))
      m_Area += GetArea(m_Mesh, triangle);
  }

  const VRKIPolyMesh& m_Mesh;
  // Held by reference, so the patch must outlive the walk and stay unchanged.
  const OrderedNumbers& m_Patch;
  OrderedNumbers m_Met;
  double m_Area = 0;
};

VRKRawCollint FindTrianglesInHoles(const VRKIPolyMesh& mesh, const OrderedNumbers& patch) {
  const std::vector<BorderLoop> borders = GetBorderLoops(mesh, patch.GetNumbers());
  if (borders.size() < 2) return {};
  double area = 0;
  for (const int t : patch) area += GetArea(mesh, t);
  // With lengths of 100, 60 and 20 the first two are long, being above 50, and only the third is
  // tried as a hole.
  const double longest = std::ranges::max_element(borders, {}, &BorderLoop::length)->length;
  const auto isLong = [&](const BorderLoop& border) { return border.length > longest / 2; };
  // Only entered, never filled: it holds just the triangles directly beyond the long borders.
  HoleWalk outside(mesh, patch);
  for (const BorderLoop& border : borders)
    if (isLong(border)) outside.Enter(border);

  OrderedNumbers found;
  for (const BorderLoop& border : borders) {
    if (isLong(border)) continue;
    // A new walk for each border, so that the area starts from 0 and the holes are judged one by
    // one.
    HoleWalk hole(mesh, patch);
    hole.Enter(border);
    // A patch of area 8 takes in holes of up to 2 each.
    if (hole.Fill(area / 4, outside.GetTriangles())) found.Add(hole.GetTriangles().GetNumbers());
  }
  return found.GetNumbers();
}

}  // namespace

OrderedNumbers FillSmallHoles(const ExpansionRun& run, const OrderedNumbers& triangles) {
  const VRKechTimer timer;
  OrderedNumbers filled = triangles;
  // The patch keeps its order, and the triangles of the holes follow it.
  filled.Add(FindTrianglesInHoles(run._Mesh, triangles));
  ReportCPU(" ------------------ CPU FillHolesgenerateByExpand = ", timer);
  return filled;
}
