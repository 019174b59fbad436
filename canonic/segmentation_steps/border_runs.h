#pragma once

#include "segments/segmentation_run.h"

// A stretch of a patch's border along one neighbour.
struct BorderRun {
  int neighbour;           // a patch; 0 = the mesh's border, or triangles of no patch
  VRKRawCollint vertices;  // with the patch on the left; a closed run ends where it starts
};

// The loops of the border on which the triangles stand, cut where the neighbour changes.
std::vector<BorderRun> GetBorderRuns(const SegmentationRun& run, int patch, const VRKRawCollint& triangles);

// The angles by which the run turns, in degrees, save at its ends and beside them: there it bends towards the
// next neighbour.
std::vector<double> GetTurns(const SegmentationRun& run, const BorderRun& border);

// All angles lie within 5 degrees of their mean. Not so for a run without angles.
bool TurnsEvenly(std::span<const double> turns);
