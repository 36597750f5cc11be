#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <span>
#include <utility>

#include "cdfutilitylib/reader/block_cache.h"
#include "cdfutilitylib/reader/table_driver.h"

namespace tabrinx::cdf {

// An open table file whose columns come through a cache. Its owner is the table of the engine; one
// thread at a time.
class CDFTable : public TableDriver {
 public:
  // Decodes nothing. Throws as TableDriver does.
  CDFTable(const Path& path, std::shared_ptr<BlockCache> cache)
      : TableDriver(path), m_cache(std::move(cache)) {
    m_cache->AddTable();
  }
  ~CDFTable() { m_cache->RemoveTable(*this); }

  // Never 0, and never that of another opening of this or any other table.
  uint64_t Serial() const { return m_serial; }
  size_t CacheBudget() const { return m_cache->Budget(); }
  // The column stays valid when the table is closed. Throws Error for a damaged chunk.
  std::shared_ptr<const Column> GetColumn(int32_t block, int32_t field) const {
    return m_cache->GetColumn(*this, block, field);
  }
  void Prefetch(int32_t block, std::span<const int32_t> fields) const {
    m_cache->Prefetch(*this, block, fields);
  }

 private:
  static inline std::atomic<uint64_t> s_lastSerial = 0;

  const uint64_t m_serial = ++s_lastSerial;
  const std::shared_ptr<BlockCache> m_cache;
};

}  // namespace tabrinx::cdf
