#pragma once

#include <ostream>

#include "export.h"

// Where operators write their messages. Each thread has a stream of its own; its text is gathered up to the
// end of a line and written as whole lines, so that workers neither race nor mix their lines.
struct VRK_EXPORT VRKHVMOutput {
  static std::ostream& GetOut();

  // Where the lines go: std::clog at start, null = nowhere. Gives back the former target.
  static std::ostream* SetTarget(std::ostream* target);
};
