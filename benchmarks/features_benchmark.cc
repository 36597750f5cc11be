// Polygons through the public API and through SQLite, which holds each shape as a blob and its box
// in an R*Tree. Each pair of lines compares one job; "Load" also counts the bytes on the disk. The
// last three lines are the elapsed times of changes that wait for the disk.
#include <benchmark/benchmark.h>
#include <sqlite3.h>

#include <cmath>
#include <cstdlib>
#include <cstring>
#include <numbers>
#include <random>

#include "api/tabrinxapi.h"
#include "tests/support/api_path.h"
#include "tests/support/scratch_folder.h"

namespace {

using namespace TabrinxAPI;

constexpr int kShapes = 200'000;
constexpr int kPoints = 20;
constexpr int kRectangles = 10'000;
// In metres. Shapes lie anywhere in a square world, and a rectangle meets about 100 of them.
constexpr double kWorld = 100'000;
constexpr double kRadius = 50;
// With about 50 m added on each side for the shapes' own size, a rectangle catches centres in
// 2,240 m squared, about 5.0 million square metres. At 200,000 shapes in 10 billion square metres,
// that makes about 100.
constexpr double kRectangle = 2'140;

// Calls with side effects stand inside its argument, so it must evaluate it in release builds too,
// which assert would not.
void Require(bool succeeded) {
  if (!succeeded) std::abort();
}

// Calls `store` with each shape in turn: a ragged circle.
void ForEachShape(auto store) {
  // Unit vectors, computed once for all shapes. The negative angle makes the ring run clockwise,
  // and dividing by kPoints - 1 leaves the last point free to close it.
  Point directions[kPoints];
  for (int i = 0; i < kPoints; ++i) {
    const double angle = -2 * std::numbers::pi * i / (kPoints - 1);
    directions[i] = {std::cos(angle), std::sin(angle)};
  }
  // The fixed seed gives both stores the same shapes in the same order.
  std::minstd_rand random(1);
  const auto share = [&] { return static_cast<double>(random()) / std::minstd_rand::max(); };
  MultiPartShapeBuffer shape;
  // Points into the shape's own buffer, which is overwritten for each shape. `store` must
  // therefore take what it needs before it returns.
  Point* points = nullptr;
  Require(shape.Setup(kShapePolygon, 1, kPoints) == kOk && shape.GetPoints(points) == kOk);
  for (int number = 0; number < kShapes; ++number) {
    const Point center = {kWorld * share(), kWorld * share()};
    for (int i = 0; i < kPoints - 1; ++i) {
      // Between 40 and 50 metres.
      const double radius = kRadius * (0.8 + 0.2 * share());
      points[i] = {center.x + radius * directions[i].x, center.y + radius * directions[i].y};
    }
    // Copied rather than computed, because a new random radius would leave the ring open.
    points[kPoints - 1] = points[0];
    // The box lies in the buffer beside the points and does not follow them by itself. SqliteStore
    // reads it from there, so this must come before the call.
    shape.CalculateExtent();
    store(shape);
  }
}

void CreateFeatureClass(Cartovault& vault, const std::wstring& name, Table& table) {
  SpatialReference reference;
  reference.SetSpatialReferenceID(3857);
  GeometryDef geometry;
  geometry.SetSpatialReference(reference);
  std::vector<FieldDef> fields(2);
  fields[0].SetName(L"ID");
  fields[0].SetType(kFieldOID);
  fields[1].SetName(L"Shape");
  fields[1].SetType(kFieldGeometry);
  fields[1].SetGeometryDef(geometry);
  Require(vault.CreateTable(name, fields, L"", table) == kOk);
}

// Has the same Load, Read, HoldLock and Folder as SqliteStore, which is what the templates below
// rely on. The folder is declared first, so it outlives the vault and the table in it.
class TabrinxStore {
 public:
  TabrinxStore() {
    Require(CreateCartovault(tabrinx::ApiPath(m_folder.Narrow("b")), m_vault) == kOk);
    CreateFeatureClass(m_vault, L"T", m_table);
  }

  void Load() {
    Row row;
    Require(m_table.SetWriteLock() == kOk && m_table.LoadOnlyMode(true) == kOk &&
            m_table.CreateRowObject(row) == kOk);
    ForEachShape([&](const ShapeBuffer& shape) {
      Require(row.SetGeometry(shape) == kOk && m_table.Insert(row) == kOk);
    });
    // Undoes the two steps above in reverse order, leaving load-only mode while the lock is still
    // held.
    Require(m_table.LoadOnlyMode(false) == kOk && m_table.FreeWriteLock() == kOk);
  }

  // Reads the shapes in the area, or all if that is empty, and returns their number.
  int Read(const Envelope& area) {
    Require(m_table.Search(L"*", L"", area, true, m_rows) == kOk);
    int count = 0;
    // Fetching the geometry is part of the job, as SqliteStore copies its blobs too. A failing
    // Next ends the loop like the last row does.
    for (; m_rows.Next(m_row) == kOk; ++count) Require(m_row.GetGeometry(m_shape) == kOk);
    return count;
  }

