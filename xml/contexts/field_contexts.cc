/*
 * Edits the list of field descriptions in a stored definition to match a change to one field. The
 * caller's Field document is parsed and validated first, apart from the stored text, and a context
 * constructor then reads what it needs from that document and applies it to the stored tree. What
 * was read stays in members, so that the caller can change the table itself to match.
 */
#include "xml/contexts/field_contexts.h"

#include "xml/elements/default_value_element.h"
#include "xml/elements/field_element.h"
#include "xml/schema/transform.h"
#include "xml/schema/validator.h"
#include "xml/tree/copy.h"
#include "xml/tree/nodes.h"

namespace tabrinx::XMLImplementation {
namespace {

// Sets, adds or, for the empty text, removes a child of a description, wherever it stands. A new
// one goes after `previous`. Returns the child, or `previous` when there is none.
xmlNode* SetProperty(xmlNode* previous, const char* name, TextView text) {
  xmlNode* info = previous->parent;
  xmlNode* present = FindChild(info, name);
  SetSiblingContent(present != nullptr ? present : previous, name, ToUtf8(text));
  return text.empty() ? previous : FindChild(info, name);
}

}  // namespace

std::string WriteFieldDefinition(const Field& field) {
  const ParsedXmlDocument document;
  xmlNode* root = CreateQarvRootElement(document.GetDocument(), "qarv:Field", "qarv:Field");
  WriteFieldContent(TableContextProperties(), root, field);
  return document.Save();
}

ParsedXmlDocument ParseFieldDefinition(std::string_view fieldDefinition) {
  return ParseAndValidate(fieldDefinition, "Field");
}

SetFieldContext::SetFieldContext(const ParsedXmlDocument& given, std::string_view storedDefinition)
    : StoredDefinitionContext(storedDefinition) {
  m_field = ReadFieldElement(given.GetRoot());
  m_domainName = ReadFieldDomainName(given.GetRoot());
  // The field and its domain name are read before this return, so GetField() has its object even
  // when the definition has no list of fields.
  if (!WasFound()) return;

  const ParsedXmlDocument info(DataElementToInfoTransform(given.GetDocument()));
  // FindFieldInfo gives the first match, so at most one earlier description goes. This must
  // precede the append, or the search could not tell the old description from the new one.
  RemoveElement(FindFieldInfo(m_field->Name()));
  CopyContent(info.RequireRoot(XmlSource::kCaller),
              AppendTypedElement(GetFieldList(), "GPFieldInfoEx", "typens:GPFieldInfoEx"));
}

AlterFieldContext::AlterFieldContext(const ParsedXmlDocument& given,
                                     std::string_view storedDefinition)
    : StoredDefinitionContext(storedDefinition) {
  m_fieldName = GetChildText(given.GetRoot(), "Name");
  m_aliasName = GetChildText(given.GetRoot(), "AliasName");
  m_modelName = GetChildText(given.GetRoot(), "ModelName");
  m_defaultValue = GetChildText(given.GetRoot(), "DefaultValue");
  m_domainName = ReadFieldDomainName(given.GetRoot());

  const xmlNode* info = FindFieldInfo(m_fieldName);
  if (info == nullptr) return;
  // Never null, since FindFieldInfo only returns descriptions that have a Name child. SetProperty
  // needs that, as it reaches the description through this element's parent.
  xmlNode* previous = FindChild(info, "Name");
  // Each call hands on the element after which the next new one goes. With no alias but a model
  // name, AliasName is removed, `previous` stays at Name, and a new ModelName lands right after
  // Name.
  previous = SetProperty(previous, "AliasName", m_aliasName);
  previous = SetProperty(previous, "ModelName", m_modelName);
  previous = SetProperty(previous, "DomainName", m_domainName);

  // The stored default of a date stays. It is the table file's default that counts.
  const std::u16string type = GetChildText(info, "FieldType");
  if (type == u"qarvFieldTypeDate") return;
  // Whichever name the old one has; that came from its xsi:type, not from the field's type.
  for (const char* name : {"DefaultValue", "DefaultValueString", "DefaultValueNumeric"}) {
    RemoveElement(FindChild(info, name));
  }
  // Only text fields use the string form; a default of 5 for any other type that gets here goes
  // into DefaultValueNumeric. An empty default adds nothing, so after the loop above the field has
  // none.
  const bool isText = type == u"qarvFieldTypeString";
  SetProperty(previous, isText ? "DefaultValueString" : "DefaultValueNumeric", m_defaultValue);
}

void AlterFieldContext::ApplyToField(Field& field) const {
  // Goes first because a default that does not convert throws here, before the alias and model
  // name are touched.
  ReadDefaultValue(m_defaultValue, field);
  field.put_AliasName(m_aliasName.c_str());
  field.put_ModelName(m_modelName.c_str());
}

DeleteFieldContext::DeleteFieldContext(TextView fieldName, std::string_view storedDefinition)
    : StoredDefinitionContext(storedDefinition) {
  xmlNode* info = FindFieldInfo(fieldName);
  // Noted before the removal, since a later search, as AlterFieldContext::WasFound() makes, would
  // no longer find the description.
  m_wasFound = info != nullptr;
  RemoveElement(info);
  if (EqualsNoCase(GetChildText(GetRoot(), "SubtypeFieldName"), fieldName)) DropAllSubtypes();
}

}  // namespace tabrinx::XMLImplementation
