#pragma once

// Both libraries are built with hidden symbols; what callers may link to carries this mark.
#define VRK_EXPORT __attribute__((visibility("default")))