  void HoldLock(bool hold) {
    Require((hold ? m_table.SetWriteLock() : m_table.FreeWriteLock()) == kOk);
  }
  std::string Folder() const { return m_folder.Narrow(""); }

 private:
  tabrinx::ScratchFolder m_folder;
  Cartovault m_vault;
  Table m_table;
  EnumRows m_rows;
  Row m_row;
  ShapeBuffer m_shape;
};

class SqliteStore {
 public:
  SqliteStore() {
    Require(sqlite3_open(m_folder.Narrow("b.db").c_str(), &m_database) == SQLITE_OK);
    // SQLite then hands its writes to the system without waiting for them to reach the disk.
    Run("PRAGMA synchronous = OFF");
    Run("CREATE TABLE T (ID INTEGER PRIMARY KEY, Shape BLOB)");
    // An R*Tree keeps its coordinates as 32-bit floats and rounds boxes outwards, so a box just
    // outside a rectangle can still be found.
    Run("CREATE VIRTUAL TABLE Boxes USING rtree(ID, XMin, XMax, YMin, YMax)");
    m_all = Prepare("SELECT ID, Shape FROM T");
    // Two boxes meet if, on both axes, neither ends before the other begins. The parameters come
    // in the order of `sides` in Read: xMin, xMax, yMin, yMax.
    m_inArea = Prepare(
        "SELECT T.ID, Shape FROM Boxes JOIN T USING (ID)"
        " WHERE XMax >= ? AND XMin <= ? AND YMax >= ? AND YMin <= ?");
  }
  ~SqliteStore() {
    // Statements go first, since sqlite3_close refuses to close a database that still has some.
    for (sqlite3_stmt* statement : m_statements) sqlite3_finalize(statement);
    sqlite3_close(m_database);
  }

  void Load() {
    // One transaction for the whole load; without it each INSERT would be a transaction of its
    // own.
    Run("BEGIN");
    sqlite3_stmt* addShape = Prepare("INSERT INTO T VALUES (NULL, ?)");
    // The numbers turn the shape's order (xMin, yMin, xMax, yMax) into that of the columns. A box
    // of 10, 20, 30, 40 is stored as 10, 30, 20, 40 after its id.
    sqlite3_stmt* addBox = Prepare("INSERT INTO Boxes VALUES (?5, ?1, ?3, ?2, ?4)");
    ForEachShape([&](const MultiPartShapeBuffer& shape) {
      // SQLITE_STATIC makes SQLite use the buffer without a copy. That holds because the statement
      // runs before the next shape overwrites the buffer.
      sqlite3_bind_blob(addShape, 1, shape.buffer, shape.usedSize, SQLITE_STATIC);
      Require(sqlite3_step(addShape) == SQLITE_DONE);
      sqlite3_reset(addShape);
      double box[4];
      // The box follows the shape type at the start of the buffer. Copying its bytes avoids
      // reading doubles from an address that may not be aligned for them.
      std::memcpy(box, shape.buffer + sizeof(ShapeType), sizeof box);
      for (int i = 0; i < 4; ++i) sqlite3_bind_double(addBox, i + 1, box[i]);
      // The row just added to T gives the box its id, on which the query joins the two tables.
      sqlite3_bind_int64(addBox, 5, sqlite3_last_insert_rowid(m_database));
      Require(sqlite3_step(addBox) == SQLITE_DONE);
      sqlite3_reset(addBox);
    });
    Run("COMMIT");
  }

  int Read(const Envelope& area) {
    // The query for all rows has no parameters, so the loop below binds nothing for it.
    sqlite3_stmt* query = area.IsEmpty() ? m_all : m_inArea;
    const double sides[] = {area.xMin, area.xMax, area.yMin, area.yMax};
    for (int i = 0; i < sqlite3_bind_parameter_count(query); ++i) {
      sqlite3_bind_double(query, i + 1, sides[i]);
    }
    int count = 0;
    for (; sqlite3_step(query) == SQLITE_ROW; ++count) {
      // The blob belongs to SQLite and is valid only until the next step or reset, hence the copy.
      const void* blob = sqlite3_column_blob(query, 1);
      m_shape.usedSize = sqlite3_column_bytes(query, 1);
      Require(m_shape.Allocate(m_shape.usedSize));
      std::memcpy(m_shape.buffer, blob, m_shape.usedSize);
    }
    sqlite3_reset(query);
    return count;
  }

  // BEGIN IMMEDIATE takes the write lock at once, where a plain BEGIN would wait for the first
  // statement that needs a lock.
  void HoldLock(bool hold) { Run(hold ? "BEGIN IMMEDIATE" : "COMMIT"); }
  std::string Folder() const { return m_folder.Narrow(""); }

 private:
  void Run(const char* sql) {
    Require(sqlite3_exec(m_database, sql, nullptr, nullptr, nullptr) == SQLITE_OK);
  }
  sqlite3_stmt* Prepare(const char* sql) {
    // The slot is stored before it is filled, so the destructor finds each statement. The caller
    // gets a copy of the pointer, which stays good when the vector grows.
    sqlite3_stmt*& statement = m_statements.emplace_back();
    Require(sqlite3_prepare_v2(m_database, sql, -1, &statement, nullptr) == SQLITE_OK);
    return statement;
  }

