// Searches through the indexes of a table of 1,000,000 points, beside SQLite with the same rows, a
// B-tree index and an R*Tree. Both sides hold one lock, prepare the query once, and read the column
// "payload" of every row that they find.

#include <benchmark/benchmark.h>
#include <sqlite3.h>

#include <memory>
#include <random>
#include <string>
#include <vector>

#include "schema/field_values.h"
#include "schema/index.h"
#include "sql/nodes.h"
#include "sql/parser/parser.h"
#include "system/geometry/geometry.h"
#include "system/references/unknown_coordinate_system.h"
#include "tests/support/scratch_folder.h"
#include "tests/support/test_catalog.h"
#include "tests/support/test_shape.h"

namespace tabrinx {
namespace {

// Both engines are loaded with the same million rows and asked the same questions, 100,000
// look-ups by code or 10,000 rectangles in each iteration. TabrinxTable and SqliteTable each build
// their table on first use, before the timed loop, and keep it for the later benchmarks. Fixed
// seeds make the two sides agree: 1 for the rows, 2 for the codes looked up, 3 for the corners of
// the rectangles. Each iteration adds up the payloads it finds and reports them as "sum", which
// can be compared between the sides.
constexpr int32_t kRows = 1000000;
constexpr int kLookUps = 100000;
constexpr int kRectangles = 10000;
// The points lie in a square of this side, one to a unit of area.
constexpr double kSide = 1000;

// These are positions in the field set, so the constructor below must add the fields in this
// order.
enum FieldPosition { kOid, kShape, kCode, kPayload, kFieldCount };

// 7919 has no factor in common with 1,000,000, so the rows 1 to 1,000,000 get every code from 0 to
// 999,999 exactly once, in scattered order: row 1 gets 7919, row 127 gets 5713. The product passes
// 32 bits, hence the wide parameter.
int32_t CodeOf(int64_t row) { return static_cast<int32_t>(row * 7919 % kRows); }

// Multiples of 1/1024, which both sides store exactly.
std::vector<WKSPoint> RandomPoints(int count, unsigned seed) {
  std::mt19937 random(seed);
  // The numerator is at most 1,023,999, which fits the 24 bits of a float's mantissa, so the
  // 32-bit coordinates of SQLite's R*Tree lose nothing either.
  const auto any = [&] { return random() % static_cast<int>(kSide * 1024) / 1024.0; };
  std::vector<WKSPoint> points(count);
  for (WKSPoint& point : points) point = {any(), any()};
  return points;
}

void Require(bool condition) {
  if (!condition) throw std::runtime_error("the benchmark cannot run");
}

class TabrinxTable {
 public:
  // The static instance is built in the first call, so callers must call this before their timed
  // loop.
  static Datafile& Get() {
    static TabrinxTable instance;
    return *instance.m_table;
  }

 private:
  TabrinxTable() {
    const auto reference = MakeObject<UnknownCoordinateSystem>();
    // The scale of 1024 matches the step of RandomPoints.
    reference->SetXYOriginAndScale(0, 0, 1024);
    const auto geometry = MakeObject<GeometryDef>();
    geometry->put_GeometryType(GeometryType::kPoint);
    geometry->putref_SpatialReference(reference);
    const auto fields = MakeObject<FieldSet>();
    fields->AddField(MakeField(u"id", qarvFieldTypeOID));
    fields->AddField(MakeField(u"shape", qarvFieldTypeGeometry));
    fields->AddField(MakeField(u"code", qarvFieldTypeInteger));
    fields->AddField(MakeField(u"payload", qarvFieldTypeDouble));
    fields->At(kShape)->putref_GeometryDef(geometry);
    Require(m_catalog.CreateTable(u"t", fields, &m_table) == S_OK);
    m_catalog.SetTableLock(u"t", LockKind::kWrite);

    const auto keys = MakeObject<FieldSet>();
    keys->AddField(fields->At(kCode));
    const auto index = MakeObject<Index>();
    index->putref_Fields(keys);
    // The index is created on the empty table, and load-only mode covers just the inserts; it must
    // be off again before the searches.
    Require(m_table->CreateIndex(index) == S_OK && m_table->SetLoadOnlyMode(true) == S_OK);
    InsertRows();
    Require(m_table->SetLoadOnlyMode(false) == S_OK);
    // The write lock is exchanged for a read lock that is not given back here, so the searches run
    // under one lock.
    m_catalog.FreeTableLock(u"t", LockKind::kWrite);
    m_catalog.SetTableLock(u"t", LockKind::kRead);
  }

