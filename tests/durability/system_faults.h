// Makes the system calls and allocations of this program fail on request. Linking system_faults.cc
// puts its functions in the place of the C and C++ libraries'. One thread only.
#pragma once

#include <chrono>
#include <cstdint>
#include <functional>
#include <string>
#include <vector>

namespace tabrinx {

// Each kind counts only the calls that it can strike. A write that is struck, and crosses a page
// boundary, gets as far as that boundary: the kernel copies page by page.
enum class Fault {
  kNone,
  kDeath,          // the process ends at the n-th call that changes a file or the folder
  kOneError,       // the n-th call of any kind, reading too, gives EIO
  kBrokenDisk,     // every changing call from the n-th on gives EIO
  kFullDisk,       // every call from the n-th on that needs new space gives ENOSPC
  kNoDescriptors,  // every opening from the n-th on gives EMFILE
  kBriefShortage,  // the n-th opening and the next four give EMFILE
  kNoMemory,       // the n-th `new` throws
  kMemoryGone,     // every `new` from the n-th on throws
  kIntruder,       // before the n-th call of any kind, somebody else gets to run
};

// The exit status of a process that met Fault::kDeath.
inline constexpr int kDeathStatus = 77;

// `call` counts from 1. Fault::kNone ends the trouble.
void InjectFault(Fault fault, int64_t call = 0, std::function<void()> intruder = {});
// While one lives, nothing counts and nothing fails.
class FaultPause {
 public:
  FaultPause();
  FaultPause(const FaultPause&) = delete;
  FaultPause& operator=(const FaultPause&) = delete;
  ~FaultPause();

 private:
  const Fault m_fault;
};
// How many calls the present fault has counted.
int64_t CountedCalls();
// How many folders have been opened for listing since this was last asked.
int64_t TakeListingCount();
// Whether a wait for the disk has been made to fail since this was last asked.
bool TakeFailedSync();

// Makes change times look as on a system whose clock for them moves in steps; 0 ends that. Without
// it they look as on one that has no steps: each touch of a file gives it a new time.
void RoundChangeTimes(std::chrono::nanoseconds step);

// A call that counts for what a power cut leaves.
struct DiskCall {
  enum Kind { kCreate, kWrite, kSync, kSyncFolder, kRename, kRemove };

  Kind kind;
  std::string name = {};  // without its folder
  std::string newName = {};
  std::string folder = {};
  // A write may also change the size alone. What is stored through a mapping is found page by page,
  // and told before the next other call.
  int64_t offset = 0;
  std::string bytes = {};
  int64_t newSize = 0;
};

// The calls of these kinds that `action` makes with success, in order.
std::vector<DiskCall> RecordDiskCalls(const std::function<void()>& action);

}  // namespace tabrinx
