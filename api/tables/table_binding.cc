#include "api/tables/table_binding.h"

#include "api/rows/row_geometry.h"
#include "api/tables/editability.h"
#include "catalog/datasets/extended_catalog.h"
#include "catalog/tables/table_identity.h"
#include "system/objects/error_manager.h"

namespace tabrinx {
namespace {

enum class Columns { kAll, kChanged };

// Copies values of `row` to the fields that they belong to. `values` has none marked as changed.
HRESULT CopyToFields(const RowBuffer& row, Columns columns, const TableLayout& layout,
                     FieldValues& values) {
  for (int32_t column = 0; column < row.fields->Count(); ++column) {
    const ValueRecord& record = *row.Record(column);
    if (columns == Columns::kChanged && !record.changed) continue;
    const int32_t field = layout.fieldOfColumn[column];
    if (field == kNoPosition) {
      if (columns == Columns::kAll) continue;
      return ReportError(kErrFieldNotFound, row.fields->At(column)->Name());
    }
    if (record.changed || !values[field].changed) values.Change(field) = record.value;
  }
  AddMissingMeasures(layout.shapeFields, values);
  return S_OK;
}

ValueRecord* ObjectIdRecord(const RowBuffer& row) {
  return row.Record(row.fields->FindType(qarvFieldTypeOID));
}

HRESULT GetObjectId(const RowBuffer& row, const TableSchema& schema, int32_t* objectId) {
  const ValueRecord* record = ObjectIdRecord(row);
  if (record != nullptr && record->value.vt == VT_I4) {
    return StoreResult(objectId, record->value.lVal);
  }
  // The result says that the table has none, which is true of few tables.
  if (schema.oidField != kNoField) {
    ReportError(kErrFieldNotFound, u"The search did not select the object id");
  }
  return kErrTableHasNoOidField;
}

}  // namespace

HRESULT TableBinding::Make(const std::shared_ptr<Session>& session,
                           const std::function<HRESULT(Datafile**)>& obtain,
                           std::unique_ptr<TableBinding>* binding) {
  std::unique_ptr<TableBinding> made(new TableBinding(session));
  Datafile* table = nullptr;
  RETURN_IF_FAILED(obtain(&table));
  made->m_datafile = table;
  // While somebody holds it, queries need not make it. For want of memory they do.
  Guarded([&] { return StoreResult(&made->m_identity, IdentifyTable(table->GetPath())); });
  *binding = std::move(made);
  return S_OK;
}

TableBinding::~TableBinding() { Unbind(); }

HRESULT TableBinding::GiveBack() {
  if (m_datafile == nullptr) return S_OK;
  HRESULT result = S_OK;
  while (m_writeLocks > 0) result = FreeWriteLock();  // only the last one writes anything
  return FirstFailure(result, Catalog().ReleaseDatafile(std::exchange(m_datafile, nullptr)));
}

void TableBinding::FreeLocksOn(const Datafile& deletedTable) {
  if (m_datafile != &deletedTable) return;
  while (m_writeLocks > 0) FreeWriteLock();
}

HRESULT TableBinding::SetWriteLock() {
  RETURN_IF_FAILED(Catalog().SetTableLock(m_datafile->GetName(), LockKind::kWrite));
  ++m_writeLocks;
  return S_OK;
}

HRESULT TableBinding::FreeWriteLock() {
  if (m_writeLocks == 0) return kErrNoSchemaLock;
  --m_writeLocks;
  RETURN_IF_FAILED(Catalog().FreeTableLock(m_datafile->GetName(), LockKind::kWrite));
  return S_OK;
}

HRESULT TableBinding::IsEditable(bool* isEditable) {
  *isEditable = false;
  if (!m_isEditable) {
    bool answer = false;
    RETURN_IF_FAILED(TestEditability(GetSession(), m_datafile->GetName(), &answer));
    m_isEditable = answer;
  }
  return StoreResult(isEditable, *m_isEditable);
}

HRESULT TableBinding::CheckWritable(const RowBuffer* row) {
  bool isEditable = false;
  RETURN_IF_FAILED(IsEditable(&isEditable));
  if (!isEditable) return kErrNoPermission;
  if (row == nullptr) return E_UNEXPECTED;
  if (row->fields == m_datafile->GetSchema().fields || row->table == m_identity) return S_OK;
  m_identity = IdentifyTable(m_datafile->GetPath());
  return row->table == m_identity ? S_OK : E_INVALIDARG;
}

template <class Write>
HRESULT TableBinding::UnderWriteLock(Write write) {
  if (!m_datafile->IsOpen() || m_datafile->GetOpenMode() != OpenMode::kReadWrite) {
    RETURN_IF_FAILED(m_datafile->Open(OpenMode::kReadWrite));
  }
  if (m_writeLocks > 0) return write();
  // The row is safe once it is written. What giving the lock back fails to write, the next holder
  // derives from the rows, so that is no failure of this call.
  TableLockHolder lock(&Catalog(), m_datafile->GetName(), LockKind::kWrite);
  RETURN_IF_FAILED(lock.Acquire());
  return write();
}

HRESULT TableBinding::Insert(const RowBuffer* row) {
  RETURN_IF_FAILED(CheckWritable(row));
  int32_t objectId = 0;
  RETURN_IF_FAILED(UnderWriteLock([&] {
    if (row->fields != m_datafile->GetSchema().fields) return InsertResultRow(*row, &objectId);
    return m_datafile->InsertRow(*row->values, &objectId);
  }));
  if (ValueRecord* record = ObjectIdRecord(*row)) record->value.SetInteger(objectId);
  return S_OK;
}

// The fields that the row has no column for get their defaults.
HRESULT TableBinding::InsertResultRow(const RowBuffer& row, int32_t* objectId) {
  const TableSchema& schema = m_datafile->GetSchema();
  const TableLayout& layout = row.LayoutIn(schema);
  const std::unique_ptr<FieldValues> values = m_datafile->CreateRowValues(true);
  RETURN_IF_FAILED(CopyToFields(row, Columns::kAll, layout, *values));
  RETURN_IF_FAILED(m_datafile->InsertRow(*values, objectId));
  ValueRecord* globalId = row.Record(row.fields->FindType(qarvFieldTypeGlobalID));
  if (globalId != nullptr && schema.globalIdField != kNoField) {
    globalId->value = std::move((*values)[schema.globalIdField].value);
  }
  return S_OK;
}

HRESULT TableBinding::Update(const RowBuffer* row) {
  RETURN_IF_FAILED(CheckWritable(row));
  int32_t objectId = 0;
  RETURN_IF_FAILED(GetObjectId(*row, m_datafile->GetSchema(), &objectId));
  return UnderWriteLock([&] {
    const TableLayout& layout = row->LayoutIn(m_datafile->GetSchema());
    const std::unique_ptr<FieldValues> changes = m_datafile->CreateRowValues(false);
    RETURN_IF_FAILED(CopyToFields(*row, Columns::kChanged, layout, *changes));
    QueryContext context(objectId);
    return m_datafile->UpdateRow(context, *changes, {});
  });
}

HRESULT TableBinding::Delete(const RowBuffer* row) {
  RETURN_IF_FAILED(CheckWritable(row));
  int32_t objectId = 0;
  RETURN_IF_FAILED(GetObjectId(*row, m_datafile->GetSchema(), &objectId));
  return UnderWriteLock([&] {
    QueryContext context(objectId);
    return m_datafile->DeleteRow(context);
  });
}

}  // namespace tabrinx
