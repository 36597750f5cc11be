// The row filter alone, on rows held in memory, beside SQLite counting the same rows of an
// in-memory table. SQLite's times include its scan; condition 0 shows what that costs.

#include <benchmark/benchmark.h>
#include <sqlite3.h>

#include <memory>
#include <string>
#include <vector>

#include "platform/unicode.h"
#include "sql/nodes.h"
#include "sql/parser/parser.h"

namespace tabrinx {
namespace {

// Both sides test the same seven conditions on the same 200,000 rows, whose values are computed
// from the row number. Ours prepares the condition once, then puts each row's values into its
// column nodes and calls Test. SQLite loads the rows into a table and counts them with one query.
// Both report "matches", which can be compared.
constexpr int kRows = 200000;
constexpr int kConditions = 7;

// 7919 and 200,000 have no common factor, so each number from 0 to 199,999 occurs once and "i = 5"
// matches a single row.
int IntegerOf(int row) { return static_cast<int>(row * 7919LL % kRows); }
double DoubleOf(int row) { return row * 0.25; }
std::string TextOf(int row) { return "Street number " + std::to_string(IntegerOf(row)); }

std::string Condition(int64_t which) {
  static const char* const kShort[kConditions - 1] = {
      "i IS NULL",
      "i = 5",
      "i > 1000 AND (d * 2 + i < 90000 OR d BETWEEN 10 AND 20)",
      "s = 'Street number 77'",
      "s LIKE '%number%77_'",
      "LOWER(s) = 'street number 77'"};
  if (which < kConditions - 1) return kShort[which];
  std::string list = "i IN (0";
  // The list runs from 0 to 169,983 in steps of 17, all of them values of i, so 10,000 rows match.
  for (int i = 1; i < 10000; ++i) list += "," + std::to_string(i * 17);
  return list + ")";
}

void TabrinxFilter(benchmark::State& state) {
  // Converted to UTF-16 beforehand, to keep that out of the time.
  std::vector<std::u16string> texts;
  for (int row = 0; row < kRows; ++row) texts.push_back(FromUtf8(TextOf(row)));

  std::unique_ptr<SqlNodeWhere> where;
  SqlParser::ParseFragment(FromUtf8(Condition(state.range(0))), &where);
  SqlColumnRefs& refs = *where->columnRefs;
  // Every column needs its type before the references are marked bound and the condition is
  // resolved.
  for (size_t i = 0; i < refs.columns.size(); ++i) {
    const std::u16string& name = refs.columns[i]->columnName;
    refs.SetColumnType(i, name == u"s"   ? qarvFieldTypeString
                          : name == u"d" ? qarvFieldTypeDouble
                                         : qarvFieldTypeInteger);
  }
  refs.MarkBound();
  where->Resolve();

  for (auto _ : state) {
    int matches = 0;
    for (int row = 0; row < kRows; ++row) {
      // Only the columns that the condition names are filled.
      for (const auto& column : refs.columns) {
        if (column->fieldType == qarvFieldTypeString) {
          column->SetText(texts[row]);
        } else {
          column->SetNumber(column->fieldType == qarvFieldTypeDouble ? DoubleOf(row)
                                                                     : IntegerOf(row));
        }
      }
      // Only S_OK counts as a match.
      matches += where->Test() == S_OK;
    }
    state.counters["matches"] = matches;
  }
}

void SqliteFilter(benchmark::State& state) {
  sqlite3* database = nullptr;
  sqlite3_open(":memory:", &database);
  sqlite3_exec(database, "CREATE TABLE t (i INTEGER, d REAL, s TEXT)", nullptr, nullptr, nullptr);
  sqlite3_stmt* statement = nullptr;
  sqlite3_prepare_v2(database, "INSERT INTO t VALUES (?, ?, ?)", -1, &statement, nullptr);
  for (int row = 0; row < kRows; ++row) {
    sqlite3_bind_int(statement, 1, IntegerOf(row));
    sqlite3_bind_double(statement, 2, DoubleOf(row));
    // SQLITE_TRANSIENT makes SQLite copy the text, which is a temporary that ends with this
    // statement.
    sqlite3_bind_text(statement, 3, TextOf(row).c_str(), -1, SQLITE_TRANSIENT);
    sqlite3_step(statement);
    sqlite3_reset(statement);
  }
  sqlite3_finalize(statement);

  const std::string query = "SELECT COUNT(*) FROM t WHERE " + Condition(state.range(0));
  sqlite3_prepare_v2(database, query.c_str(), -1, &statement, nullptr);
  for (auto _ : state) {
    // COUNT gives a single row, so this one step does the whole scan. The result must be read
    // before the reset.
    sqlite3_step(statement);
    state.counters["matches"] = sqlite3_column_int(statement, 0);
    sqlite3_reset(statement);
  }
  sqlite3_finalize(statement);
  sqlite3_close(database);
}

BENCHMARK(TabrinxFilter)->DenseRange(0, kConditions - 1)->Unit(benchmark::kMillisecond);
BENCHMARK(SqliteFilter)->DenseRange(0, kConditions - 1)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace tabrinx
