#pragma once

#include "growth/expansion_run.h"

// The patch without faces that it surrounds. Growths fill the small holes of a region, as if all that it
// surrounds were dirt. But the flat end of a cone and a pocket in a pipe are faces of their own. The corners
// of a flat end or of a bore may all stand on the rim, so that their distance does not tell. Without the
// seed, too, when that stands across the form or in a bore.
OrderedNumbers LeaveOutSurroundedFaces(ExpansionRun& run, const FormRegion& region);
// On a scan, where such faces lie far off the form.
OrderedNumbers LeaveOutFarFaces(ExpansionRun& run, const FormRegion& region);
