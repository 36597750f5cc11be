#include "api/rows/cursor.h"
#include "api/tables/table_binding.h"
#include "sql/parser/parser.h"

namespace TabrinxAPI {

using namespace tabrinx;

namespace {

std::u16string SelectText(const std::wstring& subFields, TextView table,
                          const std::wstring& whereClause) {
  return u"SELECT " + FromWide(subFields) + u" FROM " + SqlParser::QuoteIdentifier(table) +
         (whereClause.empty() ? u"" : u" WHERE " + FromWide(whereClause));
}

int WriteRow(const std::unique_ptr<TableBinding>& binding,
             HRESULT (TableBinding::*write)(const RowBuffer*), Row& row) {
  return WhenSetup(
      binding, [&](TableBinding& bound) { return (bound.*write)(BufferOf(ApiAccess::Of(row))); });
}

}  // namespace

Table::Table() = default;
Table::~Table() = default;

int Table::Search(const std::wstring& subFields, const std::wstring& whereClause, bool recycling,
                  EnumRows& rows) {
  return Search(subFields, whereClause, Envelope(), recycling, rows);
}

int Table::Search(const std::wstring& subFields, const std::wstring& whereClause,
                  const Envelope& envelope, bool /*recycling*/, EnumRows& rows) {
  RETURN_IF_FAILED(TestSetup(m_binding));
  rows.Close();  // outside this folder's mutex: the cursor may belong to another
  return WhenSetup(m_binding, [&](const TableBinding& bound) {
    const std::u16string_view table = bound.Table().GetName();
    const SearchScope scope{table, envelope};
    return RunStatement(bound.GetSession(), SelectText(subFields, table, whereClause), &scope,
                        rows);
  });
}

int Table::CreateRowObject(Row& row) {
  return WhenSetup(m_binding, [&](const TableBinding& bound) {
    const Datafile& table = bound.Table();
    std::shared_ptr<FieldValues> values = table.CreateRowValues(true);
    if (values == nullptr) return E_FAIL;
    SetupRow(ApiAccess::Of(row), std::make_shared<RowBuffer>(table, std::move(values)));
    return S_OK;
  });
}

int Table::Insert(Row& row) { return WriteRow(m_binding, &TableBinding::Insert, row); }
int Table::Update(Row& row) { return WriteRow(m_binding, &TableBinding::Update, row); }
int Table::Delete(Row& row) { return WriteRow(m_binding, &TableBinding::Delete, row); }

int Table::IsEditable(bool& isEditable) {
  return WhenSetup(m_binding, [&](TableBinding& bound) { return bound.IsEditable(&isEditable); });
}

int Table::SetWriteLock() {
  return WhenSetup(m_binding, [](TableBinding& bound) { return bound.SetWriteLock(); });
}

int Table::FreeWriteLock() {
  return WhenSetup(m_binding, [](TableBinding& bound) { return bound.FreeWriteLock(); });
}

int Table::LoadOnlyMode(bool on) {
  return WhenSetup(m_binding, [&](const TableBinding& bound) {
    // The result does not tell the cause, so a record must.
    const HRESULT result = Explained(ToWide(bound.Table().GetName()),
                                     [&] { return bound.Table().SetLoadOnlyMode(on); });
    return FAILED(result) ? E_FAIL : S_OK;
  });
}

int Table::GetRowCount(int& count) const {
  return UnderReadLock(m_binding, [&](const TableBinding& bound) {
    Datafile& table = bound.Table();
    int32_t rows = table.GetRowCount();
    // A table that cannot be read just now has the count 0, too. Making a cursor tells.
    if (rows == 0) {
      QueryContext context;
      RETURN_IF_FAILED(table.CreateContext(context, {}));
      rows = table.GetRowCount();
    }
    return StoreResult(&count, rows);
  });
}

int Table::GetExtent(Envelope& extent) const {
  return UnderReadLock(m_binding, [&](const TableBinding& bound) {
    const Datafile& table = bound.Table();
    extent.SetEmpty();
    if (!table.HasGeometry()) return S_FALSE;
    WKSEnvelope bounds;
    RETURN_IF_FAILED(table.GetExtent(&bounds));
    extent = Envelope(bounds.xmin, bounds.xmax, bounds.ymin, bounds.ymax);
    table.GetZRange(&extent.zMin, &extent.zMax);
    return S_OK;
  });
}

}  // namespace TabrinxAPI
