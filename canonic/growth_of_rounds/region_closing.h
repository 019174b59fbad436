#pragma once

#include "growth/expansion_run.h"

// Fills notches in the border of a fillet's triangles, whatever their form, save with those set aside and
// those unlike their neighbours.
OrderedNumbers CloseFilletRegion(ExpansionRun& run, const OrderedNumbers& triangles,
                                 const OrderedNumbers& setAside);
