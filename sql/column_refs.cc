/*
 * Keeps the list of distinct columns that a statement refers to and gives each an index into it.
 * FindOrAdd fills the list, after which SetColumnType types an entry and Bind or BindValue gives
 * it a value, all by that same index; no function here removes or reorders an entry. Parameters
 * are bound apart from the columns, by numbers that start at 1.
 */
#include <algorithm>
#include <functional>

#include "platform/unicode.h"
#include "sql/nodes.h"

namespace tabrinx {
namespace {

constexpr int32_t kRasterByReference = 0;
constexpr int32_t kRasterManaged = 1;

SqlDataType DataTypeOfField(qarvFieldType fieldType, int32_t subtype) {
  switch (fieldType) {
    case qarvFieldTypeSmallInteger:
    case qarvFieldTypeInteger:
    case qarvFieldTypeSingle:
    case qarvFieldTypeDouble:
    case qarvFieldTypeOID:
      return dataTypeNumeric;
    case qarvFieldTypeString:
    case qarvFieldTypeGUID:
    case qarvFieldTypeGlobalID:
      return dataTypeCharacter;
    case qarvFieldTypeDate:
      return dataTypeDatetime;
    case qarvFieldTypeGeometry:
    case qarvFieldTypeBlob:
    case qarvFieldTypeXML:
      return dataTypeBinary;
    // Only a raster looks at the subtype: 0 reads as text, 1 as a number, and anything else as
    // binary, which can only be tested for NULL.
    case qarvFieldTypeRaster:
      if (subtype == kRasterByReference) return dataTypeCharacter;
      return subtype == kRasterManaged ? dataTypeNumeric : dataTypeBinary;
    default:
      return dataTypeUnknown;
  }
}

template <typename Member>
std::vector<std::u16string> TextOfEach(const SqlColumnRefs& refs, Member member) {
  std::vector<std::u16string> texts;
  for (const auto& entry : refs.columns) texts.push_back(std::invoke(member, *entry));
  return texts;
}

}  // namespace

// Builds new entries, so that typing or binding a column in one list leaves the other alone.
// FindOrAdd keeps the names distinct, so adding them again in order gives each entry its old
// index. Bound values and the parameter list are not taken over.
SqlColumnRefs::SqlColumnRefs(const SqlColumnRefs& other)
    : isBound(other.isBound), hasUntypedOperand(other.hasUntypedOperand) {
  for (const auto& original : other.columns) {
    const int32_t index = FindOrAdd(*original);
    columns[index]->isSelected = original->isSelected;
    if (original->dataType != dataTypeUnknown) {
      SetColumnType(index, original->fieldType, original->fieldSubtype);
    }
  }
}

// Qualifier and name are matched without regard to case: T.Name and t.NAME share one entry, which
// keeps the spelling met first, while T.Name and a bare Name are two entries.
int32_t SqlColumnRefs::FindOrAdd(const SqlNodeColumn& column) {
  // A tree is resolved several times, as a rule with the same list.
  if (column.columnIndex >= 0 && column.columnIndex < std::ssize(columns)) {
    // The index may stem from another list, so the names must agree as well. An exact comparison
    // is enough, since a mere difference in case just leads to the lookup below.
    const SqlNodeColumn& entry = *columns[column.columnIndex];
    if (entry.columnName == column.columnName && entry.qualifier == column.qualifier) {
      return column.columnIndex;
    }
  }
  // No name holds a NUL, so the key is unambiguous.
  std::u16string key = column.qualifier + u'\0' + column.columnName;
  std::ranges::transform(key, key.begin(), FoldCase);
  // The size before the insertion becomes the index of a new entry: with three entries in the
  // list, the next one gets 3.
  const auto [position, isNew] =
      m_indexByFoldedName.try_emplace(std::move(key), static_cast<int32_t>(columns.size()));
  if (isNew) {
    SqlNodeColumn& entry = *columns.emplace_back(std::make_unique<SqlNodeColumn>());
    entry.columnName = column.columnName;
    entry.qualifier = column.qualifier;
    entry.columnIndex = position->second;
  }
  return position->second;
}

std::vector<std::u16string> SqlColumnRefs::GetColumnNames() const {
  return TextOfEach(*this, &SqlNodeColumn::columnName);
}

std::vector<std::u16string> SqlColumnRefs::GetQualifiers() const {
  return TextOfEach(*this, &SqlNodeColumn::qualifier);
}

std::vector<std::u16string> SqlColumnRefs::GetQualifiedNames() const {
  return TextOfEach(*this, &SqlNodeColumn::GetQualifiedName);
}

std::vector<std::u16string> SqlColumnRefs::GetColumnNames(std::u16string_view qualifier) const {
  std::vector<std::u16string> names;
  for (const auto& entry : columns) {
    if (EqualsNoCase(entry->qualifier, qualifier)) names.push_back(entry->columnName);
  }
  return names;
}

std::vector<std::u16string> SqlColumnRefs::GetDistinctQualifiers() const {
  std::vector<std::u16string> qualifiers;
  for (const auto& entry : columns) {
    const auto isSame = [&](TextView known) { return EqualsNoCase(known, entry->qualifier); };
    if (!entry->qualifier.empty() && std::ranges::none_of(qualifiers, isSame)) {
      qualifiers.push_back(entry->qualifier);
    }
  }
  return qualifiers;
}

bool SqlColumnRefs::SetColumnType(size_t index, qarvFieldType fieldType, int32_t subtype) {
  if (index >= columns.size()) return false;
  SqlNodeColumn& entry = *columns[index];
  entry.dataType = DataTypeOfField(fieldType, subtype);
  entry.fieldType = fieldType;
  entry.fieldSubtype = subtype;
  return true;
}

// Values are matched to columns by position. `&=` does not stop at the first failure, so each
// column is offered its value even when an earlier one did not take its own.
bool SqlColumnRefs::Bind(std::span<const VARIANT* const> values) {
  if (values.size() != columns.size()) return false;
  bool allFit = true;
  for (size_t i = 0; i < values.size(); ++i) allFit &= columns[i]->BindVariant(*values[i]);
  return allFit;
}

bool SqlColumnRefs::BindValue(size_t index, const VARIANT& variant) {
  return index < columns.size() && columns[index]->BindVariant(variant);
}

bool SqlColumnRefs::BindParameter(int32_t number, const VARIANT& variant) {
  // Number 1 is parameters[0]; 0 and numbers past the end are refused.
  return number >= 1 && number <= std::ssize(parameters) &&
         parameters[number - 1]->BindCopy(variant);
}

// Returns the number of all parameters, whether or not they were bound.
int32_t SqlColumnRefs::ClearParameterBindings() {
  for (SqlNodeParameter* parameter : parameters) {
    parameter->isBound = false;
    parameter->SetNull();
  }
  return static_cast<int32_t>(parameters.size());
}

}  // namespace tabrinx
