#pragma once

#include "growth_on_scans/scan_recognition.h"

// On a scan: the whole strip between two zones of deactivated triangles, when the seed lies in one.
std::optional<RecognitionStart> PropagateInActiveCase(const ExpansionRun& run);
