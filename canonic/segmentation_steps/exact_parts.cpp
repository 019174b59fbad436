#include "kernels/axis_across.h"
#include "mesh/facet_geometry.h"
#include "mesh_tools/triangle_walk.h"
#include "part_surface/exactness.h"
#include "part_surface/facet_limits.h"
#include "part_surface/facets_on_form.h"
#include "recognition/face_recognition.h"
#include "segmentation_steps/patch_type.h"
#include "segmentation_steps/steps.h"
#include "segments/patch_comparison.h"
#include "segments/patch_geometry.h"
#include "segments/patch_topology.h"
#include "segments/surface_on_form.h"
#include "system/number_set.h"
#include "system/parallel.h"

namespace {

// Triangles of one patch, and those of them that lie exactly on one form.
struct ExactPart {
  CanonicForm form;
  VRKRawCollint facets;
};

// By which corners may be off a form whose facets are so deep: a modeller's edges are less exact than its
// faces. The far side of a flat that is as wide as a facet is off by four times the depth. Coarse facets are
// so deep that corners which are off by a tenth of that would not tell how they lean.
double GetLargestOffset(const SegmentationRun& run, const ExactPart& part) {
  constexpr double kOfDepth = 0.1, kOfHeight = 0.008;
  double height = 0;  // of the widest facet
  for (const int facet : part.facets)
    height = std::max(height, VRKFacetSmallestHeight(run.mesh.GetTrianglePositions(facet)));
  return std::min(kOfDepth * GetLargestDistance(part.form, GetCentres(run, part.facets)), kOfHeight * height);
}

// Looks for the form of a patch that holds more than one face. Where faces touch smoothly, the corners of all
// are near one form between theirs, but only those of one face lie exactly on the form of that.
class PartFinder {
 public:
  PartFinder(const SegmentationRun& run, VRKRawCollint facets, const CanonicForm& form, double rounding)
      : m_Run(run), m_Facets(std::move(facets)), m_IsInside(m_Facets), m_Form(form), m_Rounding(rounding) {}

  // That at one end of the patch or the other. None where the corners there lie on no form.
  std::optional<ExactPart> Find() const {
    const int end = *std::prev(WalkInside(m_Facets[1]).end());
    for (const int start : {end, *std::prev(WalkInside(end).end())})
      if (const auto part = FindFrom(WalkInside(start))) return Grow(*part);
    return std::nullopt;
  }

 private:
  VRKRawCollint WalkInside(int start) const {
    return VRKWalkTriangles(m_Run.mesh, {start}, [&](int next) { return m_IsInside.Contains(next); });
  }
  // What the first triangles show, twice as many at a time.
  std::optional<ExactPart> FindFrom(const VRKRawCollint& way) const {
    std::optional<ExactPart> found;
    VRKRawCollint piece;
    for (const int facet : way) {
      piece.Append(facet);
      if (found ? piece.Size() < std::min(2 * found->facets.Size(), way.Size())
                : GetVerticesOfFacets(m_Run.mesh, piece).Size() < static_cast<int>(kEnoughVertices))
        continue;
      const auto form = Fit(piece, m_Rounding);
      if (!form) break;
      found = {*form, piece};
    }
    return found;
  }
  // Of the patch's kind, or a cylinder: two half rounds with a flat between lie near a torus.
  std::optional<CanonicForm> Fit(const VRKRawCollint& facets, double largest) const {
    const auto points = GetPositions(m_Run.mesh, GetVerticesOfFacets(m_Run.mesh, facets));
    const auto isNear = [&](const std::optional<CanonicForm>& form) {
      return form && GetLargestDistance(*form, points) <= largest && StandOnFourLines(*form, points);
    };
    std::optional<CanonicForm> form = FitAnew(m_Form, points);
    if (isNear(form)) return form;
    std::vector<VRKMathVector> normals;
    for (const int facet : facets) normals.push_back(m_Run._FacetNormals[facet]);
    form = FitCircleAlong(FitPoints(points), FindAxisAcross(normals));
    return isNear(form) ? form : std::nullopt;
  }
  // A form that was fitted to a small piece leaves the surface a little beyond it.
  ExactPart Grow(ExactPart part) const {
    for (;;) {
      const double offset = GetLargestOffset(m_Run, part);
      const VRKRawCollint whole = VRKWalkTriangles(m_Run.mesh, part.facets, [&](int next) {
        return m_IsInside.Contains(next) &&
               GetLargestDistance(part.form, m_Run.mesh.GetTrianglePositions(next)) <= offset;
      });
      const auto form = whole.Size() > part.facets.Size() ? Fit(whole, offset) : std::nullopt;
      if (!form) return part;
      part = {*form, whole};
    }
  }

