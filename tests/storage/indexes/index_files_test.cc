// The index files of a table, byte by byte, as every other reader and writer has them.

#include "storage/indexes/definitions.h"
#include "tests/storage/table_test.h"

namespace tabrinx {
namespace {

using namespace std::string_literals;
using testing::ElementsAre;

// A tree of one leaf that holds `key` for object id 1.
std::string TreeWith(const std::string& key, uint8_t keyClass) {
  // The page has twelve bytes of head, then places for all ids, then places for all keys. An entry
  // takes four bytes of id plus the key, so a key of 2 bytes gives 4084 / 6 = 680 places, and the
  // first key lands at 12 + 4 * 680 = 2732.
  std::string page(4096, '\0');
  page[4] = page[12] = 1;
  page.replace(12 + 4 * (4084 / (key.size() + 4)), key.size(), key);
  // A tail of 22 bytes follows the page: the key size, the class in the upper three bits of a
  // byte, and five numbers of four bytes. The suffix on the literal keeps its zeros, the first of
  // which would otherwise end the string.
  const std::string descriptor = {static_cast<char>(key.size()), static_cast<char>(keyClass << 5)};
  return page + descriptor + "\1\0\0\0\1\0\0\0\1\0\0\0\0\0\0\0\1\0\0\0"s;
}

class IndexFilesTest : public TableTest {
 protected:
  // Degrees, on the grid of the other test tables.
  static InterfacePtr<ISpatialReference> Geographic() {
    InterfacePtr<ISpatialReference> degrees;
    EXPECT_EQ(CreateSpatialReference(u"GEOGCS[\"G\",DATUM[\"D\",SPHEROID[\"S\",6378137,298]],"
                                     u"PRIMEM[\"P\",0],UNIT[\"Degree\",0.0174532925199433]]",
                                     &degrees),
              S_OK);
    degrees->SetXYOriginAndScale(-4096, -4096, 1024);
    degrees->SetZOriginAndScale(-4096, 1024);
    degrees->SetMOriginAndScale(-4096, 1024);
    return degrees;
  }

  // The one point (0, 0), whose index is of the older kind. The tree is not changed to that.
  void CreateOlderGrid(double gridSize) {
    const InterfacePtr<Field> shape = MakeShapeField(GeometryType::kPoint);
    shape->GetGeometryDef()->putref_SpatialReference(Geographic());
    shape->GetGeometryDef()->put_GridSize(0, gridSize);
    ASSERT_EQ(InsertValues(Create({shape}), {PointValue(0, 0)}), S_OK);
    // Only the definition file is replaced, under a table that is still open, so both callers
    // reopen the table before they use the index.
    const IndexDefinition older = {u"old", IndexKind::kOlderGrid, false, {u"Shape"}};
    const std::vector<uint8_t> bytes = SerializeIndexDefinitions({&older, 1});
    WriteFile("t.kvtindexes", std::string(bytes.begin(), bytes.end()));
  }

