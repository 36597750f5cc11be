// A B-tree index file is a run of pages (storage/btree/node.h) and a trailer of 22 bytes. Node n
// lies at (n - 1) * 4096; node 1 is the root, and 0 stands for no node.
//
//   end - 22   u16   key descriptor (storage/btree/key.h)
//   end - 20   u32   1 (0 is accepted)
//   end - 16   u32   number of levels, 1 to 20
//   end - 12   u32   number of leaf entries
//   end - 8    u32   first free node, or 0
//   end - 4    u32   1 (0 is accepted), or 2 while the file is unfinished
//
// Every reader refuses an unfinished file. A writer sets that mark before its first change, keeps
// a marked trailer at the end while the file grows, and takes the mark away last of all. Whatever
// a killed writer leaves is therefore either whole or refused.

#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <unordered_map>
#include <vector>

#include "platform/hresult.h"
#include "storage/btree/node.h"
#include "system/files/file.h"

namespace tabrinx {

// Anything but these values makes files that only the same values can read; they exist so that
// tests reach deep trees and a full cache with few keys.
struct MTPageOptions {
  uint32_t nodeSize = 4096;
  size_t cachedPages = 1024;
};

// The pages of one index file behind a bounded cache, in which changed pages wait until they are
// pushed out or Commit is called. Owned by an MTIndexNG and used on its thread.
class MTPageFile {
 public:
  static constexpr uint32_t kRootIndex = 1;
  static constexpr uint32_t kMaxLevels = 20;

  struct Header {
    uint32_t numLevels = 1;
    uint32_t keyCount = 0;
    uint32_t firstFreeNode = 0;
  };

  MTPageFile(std::u16string_view path, const MTKeyFormat& format, const MTPageOptions& options);
  MTPageFile(const MTPageFile&) = delete;
  MTPageFile& operator=(const MTPageFile&) = delete;

  // Makes an unfinished file without nodes; see File::CreateCompanion.
  HRESULT Create(int model);
  // Costs nothing when the file is open with that access already. E_FAIL for an unfinished file,
  // E_UNEXPECTED for a senseless trailer or other keys than ours.
  HRESULT Open(FileAccess access);
  // Drops the cache, changed pages too; the next Open looks at the file afresh.
  void Refresh();
  // Writes nothing.
  void Close();

  // Marks the file as unfinished; it must be open for writing. Precedes every change.
  HRESULT BeginChanges();
  bool IsChanging() const { return m_changing; }
  // Writes the changed pages, then the trailer without the mark.
  HRESULT Commit();
  // Waits until all that was written is on the disk, also if the file has been closed since. Else a
  // power cut could bring back a finished file that lacks the last keys.
  HRESULT Sync();
  // Closes the file and sees to it that nobody accepts it, whatever state it is in.
  HRESULT Abandon();

  // kErrFileIo for a node outside the file, E_FAIL for an impossible key count.
  HRESULT ReadNode(uint32_t index, MTNode* node);
  // An empty node at the end of the file.
  HRESULT AppendNode(MTNode* node);

  const std::u16string& GetPath() const { return m_file.GetName(); }
  const MTNodeLayout& GetLayout() const { return m_layout; }
  uint32_t GetNodeCount() const { return m_nodeCount; }
  Header& GetHeader() { return m_header; }

 private:
  HRESULT ReadHeader(int64_t fileSize);
  HRESULT WriteHeader(uint32_t state);
  HRESULT WritePage(MTPage& page);
  // A page that is in no use and not in m_pagesByIndex.
  HRESULT TakePage(MTPage** page);
  void EnterPage(uint32_t index, MTPage* page);
  int64_t OffsetBehind(uint32_t nodeCount) const { return int64_t{nodeCount} * m_layout.nodeSize; }
  HRESULT FileResult(bool succeeded) const;

  File m_file;
  const MTNodeLayout m_layout;
  const uint16_t m_keyDescriptor;
  const size_t m_cacheLimit;

  bool m_writable = false;
  bool m_headerIsCurrent = false;
  bool m_changing = false;
  bool m_needsSync = false;
  Header m_header;
  uint32_t m_nodeCount = 0;
  uint32_t m_nodeCountOnDisk = 0;

  std::vector<std::unique_ptr<MTPage>> m_pages;
  std::unordered_map<uint32_t, MTPage*> m_pagesByIndex;
  size_t m_clockHand = 0;
};

}  // namespace tabrinx
