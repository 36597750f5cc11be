// A compressed table beside a standard table with the same rows. The times are those of the clock,
// since a compressed table decodes on a second thread. Nobody holds the tables open, so each
// statement starts with an empty cache.
#include <benchmark/benchmark.h>

#include <cstdlib>

#include "catalog/datasets/extended_catalog.h"
#include "sql/commands/select_command.h"
#include "tests/support/compressed_table_files.h"
#include "tests/support/scratch_folder.h"
#include "tests/support/test_shape.h"

namespace {

using namespace tabrinx;
using cdf::CdfFieldType;

constexpr int32_t kRows = 1'000'000;
constexpr int32_t kRecordsPerBlock = 8192;
// Decoded, these lines are four times the cache.
constexpr int32_t kLines = 400'000;
// At two doubles a point, 39 points are 624 bytes, so 400,000 lines hold about 250 MB of
// coordinates.
constexpr int32_t kPointsInLine = 39;

void Require(HRESULT result) {
  if (FAILED(result)) std::abort();
}

// Code is unique and scattered, and Name has 20 characters.
int32_t CodeOf(int32_t row) { return static_cast<int32_t>(int64_t{row} * 7919 % kRows); }
// The multiplier is odd, so distinct rows give distinct 32-bit values, and seven base-26 letters
// (about 8.0 billion combinations) can hold such a value whole: no two names are equal. Row 0
// starts with "aaaaaaa" and row 1 with "d", since 2654435761 % 26 = 3. The other 13 characters
// stay "n".
std::u16string NameOf(int32_t row) {
  std::u16string name(20, u'n');
  uint32_t bits = row * 2654435761u;
  for (int place = 0; place < 7; ++place, bits /= 26) name[place] = u'a' + bits % 26;
  return name;
}

template <class Make>
auto ValuesOf(int32_t count, Make make) {
  cdf::Nullable<decltype(make(0))> values;
  for (int32_t row = 0; row < count; ++row) values.push_back(make(row));
  return values;
}

class Workspace {
 public:
  static Workspace& Get() {
    static Workspace workspace;
    return workspace;
  }

  // Reads every row and returns their number.
  int64_t Run(const std::string& sql) {
    std::unique_ptr<SqlCommand> command;
    Require(SqlCommand::Create(&m_catalog, FromUtf8(sql), &command));
    SqlSelectCommand* select = command->AsSelect();
    if (select != nullptr) Require(select->Open());
    Require(command->Execute());
    int64_t count = 0;
    // For a statement other than a SELECT the pointer is null, so the loop ends at once and the
    // result is 0. S_FALSE has to be caught here: it is a success code, so Require lets it pass.
    for (HRESULT result; select != nullptr && (result = select->NextRow()) != S_FALSE; ++count) {
      Require(result);
    }
    return count;
  }

  // Builds the table on the first call; later calls see the flag set and return. Benchmarks that
  // don't read it are spared the work.
  void NeedLines() {
    if (std::exchange(m_hasLines, true)) return;
    const auto lineOf = [](int32_t row) {
      TestShape line{.type = kShapePolyline, .partStarts = {0}};
      for (int32_t i = 0; i < kPointsInLine; ++i) {
        // The lines start on a grid 1000 wide, and coordinates are multiples of 1/64, which is 16
        // steps of the resolution set below, so they fall exactly on its grid. Row 12,345 starts
        // at x = 345 and y = 12 + 3/64, as 12,345 % 17 = 3.
        line.points.push_back({row % 1000 + i / 64.0, row / 1000 + (row + i * i) % 17 / 64.0});
      }
      return line.Bytes();
    };
    cdf::TestTable table = TableWithCodes(kLines);
    table.info.xyResolution = 1.0 / 1024;
    table.recordsPerBlock = 1024;
    table.AddField(u"Shape", CdfFieldType::kGeometry, cdf::ShapeColumn(ValuesOf(kLines, lineOf)))
        .shapeType = kShapePolyline;
    InstallCompressedTable(m_catalog, u"Lines", table);
  }

