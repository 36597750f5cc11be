// What the tests of the XML definitions share: the examples of docs/definitions.md, and a few
// ways to vary a text and to look into one.
#pragma once

#include <functional>
#include <map>
#include <string>
#include <string_view>
#include <vector>

#include "schema/field.h"
#include "xml/domain_source.h"
#include "xml/exception.h"

namespace tabrinx::XMLImplementation {

struct Examples {
  std::string domain, featureDataset, featureClass, field, index, subtype;
};
const Examples& Documented();

// One of the six kinds of document, and all that the catalogue does with a text of that kind.
struct DocumentKind {
  std::string example;
  std::function<std::string(std::string_view text)> takeIn;  // Gives what would be stored.
};
std::vector<DocumentKind> AllKinds();

// The stored form of a table's data element, with the dataset id 7.
std::string StoredTable(std::string_view definition = Documented().featureClass);

// The field that a Field document describes.
InterfacePtr<Field> ReadFieldDefinition(std::string_view fieldDefinition);

// Replaces every `from`; throws when there is none.
std::string With(std::string_view text, std::string_view from, std::string_view to);
// The text at a path of local names below the root, such as "Fields/FieldArray", or "missing".
std::string TextAt(std::string_view xml, std::string_view path);
// The names of the root's children.
std::vector<std::string> ChildNames(std::string_view xml);
// The texts of the error records, which are then cleared.
std::vector<std::string> TakeErrorRecords();

// The code of the XmlException that `operation` throws, or S_OK.
template <class Operation>
HRESULT Thrown(const Operation& operation) {
  try {
    operation();
    return S_OK;
  } catch (const XmlException& exception) {
    return exception.GetHResult();
  }
}

// Keeps domains in their stored form, as the catalogue does.
class TestDomains final : public DomainSource {
 public:
  void Add(std::string_view definition);
  HRESULT GetDomainDefinition(TextView name, std::string* definition) override;

  int fetches = 0;

 private:
  std::map<std::u16string, std::string> m_stored;
};

}  // namespace tabrinx::XMLImplementation
