/*
 * Adds to a region the zones that its shorter borders surround. The borders are sorted by length
 * first; then a flood from the outer side of each short one collects what lies there, and gives up
 * as soon as the zone proves too large or runs into the outer side of a long border.
 */
#include "mesh_tools/triangle_walk.h"
#include "patch_growing/expansion_run.h"

namespace {

VRKRawCollint GetTrianglesBeyond(const ExpansionRun& run, const NumberSet& region, const BorderLoop& loop) {
  VRKRawCollint beyond;
  // Only consecutive vertices make a side, so a closed loop has to repeat its first vertex at the
  // end.
  for (int i = 1; i < loop.vertices.Size(); ++i)
    for (const int t : run._Mesh.GetEdgeTrianglePair(loop.vertices[i], loop.vertices[i + 1]))
      if (t != 0 && !region.Contains(t)) beyond.Append(t);
  return beyond;
}

// The triangles outside the region that a border surrounds; none when their area exceeds the limit, or when
// they reach an open border: loops that meet in a vertex surround one zone together.
std::optional<NumberSet> FindEnclosed(ExpansionRun& run, const NumberSet& region, const BorderLoop& loop,
                                      double areaLimit, const NumberSet& open) {
  NumberSet enclosed;
  double area = 0;
  bool isOpen = false;
  const auto take = [&](int triangle) {
    if (triangle == 0 || region.Contains(triangle) || !enclosed.Add(triangle)) return;
    area += GetShape(run, triangle).area;
    isOpen = isOpen || open.Contains(triangle);
  };
  for (const int t : GetTrianglesBeyond(run, region, loop)) take(t);
  // The set is its own queue: its size is read anew at each step, so triangles taken here are
  // visited in turn. A triangle met twice adds its area once.
  for (int i = 1; i <= enclosed.GetSize() && area <= areaLimit && !isOpen; ++i)
    for (const int t : VRKTrianglesBeside(run._Mesh, enclosed.GetNumbers()[i])) take(t);
  if (area > areaLimit || isOpen) return std::nullopt;
  return enclosed;
}

}  // namespace

NumberSet FillSmallHoles(ExpansionRun& run, const NumberSet& triangles) {
  const VRKechTimer timer;
  NumberSet filled = triangles;
  const std::vector<BorderLoop> loops = GetBorderLoops(run._Mesh, triangles.GetNumbers());
  if (loops.size() > 1) {
    const double areaLimit = 0.25 * AddUp(run, triangles.GetNumbers()).area;
    const double longest = std::ranges::max_element(loops, {}, &BorderLoop::length)->length;
    // With borders of 40, 25 and 12 the limit is 20: only the last is tried as a hole.
    const auto isLong = [&](const BorderLoop& loop) { return loop.length > longest / 2; };
    // This has to be complete before the first flood, which may reach any of the long borders.
    NumberSet open;
    for (const BorderLoop& loop : loops)
      if (isLong(loop)) open.Add(GetTrianglesBeyond(run, triangles, loop));
    for (const BorderLoop& loop : loops)
      if (!isLong(loop))
        if (const auto enclosed = FindEnclosed(run, triangles, loop, areaLimit, open))
          filled.Add(enclosed->GetNumbers());
  }
  ReportCPU(" ------------------ CPU FillHolesgenerateByExpand = ", timer);
  return filled;
}