  void InsertRows() {
    // One set of values and one shape object serve all the rows and are refilled for each.
    const std::unique_ptr<FieldValues> values = m_table->CreateRowValues(true);
    const InterfacePtr<IQARVShape2> shape = (*values)[kShape].value.punkVal;
    // Holds the ID of the row inserted last, so id + 1 is the coming one, and InsertRow then
    // stores the new ID here. The first row gets code 7919 and payload 1, as on SQLite's side.
    int32_t id = 0;
    for (const WKSPoint& point : RandomPoints(kRows, 1)) {
      const std::vector<uint8_t> bytes = TestShape{kShapePoint, {point}}.Bytes();
      auto size = static_cast<uint32_t>(bytes.size());
      shape->ImportShape(&size, bytes.data());
      (*values)[kCode].value.SetInteger(CodeOf(id + 1));
      (*values)[kPayload].value.SetDouble(id + 1);
      Require(m_table->InsertRow(*values, &id) == S_OK);
    }
  }

  // Declared before the catalog, so that it is destroyed after the catalog that works in it.
  ScratchFolder m_folder;
  TestCatalog m_catalog{m_folder.Wide()};
  Datafile* m_table = nullptr;
};

// Expects a context that already holds the result of an index search. The map has -1 for each
// field that is not wanted and leaves the payload in its own position.
double SumPayloads(Datafile& table, QueryContext& context, FieldValues& values) {
  static constexpr int32_t kMap[kFieldCount] = {-1, -1, -1, kPayload};
  Require(table.CreateContext(context, kMap) == S_OK);
  double sum = 0;
  while (table.NextRow(context, values, kMap) == S_OK) sum += values[kPayload].value.dblVal;
  return sum;
}

void TabrinxLookUps(benchmark::State& state) {
  Datafile& table = TabrinxTable::Get();
  const std::unique_ptr<FieldValues> values = table.CreateRowValues(false);
  std::unique_ptr<SqlNodeWhere> where;
  // The condition is parsed and resolved once; each look-up then only clears the last result and
  // binds a new value. Columns count from 0, parameters from 1.
  SqlParser::ParseFragment(u"code = ?", &where);
  where->columnRefs->SetColumnType(0, qarvFieldTypeInteger);
  where->columnRefs->MarkBound();
  Require(where->Resolve() == SqlStatus::kOk);

  for (auto _ : state) {
    // Seeding anew in each iteration repeats the same codes, so "sum" does not depend on the
    // number of iterations. Each code belongs to one row.
    std::mt19937 random(2);
    double sum = 0;
    for (int i = 0; i < kLookUps; ++i) {
      where->ClearResolved();
      where->BindParameter(1, Variant(static_cast<int32_t>(random() % kRows)));
      // A new context for each search, so that no candidates are left from the one before.
      QueryContext context;
      context.m_whereClause = where.get();
      context.m_whereFields = {kCode};
      table.SearchAttributeIndexes(where.get(), context);
      // Stops the run if the index gave no candidates, since the time would then not be that of an
      // index search.
      Require(context.HasCandidateSource());
      sum += SumPayloads(table, context, *values);
    }
    state.counters["sum"] = sum;
  }
}

// The argument is the side of the rectangles.
void TabrinxRectangles(benchmark::State& state) {
  Datafile& table = TabrinxTable::Get();
  const std::unique_ptr<FieldValues> values = table.CreateRowValues(false);
  const std::vector<WKSPoint> corners = RandomPoints(kRectangles, 3);
  // With one point to a unit of area, a side of 3 finds about 9 rows and a side of 10 about 100,
  // fewer where the rectangle reaches over the edge of the square.
  const auto side = static_cast<double>(state.range(0));
  for (auto _ : state) {
    double sum = 0;
    for (const WKSPoint& corner : corners) {
      const WKSEnvelope rectangle(corner.x, corner.y, corner.x + side, corner.y + side);
      QueryContext context;
      context.m_spatialPredicate.SetEnvelopeFilter(rectangle);
      Require(table.SearchSpatialIndex(rectangle, context) == S_OK);
      sum += SumPayloads(table, context, *values);
    }
    state.counters["sum"] = sum;
  }
}

class SqliteTable {
 public:
  using Statement = std::unique_ptr<sqlite3_stmt, int (*)(sqlite3_stmt*)>;

  static Statement Prepare(const char* sql) {
    static SqliteTable instance;
    return instance.PrepareHere(sql);
  }