 private:
  Workspace() : m_catalog(Path(m_folder.Wide("b.kvt"))) {
    Require(m_catalog.Create());
    cdf::TestTable table = TableWithCodes(kRows);
    const auto sizeOf = [](int32_t row) { return row * 0.5; };
    table.AddField(u"Amount", CdfFieldType::kDouble, cdf::ColumnOf(ValuesOf(kRows, sizeOf)));
    table.AddField(u"Name", CdfFieldType::kString, cdf::TextColumn(ValuesOf(kRows, NameOf)))
        .valueSize = 20;
    InstallCompressedTable(m_catalog, u"Compressed", table);

    Run("CREATE TABLE Standard (ID OBJECTID, Code INT, Amount DOUBLE PRECISION, Name VARCHAR(20))");
    DatafilePtr standard;
    Require(OpenDatafile(&m_catalog, u"Standard", OpenMode::kReadWrite, &standard));
    TableLockHolder lock(&m_catalog, u"Standard", LockKind::kWrite);
    Require(lock.Acquire());
    // One set of values serves all the inserts. Field 0, the object id, is not set here; InsertRow
    // hands the id back.
    const std::unique_ptr<FieldValues> values = standard->CreateRowValues(true);
    for (int32_t row = 0, id = 0; row < kRows; ++row) {
      values->Change(1).SetInteger(CodeOf(row));
      values->Change(2).SetDouble(sizeOf(row));
      values->Change(3).SetText(NameOf(row));
      Require(standard->InsertRow(*values, &id));
    }
  }

  static cdf::TestTable TableWithCodes(int32_t count) {
    cdf::TestTable table;
    table.recordsPerBlock = kRecordsPerBlock;
    const auto idOf = [](int32_t row) { return row + 1; };
    table.AddField(u"ID", CdfFieldType::kObjectId, cdf::ColumnOf(ValuesOf(count, idOf)));
    table.AddField(u"Code", CdfFieldType::kInt32, cdf::ColumnOf(ValuesOf(count, CodeOf)));
    return table;
  }

  // The catalog's path lies in this folder, so the folder is declared first: it is built before
  // the catalog and destroyed after it.
  ScratchFolder m_folder;
  ExtendedCatalog m_catalog;
  bool m_hasLines = false;
};

void Select(benchmark::State& state, const std::string& sql) {
  Workspace& workspace = Workspace::Get();
  // The table is built before the loop, which keeps its cost out of the times.
  if (sql.find("Lines") != sql.npos) workspace.NeedLines();
  for (auto _ : state) state.counters["rows"] = static_cast<double>(workspace.Run(sql));
}

void CreateIndex(benchmark::State& state, const std::string& table, const std::string& field) {
  Workspace& workspace = Workspace::Get();
  for (auto _ : state) {
    workspace.Run("CREATE INDEX Ix ON " + table + " (" + field + ")");
    // The index has to go before the next round can create it under the same name, but dropping it
    // is not part of the job.
    state.PauseTiming();
    workspace.Run("DROP INDEX " + table + ".Ix");
    state.ResumeTiming();
  }
}

#define JOB(...) BENCHMARK_CAPTURE(__VA_ARGS__)->Unit(benchmark::kMillisecond)->UseRealTime()

// One row matches: row 361,283, as 361,283 * 7919 = 2,861,000,077. In the compressed table it lies
// in the 45th block of 8192 records.
JOB(Select, WhereStandard, "SELECT * FROM Standard WHERE Code = 77");
JOB(Select, WhereCompressed, "SELECT * FROM Compressed WHERE Code = 77");
JOB(Select, AllStandard, "SELECT * FROM Standard");
JOB(Select, AllCompressed, "SELECT * FROM Compressed");
JOB(CreateIndex, IntegerStandard, "Standard", "Code");
JOB(CreateIndex, IntegerCompressed, "Compressed", "Code");
JOB(CreateIndex, TextStandard, "Standard", "Name");
JOB(CreateIndex, TextCompressed, "Compressed", "Name");
JOB(Select, ShapesInRecordOrder, "SELECT * FROM Lines");
// Codes 0, 1 and 2 belong to rows 0, 17,679 and 35,358, so with 1024 records in a block,
// neighbours in this order lie about 17 blocks apart.
JOB(Select, ShapesSorted, "SELECT * FROM Lines ORDER BY Code");

}  // namespace
