#pragma once

#include "growth_of_rounds/fillet_region.h"

// Where the centre of the ball stands when it touches a corner of a blend's triangles.
struct BallPlace {
  VRKMathPoint centre;
  bool isOnRound = false;                    // of those that are known
  const SectionOnVertex* section = nullptr;  // null on known rounds, without one, and where it leans
  double deviation = 0;                      // of the section's centre
};
using BallPlaces = std::vector<BallPlace>;  // by vertex of the blend's own mesh

// On the ring or axis of the round that holds the corner, which is exact; else at the centre of the section
// there, or one radius along the normal. The sections are by vertex.
BallPlaces PlaceBalls(const ExpansionRun& run, const FilletRegion& blend, const VRKIPolyMesh& mesh,
                      const std::vector<const SectionOnVertex*>& sections);

// The line along which the ball's centre moves: from one end of a blend to the other, or once round a ring,
// whose last point is the first again.
struct BallPath {
  BallPath(std::vector<VRKMathPoint> line, bool closes);
  double GetLength() const { return lengths.back(); }
  VRKMathPoint GetPoint(double length) const;

  std::vector<VRKMathPoint> centres;
  std::vector<double> lengths{0};  // up to each centre
  bool isClosed;
};
BallPath FindBallPath(const VRKIPolyMesh& mesh, const BallPlaces& places, double radius);
