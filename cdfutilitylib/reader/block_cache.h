#pragma once

#include <compare>
#include <condition_variable>
#include <cstddef>
#include <cstdint>
#include <deque>
#include <list>
#include <map>
#include <memory>
#include <mutex>
#include <span>
#include <string>
#include <thread>

#include "cdfutilitylib/format/column.h"
#include "cdfutilitylib/reader/table_driver.h"

namespace tabrinx::cdf {

// The decoded columns of the compressed tables of one folder, and the thread that decodes ahead of
// their cursors. The catalogue and its open tables share it.
//
// One thread at a time calls it, as with all of a folder. The prefetch thread touches nothing but
// this object and the TableDrivers, blocks all signals, and lives from the first Prefetch until no
// table is left. Everything works without it.
class BlockCache {
 public:
  static constexpr size_t kDefaultBudget = size_t{64} << 20;

  // The budget is a target: columns that somebody holds are not given up.
  explicit BlockCache(size_t budget = kDefaultBudget) : m_budget(budget) {}
  // All tables must have been removed.
  ~BlockCache();

  size_t Budget() const { return m_budget; }
  size_t UsedBytes() const;

  // Due before the table asks for columns.
  void AddTable() { ++m_tableCount; }
  // Drops the table's columns and jobs, and waits for the one that is running. The table asks for
  // no column after it.
  void RemoveTable(const TableDriver& table);

  // Decodes the column, unless that is done or under way. Throws as LoadColumn does; the Error of a
  // damaged chunk is kept and thrown again.
  std::shared_ptr<const Column> GetColumn(const TableDriver& table, int32_t block, int32_t field);
  // Has the thread decode these columns, after those that were asked for before.
  void Prefetch(const TableDriver& table, int32_t block, std::span<const int32_t> fields);

 private:
  // By the open table and not by its GUID, which a copy of its file has too.
  struct Key {
    friend auto operator<=>(const Key&, const Key&) = default;

    const TableDriver* table;
    int32_t block;
    int32_t field;
  };
  enum class State { kWaiting, kDecoding, kDone };
  struct Entry {
    State state = State::kWaiting;
    // All but the state is set when it is done.
    std::shared_ptr<const Column> column;  // null after a failure
    std::string failure;
    size_t size = 0;
    std::list<Key>::iterator recency;
  };
  using Entries = std::map<Key, Entry>;
  using Lock = std::unique_lock<std::mutex>;

  bool StartThread();
  void RunThread();
  bool RunNextJob(Lock& lock);
  void Decode(Lock& lock, Entries::iterator entry);
  bool MakeRoom(Lock& lock, const TableDriver& table);
  void Trim();
  void Erase(Entries::iterator entry);

  const size_t m_budget;
  int32_t m_tableCount = 0;
  std::thread m_thread;

  mutable std::mutex m_mutex;  // for all that the thread shares
  std::condition_variable m_jobAdded;
  std::condition_variable m_entryDone;
  Entries m_entries;
  std::list<Key> m_recency;  // the entries that are done, least recently used first
  std::deque<Key> m_jobs;    // A job whose entry no longer waits is skipped.
  size_t m_usedBytes = 0;
  bool m_isStopping = false;
};

}  // namespace tabrinx::cdf
