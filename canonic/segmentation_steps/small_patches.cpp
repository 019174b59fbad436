#include <map>
#include <set>

#include "kernels/folded_angle.h"
#include "math/box.h"
#include "mesh_tools/triangle_walk.h"
#include "part_surface/exactness.h"
#include "segmentation_steps/steps.h"
#include "segments/patch_comparison.h"
#include "segments/patch_geometry.h"
#include "segments/patch_topology.h"
#include "segments/surface_on_form.h"

namespace {

constexpr double kSmooth = 30;  // degrees

// Its form does, and the patch is not smaller: a face of one large triangle is no part of the round beside
// it.
bool Takes(const SegmentationRun& run, const VRKPolyGeometric2DPatch& patch, int facet) {
  return EstimateAreaOfPatch(run, patch) >= run._FacetAreas[facet] &&
         AddFacetToCanonicPatch(run, facet, patch);
}

// The patch across the side where a triangle of its size continues it best, if it takes it.
int GetSmoothestNeighbour(const SegmentationRun& run, int facet) {
  int best = 0;
  double smallest = 90;
  for (const int next : VRKTrianglesBeside(run.mesh, facet)) {
    const int owner = run.segments.GetElementPatch(next);
    if (owner == 0 || !CompareTwoFacets(run, facet, next)) continue;
    const double angle = FoldedAngle(run._FacetNormals[facet], run._FacetNormals[next]);
    if (!(angle < smallest)) continue;
    smallest = angle;
    best = owner;
  }
  return best != 0 && Takes(run, *run.segments.GetPatch(best), facet) ? best : 0;
}

// What lone triangles ask of the patches beside them, kept up: thousands may lie beside one large face.
class PatchSurveys {
 public:
  explicit PatchSurveys(const SegmentationRun& run) : m_Run(run) {}

  double GetDiagonal(int patch) { return Get(patch).box.GetDiagonal(); }
  // Whether some triangle of the patch hardly turns from another one.
  bool BendsLike(int patch, int facet);

 private:
  // Triangles by the direction of their normal: of the cells that directions lie in, few hold any.
  using Cell = std::array<int, 3>;
  struct Survey {
    PatchFollower facets;
    VRKMathBox box;
    std::map<Cell, std::vector<int>> byNormal;
  };
  static constexpr double kCellSize = 0.25;

  Survey& Get(int patch);

  const SegmentationRun& m_Run;
  std::map<int, Survey> m_Surveys;
};

PatchSurveys::Survey& PatchSurveys::Get(int patch) {
  Survey& survey = m_Surveys[patch];
  const auto forget = [&] {
    survey.box = {};
    survey.byNormal.clear();
  };
  for (const int facet : survey.facets.GetNew(m_Run.segments.GetPartition(), patch, forget)) {
    for (const VRKMathPoint& p : m_Run.mesh.GetTrianglePositions(facet)) survey.box.AddInside(p);
    const VRKMathVector cell = m_Run._FacetNormals[facet] / kCellSize;
    const auto round = [](double x) { return static_cast<int>(std::lround(x)); };
    survey.byNormal[{round(cell.x), round(cell.y), round(cell.z)}].push_back(facet);
  }
  return survey;
}

bool PatchSurveys::BendsLike(int patch, int facet) {
  const VRKMathVector normal = m_Run._FacetNormals[facet];
  const double farthest =  // from the middle of a cell that holds such a normal
      2 * std::sin(kSmooth / 2 / VRKRadianToDegree) + std::sqrt(3.0) / 2 * kCellSize;
  return std::ranges::any_of(Get(patch).byNormal, [&](const auto& entry) {
    const auto& [cell, facets] = entry;
    const VRKMathVector middle = kCellSize * VRKMathVector{1.0 * cell[0], 1.0 * cell[1], 1.0 * cell[2]};
    return std::min((middle - normal).Norm(), (middle + normal).Norm()) <= farthest &&
           std::ranges::any_of(
               facets, [&](int of) { return FoldedAngle(m_Run._FacetNormals[of], normal) < kSmooth; });
  });
}

// Of the neighbours that bend like the triangle somewhere and take it, the one nearest in size.
int GetAcceptingNeighbour(const SegmentationRun& run, PatchSurveys& surveys, int id, int facet) {
  const double diagonal = EstimateDiagonalOfPatch(run, *run.segments.GetPatch(id));
  int best = 0;
  double smallest = VRKMathInfinite;
  for (const int next : run.segments.GetPatchNeighbors(id)) {
    if (!Takes(run, *run.segments.GetPatch(next), facet) || !surveys.BendsLike(next, facet)) continue;
    const double difference = std::abs(surveys.GetDiagonal(next) - diagonal);
    if (!(difference < smallest)) continue;
    smallest = difference;
    best = next;
  }
  return best;
}

}  // namespace

