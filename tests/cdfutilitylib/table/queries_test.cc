// A compressed table answers as a standard table with the same rows does.

#include <gmock/gmock.h>

#include "schema/fid_set.h"
#include "tests/cdfutilitylib/table/twin_tables.h"
#include "tests/support/test_shape.h"

namespace tabrinx {
namespace {

using testing::ElementsAre;

class QueriesTest : public TwinTablesTest {
 protected:
  // The rows of a statement whose context `narrow` has changed.
  template <class Narrow>
  std::vector<std::string> Narrowed(const std::string& sql, const Narrow& narrow) {
    // The statement is opened first, because its query context exists from then on, and `narrow`
    // changes it before Execute runs the search.
    SqlSelectCommand* select = Open(sql);
    narrow(select->GetQueryContext());
    EXPECT_EQ(select->Execute(), S_OK);
    std::vector<std::string> rows;
    HRESULT result;
    while ((result = select->NextRow()) == S_OK) rows.push_back(CurrentRow(*select));
    // S_FALSE is the regular end of the rows; any other code means that the loop stopped on an
    // error.
    EXPECT_EQ(result, S_FALSE);
    // The two tables may deliver rows in different orders. Sorting applies to ORDER BY statements
    // too, so callers compare which rows come out and not their order.
    std::ranges::sort(rows);
    return rows;
  }
};
INSTANTIATE_FOR_BOTH_FORMATS(QueriesTest);

TEST_P(QueriesTest, WithoutIndexes) {
  MakeTwins();
  ExpectSameAnswers();
}

TEST_P(QueriesTest, WithIndexes) {
  MakeTwins();
  IndexEverything();
  // Keeps the table open, with its indexes already made, while the statements open and close it
  // around this handle.
  const DatafilePtr held = OpenPacked();
  ExpectSameAnswers();
}

// Then no narrower index hides what such an index loses.
TEST_P(QueriesTest, WithOnlyIndexesOfSeveralFields) {
  if (IsOlder()) GTEST_SKIP() << "An older index has one field.";
  MakeTwins();
  Given({"CREATE INDEX A ON Packed (Small, Code)", "CREATE INDEX B ON Packed (Name, Kind)",
         "CREATE INDEX C ON Packed (Kind, Name)"});
  ExpectSameAnswers();
  // An index on Small and Code leaves out rows whose Code is NULL, so a search by Small alone
  // would lose them and none is made. Kind is never NULL, which is why the index on Name and Kind
  // can serve a condition on Name alone.
  EXPECT_EQ(CountCandidates("Small = 2"), -1) << "rows without a Code are not in it";
  EXPECT_EQ(CountCandidates("Name = 'Birch'"),
            std::ssize(Answer("SELECT ID FROM Plain WHERE Name = 'Birch'")));
  // The index search includes the bound: record 330 has Small 2 and Code 330 * 37 % 101 = 90, so
  // it is a candidate. The condition itself then has to reject it.
  EXPECT_EQ(CountCandidates("Small = 2 AND Code > 90"),
            std::ssize(Answer("SELECT ID FROM Plain WHERE Small = 2 AND Code >= 90")));
}

TEST_P(QueriesTest, IndexesLeaveFewCandidates) {
  MakeTwins();
  EXPECT_EQ(CountCandidates("Code = 5"), -1);
  // No index has been created yet, but ids can be searched. The last run of records has the ids 14
  // to 23 and the run before it starts at 27, so ten candidates and one make 11.
  EXPECT_EQ(CountCandidates("ID BETWEEN 14 AND 27"), 11);
  IndexEverything();
  for (const std::string where :
       {"Code IN (5, 7)", "Small = -4", "Amount = 2.5", "Ratio = 0.5", "Name = 'Birch '",
        "Seen = DATE '2001-02-03'", "Uid = '{00ABC00A-0000-0000-0000-000000000000}'"}) {
    // Equal counts mean that the search leaves no candidate that the condition would reject, and
    // that an index was used at all, since -1 never equals a count of rows.
    EXPECT_EQ(CountCandidates(where), std::ssize(Answer("SELECT ID FROM Plain WHERE " + where)))
        << where;
  }
}

TEST_P(QueriesTest, ARectangleTestsEveryRow) {
  MakeTwins();
  const double edge = 20 + 1.0 / 1024;  // where the second block begins
  // The fourth rectangle covers everything. The last two cover nothing: shapes end before x = 301,
  // and none reaches above y = 3.25.
  const WKSEnvelope rectangles[] = {{30, -1, 33, 1},        {edge, -9, edge, 9}, {-5, -9, 20, 9},
                                    {-1e9, -1e9, 1e9, 1e9}, {1000, 0, 1001, 1},  {0, 50, 300, 60}};
  size_t rowsFound = 0;
  for (const WKSEnvelope& rectangle : rectangles) {
    const auto within = [&](QueryContext& query) {
      query.m_spatialPredicate.SetEnvelopeFilter(rectangle);
    };
    for (const char* sql :
         {"SELECT * FROM #", "SELECT ID, Code FROM # WHERE Kind = 0 ORDER BY Code",
          "SELECT Code FROM # WHERE ID > 700"}) {
      const std::vector<std::string> expected = Narrowed(On("Plain", sql), within);
      EXPECT_EQ(Narrowed(On("Packed", sql), within), expected) << sql << rectangle.xmin;
      rowsFound += expected.size();
    }
  }
  // Guards against a test that passes because both tables found nothing.
  EXPECT_GT(rowsFound, 600u);

  QueryContext query;
  ASSERT_EQ(OpenPacked()->SearchSpatialIndex({30, -1, 33, 1}, query), S_OK);
  // The search narrows by blocks, not by shapes. Only records 40 to 79 lie near x = 30 to 33, and
  // all 40 are candidates, even those whose shape is NULL, such as record 53. The rows must be
  // tested afterwards.
  EXPECT_EQ(FIDSet::From(query.m_indexResultSet)->Count(), 40) << "one block";
}

// Writers round the extents of the table and its blocks, and the points come out exact.
TEST_P(QueriesTest, AShapeAtTheEdgeOfTheStoredExtentIsFound) {
  const auto pointAt = [](double x, double y) {
    return TestShape{.type = kShapePoint, .points = {{x, y}}}.Bytes();
  };
  cdf::TestTable table = EmptyTestTable(GetParam());
  table.extentLoss = 0.25;
  table.AddField(u"Code", cdf::CdfFieldType::kInt32, cdf::ColumnOf<int32_t>({7, 8}));
  table
      .AddField(u"Shape", cdf::CdfFieldType::kGeometry,
                cdf::ShapeColumn({pointAt(1, 1), pointAt(9, 9)}))
      .shapeType = kShapePoint;
  InstallCompressedTable(m_catalog, u"Packed", table);
  const auto rowsIn = [&](const WKSEnvelope& rectangle) {
    return Narrowed("SELECT Code FROM Packed", [&](QueryContext& query) {
      query.m_spatialPredicate.SetEnvelopeFilter(rectangle);
    });
  };
  // Each rectangle meets its point only with an edge: x = 9 for the point (9, 9) and y = 1 for (1,
  // 1). A reader that trusted a slightly shrunken extent would skip the row.
  EXPECT_THAT(rowsIn({9, 0, 20, 20}), ElementsAre("8"));
  EXPECT_THAT(rowsIn({0, 0, 20, 1}), ElementsAre("7"));
}

TEST_P(QueriesTest, ARestrictingSetNamesObjectIds) {
  MakeTwins();
  // The ids are not positions: id 14 belongs to record 590, while record 14 has id 772. The set
  // also has an id in a gap (24), the highest one (790) and one beyond it, and an empty set is
  // tried as well.
  for (const ObjectIds& ids : {ObjectIds{14, 24, 27, 790, 5000}, ObjectIds{}}) {
    const auto restrict = [&](QueryContext& query) {
      query.m_restrictingSet = MakeObject<FIDSet>();
      for (const int32_t id : ids) query.m_restrictingSet->Add(id);
    };
    EXPECT_EQ(Narrowed("SELECT * FROM Packed", restrict),
              Narrowed("SELECT * FROM Plain", restrict));
  }
}

TEST_P(QueriesTest, ACursorFetchesByIdAndOutlivesAReopening) {
  MakeTwins();
  const DatafilePtr table = OpenPacked();
  EXPECT_EQ(table->GetRowCount(), 600);
  // Ids fall from run to run, so the highest one is in the first run: record 9 has 60 * 13 + 9 + 1
  // = 790.
  EXPECT_EQ(table->GetMaxObjectID(), 790);
  QueryContext query;
  const std::unique_ptr<FieldValues> values = table->CreateRowValues(false);
  ASSERT_EQ(table->CreateContext(query, {}), S_OK);

  // Each run of ten ids is followed by a gap of three, and 24 to 26 is one of them. A missing id
  // gives S_FALSE, not an error.
  query.SetObjectId(24);
  EXPECT_EQ(table->FetchRow(query, *values, {}), S_FALSE);
  // Id 777 is record 19: (60 - 1) * 13 + 9 + 1. Its Code is 703 % 101 = 97.
  query.SetObjectId(777);
  ASSERT_EQ(table->FetchRow(query, *values, {}), S_OK);
  EXPECT_EQ((*values)[kCodeField].value.lVal, 19 * 37 % 101);

  table->Close();
  EXPECT_EQ(table->NextRow(query, *values, {}), E_FAIL);
  ASSERT_EQ(table->Open(OpenMode::kReadOnly), S_OK);
  // The context keeps its place while the table is closed. Going on from record 19 gives record
  // 20, whose id (60 - 2) * 13 + 1 = 755 is lower than 777: the order is that of the records.
  ASSERT_EQ(table->NextRow(query, *values, {}), S_OK);
  EXPECT_EQ(query.GetObjectId(), 755) << "the next record";
  // An id of 0 puts the cursor before the first record, which has the id 60 * 13 + 1 = 781.
  query.SetObjectId(0);
  ASSERT_EQ(table->NextRow(query, *values, {}), S_OK);
  EXPECT_EQ(query.GetObjectId(), 781) << "the first record";
}

// A sorter carries short rows itself and leaves long ones to the table, which must not run ahead.
TEST_P(QueriesTest, LongAndShortRowsStayInOrderInATableWithoutIds) {
  cdf::TestTable table = EmptyTestTable(GetParam());
  const std::u16string longText(600, u'x');
  // N descends with the records, so ORDER BY N returns them backwards, with long and short texts
  // taking turns.
  table.AddField(u"N", cdf::CdfFieldType::kInt32, cdf::ColumnOf<int32_t>({4, 3, 2, 1}));
  table
      .AddField(u"T", cdf::CdfFieldType::kString, cdf::TextColumn({u"d", longText, u"b", longText}))
      .valueSize = 600;
  InstallCompressedTable(m_catalog, u"Packed", table);
  const std::string x(600, 'x');
  EXPECT_EQ(Query("SELECT N, T FROM Packed ORDER BY N"), "1|" + x + ";2|b;3|" + x + ";4|d");
  // Without an id field the rows are numbered from 1 by position, so four records give 4.
  EXPECT_EQ(OpenPacked()->GetMaxObjectID(), 4);
}

TEST_P(QueriesTest, AnIndexLosesNoTextWithHalfASurrogatePair) {
  if (!IsOlder()) GTEST_SKIP() << "The current format stores UTF-8.";
  cdf::TestTable table = EmptyTestTable(GetParam());
  table.AddField(u"N", cdf::CdfFieldType::kInt32, cdf::ColumnOf<int32_t>({1, 2, 3}));
  // By UTF-16 units D83C comes before FF21, so row 1 is below the literal; row 2 equals it and row
  // 3 is above. If the lone half became U+FFFD in the index, it would sort after FF21 and row 1
  // would be lost.
  table.AddField(u"T", cdf::CdfFieldType::kString, cdf::TextColumn({u"a\xD83C", u"a\uFF21", u"b"}));
  InstallCompressedTable(m_catalog, u"Packed", table);
  const std::string sql = "SELECT N FROM Packed WHERE T < 'a\uFF21'";
  EXPECT_EQ(Query(sql), "1");
  Given({"CREATE INDEX Ix ON Packed (T)"});
  EXPECT_EQ(Query(sql), "1");
}

TEST_P(QueriesTest, ATableWithoutRecords) {
  MakeTwins(0);
  // The statement succeeds on an empty table but writes no index file, and the queries must then
  // manage without one.
  Given({"CREATE INDEX Ix ON Packed (Code)"});
  EXPECT_THAT(FileEndings(), testing::Each(testing::Not(testing::HasSubstr("idx"))));
  ExpectSameAnswers();
}

}  // namespace
}  // namespace tabrinx
