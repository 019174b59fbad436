#pragma once

#include "cloud_primitives/cloud_detection.h"

// The detections that a caller may choose between. Search structures, normals and an empty primitive list are
// there before, results after.
void call_new_run_v2(CloudDetection& run);
void call_new_run_v1(CloudDetection& run);
void call_old_run(CloudDetection& run);  // the only one that looks for junctions

// The kinds that a pipeline has to look for: tubes, spheres and cones are made of planes, junctions alone ask
// for tubes.
int AddNeededKinds(int searchMode);
// What versions 1 and 2 do alike after their search for planes and tubes, as far as these kinds ask for it.
void FinishRun(CloudDetection& run, int kinds);

// The planes that picks start from, in place of all primitives: every pick starts alike, whatever others have
// changed before.
void StartPickAnew(CloudDetection& run);
