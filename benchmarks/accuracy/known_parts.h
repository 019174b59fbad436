#pragma once

#include <random>
#include <string>
#include <vector>

#include "support/shapes.h"

// Random parts of which every face is known: turned ones, extruded outlines, bent pipes and single faces,
// from 10 to 100 mm large, somewhere within 100 mm of the origin.
struct KnownFace {
  int type = 0;           // one of VRKPolyGeometricForm::Type
  double radius = 0;      // of a torus that of its tube; 0 for planes and cones
  double ringRadius = 0;  // of a torus
};

struct KnownPart {
  support::Shape shape;
  std::vector<KnownFace> faces;
  std::vector<int> faceOf;  // by triangle, from 0; counted from 0, too

  // The triangles of a face, counted from 1.
  std::vector<int> GetTriangles(int face) const;
};

using Random = std::mt19937;

struct PartFamily {
  std::string name;
  KnownPart (*make)(Random& random);
};
const std::vector<PartFamily>& GetPartFamilies();

// The same part for the same seed.
KnownPart MakePart(const PartFamily& family, std::uint32_t seed);
