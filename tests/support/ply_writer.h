#pragma once

#include <array>
#include <string>
#include <vector>

#include "mesh/mesh.h"

namespace support {

// Colours (each channel from 0 to 1) and named numbers for the vertices or the faces of a PLY file. An empty
// colour list writes none.
struct PlyColumns {
  struct Property {
    std::string name;
    std::vector<double> values;
  };
  std::vector<std::array<double, 3>> colours;
  std::vector<Property> properties;
};

// Entry i of a column belongs to vertex i + 1, or to the i-th living triangle. Throws std::runtime_error when
// the file cannot be written.
void WritePly(const std::string& path, const VRKIPolyMesh& mesh, const PlyColumns& perVertex,
              const PlyColumns& perFace = {});
void WritePly(const std::string& path, std::span<const VRKMathPoint> points, const PlyColumns& perPoint);

// Numbers from 0 to 7 have colours of their own; 8 is a darker 0, and so on.
std::array<double, 3> GetDistinctColour(int number);

}  // namespace support