  const SegmentationRun& m_Run;
  const VRKRawCollint m_Facets;
  const VRKNumberSet m_IsInside;
  const CanonicForm m_Form;
  const double m_Rounding;
};

// A patch, and the form that is looked for in it: that of the patch from which it comes, where it has none.
struct Trial {
  int patch;
  CanonicForm form;
};

std::optional<ExactPart> FindExactPart(const SegmentationRun& run, const Trial& trial) {
  const VRKPolyGeometric2DPatch& patch = *run.segments.GetPatch(trial.patch);
  const VRKRawCollint facets = patch.GetElements();
  const double rounding = run.GetRounding(facets);
  if (patch.IsFlat() || (patch.IsCurved() && HasCornersOnForm(run.data, facets, patch._Form, rounding)))
    return std::nullopt;
  const auto part = PartFinder(run, facets, GetTrueForm(trial.form), rounding).Find();
  return part && rounding <= GetLargestOffset(run, *part) ? part : std::nullopt;
}

// Those that are no facets of the form, neither whole nor cut.
VRKRawCollint GetOthers(const SegmentationRun& run, const VRKRawCollint& facets, const ExactPart& part) {
  FacetLimits limits(run.mesh, part.form, GetLargestOffset(run, part));
  for (const int facet : part.facets) limits.Learn(facet);
  const VRKNumberSet isOwn(part.facets);
  VRKRawCollint others;
  for (const int facet : facets)
    if (!isOwn.Contains(facet) && !limits.Allow(facet)) others.Append(facet);
  return others;
}

// The rest of the patch falls into connected pieces, which come as further trials.
std::vector<Trial> KeepPart(SegmentationRun& run, const Trial& trial, const ExactPart& part) {
  const int kept = run.segments.AddPatchOfForm(part.form).GetId();
  run.segments.AbsorbPatch(kept, trial.patch);
  const VRKRawCollint others = GetOthers(run, run.segments.GetPatch(kept)->GetElements(), part);
  if (others.Size() == 0) return {};
  const int rest = GiveForm(run, others, {});
  VRKRawCollint pieces = AnalyseConnexityOfPatch(run, rest, true);
  if (pieces.Size() == 0) pieces.Append(rest);
  std::vector<Trial> trials;
  for (const int piece : DetectForms(run, pieces, std::span(&kAllButFillets, 1), false)) {
    const CanonicForm& form = run.segments.GetPatch(piece)->_Form;
    trials.push_back({piece, IsNothing(form) ? trial.form : form});
  }
  return trials;
}

}  // namespace

void KeepExactParts(SegmentationRun& run) {
  std::vector<Trial> trials;
  for (const int id : run.segments.GetPartition().GetSubSets())
    if (const VRKPolyGeometric2DPatch& patch = *run.segments.GetPatch(id); patch.IsCurved())
      trials.push_back({id, patch._Form});
  while (!trials.empty()) {
    std::vector<std::optional<ExactPart>> parts(trials.size());
    VRKParallelFor(0, static_cast<int>(trials.size()),
                   [&](int i) { parts[i] = FindExactPart(run, trials[i]); });
    std::vector<Trial> next;
    for (std::size_t i = 0; i < trials.size(); ++i)
      if (parts[i]) std::ranges::move(KeepPart(run, trials[i], *parts[i]), std::back_inserter(next));
    trials = std::move(next);
  }
}
