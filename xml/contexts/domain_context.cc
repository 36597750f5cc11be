#include "xml/contexts/domain_context.h"

#include "xml/schema/validator.h"
#include "xml/tree/nodes.h"

namespace tabrinx::XMLImplementation {
namespace {

struct DomainNames {
  const char* type;        // The xsi:type that callers know; their root is always Domain.
  const char* storedName;  // The stored root, and without its prefix the stored xsi:type.
};
constexpr DomainNames kCodedValueDomain = {"qarv:CodedValueDomain", "GPCodedValueDomain2"};
constexpr DomainNames kRangeDomain = {"qarv:RangeDomain", "GPRangeDomain2"};

}  // namespace

DomainContext::DomainContext(std::string_view definition)
    : BaseXMLContext(
          ParseAndValidate(definition, "Domain", {kCodedValueDomain.type, kRangeDomain.type})),
      m_kind(GetXsiType(GetRoot()) == kRangeDomain.type ? DomainKind::kRange
                                                        : DomainKind::kCodedValue) {
  const DomainNames& names = m_kind == DomainKind::kRange ? kRangeDomain : kCodedValueDomain;
  RenameElement(GetRoot(), names.storedName);
  SetXsiType(GetRoot(), std::string("typens:") + names.storedName);
}

std::u16string DomainContext::GetDomainName() const {
  return GetChildText(GetRoot(), "DomainName");
}

// This renames in the tree, not in the text, where a description might hold a stored name.
std::string ConvertStoredDomainDefinition(std::string_view storedDefinition) {
  const BaseXMLContext context(storedDefinition, XmlSource::kStored);
  xmlNode* root = context.GetRoot();
  for (const DomainNames& names : {kCodedValueDomain, kRangeDomain}) {
    if (FromXmlChars(root->name) != names.storedName) continue;
    RenameElement(root, "Domain");
    SetXsiType(root, names.type);
  }
  return context.GetXml();
}

}  // namespace tabrinx::XMLImplementation
