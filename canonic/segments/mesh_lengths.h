#pragma once

#include <algorithm>
#include <cmath>

#include "VRKPolyCanonicTolerances.h"
#include "mesh/mesh.h"

// Of the noise that MeshLengths state.
inline constexpr double kNoisePerDeviation = 4.4;

// What counts as near, and as large, on one mesh. All steps ask here, so that none tells apart what the noise
// hides, and small or large parts are judged like others.
struct MeshLengths {
  MeshLengths() = default;
  // An Exact that the caller has not set suits the size of the part.
  MeshLengths(const VRKIPolySurface& mesh, const VRKPolyCanonicTolerances& tolerances, bool isExactSet);

  double noise = 0;      // farther off hardly a vertex lies; 0 on clean meshes
  double unit = 1;       // that small lengths in millimetres have here: less on parts below 50 mm
  double largeUnit = 1;  // the same of large radii: more on parts above 2 m
  double exact = 0.02;   // Exact, before the noise widens it
  double flat = 0.05;    // of the vertices of a face from its plane, within Sag

  // A distance in millimetres from which on vertices lie off a form.
  double Get(double millimetres) const { return Widen(millimetres * unit); }
  double Widen(double length) const { return std::max(length, noise); }
  // The same for a curved form: a hundredth of its radius, 0.1 at most.
  double GetTolerance(double radius) const { return Widen(std::min(radius / 100, 0.1 * unit)); }
  // Of a surface that bends so much per millimetre. Square it for Gaussian curvatures.
  double GetCurvature(double perMillimetre) const { return perMillimetre / std::pow(unit, 2.0 / 3); }
};
