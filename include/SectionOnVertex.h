#pragma once

#include <vector>

#include "../host/math/vector.h"

// One plane section of a fillet: the circle that fits it best. Every fillet recogniser gives its sections as
// such records. Lengths in model units, −1 = not known.
struct SectionOnVertex {
  double _FitError = -1;  // largest distance of a section point from the circle
  double _Radius = -1;
  VRKMathPoint _Center;
  VRKMathVector _Axis;  // unit normal of the section plane: the fillet's direction there
  int _Vertex = -1;     // mesh vertex through which the section was cut; 0 = found not to fit the others
  double _Angle = -1;   // of the arc, radians; 2π for a closed section
  std::vector<VRKMathPoint> _Points;  // in order along the section; left out unless asked for
};
