#include "cloud_primitives/tube_completion.h"

#include "cloud_primitives/adjacency.h"
#include "cloud_primitives/bend_pieces.h"
#include "cloud_primitives/first_planes.h"
#include "cloud_primitives/joining.h"
#include "cloud_primitives/refinement.h"
#include "cloud_primitives/region_growing.h"
#include "cloud_primitives/tube_checks.h"
#include "cloud_primitives/tube_growing.h"
#include "math/inertial_frame.h"
#include "system/parallel.h"

namespace {

// Rests of merges, and rows of planes that turn out to be no pipe.
void RemoveFalseTubes(CloudDetection& run) {
  const std::vector<TubePrimitive*> tubes = run._Primitives.GetAll<TubePrimitive>();
  std::vector<char> isTrue(tubes.size());
  VRKParallelFor(0, static_cast<int>(tubes.size()), [&](int i) {
    isTrue[i] = tubes[i]->_State != AbstractPrimitive::EXCLUDED &&
                IsTube(run, tubes[i]->_Content, tubes[i]->_Cylinder);
  });
  for (std::size_t i = 0; i < tubes.size(); ++i)
    if (!isTrue[i]) RemovePrimitive(run, *tubes[i]);
}

// Tubes lose the points that lie off them.
void StraightenTubes(CloudDetection& run) {
  const std::vector<TubePrimitive*> tubes = run._Primitives.GetAll<TubePrimitive>();
  std::vector<std::vector<int>> lost(tubes.size());
  VRKParallelFor(0, static_cast<int>(tubes.size()), [&](int i) {
    TubePrimitive& tube = *tubes[i];
    if (tube._Content.empty()) return;
    lost[i] = CutTails(run, tube._Content, tube._Cylinder);
    const CylinderValues straight = Straighten(run, tube._Content, tube._Cylinder);
    std::vector<int> matching, others;
    Match(run, tube._Content, straight, matching, others);
    lost[i].insert(lost[i].end(), others.begin(), others.end());
    tube._Content = std::move(matching);
    SetGeometry(run, tube, Refit(run, tube._Content, straight));
  });
  for (std::size_t i = 0; i < tubes.size(); ++i)
    for (const int point : lost[i])
      if (run._PrimitivesInv[point] == tubes[i]) run._PrimitivesInv[point] = nullptr;
}

// A strip of a pipe's wall that lies within the tolerance of a plane is not wider than this.
double GetWidestStrip(const CloudDetection& run) {
  return 4 * std::sqrt(run._ParamMaxRadius * run._ParamToleranceOnVertices);
}

double GetWidth(const CloudDetection& run, const PlanePrimitive& plane) {
  const auto frame = InertialFrame_P(GetPositions(run, plane._Content));
  return frame ? std::sqrt(12 * frame->variances[1]) : 0.0;  // of a rectangle
}

// From single points, over all that neither tubes nor walls have taken. Narrow planes and patches of
// left-over points lose points to them.
void GrowMissedTubes(CloudDetection& run) {
  PrepareGrowingRegion(run);
  const double widest = GetWidestStrip(run);
  std::vector<PlanePrimitive*> strips = run._Primitives.GetAll<PlanePrimitive>();
  std::erase_if(strips, [&](const PlanePrimitive* plane) {
    return !plane->_IsLeftOver && GetWidth(run, *plane) > widest;
  });
  for (const PlanePrimitive* strip : strips)
    for (const int point : strip->_Content) run._Tags[point] = 0;
  DetectCylindersWithGrowingRegion(run);
  for (PlanePrimitive* strip : strips)
    std::erase_if(strip->_Content, [&](int point) { return run._PrimitivesInv[point] != strip; });
}

// The earlier steps have added and removed points.
void FitToTheirPoints(CloudDetection& run) {
  const std::vector<TubePrimitive*> tubes = run._Primitives.GetAll<TubePrimitive>();
  VRKParallelFor(0, static_cast<int>(tubes.size()), [&](int i) {
    SetGeometry(run, *tubes[i], Refit(run, tubes[i]->_Content, tubes[i]->_Cylinder));
  });
}

}  // namespace

void CompleteTubes(CloudDetection& run) {
  StraightenTubes(run);
  RemoveFalseTubes(run);
  GiveBackToPlanes(run);
  update_planar_topology(run);
  RefineCylinders(run);
  GrowMissedTubes(run);
  JoinPiecesOfPipes(run);
  MergeCylindersWithPlanesBqv(run);
  FitToTheirPoints(run);
  JoinPiecesOfPipes(run);  // some have their true radius only now
}
