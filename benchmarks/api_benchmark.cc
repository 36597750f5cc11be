// The same work through the public API and through SQLite, without a sync for each row on either
// side unless the name says so. Each pair of lines compares one job.
#include <benchmark/benchmark.h>
#include <sqlite3.h>

#include <cstdio>
#include <cstdlib>

#include "api/tabrinxapi.h"
#include "tests/support/api_path.h"
#include "tests/support/scratch_folder.h"

namespace {

using namespace TabrinxAPI;

constexpr int kRows = 1'000'000;
constexpr int kGroups = 100'000;
constexpr int kSingleWrites = 10'000;
constexpr int kSyncedWrites = 1'000;
constexpr char kCreateIndex[] = "CREATE INDEX ByCode ON T (Code)";

enum class Change { kUpdate, kDelete };

void Require(bool succeeded) {
  if (!succeeded) std::abort();
}

// Row `i`: Code is unique and scattered, Kind repeats, Name has 20 characters.
int CodeOf(int i) { return static_cast<int>(int64_t{i} * 7919 % kRows); }
template <class Char>
void MakeName(int i, std::basic_string<Char>* name) {
  name->assign(20, 'n');
  uint32_t bits = i * 2654435761u;
  for (int place = 0; place < 7; ++place, bits /= 26) (*name)[place] = 'a' + bits % 26;
}

class TabrinxStore {
 public:
  TabrinxStore() {
    Require(CreateCartovault(tabrinx::ApiPath(m_folder.Narrow("b")), m_vault) == kOk);
    Run("CREATE TABLE T (ID OBJECTID, Code INT, Kind INT, Size DOUBLE PRECISION, Name "
        "VARCHAR(20))");
    Require(m_vault.OpenTable(L"T", m_table) == kOk);
  }

  void Insert(int count, bool asOne) {
    if (asOne) m_table.SetWriteLock();
    Row row;
    m_table.CreateRowObject(row);
    for (int i = 0; i < count; ++i) {
      MakeName(i, &m_text);
      row.SetInteger(1, CodeOf(i));
      row.SetInteger(2, CodeOf(i) % kGroups);
      row.SetDouble(3, i * 0.5);
      row.SetString(4, m_text);
      Require(m_table.Insert(row) == kOk);
    }
    if (asOne) m_table.FreeWriteLock();
  }

  // A table that nobody keeps open is closed, and so synced, by each statement.
  void SyncEachStatement() { Require(m_vault.CloseTable(m_table) == kOk); }

  // Changes each row while a cursor stands on it.
  void ChangeEachRow(Change change) {
    m_table.SetWriteLock();
    EnumRows rows;
    Require(m_table.Search(L"*", L"", true, rows) == kOk);
    for (Row row; rows.Next(row) == kOk;) {
      row.SetDouble(3, -1);
      Require((change == Change::kUpdate ? m_table.Update(row) : m_table.Delete(row)) == kOk);
    }
    m_table.FreeWriteLock();
  }

  // Reads every value and returns the number of rows.
  int Run(const std::string& sql) {
    EnumRows rows;
    Require(m_vault.ExecuteSQL({sql.begin(), sql.end()}, true, rows) == kOk);
    FieldInfo fields;
    rows.GetFieldInformation(fields);
    std::vector<FieldType> types;
    for (FieldType type; fields.GetFieldType(types.size(), type) == kOk;) types.push_back(type);
    int count = 0;
    for (Row row; rows.Next(row) == kOk; ++count) {
      for (int i = 0; i < std::ssize(types); ++i) {
        int integer;
        double number;
        Require((types[i] == kFieldOID       ? row.GetOID(integer)
                 : types[i] == kFieldInteger ? row.GetInteger(i, integer)
                 : types[i] == kFieldDouble  ? row.GetDouble(i, number)
                                             : row.GetString(i, m_text)) == kOk);
      }
    }
    return count;
  }

