#pragma once

#include "segments/segmentation_run.h"

// Cuts a curve into circular arcs of four vertices or more, one subset each, and one subset for all other
// vertices. Arcs start at the given vertices only. Fills the cover anew; the layer may be null.
void FindArcsOfCurve(const VRKIPolyCurve& curve, const SegmentationOptions& options,
                     const VRKIPolyCurveVertexIterator& vertices, VRKPolyIntegerSetCover& cover,
                     VRKPolySegmentLayer* layer);
