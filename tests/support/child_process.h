#pragma once

#include <signal.h>
#include <sys/mman.h>
#include <sys/prctl.h>
#include <sys/wait.h>
#include <unistd.h>

#include <new>
#include <stdexcept>
#include <utility>

namespace tabrinx {

// Runs a function in a forked process, whose exit status is the function's result. The child shares
// the locks of all files that are open at the fork, so start it before opening any. It is killed
// when the object, or the parent, dies.
class ChildProcess {
 public:
  static constexpr int kKilled = -SIGKILL;

  template <class Body>
  explicit ChildProcess(Body body) : m_id(fork()) {
    if (m_id < 0) throw std::runtime_error("cannot fork");
    if (m_id != 0) return;
    prctl(PR_SET_PDEATHSIG, SIGKILL);
    _exit([&]() noexcept { return body(); }());
  }
  ChildProcess(const ChildProcess&) = delete;
  ChildProcess& operator=(const ChildProcess&) = delete;
  ~ChildProcess() { Kill(); }

  pid_t Id() const { return m_id; }

  // Both give the exit status, or minus the signal that ended the process.
  int Wait() {
    if (m_id != 0) waitpid(std::exchange(m_id, 0), &m_status, 0);
    return WIFEXITED(m_status) ? WEXITSTATUS(m_status) : -WTERMSIG(m_status);
  }
  int Kill() {
    if (m_id != 0) kill(m_id, SIGKILL);
    return Wait();
  }

 private:
  pid_t m_id;
  int m_status = 0;
};

// A value in memory that a process shares with the children it forks afterwards.
template <class T>
class SharedMemory {
 public:
  SharedMemory() {
    void* memory =
        mmap(nullptr, sizeof(T), PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0);
    if (memory == MAP_FAILED) throw std::bad_alloc();
    m_value = new (memory) T();
  }
  SharedMemory(const SharedMemory&) = delete;
  SharedMemory& operator=(const SharedMemory&) = delete;
  ~SharedMemory() { munmap(m_value, sizeof(T)); }

  T& operator*() const { return *m_value; }
  T* operator->() const { return m_value; }

 private:
  T* m_value;
};

}  // namespace tabrinx
