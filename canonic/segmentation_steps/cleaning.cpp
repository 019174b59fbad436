/*
 * Provides the measures and lists that cleaning decisions rest on. SizeStatistics feeds the
 * medians and areas of triangles into two SizeClasses, which compare a size with classes instead
 * of single triangles. GetEnclosedFacets only lists triangles and leaves moving them to its
 * caller, while SplitAndRecognize does change the segmentation: it breaks up patches and passes
 * the pieces on to form detection.
 */
#include "segmentation_steps/cleaning.h"

#include "mesh_tools/triangle_walk.h"
#include "segmentation_steps/steps.h"
#include "segments/patch_geometry.h"
#include "segments/surface_on_form.h"

// The bits of positive doubles sort like their values, so classes sorted by number are sorted by
// size, too. Sizes 1.0 and 1.03 share a class; 1.04 falls into the next.
std::vector<SizeClasses::Class>::iterator SizeClasses::Find(std::uint64_t number) {
  return std::lower_bound(m_Classes.begin(), m_Classes.end(), number,
                          [](const Class& c, std::uint64_t other) { return c.number < other; });
}

void SizeClasses::Add(double size) {
  const std::uint64_t number = GetNumber(size);
  auto found = Find(number);
  // Inserting at the place found keeps the order that the binary search relies on.
  if (found == m_Classes.end() || found->number != number) found = m_Classes.insert(found, {number, 0, 0, 0});
  ++found->count;
  found->sum += size;
  found->largest = std::max(found->largest, size);
  ++m_Count;
}

// The class is not checked: the size must have been added before, with exactly the same value or
// one of its class.
void SizeClasses::Remove(double size) {
  const auto found = Find(GetNumber(size));
  // Dropping an empty class keeps GetMeanLikeness from dividing by a count of 0.
  if (--found->count == 0)
    m_Classes.erase(found);
  else
    found->sum -= size;
  --m_Count;
}

double SizeClasses::GetMeanLikeness(double size) const {
  if (m_Count == 0 || !(size > 0)) return 0;
  double sum = 0;
  for (const Class& c : m_Classes) {
    const double mean = c.sum / c.count;
    // Each class counts by its number of members: for sizes 2, 2 and 1 compared with 2, the sum is
    // 2 * 1 + 0.5 = 2.5 and the result 20 * 2.5 / 3, about 16.7.
    sum += c.count * (mean < size ? mean / size : size / mean);
  }
  return 20 * sum / m_Count;
}

SizeStatistics::SizeStatistics(const SegmentationRun& run, const VRKRawCollint& facets) {
  for (const int facet : facets) Add(run, facet);
}

void SizeStatistics::Add(const SegmentationRun& run, int facet) {
  m_Medians.Add(run._FacetMedians[facet]);
  m_Areas.Add(run._FacetAreas[facet]);
}

// The triangle's median and area must still be those it was added with.
void SizeStatistics::Remove(const SegmentationRun& run, int facet) {
  m_Medians.Remove(run._FacetMedians[facet]);
  m_Areas.Remove(run._FacetAreas[facet]);
}

Likeness SizeStatistics::Compare(const SegmentationRun& run, int facet) const {
  return {m_Medians.GetMeanLikeness(run._FacetMedians[facet]),
          m_Areas.GetMeanLikeness(run._FacetAreas[facet])};
}

double GetSpread(const SegmentationRun& run, const VRKPolyGeometric2DPatch& patch) {
  const FacetDistance largest = GetLargestDistances(run, patch);
  return std::max(largest.ofVertices, largest.ofCentre);
}

namespace {

// The patch that holds all neighbours of a triangle; 0 without one. Across two sides these have all of its
// corners. Across one they leave the third corner free: folded away from them, it is a face of its own.
int GetEnclosingPatch(const SegmentationRun& run, int facet) {
  const VRKTrianglesBeside beside(run.mesh, facet);
  const int patch = beside.begin() != beside.end() ? run.segments.GetElementPatch(*beside.begin()) : 0;
  if (patch == 0 || std::any_of(beside.begin(), beside.end(),
                                [&](int next) { return run.segments.GetElementPatch(next) != patch; }))
    return 0;
  // A 0 marks a side without a neighbour; at most one such side leaves two that hold the triangle.
  const bool isHeld = std::ranges::count(run.mesh.GetTriangleNeighbors(facet), 0) < 2;
  return isHeld || AddFacetToCanonicPatch(run, facet, *run.segments.GetPatch(patch)) ? patch : 0;
}

}  // namespace

std::vector<EnclosedFacet> GetEnclosedFacets(const SegmentationRun& run, int patch,
                                             const VRKRawCollint& facets) {
  std::vector<EnclosedFacet> enclosed;
  // Of two enclosed triangles side by side neither is listed, since each has a neighbour in its
  // own patch.
  for (const int facet : facets)
    if (run.segments.GetElementPatch(facet) == patch)
      if (const int by = GetEnclosingPatch(run, facet); by != 0 && by != patch)
        enclosed.push_back({facet, by});
  return enclosed;
}

VRKRawCollint SplitAndRecognize(SegmentationRun& run, bool keepForms) {
  // Patches found whole here yield no pieces below, so only split ones reach DetectForms.
  FindWholePatches(run);
  VRKRawCollint pieces;
  for (const int id : run.segments.GetPartition().GetSubSets())
    pieces.Append(AnalyseConnexityOfPatch(run, id, keepForms));
  return DetectForms(run, pieces, std::span(&kAllButFillets, 1), false);
}
