// Damaged files and full disks: a table fails cleanly, and loses no row that it has acknowledged.

#include <sys/resource.h>

#include <map>
#include <random>

#include "tests/storage/table_test.h"
#include "tests/support/child_process.h"

namespace tabrinx {
namespace {

// Row `n` of the tables here. Its blob grows with `n`, and its shape enlarges the extent.
std::vector<Variant> MakeRow(int32_t n) {
  const double x = n;
  return {Variant(n), Variant(FormatText(u"näme %d", n)),
          ShapeValue({kShapePolylineZ, {{x, 0}, {x + 1, 5}}, {0}, {1, 2}}),
          n % 3 == 0 ? Variant::Null() : BlobValue(std::string(n % 50 * 20, 'b'))};
}

std::string DescribeRow(int32_t objectId, const std::vector<Variant>& values) {
  std::string text = std::to_string(objectId);
  for (const Variant& value : values) text += '|' + Describe(value);
  return text;
}

class TableDamageTest : public TableTest {
 protected:
  // Leaves the table closed.
  void CreateRows(int32_t count) {
    m_catalog.parameters.blobStorage = u"OutOfLine";
    const InterfacePtr<Field> name = MakeField(u"Name", qarvFieldTypeString, 20);
    name->put_DefaultValue(Variant(u"none"));
    Datafile& table = Create({MakeField(u"N", qarvFieldTypeInteger), name,
                              MakeShapeField(GeometryType::kPolyline, true),
                              MakeField(u"Photo", qarvFieldTypeBlob)});
    ASSERT_EQ(CreateIndexOn(table, u"ByN", {u"N"}), S_OK);
    for (int32_t n = 1; n <= count; ++n) ASSERT_EQ(InsertValues(table, MakeRow(n)), S_OK);
    ASSERT_EQ(DeleteById(table, 2), S_OK);
    m_catalog.ReleaseDatafile(kName);
    for (const std::string& file : FileNames()) m_sound[file] = ReadFile(file);
  }

  void RestoreFiles() const {
    for (const std::string& name : FileNames()) {
      if (!m_sound.contains(name)) std::filesystem::remove(m_folder.Narrow(name));
    }
    for (const auto& [name, bytes] : m_sound) WriteFile(name, bytes);
  }

  // Every row that a scan delivers, or nothing when the table does not open.
  std::optional<std::vector<std::string>> Read() {
    Datafile* table = nullptr;
    if (FAILED(m_catalog.OpenDatafile(kName, OpenMode::kReadOnly, &table))) return std::nullopt;
    const DatafileHolder holder(&m_catalog, kName);
    TestQuery(*table).Where(u"N > 1", true).Ids();
    TestQuery(*table).Within({0, 0, 3, 3}, true).Ids();
    return DumpRows(*table);
  }

  // Whatever these answer, they must come back. Deleting spares the wait for the disk.
  void WriteAndDelete() {
    Datafile* table = nullptr;
    if (FAILED(m_catalog.OpenDatafile(kName, OpenMode::kReadWrite, &table))) return;
    const DatafileHolder holder(&m_catalog, kName);
    InsertValues(*table, MakeRow(7));
    if (table->GetSchema().fields->Find(u"N") != kNoField) UpdateValue(*table, 1, u"N", Variant(9));
    DeleteById(*table, 3);
    DumpRows(*table);
    table->Delete();
  }

