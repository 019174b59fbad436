#pragma once

#include "segments/segmentation_run.h"

// Makes the patches of a finished segmentation anew, cuts the long open fillets among them into pieces, and
// writes all back under new numbers. Without a fillet nothing changes. 1 when the patches name triangles that
// the surface does not have, or the surface has gaps in its numbering; else 0.
int TrimFillets(const VRKIPolySurface& surface, const SegmentationOptions& options,
                SegmentationReport& report, VRKPolyIntegerSetPartition& partition,
                VRKPolySegmentLayer& layer);
