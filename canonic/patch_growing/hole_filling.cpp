#include "mesh_tools/triangle_walk.h"
#include "patch_growing/expansion_run.h"

namespace {

VRKRawCollint GetTrianglesBeyond(const ExpansionRun& run, const BorderLoop& loop) {
  VRKRawCollint beyond;
  for (int i = 1; i < loop.vertices.Size(); ++i)
    for (const int t : run._Mesh.GetEdgeTrianglePair(loop.vertices[i], loop.vertices[i + 1]))
      if (t != 0 && !run._Region.Contains(t)) beyond.Append(t);
  return beyond;
}

// The triangles outside the region that a border surrounds; none when their area exceeds the limit, or when
// they reach an open border: loops that meet in a vertex surround one zone together.
std::optional<NumberSet> FindEnclosed(ExpansionRun& run, const BorderLoop& loop, double areaLimit,
                                      const NumberSet& open) {
  NumberSet enclosed;
  double area = 0;
  bool isOpen = false;
  const auto take = [&](int triangle) {
    if (triangle == 0 || run._Region.Contains(triangle) || !enclosed.Add(triangle)) return;
    area += GetShape(run, triangle).area;
    isOpen = isOpen || open.Contains(triangle);
  };
  for (const int t : GetTrianglesBeyond(run, loop)) take(t);
  for (int i = 1; i <= enclosed.GetSize() && area <= areaLimit && !isOpen; ++i)
    for (const int t : VRKTrianglesBeside(run._Mesh, enclosed.GetNumbers()[i])) take(t);
  if (area > areaLimit || isOpen) return std::nullopt;
  return enclosed;
}

}  // namespace

int FillSmallHoles(ExpansionRun& run) {
  const VRKechTimer timer;
  const std::vector<BorderLoop> loops = GetBorderLoops(run._Mesh, run._Region.GetNumbers());
  int nbOpen = 1;
  if (loops.size() > 1) {
    nbOpen = 0;
    const double areaLimit = 0.25 * AddUp(run, run._Region.GetNumbers()).area;
    const auto isShorter = [](const BorderLoop& a, const BorderLoop& b) { return a.length < b.length; };
    const auto outer = std::max_element(loops.begin(), loops.end(), isShorter);
    const auto isLong = [&](const BorderLoop& loop) { return loop.length > outer->length / 2; };
    NumberSet open;
    for (const BorderLoop& loop : loops)
      if (isLong(loop)) open.Add(GetTrianglesBeyond(run, loop));
    VRKRawCollint filling;
    for (const BorderLoop& loop : loops) {
      const auto enclosed = isLong(loop) ? std::nullopt : FindEnclosed(run, loop, areaLimit, open);
      if (enclosed)
        filling.Append(enclosed->GetNumbers());
      else
        ++nbOpen;
    }
    run._Region.Add(filling);
  }
  ReportCPU(" ------------------ CPU FillHolesgenerateByExpand = ", timer);
  return nbOpen;
}
