#pragma once

#include <cstddef>
#include <cstdint>
#include <deque>
#include <memory>
#include <optional>
#include <vector>

#include "cdfutilitylib/format/page_alloc.h"
#include "cdfutilitylib/index/keys.h"
#include "platform/unicode.h"
#include "system/files/file.h"

namespace tabrinx::cdf {

struct IndexPage;

// One end of a range. The default, an empty key that is included, leaves that end open.
struct KeyBound {
  Key key;
  bool inclusive = true;
};

// Searches one index file of a compressed table, in either form:
//
//   cursor.SetRange({.key = {int64_t{5}}}, {.key = {7.5}, .inclusive = false});
//   for (int32_t record; cursor.Next(&record);) ...
//
// An index lacks every record that has a null in any of its key fields.
//
// Every operation throws Error when it meets a damaged page or cannot read one. The records that
// the range has given until then are not all of it; the cursor stays fit for another SetRange.
// Owned by the open table, and keeps the file open for reading. One thread at a time.
class IndexCursor {
 public:
  // Throws Error if the layout is none that an index can have, or the file cannot be opened. Pages
  // are decoded from the first search on, in the table's `memory`. `recordCount` is the table's
  // too: no record number given out will reach it.
  IndexCursor(TextView path, IndexLayout layout, int32_t recordCount,
              std::shared_ptr<PageAlloc> memory = std::make_shared<PageAlloc>());

  const IndexLayout& Layout() const { return m_layout; }

  // Begins a walk over the entries between two bounds, which may differ in length but have no
  // more values than there are key fields. The same key at both ends finds the equal entries.
  void SetRange(const KeyBound& low, KeyBound high);

  // The record number, counted from 0, of the next entry; false at the end of the range. Entries
  // come in the order of their keys, and those with equal keys in the order of their records.
  bool Next(int32_t* record);

  // The least and the greatest key; nothing for an index without entries. They end a walk.
  std::optional<Key> FirstKey();
  std::optional<Key> LastKey();

 private:
  using PagePtr = std::shared_ptr<const IndexPage>;

  // A page on the way from the root to the current entry, and the entry in it that leads on.
  struct Step {
    PagePtr page;
    size_t slot = 0;
  };

  std::vector<uint8_t> ReadPage(uint32_t number);
  const IndexPage& Root();
  PagePtr LoadRoot();
  PagePtr LoadPage(uint32_t number);
  PagePtr GetPage(uint32_t number);
  PagePtr GetChild();

  void Seek(const KeyBound& low);
  void FindEndInLeaf();
  bool NextLeaf();

  IndexLayout m_layout;
  int32_t m_recordCount;
  File m_file;
  std::shared_ptr<PageAlloc> m_memory;
  PagePtr m_root;               // null until it is needed
  std::deque<PagePtr> m_cache;  // the oldest first
  size_t m_cachedBytes = 0;

  std::vector<Step> m_path;  // the root first
  KeyBound m_high;
  bool m_walking = false;
  size_t m_endSlot = 0;       // where the range or else the current leaf ends
  int64_t m_entriesSeen = 0;  // of this range, up to m_endSlot
};

}  // namespace tabrinx::cdf
