#pragma once

#include "segments/segmentation_run.h"

// What the cleaners of patches and of their borders ask.

// How alike triangles are in size, from 0 to 20: 20 for equal ones, 10 at a ratio of 2.
struct Likeness {
  double ofMedians = 0, ofAreas = 0;
};

// The mean likeness of one triangle to a set, in logarithmic time.
class SizeStatistics {
 public:
  SizeStatistics() = default;
  SizeStatistics(const SegmentationRun& run, const VRKRawCollint& facets);
  Likeness Compare(const SegmentationRun& run, int facet) const;  // 0, 0 to an empty set

 private:
  struct Sizes {
    void Fill(const VRKRawColldouble& table, const VRKRawCollint& facets);
    double Compare(double size) const;

    std::vector<double> values;    // increasing
    std::vector<double> sums;      // of the values before each place
    std::vector<double> inverses;  // sums of 1 / value from each place on
  };
  Sizes m_Medians, m_Areas;
};

// The largest distance of the patch's triangles from its form; 0 for patches without one.
double GetSpread(const SegmentationRun& run, const VRKPolyGeometric2DPatch& patch);

// Those of some triangles that belong to the patch while all their neighbours lie in one other patch, with
// that patch.
struct EnclosedFacet {
  int facet, by;
};
std::vector<EnclosedFacet> GetEnclosedFacets(const SegmentationRun& run, int patch,
                                             const VRKRawCollint& facets);

// Splits a patch in several pieces and looks for the forms of those that have none. Gives the patches that
// hold the pieces; none when there is only one.
VRKRawCollint SplitAndRecognize(SegmentationRun& run, int patch, bool keepForm);

// Patches of fewer than four triangles go into neighbours on whose form they lie, or that have triangles of
// their size.
void AbsorbTinyPatches(SegmentationRun& run);
