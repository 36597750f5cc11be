#pragma once

#include <string>
#include <vector>

#include "tests/sql/commands/sql_fixture.h"
#include "tests/support/compressed_table_files.h"

namespace tabrinx {

enum class Generation { kCurrent, kOlder };

// A compressed table without fields, on the grid of MakeTestSpatialReference.
cdf::TestTable EmptyTestTable(Generation generation);

// Two tables with the same rows, of every type and with awkward values: "Packed" is compressed and
// "Plain" is not. The ids have gaps and do not ascend with the records.
class TwinTablesTest : public SqlTest, public testing::WithParamInterface<Generation> {
 protected:
  // The positions of some fields.
  enum { kIdField, kSmallField, kCodeField, kNameField = 7, kBlobField = 11, kShapeField };

  bool IsOlder() const { return GetParam() == Generation::kOlder; }
  void MakeTwins(int32_t rowCount = 600, int32_t recordsPerBlock = 40);
  // On every field of "Packed" that can have one; in the current format also on several at once.
  void IndexEverything();

  // Statements with "#" for the table's name.
  static const std::vector<std::string>& Queries();
  static std::string On(const std::string& table, std::string sql);
  // The rows, sorted unless the statement orders them.
  std::vector<std::string> Answer(const std::string& sql);
  void ExpectSameAnswers();

  DatafilePtr OpenPacked();
  // How many candidates the indexes of "Packed" leave for a condition; -1 for no search.
  int32_t CountCandidates(const std::string& condition);
  // Of the files of "Packed", after its document's name.
  std::vector<std::string> FileEndings() const;

  cdf::InstalledTable m_packed;
};

#define INSTANTIATE_FOR_BOTH_FORMATS(suite)                                                    \
  INSTANTIATE_TEST_SUITE_P(, suite, testing::Values(Generation::kCurrent, Generation::kOlder), \
                           [](const auto& info) { return info.index == 0 ? "Current" : "Older"; })

}  // namespace tabrinx
