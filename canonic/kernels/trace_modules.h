#pragma once

#include <array>

// Under these names an application lists the traces of the canonic operators. No operator writes any.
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
