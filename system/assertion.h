#pragma once

namespace tabrinx {

// Receives the text of a failed assertion and returns at once: a library must not stop its host.
// It is the place for a breakpoint.
void AssertionDialog(const char16_t* expression);

}  // namespace tabrinx

// Documents an invariant. The condition is evaluated once, in every build. The code after it runs
// whether or not the condition held, so it never takes the place of a check.
#define TABRINX_ASSERT(condition) \
  ((condition) ? static_cast<void>(0) : ::tabrinx::AssertionDialog(u"" #condition))
