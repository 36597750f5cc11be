// Tables against SQLite on the same rows: object id, integer, double and a text of 20 characters.
// Neither side waits for the disk. SQLite hands out its UTF-8 as it is stored, while a table
// converts texts to UTF-16. index_benchmark.cc has the searches through indexes.

#include <benchmark/benchmark.h>
#include <malloc.h>
#include <sqlite3.h>

#include <random>
#include <stdexcept>

#include "system/references/unknown_coordinate_system.h"
#include "tests/support/scratch_folder.h"
#include "tests/support/test_catalog.h"
#include "tests/support/test_shape.h"

namespace tabrinx {
namespace {

constexpr int32_t kRows = 1'000'000;
constexpr int32_t kLookups = 100'000;
constexpr int kTextLength = 20;
// A column map has one entry for each field in table order, with -1 for a field that is not
// wanted. TableScan takes a negative first entry to mean the integer alone.
constexpr int32_t kAllColumns[] = {0, 1, 2, 3};
constexpr int32_t kOneColumn[] = {-1, 1, -1, -1};

// Throws in every build, unlike assert, so the calls wrapped in it always run and a failure never
// passes for a time.
void Require(bool holds) {
  if (!holds) throw std::runtime_error("an operation has failed");
}

// As 7919 shares no factor with 1,000,000, rows 1 to 1,000,000 yield each value from 0 to 999,999
// once, in scattered order: row 1 gives 7919, row 127 gives 5713. The product can pass 32 bits,
// hence LL.
int32_t IntegerOf(int32_t row) { return static_cast<int32_t>(row * 7919LL % kRows); }

template <class Char>
void WriteTextOf(int32_t row, Char* text) {
  // Letter i shows four bits of the row from bit i up, as 'a' to 'p': row 5 gives "fcb" and then
  // 17 times 'a'. Below 2 to the power of 20 no two rows share a text. No terminator is written.
  for (int i = 0; i < kTextLength; ++i) text[i] = static_cast<Char>('a' + (row >> i & 15));
}

std::vector<int32_t> RandomObjectIds() {
  // The fixed seed gives both sides the same ids in the same order. They run from 1 to kRows, as
  // the filled rows do, and can repeat.
  std::mt19937 random(1);
  std::vector<int32_t> objectIds(kLookups);
  for (int32_t& objectId : objectIds) objectId = static_cast<int32_t>(1 + random() % kRows);
  return objectIds;
}

// A new table in a folder of its own, with the object id and `fields`.
class ScratchTable {
 public:
  explicit ScratchTable(std::initializer_list<InterfacePtr<Field>> fields) {
    const InterfacePtr<FieldSet> set = MakeObject<FieldSet>();
    set->AddField(MakeField(u"OID", qarvFieldTypeOID));
    for (Field* field : fields) set->AddField(field);
    Require(m_catalog.CreateTable(u"t", set, &m_table) == S_OK);
  }
  // Deleting spares the wait for the disk.
  ~ScratchTable() { m_table->Delete(); }

  // `fill(row, values)` gives each row its values.
  template <class Fill>
  void Insert(int32_t rows, Fill fill) {
    TableLockHolder lock(&m_catalog, u"t", LockKind::kWrite);
    Require(lock.Acquire() == S_OK);
    const std::unique_ptr<FieldValues> values = m_table->CreateRowValues(true);
    for (int32_t row = 1, objectId = 0; row <= rows; ++row) {
      fill(row, *values);
      Require(m_table->InsertRow(*values, &objectId) == S_OK);
    }
    // Released by hand rather than left to the destructor, so that a failure is noticed.
    Require(lock.Release() == S_OK);
  }

  // Each row under a write lock of its own.
  void InsertOneByOne(int32_t rows) {
    const std::unique_ptr<FieldValues> values = m_table->CreateRowValues(true);
    for (int32_t row = 1, objectId = 0; row <= rows; ++row) {
      // Inside the loop, so the holder is destroyed after each row. No field is set here: the
      // values stay as CreateRowValues made them.
      TableLockHolder lock(&m_catalog, u"t", LockKind::kWrite);
      Require(lock.Acquire() == S_OK && m_table->InsertRow(*values, &objectId) == S_OK);
    }
  }

