// The marker file "kvt" makes a folder a Cartovault:
//
//   0  i32  catalogue version: 5 is written, 4 and 5 are read. Two bytes suffice.
//   4       the bytes DE AD BE EF; not judged
//
// It is created first, which reserves the folder, and written last, which completes the workspace.
// Its bytes carry the locks (tablelockset.cc), so it is never replaced.

#include "catalog/catalog.h"

#include <set>

#include "catalog/configurationkeywords.h"
#include "catalog/spatialreferencerows.h"
#include "catalog/systemcatalogwriter.h"
#include "catalog/systemnames.h"
#include "platform/guarded.h"
#include "platform/littleendian.h"
#include "system/directorycursor.h"
#include "system/resultcodes.h"

namespace tabrinx {
namespace {

constexpr int32_t kCurrentVersion = 5;
constexpr int32_t kOldestReadableVersion = 4;
constexpr uint8_t kMarkerContents[] = {kCurrentVersion, 0, 0, 0, 0xDE, 0xAD, 0xBE, 0xEF};

HRESULT ReadVersion(const Path& folder, int32_t* version) {
  File marker(folder / kMarkerFileName);
  uint8_t bytes[sizeof *version];
  size_t count = 0;
  if (!marker.Open(FileAccess::kRead, FileShare::kReadWrite, FileDisposition::kOpenExisting) ||
      !marker.ReadAt(0, bytes, sizeof bytes, &count)) {
    return ResultFromFileError(marker.GetErrorCode());
  }
  *version = count == sizeof(int32_t)    ? LoadLittleEndian<int32_t>(bytes)
             : count >= sizeof(uint16_t) ? LoadLittleEndian<uint16_t>(bytes)
                                         : 0;
  if (*version > kCurrentVersion) return E_FAIL;
  return *version < kOldestReadableVersion ? kErrReleaseInvalid : S_OK;
}

std::set<std::u16string> ListFolder(const Path& folder) {
  std::set<std::u16string> paths;
  for (DirectoryCursor cursor(folder); cursor.Next();) {
    if (!cursor.IsDots()) paths.insert(cursor.GetFullPath());
  }
  return paths;
}

}  // namespace

Catalog::Catalog(const Path& folder) : m_folder(folder), m_locks(folder) {}

Catalog::~Catalog() { Close(); }

HRESULT Catalog::Create(Release release) {
  const bool hadFolder = m_folder.IsDirectory();
  if (!File::CreateDirectoryTree(m_folder)) return E_FAIL;
  File marker(m_folder / kMarkerFileName);
  if (!marker.Open(FileAccess::kWrite, FileShare::kReadWrite, FileDisposition::kCreateNew)) {
    return ResultFromFileError(marker.GetErrorCode());
  }

  const std::set<std::u16string> before = ListFolder(m_folder);
  const HRESULT result = CreateWorkspaceFiles(marker, release);
  if (SUCCEEDED(result)) return S_OK;

  Close();
  for (const std::u16string& path : ListFolder(m_folder)) {
    if (!before.contains(path)) File::Delete(path);
  }
  marker.Close();
  marker.Delete();
  if (!hadFolder && ListFolder(m_folder).empty()) File::RemoveDirectoryTree(m_folder);
  return result;
}

HRESULT Catalog::CreateWorkspaceFiles(File& marker, Release release) {
  // These may be all that is left of a workspace that has lost its marker.
  if (DirectoryCursor(m_folder, u"a*.kvttable").Next()) return kErrTableExists;
  m_version = kCurrentVersion;
  RETURN_IF_FAILED(m_locks.SetLock(kWorkspaceLockName, LockKind::kSharedSchema));
  RETURN_IF_FAILED(m_timestamps.Create(m_folder));
  RETURN_IF_FAILED(CreateSystemTables(release));
  m_counters = BuildCounterMap(IsReleaseAtLeast(release, kItemTablesRelease));
  RETURN_IF_FAILED(FillSystemTables(release));
  // From here on it is open for writing only while it is being changed.
  m_systemCatalog->Close();
  RETURN_IF_FAILED(m_systemCatalog->Open(OpenMode::kReadOnly));
  if (marker.WriteAt(0, kMarkerContents)) marker.Flush();
  return ResultFromFileError(marker.GetErrorCode());
}

HRESULT Catalog::Open() {
  if (m_systemCatalog != nullptr) return S_OK;
  const HRESULT result = OpenWorkspaceFiles();
  if (FAILED(result)) Close();
  return result;
}

HRESULT Catalog::OpenWorkspaceFiles() {
  RETURN_IF_FAILED(ReadVersion(m_folder, &m_version));
  const HRESULT locked = m_locks.SetLock(kWorkspaceLockName, LockKind::kSharedSchema);
  RETURN_IF_FAILED(locked);
  if (const bool isWritable = locked == S_OK; isWritable) DeleteDeadLockFiles(m_folder);
  m_timestamps.Open(m_folder);

  TableLockHolder lock(this, kSystemCatalogTable, LockKind::kRead);
  RETURN_IF_FAILED(lock.Acquire());
  std::unique_ptr<Datafile> table;
  RETURN_IF_FAILED(CreateDatafile(this, kSystemCatalogTable,
                                  MakeTableFileName(kSystemCatalogId, /*isDelta=*/false),
                                  DatafileFormat::kStandard, &table));
  RETURN_IF_FAILED(table->Open(OpenMode::kReadOnly));
  if (table->GetSchema().fieldCount <= kFileFormatColumn) return E_FAIL;
  m_systemCatalog = CacheTable(kSystemCatalogTable, std::move(table));
  return ChooseCounterMap();
}

// Of two tables that mark the layouts, the younger can only be a user's.
HRESULT Catalog::ChooseCounterMap() {
  TableEntry items;
  TableEntry release;
  RETURN_IF_FAILED(LookUpTable(kItemsTable, &items));
  RETURN_IF_FAILED(LookUpTable(kReleaseTable, &release));
  if (items.id > 0 || release.id > 0) {
    m_counters = BuildCounterMap(release.id < 0 || (items.id > 0 && items.id < release.id));
  }
  return S_OK;
}

HRESULT Catalog::Close() {
  // Tables take locks while they finish their work, so all are closed before any is destroyed.
  HRESULT result = S_OK;
  for (const auto& [name, entry] : m_tables) {
    if (entry.datafile) result = FirstFailure(result, FinishTable(*entry.datafile));
  }
  m_systemCatalog = nullptr;
  m_tables.clear();
  m_counters.clear();
  m_timestamps.Close();
  m_locks.Close();
  return result;
}

HRESULT Catalog::DeleteWorkspace() {
  RETURN_IF_FAILED(m_locks.ChangeSchemaLock(kWorkspaceLockName, LockKind::kExclusiveSchema));
  Close();
  // The marker goes first. Either somebody has just opened it, and all stays, or nobody can now.
  if (!File::Delete(m_folder / kMarkerFileName)) {
    Open();
    return E_FAIL;
  }
  return File::RemoveDirectoryTree(m_folder) ? S_OK : S_FALSE;
}

bool Catalog::GetWorkspaceGuid(GUID* guid) const {
  *guid = GUID_NULL;
  return false;
}

HRESULT Catalog::ResolveStorageParameters(std::u16string_view keyword,
                                          StorageParameters* parameters) {
  return tabrinx::ResolveStorageParameters(this, keyword, parameters);
}

HRESULT Catalog::RegisterSpatialReference(ISpatialReference* spatialReference) {
  int32_t rowId = 0;
  return FindOrAddSpatialReference(this, spatialReference, &rowId);
}

}  // namespace tabrinx
