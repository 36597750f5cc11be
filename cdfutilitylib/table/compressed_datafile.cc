// CompressedDatafile: opening, refreshing, and the files as a whole.

#include "cdfutilitylib/table/compressed_datafile.h"

#include <cmath>

#include "cdfutilitylib/table/open_table.h"
#include "cdfutilitylib/table/schema.h"
#include "storage/rows/table_files.h"
#include "system/objects/error_manager.h"

namespace tabrinx {
namespace {

// Whether anybody has the table open. Its document cannot tell, since a holder that is idle keeps
// one that has been replaced; the table file can.
bool IsInUse(const Path& document) {
  try {
    File tableFile(TableMetadata(document).FindTableFile());
    tableFile.Open(FileAccess::kRead, FileShare::kReadWrite, FileDisposition::kOpenExisting);
    return tableFile.IsOpenElsewhere();
  } catch (const cdf::Error&) {
    return false;  // Nobody can open it, and it must be possible to delete it.
  }
}

}  // namespace

CompressedDatafile::CompressedDatafile(TableCatalog* catalog, std::u16string_view name,
                                       std::u16string_view fileName,
                                       std::shared_ptr<cdf::BlockCache> cache)
    : Datafile(catalog, name, fileName), m_cache(std::move(cache)) {}

CompressedDatafile::~CompressedDatafile() = default;

HRESULT CompressedDatafile::Refuse() const { return ReportError(kErrCompressedTable, m_name); }

HRESULT CompressedDatafile::Create(IFields*, std::u16string_view) { return kErrNotSupported; }

// An open table is refreshed, not opened again, so it keeps its reader and schema. Write mode is
// refused before that, which leaves a table that is already open as it was.
HRESULT CompressedDatafile::Open(OpenMode mode) {
  if (m_isRetired) return kErrTableNotFound;
  if (mode == OpenMode::kReadWrite) return Refuse();
  if (IsOpen()) return Refresh();
  return CatchCompressedErrors(
      m_name, [&] { return OpenFiles(); }, E_ACCESSDENIED);
}

HRESULT CompressedDatafile::OpenFiles() {
  TableMetadata metadata(m_path);
  GUID workspace = GUID_NULL;
  m_catalog->GetWorkspaceGuid(&workspace);
  // A table without a GUID opens in whatever workspace asks for it; one that has a GUID opens only
  // where the two are equal.
  if (metadata.GetGuid() != GUID_NULL && metadata.GetGuid() != workspace) {
    cdf::ThrowError("the table belongs to another workspace");
  }
  // The reader stays local until the schema is made. If either step fails, m_impl is still null
  // and IsOpen() still says false.
  auto opened = std::make_unique<CompressedDataFileImpl>(std::move(metadata), m_cache);
  RETURN_IF_FAILED(MakeCompressedSchema(opened->table, opened->metadata, &m_schema));
  m_extent = ExtentOf(opened->table.Header());
  m_impl = std::move(opened);
  return S_OK;
}

HRESULT CompressedDatafile::Refresh() {
  if (!IsOpen()) return E_FAIL;
  return CatchCompressedErrors(m_name, [&] {
    m_impl->Refresh();
    return S_OK;
  });
}

HRESULT CompressedDatafile::Close() {
  ++m_changeCount;
  m_impl.reset();
  return S_OK;
}

// Decoded points can lie just outside the extents that table and blocks have stored.
WKSEnvelope CompressedDatafile::CandidateArea(const WKSEnvelope& rectangle) const {
  // Widens the rectangle by one resolution step on each side: with a step of 0.001, x from 10 to
  // 20 becomes 9.999 to 20.001. abs() keeps a negative resolution from shrinking it. A closed
  // table has the step 0, and an empty rectangle comes back as it was given.
  const double step = IsOpen() ? std::abs(m_impl->table.Header().xyResolution) : 0;
  if (rectangle.IsEmpty() || !std::isfinite(step)) return rectangle;
  return {rectangle.xmin - step, rectangle.ymin - step, rectangle.xmax + step,
          rectangle.ymax + step};
}

HRESULT CompressedDatafile::Delete() {
  // Lets go of the files held here first, so that the check and the deletion do not meet this
  // object's own reader.
  Close();
  return IsInUse(m_path) ? kErrSchemaLockConflict : DeleteTableFiles(m_path);
}

HRESULT CompressedDatafile::Rename(std::u16string_view fileName) {
  const Path newPath = Path(m_path.GetDirectory()) / fileName;
  // The other files carry the extension in the middle of their names.
  if (!IsPlainFileName(fileName) || newPath.GetExtension() != m_path.GetExtension()) {
    return E_INVALIDARG;
  }
  // Noted before Close() clears it. The table is then opened again at whatever path m_path names
  // after the move, and the caller gets the result of the move, not of this opening.
  const bool wasOpen = IsOpen();
  Close();
  const HRESULT result = MoveFiles(newPath);
  if (wasOpen) Open(m_mode);
  return result;
}

HRESULT CompressedDatafile::MoveFiles(const Path& newPath) {
  RETURN_IF_FAILED(MoveTableFiles(m_path, newPath));
  const HRESULT result = CatchCompressedErrors(m_name, [&] {
    TableMetadata metadata(newPath);
    // m_path must still be the old path here, since its base name is what RenameTable() is given.
    metadata.RenameTable(m_path.GetBaseName());
    return metadata.Save();
  });
  if (FAILED(result)) {
    // When the files cannot be moved back either, they stay under the new name and m_path follows
    // them. The caller gets the first error in both cases.
    if (FAILED(MoveTableFiles(newPath, m_path))) m_path = newPath;
    return result;
  }
  m_path = newPath;
  File::Delete(m_path.Text() + u".blk");
  return S_OK;
}

HRESULT CompressedDatafile::SetGuid(const GUID& guid) {
  TableLockHolder lock(m_catalog, m_name, LockKind::kWrite);
  RETURN_IF_FAILED(lock.Acquire());
  RETURN_IF_FAILED(CatchCompressedErrors(m_name, [&] {
    // The document is read only once the lock is held, so that the GUID goes into its present
    // state. The lock lasts until the return and so covers the refresh too.
    TableMetadata metadata(m_path);
    metadata.SetGuid(guid);
    return metadata.Save();
  }));
  if (IsOpen()) Refresh();
  return S_OK;
}

}  // namespace tabrinx
