#pragma once

#include <map>
#include <string>

#include "platform/unicode.h"
#include "xml/domain_source.h"
#include "xml/namespaces.h"
#include "xml/tree/document.h"

namespace tabrinx::XMLImplementation {

// What the writers of a table's elements need to know beside the fields: the generation of the
// document, and the domain of each field, which the table file does not keep. It lives for one
// operation, on its thread. Names are compared without regard to case.
class TableContextProperties {
 public:
  explicit TableContextProperties(NamespaceVersion version = NamespaceVersion::k10)
      : m_namespaceVersion(version) {}

  NamespaceVersion GetNamespaceVersion() const { return m_namespaceVersion; }

  // Gives the field that domain, unless it has one. Each domain is fetched once; a failure of
  // `domains` is thrown.
  void LoadFieldDomain(TextView fieldName, TextView domainName, DomainSource& domains);
  // Appends the whole Domain element, if the field was given a domain.
  void AppendDomainElement(TextView fieldName, xmlNode* fieldElement) const;

 private:
  struct LessNoCase {
    bool operator()(TextView a, TextView b) const { return CompareNoCase(a, b) < 0; }
  };

  NamespaceVersion m_namespaceVersion;
  std::map<std::u16string, ParsedXmlDocument, LessNoCase> m_domains;
  // For each field, the root of one of those documents.
  std::map<std::u16string, xmlNode*, LessNoCase> m_fieldDomains;
};

}  // namespace tabrinx::XMLImplementation
