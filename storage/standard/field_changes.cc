// StandardDatafile: adding, deleting and altering fields. Every change takes the same steps, of
// which one decides. Before it, nothing is made that the old header would see; after it, nothing is
// left to do that the new header needs.
//
//   1. Make every refusal, and build the new header from copies of the fields: rows and cursors of
//      the callers share the present ones.
//   2. Put the index definitions in order, and wait for the disk. An undo file that came back after
//      a power cut would hold records of the old layout.
//   3. Make the sub-file that the new header lists and the old does not.
//   4. Store the new header, together with the rows where those change. This step decides.
//   5. Whatever the result, open the files anew, so that the old layout never meets the new rows.
//   6. Drop the indexes and the sub-file that belong to no field.

#include "platform/guarded.h"
#include "storage/name_rules.h"
#include "storage/rows/row_converter.h"
#include "storage/rows/value_codec.h"
#include "storage/standard/standard_datafile.h"
#include "system/objects/clone.h"
#include "system/objects/error_manager.h"

namespace tabrinx {
namespace {

// From here on the spare bits of the null masks are set.
constexpr int32_t kFormatWithSpareBits = 3;

HRESULT CopyRows(TableFiles& files, const RowConverter& converter, TableSubfile& copy) {
  StoredRow row;
  std::vector<uint8_t> record;
  int64_t bytesLeft = files.CountBytesOfAllRows();
  for (int32_t objectId = 0;;) {
    if (!files.Main().FindNextObjectID(objectId, &objectId)) return E_FAIL;
    if (objectId == 0) break;
    if (files.ReadRow(objectId, converter.Portion(), &row) != S_OK) return E_FAIL;
    RETURN_IF_FAILED(files.TakeBytesOf(row, &bytesLeft));
    RETURN_IF_FAILED(converter.Convert(&row, &record));
    if (!copy.WriteNewRecord(objectId, record)) return ReportWriteFailure(copy);
  }
  // The ids of deleted rows at the end must not be given out again.
  return copy.UseUpObjectIDs(files.Main().GetMaxObjectID()) ? S_OK : ReportWriteFailure(copy);
}

HRESULT RewriteRows(TableFiles& files, const RowConverter& converter, const TableHeader& header) {
  HRESULT copied = S_OK;
  const bool isRewritten = files.Main().Rewrite([&](TableSubfile& copy) {
    if (!copy.WriteTableHeader(header.Bytes())) return false;
    copied = CopyRows(files, converter, copy);
    return SUCCEEDED(copied);
  });
  if (isRewritten) return S_OK;
  return FAILED(copied) ? copied : ReportWriteFailure(files.Main());
}

// Index keys are as long as their field, and would answer wrongly for a text that is longer.
HRESULT CheckTextsFit(TableFiles& files, const RowFormat& format, int32_t field, int32_t length) {
  const RowPortion mainRecord(format.layout);
  StoredRow row;
  Variant text;
  for (int32_t objectId = 0;;) {
    if (!files.Main().FindNextObjectID(objectId, &objectId)) return E_FAIL;
    if (objectId == 0) return S_OK;
    if (files.ReadRow(objectId, mainRecord, &row) != S_OK) return E_FAIL;
    RETURN_IF_FAILED(format.layout.Parse(&row, field + 1));
    if (row.IsNull(field)) continue;
    LoadText(row.values[field], format.options.utf8, text);
    if (std::ssize(text.Text()) > length) {
      return ReportError(kErrRowBadValue, format.layout.Locator(field).name);
    }
  }
}

HRESULT TakeOverSize(const Field& definition, Field& field) {
  RETURN_IF_FAILED(field.put_Type(definition.Type()));
  RETURN_IF_FAILED(field.put_Length(definition.Length()));
  RETURN_IF_FAILED(field.put_Precision(definition.Precision()));
  return field.put_Scale(definition.Scale());
}

}  // namespace

struct StandardDatafile::FieldChange {
  bool GivesName() const { return !newName.empty() && !EqualsNoCase(oldName, newName); }
  bool TakesName() const { return !oldName.empty() && !EqualsNoCase(oldName, newName); }

