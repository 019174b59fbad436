#pragma once

#include "fillet_sections/growth_run.h"

// Grows a fillet from a seed triangle in waves. Each triangle of a wave is decided by plane sections at its
// corners, which cross only what is found so far and the triangles round the corner.
class FilletGrowth {
 public:
  // Points of a section may miss its circle by a share of the radius.
  static constexpr double kLargestError = 0.05;
  FilletGrowth(const VRKIPolyMesh& mesh, bool keepsPoints, double errorOfSections = kLargestError)
      : m_Run(mesh, keepsPoints, errorOfSections) {}
  void Run(int seed);

  const GrowthRun::Radii& GetRadii() const { return m_Run.radii; }  // of the sections at the seed
  // Whether there are triangles, and some section turns so far that its radius means something: on a nearly
  // flat face any does.
  bool IsFillet() const;
  double GetMeanFitError() const { return m_Run.meanFitError; }
  // Without their points unless these are kept.
  std::span<const SectionOnVertex> GetSections() const { return m_Run.sections; }
  VRKRawCollint GetTriangles() const;  // increasing

 private:
  GrowthRun m_Run;
};
