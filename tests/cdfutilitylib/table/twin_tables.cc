/*
 * Generates one set of rows and stores it twice, as a compressed table and as a standard one, so
 * that the standard table's answers serve as the expected ones. Values depend on the record number
 * alone, which lets tests work out by hand what a record holds. MakeTwins builds both tables
 * through TwinBuilder and has to run before the helpers that index, query or count.
 * ExpectSameAnswers then runs one fixed list of statements on each table and compares the rows as
 * text.
 */
#include "tests/cdfutilitylib/table/twin_tables.h"

#include <algorithm>
#include <filesystem>
#include <sstream>

#include "platform/ole_date.h"
#include "schema/fid_set.h"

namespace tabrinx {
namespace {

using cdf::CdfFieldType;
using cdf::Nullable;

// A power of two, so it is exact in binary. The coordinates in ShapeOf are multiples of it and lie
// on the table's grid, so storing them loses nothing.
constexpr double kStep = 1.0 / 1024;

// Near misses of one another: trailing blanks, case, an empty text beside a blank one, and a
// character beyond U+FFFF. A tab sorts before a blank and an exclamation mark after it, which
// shows whether shorter texts are compared as if padded with blanks.
const char16_t* const kNames[] = {u"Ash", u"Ash  ",      u"Ash!",  u"Ash tree", u"ash",
                                  u"",    u" ",          u"Birch", u"Ash\tx",   u"Élan",
                                  u"As",  u"\U0001F333", u"Oak's"};
// 0.1 + 0.2 and 0.3 are different doubles, so a condition on 0.3 must not match both.
const double kSizes[] = {0.1, 0.25, -3.5, 0, 1e15, 0.3, 0.1 + 0.2, 2.5, -1e-20, 7};
// Two times differ by half a second only, and several lie around or before 30 December 1899, day
// zero of OLE dates, where those values turn negative.
const cdf::datetime_t kTimes[] = {
    {2001, 2, 3, 4, 5, 6, 0},   {2001, 2, 3, 4, 5, 6, 500},    {2001, 2, 3, 0, 0, 0, 0},
    {1899, 12, 30, 6, 0, 0, 0}, {1899, 12, 29, 18, 0, 0, 750}, {1899, 12, 29, 6, 0, 0, 0},
    {1750, 7, 28, 0, 0, 0, 0},  {2024, 2, 29, 23, 59, 59, 0},  {9999, 12, 31, 23, 59, 59, 0}};

Variant DateValue(cdf::datetime_t time) {
  char text[32];
  std::snprintf(text, sizeof text, "%04d-%02d-%02d %02d:%02d:%02d", time.Year(), time.Month(),
                time.Day(), time.Hour(), time.Minute(), time.Second());
  // The text has whole seconds only, so milliseconds are added here, to elapsed days rather than
  // to the OLE date. In a negative OLE date the fraction counts away from zero: on 29 December
  // 1899, 06:00 is -1.25 and 18:00 is -1.75. Adding to that number would move the time backwards.
  const double days = DateToElapsedDays(*ParseDate(FromUtf8(text)));
  return Variant(ElapsedDaysToDate(days + time.Millisecond() / 86'400'000.0), VT_DATE);
}

// Rows move east with their records, so that blocks have extents of their own.
TestShape ShapeOf(int32_t record, bool isPoint) {
  // Each record starts half a unit further east, so a block of 40 covers about 20 units. For
  // example, record 10 starts at x = 5 + 1/1024 and y = 10 % 7 - 3 = 0.
  const WKSPoint start{record * 0.5 + kStep, record % 7 - 3.0};
  if (isPoint) return {.type = kShapePoint, .points = {start}};
  return {.type = kShapePolyline,
          .points = {start, {start.x + 1, start.y + 0.25}, {start.x + 0.5, start.y - 2}},
          .partStarts = {0}};
}

// Builds both tables, a field at a time.
struct TwinBuilder {
  // Every `nullPeriod`-th value is NULL; 0 is for a field that cannot be.
  template <class Make, class ToColumn, class ToVariant>
  cdf::field_info_t& Add(InterfacePtr<Field> field, CdfFieldType type, int32_t nullPeriod,
                         Make make, ToColumn toColumn, ToVariant toVariant) {
    // The type of the column's values is whatever `make` returns, so `make` must be callable with
    // a record number.
    Nullable<decltype(make(0))> values;
    for (int32_t record = 0; record < std::ssize(rows); ++record) {
      // With a period of 5 the records 1, 6, 11 and so on are NULL, and record 0 never is. A
      // period of 1 would give no NULL at all, since the remainder is then 0.
      const bool isNull = nullPeriod != 0 && record % nullPeriod == 1;
      values.push_back(isNull ? std::nullopt : std::optional(make(record)));
      // The value for the standard table is derived from the one just stored for the compressed
      // table, so the two cannot drift apart. It is read only if the record is not NULL.
      rows[record].push_back(isNull ? Variant::Null() : Variant(toVariant(record, *values.back())));
    }
    // Both descriptions must agree on whether NULL is allowed: here for the standard table, and
    // below in info.nullable for the compressed one.
    fields->AddField(nullPeriod == 0 ? NotNullable(field) : field);
    cdf::field_info_t& info = packed.AddField(field->Name(), type, toColumn(values));
    info.nullable = nullPeriod != 0;
    info.valueSize = field->Length();
    // Returned so that the caller can complete the description, as AddBlobAndShapeFields does with
    // the shape type.
    return info;
  }