  int32_t position = 0;
  std::u16string oldName;  // empty when the field is added
  std::u16string newName;  // empty when it is deleted
  TableHeader header;
  TableDefinition definition;
  RowFormat format;
};

// --- The operations and their refusals -----------------------------------------------------------

HRESULT StandardDatafile::AddField(IField* given) {
  RETURN_IF_FAILED(NormaliseFieldDefinition(given));
  Field* field = Field::From(given);
  {
    WriteScope scope(this);
    RETURN_IF_FAILED(scope.BeginRestructuring());
    if (m_schema.fields->Find(field->Name()) != kNoField) {
      return ReportError(kErrFieldExists, field->Name());
    }
    const bool getsValues =
        field->Type() == qarvFieldTypeOID || field->Type() == qarvFieldTypeGlobalID;
    if (!field->IsNullable() && !getsValues && m_files.Main().GetRowCount() > 0) {
      return ReportError(kErrFieldNotNullable, field->Name());
    }
    RETURN_IF_FAILED(ChangeField(m_schema.fieldCount, field));
  }
  // The field is there, with or without them.
  if (field->Type() == qarvFieldTypeRaster) Guarded([&] { return EnsureRasterSideTables({}); });
  return S_OK;
}

HRESULT StandardDatafile::DeleteField(TextView name) {
  WriteScope scope(this);
  RETURN_IF_FAILED(scope.BeginRestructuring());
  const int32_t position = m_schema.fields->Find(name);
  if (position == kNoField) return ReportError(kErrFieldNotFound, name);
  // A table must keep one field.
  if (m_schema.fieldCount < 2) return ReportError(E_FAIL, name);
  if (m_schema.fields->At(position)->IsRequired() && position != m_schema.globalIdField) {
    return ReportError(kErrFieldRequired, name);
  }
  // Its side tables would have to go with it.
  if (position == m_schema.rasterField && m_schema.rasterKind == ManagedRaster) return E_NOTIMPL;
  return ChangeField(position, nullptr);
}

HRESULT StandardDatafile::AlterField(TextView name, const std::function<HRESULT(Field&)>& alter) {
  WriteScope scope(this);
  RETURN_IF_FAILED(scope.BeginRestructuring());
  const int32_t position = m_schema.fields->Find(name);
  if (position == kNoField) return ReportError(kErrFieldNotFound, name);
  const InterfacePtr<Field> copy = CloneObject(m_schema.fields->At(position));
  if (copy == nullptr) return E_OUTOFMEMORY;
  RETURN_IF_FAILED(alter(*copy));
  if (copy->Type() == qarvFieldTypeString &&
      copy->Length() < m_format.layout.Locator(position).maxLength) {
    RETURN_IF_FAILED(CheckTextsFit(m_files, m_format, position, copy->Length()));
  }
  return ChangeField(position, copy);
}

HRESULT StandardDatafile::RenameField(TextView oldName, TextView newName) {
  return AlterField(oldName, [&](Field& field) {
    if (FAILED(ValidateObjectName(newName, NameKind::kField))) {
      return ReportError(kErrFieldNameInvalid, newName);
    }
    if (!EqualsNoCase(oldName, newName) && m_schema.fields->Find(newName) != kNoField) {
      return ReportError(kErrFieldExists, newName);
    }
    return field.put_Name(std::u16string(newName).c_str());
  });
}

HRESULT StandardDatafile::AlterFieldEditable(TextView name, VARIANT_BOOL editable) {
  return AlterField(name, [&](Field& field) { return field.put_EditableUnchecked(editable); });
}

HRESULT StandardDatafile::AlterFieldLength(TextView name, int32_t length) {
  return AlterField(name, [&](Field& field) { return field.put_Length(length); });
}

HRESULT StandardDatafile::AlterFieldIsNullable(TextView name, VARIANT_BOOL nullable) {
  return AlterField(name, [&](Field& field) { return field.put_IsNullable(nullable); });
}

HRESULT StandardDatafile::AlterFieldDefinition(TextView name, IField* given) {
  if (given == nullptr) return E_POINTER;
  Field* definition = Field::From(given);
  return AlterField(name, [&](Field& field) {
    // Stored values are never converted.
    if (definition->Type() != field.Type() && m_files.Main().GetRowCount() > 0) {
      return ReportError(kErrNotSupported, name);
    }
    RETURN_IF_FAILED(TakeOverSize(*definition, field));
    VARIANT_BOOL isEqual = VARIANT_FALSE;
    RETURN_IF_FAILED(field.IsEqualTo(definition, &isEqual));
    return isEqual ? S_OK : ReportError(kErrNotSupported, name);
  });
}

// --- The steps -----------------------------------------------------------------------------------

// Puts `field` at `position`, which may be the end; null deletes the field there. The caller has
// begun a WriteScope.
HRESULT StandardDatafile::ChangeField(int32_t position, Field* field) {
  FieldChange change;
  change.position = position;
  RETURN_IF_FAILED(PlanFieldChange(field, &change));
  const HRESULT result = Guarded([&] {
    RETURN_IF_FAILED(PrepareFieldChange(change));
    return StoreFieldChange(change);
  });
  Guarded([&] { return FinishFieldChange(change, SUCCEEDED(result)); });
  return result;
}

HRESULT StandardDatafile::PlanFieldChange(Field* field, FieldChange* change) {
  std::vector<Field*> wanted;
  for (Field* present : *m_schema.fields) wanted.push_back(present);
  if (change->position < m_schema.fieldCount) {
    change->oldName = wanted[change->position]->Name().View();
    wanted.erase(wanted.begin() + change->position);
  }
  if (field != nullptr) {
    change->newName = field->Name().View();
    wanted.insert(wanted.begin() + change->position, field);
  }
  const InterfacePtr<FieldSet> fields = MakeObject<FieldSet>();
  for (Field* each : wanted) RETURN_IF_FAILED(fields->AddField(each));

  TableDefinition definition = Definition();
  definition.formatVersion = std::max(definition.formatVersion, kFormatWithSpareBits);
  if (const HRESULT result = TableSchema::FromFields(fields, &definition.schema); FAILED(result)) {
    return ReportError(result, change->newName);
  }
  // What is read back has field objects of its own.
  RETURN_IF_FAILED(m_header.NormalizeSuccessor(definition, &change->header, &change->definition));
  return RowFormat::Make(change->definition.schema, change->definition.options, &change->format);
}

HRESULT StandardDatafile::PrepareFieldChange(const FieldChange& change) {
  // A change of type can make a definition fit again, as a new name can.
  if (!change.newName.empty()) RETURN_IF_FAILED(Indexes().OnFieldAdded());
  if (change.GivesName() && change.TakesName()) {
    RETURN_IF_FAILED(Indexes().PrepareRename(change.oldName, change.newName));
  }
  RETURN_IF_FAILED(Indexes().CloseIndexes());
  RETURN_IF_FAILED(m_files.Sync());

  if (change.newName.empty() || change.format.layout.Locator(change.position).tableFile == 0) {
    return S_OK;
  }
  const size_t source =
      change.oldName.empty() ? 0 : m_format.layout.Locator(change.position).tableFile;
  if (source != 0 && !change.GivesName()) return S_OK;
  return m_files.CreateSubfile(change.newName, source);
}

HRESULT StandardDatafile::StoreFieldChange(const FieldChange& change) {
  TableSubfile& rowFile = m_files.Main();
  int32_t firstRow = 0;
  if (!rowFile.FindNextObjectID(0, &firstRow)) return E_FAIL;
  if (firstRow != 0) {
    std::span<const uint8_t> sample;
    if (!rowFile.ViewRecord(firstRow, &sample)) return E_FAIL;
    const RowConverter converter(&m_format.layout, &change.format.layout, change.position);
    if (m_formatVersion < kFormatWithSpareBits || !converter.CanKeepRecords(sample)) {
      return RewriteRows(m_files, converter, change.header);
    }
  }
  return rowFile.ReplaceTableHeader(change.header.Bytes()) ? S_OK : ReportWriteFailure(rowFile);
}

// A failure here leaves the table closed, or something on the disk that nothing refers to.
HRESULT StandardDatafile::FinishFieldChange(const FieldChange& change, bool isMade) {
  Guarded([&] {
    RETURN_IF_FAILED(m_files.WriteHeaders());
    // Once the files are closed, nobody knows any more that the lists have changed.
    return m_files.SyncFreeLists();
  });
  CloseFiles();
  // Callers are to see the new fields even if the files cannot be opened just now.
  if (isMade) RETURN_IF_FAILED(Adopt(change.definition, change.header));
  RETURN_IF_FAILED(OpenFiles(OpenMode::kReadWrite));
  m_files.RemoveLeftovers();
  if (!isMade) return S_OK;
  if (change.TakesName()) return Indexes().OnFieldDeleted(change.oldName);
  // An index whose keys have another size now is built again.
  return change.oldName.empty() ? S_OK : Indexes().RebindFields(change.oldName, change.newName);
}

}  // namespace tabrinx
