// A kill can stop a writer between any two instructions, and random kills never hit the few of a
// copy into a mapping. So these tests step a writer through one change, and after each instruction
// read the rows as somebody would who came after its death.

#include <gtest/gtest.h>
#include <sys/ptrace.h>

#include <fstream>
#include <functional>
#include <map>

#include "storage/records/table_subfile.h"
#include "tests/support/child_process.h"
#include "tests/support/scratch_folder.h"

namespace tabrinx {
namespace {

using Bytes = std::vector<uint8_t>;
using Rows = std::map<int32_t, Bytes>;

// Too long for any one store instruction.
constexpr size_t kRowSize = 200;
constexpr int32_t kRowCount = 4;
constexpr int32_t kChangedRow = 2;
constexpr int kTracingForbidden = 9;

// The row as it is at first, but for `count` bytes from each of `places`.
Bytes RowWith(std::initializer_list<size_t> places = {}, size_t count = 0) {
  Bytes row(kRowSize, 'a');
  for (const size_t place : places) std::fill_n(row.begin() + place, count, 'b');
  return row;
}

struct Change {
  const char* name;
  std::optional<Bytes> newRow;  // none for a deletion
  bool isMapped;
};

class MappedWritesTest : public testing::TestWithParam<Change> {
 protected:
  // Runs in the child, and stops before and after the change.
  int PlayWriter() const {
    if (ptrace(PTRACE_TRACEME, 0, nullptr, nullptr) != 0) return kTracingForbidden;
    TableSubfile table(m_path);
    bool ok = table.Create(eReadWrite);
    for (int32_t id = 1; id <= kRowCount; ++id) ok = ok && table.WriteNewRecord(id, RowWith());
    // Enough changes that both files are mapped. The last row leaves a free block.
    for (int i = 0; i < 2 * kWritesBeforeMapping; ++i) {
      ok = ok && table.WriteNewRecord(kRowCount + 1, RowWith());
      ok = ok && table.DeleteRecord(kRowCount + 1);
    }
    if (!ok) return 1;
    const std::optional<Bytes>& newRow = GetParam().newRow;
    raise(SIGSTOP);
    ok = newRow ? table.UpdateRecord(kChangedRow, *newRow) : table.DeleteRecord(kChangedRow);
    raise(SIGSTOP);
    return ok ? 0 : 1;
  }

  // A row that has an entry but cannot be read is empty.
  static Rows ReadRows(TableSubfile& reader) {
    Rows rows;
    EXPECT_TRUE(reader.Open(eReadOnly));
    for (int32_t id = 0; reader.FindNextObjectID(id, &id) && id != 0;) {
      std::span<const uint8_t> data;
      reader.ViewRecord(id, &data);
      rows[id].assign(data.begin(), data.end());
    }
    return rows;
  }

  // -1 where the system does not tell.
  static int64_t CountWriteCalls(pid_t process) {
    std::ifstream counts("/proc/" + std::to_string(process) + "/io");
    int64_t count = 0;
    for (std::string name; counts >> name >> count;) {
      if (name == "syscw:") return count;
    }
    return -1;
  }

  const ScratchFolder m_folder;
  const std::u16string m_path = m_folder.Wide("a1.kvttable");
};

TEST_P(MappedWritesTest, TheRowIsOldOrNewAfterEachInstruction) {
  ChildProcess writer([&] { return PlayWriter(); });
  int status = 0;
  ASSERT_EQ(waitpid(writer.Id(), &status, 0), writer.Id());
  if (WIFEXITED(status) && WEXITSTATUS(status) == kTracingForbidden) {
    GTEST_SKIP() << "ptrace is forbidden here";
  }
  ASSERT_TRUE(WIFSTOPPED(status));

  TableSubfile reader(m_path);
  const Rows before = ReadRows(reader);
  ASSERT_EQ(std::ssize(before), kRowCount);
  Rows after = before;
  after.erase(kChangedRow);
  if (GetParam().newRow) after[kChangedRow] = *GetParam().newRow;
  const int64_t writeCalls = CountWriteCalls(writer.Id());

  bool isDone = false;
  do {
    ASSERT_EQ(ptrace(PTRACE_SINGLESTEP, writer.Id(), nullptr, nullptr), 0);
    ASSERT_EQ(waitpid(writer.Id(), &status, 0), writer.Id());
    ASSERT_TRUE(WIFSTOPPED(status));
    const Rows rows = ReadRows(reader);
    isDone = isDone || rows == after;
    ASSERT_EQ(rows, isDone ? after : before);
  } while (WSTOPSIG(status) == SIGTRAP);
  EXPECT_TRUE(isDone);
  if (writeCalls >= 0) {
    EXPECT_EQ(CountWriteCalls(writer.Id()) == writeCalls, GetParam().isMapped);
  }
}

std::vector<Change> Changes() {
  std::vector<Change> changes = {{"EightBytes", RowWith({57}, 8), true},
                                 {"NineBytes", RowWith({57}, 9), false},
                                 {"BothEnds", RowWith({0, kRowSize - 1}, 1), false},
                                 {"IntoFreeBlock", Bytes(kRowSize - 2, 'b'), true},
                                 {"Deletion", std::nullopt, true}};
#ifdef __SANITIZE_ADDRESS__
  // The sanitizer adds many instructions to step through, and no store into a file.
  changes.resize(1);
#endif
  return changes;
}

INSTANTIATE_TEST_SUITE_P(Changes, MappedWritesTest, testing::ValuesIn(Changes()),
                         [](const auto& info) { return info.param.name; });

}  // namespace
}  // namespace tabrinx
