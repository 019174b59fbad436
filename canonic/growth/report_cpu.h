/*
 * Writes a label and the timer's CPU reading divided by 1000, then a blank line.
 */
#pragma once

#include "system/environment.h"
#include "system/output.h"

inline void ReportCPU(const char* label, const VRKechTimer& timer) {
  VRKHVMOutput::GetOut() << label << timer.GetCPU() / 1000.0 << "\n\n";
}
