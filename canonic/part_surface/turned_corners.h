#pragma once

#include <vector>

#include "kernels/canonic_form.h"
#include "mesh/mesh.h"

// What a cone or cylinder leaves on the corners of a part with flat sides: the chamfer of hexagon heads and
// nuts, a square bar that was turned round. Each corner shows two or three of its facets, too few to tell it
// from planes; all of them together do.
struct TurnedCorners {
  CanonicForm form;                    // a cone reaches over all corners
  std::vector<VRKRawCollint> corners;  // the triangles of each
};

// Those along the border of a flat face across the axis. A corner of a single facet counts where others show
// the form; planes that turn by more than the facets of a round stay planes. The rounding is the distance by
// which vertices may be off their place.
std::vector<TurnedCorners> FindTurnedCorners(const VRKIPolyMesh& mesh, const VRKRawCollint& face,
                                             double rounding);
