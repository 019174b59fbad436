#pragma once

#include <optional>
#include <variant>
#include <vector>

#include "curve.h"
#include "mesh.h"

// Exact geometry that an application may attach to a cell. The kind is a type of VRKPolyGeometricForm: plane,
// cylinder, cone, sphere or torus.
struct VRKPolyMathSurface {
  int kind = 0;
  VRKMathPoint point;
  VRKMathVector direction1, direction2, axis;
  double radius = 0, angle = 0;
};
struct VRKPolyMathCurve {
  enum Kind { Line = 0x1200, Circle = 0x1400 };
  int kind = 0;
  VRKMathPoint centre;
  VRKMathVector axis;
  double radius = 0;
};

struct VRKPolyFace {
  VRKPolyPtr<VRKIPolyMesh> surface;
  std::optional<VRKPolyMathSurface> support;
};
struct VRKPolyEdge {
  VRKIPolyCurve curve;
  std::optional<VRKPolyMathCurve> support;
};
using VRKPolyCell = std::variant<VRKPolyFace, VRKPolyEdge>;

// A polyhedral body: its faces, edges and vertices, each vertex with its points.
struct VRKPolyBody {
  std::vector<VRKPolyFace> faces;
  std::vector<VRKPolyEdge> edges;
  std::vector<std::vector<VRKMathPoint>> vertices;
  double sag = 0;  // largest distance between the body and the shape it stands for; 0 = unknown
};
