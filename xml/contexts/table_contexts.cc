/*
 * Carries a table's definition in two directions. For a new table, NewTableContext validates the
 * data element, lets handlers collect the name, keyword and fields, and then transforms the same
 * tree into the stored form, from which the domain names are read. For a table that exists,
 * RegisteredTableContext edits the stored tree in place and ConvertStoredTableDefinition returns
 * it as text. Both classes work in their constructors, so bad input shows as an exception and
 * leaves no half-built object.
 */
#include "xml/contexts/table_contexts.h"

#include "storage/datafile.h"
#include "system/result_codes.h"
#include "xml/elements/data_element.h"
#include "xml/elements/field_element.h"
#include "xml/elements/indexes_element.h"
#include "xml/schema/transform.h"
#include "xml/schema/validator.h"
#include "xml/tree/nodes.h"

namespace tabrinx::XMLImplementation {
namespace {

// Turns a table's stored definition back into its data element.
class RegisteredTableContext : public StoredDefinitionContext {
 public:
  RegisteredTableContext(std::string_view storedDefinition, Datafile& table, DomainSource& domains)
      : StoredDefinitionContext(storedDefinition) {
    RestoreRoot();
    RestoreFieldsAndIndexes(table, domains);
    for (const xmlNode* info : GetSubtypeFieldInfos()) {
      RestoreDefaultValue(FindChild(info, "DefaultValueNumeric"), "xs:double");
      RestoreDefaultValue(FindChild(info, "DefaultValueString"), "xs:string");
    }
  }

 private:
  void RestoreRoot() {
    xmlNode* root = GetRoot();
    const std::string_view storedName = FromXmlChars(root->name);
    // The comparisons come before the rename because storedName is a view of the node's own name.
    // DETableInfo, for example, becomes DataElement with the type qarv:DETable; a root with
    // another name is renamed too but gets no type here.
    if (storedName == "DEFeatureClassInfo") SetXsiType(root, "qarv:DEFeatureClass");
    if (storedName == "DETableInfo") SetXsiType(root, "qarv:DETable");
    RenameElement(root, "DataElement");
    if (root->ns == nullptr)
      xmlSetNs(root, xmlSearchNs(root->doc, root, ToXmlChars(kStoredPrefix)));
    if (root->ns == nullptr) {
      throw XmlException(kErrXmlParse, "The stored definition lacks the schema namespace");
    }
    RemoveElement(FindChild(root, "RequiredCartovaultClientVersion"));
  }

  void RestoreFieldsAndIndexes(Datafile& table, DomainSource& domains) {
    xmlNode* list = GetFieldList();
    // Without a list, the fields, indexes and global id elements stay as they were stored.
    if (list == nullptr) return;
    const InterfacePtr<IndexSet> indexes = GetTableIndexes(table);
    const InterfacePtr<FieldSet> fields = table.GetSchema().fields;
    TableContextProperties properties(GetNamespaceVersion());
    for (const xmlNode* info : GetFieldInfos()) {
      const std::u16string name = GetChildText(info, "Name");
      const std::u16string domainName = GetChildText(info, "DomainName");
      // A description can outlive its field for a while, and its domain may be gone.
      if (domainName.empty() || fields->Find(name) == kNoPosition) continue;
      properties.LoadFieldDomain(name, domainName, domains);
    }
    // The new element goes in beside the old list before that is removed, so Fields takes over the
    // list's place among its siblings.
    xmlNode* element = InsertElementAfter(list, "Fields");
    RemoveElement(list);
    SetXsiType(element, "qarv:Fields");
    WriteFieldArray(properties, element, *fields);
    WriteIndexesElement(properties, element, *indexes);
    UpdateGlobalIdElements(GetRoot(), *fields);
  }

  // Both stored names become DefaultValue, so the xsi:type is what still tells a number from a
  // string.
  static void RestoreDefaultValue(xmlNode* stored, std::string_view type) {
    if (stored == nullptr) return;
    RenameElement(stored, "DefaultValue");
    SetXsiType(stored, type);
  }
};

}  // namespace

NewTableContext::NewTableContext(std::string_view definition)
    : BaseParseXMLContext(
          ParseAndValidate(definition, "DataElement", {"qarv:DEFeatureClass", "qarv:DETable"})) {
  SetHandler("\\DataElement\\Name", [this](xmlNode* name) { m_name = GetNodeTextWide(name); });
  SetHandler("\\DataElement\\ConfigurationKeyword",
             [this](xmlNode* keyword) { m_configurationKeyword = GetNodeTextWide(keyword); });
  SetHandler("\\DataElement\\Fields",
             [this](xmlNode* fields) { m_fields = ReadFieldsElement(fields); });
  // A table has no children. Any that are listed would be transformed with it, and never back.
  SetHandler("\\DataElement\\Children", [](xmlNode* children) { SetElementText(children, {}); });
  // This runs the handlers, so it must follow their registration and precede the transform, which
  // has to see Children already emptied.
  DispatchDocument();

  m_infoXml = DataElementToInfoTransform(GetDocument());
  m_domainNames = StoredDefinitionContext(m_infoXml).GetDomainNames();
}

// The ids are compared as exact text, so letter case and braces count. A qarvDTTable with the
// feature class id gives false, while a DatasetType other than these two gives true whatever the
// CLSID.
bool NewTableContext::ClassIdFitsDatasetType() const {
  const std::u16string datasetType = GetChildText(GetRoot(), "DatasetType");
  const std::string classId = ToUtf8(GetChildText(GetRoot(), "CLSID"));
  if (datasetType == u"qarvDTTable") return classId == kTableClassId;
  if (datasetType == u"qarvDTFeatureClass") return classId == kFeatureClassClassId;
  return true;
}

std::string ConvertStoredTableDefinition(std::string_view storedDefinition, Datafile& table,
                                         DomainSource& domains) {
  return RegisteredTableContext(storedDefinition, table, domains).GetXml();
}

}  // namespace tabrinx::XMLImplementation