  // MakeTwins fills this member and the next by position, so their order matters. `rows` must have
  // its full length before the first Add, because Add loops over it and appends one value to each
  // row.
  cdf::TestTable packed;
  std::vector<std::vector<Variant>> rows;
  InterfacePtr<FieldSet> fields = MakeObject<FieldSet>();
};

// The order of the Add calls decides the fields' positions, and the constants kIdField to
// kShapeField in the header depend on it.
void AddScalarFields(TwinBuilder& twins) {
  using enum CdfFieldType;
  // A function template cannot be passed where its type has to be deduced, so this lambda wraps
  // it.
  const auto column = [](const auto& values) { return cdf::ColumnOf(values); };
  const auto integer = [](int32_t, auto value) { return Variant(static_cast<int32_t>(value)); };
  const auto number = [](int32_t, double value) { return Variant(value); };
  const auto guid = [](int32_t, const GUID& value) { return Variant(GuidToText(value)); };
  const auto count = static_cast<int32_t>(twins.rows.size());

  // Runs of ten, from the last to the first, with gaps between them.
  const auto idOf = [&](int32_t record) {
    // With 600 records, record 0 gets 60 * 13 + 1 = 781, record 9 gets 790, record 10 gets 768 and
    // record 599 gets 23. Ids stay unique because a run uses ten numbers of every thirteen, and
    // they stay positive for any row count.
    return (count / 10 - record / 10) * 13 + record % 10 + 1;
  };
  twins.Add(MakeField(u"ID", qarvFieldTypeOID), kObjectId, 0, idOf, column, integer);
  twins.Add(
      MakeField(u"Small", qarvFieldTypeSmallInteger), kInt16, 5,
      [](int32_t record) { return record % 9 - 4; }, column, integer);
  // 37 and 101 have no common factor, so any 101 records in a row run through all values from 0 to
  // 100, in scattered order.
  twins.Add(
      MakeField(u"Code", qarvFieldTypeInteger), kInt32, 11,
      [](int32_t record) { return record * 37 % 101; }, column, integer);
  twins.Add(
      MakeField(u"Kind", qarvFieldTypeInteger), kInt32, 0,
      [](int32_t record) { return record % 4; }, column, integer);
  // The compressed field is 64 bits wide but the standard one only 32. Values run from INT32_MAX
  // down to 49 below it, so the conversion to int32_t in `integer` loses nothing.
  twins.Add(
      MakeField(u"Wide", qarvFieldTypeInteger), kInt64, 6,
      [](int32_t record) { return int64_t{INT32_MAX} - record % 50; }, column, integer);
  twins.Add(
      MakeField(u"Ratio", qarvFieldTypeSingle), kFloat, 8,
      [](int32_t record) { return record % 10 * 0.1; }, column, number);
  twins.Add(
      MakeField(u"Amount", qarvFieldTypeDouble), kDouble, 7,
      [](int32_t record) { return kSizes[record % std::size(kSizes)]; }, column, number);
  twins.Add(
      MakeField(u"Name", qarvFieldTypeString, 20), kString, 9,
      [](int32_t record) { return std::u16string(kNames[record % std::size(kNames)]); },
      cdf::TextColumn, [](int32_t, const std::u16string& text) { return Variant(text); });
  twins.Add(
      MakeField(u"Seen", qarvFieldTypeDate), kDateTime, 4,
      [](int32_t record) { return kTimes[record % std::size(kTimes)]; }, column,
      [](int32_t, cdf::datetime_t time) { return DateValue(time); });
  twins.Add(
      MakeField(u"Owner", qarvFieldTypeGUID), kGuid, 3,
      [](int32_t record) {
        // Only five different owners, so one value matches many rows; the Uid below is different
        // in each record.
        return GUID{0xAB00u + record % 5, 1, 2, {3}};
      },
      column, guid);
  twins.Add(
      MakeField(u"Uid", qarvFieldTypeGlobalID), kGlobalId, 0,
      [](int32_t record) {
        return GUID{0xABC000u + record, 0, 0, {}};
      },
      column, guid);
}

void AddBlobAndShapeFields(TwinBuilder& twins, bool isOlder) {
  const auto bytesOf = [](int32_t record) {
    // Lengths run from 1 to 30 and letters from a to z: record 31 gives "ff".
    return std::string(record % 30 + 1, 'a' + record % 26);
  };
  const auto storedOf = [&](int32_t record) {
    const std::string bytes = bytesOf(record);
    // Older tables hold the bare bytes. In the current format even records are deflated and odd
    // ones are not, so a single column has both forms.
    return isOlder ? std::vector<uint8_t>(bytes.begin(), bytes.end())
                   : cdf::StoredBlob(bytes, /*deflated=*/record % 2 == 0);
  };
  twins.Add(MakeField(u"Photo", qarvFieldTypeBlob), CdfFieldType::kBlob, 5, storedOf,
            cdf::BlobColumn,
            [&](int32_t record, const auto&) { return BlobValue(bytesOf(record)); });

  cdf::field_info_t& shape = twins.Add(
      MakeShapeField(isOlder ? GeometryType::kPoint : GeometryType::kPolyline),
      CdfFieldType::kGeometry, 13, [&](int32_t record) { return ShapeOf(record, isOlder).Bytes(); },
      cdf::ShapeColumn,
      [&](int32_t record, const auto&) { return ShapeValue(ShapeOf(record, isOlder)); });
  shape.shapeType = isOlder ? kShapePoint : kShapePolyline;
}

std::vector<std::string> MakeQueries() {
  std::vector<std::string> queries = {
      "SELECT * FROM #",
      "SELECT Name, Code * 2 + Small, UPPER(Name) FROM #",
      "SELECT * FROM # ORDER BY Name DESC, Code",
      "SELECT ID, Seen, Code + 1 FROM # WHERE Small > 0 ORDER BY Seen",
      "SELECT Name, Amount, ID FROM # WHERE Code < 20 ORDER BY Amount",
      "SELECT DISTINCT Small, Kind FROM #",
      "SELECT Kind, COUNT(*), SUM(Code), MAX(Name) FROM # GROUP BY Kind",
      "SELECT COUNT(*) FROM #",
      "SELECT COUNT(*) FROM # WHERE Code > 50",
      "SELECT ID FROM # WHERE Code IN (SELECT Small FROM # WHERE Kind = 1)",
      "SELECT ID FROM # WHERE Code = (SELECT MAX(Code) FROM #)",
  };
  // The lowest and highest values are asked for by field, as an index or stored statistics could
  // answer them without reading rows.
  for (const std::string field : {"ID", "Small", "Wide", "Ratio", "Amount", "Name", "Seen"}) {
    queries.push_back("SELECT MIN(" + field + ") FROM #");
    queries.push_back("SELECT MAX(" + field + ") FROM #");
  }

  // Among these are a range whose bounds are reversed, a comparison with NULL, which is never
  // true, numbers that no integer can equal, and a literal on the left side.
  std::vector<std::string> conditions = {
      "Shape IS NULL",
      "Photo IS NOT NULL AND Code IS NULL",
      "Name LIKE 'Ash%'",
      "Code = NULL",
      "Code IN (3, 4.5, 100, 1e12)",
      "Code NOT IN (3, 4)",
      "Code BETWEEN 9.5 AND 12",
      "Code BETWEEN 12 AND 9",
      "Code > 10 AND Code <= 12 AND ID < 400",
      "Code = 5 OR Small = 2",
      "NOT Code < 99",
      "20 > Code",
      "Small = 2 AND Code IN (1, 2, 3, 37, 74)",
      "Small IN (0, 1) AND Code > 90",
      "Kind = 1 AND Name = 'Ash'",
      "Name IN ('Ash', 'Birch') AND Kind = 2",
      "ID IN (1, 14, 24, 25, 9999)",
      "Owner = '{0000AB01-0001-0002-0300-000000000000}'",
  };
  // Several literals lie just beside a stored value or outside the field's range. 65538 would
  // become 2 if cut to 16 bits, 2147483648 is one above the largest int32_t, and id 26 falls into
  // a gap. Noon on 29 December 1899 lies between two stored times of that day, whose OLE numbers
  // run backwards.
  const std::vector<std::pair<std::string, std::vector<std::string>>> literals = {
      {"ID", {"27", "26", "30.5"}},
      {"Small", {"2", "2.5", "65538", "-1e30", "1.9999999999999998"}},
      {"Kind", {"1"}},
      {"Wide", {"2147483647", "2147483648"}},
      {"Ratio", {"0.1", "0.5", "0.7"}},
      {"Amount", {"0.3", "0", "1e15", "1000000000000000.1"}},
      {"Name", {"'Ash'", "'Ash '", "''", "'Ash\tx'", "'Ash t'", "'Élan'", "'\U0001F333'"}},
      {"Seen",
       {"TIMESTAMP '2001-02-03 04:05:06'", "DATE '2001-02-03'", "TIMESTAMP '1899-12-29 12:00:00'",
        "TIMESTAMP '1899-12-30 06:00:00'", "TIMESTAMP '9999-12-31 23:59:59'"}},
      {"Uid",
       {"'{00ABC00A-0000-0000-0000-000000000000}'", "'{00abc00a-0000-0000-0000-000000000000}'"}},
  };
  for (const auto& [field, values] : literals) {
    for (const std::string& value : values) {
      // Every literal meets every relation, so the bound itself and both sides of it are covered:
      // 32 literals make 160 conditions.
      for (const char* relation : {" = ", " < ", " <= ", " > ", " >= "}) {
        conditions.push_back(field + relation + value);
      }
    }
  }
  for (const std::string& where : conditions) queries.push_back("SELECT ID FROM # WHERE " + where);
  return queries;
}

}  // namespace

cdf::TestTable EmptyTestTable(Generation generation) {
  cdf::TestTable table;
  table.info.xyResolution = table.info.zResolution = table.info.mResolution = kStep;
  // The older format also changes how strings are stored, as big-endian 16-bit units, which is
  // what lets a test store half of a surrogate pair.
  if (generation == Generation::kOlder) {
    table.info.version = cdf::kVersion9x0;
    table.info.stringEncoding = cdf::StringEncoding::kBigEndian16;
    table.info.xOrigin = table.info.yOrigin = -4096;
  }
  return table;
}

void TwinTablesTest::MakeTwins(int32_t rowCount, int32_t recordsPerBlock) {
  // The rows are created empty but in full number, since the Add calls only append to them.
  TwinBuilder twins{EmptyTestTable(GetParam()), std::vector<std::vector<Variant>>(rowCount)};
  twins.packed.recordsPerBlock = recordsPerBlock;
  AddScalarFields(twins);
  AddBlobAndShapeFields(twins, IsOlder());
  m_packed = InstallCompressedTable(m_catalog, u"Packed", twins.packed);

  // The qualified name calls the function of Catalog itself, even if the class of m_catalog has
  // its own.
  ASSERT_EQ(m_catalog.Catalog::CreateTable(u"Plain", twins.fields), S_OK);
  const DatafilePtr plain = OpenTable(u"Plain");
  TableLockHolder lock(&m_catalog, u"Plain", LockKind::kWrite);
  ASSERT_EQ(lock.Acquire(), S_OK);
  for (const std::vector<Variant>& row : twins.rows) {
    FieldValues values(twins.fields->Count());
    for (int32_t field = 0; field < values.Count(); ++field) values.Change(field) = row[field];
    int32_t id = row[kIdField].lVal;
    // Ids and global ids are taken from the row and not assigned. Assigned ones would be free of
    // the gaps and differ from those in Packed. A failed ASSERT leaves only this function, so the
    // calling test goes on.
    ASSERT_EQ(plain->InsertRow(values, &id, {.assignObjectId = false, .assignGlobalIds = false}),
              S_OK)
        << LastError();
  }
}

void TwinTablesTest::IndexEverything() {
  std::vector<std::string> keys = {"ID",    "Small",  "Code", "Kind", "Wide",
                                   "Ratio", "Amount", "Name", "Seen", "Uid"};
  // An older index has a single field, so these keys are left out there.
  if (!IsOlder()) keys.insert(keys.begin(), {"Small, Code", "Kind, Name", "Name, Kind"});
  for (const std::string& key : keys) {
    // Every index is requested under the same name, and each request must succeed.
    // IndexesLeaveFewCandidates relies on indexes of different fields being there together
    // afterwards.
    ASSERT_EQ(Run("CREATE INDEX Ix ON Packed (" + key + ")"), S_OK) << key << FirstError();
  }
}

const std::vector<std::string>& TwinTablesTest::Queries() {
  // Built at the first call and shared by all later ones, because the list does not depend on the
  // format.
  static const std::vector<std::string> queries = MakeQueries();
  return queries;
}

std::string TwinTablesTest::On(const std::string& table, std::string sql) {
  // Replaces all marks, as statements with a subquery have more than one. The search starts over
  // each time, so a table name containing the mark would never let the loop end.
  for (size_t place; (place = sql.find('#')) != sql.npos;) sql.replace(place, 1, table);
  return sql;
}

std::vector<std::string> TwinTablesTest::Answer(const std::string& sql) {
  std::vector<std::string> rows;
  // Query joins rows with semicolons, so a value containing one would be cut in two. An empty
  // answer gives no rows.
  std::istringstream all(Query(sql));
  for (std::string row; std::getline(all, row, ';');) rows.push_back(row);
  // Without ORDER BY the order of rows is open, so it is removed from the comparison. With it, the
  // order is compared too.
  if (sql.find("ORDER BY") == sql.npos) std::ranges::sort(rows);
  return rows;
}

void TwinTablesTest::ExpectSameAnswers() {
  for (const std::string& sql : Queries()) {
    const std::vector<std::string> expected = Answer(On("Plain", sql));
    // If the standard table itself failed, the same failure in both would look like agreement.
    EXPECT_TRUE(expected.empty() || !expected[0].starts_with("failed")) << sql;
    EXPECT_EQ(Answer(On("Packed", sql)), expected) << sql;
  }
}

DatafilePtr TwinTablesTest::OpenPacked() {
  DatafilePtr table;
  // A failed open is recorded but does not stop the test; the pointer is returned as OpenDatafile
  // left it.
  EXPECT_EQ(OpenDatafile(&m_catalog, u"Packed", OpenMode::kReadOnly, &table), S_OK) << LastError();
  return table;
}

int32_t TwinTablesTest::CountCandidates(const std::string& condition) {
  SqlSelectCommand* select = Open("SELECT ID FROM Packed WHERE " + condition);
  EXPECT_EQ(select->Execute(), S_OK);
  // Execute leaves the result of the index search in the statement's context. A null set means
  // that no search took place and gives -1, which differs from a search that found nothing and
  // gives 0.
  IFIDSet* candidates = select->GetQueryContext().m_indexResultSet;
  const int32_t count = candidates != nullptr ? FIDSet::From(candidates)->Count() : -1;
  // The set belongs to this statement's context, so it is counted before the statement is dropped.
  m_openCommands.pop_back();
  return count;
}

std::vector<std::string> TwinTablesTest::FileEndings() const {
  std::vector<std::string> endings;
  for (const auto& entry : std::filesystem::directory_iterator(m_folder.Narrow("test.kvt"))) {
    const std::string path = entry.path();
    // Compares whole paths as text, so m_packed.document must be written with the same folder
    // prefix as m_folder gives. The document itself yields an empty ending, and its index Ix
    // yields one such as .Ix.kvttabidx.
    if (path.starts_with(m_packed.document))
      endings.push_back(path.substr(m_packed.document.size()));
  }
  // Directory entries come in no fixed order, and callers compare two lists taken at different
  // times.
  std::ranges::sort(endings);
  return endings;
}

}  // namespace tabrinx