 private:
  tabrinx::ScratchFolder m_folder;
  Cartovault m_vault;
  Table m_table;
  std::wstring m_text;
};

class SqliteStore {
 public:
  SqliteStore() {
    Require(sqlite3_open(m_folder.Narrow("b.db").c_str(), &m_database) == SQLITE_OK);
    Run("PRAGMA synchronous = OFF");
    Run("CREATE TABLE T (ID INTEGER PRIMARY KEY, Code INT, Kind INT, Size REAL, Name TEXT)");
  }
  ~SqliteStore() { sqlite3_close(m_database); }

  void Insert(int count, bool asOne) {
    if (asOne) Run("BEGIN");
    sqlite3_stmt* insert = Prepare("INSERT INTO T VALUES (NULL, ?, ?, ?, ?)");
    for (int i = 0; i < count; ++i) {
      MakeName(i, &m_text);
      sqlite3_bind_int(insert, 1, CodeOf(i));
      sqlite3_bind_int(insert, 2, CodeOf(i) % kGroups);
      sqlite3_bind_double(insert, 3, i * 0.5);
      sqlite3_bind_text(insert, 4, m_text.data(), m_text.size(), SQLITE_STATIC);
      Require(sqlite3_step(insert) == SQLITE_DONE);
      sqlite3_reset(insert);
    }
    sqlite3_finalize(insert);
    if (asOne) Run("COMMIT");
  }

  void SyncEachStatement() { Run("PRAGMA synchronous = FULL"); }

  void ChangeEachRow(Change change) {
    Run("BEGIN");
    sqlite3_stmt* rows = Prepare("SELECT * FROM T");
    sqlite3_stmt* write = Prepare(change == Change::kUpdate ? "UPDATE T SET Size = -1 WHERE ID = ?"
                                                            : "DELETE FROM T WHERE ID = ?");
    while (sqlite3_step(rows) == SQLITE_ROW) {
      sqlite3_bind_int(write, 1, sqlite3_column_int(rows, 0));
      Require(sqlite3_step(write) == SQLITE_DONE);
      sqlite3_reset(write);
    }
    sqlite3_finalize(write);
    sqlite3_finalize(rows);
    Run("COMMIT");
  }

  int Run(const std::string& sql) {
    sqlite3_stmt* query = Prepare(sql);
    const int columns = sqlite3_column_count(query);
    int count = 0;
    for (; sqlite3_step(query) == SQLITE_ROW; ++count) {
      for (int i = 0; i < columns; ++i) {
        if (sqlite3_column_type(query, i) == SQLITE_TEXT) {
          m_text = reinterpret_cast<const char*>(sqlite3_column_text(query, i));
        } else {
          benchmark::DoNotOptimize(sqlite3_column_double(query, i));
        }
      }
    }
    sqlite3_finalize(query);
    return count;
  }

 private:
  sqlite3_stmt* Prepare(const std::string& sql) {
    sqlite3_stmt* statement = nullptr;
    Require(sqlite3_prepare_v2(m_database, sql.c_str(), -1, &statement, nullptr) == SQLITE_OK);
    return statement;
  }

