#include "catalog/items/table_manager.h"

#include "catalog/tables/row_search.h"
#include "catalog/tables/table_use.h"
#include "sql/parser/parser.h"
#include "system/objects/error_manager.h"
#include "system/result_codes.h"
#include "system/text/text_format.h"

namespace tabrinx {
namespace {

std::unique_ptr<FieldValues> ToTableOrder(const Datafile& table, std::span<const int32_t> positions,
                                          std::span<const Variant> row) {
  std::unique_ptr<FieldValues> values = table.CreateRowValues(/*fillDefaults=*/false);
  for (size_t i = 0; i < row.size(); ++i) {
    if (row[i].vt != VT_EMPTY) values->Change(positions[i]) = row[i];
  }
  return values;
}

std::vector<Variant> ToManagerOrder(std::span<const int32_t> positions, const FieldValues& values) {
  std::vector<Variant> row;
  for (const int32_t position : positions) row.push_back(values[position].value);
  return row;
}

}  // namespace

HRESULT TableManager::Open(TableCatalog* catalog) {
  if (catalog == nullptr) return E_POINTER;
  TableLockHolder lock(catalog, m_tableName, LockKind::kSharedSchema);
  RETURN_IF_FAILED(lock.Acquire());
  Datafile* table = nullptr;
  const HRESULT opened = catalog->OpenDatafile(m_tableName, OpenMode::kReadOnly, &table);
  // Files that are missing or damaged give no more than these codes, which name no table.
  if (opened == E_FAIL || opened == E_UNEXPECTED) return ReportError(opened, m_tableName);
  RETURN_IF_FAILED(opened);
  const DatafileHolder holder(catalog, m_tableName);
  Positions positions;
  RETURN_IF_FAILED(FindPositions(*table, &positions));
  m_catalog = catalog;
  return S_OK;
}

HRESULT TableManager::FindPositions(const Datafile& table, Positions* positions) const {
  const FieldSet* fields = table.GetSchema().fields;
  if (fields == nullptr) return E_FAIL;
  for (const char16_t* name : m_fieldNames) {
    positions->push_back(fields->Find(name));
    if (positions->back() == kNoPosition) return kErrFieldNotFound;
  }
  return S_OK;
}

// The positions are found anew under each lock: between two of them the fields may have changed.
HRESULT TableManager::UseTable(
    OpenMode mode, const std::function<HRESULT(Datafile&, const Positions&)>& work) const {
  if (m_catalog == nullptr) return E_UNEXPECTED;
  TableUse table(m_catalog, m_tableName, mode);
  RETURN_IF_FAILED(table.Begin());
  Positions positions;
  RETURN_IF_FAILED(FindPositions(*table, &positions));
  RETURN_IF_FAILED(work(*table, positions));
  RETURN_IF_FAILED(table.End());
  return S_OK;
}

HRESULT TableManager::WithWriteLock(const std::function<HRESULT()>& steps) {
  return UseTable(OpenMode::kReadWrite, [&](Datafile&, const Positions&) { return steps(); });
}

HRESULT TableManager::Select(std::u16string_view condition, std::vector<Row>* rows) const {
  return UseTable(OpenMode::kReadOnly, [&](Datafile& table, const Positions& positions) {
    return VisitRowsWhere(table, condition, [&](int32_t, const FieldValues& values) {
      rows->push_back(ToManagerOrder(positions, values));
      return S_OK;
    });
  });
}

HRESULT TableManager::SelectAll(std::vector<Row>* rows) const {
  return Select(FormatText(u"%s > 0", m_fieldNames.front()), rows);
}

HRESULT TableManager::Insert(std::span<Row> rows, InsertOptions options) {
  return UseTable(OpenMode::kReadWrite, [&](Datafile& table, const Positions& positions) {
    for (Row& row : rows) {
      const std::unique_ptr<FieldValues> values = ToTableOrder(table, positions, row);
      int32_t objectId = 0;
      RETURN_IF_FAILED(table.InsertRow(*values, &objectId, options));
      // Moved, because a row that is stored must not seem to have failed for lack of memory.
      for (size_t i = 0; i < row.size(); ++i) row[i] = std::move((*values)[positions[i]].value);
      row.front().SetInteger(objectId);
    }
    return S_OK;
  });
}

HRESULT TableManager::GetNextObjectId(int32_t* objectId) const {
  return UseTable(OpenMode::kReadOnly, [&](Datafile& table, const Positions&) {
    // A table that cannot be read would seem to have no ids.
    QueryContext context;
    RETURN_IF_FAILED(table.CreateContext(context, {}));
    const int32_t last = table.GetMaxObjectID();
    return last < INT32_MAX ? StoreResult(objectId, last + 1) : kErrTableSizeExceeded;
  });
}

HRESULT TableManager::Update(int32_t objectId, const Row& changes) {
  return UseTable(OpenMode::kReadWrite, [&](Datafile& table, const Positions& positions) {
    QueryContext context(objectId);
    RETURN_IF_FAILED(table.CreateContext(context, {}));
    return table.UpdateRow(context, *ToTableOrder(table, positions, changes), {});
  });
}

HRESULT TableManager::Delete(int32_t objectId) {
  return UseTable(OpenMode::kReadWrite, [&](Datafile& table, const Positions&) {
    QueryContext context(objectId);
    RETURN_IF_FAILED(table.CreateContext(context, {}));
    return table.DeleteRow(context);
  });
}

Variant GuidValue(const GUID& guid) { return Variant(TextView(GuidToText(guid))); }

GUID GuidOf(const Variant& value) { return GuidFromText(value.Text()).value_or(GUID_NULL); }

std::u16string GuidCondition(const char16_t* field, std::span<const GUID> guids) {
  // SQL has no empty list, and no GUID is the empty text.
  std::u16string list = guids.empty() ? u"''" : u"";
  for (const GUID& guid : guids) {
    if (!list.empty()) list += u", ";
    list += SqlParser::QuoteString(GuidToText(guid));
  }
  return FormatText(guids.size() == 1 ? u"%s = %s" : u"%s IN (%s)", field, list);
}

}  // namespace tabrinx
