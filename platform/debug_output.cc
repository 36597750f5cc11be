/*
 * Hands diagnostics as UTF-8 to one process-wide sink, or drops them while none is set.
 */
#include "platform/debug_output.h"

#include <atomic>

namespace tabrinx {
namespace {

std::atomic<DebugSink> g_sink{nullptr};

}  // namespace

DebugSink SetDebugSink(DebugSink sink) { return g_sink.exchange(sink); }

void WriteDebugOutput(std::string_view text) {
  // A single load serves test and call, so a concurrent reset cannot cause a null call.
  if (const DebugSink sink = g_sink.load()) sink(text);
}

void WriteDebugOutput(TextView text) {
  if (const DebugSink sink = g_sink.load()) sink(ToUtf8(text));
}

}  // namespace tabrinx