  // The rows at a spot, which the index must know.
  static ObjectIds RowsAt(Datafile& table, double x, double y) {
    return Locked(table, LockKind::kRead, [&] {
      TestQuery query(table);
      // Reading every row could give the same ids, so this check ties the result to an answer from
      // the index.
      EXPECT_TRUE(query.Within({x, y, x, y}, true).HasCandidates());
      return query.Ids();
    });
  }
};

TEST_F(IndexFilesTest, EveryKindOfKeyHasItsStoredForm) {
  Datafile& table = Create(
      {NotNullable(MakeField(u"S", qarvFieldTypeSmallInteger)),
       NotNullable(MakeField(u"I", qarvFieldTypeInteger)), MakeField(u"F", qarvFieldTypeSingle),
       MakeField(u"D", qarvFieldTypeDouble), MakeField(u"T", qarvFieldTypeString, 3),
       MakeField(u"G", qarvFieldTypeGUID), MakeShapeField(GeometryType::kPoint)});
  // The indexes exist before the row does, so the trees compared below come from an insertion and
  // not from a build over existing rows.
  for (const std::u16string_view field : {u"S", u"I", u"F", u"D", u"T", u"G"}) {
    ASSERT_EQ(CreateIndexOn(table, field, {field}), S_OK);
  }
  ASSERT_EQ(CreateIndexOn(table, u"Both", {u"S", u"I"}), S_OK);
  ASSERT_EQ(InsertValues(table, {Variant(-2), Variant(0x01020304), Variant(1.5), Variant(-2.0),
                                 Variant(u"a€"), Variant(u"{0102030a-0506-0708-090a-0b0c0d0e0f10}"),
                                 PointValue(35, -1)}),
            S_OK);

  // Numbers are stored with the low byte first: -2 in 16 bits is 0xFFFE, hence FE FF.
  EXPECT_EQ(ReadFile("t.S.atx"), TreeWith("\xFE\xFF", 2));
  EXPECT_EQ(ReadFile("t.I.atx"), TreeWith("\4\3\2\1", 2));
  EXPECT_EQ(ReadFile("t.F.atx"), TreeWith("\0\0\xC0\x3F"s, 3));
  EXPECT_EQ(ReadFile("t.D.atx"), TreeWith("\0\0\0\0\0\0\0\xC0"s, 3));
  // Text is UTF-16, filled up with blanks to the three characters of the field.
  EXPECT_EQ(ReadFile("t.T.atx"), TreeWith("a\0\xAC\x20 \0"s, 1));
  // A GUID is 38 characters of one byte each, in upper case although the row was given lower case.
  EXPECT_EQ(ReadFile("t.G.atx"), TreeWith("{0102030A-0506-0708-090A-0B0C0D0E0F10}", 0));
  // Two integers form one 64-bit number with the first field in the upper half, so S decides the
  // order although its bytes come last. Its -2 is widened with its sign to FE FF FF FF.
  EXPECT_EQ(ReadFile("t.Both.atx"), TreeWith("\4\3\2\1\xFE\xFF\xFF\xFF", 2));
  // Cells of 16: column 2^29 + 2, row 2^29 - 1.
  EXPECT_EQ(ReadFile("t.spx"), TreeWith("\xFF\xFF\xFF\x1F\1\0\0\x10"s, 2));
}

TEST_F(IndexFilesTest, TheOlderGridBeginsExactlyAtTheCornerOfTheGlobe) {
  CreateOlderGrid(10);
  // From (-400, -90): column 40, row 9.
  WriteFile("t.spx", TreeWith("\x09\0\0\0\x14\0\0\0"s, 2));
  EXPECT_THAT(RowsAt(Reopen(), 0, 0), ElementsAre(1));
}

TEST_F(IndexFilesTest, AnUpgradeBuildsAnOlderGridThatHadNoSizes) {
  CreateOlderGrid(0);
  Datafile& table = Reopen();
  // With a grid size of 0 there are no cells to search, so the upgrade has to find a size and
  // build the tree before the row can be found by index.
  ASSERT_EQ(table.Upgrade(5), S_OK);
  EXPECT_THAT(RowsAt(table, 0, 0), ElementsAre(1));
}

TEST_F(IndexFilesTest, KeysFollowAnotherSpatialReferenceAndOtherGridSizes) {
  Datafile& table = Create({MakeShapeField(GeometryType::kPoint)});
  ASSERT_EQ(InsertValues(table, {PointValue(500, 200)}), S_OK);
  ASSERT_EQ(table.SetSpatialReference(Geographic()), S_OK);
  // The point lies beyond the globe in the new reference, and the same spot must still lead to it.
  EXPECT_THAT(RowsAt(table, 500, 200), ElementsAre(1));

  table.GetSchema().GetGeometryDef().put_GridSize(0, 3);
  // The size was set on the definition alone; marking the field set and saving the header carry it
  // to the file that the other user opens.
  ASSERT_EQ(table.SetFieldSetDirty(), S_OK);
  ASSERT_EQ(table.SaveHeaderIfDirty(), S_OK);
  EXPECT_THAT(RowsAt(OpenAsOtherUser(), 500, 200), ElementsAre(1));
}

TEST_F(IndexFilesTest, ATreeThatLacksAKeyWhereItBelongsIsNotBelieved) {
  Datafile& table = Create({MakeField(u"T", qarvFieldTypeString, 2)});
  ASSERT_EQ(InsertValues(table, {Variant(u"a ")}), S_OK);
  ASSERT_EQ(InsertValues(table, {Variant(u"a")}), S_OK);
  ASSERT_EQ(CreateIndexOn(table, u"T", {u"T"}), S_OK);
  // The order of a build for which trailing blanks count.
  std::string tree = ReadFile("t.T.atx");
  // Both keys are stored as "a" and a blank, so they are equal and ordered by id. The ids start at
  // byte 12, four bytes each, and the swap turns 1, 2 into 2, 1.
  std::swap(tree[12], tree[16]);
  WriteFile("t.T.atx", tree);

  // The old key of row 1 must be removed, but it does not stand where the order of ids puts it.
  // Were it left behind, the tree would still list row 1 under 'a'.
  ASSERT_EQ(UpdateValue(table, 1, u"T", Variant(u"b")), S_OK);
  const auto search = [&] { return TestQuery(table).Where(u"T = 'a'", true).Ids(); };
  EXPECT_THAT(Locked(table, LockKind::kRead, search), ElementsAre(2));
}

TEST_F(IndexFilesTest, FilesWhoseNamesDifferInCaseAreFoundAndKeptUp) {
  ASSERT_EQ(CreateIndexOn(Create({MakeField(u"N", qarvFieldTypeInteger)}), u"ByN", {u"N"}), S_OK);
  // The catalogue lets go of the table first, so that the insertion below has to find the files by
  // their new names.
  m_catalog.ReleaseDatafile(kName);
  std::filesystem::rename(m_folder.Narrow("t.kvtindexes"), m_folder.Narrow("T.KVTINDEXES"));
  std::filesystem::rename(m_folder.Narrow("t.ByN.atx"), m_folder.Narrow("T.BYN.ATX"));

  ASSERT_EQ(InsertValues(Reopen(), {Variant(0x01020304)}), S_OK);
  EXPECT_EQ(ReadFile("T.BYN.ATX"), TreeWith("\4\3\2\1", 2));
  // No second set of files in the first spelling may appear beside the renamed ones.
  EXPECT_THAT(FileNames(),
              ElementsAre("T.BYN.ATX", "T.KVTINDEXES", "t.kvttable", "t.kvttablx", "t.unsynced"));
}

}  // namespace
}  // namespace tabrinx
