// The record of failures that callers read through ErrorInfo. A failing operation says
//
//   return ReportError(kErrTableNotFound, name);
#pragma once

#include <deque>
#include <mutex>

#include "system/result_codes.h"
#include "system/text/wide_string.h"

namespace tabrinx {

// What a failure is about, such as a table's name: any text, or a null pointer for nothing.
struct ErrorDetail {
  ErrorDetail(const char16_t* detail = nullptr) : text(detail), present(detail != nullptr) {}
  template <std::convertible_to<TextView> Text>
  requires std::is_class_v<Text> ErrorDetail(const Text& detail) : text(detail), present(true) {}

  TextView text;
  bool present;
};

// The error records of the process, oldest first. Any thread may use it.
class VymErrorManager {
 public:
  // Beyond this the oldest records go: a program that never clears must not grow.
  static constexpr size_t kMaxRecords = 10000;

  static VymErrorManager& Global();

  // The standard text; an empty one and S_FALSE for a code that has none.
  HRESULT GetErrorDescription(HRESULT code, BSTR* description) const;
  // Records "standard text [detail]" and returns `code`.
  HRESULT AddError(HRESULT code, ErrorDetail detail) noexcept;
  HRESULT GetErrorRecordCount(int32_t* count) const;
  // For a bad index E_INVALIDARG, with the code E_FAIL and an empty text.
  HRESULT GetErrorRecord(int32_t index, HRESULT* code, BSTR* description) const;
  HRESULT ClearErrors();

 private:
  struct ErrorRecord {
    HRESULT code;
    String description;
  };

  mutable std::mutex m_mutex;
  std::deque<ErrorRecord> m_records;
};

// Leaves a record and returns `code`.
inline HRESULT ReportError(HRESULT code, ErrorDetail detail = {}) {
  return VymErrorManager::Global().AddError(code, detail);
}
// ReportError for a member of an interface. Which interface that is goes unrecorded.
inline HRESULT ReportInterfaceError(HRESULT code, const IID&, ErrorDetail detail = {}) {
  return ReportError(code, detail);
}

// While one lives, its thread leaves no records: for attempts whose failure is an ordinary outcome.
class ErrorSilencer {
 public:
  ErrorSilencer();
  ErrorSilencer(const ErrorSilencer&) = delete;
  ErrorSilencer& operator=(const ErrorSilencer&) = delete;
  ~ErrorSilencer();
};

}  // namespace tabrinx
