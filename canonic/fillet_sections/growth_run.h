#pragma once

#include "fillet_sections/vertex_sections.h"

// Angle between two lines, 0 … π/2.
double GetLineAngle(const VRKMathVector& a, const VRKMathVector& b);
// From the circle of a section, moved along the fillet.
double GetDistanceFromCircle(const SectionOnVertex& section, const VRKMathPoint& p);

// Largest angles, radians, of a way that still runs along the fillet: surely, and more or less.
inline constexpr double kAlong = VRKPI / 8, kMoreOrLessAlong = VRKPI / 4;
// Largest distance from a section's circle, as a share of its radius.
inline constexpr double kOnCircle = 0.01;
// Largest difference between equal radii, as a share of them.
inline constexpr double kRightRadius = 0.02;

enum class TriangleState : char { Unknown, InFront, Accepted, Rejected, Waiting };
enum class VertexState : char { Unknown, HasSection, Rejected, Waiting1, Waiting2, Waiting3 };

// What all steps of a fillet's growth share.
struct GrowthRun {
  GrowthRun(const VRKIPolyMesh& mesh, bool keepsPoints, double errorOfSections);
  GrowthRun(const GrowthRun&) = delete;  // the cutter points to isCrossed
  GrowthRun& operator=(const GrowthRun&) = delete;

  const SectionOnVertex* GetSection(int vertex) const {  // null without one
    return sectionOfVertex[vertex] > 0 ? &sections[sectionOfVertex[vertex] - 1] : nullptr;
  }
  void Record(SectionOnVertex section, int vertexOfCut);
  SectionOnVertex MoveAlong(SectionOnVertex section, int vertex) const;
  bool IsSmooth(int triangle, int neighbour) const;
  bool IsNear(const SectionOnVertex& section, double share) const;  // to the radius at the seed
  bool IsRight(const SectionOnVertex* section) const;

  const VRKIPolyMesh& mesh;
  const bool keepsPoints;
  const double errorOfSections;  // largest distance of their points from the circle, as a share of the radius
  VertexSections cutter;
  std::vector<char> isCrossed;         // by triangle: sections may pass it
  std::vector<VRKMathVector> normals;  // of the triangles
  std::vector<TriangleState> triangles;
  std::vector<VertexState> vertices;
  std::vector<int> sectionOfVertex;  // from 1; 0 = none
  std::vector<SectionOnVertex> sections;
  std::vector<int> cutAt;     // by section: the vertex at which it was cut
  std::vector<int> accepted;  // in this wave
  std::vector<int> pending;   // tried again when no wave is left
  bool isSecondRound = false;

  // Written where the seed is settled. Of the sections there; −1 before.
  struct Radii {
    double mean = -1, smallest = -1, largest = -1;
  };
  Radii radii;
  double radiusBand = 0.3;  // largest difference of a section from the mean, as a share of it

  double meanFitError = 0;
  double turn = 0;  // largest angle of a section that shows a circle
};