  // Calls `action(table, context, values)` with a new cursor under a read lock.
  template <class Action>
  void Read(FieldMap columns, Action action) {
    TableLockHolder lock(&m_catalog, u"t", LockKind::kRead);
    const std::unique_ptr<FieldValues> values = m_table->CreateRowValues(false);
    QueryContext context;
    // The lock comes first, and && leaves the context uncreated if it is refused. What `action`
    // receives is good only during the call.
    Require(lock.Acquire() == S_OK && m_table->CreateContext(context, columns) == S_OK);
    action(*m_table, context, *values);
  }

  Datafile& Get() { return *m_table; }
  // Drops all that the table has cached.
  void Close() { m_table->Close(); }
  void Open() { Require(m_table->Open(OpenMode::kReadOnly) == S_OK); }

 private:
  // The order matters: the catalogue is built on the folder's path and destroyed before the
  // folder. Catalog::CreateTable keeps the table in its cache and hands out a bare pointer, so
  // m_table is not freed here.
  ScratchFolder m_folder;
  TestCatalog m_catalog{m_folder.Wide()};
  Datafile* m_table = nullptr;
};

class PlainTable : public ScratchTable {
 public:
  explicit PlainTable(int32_t rows)
      : ScratchTable({MakeField(u"I", qarvFieldTypeInteger), MakeField(u"D", qarvFieldTypeDouble),
                      MakeField(u"S", qarvFieldTypeString, kTextLength)}) {
    // With 0 rows the table stays empty, as TableInsertOneByOne needs it. Index 0 is the object
    // id, which the constructor of ScratchTable puts before these fields.
    Insert(rows, [](int32_t row, FieldValues& values) {
      values[1].value.SetInteger(IntegerOf(row));
      values[2].value.SetDouble(row * 0.37);
      WriteTextOf(row, values[3].value.ResizeText(kTextLength));
    });
  }
};

// Holds the same rows as PlainTable. Statements must be gone before it is destroyed, since
// sqlite3_close refuses a connection that still has some.
class SqliteTable {
 public:
  using Statement = std::unique_ptr<sqlite3_stmt, decltype(&sqlite3_finalize)>;

  explicit SqliteTable(int32_t rows) {
    constexpr int kFlags = SQLITE_OPEN_READWRITE | SQLITE_OPEN_CREATE | SQLITE_OPEN_NOMUTEX;
    Require(sqlite3_open_v2(m_folder.Narrow("t.db").c_str(), &m_db, kFlags, nullptr) == SQLITE_OK);
    Execute("PRAGMA synchronous = OFF");
    Execute("CREATE TABLE t (oid INTEGER PRIMARY KEY, i INTEGER, d REAL, s TEXT)");
    // One transaction for all rows matches the single write lock of ScratchTable::Insert.
    // Otherwise every INSERT would commit by itself.
    Execute("BEGIN");
    // oid is left out, so SQLite numbers the rows itself, from 1 in an empty table, and an id
    // finds the same row on both sides.
    const Statement insert = Prepare("INSERT INTO t (i, d, s) VALUES (?, ?, ?)");
    char text[kTextLength];
    for (int32_t row = 1; row <= rows; ++row) {
      WriteTextOf(row, text);
      sqlite3_bind_int(insert.get(), 1, IntegerOf(row));
      sqlite3_bind_double(insert.get(), 2, row * 0.37);
      // SQLITE_STATIC lets SQLite read `text` in place, which holds because the buffer changes
      // only after the step and the reset. The length is given as there is no terminator.
      sqlite3_bind_text(insert.get(), 3, text, kTextLength, SQLITE_STATIC);
      Require(sqlite3_step(insert.get()) == SQLITE_DONE);
      sqlite3_reset(insert.get());
    }
    Execute("COMMIT");
  }
  ~SqliteTable() { sqlite3_close(m_db); }

  void Execute(const char* sql) {
    Require(sqlite3_exec(m_db, sql, nullptr, nullptr, nullptr) == SQLITE_OK);
  }
  Statement Prepare(const char* sql) {
    sqlite3_stmt* statement = nullptr;
    Require(sqlite3_prepare_v2(m_db, sql, -1, &statement, nullptr) == SQLITE_OK);
    return {statement, sqlite3_finalize};
  }

