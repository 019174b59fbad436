#pragma once

#include "blocks/vertex_slope_operator.h"

// The elements through which a line may climb from a saddle into a run of its higher neighbours: the run, and
// the triangles beside it that cross the saddle's level. None (empty) into a run that is open at the border
// when the saddle is one of the border.
VRKPolyVertexSlopeOperator::Wedge_t GetWayUp(const VRKPolyVertexSlopeOperator::Wedge_t& higher,
                                             int saddleKind);

// No line climbs from a saddle along the border.
bool RunsAlongBorder(const VRKIPolyMesh& mesh, const Slope& slope);
