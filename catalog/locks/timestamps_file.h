#pragma once

#include <cstdint>
#include <map>
#include <string>

#include "platform/hresult.h"
#include "system/files/file.h"
#include "system/files/paths.h"

namespace tabrinx {

// The change counters of a workspace's system tables: a counter that has moved tells any reader of
// the folder that its table may have changed. Owned by the Catalog; one thread at a time.
class TimestampsFile {
 public:
  static constexpr int32_t kCounterCount = 100;

  // Replaces an existing file.
  HRESULT Create(const Path& folder);
  // Creates a missing file. Never fails: S_FALSE says that there are no counters to be had.
  HRESULT Open(const Path& folder);
  void Close() { m_file.Close(); }
  bool IsOpen() const { return m_file.IsOpen(); }

  // `index` runs from 1 to kCounterCount. E_FAIL when the file is closed or read-only.
  HRESULT Increment(int32_t index);

 private:
  File m_file;
  bool m_isReadonly = false;
};

// From the name of a system table, in its exact spelling, to the index of its counter.
using TableCounterMap = std::map<std::u16string, int32_t, std::less<>>;

// The current layout is that of workspaces with item tables.
TableCounterMap BuildCounterMap(bool currentLayout);

}  // namespace tabrinx
