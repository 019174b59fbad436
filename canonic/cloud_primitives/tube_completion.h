#pragma once

#include "cloud_primitives/cloud_detection.h"

// The last step towards the tubes of versions 1 and 2. They make tubes of rows of planes, but thin and noisy
// pipes come as no such row, and rows run on into bends. Afterwards pipes are whole and lie amid their
// points.
void CompleteTubes(CloudDetection& run);
