#pragma once

#include <istream>
#include <string>

#include "support/shapes.h"

namespace support {

// Reads positions and faces of a Wavefront OBJ file; polygons become fans, everything else is passed over (a
// mesh vertex has one normal, which the mesh makes itself). Throws std::runtime_error with file, line and
// reason for a file that cannot be read or holds no vertex, a coordinate that is not a finite number and a
// face that names an unknown or repeated vertex.
Shape ReadObj(const std::string& path);
Shape ReadObj(std::istream& input, const std::string& name);

}  // namespace support
