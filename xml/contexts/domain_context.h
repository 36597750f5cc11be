// A domain's definition on its way into the catalogue and out again.
// xml/contexts/stored_contexts.h says how contexts are used.
#pragma once

#include <string>
#include <string_view>

#include "xml/exception.h"
#include "xml/tree/context.h"

namespace tabrinx::XMLImplementation {

enum class DomainKind { kCodedValue, kRange };

// Reads a caller's Domain document. GetStoredXml() gives what the catalogue stores of it.
class DomainContext : public BaseXMLContext {
 public:
  explicit DomainContext(std::string_view definition);

  // Not checked; it may be empty.
  std::u16string GetDomainName() const;
  DomainKind GetKind() const { return m_kind; }

 private:
  DomainKind m_kind;
};

// The Domain document of a stored domain.
std::string ConvertStoredDomainDefinition(std::string_view storedDefinition);

}  // namespace tabrinx::XMLImplementation
