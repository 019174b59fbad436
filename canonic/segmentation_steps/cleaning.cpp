#include "segmentation_steps/cleaning.h"

#include "mesh_tools/triangle_walk.h"
#include "segmentation_steps/steps.h"
#include "segments/patch_comparison.h"
#include "system/parallel.h"

void SizeStatistics::Sizes::Fill(const VRKRawColldouble& table, const VRKRawCollint& facets) {
  values.reserve(static_cast<std::size_t>(facets.Size()));
  for (const int facet : facets) values.push_back(table[facet]);
  std::sort(values.begin(), values.end());
  sums.assign(values.size() + 1, 0);
  inverses.assign(values.size() + 1, 0);
  for (std::size_t i = 0; i < values.size(); ++i) sums[i + 1] = sums[i] + values[i];
  for (std::size_t i = values.size(); i-- > 0;) inverses[i] = inverses[i + 1] + 1 / values[i];
}

// Smaller values y count with y / size, larger ones with size / y.
double SizeStatistics::Sizes::Compare(double size) const {
  if (values.empty() || !(size > 0)) return 0;
  const auto place =
      static_cast<std::size_t>(std::upper_bound(values.begin(), values.end(), size) - values.begin());
  return 20 * (sums[place] / size + size * inverses[place]) / static_cast<double>(values.size());
}

SizeStatistics::SizeStatistics(const SegmentationRun& run, const VRKRawCollint& facets) {
  constexpr int kMany = 1000;  // most sets are the neighbours of one triangle
  const auto fill = [&](int i) {
    if (i == 0)
      m_Medians.Fill(run._FacetMedians, facets);
    else
      m_Areas.Fill(run._FacetAreas, facets);
  };
  if (facets.Size() >= kMany) {
    VRKParallelFor(0, 2, fill);
  } else {
    fill(0);
    fill(1);
  }
}

Likeness SizeStatistics::Compare(const SegmentationRun& run, int facet) const {
  return {m_Medians.Compare(run._FacetMedians[facet]), m_Areas.Compare(run._FacetAreas[facet])};
}

double GetSpread(const SegmentationRun& run, const VRKPolyGeometric2DPatch& patch) {
  const FacetDistance largest = GetLargestDistances(run, patch);
  return std::max(largest.ofVertices, largest.ofCentre);
}

std::vector<EnclosedFacet> GetEnclosedFacets(const SegmentationRun& run, int patch,
                                             const VRKRawCollint& facets) {
  std::vector<EnclosedFacet> enclosed;
  for (const int facet : facets) {
    if (run.segments.GetElementPatch(facet) != patch) continue;
    const VRKTrianglesBeside beside(run.mesh, facet);
    const int by = beside.begin() != beside.end() ? run.segments.GetElementPatch(*beside.begin()) : 0;
    if (by != 0 && by != patch && std::all_of(beside.begin(), beside.end(), [&](int next) {
          return run.segments.GetElementPatch(next) == by;
        }))
      enclosed.push_back({facet, by});
  }
  return enclosed;
}

VRKRawCollint SplitAndRecognize(SegmentationRun& run, int patch, bool keepForm) {
  VRKRawCollint pieces = AnalyseConnexityOfPatch(run, patch, keepForm);
  for (int& piece : pieces) piece = DetectOneForm(run, piece, kAllButFillets, false);
  return pieces;
}
