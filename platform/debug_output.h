// The one way out for diagnostics meant for a debugger. Silent unless a sink is set.
#pragma once

#include <string_view>

#include "platform/unicode.h"

namespace tabrinx {

// Gets UTF-8, on whichever thread has something to say.
using DebugSink = void (*)(std::string_view text);

// Returns the sink that was set before; null is silence.
DebugSink SetDebugSink(DebugSink sink);

void WriteDebugOutput(std::string_view text);
void WriteDebugOutput(TextView text);

}  // namespace tabrinx
