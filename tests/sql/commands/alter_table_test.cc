/*
 * Runs ALTER TABLE and DROP TABLE against a table that is registered as an item and one that is
 * not, and checks the rows, the items and the errors that result. Most tests hand over a list of
 * statements with the answers expected. The statements run on the same tables in turn, so each
 * answer depends on the ones before it. Further tests cover open cursors, tracked changes and a
 * catalogue that knows no items.
 */
#include <gmock/gmock.h>

#include "tests/catalog/dataset_fixture.h"
#include "tests/sql/commands/sql_fixture.h"

namespace tabrinx {
namespace {

using testing::HasSubstr;

// The table t has no item, and d has one.
class AlterTableTest : public SqlTest {
 protected:
  AlterTableTest() {
    Given({"CREATE TABLE t (OID OBJECTID, N INTEGER)"});
    EXPECT_EQ(MakeTable(m_catalog, u"", TableXml("d", {{"N"}})), S_OK);
    // The rows of t come first, because d is filled from them; both tables then hold 10 and 20
    // under the ids 1 and 2.
    Given({"INSERT INTO t (N) VALUES (10)", "INSERT INTO t (N) VALUES (20)",
           "INSERT INTO d (N) SELECT N FROM t"});
  }
};

TEST_F(AlterTableTest, AddsAndDropsColumnsWithOrWithoutAnItem) {
  for (const std::string table : {"t", "d"}) {
    const std::string alter = "ALTER TABLE " + table;
    // Rows that exist when a column is added get NULL, not its default; the row inserted
    // afterwards gets x and 7. Column names ignore case, so K collides with k. At the end OID, k
    // and y are left.
    ExpectAnswers({
        {alter + " ADD COLUMN s VARCHAR(3) DEFAULT 'x', k SMALLINT DEFAULT 7.0", ""},
        {"INSERT INTO " + table + " (N) VALUES (30)", ""},
        {"SELECT * FROM " + table, "1|10|NULL|NULL;2|20|NULL|NULL;3|30|x|7"},
        {alter + " ADD K DATE", Failure(kErrFieldExists)},
        {alter + " ADD z INTEGER NOT NULL", Failure(kErrFieldNotNullable)},
        {alter + " ADD z OBJECTID", Failure(kErrMultipleOidFields)},
        {alter + " DROP OID", Failure(kErrFieldRequired)},
        // The column before the refused one stays.
        {alter + " ADD y DATE DEFAULT NULL, z INTEGER DEFAULT 'x'", Failure(kErrValueTypeMismatch)},
        {alter + " ADD z VARCHAR(3) DEFAULT 'long'", Failure(kErrValueTypeMismatch)},
        {alter + " DROP n", ""},
        {alter + " DROP COLUMN S", ""},
        {"SELECT * FROM " + table, "1|NULL|NULL;2|NULL|NULL;3|7|NULL"},
    });
  }
  // The item of d has followed the added and dropped columns, and t still has none.
  EXPECT_EQ(PictureOfItems(m_catalog), (Picture{{"d", "\\d (OID k y) in root"}}));
  // The same mistake gives different codes: an unknown column is kErrFieldNotFound for t, but
  // E_FAIL for d, which has an item.
  ExpectAnswers({
      {"ALTER TABLE t DROP z", Failure(kErrFieldNotFound)},
      {"ALTER TABLE d DROP z", Failure(E_FAIL)},
      {"ALTER TABLE KVT_Items ADD z INTEGER", Failure(kErrNoPermission)},
      {"ALTER TABLE missing DROP z", Failure(kErrTableNotFound)},
  });
  EXPECT_THAT(LastError(), HasSubstr("missing"));
  // A table must keep a column, so dropping the last one fails.
  ExpectAnswers({{"CREATE TABLE one (solitary INTEGER)", ""},
                 {"ALTER TABLE one DROP z", Failure(kErrFieldNotFound)},
                 {"ALTER TABLE one DROP solitary", Failure(E_FAIL)}});
  EXPECT_THAT(LastError(), HasSubstr("solitary"));
}

TEST_F(AlterTableTest, DropsTablesWithTheirItems) {
  ExpectAnswers({
      {"DROP TABLE T", ""},
      {"DROP TABLE D", ""},
      {"DROP TABLE KVT_Items", Failure(kErrNoPermission)},
      {"DROP TABLE d", Failure(kErrTableNotFound)},
  });
  EXPECT_THAT(LastError(), HasSubstr("[d]"));
  // The name is free again after the drop. The new table d gets no item, so the picture at the end
  // is empty.
  ExpectAnswers({
      {"CREATE TABLE d (a INTEGER)", ""},
      {"SELECT * FROM d", ""},
      {"CREATE TABLE D (a INTEGER)", Failure(kErrTableExists)},
  });
  // The message quotes the name as the statement wrote it, not as the table is stored.
  EXPECT_THAT(LastError(), HasSubstr("[D]"));
  EXPECT_EQ(PictureOfItems(m_catalog), Picture());
}

TEST_F(AlterTableTest, OwnCursorOutlivesACompactionButNotItsFieldsOrItsTable) {
  // The empty text stands for the compaction. The order counts: z must be added before it can be
  // dropped, and the table goes last.
  for (const std::string change :
       {"", "ALTER TABLE d ADD z INTEGER", "ALTER TABLE d DROP z", "DROP TABLE d"}) {
    SqlSelectCommand* cursor = Open("SELECT N FROM d");
    ASSERT_EQ(cursor->Execute(), S_OK);
    // This takes the row with 10, so that after the update and the compaction just 20 is left to
    // read.
    ASSERT_EQ(cursor->NextRow(), S_OK);
    if (change.empty()) {
      Given({"UPDATE d SET N = NULL WHERE N = 10"});
      ASSERT_EQ(m_catalog.CompactDatabase(), S_OK);
      EXPECT_EQ(RemainingRows(*cursor), "20");
    } else {
      Given({change});
      EXPECT_TRUE(FAILED(cursor->NextRow())) << change;
    }
  }
}

TEST_F(AlterTableTest, StatementsSeeTrackedChangesButCannotRestructureUnderThem) {
  Given({"CREATE INDEX ByN ON t (N)"});
  const DatafilePtr table = OpenTable(u"t");
  ASSERT_EQ(table->EnableDeltaTracking(), S_OK);
  // The new rows get the ids 3 and 4, row 1 changes from 10 to 7 and row 2 goes. That leaves 7, 5
  // and 6 under the ids 1, 3 and 4.
  Given({"INSERT INTO t (N) VALUES (5)", "INSERT INTO t (N) VALUES (6)",
         "UPDATE t SET N = 7 WHERE N = 10", "DELETE FROM t WHERE N = 20"});
  const auto expectChangedRows = [&] {
    // Each of these alone could be answered without reading a row.
    ExpectAnswers({{"SELECT COUNT(*) FROM t", "3"},
                   {"SELECT MIN(N) FROM t", "5"},
                   {"SELECT MAX(N) FROM t", "7"},
                   {"SELECT MAX(OID) FROM t", "4"},
                   {"SELECT N, COUNT(*) FROM t GROUP BY N ORDER BY N", "5|1;6|1;7|1"},
                   {"SELECT N FROM t WHERE OID >= 2", "5;6"},
                   {"SELECT N FROM t WHERE OID IN (1, 2, 4)", "7;6"},
                   {"SELECT SUM(N) FROM t WHERE N > 5", "13"},
                   {"SELECT N FROM t ORDER BY N", "5;6;7"}});
  };
  expectChangedRows();
  // While changes are tracked, a new column is refused, and so is a DELETE without a condition,
  // although the DELETE with one went through above.
  ExpectAnswers({{"ALTER TABLE t ADD z INTEGER", Failure(kErrSchemaLockConflict)},
                 {"DELETE FROM t", Failure(kErrSchemaLockConflict)}});
  ASSERT_EQ(table->DisableDeltaTracking(/*apply=*/true), S_OK);
  // Applying the tracked changes must not alter a single answer.
  expectChangedRows();
}

TEST_F(AlterTableTest, NeedsACatalogueThatKnowsItems) {
  Catalog plain{Path(m_catalog.GetPath())};
  ASSERT_EQ(plain.Open(), S_OK);
  for (const char16_t* sql : {u"ALTER TABLE d DROP N", u"DROP TABLE d"}) {
    std::unique_ptr<SqlCommand> command;
    // Creating the command succeeds; the refusal comes when it is executed, and it leaves both the
    // column and the table in place.
    ASSERT_EQ(SqlCommand::Create(&plain, sql, &command), S_OK);
    EXPECT_EQ(command->Execute(), E_UNEXPECTED);
  }
  EXPECT_EQ(Query("SELECT N FROM d"), "10;20");
}

}  // namespace
}  // namespace tabrinx
