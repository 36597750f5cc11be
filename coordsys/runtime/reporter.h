#pragma once

#include <cstddef>
#include <cstdint>

#include "coordsys/runtime/errors.h"

namespace tabrinx {

// Reports into a caller's error record under the name of a family member, kx_<kind>_<member>. The
// name is put together only when there is something to report. The errors return null so that a
// function can report and fail in one statement.
class Reporter {
 public:
  Reporter(kx_err* err, int category, uint32_t kind, const char* member)
      : m_err(err), m_category(category), m_kind(kind), m_member(member) {}

  kx_err* err() const { return m_err; }

  // The message is `argument`, or the catalogue's text when there is none.
  void Report(int severity, int code, const char* argument) const;
  void Warning(int code, const char* argument) const {
    Report(KX_SEVERITY_WARNING, code, argument);
  }
  std::nullptr_t Error(int code, const char* argument = nullptr) const;

  // The message is the catalogue's text, the name and the detail.
  std::nullptr_t Error(int code, const char* name, const char* detail) const;
  std::nullptr_t Error(int code, const char* name, double detail) const;

  std::nullptr_t NoMemory(const char* name) const;

 private:
  struct FunctionName {
    char text[KX_NAME_MAX];
  };
  FunctionName Function() const;

  kx_err* m_err;
  int m_category;
  uint32_t m_kind;
  const char* m_member;
};

}  // namespace tabrinx