void RemoveIsolateTriangles(SegmentationRun& run) {
  PatchSurveys surveys(run);
  for (bool hasMerged = true; hasMerged;) {
    hasMerged = false;
    for (const int id : run.segments.GetPartition().GetSubSets()) {
      const VRKPolyGeometric2DPatch& patch = *run.segments.GetPatch(id);
      if (patch.GetNbElements() != 1) continue;
      const int facet = patch.GetFirstElement();
      int taker = GetSmoothestNeighbour(run, facet);
      if (taker == 0) taker = GetAcceptingNeighbour(run, surveys, id, facet);
      if (taker == 0) continue;
      run.segments.AbsorbPatch(taker, id);
      hasMerged = true;
    }
  }
}

namespace {

// A contour that zigzags belongs to no form of its own.
bool HasRaggedBorder(SegmentationRun& run, int id) {
  constexpr double kSharp = 45, kManyTurns = 0.25;  // degrees; of the vertices
  UpdatePatchTopologyBqv(run, id);
  const std::vector<VRKRawCollint> loops = run.segments.GetPatch(id)->GetContour().GetLoops();
  const auto longest = std::max_element(loops.begin(), loops.end(),
                                        [](const auto& a, const auto& b) { return a.Size() < b.Size(); });
  if (longest == loops.end()) return false;
  const std::vector<VRKMathPoint> p = GetPositions(run.mesh, *longest);
  int nbTurns = 0;
  for (std::size_t k = 2; k < p.size(); ++k)
    nbTurns += FoldedAngle(p[k - 1] - p[k - 2], p[k] - p[k - 1]) >= kSharp;
  return nbTurns > std::max(4, static_cast<int>(kManyTurns * static_cast<double>(p.size())));
}

// Free surfaces take in what is negligible beside them, in rounds, by increasing number and one patch at a
// time. Thousands of specks may lie beside one face, so that only those surfaces come round again whose
// answer a merge may have changed.
class SmallPatchRemover {
 public:
  explicit SmallPatchRemover(SegmentationRun& run) : m_Run(run) {}
  void Run();

 private:
  static constexpr double kNegligible = 100, kDoubtful = 50;  // ratios of areas

  struct Turn {
    int round, surface;
    auto operator<=>(const Turn&) const = default;
  };
  int GetNegligibleNeighbour(const VRKPolyGeometric2DPatch& surface);
  void Absorb(const Turn& turn, int small);

