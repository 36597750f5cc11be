/*
 * Reads and writes the nodes of an index file through a cache of pages. ReadNode and AppendNode
 * get a page from TakePage, which reuses an idle one or adds another, and changed pages reach the
 * file when they are pushed out or on Commit. Open or Create comes first, and BeginChanges before
 * a change, since it writes the mark that Commit takes away after the last page. While appended
 * nodes wait in the cache, m_nodeCount runs ahead of m_nodeCountOnDisk.
 */
#include "storage/btree/page_file.h"

#include <algorithm>
#include <array>
#include <limits>

#include "system/result_codes.h"

namespace tabrinx {
namespace {

constexpr int64_t kTrailerSize = 22;
constexpr uint32_t kFinished = 1;
constexpr uint32_t kUnfinished = 2;
constexpr uint32_t kMaxNodes = std::numeric_limits<int32_t>::max();

}  // namespace

MTPageFile::MTPageFile(std::u16string_view path, const MTKeyFormat& format,
                       const MTPageOptions& options)
    : m_file(path),
      m_layout(options.nodeSize, static_cast<uint32_t>(format.Size())),
      m_keyDescriptor(format.Descriptor()),
      m_cacheLimit(options.cachedPages) {}

HRESULT MTPageFile::Create(int model) {
  Close();
  RETURN_IF_FAILED(FileResult(m_file.CreateCompanion(model)));
  // The header counts as current, so that a following Open returns at once. Reading the trailer
  // back would fail, as it carries the unfinished mark.
  m_writable = m_headerIsCurrent = true;
  m_header = {};
  m_nodeCount = m_nodeCountOnDisk = 0;
  return BeginChanges();
}

HRESULT MTPageFile::Open(FileAccess access) {
  const bool hasAccess = m_file.IsOpen() && (m_writable || access == FileAccess::kRead);
  if (hasAccess && m_headerIsCurrent) return S_OK;

  int64_t size = 0;
  if (!hasAccess || !m_file.IsCurrent(&size)) {
    Close();
    RETURN_IF_FAILED(
        FileResult(m_file.Open(access, FileShare::kReadWrite, FileDisposition::kOpenExisting) &&
                   m_file.GetSize(&size)));
    m_writable = access != FileAccess::kRead;
  }
  const HRESULT result = ReadHeader(size);
  if (FAILED(result)) Close();
  return result;
}

void MTPageFile::Refresh() {
  // m_needsSync stays as it is, so that Sync still covers what was written before a Close.
  m_headerIsCurrent = m_changing = false;
  // Not clear(), which would walk all the buckets of a once full cache under every lock.
  m_pagesByIndex = std::unordered_map<uint32_t, MTPage*>();
  m_pages.clear();
  m_clockHand = 0;
}

void MTPageFile::Close() {
  Refresh();
  m_file.Close();
  m_writable = false;
}

HRESULT MTPageFile::BeginChanges() {
  if (m_changing) return S_OK;
  RETURN_IF_FAILED(WriteHeader(kUnfinished));
  // Set only once the mark is written, so that the next call tries again after a failure.
  m_changing = true;
  return S_OK;
}

HRESULT MTPageFile::Commit() {
  if (!m_changing) return S_OK;
  std::vector<MTPage*> changed;
  for (const auto& page : m_pages) {
    if (page->changed) changed.push_back(page.get());
  }
  std::ranges::sort(changed, {}, &MTPage::index);
  for (MTPage* page : changed) RETURN_IF_FAILED(WritePage(*page));
  // If a page could not be written, this is not reached: the mark stays in the file and m_changing
  // stays set.
  RETURN_IF_FAILED(WriteHeader(kFinished));
  m_changing = false;
  return S_OK;
}

HRESULT MTPageFile::Sync() {
  if (!std::exchange(m_needsSync, false)) return S_OK;
  if (m_file.IsOpen()) return FileResult(m_file.Flush());
  // After Close there is no handle to flush, so the file is synced by its name. If it is gone,
  // nothing is left to sync.
  const bool isSynced =
      File::SyncContents(m_file.GetName()) || File::MapLastError() == kFileNotFound;
  return isSynced ? S_OK : kErrFileIo;
}

HRESULT MTPageFile::Abandon() {
  Close();
  m_needsSync = true;
  std::array<uint8_t, sizeof kUnfinished> mark;
  StoreLittleEndian<uint32_t>(mark.data(), kUnfinished);
  int64_t size = 0;
  // The mark goes over the last 4 bytes, the state word of the trailer. A file shorter than a
  // trailer is refused by ReadHeader as it is, and a missing one needs no mark. If marking fails,
  // the file is deleted instead.
  const bool refused =
      m_file.Open(FileAccess::kReadWrite, FileShare::kReadWrite, FileDisposition::kOpenExisting) &&
      m_file.GetSize(&size) && (size < kTrailerSize || m_file.WriteAt(size - mark.size(), mark));
  const HRESULT result = FileResult(refused || m_file.GetErrorCode() == kFileNotFound);
  m_file.Close();
  return SUCCEEDED(result) || m_file.Delete() ? S_OK : result;
}

HRESULT MTPageFile::ReadNode(uint32_t index, MTNode* node) {
  MTPage* page = nullptr;
  if (const auto found = m_pagesByIndex.find(index); found != m_pagesByIndex.end()) {
    page = found->second;
    page->recentlyUsed = true;
  } else {
    if (index < kRootIndex || index > m_nodeCount) return kErrFileIo;
    RETURN_IF_FAILED(TakePage(&page));
    if (!m_file.ReadAt(OffsetBehind(index - 1), page->bytes.data(), page->bytes.size())) {
      return kErrFileIo;
    }
    // Checked before EnterPage, so that a page with an impossible count is not found in the cache
    // later. Its index stays 0, and TakePage can hand it out again.
    if (MTNode(page, &m_layout).GetKeyCount() > m_layout.maxKeys) return E_FAIL;
    EnterPage(index, page);
  }
  *node = MTNode(page, &m_layout);
  return S_OK;
}

HRESULT MTPageFile::AppendNode(MTNode* node) {
  if (m_nodeCount == kMaxNodes) return E_FAIL;
  MTPage* page = nullptr;
  RETURN_IF_FAILED(TakePage(&page));
  EnterPage(++m_nodeCount, page);
  *node = MTNode(page, &m_layout);
  // A reused page still holds the bytes of its former node. Clearing also marks it as changed, so
  // that a node that stays empty is written too.
  node->Clear();
  return S_OK;
}

HRESULT MTPageFile::ReadHeader(int64_t fileSize) {
  const int64_t nodeCount = fileSize / m_layout.nodeSize;
  if (nodeCount > kMaxNodes) return E_FAIL;
  // Three nodes of 4096 bytes make a file of 3 * 4096 + 22 = 12310 bytes; another remainder means
  // a torn or foreign file.
  if (nodeCount == 0 || fileSize % m_layout.nodeSize != kTrailerSize) return E_UNEXPECTED;
  std::array<uint8_t, kTrailerSize> trailer;
  if (!m_file.ReadAt(fileSize - kTrailerSize, trailer.data(), trailer.size())) return kErrFileIo;

  ByteReader reader(trailer);
  const auto descriptor = reader.Read<uint16_t>();
  const auto flag = reader.Read<uint32_t>();
  m_header.numLevels = reader.Read<uint32_t>();
  m_header.keyCount = reader.Read<uint32_t>();
  m_header.firstFreeNode = reader.Read<uint32_t>();
  if (reader.Read<uint32_t>() > kFinished) return E_FAIL;
  if (flag > 1 || descriptor != m_keyDescriptor) return E_UNEXPECTED;
  if (m_header.numLevels < 1 || m_header.numLevels > kMaxLevels) return E_UNEXPECTED;

  m_nodeCount = m_nodeCountOnDisk = static_cast<uint32_t>(nodeCount);
  m_headerIsCurrent = true;
  return S_OK;
}

HRESULT MTPageFile::WriteHeader(uint32_t state) {
  std::vector<uint8_t> trailer;
  trailer.reserve(kTrailerSize);
  ByteWriter writer(&trailer);
  writer.Write<uint16_t>(m_keyDescriptor);
  for (const uint32_t word :
       {1u, m_header.numLevels, m_header.keyCount, m_header.firstFreeNode, state}) {
    writer.Write<uint32_t>(word);
  }
  m_needsSync = true;
  RETURN_IF_FAILED(FileResult(m_file.WriteAt(OffsetBehind(m_nodeCount), trailer)));
  m_nodeCountOnDisk = m_nodeCount;
  return S_OK;
}

HRESULT MTPageFile::WritePage(MTPage& page) {
  // The mark moves to the new end before a page goes over the old one.
  if (page.index > m_nodeCountOnDisk) RETURN_IF_FAILED(WriteHeader(kUnfinished));
  RETURN_IF_FAILED(FileResult(m_file.WriteAt(OffsetBehind(page.index - 1), page.bytes)));
  page.changed = false;
  return S_OK;
}

HRESULT MTPageFile::TakePage(MTPage** page) {
  // Second-chance replacement. After two rounds all pages are in use, and the cache has to grow.
  const size_t steps = m_pages.size() < m_cacheLimit ? 0 : 2 * m_pages.size();
  for (size_t step = 0; step < steps; ++step) {
    MTPage& candidate = *m_pages[m_clockHand];
    m_clockHand = (m_clockHand + 1) % m_pages.size();
    // The first round takes away the flag of an idle page, so that the second can take the page
    // itself.
    if (candidate.users > 0 || std::exchange(candidate.recentlyUsed, false)) continue;
    // Written before it leaves the map, so that after a failed write the page is still cached with
    // its changes.
    if (candidate.changed) RETURN_IF_FAILED(WritePage(candidate));
    m_pagesByIndex.erase(std::exchange(candidate.index, 0));
    *page = &candidate;
    return S_OK;
  }
  auto fresh = std::make_unique<MTPage>();
  fresh->bytes.resize(m_layout.nodeSize);
  *page = m_pages.emplace_back(std::move(fresh)).get();
  return S_OK;
}

void MTPageFile::EnterPage(uint32_t index, MTPage* page) {
  m_pagesByIndex.emplace(index, page);
  page->index = index;
}

HRESULT MTPageFile::FileResult(bool succeeded) const {
  if (succeeded) return S_OK;
  return m_file.GetErrorCode() > 0 ? ResultFromFileError(m_file.GetErrorCode()) : kErrFileIo;
}

}  // namespace tabrinx
