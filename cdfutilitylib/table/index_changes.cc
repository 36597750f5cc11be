// CompressedDatafile: adding and dropping indexes.
//
// An index exists exactly while the document lists it. Its file is complete and on the disk before
// the document is replaced, and is deleted only after that. So a kill leaves at most a file that
// nobody reads, which the next index of that name replaces.

#include <algorithm>

#include "cdfutilitylib/index/build_index.h"
#include "cdfutilitylib/table/compressed_datafile.h"
#include "cdfutilitylib/table/open_table.h"
#include "platform/guarded.h"
#include "storage/name_rules.h"
#include "storage/numbered_name.h"
#include "system/files/directory_cursor.h"
#include "system/objects/error_manager.h"

namespace tabrinx {
namespace {

// S_FALSE when one of them is the geometry field, for which the extents of the blocks serve.
HRESULT FindKeyFields(const cdf::TableDriver& table, const Index& index,
                      std::vector<int32_t>* fields) {
  if (index.Fields() == nullptr) return E_FAIL;
  for (const Field* key : *index.Fields()) {
    if (key == nullptr) return E_FAIL;
    const int32_t field = FindCompressedField(table, key->Name());
    if (field == kNoField) return ReportError(kErrFieldNotFound, key->Name());
    if (field == table.ShapeFieldIndex()) return S_FALSE;
    fields->push_back(field);
  }
  for (const int32_t field : *fields) {
    const cdf::field_info_t& info = table.Fields()[field];
    if (!cdf::IsKeyType(info.type)) return ReportError(kErrFieldTypeInvalid, info.name);
  }
  const size_t most = cdf::IsFormat9x0(table.Header()) ? cdf::kMaxKeyFields9x0 : cdf::kMaxKeyFields;
  return fields->empty() || fields->size() > most ? E_INVALIDARG : S_OK;
}

// Whether an entry, be it of use or not, has that name or the file that goes with it.
bool IsNameTaken(const cdf::TableInfo& table, const TableMetadata& metadata, TextView name) {
  const Path file = MakeCompressedIndexPath(metadata.GetPath(), name);
  return std::ranges::any_of(metadata.GetIndexes(), [&](const IndexEntry& entry) {
    const Path own = FindCompressedIndexFile(table, metadata.GetPath(), entry);
    return EqualsNoCase(entry.name, name) || EqualsNoCase(own.Text(), file.Text());
  });
}

HRESULT BuildIndexFile(const cdf::CDFTable& table, std::span<const int32_t> fields,
                       const Path& file, const TableMetadata& metadata) {
  const std::span<const cdf::BlockInfo> blocks = table.Blocks();
  int32_t next = 0;
  const auto nextBlock = [&]() -> std::optional<cdf::KeyBlock> {
    if (next == std::ssize(blocks)) return std::nullopt;
    const int32_t block = next++;
    if (next < std::ssize(blocks)) table.Prefetch(next, fields);
    cdf::KeyBlock keys{blocks[block].minRecord, {}};
    for (const int32_t field : fields) keys.columns.push_back(table.GetColumn(block, field));
    return keys;
  };
  try {
    cdf::BuildIndex(file.Text(), MakeIndexLayout(table, fields), table.Fields()[fields[0]].name,
                    nextBlock, metadata.GetDescriptor());
  } catch (const cdf::WriteError& error) {
    return error.Result();
  }
  return S_OK;
}

}  // namespace

template <class Change>
HRESULT CompressedDatafile::ChangeIndexes(const Change& change) {
  const bool wasOpen = IsOpen();
  RETURN_IF_FAILED(EnsureOpen());
  const HRESULT result = CatchCompressedErrors(m_name, [&] {
    TableLockHolder lock(m_catalog, m_name, LockKind::kWrite);
    RETURN_IF_FAILED(lock.Acquire());
    return change();
  });
  if (!wasOpen) Close();
  return result;
}

HRESULT CompressedDatafile::LoadIndexes() {
  RETURN_IF_FAILED(Open(OpenMode::kReadOnly));
  return CatchCompressedErrors(m_name, [&] {
    if (m_impl->indexSet == nullptr) {
      m_impl->indexSet = m_impl->indexes->MakeIndexSet(*m_schema.fields);
    }
    m_indexes = m_impl->indexSet;
    return S_OK;
  });
}

HRESULT CompressedDatafile::CreateIndex(IIndex* index) {
  if (index == nullptr) return E_POINTER;
  return ChangeIndexes([&] { return AddIndex(index); });
}

HRESULT CompressedDatafile::DeleteIndex(IIndex* index) {
  if (index == nullptr) return E_POINTER;
  return ChangeIndexes([&] { return RemoveIndex(Index::From(index)->Name()); });
}

HRESULT CompressedDatafile::AddIndex(IIndex* given) {
  Index& index = *Index::From(given);
  const cdf::CDFTable& table = m_impl->table;
  std::vector<int32_t> fields;
  const HRESULT found = FindKeyFields(table, index, &fields);
  RETURN_IF_FAILED(found);
  if (found == S_FALSE || table.Header().recordCount == 0) return S_OK;

  IndexEntry entry;
  entry.name = TextView(index.Name());
  if (!IsPlainFileName(entry.name) || !CanStandInXml(entry.name)) {
    return ReportError(E_INVALIDARG, entry.name);
  }
  // A document of its own, so that a failure leaves the table's as it is.
  TableMetadata metadata(m_path);
  while (IsNameTaken(table.Header(), metadata, entry.name)) {
    RETURN_IF_FAILED(NextNumberedName(entry.name, &entry.name));
  }
  const Path file = MakeCompressedIndexPath(metadata.GetPath(), entry.name);
  entry.storagePath = file.GetFileName();
  for (const int32_t field : fields) entry.fieldNames.push_back(table.Fields()[field].name);
  RETURN_IF_FAILED(
      metadata.AddIndex(entry, table.Fields()[fields[0]].type, cdf::IsFormat9x0(table.Header())));

  const HRESULT saved = CatchCompressedErrors(m_name, [&] {
    RETURN_IF_FAILED(BuildIndexFile(table, fields, file, metadata));
    // Else a power cut could keep the entry, and under its name the file of an earlier index.
    if (!File::SyncFolder(file.GetDirectory())) return kErrFileIo;
    return metadata.Save();
  });
  if (FAILED(saved)) {
    File::Remove(file);
    return saved;
  }

  // The index exists, whatever becomes of these.
  Refresh();
  index.put_Name(entry.name.c_str());
  index.put_IsUnique(VARIANT_FALSE);
  index.put_IsAscending(VARIANT_TRUE);
  return S_OK;
}

HRESULT CompressedDatafile::RemoveIndex(TextView name) {
  TableMetadata metadata(m_path);
  const std::vector<IndexEntry> entries = metadata.GetIndexes();
  auto entry =
      std::ranges::find(entries, name, [](const auto& each) { return TextView(each.name); });
  if (entry == entries.end()) {
    entry = std::ranges::find_if(entries,
                                 [&](const auto& each) { return EqualsNoCase(each.name, name); });
  }
  if (entry == entries.end()) return S_OK;
  // Not the file that an older entry names, which could be any of the folder.
  const Path file = FindFileIgnoringCase(MakeCompressedIndexPath(metadata.GetPath(), entry->name));
  metadata.RemoveIndex(entry->name);
  const bool ownsFile =
      IsPlainFileName(entry->name) && !IsNameTaken(m_impl->table.Header(), metadata, entry->name);
  RETURN_IF_FAILED(metadata.Save());

  // This closes the file here. One that another process still has open stays.
  Refresh();
  if (ownsFile) Guarded([&] { return File::Delete(file) ? S_OK : S_FALSE; });
  return S_OK;
}

}  // namespace tabrinx
