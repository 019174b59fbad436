#pragma once

#include "fillet_sections/growth_run.h"

// Decides by sections at its corners whether a triangle belongs to the fillet, or has to wait for others.
void DecideTriangle(GrowthRun& run, int triangle);
