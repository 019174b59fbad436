#pragma once

#include <bit>
#include <cstdint>

#include "segments/segmentation_run.h"

// What the cleaners of patches and of their borders ask.

// How alike triangles are in size, from 0 to 20: 20 for equal ones, 10 at a ratio of 2.
struct Likeness {
  double ofMedians = 0, ofAreas = 0;
};

// Positive numbers in classes of nearly equal ones, 32 to a doubling. One comes or goes in a time that does
// not grow with their count.
class SizeClasses {
 public:
  void Add(double size);
  void Remove(double size);  // one that was added
  double GetLargest() const { return m_Classes.empty() ? 0 : m_Classes.back().largest; }  // to its class
  double GetMeanLikeness(double size) const;                                              // 0 to none

 private:
  struct Class {
    std::uint64_t number;
    int count;
    double sum, largest;  // the latter of all that have been in it
  };
  static std::uint64_t GetNumber(double size) { return std::bit_cast<std::uint64_t>(size) >> 47; }
  std::vector<Class>::iterator Find(std::uint64_t number);  // the first one that is not below

  std::vector<Class> m_Classes;  // increasing, none empty
  int m_Count = 0;
};

// The mean likeness of one triangle to a set.
class SizeStatistics {
 public:
  SizeStatistics() = default;
  SizeStatistics(const SegmentationRun& run, const VRKRawCollint& facets);
  void Add(const SegmentationRun& run, int facet);
  void Remove(const SegmentationRun& run, int facet);
  Likeness Compare(const SegmentationRun& run, int facet) const;  // 0, 0 to an empty set

 private:
  SizeClasses m_Medians, m_Areas;
};

// The largest distance of the patch's triangles from its form; 0 for patches without one.
double GetSpread(const SegmentationRun& run, const VRKPolyGeometric2DPatch& patch);

// Those of some triangles that belong to the patch while all their neighbours lie in one other patch, with
// that patch. One that has neighbours across a single side must fit the form of that patch.
struct EnclosedFacet {
  int facet, by;
};
std::vector<EnclosedFacet> GetEnclosedFacets(const SegmentationRun& run, int patch,
                                             const VRKRawCollint& facets);

// Splits all patches in several pieces and looks for the forms of those pieces that have none. Gives the
// patches that hold them. With `keepForms` the largest piece of each keeps its own.
VRKRawCollint SplitAndRecognize(SegmentationRun& run, bool keepForms);

// Patches of fewer than four triangles go into neighbours on whose form they lie, or that have triangles of
// their size.
void AbsorbTinyPatches(SegmentationRun& run);
