/*
 * Cuts a patch's border into runs and judges how evenly a run bends. GetBorderRuns and GetTurns
 * treat whole runs at once. SmoothBorder starts from one triangle instead: Holds asks IsSmoothAt
 * about sides not judged yet, which walks the run with Follow and files its verdict in m_IsSmooth.
 * Vertex lists count from 1, and 0 stands for no triangle or no patch.
 */
#include "segmentation_steps/border_runs.h"

#include "mesh_tools/holes.h"
#include "segments/patch_geometry.h"
#include "segments/patch_topology.h"

std::vector<BorderRun> GetBorderRuns(const SegmentationRun& run, int patch) {
  const auto isInside = [&](int triangle) { return run.segments.GetElementPatch(triangle) == patch; };
  std::vector<BorderRun> runs;
  for (const VRKRawCollint& loop : VRKPolyGetHolesOper::Run(
           run.mesh, BoundaryFacetsOfPatch(run, *run.segments.GetPatch(patch)), isInside)) {
    const int count = loop.Size() - 1;  // the last vertex repeats the first
    const auto getVertex = [&](int i) { return loop[i % count + 1]; };
    std::vector<int> across(static_cast<std::size_t>(count));
    for (int i = 0; i < count; ++i)  // the triangle on the right of the way runs against it
      across[i] =
          run.segments.GetElementPatch(getEdgeRightTriangle(run.mesh, getVertex(i), getVertex(i + 1)));
    // Starting where the neighbour changes keeps a run whole that passes the loop's first vertex:
    // with 5, 7, 7, 5 across, start becomes 1 and the runs are 7, 7 and 5, 5.
    int start = 0;
    while (start < count && across[start] == across[(start + count - 1) % count]) ++start;
    start %= count;  // one neighbour all round
    for (int i = start; i < start + count; ++i) {
      const int neighbour = across[i % count];
      // The test for start opens a new run for each loop, even if the loop before ended along the
      // same neighbour.
      if (i == start || neighbour != runs.back().neighbour) runs.push_back({neighbour, {getVertex(i)}});
      runs.back().vertices.Append(getVertex(i + 1));
    }
  }
  return runs;
}

TurnsOfRun GetTurns(const SegmentationRun& run, const BorderRun& border) {
  const std::vector<VRKMathPoint> p = GetPositions(run.mesh, border.vertices);
  TurnsOfRun turns;
  // The first turn lies between the second and third side, so fewer than five vertices give none.
  for (std::size_t k = 3; k + 1 < p.size(); ++k) turns.Add((p[k - 1] - p[k - 2]).AngleTo(p[k] - p[k - 1]));
  return turns;
}

int SmoothBorder::GetNeighbour(VRKTriangleSide side) const {
  return m_Run.segments.GetElementPatch(m_Run.mesh.GetTriangleNeighbors(side.triangle)[side.corner]);
}

// The next side of the run; none at its end.
VRKTriangleSide SmoothBorder::Follow(VRKTriangleSide side, bool isForward) const {
  const VRKTriangleSide next = isForward ? m_Sides.GetNext(side) : m_Sides.GetPrevious(side);
  return next.triangle != 0 && GetNeighbour(next) == GetNeighbour(side) ? next : VRKTriangleSide{};
}

VRKMathVector SmoothBorder::GetDirection(VRKTriangleSide side) const {
  return m_Run.mesh.GetVertexPosition(m_Sides.GetEnd(side)) -
         m_Run.mesh.GetVertexPosition(m_Sides.GetStart(side));
}

bool SmoothBorder::IsSmoothAt(VRKTriangleSide start) {
  constexpr double kSmooth = 30;  // degrees
  struct Way {
    VRKTriangleSide last;
    std::optional<double> turn = {};  // towards the last side; counts once another side follows
    bool isOpen = true;
  };
  std::array<Way, 2> ways{{{start}, {start}}};
  // A start at the run's end is itself a side whose turn does not count.
  const bool isAtEnd = Follow(start, true).triangle == 0 || Follow(start, false).triangle == 0;
  std::vector<VRKTriangleSide> met{start};
  TurnsOfRun turns;
  bool isSmooth = true;
  while (isSmooth && (ways[0].isOpen || ways[1].isOpen))
    for (const bool isForward : {false, true}) {
      Way& way = ways[isForward];
      if (!way.isOpen) continue;
      const VRKTriangleSide next = Follow(way.last, isForward);
      const bool isClosed = next.GetNumber() == ways[!isForward].last.GetNumber();  // all round
      if (isClosed) ways[!isForward].isOpen = false;
      way.isOpen = next.triangle != 0 && !isClosed;
      if (!way.isOpen) continue;
      if (way.turn) turns.Add(*way.turn);
      if (met.size() > 1 || !isAtEnd) way.turn = GetDirection(way.last).AngleTo(GetDirection(next));
      way.last = next;
      met.push_back(next);
      // The largest turn and the spread can only grow, so once both tests fail no further side can
      // mend it.
      isSmooth = turns.GetLargest() <= kSmooth || turns.CanBecomeEven();
    }
  // A small spread was enough to go on but does not decide: turns of 40, 40, 40 and 48 differ by
  // 8, yet 48 lies 6 from their mean of 42.
  if (isSmooth) isSmooth = !turns.IsEmpty() && (turns.GetLargest() <= kSmooth || turns.AreEven());
  // After a walk that broke off, this covers only the sides met so far.
  for (const VRKTriangleSide& side : met) m_IsSmooth.Update(side.GetNumber(), isSmooth);
  return isSmooth;
}

bool SmoothBorder::Holds(int triangle) {
  for (int k = 0; k < 3; ++k) {
    const VRKTriangleSide side{triangle, k};
    if (!m_Sides.Contains(side)) continue;
    // A side that is not smooth is stored as 0, so only a null pointer means not judged yet.
    const int* known = m_IsSmooth.Find(side.GetNumber());
    if (known ? *known != 0 : IsSmoothAt(side)) return true;
  }
  return false;
}
