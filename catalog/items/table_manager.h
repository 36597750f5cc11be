#pragma once

#include <cstdint>
#include <functional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "platform/guid.h"
#include "storage/datafile.h"
#include "system/objects/variant.h"

namespace tabrinx {

// What the managers of the four item tables share: they reach their table's fields by name, and
// hold neither the table nor a lock between calls. Everything answers E_UNEXPECTED until Open has
// succeeded. Owned by the ExtendedCatalog, and used on its thread.
class TableManager {
 public:
  // kErrFieldNotFound when the table lacks one of its fields. `catalog` must outlive the manager.
  HRESULT Open(TableCatalog* catalog);

 protected:
  // One value for each of the manager's field names, in their order. Empty values are not written.
  using Row = std::vector<Variant>;

  // The first field is the object id. Neither argument is copied.
  TableManager(const char16_t* tableName, std::span<const char16_t* const> fieldNames)
      : m_tableName(tableName), m_fieldNames(fieldNames) {}
  ~TableManager() = default;

  // The rows that meet an SQL condition, in the order of their ids.
  HRESULT Select(std::u16string_view condition, std::vector<Row>* rows) const;
  HRESULT SelectAll(std::vector<Row>* rows) const;
  // Each row receives its object id and, where the table has one, its new GlobalID.
  HRESULT Insert(std::span<Row> rows, InsertOptions options = {});
  // The id that the next new row gets, for as long as other writers are kept out.
  HRESULT GetNextObjectId(int32_t* objectId) const;
  HRESULT Update(int32_t objectId, const Row& changes);
  HRESULT Delete(int32_t objectId);
  // Runs several of the above under one write lock, so that what was selected is still true when
  // it is changed.
  HRESULT WithWriteLock(const std::function<HRESULT()>& steps);

 private:
  // The place in the table of each of the manager's fields.
  using Positions = std::vector<int32_t>;

  HRESULT FindPositions(const Datafile& table, Positions* positions) const;
  HRESULT UseTable(OpenMode mode,
                   const std::function<HRESULT(Datafile&, const Positions&)>& work) const;

  const char16_t* m_tableName;
  std::span<const char16_t* const> m_fieldNames;
  TableCatalog* m_catalog = nullptr;  // null until Open
};

// GUIDs pass to and from the tables as text. A value that is none reads as the null GUID.
Variant GuidValue(const GUID& guid);
GUID GuidOf(const Variant& value);
// The SQL condition that a field holds one of the GUIDs.
std::u16string GuidCondition(const char16_t* field, std::span<const GUID> guids);
inline std::u16string GuidCondition(const char16_t* field, const GUID& guid) {
  return GuidCondition(field, {&guid, 1});
}

// For a nullable field of a new row.
inline Variant ValueOrNull(const Variant& value) {
  return value.vt == VT_EMPTY ? Variant::Null() : value;
}

// The bit of the Properties field of items and relationships.
inline constexpr int32_t kVisibleProperty = 1;
inline Variant PropertiesValue(bool isVisible) { return Variant(isVisible ? kVisibleProperty : 0); }
inline bool SaysVisible(const Variant& properties) {
  return properties.vt != VT_I4 || (properties.lVal & kVisibleProperty) != 0;
}

}  // namespace tabrinx
