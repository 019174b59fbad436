#include "cloud_primitives/tube_completion.h"

#include "cloud_primitives/bend_pieces.h"
#include "cloud_primitives/joining.h"
#include "cloud_primitives/refinement.h"
#include "cloud_primitives/region_growing.h"
#include "cloud_primitives/tube_growing.h"
#include "math/inertial_frame.h"
#include "system/parallel.h"

namespace {

// Tubes off many of their points, rests of merges, pieces of bends, and what is too short to tell from them.
void RemoveFalseTubes(CloudDetection& run) {
  constexpr double kFitting = 80;  // percent
  for (TubePrimitive* tube : run._Primitives.GetAll<TubePrimitive>())
    if (tube->_State == AbstractPrimitive::EXCLUDED ||
        tube->_End1.DistanceTo(tube->_End2) < tube->_Cylinder.radius ||
        GetWelcomePercentage(run, GetPositions(run, tube->_Content), tube->_Cylinder) < kFitting ||
        IsPieceOfBend(run, tube->_Content, tube->_Cylinder))
      RemovePrimitive(run, *tube);
}

void RefitTubes(CloudDetection& run) {
  const std::vector<TubePrimitive*> tubes = run._Primitives.GetAll<TubePrimitive>();
  std::vector<std::vector<int>> tails(tubes.size());
  VRKParallelFor(0, static_cast<int>(tubes.size()), [&](int i) {
    TubePrimitive& tube = *tubes[i];
    if (tube._Content.empty()) return;
    tails[i] = CutTails(run, tube._Content, tube._Cylinder);
    SetGeometry(run, tube, Refit(run, tube._Content, tube._Cylinder));
  });
  for (std::size_t i = 0; i < tubes.size(); ++i)
    for (const int point : tails[i])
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

// From single points, over all that neither tubes nor walls have taken. Narrow planes lose points to them.
void GrowMissedTubes(CloudDetection& run) {
  PrepareGrowingRegion(run);
  const double widest = GetWidestStrip(run);
  std::vector<PlanePrimitive*> strips = run._Primitives.GetAll<PlanePrimitive>();
  std::erase_if(strips, [&](const PlanePrimitive* plane) { return GetWidth(run, *plane) > widest; });
  for (const PlanePrimitive* strip : strips)
    for (const int point : strip->_Content) run._Tags[point] = 0;
  DetectCylindersWithGrowingRegion(run);
  for (PlanePrimitive* strip : strips)
    std::erase_if(strip->_Content, [&](int point) { return run._PrimitivesInv[point] != strip; });
}

}  // namespace

void CompleteTubes(CloudDetection& run) {
  RefitTubes(run);
  RemoveFalseTubes(run);
  RefineCylinders(run);
  GrowMissedTubes(run);
  JoinPiecesOfPipes(run);
  MergeCylindersWithPlanesBqv(run);
}
