#include "patch_growing/expansion_run.h"

namespace {

// The triangles outside the region that a border surrounds; none when their area exceeds the limit.
std::optional<NumberSet> FindEnclosed(ExpansionRun& run, const BorderLoop& loop, double areaLimit) {
  NumberSet enclosed;
  double area = 0;
  const auto take = [&](int triangle) {
    if (triangle != 0 && !run._Region.Contains(triangle) && enclosed.Add(triangle))
      area += GetShape(run, triangle).area;
  };
  for (int i = 1; i < loop.vertices.Size(); ++i)
    for (const int t : run._Mesh.GetEdgeTrianglePair(loop.vertices[i], loop.vertices[i + 1])) take(t);
  for (int i = 1; i <= enclosed.GetSize() && area <= areaLimit; ++i)
    for (const int t : run._Mesh.GetTriangleNeighbors(enclosed.GetNumbers()[i])) take(t);
  if (area > areaLimit) return std::nullopt;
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
    VRKRawCollint filling;
    for (auto loop = loops.begin(); loop != loops.end(); ++loop) {
      const bool isLong = loop == outer || loop->length > outer->length / 2;
      const auto enclosed = isLong ? std::nullopt : FindEnclosed(run, *loop, areaLimit);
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
