#pragma once

#include <array>

// The traces that an application may list for the canonic operators. No operator writes to them:
// messages go to VRKHVMOutput.
struct VRKTraceModule {
  const char* name;
  const char* description;
  int mode;
  const char* output;
  int size;
};
inline constexpr std::array<VRKTraceModule, 2> kTraceModules{
    {{"VRKPolyCanonicOperators", "Traces for module VRKPolyCanonicOperators", 1, "STDERR", 1024},
     {"VRKPolySegmentOperators", "VRKPolySegmentOperators module traces", 0, "STDERR", 1024}}};
