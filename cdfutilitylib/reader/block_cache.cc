#include "cdfutilitylib/reader/block_cache.h"

#include <signal.h>

#include <cassert>
#include <system_error>

#include "cdfutilitylib/format/error.h"
#include "cdfutilitylib/reader/column_loader.h"

namespace tabrinx::cdf {
namespace {

// What the cache itself needs for an entry, so that many empty columns fill it too.
constexpr size_t kEntryOverhead = 256;

// A new thread inherits the mask, and so takes no signal that the host means for its own.
class AllSignalsBlocked {
 public:
  AllSignalsBlocked() {
    sigset_t all;
    sigfillset(&all);
    pthread_sigmask(SIG_SETMASK, &all, &m_before);
  }
  AllSignalsBlocked(const AllSignalsBlocked&) = delete;
  AllSignalsBlocked& operator=(const AllSignalsBlocked&) = delete;
  ~AllSignalsBlocked() { pthread_sigmask(SIG_SETMASK, &m_before, nullptr); }

 private:
  sigset_t m_before;
};

}  // namespace

BlockCache::~BlockCache() { assert(m_tableCount == 0); }

size_t BlockCache::UsedBytes() const {
  const Lock lock(m_mutex);
  return m_usedBytes;
}

void BlockCache::RemoveTable(const TableDriver& table) {
  Lock lock(m_mutex);
  std::erase_if(m_jobs, [&](const Key& job) { return job.table == &table; });
  for (;;) {
    const auto entry = m_entries.lower_bound({&table, 0, 0});
    if (entry == m_entries.end() || entry->first.table != &table) break;
    if (entry->second.state == State::kDecoding) {
      m_entryDone.wait(lock);
    } else {
      Erase(entry);
    }
  }
  if (--m_tableCount > 0 || !m_thread.joinable()) return;

  m_isStopping = true;
  lock.unlock();
  m_jobAdded.notify_one();
  m_thread.join();
  m_isStopping = false;
}

std::shared_ptr<const Column> BlockCache::GetColumn(const TableDriver& table, int32_t block,
                                                    int32_t field) {
  Lock lock(m_mutex);
  for (;;) {
    // Looked up anew each time: while the mutex was free, the entry may have gone.
    const auto found = m_entries.try_emplace({&table, block, field}).first;
    Entry& entry = found->second;
    if (entry.state == State::kDecoding) {
      if (!RunNextJob(lock)) m_entryDone.wait(lock);
      continue;
    }
    if (entry.state == State::kWaiting) {
      try {
        Decode(lock, found);
      } catch (const Error&) {
        if (!MakeRoom(lock, table)) throw;
        continue;
      }
    }
    m_recency.splice(m_recency.end(), m_recency, entry.recency);
    if (!entry.column) ThrowError(entry.failure);
    return entry.column;
  }
}

void BlockCache::Prefetch(const TableDriver& table, int32_t block,
                          std::span<const int32_t> fields) {
  const Lock lock(m_mutex);
  for (const int32_t field : fields) {
    const Key key{&table, block, field};
    if (m_entries.contains(key)) continue;
    if (!StartThread()) return;
    m_jobs.push_back(key);
    m_entries.try_emplace(key);
    m_jobAdded.notify_one();
  }
}

bool BlockCache::StartThread() {
  if (m_thread.joinable()) return true;
  const AllSignalsBlocked blocked;
  try {
    m_thread = std::thread(&BlockCache::RunThread, this);
  } catch (const std::system_error&) {
    return false;
  }
  return true;
}

void BlockCache::RunThread() {
  Lock lock(m_mutex);
  while (!m_isStopping) {
    if (!RunNextJob(lock)) m_jobAdded.wait(lock);
  }
}

// False, with the mutex held throughout, when there is none.
bool BlockCache::RunNextJob(Lock& lock) {
  while (!m_jobs.empty()) {
    const auto entry = m_entries.find(m_jobs.front());
    m_jobs.pop_front();
    if (entry == m_entries.end() || entry->second.state != State::kWaiting) continue;
    try {
      Decode(lock, entry);
    } catch (const std::exception&) {
      // Whoever needs the column tries again, and can tell its caller.
    }
    return true;
  }
  return false;
}

// Afterwards the entry is done. Where memory runs out, be it the process's or the table's, or the
// chunk cannot be read, it is gone instead, and the exception passes.
void BlockCache::Decode(Lock& lock, Entries::iterator entry) {
  const Key key = entry->first;
  entry->second.state = State::kDecoding;
  lock.unlock();

  Entry done;
  std::list<Key> place;
  try {
    place.push_back(key);
    SizeBudget budget(key.table->Memory());
    try {
      done.column = LoadColumn(*key.table, key.block, key.field, budget);
    } catch (const ReadError&) {
      throw;
    } catch (const Error& error) {
      if (budget.WasRefused()) throw;
      done.failure = error.what();
    }
  } catch (...) {
    lock.lock();
    Erase(entry);
    m_entryDone.notify_all();
    throw;
  }
  done.state = State::kDone;
  done.size = kEntryOverhead + (done.column ? ByteSizeOf(*done.column) : 0);
  done.recency = place.begin();

  lock.lock();
  m_usedBytes += done.size;
  Trim();  // Before the entry is listed, or it could be the one to go.
  m_recency.splice(m_recency.end(), place);
  entry->second = std::move(done);
  m_entryDone.notify_all();
}

// For a column of that table: gives up those that nobody holds and what is to be decoded ahead, and
// waits for what is being decoded. False when that changes nothing.
bool BlockCache::MakeRoom(Lock& lock, const TableDriver& table) {
  std::erase_if(m_jobs, [&](const Key& job) { return job.table == &table; });
  bool hasMore = false;
  bool isDecoding = false;
  for (auto entry = m_entries.lower_bound({&table, 0, 0});
       entry != m_entries.end() && entry->first.table == &table;) {
    const auto present = entry++;
    if (present->second.state == State::kDecoding) {
      isDecoding = true;
    } else if (present->second.column.use_count() <= 1) {
      hasMore = hasMore || present->second.column != nullptr;
      Erase(present);
    }
  }
  if (isDecoding) m_entryDone.wait(lock);
  return hasMore || isDecoding;
}

void BlockCache::Trim() {
  for (auto key = m_recency.begin(); key != m_recency.end() && m_usedBytes > m_budget;) {
    const auto entry = m_entries.find(*key++);
    if (entry->second.column.use_count() <= 1) Erase(entry);
  }
}

void BlockCache::Erase(Entries::iterator entry) {
  if (entry->second.state == State::kDone) {
    m_usedBytes -= entry->second.size;
    m_recency.erase(entry->second.recency);
  }
  m_entries.erase(entry);
}

}  // namespace tabrinx::cdf
