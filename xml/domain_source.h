#pragma once

#include <string>

#include "platform/hresult.h"
#include "platform/unicode.h"

namespace tabrinx {

// Where the writer of a table's definition gets the domains that its fields name. The catalogue
// implements it.
class DomainSource {
 public:
  // The definition as callers know it (see ConvertStoredDomainDefinition), or a failure such as
  // kErrDomainNotFound.
  virtual HRESULT GetDomainDefinition(TextView name, std::string* definition) = 0;

 protected:
  ~DomainSource() = default;
};

}  // namespace tabrinx
