#pragma once

#include <memory>

#include "storage/datafile.h"

namespace tabrinx {

namespace cdf {
class BlockCache;
}

class CompressedDataFileImpl;

// A table in the compressed format (docs/formats/compressed.md). It answers queries as a standard
// table with the same rows does, but gives the rows in the order of its records. Rows and fields
// cannot be changed (kErrCompressedTable); indexes can be added and dropped.
//
// Its path is that of its XML document. Only the document and the index files ever change, and each
// is replaced in one step under the write lock.
//
// Its members are implemented by subject:
//   compressed_datafile.cc   opening, refreshing, and the files as a whole
//   queries.cc               rows, counts and searches
//   index_changes.cc         adding and dropping indexes
class CompressedDatafile final : public Datafile {
 public:
  // `cache` is that of the catalogue's folder.
  CompressedDatafile(TableCatalog* catalog, std::u16string_view name, std::u16string_view fileName,
                     std::shared_ptr<cdf::BlockCache> cache);
  ~CompressedDatafile() override;

  DatafileFormat GetFileFormat() const override { return DatafileFormat::kCompressed; }
  WKSEnvelope CandidateArea(const WKSEnvelope& rectangle) const override;

  HRESULT Create(IFields*, std::u16string_view) override;
  // E_ACCESSDENIED for files that are missing or damaged, or belong to another workspace.
  HRESULT Open(OpenMode mode) override;
  bool IsOpen() const override { return m_impl != nullptr; }
  HRESULT Refresh() override;
  // Nothing is ever pending, and the catalogue calls it whenever a write lock is given back.
  HRESULT Flush() override { return S_OK; }
  HRESULT Close() override;

  HRESULT Delete() override;
  // The extension must stay as it is.
  HRESULT Rename(std::u16string_view fileName) override;
  // Binds the table to the workspace of that GUID.
  HRESULT SetGuid(const GUID& guid) override;
  HRESULT Truncate() override { return E_NOTIMPL; }
  HRESULT Compact() override { return S_OK; }

  int32_t GetRowCount() override;
  int32_t GetMinObjectID() override { return -1; }
  int32_t GetMaxObjectID() override;
  bool IsRowDeleted(int32_t) override { return false; }
  HRESULT CreateContext(QueryContext& context, FieldMap fieldMap) override;
  // E_FAIL, with a record, for a row that needs a damaged chunk or has a value beyond its type.
  HRESULT NextRow(QueryContext& context, FieldValues& values, FieldMap fieldMap) override;
  HRESULT FetchRow(QueryContext& context, FieldValues& values, FieldMap fieldMap) override;

  HRESULT LoadIndexes() override;
  // S_OK and no index for the geometry field, and for a table without records.
  HRESULT CreateIndex(IIndex* index) override;
  // Succeeds also when there is none of that name.
  HRESULT DeleteIndex(IIndex* index) override;
  HRESULT GetMinimumValue(std::u16string_view fieldName, VARIANT* value) override;
  HRESULT GetMaximumValue(std::u16string_view fieldName, VARIANT* value) override;
  // The candidates that these leave in the context are records, not object ids (object_ids.h).
  HRESULT SearchAttributeIndexes(SqlNodeWhere* where, QueryContext& context) override;
  HRESULT SearchSpatialIndex(const WKSEnvelope& envelope, QueryContext& context) override;
  HRESULT SearchIndexRange(const VARIANT&, const VARIANT&, QueryContext&) override {
    return S_FALSE;
  }
  HRESULT CombineObjectIdSets(IFIDSet* objectIds, QueryContext& context) override;

  // --- Refused -----------------------------------------------------------------------------------

  HRESULT SetSpatialReference(ISpatialReference*) override { return Refuse(); }
  HRESULT SetExtent(const WKSEnvelope&) override { return Refuse(); }
  HRESULT SetZRange(double, double) override { return Refuse(); }
  HRESULT SetMRange(double, double) override { return Refuse(); }
  HRESULT SetFieldSetDirty() override { return Refuse(); }
  HRESULT SaveHeaderIfDirty() override { return Refuse(); }
  HRESULT UpdateRasterDef(ISpatialReference*) override { return Refuse(); }

  HRESULT AddField(IField*) override { return Refuse(); }
  HRESULT DeleteField(TextView) override { return Refuse(); }
  HRESULT RenameField(TextView, TextView) override { return Refuse(); }
  HRESULT AlterField(TextView, const std::function<HRESULT(Field&)>&) override { return Refuse(); }
  HRESULT AlterFieldEditable(TextView, VARIANT_BOOL) override { return Refuse(); }
  HRESULT AlterFieldDefinition(TextView, IField*) override { return Refuse(); }
  HRESULT AlterFieldLength(TextView, int32_t) override { return Refuse(); }
  HRESULT AlterFieldIsNullable(TextView, VARIANT_BOOL) override { return Refuse(); }

  HRESULT InsertRow(FieldValues&, int32_t*, InsertOptions) override { return Refuse(); }
  HRESULT UpdateRow(QueryContext&, const FieldValues&, FieldMap) override { return Refuse(); }
  HRESULT DeleteRow(QueryContext&) override { return Refuse(); }
  HRESULT UpdateAllRows(QueryContext&, const FieldValues&, FieldMap) override { return Refuse(); }
  HRESULT DeleteAllRows(QueryContext&) override { return Refuse(); }

 private:
  HRESULT Refuse() const;
  HRESULT EnsureOpen() { return IsOpen() ? S_OK : Open(OpenMode::kReadOnly); }
  HRESULT OpenFiles();
  HRESULT MoveFiles(const Path& newPath);
  HRESULT GetEndValue(TextView fieldName, bool highest, VARIANT* value);

  template <class Change>
  HRESULT ChangeIndexes(const Change& change);
  HRESULT AddIndex(IIndex* index);
  HRESULT RemoveIndex(TextView name);

  const std::shared_ptr<cdf::BlockCache> m_cache;
  // Null while the table is closed.
  std::unique_ptr<CompressedDataFileImpl> m_impl;
};

}  // namespace tabrinx
