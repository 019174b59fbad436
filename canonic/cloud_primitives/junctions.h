#pragma once

#include "cloud_primitives/cloud_detection.h"

// One end of a tube.
struct CylinderExtremity {
  TubePrimitive* primitive = nullptr;
  VRKMathPoint centre;
  VRKMathVector direction;  // out of the tube
  double radius = 0;
  bool available = true;         // no junction uses it yet
  std::vector<int> around = {};  // the connected sets of free points round it that are not flat, by number
};

// Couplers, tees and elbows between the free ends of tubes. Couplers and tees have no points; elbows take
// theirs, and the ends of their tubes are cut back.
void DetectPipingJunctions(CloudDetection& run);

std::array<CylinderExtremity, 2> ComputeCylinderExtremities(TubePrimitive& tube);
bool HaveSimilarRadii(const CylinderExtremity& a, const CylinderExtremity& b, double largestDifference);

// elbows.cpp

// Fills in what lies around the ends. A pipe turns back only between ends with a common set: of hundreds of
// parallel pipes that drops nearly all pairs at once.
void FindFreePointsAround(const CloudDetection& run, std::span<CylinderExtremity> ends);
ElbowPrimitive* DetectElbow(CloudDetection& run, const CylinderExtremity& a, const CylinderExtremity& b);
