// A table's definition on its way into the catalogue and out again. xml/contexts/stored_contexts.h
// says how contexts are used; xml/elements/data_element.h writes a definition from fields alone.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "schema/field_set.h"
#include "xml/contexts/stored_contexts.h"
#include "xml/domain_source.h"

namespace tabrinx {

class Datafile;

namespace XMLImplementation {

// Reads the data element of a table or feature class that is to be made. Its Indexes are not read.
// Besides the failures of ReadFieldElement it throws kErrMultipleOidFields.
class NewTableContext : public BaseParseXMLContext {
 public:
  explicit NewTableContext(std::string_view definition);

  const std::u16string& GetName() const { return m_name; }
  // Never null, but perhaps without fields. The set is the caller's to change.
  const InterfacePtr<FieldSet>& GetFields() const { return m_fields; }
  // Empty when there is none.
  const std::u16string& GetConfigurationKeyword() const { return m_configurationKeyword; }
  // The domains that fields and subtypes name, each once without regard to case.
  std::vector<std::u16string> GetDomainNames() const { return m_domainNames; }
  // False when DatasetType says table or feature class, and CLSID is missing or says otherwise.
  bool ClassIdFitsDatasetType() const;
  // The stored form, which still needs FillInDatasetId.
  const std::string& GetInfoXml() const { return m_infoXml; }

 private:
  InterfacePtr<FieldSet> m_fields;
  std::u16string m_name;
  std::u16string m_configurationKeyword;
  std::vector<std::u16string> m_domainNames;
  std::string m_infoXml;
};

// The data element of a table that has an item. Fields and indexes are those of the table file,
// which is open and locked; of the stored descriptions only the domain names count. Throws what
// `domains` answers for a domain that it does not have.
std::string ConvertStoredTableDefinition(std::string_view storedDefinition, Datafile& table,
                                         DomainSource& domains);

}  // namespace XMLImplementation
}  // namespace tabrinx