  std::map<std::string, std::string> m_sound;
};

TEST_F(TableDamageTest, AFileThatIsCutShortNeverYieldsAWrongRow) {
  CreateRows(4);
  const std::vector<std::string> rows = Read().value();
  for (const auto& [name, bytes] : m_sound) {
    for (size_t size = bytes.size(); size-- > 0;) {
      // Index pages and offset blocks are mostly zeros; cuts in the midst of those are all alike.
      if (size > 64 && size % 64 != 0 && bytes.find_first_not_of('\0', size - 8) > size + 8)
        continue;
      std::filesystem::resize_file(m_folder.Narrow(name), size);
      const std::vector<std::string> read = Read().value_or(std::vector<std::string>{"failed"});
      if (read == rows) continue;
      ASSERT_EQ(read.empty() ? "" : read.back(), "failed") << name << " cut to " << size;
      ASSERT_TRUE(std::equal(read.begin(), read.end() - 1, rows.begin())) << name << ' ' << size;
    }
    WriteFile(name, bytes);
  }
}

TEST_F(TableDamageTest, RandomDamageIsSurvived) {
  constexpr int kDamages = 10000;
  constexpr int kWriteEvery = 50;
  CreateRows(4);
  const ErrorSilencer silencer;
  std::vector<std::pair<std::string, size_t>> places;
  for (const auto& [name, bytes] : m_sound) {
    for (size_t i = 0; i < bytes.size(); ++i) {
      if (bytes.find_first_not_of('\0', i < 4 ? 0 : i - 4) <= i + 4) places.emplace_back(name, i);
    }
  }
  std::mt19937 random(1);
  int refused = 0;
  for (int round = 0; round < kDamages; ++round) {
    const auto& [name, place] = places[random() % places.size()];
    std::string bytes = m_sound[name];
    for (size_t i = place, end = place + 1 + random() % 4; i < std::min(end, bytes.size()); ++i) {
      const char kinds[] = {0, '\x7F', '\x80', '\xFF', char(random()), char(bytes[i] ^ 1)};
      bytes[i] = kinds[random() % std::size(kinds)];
    }
    WriteFile(name, bytes);
    refused += !Read().has_value();
    if (round % kWriteEvery == 0) {
      WriteAndDelete();
      RestoreFiles();
    } else {
      WriteFile(name, m_sound[name]);
    }
  }
  // The damage has reached both the checks of opening and the code behind them.
  EXPECT_GT(refused, kDamages / 50);
  EXPECT_LT(refused, kDamages / 2);
}

// A limit on the size of files stands in for the disk, and meets each file at another moment.
TEST_F(TableDamageTest, AFullDiskCostsNoAcknowledgedRow) {
  struct Outcome {
    int32_t inserted = 0;
    bool updated = false;
  };
  constexpr int32_t kFirstRows = 4;
  const Variant largeBlob = BlobValue(std::string(3000, 'L'));
  CreateRows(kFirstRows);
  for (rlim_t limit = 500; limit < 300000; limit += limit / 4) {
    SCOPED_TRACE(limit);
    RestoreFiles();
    const SharedMemory<Outcome> outcome;
    ChildProcess writer([&] {
      TestCatalog catalog(m_folder.Wide());
      Datafile* table = nullptr;
      const rlimit limits = {limit, limit};
      signal(SIGXFSZ, SIG_IGN);
      if (FAILED(catalog.OpenDatafile(kName, OpenMode::kReadWrite, &table))) return 1;
      if (setrlimit(RLIMIT_FSIZE, &limits) != 0) return 2;
      if (limit % 2 == 0) catalog.SetTableLock(kName, LockKind::kWrite);
      HRESULT result;
      while ((result = InsertValues(*table, MakeRow(kFirstRows + 1 + outcome->inserted))) == S_OK) {
        ++outcome->inserted;
      }
      outcome->updated = UpdateValue(*table, 1, u"Photo", largeBlob) == S_OK;
      return FAILED(result) ? 0 : 3;
    });
    ASSERT_EQ(writer.Wait(), 0);

    std::vector<std::string> expected;
    for (int32_t n = 1; n <= kFirstRows + outcome->inserted; ++n) {
      std::vector<Variant> row = MakeRow(n);
      if (n == 1 && outcome->updated) row.back() = largeBlob;
      if (n != 2) expected.push_back(DescribeRow(n, row));
    }
    Datafile& table = Reopen();
    ASSERT_TRUE(Rows(table) == expected);
    // With room again, writing goes on and the indexes know every row.
    ASSERT_EQ(InsertValues(table, MakeRow(1)), S_OK);
    EXPECT_EQ(table.GetRowCount(), std::ssize(expected) + 1);
    TestQuery indexed(table);
    EXPECT_EQ(indexed.Where(u"N > 0", true).Ids(), TestQuery(table).Ids());
    EXPECT_TRUE(indexed.HasCandidates());
    EXPECT_EQ(TestQuery(table).Within({0, 0, 4000, 1}, true).Ids(), TestQuery(table).Ids());
    m_catalog.ReleaseDatafile(kName);
  }
}

}  // namespace
}  // namespace tabrinx