 private:
  SqliteTable() {
    Require(sqlite3_open(m_folder.Narrow("t.db").c_str(), &m_database) == SQLITE_OK);
    Execute(
        "PRAGMA synchronous = OFF; BEGIN;"
        "CREATE TABLE t (id INTEGER PRIMARY KEY, x REAL, y REAL, code INTEGER, payload REAL);"
        "CREATE VIRTUAL TABLE boxes USING rtree (id, xmin, xmax, ymin, ymax)");
    // Parameter 1 is used twice, as the ID and as the payload.
    const Statement insert = PrepareHere("INSERT INTO t VALUES (?1, ?2, ?3, ?4, ?1)");
    int32_t id = 0;
    for (const WKSPoint& point : RandomPoints(kRows, 1)) {
      sqlite3_bind_int(insert.get(), 1, ++id);
      sqlite3_bind_double(insert.get(), 2, point.x);
      sqlite3_bind_double(insert.get(), 3, point.y);
      sqlite3_bind_int(insert.get(), 4, CodeOf(id));
      Require(sqlite3_step(insert.get()) == SQLITE_DONE);
      // A statement must be reset before its parameters can be bound again.
      sqlite3_reset(insert.get());
    }
    // The index and the R*Tree are filled after the rows are in. The last BEGIN stays open, so the
    // first query takes the read lock and the later ones find it held.
    Execute(
        "CREATE INDEX codes ON t (code); INSERT INTO boxes SELECT id, x, x, y, y FROM t;"
        "COMMIT; BEGIN");
  }
  // Closing succeeds only when all statements are finalized. Those of the benchmarks are locals
  // and are gone before this static object. The folder, a member, is removed after the database is
  // closed.
  ~SqliteTable() { sqlite3_close(m_database); }

  void Execute(const char* sql) {
    Require(sqlite3_exec(m_database, sql, nullptr, nullptr, nullptr) == SQLITE_OK);
  }
  Statement PrepareHere(const char* sql) {
    sqlite3_stmt* statement = nullptr;
    Require(sqlite3_prepare_v2(m_database, sql, -1, &statement, nullptr) == SQLITE_OK);
    return {statement, sqlite3_finalize};
  }

  ScratchFolder m_folder;
  sqlite3* m_database = nullptr;
};

double SumFirstColumn(sqlite3_stmt* query) {
  double sum = 0;
  while (sqlite3_step(query) == SQLITE_ROW) sum += sqlite3_column_double(query, 0);
  // Resetting keeps the bound values, which lets SqliteRectangles bind the side only once.
  sqlite3_reset(query);
  return sum;
}

void SqliteLookUps(benchmark::State& state) {
  const auto query = SqliteTable::Prepare("SELECT payload FROM t WHERE code = ?");
  for (auto _ : state) {
    std::mt19937 random(2);
    double sum = 0;
    for (int i = 0; i < kLookUps; ++i) {
      sqlite3_bind_int(query.get(), 1, random() % kRows);
      sum += SumFirstColumn(query.get());
    }
    state.counters["sum"] = sum;
  }
}

void SqliteRectangles(benchmark::State& state) {
  // SQLite does not reorder a CROSS JOIN, so the R*Tree is searched first and the rows are then
  // fetched by ID. A point is a box without width, and the comparisons include the edges.
  const auto query = SqliteTable::Prepare(
      "SELECT payload FROM boxes CROSS JOIN t ON t.id = boxes.id "
      "WHERE xmax >= ?1 AND xmin <= ?1 + ?3 AND ymax >= ?2 AND ymin <= ?2 + ?3");
  const std::vector<WKSPoint> corners = RandomPoints(kRectangles, 3);
  sqlite3_bind_double(query.get(), 3, static_cast<double>(state.range(0)));
  for (auto _ : state) {
    double sum = 0;
    for (const WKSPoint& corner : corners) {
      sqlite3_bind_double(query.get(), 1, corner.x);
      sqlite3_bind_double(query.get(), 2, corner.y);
      sum += SumFirstColumn(query.get());
    }
    state.counters["sum"] = sum;
  }
}

BENCHMARK(TabrinxLookUps)->Unit(benchmark::kMillisecond);
BENCHMARK(SqliteLookUps)->Unit(benchmark::kMillisecond);
BENCHMARK(TabrinxRectangles)->Arg(3)->Arg(10)->Unit(benchmark::kMillisecond);
BENCHMARK(SqliteRectangles)->Arg(3)->Arg(10)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace tabrinx
