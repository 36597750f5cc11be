// Adding, altering and deleting the description of a field in a stored definition. Names are
// compared without regard to case. xml/contexts/stored_contexts.h says how contexts are used.
//
// A default that does not convert to the field's type throws kErrValueTypeMismatch and leaves an
// error record with the field's name.
#pragma once

#include <string>
#include <string_view>

#include "schema/field.h"
#include "xml/contexts/stored_contexts.h"

namespace tabrinx::XMLImplementation {

// A field as the Field document that SetFieldContext takes. Throws kErrFieldTypeInvalid for a type
// that is none.
std::string WriteFieldDefinition(const Field& field);

// A caller's Field document, held against the schema. That can take long, and needs no lock.
ParsedXmlDocument ParseFieldDefinition(std::string_view fieldDefinition);

// Appends the description of a new field. An earlier one of that name goes, so the caller must have
// made sure that the table has no such field.
class SetFieldContext : public StoredDefinitionContext {
 public:
  SetFieldContext(const ParsedXmlDocument& given, std::string_view storedDefinition);
  SetFieldContext(std::string_view fieldDefinition, std::string_view storedDefinition)
      : SetFieldContext(ParseFieldDefinition(fieldDefinition), storedDefinition) {}

  // Whether the definition has a list of fields. Without one nothing was added.
  bool WasFound() const { return GetFieldList() != nullptr; }
  // Never null.
  const InterfacePtr<Field>& GetField() const { return m_field; }
  // Empty when the field has no domain.
  const std::u16string& GetDomainName() const { return m_domainName; }

 private:
  InterfacePtr<Field> m_field;
  std::u16string m_domainName;
};

// Gives the field that a Field document names the alias, model name, domain and default of that
// document. Those that it lacks are taken away; nothing else in it counts.
class AlterFieldContext : public StoredDefinitionContext {
 public:
  AlterFieldContext(const ParsedXmlDocument& given, std::string_view storedDefinition);
  AlterFieldContext(std::string_view fieldDefinition, std::string_view storedDefinition)
      : AlterFieldContext(ParseFieldDefinition(fieldDefinition), storedDefinition) {}

  // Whether the definition describes the field.
  bool WasFound() const { return FindFieldInfo(m_fieldName) != nullptr; }
  // As the caller has spelled it.
  const std::u16string& GetFieldName() const { return m_fieldName; }
  // The domain that the field has from now on; empty for none.
  const std::u16string& GetDomainName() const { return m_domainName; }
  // Sets alias, model name and default; the default is read by the type of `field`. When that
  // throws, the field is unchanged.
  void ApplyToField(Field& field) const;

 private:
  std::u16string m_fieldName;
  std::u16string m_aliasName;
  std::u16string m_modelName;
  std::u16string m_domainName;
  std::u16string m_defaultValue;
};

// Drops the description of a field, and all subtypes if they are told apart by that field.
class DeleteFieldContext : public StoredDefinitionContext {
 public:
  DeleteFieldContext(TextView fieldName, std::string_view storedDefinition);

  // Whether the definition described the field.
  bool WasFound() const { return m_wasFound; }

 private:
  bool m_wasFound = false;
};

}  // namespace tabrinx::XMLImplementation