  SegmentationRun& m_Run;
  std::set<Turn> m_Turns;
  VRKHTable_K_D<std::pair<int, int>, char> m_Creased;  // surface and neighbour that meet in a crease
};

// The smallest neighbour that continues the free surface with triangles of its size, if it is small enough to
// go; 0 without one.
int SmallPatchRemover::GetNegligibleNeighbour(const VRKPolyGeometric2DPatch& surface) {
  constexpr double kSimilar = 10;  // ratio of sizes
  const int id = surface.GetId();
  const double area = EstimateAreaOfPatch(m_Run, surface);
  double largest = kDoubtful;
  int smallest = 0;
  for (const int next : m_Run.segments.GetPatchNeighbors(id)) {
    const VRKPolyGeometric2DPatch& other = *m_Run.segments.GetPatch(next);
    const double ratio = area / EstimateAreaOfPatch(m_Run, other);
    if (!(ratio > largest) || m_Creased.Find({id, next}) ||
        GetMedianRatio(m_Run, surface, other) > kSimilar || GetAreaRatio(m_Run, surface, other) > kSimilar)
      continue;
    const Joint joint = GetJoint(m_Run, id, next, kSmooth);
    if (joint == Joint::Creased) m_Creased.Insert({id, next}, 1);
    if (joint != Joint::Smooth) continue;
    largest = ratio;
    smallest = next;
  }
  if (smallest == 0 || largest > kNegligible) return smallest;
  const VRKPolyGeometric2DPatch& other = *m_Run.segments.GetPatch(smallest);
  return (other.IsCylinder() || other.IsCone()) && HasRaggedBorder(m_Run, smallest) ? smallest : 0;
}

void SmallPatchRemover::Absorb(const Turn& turn, int small) {
  const auto comeAgain = [&](int surface) {
    m_Turns.insert({surface > turn.surface ? turn.round : turn.round + 1, surface});
  };
  const double area = EstimateAreaOfPatch(m_Run, *m_Run.segments.GetPatch(turn.surface));
  for (const int next : m_Run.segments.GetPatchNeighbors(small)) comeAgain(next);
  m_Run.segments.AbsorbPatch(turn.surface, small);
  comeAgain(turn.surface);
  for (const int next : m_Run.segments.GetPatchNeighbors(turn.surface))
    if (EstimateAreaOfPatch(m_Run, *m_Run.segments.GetPatch(next)) > kDoubtful * area) comeAgain(next);
}

void SmallPatchRemover::Run() {
  for (const int id : m_Run.segments.GetPartition().GetSubSets()) m_Turns.insert({0, id});
  while (!m_Turns.empty()) {
    const Turn turn = m_Turns.extract(m_Turns.begin()).value();
    const auto* surface = m_Run.segments.GetPatchAs<VRKPolyFreeSurfPatch>(turn.surface);
    if (const int small = surface ? GetNegligibleNeighbour(*surface) : 0) Absorb(turn, small);
  }
}

}  // namespace

void RemoveSmallPatches(SegmentationRun& run) {
  SmallPatchRemover(run).Run();
}

namespace {

// A wall of few corners between free-form rounds is no facet of theirs: its triangles are larger.
bool IsFacetOfFreeSurface(const SegmentationRun& run, const VRKPolyGeometric2DPatch& crumb,
                          const VRKPolyGeometric2DPatch& surface) {
  constexpr double kLarger = 2;  // mean area
  const auto getMean = [&](const VRKPolyGeometric2DPatch& patch) {
    return EstimateAreaOfPatch(run, patch) / patch.GetNbElements();
  };
  return ComparePatches(run, surface, crumb) &&
         (!crumb.IsFlat() || getMean(crumb) <= kLarger * getMean(surface));
}

// The larger patch that goes on over a crumb: a form on which this lies as closely as its own triangles, or a
// surface without one; 0 without any.
int GetPatchThatGoesOn(const SegmentationRun& run, int crumb, std::span<const FacetDistance> largest) {
  const VRKPolyGeometric2DPatch& patch = *run.segments.GetPatch(crumb);
  const double area = EstimateAreaOfPatch(run, patch);
  for (const int next : run.segments.GetPatchNeighbors(crumb)) {
    const VRKPolyGeometric2DPatch& other = *run.segments.GetPatch(next);
    if (other.IsFlat() || EstimateAreaOfPatch(run, other) <= area ||
        !AreSmoothlyJoined(run, crumb, next, kSmooth))
      continue;
    if (other.IsCurved() ? LiesOnForm(run.data, patch.GetElements(), other._Form, largest[next])
                         : IsFacetOfFreeSurface(run, patch, other))
      return next;
  }
  return 0;
}

}  // namespace

void JoinCrumbs(SegmentationRun& run) {
  VRKRawCollint crumbs;
  for (const int id : run.segments.GetPartition().GetSubSets())
    if (GetVerticesOfFacets(run.mesh, run.segments.GetPatch(id)->GetElements()).Size() <
        static_cast<int>(kEnoughVertices))
      crumbs.Append(id);
  const std::vector<FacetDistance> largest = GetLargestDistancesOfCurved(run);
  for (bool hasJoined = true; hasJoined;) {
    hasJoined = false;
    for (const int id : crumbs)
      if (const int taker = run.segments.IsPatchRegistred(id) ? GetPatchThatGoesOn(run, id, largest) : 0) {
        run.segments.AbsorbPatch(taker, id);
        hasJoined = true;
      }
  }
}