  tabrinx::ScratchFolder m_folder;
  sqlite3* m_database = nullptr;
  std::string m_text;
};

// Times `work` on a new store, which `prepare` has had first.
template <class Store>
void Write(benchmark::State& state, auto prepare, auto work) {
  for (auto _ : state) {
    state.PauseTiming();
    auto store = std::make_unique<Store>();
    prepare(*store);
    state.ResumeTiming();
    work(*store);
    state.PauseTiming();
    store.reset();
    state.ResumeTiming();
  }
}

template <class Store>
Store& FilledStore() {
  static const std::unique_ptr<Store> filled = [] {
    auto store = std::make_unique<Store>();
    store->Insert(kRows, true);
    store->Run(kCreateIndex);
    return store;
  }();
  return *filled;
}

template <class Store>
void Query(benchmark::State& state, const char* sql, int rows) {
  Store& store = FilledStore<Store>();
  for (auto _ : state) Require(store.Run(sql) == rows);
}

template <class... Arguments>
void Compare(const std::string& job, void (*ours)(benchmark::State&, Arguments...),
             void (*theirs)(benchmark::State&, Arguments...), Arguments... arguments) {
  for (const auto& [name, run] : {std::pair("/Tabrinx", ours), std::pair("/SQLite", theirs)}) {
    benchmark::RegisterBenchmark((job + name).c_str(), run, arguments...)
        ->Unit(benchmark::kMicrosecond);
  }
}

void CompareQuery(const char* job, const char* sql, int rows) {
  Compare(job, Query<TabrinxStore>, Query<SqliteStore>, sql, rows);
}

void CompareWrite(const char* job, auto prepare, auto work) {
  Compare(job, Write<TabrinxStore>, Write<SqliteStore>, prepare, work);
}

void RegisterWrites() {
  const auto nothing = [](auto&) {};
  const auto createIndex = [](auto& store) { store.Run(kCreateIndex); };
  const auto syncEach = [](auto& store) { store.SyncEachStatement(); };
  const auto fill = [](auto& store) { store.Insert(kRows, true); };
  const auto insertSingly = [](auto& store) { store.Insert(kSingleWrites, false); };
  const auto insertBySql = [](int count) {
    return [=](auto& store) {
      for (int i = 0; i < count; ++i) {
        store.Run("INSERT INTO T (Code, Name) VALUES (" + std::to_string(CodeOf(i)) + ", 'name')");
      }
    };
  };
  CompareWrite("InsertUnderOneLock", nothing, fill);
  CompareWrite("InsertUnderOneLockIndexed", createIndex, fill);
  CompareWrite("InsertSingly", nothing, insertSingly);
  CompareWrite("InsertSinglyIndexed", createIndex, insertSingly);
  CompareWrite("InsertBySql", nothing, insertBySql(kSingleWrites));
  CompareWrite("InsertBySqlSyncingEach", syncEach, insertBySql(kSyncedWrites));
  CompareWrite("UpdateEachRow", fill, [](auto& store) { store.ChangeEachRow(Change::kUpdate); });
  CompareWrite("DeleteEachRow", fill, [](auto& store) { store.ChangeEachRow(Change::kDelete); });
  CompareWrite("CreateIndex", fill, createIndex);

  const auto refill = [=](auto& store) {
    fill(store);
    store.Run("DELETE FROM T WHERE ID > 1");
    fill(store);
  };
  CompareWrite("SelectAllInReusedSpace", refill, [](auto& store) { store.Run("SELECT * FROM T"); });
}

const bool kRegistered = [] {
  RegisterWrites();
  CompareQuery("SelectAll", "SELECT * FROM T", kRows);
  CompareQuery("WhereUnindexed", "SELECT * FROM T WHERE Kind = 4711", kRows / kGroups);
  CompareQuery("WhereIndexedOne", "SELECT * FROM T WHERE Code = 4711", 1);
  CompareQuery("WhereIndexedRange", "SELECT * FROM T WHERE Code BETWEEN 5000 AND 5999", 1000);
  CompareQuery("WhereIndexedTwoBounds", "SELECT * FROM T WHERE Code >= 5000 AND Code < 6000", 1000);
  CompareQuery("WhereWideAndNarrow", "SELECT * FROM T WHERE ID > 10 AND Code = 4711", 1);
  CompareQuery("WhereIndexedMost", "SELECT * FROM T WHERE Code >= 1000", kRows - 1000);
  CompareQuery("OrderByText", "SELECT * FROM T ORDER BY Name", kRows);
  CompareQuery("GroupBy", "SELECT Kind, COUNT(*), SUM(Size) FROM T GROUP BY Kind", kGroups);
  CompareQuery("Count", "SELECT COUNT(*) FROM T", 1);
  return true;
}();

}  // namespace
