#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "include/system/sort_function.h"
#include "platform/hresult.h"

namespace tabrinx {

class File;
class RunMerger;
class SortRun;

// Sorts any number of records of any size in a bounded amount of memory:
//
//   ExternalSort sort;
//   sort.Init(CompareKeys, 4 << 20, 1024);
//   for (...) sort.Add(size, bytes);
//   sort.EndInput();
//   while (sort.Next(&size, &data) == S_OK) ...
//
// Input that fits the budget (4 bytes plus its size for each record) touches no file. Otherwise
// each full buffer becomes a sorted run in a temporary file, and the runs are merged; the file is
// gone at the latest when the sorter is. The order of equal records is not defined. A comparison
// that contradicts itself gives some order, but loses no record.
//
// Every operation answers E_UNEXPECTED out of turn and after a failure. Used by one thread.
class ExternalSort {
 public:
  // One record. `data` has no alignment: read numbers from it with memcpy.
  struct SortElement {
    uint32_t size = 0;
    const uint8_t* data = nullptr;
  };

  // Negative when `a` goes first, positive when `b` does, zero when they are equal.
  using CompareFunction = int32_t (*)(const SortElement& a, const SortElement& b);
  // The order of memcmp, for records of which none begins with the whole of a shorter one.
  static int32_t CompareKeyBytes(const SortElement& a, const SortElement& b);

  ExternalSort();
  ExternalSort(const ExternalSort&) = delete;
  ExternalSort& operator=(const ExternalSort&) = delete;
  ~ExternalSort();

  // `budget` is the size of the record buffer in bytes, at least 1024 (else E_INVALIDARG). When
  // there are `maxRuns` runs (at most 256) they are merged into one. A comparison object must
  // outlive the sorter's use.
  HRESULT Init(CompareFunction compare, int32_t budget, int32_t maxRuns);
  HRESULT Init(SortFunction<SortElement>* compare, int32_t budget, int32_t maxRuns);

  HRESULT Add(uint32_t size, const void* bytes);
  HRESULT EndInput();

  // The next record in order, valid until the next call; S_FALSE at the end.
  HRESULT Next(uint32_t* size, const uint8_t** data);

  // Either form of the comparison.
  struct Order {
    bool Less(const SortElement& a, const SortElement& b) const {
      return (function ? function(a, b) : object->Compare(a, b)) < 0;
    }

    CompareFunction function = nullptr;
    SortFunction<SortElement>* object = nullptr;
  };

 private:
  enum class State { kCreated, kAccepting, kReading, kFailed };

  HRESULT Start(Order order, int32_t budget, int32_t maxRuns);
  // Runs `step` if the sorter is in the state `expected`; a failure ends the sorter's use.
  template <class Step>
  HRESULT RunStep(State expected, Step step);

  void SortBuffer();
  HRESULT SpillBuffer();
  HRESULT SpillRecord(const SortElement& record);
  HRESULT AddRun(std::unique_ptr<SortRun> run);
  HRESULT MergeRuns();
  HRESULT StartMerge();

  State m_state = State::kCreated;
  Order m_order;
  size_t m_maxRuns = 0;

  // Buffered records, each as its size (4 bytes) and its bytes, and where each begins.
  std::unique_ptr<uint8_t[]> m_buffer;
  uint32_t m_budget = 0;
  uint32_t m_used = 0;
  std::vector<uint32_t> m_offsets;
  std::vector<uint32_t> m_sortScratch;
  size_t m_nextOffset = 0;  // While reading from the buffer.

  std::shared_ptr<File> m_runFile;  // of m_runs; closed while there are none
  std::vector<std::unique_ptr<SortRun>> m_runs;
  std::unique_ptr<RunMerger> m_merger;  // While reading from runs.
};

}  // namespace tabrinx
