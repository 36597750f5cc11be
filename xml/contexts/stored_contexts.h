// Reading and renaming what the catalogue has stored.
//
// Every context in this folder does its work in its constructor, and fails there by throwing an
// XmlException (see CatchXmlException):
//
//   kErrXmlParse   a stored definition is not well-formed
//   E_FAIL         a caller's text is not the kind of document asked for, or breaks the schema
//
// One that edits gives the text to store with GetStoredXml(). That is indented anew, so it cannot
// be compared with the old text to learn whether anything changed.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "platform/unicode.h"
#include "xml/exception.h"
#include "xml/tree/context.h"

namespace tabrinx::XMLImplementation {

// The stored definition of a table, a feature class or a feature dataset.
class StoredDefinitionContext : public BaseXMLContext {
 public:
  explicit StoredDefinitionContext(std::string_view storedDefinition);

  // Empty where the element is missing.
  std::u16string GetName() const;
  std::u16string GetCatalogPath() const;
  // The fields that it describes, in its order. DeleteFieldContext drops a description.
  std::vector<std::u16string> GetFieldNames() const;
  // The domains that its fields and subtypes name, each once without regard to case.
  std::vector<std::u16string> GetDomainNames() const;

 protected:
  // The GPFieldInfoExs element, or null, and the GPFieldInfoEx elements in it.
  xmlNode* GetFieldList() const;
  std::vector<xmlNode*> GetFieldInfos() const;
  // Without regard to case, as tables find their fields. Null for none.
  xmlNode* FindFieldInfo(TextView name) const;
  // The Subtype elements, and the SubtypeFieldInfo elements of them all.
  std::vector<xmlNode*> GetSubtypes() const;
  std::vector<xmlNode*> GetSubtypeFieldInfos() const;
  // Removes the subtypes, the name of their field and the default code.
  void DropAllSubtypes();
};

// Gives a table, a feature class or a feature dataset another path and name. An empty text leaves
// its element as it is.
class RegisteredTableUpdateNameAndPath : public StoredDefinitionContext {
 public:
  RegisteredTableUpdateNameAndPath(TextView catalogPath, TextView name,
                                   std::string_view storedDefinition);

  // Whether the definition has a Name or a CatalogPath element.
  bool WasFound() const { return m_wasFound; }

 private:
  bool m_wasFound = false;
};

// Puts the DSID element in the place that NewTableContext and FeatureDatasetContext keep for it.
std::string FillInDatasetId(std::string_view storedDefinition, int32_t datasetId);

}  // namespace tabrinx::XMLImplementation
