#pragma once

#include <vector>

#include "kernels/canonic_form.h"
#include "mesh/mesh.h"

// What a cone leaves on the corners of a head with flat sides, as of hexagon bolts and nuts. Each corner
// shows two or three of its facets, too few to tell a cone from planes; all of them together do.
struct CornerChamfer {
  TruncatedCone cone;                  // reaches over all corners
  std::vector<VRKRawCollint> corners;  // the triangles of each
};

// Those along the border of a flat face. A corner of a single facet counts where others show the cone; planes
// that turn by more than the facets of a round stay planes. The rounding is the distance by which vertices
// may be off their place.
std::vector<CornerChamfer> FindCornerChamfers(const VRKIPolyMesh& mesh, const VRKRawCollint& face,
                                              double rounding);
