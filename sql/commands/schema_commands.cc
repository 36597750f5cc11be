#include "sql/commands/schema_commands.h"

#include "catalog/system_names.h"
#include "catalog/tables/catalog.h"
#include "catalog/tables/index_changes.h"
#include "schema/index.h"
#include "sql/statements.h"
#include "storage/name_rules.h"
#include "storage/query/input.h"
#include "system/objects/error_manager.h"

namespace tabrinx {

InterfacePtr<Field> ColumnDefinitionToField(const SqlNodeColumnDefinition& definition) {
  const SqlNodeDataType& type = *definition.columnType;
  const bool isText = type.columnFieldType == qarvFieldTypeString;
  const InterfacePtr<Field> field =
      MakeField(definition.columnName, type.columnFieldType, isText ? type.length : 0);
  // A new field is nullable, unless its type forbids that.
  if (!definition.nullable) field->put_IsNullable(VARIANT_FALSE);
  if (definition.defaultValue) {
    Variant value;
    if (!definition.defaultValue->GetValue(&value)) throw std::bad_alloc();
    field->put_DefaultValue(value);
  }
  return field;
}

HRESULT SqlCreateTableCommand::Execute() {
  const auto fields = MakeObject<FieldSet>();
  for (const auto& definition : m_statement.columnDefinitions->definitions) {
    RETURN_IF_FAILED(fields->AddField(ColumnDefinitionToField(*definition)));
  }
  RETURN_IF_FAILED(ValidateFieldSet(fields));
  // That has converted every default that can be. The table would drop the others without a word.
  for (const Field* field : *fields) {
    const Variant& value = field->DefaultValue();
    if (!value.IsNull() && value.vt != field->VarType()) {
      return ReportError(kErrValueTypeMismatch, field->Name());
    }
  }
  // The catalogue would put a new delta companion in the place of the old one and its rows.
  const std::u16string& name = m_statement.table->tableName;
  if (TableEntry entry; IsDeltaTableName(name) && m_catalog->LookUpTable(name, &entry) == S_OK) {
    return kErrTableExists;
  }
  return m_catalog->CreateTable(name, fields);
}

HRESULT SqlAlterTableCommand::Execute() { return ReportError(E_NOTIMPL, u"ALTER TABLE"); }

HRESULT SqlDropTableCommand::Execute() { return ReportError(E_NOTIMPL, u"DROP TABLE"); }

HRESULT SqlCreateIndexCommand::Execute() {
  return ChangeIndexes(m_catalog, m_statement.tableName, [this](Datafile& table) {
    const FieldSet& tableFields = *table.GetSchema().fields;
    const auto keyFields = MakeObject<FieldSet>();
    for (const auto& key : m_statement.sortSpecifications) {
      const auto* column = key->expression->As<SqlNodeColumn>();
      if (column == nullptr) return kErrInvalidSql;
      const int32_t field = FindColumnField(tableFields, *column);
      if (field == kNoField) return kErrFieldNotFound;
      RETURN_IF_FAILED(keyFields->AddField(tableFields.At(field)));
    }
    const auto index = MakeObject<Index>();
    RETURN_IF_FAILED(index->put_Name(m_statement.indexName.c_str()));
    RETURN_IF_FAILED(index->putref_Fields(keyFields));
    RETURN_IF_FAILED(index->put_IsUnique(m_statement.isUnique ? VARIANT_TRUE : VARIANT_FALSE));
    return table.CreateIndex(index);
  });
}

HRESULT SqlDropIndexCommand::Execute() {
  return ChangeIndexes(m_catalog, m_statement.tableName, [this](Datafile& table) {
    return DeleteIndexByName(table, m_statement.indexName);
  });
}

}  // namespace tabrinx
