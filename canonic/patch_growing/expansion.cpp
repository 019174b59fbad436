#include "patch_growing/expansion.h"

int ExpandPatch(const VRKIPolySurface&, int, int, const ExpansionSettings&, Expansion&) {
  return 1;
}

HRESULT GrowExpandedPatch(const VRKIPolySurface&, int, int, const ExpansionSettings&,
                          VRKPolyIntegerSetPartition& partition, VRKPolySegmentLayer&) {
  partition.Empty();
  return E_FAIL;
}
