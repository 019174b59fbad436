#pragma once

#include "patch_growing/expansion_run.h"

// The cylinder of the straight round in long strips that a triangle of a part belongs to; none on others.
const std::optional<CylinderValues>& GetStraightRound(ExpansionRun& run, int triangle);

// Of more triangles than a strip has in one plane.
bool IsOfFlatFace(ExpansionRun& run, int triangle);

// Of a section's centre above the surface at its vertex.
double GetHeight(const ExpansionRun& run, const SectionOnVertex& section);

// From the surface at the seed to the ball's centre, along the normal: negative where the ball lies below.
double FindWayToBall(const ExpansionRun& run, const FilletRegion& blend, int seed);

// Under more noise no corners lie on one round of that radius.
bool ShowsRounds(const ExpansionRun& run, double radius);

// Adds what the blend of a part lacks of the tori and straight rounds on which the ball rolls, and names
// them. Where large triangles meet small ones, normals and sections are poor, and growth by them leaves out
// whole rounds.
void CompleteBlend(ExpansionRun& run, FilletRegion& blend);
