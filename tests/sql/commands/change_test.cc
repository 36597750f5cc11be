/*
 * Runs INSERT, UPDATE, DELETE and the statements that create or drop tables and indexes, and
 * compares the rows and error codes that follow. Each test starts from the same three rows, and
 * the statements of a list build on one another. Where statements are refused, the whole table is
 * read again to show that nothing was written. Other tests open the same database through a second
 * catalogue to check locks and the visibility of changes.
 */
#include <gmock/gmock.h>

#include "tests/sql/commands/sql_fixture.h"

namespace tabrinx {
namespace {

using testing::HasSubstr;

const std::string kInvalid = Failure(kErrInvalidSql);
const std::string kNoSuchField = Failure(kErrFieldNotFound);
const std::string kMismatch = Failure(kErrValueTypeMismatch);
const std::string kNotNullable = Failure(kErrFieldNotNullable);

class ChangeTest : public SqlTest {
 protected:
  // The second row names b and so gets NULL in place of the default 9, while the third leaves b
  // out and gets 9. The ids 1 to 3 are assigned by the table.
  ChangeTest() {
    Given({"CREATE TABLE t (id OBJECTID, a SMALLINT NOT NULL, b INTEGER DEFAULT 9, s VARCHAR(4))",
           "INSERT INTO t (a, b, s) VALUES (1, 10, '5')", "INSERT INTO t (a, b) VALUES (2, NULL)",
           "INSERT INTO t (s, a) VALUES ('x', 3)"});
  }

