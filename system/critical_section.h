#pragma once

#include <mutex>

namespace tabrinx {

// Mutual exclusion between the threads of a process; the holder may enter again. Prefer a scoped
// lock, std::lock_guard guard(section.Get()), to Enter and Leave.
class CriticalSection {
 public:
  void Enter() { m_mutex.lock(); }
  void Leave() { m_mutex.unlock(); }
  std::recursive_mutex& Get() { return m_mutex; }

 private:
  std::recursive_mutex m_mutex;
};

}  // namespace tabrinx
