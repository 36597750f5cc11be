#pragma once

#include <stdexcept>
#include <string>

#include "platform/hresult.h"

namespace tabrinx::XMLImplementation {

// How all of xml/ fails. The catalogue catches it and returns its code.
class XmlException : public std::runtime_error {
 public:
  XmlException(HRESULT result, const std::string& message)
      : std::runtime_error(message), m_result(result) {}

  HRESULT GetHResult() const { return m_result; }
  std::string GetMessage() const { return what(); }

 private:
  HRESULT m_result;
};

inline void ThrowIfFailed(HRESULT result, const char* message) {
  if (FAILED(result)) throw XmlException(result, message);
}

// Runs an operation that returns a result code, and turns an XmlException into its own.
template <class Operation>
HRESULT CatchXmlException(const Operation& operation) {
  try {
    return operation();
  } catch (const XmlException& exception) {
    return exception.GetHResult();
  }
}

}  // namespace tabrinx::XMLImplementation