  // Holds only as long as no earlier statement of the test has changed t.
  void ExpectUnchanged() { EXPECT_EQ(Query("SELECT * FROM t"), "1|1|10|5;2|2|NULL|NULL;3|3|9|x"); }
};

// A given object id is passed over: 77 becomes 4. Halves go to the even neighbour, so 2.5 is
// stored as 2 and 3.5 as 4.
TEST_F(ChangeTest, InsertConvertsLiterals) {
  // When a column is named twice, the later value counts, and a value beyond the named columns is
  // ignored. The column a, which takes no NULL and has no default, becomes 0 when left out. In g,
  // the column own is filled by itself with a text of 38 characters.
  ExpectAnswers({
      {"INSERT INTO t VALUES (77, -5, 2.5, 'abcd')", ""},
      {"INSERT INTO t (b, b) VALUES (1, 3.5, 'never read')", ""},
      {"SELECT * FROM t WHERE id > 3", "4|-5|2|abcd;5|0|4|NULL"},
      {"CREATE TABLE g (one GUID, own GLOBALID, d DATE DEFAULT DATE '2020-01-02')", ""},
      {"INSERT INTO g (one) VALUES ('{abcdef01-0000-0000-0000-00000000000f}')", ""},
      {"SELECT one, CHAR_LENGTH(own), EXTRACT(DAY FROM d) FROM g",
       "{ABCDEF01-0000-0000-0000-00000000000F}|38|2"},
      {"INSERT INTO g (d) VALUES (5)", kMismatch},
      {"INSERT INTO g (d) SELECT d + 1e9 FROM g", kMismatch},
      {"UPDATE g SET d = -DATE '9999-01-01'", kMismatch},
  });
}

TEST_F(ChangeTest, InsertRefuses) {
  // Literals are not converted between text and number, in either direction. A sum is refused in a
  // VALUES list, although a SELECT may compute what it inserts.
  ExpectAnswers({
      {"INSERT INTO missing VALUES (1)", Failure(kErrTableNotFound)},
      {"INSERT INTO t (z) VALUES (1)", kNoSuchField},
      {"INSERT INTO t (a, b) VALUES (1)", kInvalid},
      {"INSERT INTO t VALUES (1, 2)", kInvalid},
      {"INSERT INTO t (a) VALUES (NULL)", kNotNullable},
      {"INSERT INTO t (s) VALUES ('too long')", Failure(kErrRowBadValue)},
      {"INSERT INTO t (a) VALUES ('1')", kMismatch},
      {"INSERT INTO t (s) VALUES (1)", kMismatch},
      {"INSERT INTO t (a) VALUES (1 + 2)", kMismatch},
  });
  EXPECT_THAT(LastError(), HasSubstr("[a]"));
  ExpectUnchanged();
}

TEST_F(ChangeTest, InsertsSelectedRows) {
  ExpectAnswers({
      {"INSERT INTO t (a, b) SELECT a FROM t", kInvalid},
      {"INSERT INTO t (a) SELECT s FROM t", kMismatch},
      {"INSERT INTO t (a) SELECT b FROM t", kNotNullable},
  });
  // The last select gives 10 before it reaches the NULL, yet no row of it may remain.
  ExpectUnchanged();
  // The ids are 1 to 3, as are the values of a, so every old row is selected. The column b is not
  // named and gets its default 9.
  ExpectAnswers({
      {"INSERT INTO t (s, a) SELECT s, a * 10 FROM t WHERE a IN (SELECT id FROM t)", ""},
      {"SELECT * FROM t WHERE id > 3", "4|10|9|5;5|20|9|NULL;6|30|9|x"},
  });
}

TEST_F(ChangeTest, Updates) {
  Given({"CREATE INDEX bya ON t (a)"});
  // A column that is set several times takes the last value, so b becomes 4 in row 3. The
  // right-hand sides read the old row, which makes the second statement a true exchange: row 1
  // goes from 1 and 10 to 10 and 1. In the last one the maximum is 20, so rows 2 and 3 get 20 + 12
  // = 32 and 20 + 14 = 34.
  ExpectAnswers({
      {"UPDATE t SET b = 1, s = NULL, b = 2, b = 3, b = 4 WHERE a >= 3", ""},
      {"UPDATE t SET a = b, b = a WHERE b IS NOT NULL", ""},
      {"SELECT a, b, s FROM t", "10|1|5;2|NULL|NULL;4|3|NULL"},
      // The rows move ahead in the index that has found them, but are changed once.
      {"UPDATE t SET a = a + 10, b = b * 2, s = SUBSTRING(s || 'yz' FROM 2 FOR 2) WHERE a > 0", ""},
      {"SELECT a, b, s FROM t", "20|2|yz;12|NULL|NULL;14|6|NULL"},
      {"UPDATE t SET b = (SELECT MAX(a) FROM t) + a WHERE a < (SELECT MAX(a) FROM t)", ""},
      {"SELECT id, b FROM t WHERE a IN (12, 14)", "2|32;3|34"},
  });
}

TEST_F(ChangeTest, UpdateRefusesBeforeItWrites) {
  // Names, types and NULLs are checked for the statement as a whole. That is why a subquery giving
  // a number is refused for the text column s, and why one bad assignment also stops the good one
  // beside it.
  ExpectAnswers({
      {"UPDATE missing SET a = 1", Failure(kErrTableNotFound)},
      {"UPDATE t SET z = 1", kNoSuchField},
      {"UPDATE t SET a = z", kNoSuchField},
      {"UPDATE t SET a = 1 WHERE z = 1", kNoSuchField},
      {"UPDATE t SET a = NULL", kNotNullable},
      {"UPDATE t SET a = NULL, b = b + 1", kNotNullable},
      {"UPDATE t SET a = 'x'", kMismatch},
      {"UPDATE t SET s = a + 1", kMismatch},
      {"UPDATE t SET b = s", kMismatch},
      {"UPDATE t SET s = (SELECT a FROM t)", kMismatch},
      {"UPDATE t SET b = s + 1", kInvalid},
      {"UPDATE t SET b = MAX(a)", kInvalid},
      {"UPDATE t SET s = 'too long'", Failure(kErrRowBadValue)},
  });
  ExpectUnchanged();
}

TEST_F(ChangeTest, TellsWhatIsOutOfRangeFromAWrongType) {
  // The column a is a SMALLINT, which ends at 32767. The computed values fail at the first row
  // already, where b is 10 and the product 100000.
  for (const std::string sql :
       {"INSERT INTO t (a) VALUES (70000)", "INSERT INTO t (a) SELECT b * 10000 FROM t",
        "UPDATE t SET a = -70000", "UPDATE t SET a = b * 10000"}) {
    EXPECT_EQ(Run(sql), kErrValueTypeMismatch) << sql;
    // The code is the same as for a wrong type, so the message alone tells the two apart.
    EXPECT_THAT(LastError(), HasSubstr("[a: out of range]")) << sql;
    // Otherwise the message of one statement could pass for that of the next.
    VymErrorManager::Global().ClearErrors();
  }
  ExpectUnchanged();
}

TEST_F(ChangeTest, AFailureOfManyRowsIsExplainedOnce) {
  // The number of records is checked exactly, so none may be left from before.
  VymErrorManager::Global().ClearErrors();
  EXPECT_EQ(Run("UPDATE t SET s = 'too long'"), kErrRowBadValue);
  EXPECT_THAT(FirstError(), HasSubstr("[s: longer than"));
  EXPECT_THAT(LastError(), HasSubstr("[t]"));
  int32_t records = 0;
  VymErrorManager::Global().GetErrorRecordCount(&records);
  // There are three rows but two records: the first gives the field and the reason, the last the
  // table.
  EXPECT_EQ(records, 2);
}

TEST_F(ChangeTest, UpdateStopsAtARowThatCannotBeComputed) {
  // Row 1 is written before the failure and keeps its new value 5, row 2 turns NULL into NULL, and
  // row 3 stays at 9 because x is no number.
  ExpectAnswers({
      {"UPDATE t SET b = CAST(s AS INTEGER)", kMismatch},
      {"SELECT b FROM t", "5;NULL;9"},
  });
}

TEST_F(ChangeTest, Deletes) {
  // A division by zero is no error but matches no row. The NULL in row 2 is not greater than 9, so
  // that row stays too. After a DELETE without a condition the ids start again at 1.
  ExpectAnswers({
      {"DELETE FROM missing", Failure(kErrTableNotFound)},
      {"DELETE FROM t WHERE s = 1", kInvalid},
      {"DELETE FROM t WHERE a / 0 = 5", ""},
      {"DELETE FROM t WHERE b > 9", ""},
      {"SELECT id FROM t", "2;3"},
      {"DELETE FROM t", ""},
      {"INSERT INTO t (a) VALUES (8)", ""},
      {"SELECT id, a FROM t", "1|8"},
  });
}

TEST_F(ChangeTest, WaitsForNobodyAndLeavesNoLock) {
  Catalog other{Path(m_catalog.GetPath())};
  ASSERT_EQ(other.Open(), S_OK);
  const auto changes = {"INSERT INTO t (a) VALUES (1)", "UPDATE t SET a = 5", "DELETE FROM t",
                        "CREATE INDEX bya ON t (a)"};
  // The second catalogue holds a mere read lock, which is enough to keep out every one of these
  // changes.
  ASSERT_EQ(other.SetTableLock(u"t", LockKind::kRead), S_OK);
  for (const char* sql : changes) EXPECT_EQ(Run(sql), kErrLockConflict) << sql;
  // The lock comes before the search, which here would fail otherwise: rows that were chosen
  // without it might not satisfy the condition any more.
  for (const std::string change : {"DELETE FROM t", "UPDATE t SET a = 5"}) {
    EXPECT_EQ(Run(change + " WHERE a IN (SELECT a FROM missing)"), kErrLockConflict) << change;
  }
  ExpectUnchanged();
  ASSERT_EQ(other.FreeTableLock(u"t", LockKind::kRead), S_OK);

  // The same statements now go through, which shows that it was the lock that stopped them.
  for (const char* sql : changes) EXPECT_EQ(Run(sql), S_OK) << sql;
  EXPECT_EQ(Query("SELECT a FROM t WHERE z = 1"), kNoSuchField);
  // The table is empty by now, so the type is checked without a row to write.
  EXPECT_EQ(Run("UPDATE t SET a = 'x'"), kErrValueTypeMismatch);
  // An exclusive lock can be had only if neither the successful statements nor the two failed ones
  // left a lock behind.
  EXPECT_EQ(other.SetTableLock(u"t", LockKind::kExclusiveSchema), S_OK);
}

TEST_F(ChangeTest, SeesAndChangesATableThatAnotherKeepsOpen) {
  // This stays open while the other catalogue changes the table, and the counts are read through
  // the first catalogue. The rows with 2 and 3 count at the start, then one is added, all go, and
  // one comes back.
  const DatafilePtr kept = OpenTable(u"t");
  Catalog other{Path(m_catalog.GetPath())};
  ASSERT_EQ(other.Open(), S_OK);
  for (const auto& [sql, expected] : {
           Case{"CREATE INDEX bya ON t (a)", "2"},
           Case{"INSERT INTO t (a) VALUES (4)", "3"},
           Case{"DELETE FROM t", "0"},
           Case{"INSERT INTO t (a) VALUES (4)", "1"},
       }) {
    std::unique_ptr<SqlCommand> command;
    ASSERT_EQ(SqlCommand::Create(&other, FromUtf8(sql), &command), S_OK);
    EXPECT_EQ(command->Execute(), S_OK) << sql;
    EXPECT_EQ(Query("SELECT COUNT(*) FROM t WHERE a > 1"), expected) << sql;
  }
}

TEST_F(ChangeTest, CreatesTables) {
  // Quotes let a reserved word serve as a table name. Opening it as order shows that case does not
  // matter.
  Given({"CREATE TABLE \"Order\" (n DECIMAL(10, 2) NOT NULL, s CHAR(7) DEFAULT 'x', d DATE)"});
  const DatafilePtr table = OpenTable(u"order");
  const FieldSet& fields = *table->GetSchema().fields;
  ASSERT_EQ(fields.Count(), 3);
  // DECIMAL has no type of its own here and becomes a double.
  EXPECT_EQ(fields.At(0)->Type(), qarvFieldTypeDouble);
  EXPECT_FALSE(fields.At(0)->IsNullable());
  EXPECT_EQ(fields.At(1)->Length(), 7);
  EXPECT_EQ(Describe(fields.At(1)->DefaultValue()), "x");
  EXPECT_TRUE(fields.At(2)->IsNullable());

  // The query at the end shows that none of the refused statements left a table v behind.
  ExpectAnswers({
      {"CREATE TABLE T (a INTEGER)", Failure(kErrTableExists)},
      {"CREATE TABLE v (a INTEGER, A DATE)", Failure(kErrFieldExists)},
      {"CREATE TABLE v (\"a b\" INTEGER)", Failure(kErrFieldNameInvalid)},
      {"CREATE TABLE v (a OBJECTID, b OBJECTID)", Failure(kErrMultipleOidFields)},
      {"CREATE TABLE v (a INTEGER DEFAULT 'x')", kMismatch},
      {"SELECT * FROM v", Failure(kErrTableNotFound)},
  });
  ExpectUnchanged();
}

TEST_F(ChangeTest, CreatesAndDropsIndexes) {
  // Tells whether the index supplied candidates for the query. The answer must be row 3 either
  // way, so an index may change the path but not the result.
  const auto usesIndex = [this] {
    SqlSelectCommand* select = Open("SELECT id FROM t WHERE b = 9");
    EXPECT_EQ(select->Execute(), S_OK);
    const bool hasCandidates = select->GetQueryContext().m_indexResultSet != nullptr;
    EXPECT_EQ(RemainingRows(*select), "3");
    return hasCandidates;
  };
  EXPECT_FALSE(usesIndex());
  Given({"CREATE INDEX byb ON t (b DESC)"});
  EXPECT_TRUE(usesIndex());
  // Index names ignore case as well: byb is dropped as BYB.
  Given({"DROP INDEX t.BYB"});
  EXPECT_FALSE(usesIndex());
  ExpectAnswers({
      {"DROP INDEX t.byb", Failure(kErrIndexNotFound)},
      {"CREATE INDEX i ON t (z)", kNoSuchField},
      {"CREATE INDEX i ON missing (a)", Failure(kErrTableNotFound)},
  });
}

}  // namespace
}  // namespace tabrinx
