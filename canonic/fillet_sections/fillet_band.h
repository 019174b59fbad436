#pragma once

#include <optional>

#include "fillet_sections/band_section.h"
#include "fillet_sections/border_lines.h"
#include "fillet_sections/parallel_cuts.h"
#include "kernels/canonic_oper_data.h"

// The band of triangles that is examined, and what the sections have told about its vertices and triangles.
struct FilletBand {
  FilletBand(const VRKIPolyMesh& band, double expectedRadius)
      : mesh(band),
        operData(&band, false),
        intersectors(kNbIntersectors, BandIntersector(band, expectedRadius)) {}

  const VRKIPolyMesh& mesh;
  VRKPolyCanonicOperData operData;
  std::vector<BandIntersector> intersectors;  // one for each thread

  // The longest border, and the second one when it is longer than a quarter of it. Made by FindBorders.
  std::vector<std::vector<int>> borders;
  std::vector<std::vector<VRKMathPoint>> borderPoints;
  std::optional<BorderLines> borderLines;

  struct Vertex {
    bool isOnBorder = false;
    bool isGood = false;     // its section has about the reference radius
    bool isCovered = false;  // passed by a good section: it needs none of its own
    double radius = 0;       // of its section; 0 = none
    double error = -1;       // of its section; −1 = none
    VRKMathVector axis;
  };
  std::vector<Vertex> vertices;         // by number; made by PrepareBand, filled by the sections
  std::vector<char> isTriangleReached;  // by number: a section of the reference radius passes it

  void Record(int vertex, const SectionOnVertex& section) {
    vertices[vertex].radius = section._Radius;
    vertices[vertex].error = section._FitError;
    vertices[vertex].axis = section._Axis;
  }
};

// band_preparation.cpp: false for a mesh without a border.
bool FindBorders(FilletBand& band);
bool PrepareBand(FilletBand& band);
// The two borders are circles that lie apart, and the surface leaves them along their axes, as a piece of
// tube does.
bool IsClosedBand(const FilletBand& band);

// band_strategies.cpp: the first sections, by the shape of the band.
std::vector<SectionOnVertex> CutFirstSections(FilletBand& band);

// band_propagation.cpp: sections where the first ones do not have the reference radius, within a fifth of it.
bool IsNearRadius(double radius, double reference);
int MarkGoodVertices(FilletBand& band, double reference);  // gives the number of the others
std::vector<SectionOnVertex> ComputeSectionsOnVertices(FilletBand& band, double reference);
void ReachTriangles(FilletBand& band, double reference);
