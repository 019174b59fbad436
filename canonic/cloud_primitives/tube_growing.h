#pragma once

#include "cloud_primitives/cloud_detection.h"

// Tubes of the old pipeline, grown from random seeds over the free points.
void DetectCylindersWithGrowingRegion(CloudDetection& run);
// Joins the pieces of one tube. The first piece keeps its form.
void MergeBrokenPrimitives(CloudDetection& run);
