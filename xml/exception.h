#pragma once

#include <stdexcept>
#include <string>
#include <utility>

#include "platform/hresult.h"
#include "system/objects/error_count.h"

namespace tabrinx::XMLImplementation {

// How all of xml/ fails. The catalogue catches it and returns its code.
class XmlException : public std::runtime_error {
 public:
  // `detail` tells a person which part of the input is meant.
  XmlException(HRESULT result, const std::string& message, std::string detail = {})
      : std::runtime_error(message), m_result(result), m_detail(std::move(detail)) {}

  HRESULT GetHResult() const { return m_result; }
  std::string GetMessage() const { return what(); }
  // Leaves an error record with the message and the detail.
  void Report() const noexcept;

 private:
  HRESULT m_result;
  std::string m_detail;
};

inline void ThrowIfFailed(HRESULT result, const char* message) {
  if (FAILED(result)) throw XmlException(result, message);
}

// Runs an operation that returns a result code, and turns an XmlException into its own. The
// exception becomes an error record unless the operation has left one already.
template <class Operation>
HRESULT CatchXmlException(const Operation& operation) {
  const uint64_t records = CountErrorsOfThisThread();
  try {
    return operation();
  } catch (const XmlException& exception) {
    if (CountErrorsOfThisThread() == records) exception.Report();
    return exception.GetHResult();
  }
}

}  // namespace tabrinx::XMLImplementation
