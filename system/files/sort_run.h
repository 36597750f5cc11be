// The temporary file of ExternalSort, and the merge of its runs.
//
// The file is "QARVsort_<process id>_<thread id><counter>.tmp" in the temporary folder, the ids in
// hexadecimal. It loses that name as soon as it is open, where the file system allows that. The
// runs lie in it one after the other, since all indexes of a table are sorted at once and a process
// may usually have only 1024 files open. Each holds records in sorted order and nothing else:
//
//   uint32   size, little-endian
//   size     bytes of the record
#pragma once

#include <cstdint>
#include <memory>
#include <utility>
#include <vector>

#include "system/files/external_sort.h"
#include "system/files/file.h"

namespace tabrinx {

inline constexpr uint32_t kSortRecordHeader = sizeof(uint32_t);

// One run: first written, then read once. Every failure of its file is E_FAIL and leaves a record
// with the file's name and the cause. Owned by one sorter.
class SortRun {
 public:
  // The file is deleted with the last object that has it.
  explicit SortRun(std::shared_ptr<File> file) : m_file(std::move(file)) {}

  // Makes the file unless it is open. Runs are written one after the other, each to its end.
  HRESULT Create();
  HRESULT Write(const ExternalSort::SortElement& record);
  HRESULT FinishWriting();

  // The buffer grows for a record that is larger.
  void StartReading(size_t bufferSize);
  // The next record, valid until the next call; S_FALSE at the end.
  HRESULT Read(ExternalSort::SortElement* record);

 private:
  HRESULT ReportFailure() const;
  HRESULT WriteToFile(const uint8_t* bytes, size_t count);
  HRESULT WriteBuffer();
  // Makes sure that `count` unread bytes are in the buffer.
  HRESULT Fill(size_t count);

  const std::shared_ptr<File> m_file;
  int64_t m_readOffset = 0;
  int64_t m_runEnd = 0;
  // The bytes from m_begin to m_end are not yet written, or not yet handed out.
  std::vector<uint8_t> m_buffer;
  size_t m_begin = 0;
  size_t m_end = 0;
};

// Reads several runs as one sorted sequence. It is a tournament: every inner node of a binary tree
// keeps the loser of the match played there, so replacing the winner takes one comparison for each
// level. Owned by one sorter.
class RunMerger {
 public:
  RunMerger(std::vector<std::unique_ptr<SortRun>> runs, ExternalSort::Order order)
      : m_runs(std::move(runs)), m_order(order) {}

  // Reads the first record of each run. The runs' buffers share `memory` bytes.
  HRESULT Start(size_t memory);
  // The next record, valid until the next call; S_FALSE at the end.
  HRESULT Next(ExternalSort::SortElement* record);

 private:
  HRESULT ReplaceWinner();
  // Plays all matches below `node` and returns the winning run.
  size_t Play(size_t node);

  std::vector<std::unique_ptr<SortRun>> m_runs;
  ExternalSort::Order m_order;
  std::vector<ExternalSort::SortElement> m_heads;  // The current record of each run.
  // With n runs, nodes 1 to n - 1 are matches, node i between 2i and 2i + 1; node n + r is run r.
  std::vector<size_t> m_losers;
  size_t m_winner = 0;
  bool m_winnerHandedOut = false;
};

}  // namespace tabrinx