  tabrinx::ScratchFolder m_folder;
  sqlite3* m_database = nullptr;
  std::vector<sqlite3_stmt*> m_statements;
  sqlite3_stmt* m_all = nullptr;
  sqlite3_stmt* m_inArea = nullptr;
  ShapeBuffer m_shape;
};

double Megabytes(const std::string& folder) {
  uintmax_t bytes = 0;
  for (const auto& entry : std::filesystem::recursive_directory_iterator(folder)) {
    if (entry.is_regular_file()) bytes += entry.file_size();
  }
  return static_cast<double>(bytes) / 1e6;
}

template <class Store>
Store& LoadedStore() {
  // One store for each type, loaded on first use and kept until the program ends. The reading
  // benchmarks share it, and their callers fetch it before the timed loop.
  static const std::unique_ptr<Store> loaded = [] {
    auto store = std::make_unique<Store>();
    store->Load();
    return store;
  }();
  return *loaded;
}

template <class Store>
void Load(benchmark::State& state) {
  for (auto _ : state) {
    state.PauseTiming();
    auto store = std::make_unique<Store>();
    state.ResumeTiming();
    store->Load();
    state.PauseTiming();
    // Measured before the reset, while the store and its folder still exist.
    state.counters["MB"] = Megabytes(store->Folder());
    store.reset();
    state.ResumeTiming();
  }
}

template <class Store>
void ReadAll(benchmark::State& state) {
  Store& store = LoadedStore<Store>();
  for (auto _ : state) Require(store.Read(Envelope()) == kShapes);
}

template <class Store>
void Rectangles(benchmark::State& state) {
  Store& store = LoadedStore<Store>();
  for (auto _ : state) {
    // Seeded anew in each round, so every round asks both stores for the same rectangles.
    std::minstd_rand random(2);
    // The upper limit of 97,860 keeps the whole rectangle inside the world.
    std::uniform_real_distribution<double> corner(0, kWorld - kRectangle);
    double hits = 0;
    for (int i = 0; i < kRectangles; ++i) {
      const double x = corner(random);
      const double y = corner(random);
      hits += store.Read(Envelope(x, x + kRectangle, y, y + kRectangle));
    }
    // The mean for one rectangle, about 100. Similar figures for both stores show that they did
    // the same job.
    state.counters["hits"] = hits / kRectangles;
  }
}

template <class Store>
void RectanglesUnderOneLock(benchmark::State& state) {
  // Taken before the timed loop and given back after it, so the searches of all rounds run under a
  // single lock.
  LoadedStore<Store>().HoldLock(true);
  Rectangles<Store>(state);
  LoadedStore<Store>().HoldLock(false);
}

#define COMPARE(Job)                                                                  \
  BENCHMARK(Job<TabrinxStore>)->Name(#Job "/Tabrinx")->Unit(benchmark::kMillisecond); \
  BENCHMARK(Job<SqliteStore>)->Name(#Job "/SQLite")->Unit(benchmark::kMillisecond)

COMPARE(Load);
COMPARE(ReadAll);
COMPARE(Rectangles);
COMPARE(RectanglesUnderOneLock);

void CreateCartovaults(benchmark::State& state) {
  const tabrinx::ScratchFolder folder;
  int number = 0;
  for (auto _ : state) {
    Cartovault vault;
    // A new name for each round, because the earlier vaults stay in the folder.
    const std::string name = "b" + std::to_string(++number);
    Require(CreateCartovault(tabrinx::ApiPath(folder.Narrow(name)), vault) == kOk);
  }
}

void CreateFeatureClasses(benchmark::State& state) {
  const tabrinx::ScratchFolder folder;
  Cartovault vault;
  Require(CreateCartovault(tabrinx::ApiPath(folder.Narrow("b")), vault) == kOk);
  int number = 0;
  for (auto _ : state) {
    Table table;
    CreateFeatureClass(vault, L"T" + std::to_wstring(++number), table);
  }
}

void AddFields(benchmark::State& state) {
  const tabrinx::ScratchFolder folder;
  Cartovault vault;
  Table table;
  Require(CreateCartovault(tabrinx::ApiPath(folder.Narrow("b")), vault) == kOk);
  CreateFeatureClass(vault, L"T", table);
  int number = 0;
  // The fields pile up in one table: F1 to F50 join the two it starts with.
  for (auto _ : state) {
    FieldDef field;
    field.SetName(L"F" + std::to_wstring(++number));
    Require(table.AddField(field) == kOk);
  }
}

// A fixed number of rounds, since what is there already makes each change a little dearer.
BENCHMARK(CreateCartovaults)->Unit(benchmark::kMillisecond)->UseRealTime()->Iterations(20);
BENCHMARK(CreateFeatureClasses)->Unit(benchmark::kMillisecond)->UseRealTime()->Iterations(50);
BENCHMARK(AddFields)->Unit(benchmark::kMillisecond)->UseRealTime()->Iterations(50);

}  // namespace
