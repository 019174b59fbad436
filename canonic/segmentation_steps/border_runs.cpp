#include "segmentation_steps/border_runs.h"

#include <numeric>

#include "mesh_tools/holes.h"
#include "segments/patch_geometry.h"
#include "segments/patch_topology.h"

std::vector<BorderRun> GetBorderRuns(const SegmentationRun& run, int patch, const VRKRawCollint& triangles) {
  const auto isInside = [&](int triangle) { return run.segments.GetElementPatch(triangle) == patch; };
  std::vector<BorderRun> runs;
  for (const VRKRawCollint& loop : VRKPolyGetHolesOper::Run(run.mesh, triangles, isInside)) {
    const int count = loop.Size() - 1;  // the last vertex repeats the first
    const auto getVertex = [&](int i) { return loop[i % count + 1]; };
    std::vector<int> across(static_cast<std::size_t>(count));
    for (int i = 0; i < count; ++i)  // the triangle on the right of the way runs against it
      across[i] =
          run.segments.GetElementPatch(getEdgeRightTriangle(run.mesh, getVertex(i), getVertex(i + 1)));
    int start = 0;
    while (start < count && across[start] == across[(start + count - 1) % count]) ++start;
    start %= count;  // one neighbour all round
    for (int i = start; i < start + count; ++i) {
      const int neighbour = across[i % count];
      if (i == start || neighbour != runs.back().neighbour) runs.push_back({neighbour, {getVertex(i)}});
      runs.back().vertices.Append(getVertex(i + 1));
    }
  }
  return runs;
}

std::vector<double> GetTurns(const SegmentationRun& run, const BorderRun& border) {
  const std::vector<VRKMathPoint> p = GetPositions(run.mesh, border.vertices);
  std::vector<double> turns;
  for (std::size_t k = 3; k + 1 < p.size(); ++k)
    turns.push_back((p[k - 1] - p[k - 2]).AngleTo(p[k] - p[k - 1]));
  return turns;
}

bool TurnsEvenly(std::span<const double> turns) {
  constexpr double kEven = 5;
  if (turns.empty()) return false;
  const double mean = std::accumulate(turns.begin(), turns.end(), 0.0) / static_cast<double>(turns.size());
  return std::all_of(turns.begin(), turns.end(), [&](double turn) { return std::abs(turn - mean) <= kEven; });
}