 private:
  ScratchFolder m_folder;
  sqlite3* m_db = nullptr;
};

template <class Table>
Table& Filled() {
  // Built on the first call for each type and kept until the program ends. Callers fetch it before
  // their timed loop, so filling is not timed. Scans and lookups share it and must leave it
  // unchanged.
  static Table table(kRows);
  return table;
}

// Takes something from every column, so that none goes unread. Row 1 gives 1 + 7919 + 0.37 + 97
// for the final 'a', or 8017.37.
double SumOfColumns(const FieldValues& values) {
  return values[0].value.lVal + values[1].value.lVal + values[2].value.dblVal +
         values[3].value.Text().back();
}

double SumOfColumns(sqlite3_stmt* row) {
  // The text is fetched before its size, so that sqlite3_column_bytes counts the UTF-8 form just
  // returned: 20 bytes, with the last letter at 19.
  const unsigned char* text = sqlite3_column_text(row, 3);
  return sqlite3_column_int(row, 0) + sqlite3_column_int(row, 1) + sqlite3_column_double(row, 2) +
         text[sqlite3_column_bytes(row, 3) - 1];
}

template <class Table>
void Insert(benchmark::State& state) {
  for (auto _ : state) {
    auto table = std::make_unique<Table>(kRows);
    state.PauseTiming();
    table.reset();
    state.ResumeTiming();
  }
  state.SetItemsProcessed(state.iterations() * kRows);
}

void TableInsertOneByOne(benchmark::State& state) {
  constexpr int32_t kFewRows = 10'000;
  // The temporary lives until the end of the statement, so creating and deleting the table is
  // timed along with the rows.
  for (auto _ : state) PlainTable(0).InsertOneByOne(kFewRows);
  state.SetItemsProcessed(state.iterations() * kFewRows);
}

// Unlike the other jobs, these wait for the disk.
void TableRewrite(benchmark::State& state, HRESULT (*change)(Datafile&)) {
  for (auto _ : state) {
    state.PauseTiming();
    auto table = std::make_unique<PlainTable>(kRows);
    QueryContext first(1);
    Require(table->Get().DeleteRow(first) == S_OK);
    // The change meets a closed table, so whatever opening and reading it needs is part of the
    // time.
    table->Close();
    state.ResumeTiming();
    Require(change(table->Get()) == S_OK);
    state.PauseTiming();
    table.reset();
    state.ResumeTiming();
  }
  state.SetItemsProcessed(state.iterations() * kRows);
}

HRESULT Compact(Datafile& table) { return table.Compact(); }
HRESULT DeleteField(Datafile& table) { return table.DeleteField(u"D"); }

void TableScan(benchmark::State& state, FieldMap columns) {
  PlainTable& filled = Filled<PlainTable>();
  const bool all = columns[0] >= 0;
  for (auto _ : state) {
    filled.Read(columns, [&](Datafile& table, QueryContext& context, FieldValues& values) {
      while (table.NextRow(context, values, columns) == S_OK) {
        benchmark::DoNotOptimize(all ? SumOfColumns(values) : values[1].value.lVal);
      }
      // NextRow ends the loop on a failure just as it does after the last row. The object id tells
      // them apart, as a complete scan stops at kRows.
      Require(context.GetObjectId() == kRows);
    });
  }
  state.SetItemsProcessed(state.iterations() * kRows);
}

void SqliteScan(benchmark::State& state, bool all) {
  // Prepared once, outside the timing. With all columns the integer is column 1 of the result,
  // otherwise column 0.
  const auto select = Filled<SqliteTable>().Prepare(all ? "SELECT * FROM t" : "SELECT i FROM t");
  for (auto _ : state) {
    sqlite3_stmt* row = select.get();
    while (sqlite3_step(row) == SQLITE_ROW) {
      benchmark::DoNotOptimize(all ? SumOfColumns(row) : sqlite3_column_int(row, 0));
    }
    sqlite3_reset(row);
  }
  state.SetItemsProcessed(state.iterations() * kRows);
}

void TableLookup(benchmark::State& state) {
  PlainTable& filled = Filled<PlainTable>();
  const std::vector<int32_t> objectIds = RandomObjectIds();
  for (auto _ : state) {
    filled.Read(kAllColumns, [&](Datafile& table, QueryContext& context, FieldValues& values) {
      for (const int32_t objectId : objectIds) {
        context.SetObjectId(objectId);
        Require(table.FetchRow(context, values, kAllColumns) == S_OK);
        benchmark::DoNotOptimize(SumOfColumns(values));
      }
    });
  }
  state.SetItemsProcessed(state.iterations() * kLookups);
}

void SqliteLookup(benchmark::State& state) {
  SqliteTable& table = Filled<SqliteTable>();
  const auto select = table.Prepare("SELECT * FROM t WHERE oid = ?");
  const std::vector<int32_t> objectIds = RandomObjectIds();
  for (auto _ : state) {
    // Without this each SELECT would be a transaction of its own and lock the file anew. Read
    // likewise takes one lock for all lookups of a pass.
    table.Execute("BEGIN");
    for (const int32_t objectId : objectIds) {
      sqlite3_bind_int(select.get(), 1, objectId);
      Require(sqlite3_step(select.get()) == SQLITE_ROW);
      benchmark::DoNotOptimize(SumOfColumns(select.get()));
      // A statement that has returned a row takes no new binding until it is reset.
      sqlite3_reset(select.get());
    }
    table.Execute("COMMIT");
  }
  state.SetItemsProcessed(state.iterations() * kLookups);
}

// The most heap memory that opening and scanning a table of this many rows take.
void TableScanMemory(benchmark::State& state) {
  const auto heapInUse = [] {
    // uordblks counts the bytes in use on the ordinary heap, hblkhd those in blocks mapped on
    // their own, as large buffers are.
    return static_cast<double>(mallinfo2().uordblks + mallinfo2().hblkhd);
  };
  PlainTable filled(static_cast<int32_t>(state.range(0)));
  filled.Close();
  // Taken after Close, so that what filling has cached does not raise the baseline.
  const double before = heapInUse();
  double peak = before;
  for (auto _ : state) {
    filled.Open();
    filled.Read(kAllColumns, [&](Datafile& table, QueryContext& context, FieldValues& values) {
      while (table.NextRow(context, values, kAllColumns) == S_OK) {
        // Sampled at every 1000th row to keep the queries few. A peak between two samples goes
        // unseen.
        if (context.GetObjectId() % 1000 == 0) peak = std::max(peak, heapInUse());
      }
    });
  }
  state.counters["KiB"] = (peak - before) / 1024;
}

// Points into the spatial index. Along a track every point enlarges the extent, which is then
// stored before the row.
void TableInsertPoints(benchmark::State& state, bool alongTrack) {
  const InterfacePtr<GeometryDef> geometry = MakeObject<GeometryDef>();
  geometry->put_GeometryType(GeometryType::kPoint);
  geometry->SetGridSizes(std::vector{1000.0});
  geometry->putref_SpatialReference(MakeObject<UnknownCoordinateSystem>());
  const InterfacePtr<Field> shape = MakeField(u"Shape", qarvFieldTypeGeometry);
  shape->putref_GeometryDef(geometry);
  for (auto _ : state) {
    ScratchTable({shape}).Insert(kRows, [&](int32_t row, FieldValues& values) {
      // Along a track x is the row itself, so row 1001 lies at (1001, 1), farther out than all
      // before it. Scattered, the same row lies at (926919, 1).
      const WKSPoint point(alongTrack ? row : IntegerOf(row), row % 1000);
      const std::vector<uint8_t> bytes = TestShape{kShapePoint, {point}}.Bytes();
      const auto size = static_cast<uint32_t>(bytes.size());
      InterfacePtr<IQARVShape>(values[1].value.punkVal)->ImportShape(&size, bytes.data());
    });
  }
  state.SetItemsProcessed(state.iterations() * kRows);
}

BENCHMARK(Insert<PlainTable>)->Name("TableInsert")->Unit(benchmark::kMillisecond);
BENCHMARK(Insert<SqliteTable>)->Name("SqliteInsert")->Unit(benchmark::kMillisecond);
BENCHMARK(TableInsertOneByOne)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(TableRewrite, Compact, Compact)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(TableRewrite, DeleteField, DeleteField)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(TableScan, AllColumns, kAllColumns)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(SqliteScan, AllColumns, true)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(TableScan, OneColumn, kOneColumn)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(SqliteScan, OneColumn, false)->Unit(benchmark::kMillisecond);
BENCHMARK(TableLookup)->Unit(benchmark::kMillisecond);
BENCHMARK(SqliteLookup)->Unit(benchmark::kMillisecond);
// Four times the rows show whether the peak grows with the table. There is one pass, as the loop
// opens the table and does not close it again.
BENCHMARK(TableScanMemory)
    ->Arg(kRows)
    ->Arg(4 * kRows)
    ->Iterations(1)
    ->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(TableInsertPoints, Scattered, false)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(TableInsertPoints, AlongTrack, true)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace tabrinx
