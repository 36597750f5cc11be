#pragma once

#include <vector>

#include "coordsys/database/backend.h"

namespace tabrinx {

// What the sample module serves and what it notes. The test owns it and gives its address as the
// database's location, so that it outlives the module.
struct SampleModule {
  struct Row {
    uint32_t kind;
    kx_dbrec record;
  };
  std::vector<Row> rows;  // objects only
  bool counts = true;
  int unreadableIndex = -1;
  int lack = 0;  // unless 0, every call fails with this errno value

  bool isOpen = false;
  int reads = 0;  // calls of get and lookup; unguarded on purpose
};

// While this variable is set the module has no vector to give.
inline constexpr char kSampleModuleBroken[] = "TABRINX_SAMPLE_MODULE_BROKEN";

}  // namespace tabrinx
