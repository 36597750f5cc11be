// Opening a compressed table, what it says about itself, and its files as a whole.

#include <gmock/gmock.h>

#include <filesystem>

#include "cdfutilitylib/reader/block_cache.h"
#include "cdfutilitylib/table/compressed_datafile.h"
#include "tests/cdfutilitylib/table/twin_tables.h"

namespace tabrinx {
namespace {

using cdf::CdfFieldType;
using testing::IsEmpty;

// Adds helpers that open a table for the result code alone, so a test can try many altered
// documents in a row. MakeTwins or an assignment to m_packed has to come first, because the
// altered document is the one that m_packed names.
class LifecycleTest : public TwinTablesTest {
 protected:
  // The pointer is local, so this attempt's hold on the table ends on return and only the HRESULT
  // is left.
  HRESULT TryToOpen(TextView name = u"Packed") {
    DatafilePtr table;
    return OpenDatafile(&m_catalog, name, OpenMode::kReadOnly, &table);
  }

  // With the first `from` of the document replaced by `to`.
  HRESULT TryToOpenWith(const std::string& from, const std::string& to) {
    // The good bytes are kept and written back before returning, so each call starts from the same
    // document and changes do not add up.
    const std::vector<uint8_t> good = LoadFile(m_packed.document);
    std::string text(good.begin(), good.end());
    // Only the first occurrence changes. The document must contain the text: otherwise find gives
    // npos and replace throws std::out_of_range.
    cdf::SaveText(m_packed.document, text.replace(text.find(from), from.size(), to));
    const HRESULT result = TryToOpen();
    SaveFile(m_packed.document, good);
    return result;
  }
};
INSTANTIATE_FOR_BOTH_FORMATS(LifecycleTest);

// Compares what the two catalogs' tables report after being built from one set of rows, and checks
// some values against what MakeTwins asked for, such as the length 20 of Name.
TEST_P(LifecycleTest, TheFieldsAreThoseOfTheStandardTable) {
  MakeTwins(20);
  const DatafilePtr packed = OpenPacked();
  const DatafilePtr plain = OpenTable(u"Plain");
  EXPECT_EQ(packed->GetSchema().generation, plain->GetSchema().generation);
  EXPECT_EQ(packed->GetSchema().fields->At(kNameField)->Length(), 20);
  EXPECT_THAT(packed->GetSchema().GetGeometryDef().GridSizes(), testing::ElementsAre(100));

  WKSEnvelope extent, expected;
  ASSERT_EQ(packed->GetExtent(&extent), S_OK);
  ASSERT_EQ(plain->GetExtent(&expected), S_OK);
  EXPECT_EQ(extent, expected);
  double x = 0, y = 0, scale = 0, tolerance = 0;
  packed->GetSchema().spatialReference->GetXYOriginAndScale(&x, &y, &scale);
  InterfacePtr<ISpatialReferenceTolerance>(packed->GetSchema().spatialReference)
      ->GetXYTolerance(&tolerance);
  // Exact comparison of doubles is fine here, because all four are whole numbers or powers of two.
  // The scale 1024 is the inverse of the resolution 1/1024 set in EmptyTestTable.
  EXPECT_EQ((std::array{x, y, scale, tolerance}), (std::array{-4096.0, -4096.0, 1024.0, 1.0 / 64}));
}

TEST_P(LifecycleTest, TheSpatialReferenceComesFromItsText) {
  // The long name and the 2000 blanks between two tokens are legal in such text but make it
  // unusually long, so the whole of it has to be read and parsed. The cast at the end gives a
  // pointer only if the result is a geographic coordinate system.
  cdf::TestTable table = EmptyTestTable(GetParam());
  table.info.spatialReferenceText =
      u"GEOGCS[\"" + std::u16string(40, u'n') + u"\"," + std::u16string(2000, u' ') +
      u"DATUM[\"D\",SPHEROID[\"S\",6378137.0,298.257223563]],PRIMEM[\"Greenwich\",0.0],"
      u"UNIT[\"Degree\",0.0174532925199433]]";
  const TestShape point{.type = kShapePoint, .points = {{1, 2}}};
  table.AddField(u"Shape", CdfFieldType::kGeometry, cdf::ShapeColumn({point.Bytes()})).shapeType =
      kShapePoint;
  InstallCompressedTable(m_catalog, u"Packed", table);
  EXPECT_NE(InterfacePtr<IGeographicCoordinateSystem>(OpenPacked()->GetSchema().spatialReference),
            nullptr);
}

TEST_P(LifecycleTest, ANameMayBeStoredWithItsZero) {
  cdf::TestTable table = EmptyTestTable(GetParam());
  // The length 5 counts the zero, so the stored name is one unit longer than "Code". Both the
  // index statement and the query must still find the field by its four letters.
  table.AddField(TextView(u"Code\0", 5), CdfFieldType::kInt32, cdf::ColumnOf<int32_t>({4, 5}));
  InstallCompressedTable(m_catalog, u"Packed", table);
  Given({"CREATE INDEX Ix ON Packed (Code)"});
  EXPECT_EQ(Query("SELECT Code FROM Packed WHERE Code = 5"), "5");
}

TEST_P(LifecycleTest, ZAndMAndRasters) {
  if (IsOlder()) GTEST_SKIP() << "The test writer has them only in the current format.";
  cdf::TestTable table = EmptyTestTable(GetParam());
  const TestShape point{.type = kShapePointZM, .points = {{1, 2}}, .zs = {3}, .ms = {4.5}};
  table.AddField(u"Shape", CdfFieldType::kGeometry, cdf::ShapeColumn({point.Bytes(), std::nullopt}))
      .shapeType = kShapePointZM;
  // The two columns are NULL in opposite records: the first has a shape and no raster, the second
  // a raster and no shape. So the first row can be shown in full and only the second meets the
  // raster.
  table.AddField(u"Image", CdfFieldType::kRaster, cdf::ColumnOf<int32_t>({std::nullopt, 9}))
      .rasterStorageKind = 1;
  // m_packed is set here because TryToOpenWith edits the document it names, and MakeTwins is not
  // called in this test.
  m_packed = InstallCompressedTable(m_catalog, u"Packed", table);
  EXPECT_EQ(TryToOpenWith(cdf::DoubleElement("tolerance_m", 1.0 / 64), ""), E_FAIL);

  const DatafilePtr packed = OpenPacked();
  double low = 0, high = 0;
  EXPECT_EQ(packed->GetMRange(&low, &high), S_OK);
  EXPECT_EQ(low, 4.5);
  // The two variables are used again, now for the origin and the scale of z: -4096 and 1024, the
  // latter from the resolution 1/1024.
  packed->GetSchema().spatialReference->GetZOriginAndScale(&low, &high);
  EXPECT_EQ(std::pair(low, high), std::pair(-4096.0, 1024.0));
  EXPECT_EQ(packed->GetSchema().rasterKind, ManagedRaster);
  // The text of the first row comes out before the failure, so the error belongs to fetching the
  // second row and not to running the statement.
  EXPECT_EQ(Query("SELECT * FROM Packed"),
            Describe(ShapeValue(point)) + "|NULL;" + Failure(E_NOTIMPL));
}

TEST_P(LifecycleTest, TheBytesOfARasterAreReadThoughNothingCanShowIt) {
  if (IsOlder()) GTEST_SKIP() << "The test writer has them only in the current format.";
  cdf::TestTable table = EmptyTestTable(GetParam());
  table
      .AddField(u"Image", CdfFieldType::kRaster,
                cdf::BlobColumn({cdf::StoredBlob("AB", false), cdf::StoredBlob("CDCDCD", true)}))
      .rasterStorageKind = 2;
  InstallCompressedTable(m_catalog, u"Packed", table);
  SqlSelectCommand* select = Open("SELECT Image FROM Packed");
  ASSERT_EQ(select->Execute(), S_OK);
  // E_NOTIMPL does not end the cursor: the second call moves on to the next record, and the row is
  // filled in despite the result. The first value is stored as it is and the second deflated, so
  // 0x434443444344 (CDCDCD) shows that it was inflated.
  for (const char* bytes : {"0x4142", "0x434443444344"}) {
    EXPECT_EQ(select->NextRow(), E_NOTIMPL);
    EXPECT_EQ(CurrentRow(*select), bytes);
  }
}

// Each changed document is tried on its own, with the unchanged one back in place between
// attempts. The cases that must still succeed mark the limit: a plain file name in a path element
// and a missing grid count are accepted.
TEST_P(LifecycleTest, WhatCannotBeOpened) {
  MakeTwins(5);
  const std::string table = "<table name=\"t\">";
  const std::string fileName = std::filesystem::path(m_packed.tableFile).filename();
  EXPECT_EQ(TryToOpenWith(table, table + "<path>" + fileName + "</path>"), S_OK);
  // This path leads back to the same folder and file as the one before. It is refused for
  // containing folders, not because the file is absent.
  EXPECT_EQ(TryToOpenWith(table, table + "<path>../test.kvt/" + fileName + "</path>"),
            E_ACCESSDENIED);
  EXPECT_EQ(TryToOpenWith(table, "<other>"), E_ACCESSDENIED);
  EXPECT_EQ(TryToOpenWith(cdf::DoubleElement("tolerance_xy", 1.0 / 64), ""), E_FAIL);
  EXPECT_EQ(TryToOpenWith("count>1", "count>2000000000"), E_FAIL);
  EXPECT_EQ(TryToOpenWith("<sp_ind_grid_count>1</sp_ind_grid_count>", ""), S_OK);

  // This has to follow all the TryToOpenWith cases, since Packed no longer opens afterwards. The
  // remaining cases install tables of their own.
  ASSERT_EQ(OpenPacked()->SetGuid(CreateGuid()), S_OK);
  EXPECT_EQ(TryToOpen(), E_ACCESSDENIED) << "it belongs to another workspace";

  cdf::TestTable twoIds = EmptyTestTable(GetParam());
  twoIds.AddField(u"A", CdfFieldType::kObjectId, cdf::ColumnOf<int32_t>({1}));
  twoIds.AddField(u"B", CdfFieldType::kObjectId, cdf::ColumnOf<int32_t>({1}));
  InstallCompressedTable(m_catalog, u"TwoIds", twoIds);
  EXPECT_EQ(TryToOpen(u"TwoIds"), E_ACCESSDENIED);
  InstallCompressedTable(m_catalog, u"NoFields", EmptyTestTable(GetParam()));
  EXPECT_EQ(TryToOpen(u"NoFields"), E_ACCESSDENIED);
}

TEST_P(LifecycleTest, TheDocumentIsReadInTheEncodingThatItDeclares) {
  MakeTwins(5);
  // The index name holds letters outside ASCII, and their bytes differ between UTF-8, ISO-8859-1
  // and UTF-16. A document decoded wrongly would therefore lose the name.
  Given({"CREATE INDEX Größe ON Packed (Code)"});
  const std::vector<uint8_t> saved = LoadFile(m_packed.document);
  const std::u16string text = FromUtf8(std::string(saved.begin(), saved.end()));
  // Works on a copy, so each call starts from the UTF-8 declaration. The 5 is the length of the
  // replaced word.
  const auto declaring = [&](TextView encoding) {
    return std::u16string(text).replace(text.find(u"UTF-8"), 5, encoding);
  };
  // FF FE is the byte order mark of little-endian UTF-16, which is why the loop below writes the
  // low byte first and then a zero. Both loops keep just the low byte of a unit, so the document
  // may hold only characters below U+0100.
  std::string latin, wide = "\xFF\xFE";
  for (const char16_t unit : declaring(u"ISO-8859-1")) latin += static_cast<char>(unit);
  for (const char16_t unit : declaring(u"UTF-16")) wide += {static_cast<char>(unit), '\0'};
  for (const std::string& bytes : {latin, wide}) {
    cdf::SaveText(m_packed.document, bytes);
    // Creating a second index makes the table write its document again. Each round puts back a
    // document without More, so the same statement can run twice.
    Given({"CREATE INDEX More ON Packed (Kind)"});
    // Of the five records only record 0 has Code 0, and record 1 is NULL. A result of -1 would
    // mean that the index on Code was no longer found.
    EXPECT_EQ(CountCandidates("Code = 0"), 1) << "saving has kept the first index's name";
  }

  // A letter that this code page lacks.
  latin.replace(latin.find("ISO-8859-1"), 10, "windows-1252");
  // In ISO-8859-1 the letter ö is the byte F6; 81 has no letter in windows-1252. The declaration
  // was changed just before, so the document is wrong only in this one byte.
  cdf::SaveText(m_packed.document, latin.replace(latin.find('\xF6'), 1, "\x81"));
  // Opening has to fail through its result alone, with nothing printed to stderr by any library
  // underneath.
  testing::internal::CaptureStderr();
  EXPECT_EQ(TryToOpen(), E_ACCESSDENIED);
  EXPECT_EQ(testing::internal::GetCapturedStderr(), "");
}

TEST_P(LifecycleTest, WritesAreRefusedAndChangeNothing) {
  MakeTwins(20);
  const std::vector<uint8_t> document = LoadFile(m_packed.document);
  const DatafilePtr table = OpenPacked();
  for (const char* sql : {"INSERT INTO Packed (Kind) VALUES (1)", "UPDATE Packed SET Kind = 1",
                          "DELETE FROM Packed WHERE Kind = 1", "DELETE FROM Packed"}) {
    EXPECT_EQ(Run(sql), kErrCompressedTable) << sql;
  }
  EXPECT_EQ(table->AddField(MakeField(u"More", qarvFieldTypeInteger)), kErrCompressedTable);
  EXPECT_EQ(DeleteById(*table, 1), kErrCompressedTable);
  // Asking an open table for write access fails without closing it, as the next line checks.
  EXPECT_EQ(table->Open(OpenMode::kReadWrite), kErrCompressedTable);
  EXPECT_TRUE(table->IsOpen());
  // Compacting is the one step here that succeeds, and it too must leave the files alone. They are
  // compared byte for byte below, the table file with what the writer produced.
  EXPECT_EQ(m_catalog.CompactDatabase(), S_OK);
  EXPECT_EQ(LoadFile(m_packed.document), document);
  EXPECT_EQ(LoadFile(m_packed.tableFile), m_packed.contents.bytes);
}

TEST_P(LifecycleTest, ItIsNotDeletedUnderAHolderWhoseDocumentWasReplaced) {
  MakeTwins(20);
  // A second catalog on the same folder stands for another user, whose lock is separate from those
  // of m_catalog.
  Catalog other(Path(m_folder.Wide("test.kvt")));
  ASSERT_EQ(other.Open(), S_OK);
  {
    DatafilePtr held;
    ASSERT_EQ(OpenDatafile(&other, u"Packed", OpenMode::kReadOnly, &held), S_OK);
    // Creating the index rewrites the document while it is held. The refusals that follow show
    // that the holder's lock still counts for the new document.
    Given({"CREATE INDEX Ix ON Packed (Code)"});
    EXPECT_EQ(OpenPacked()->Delete(), kErrSchemaLockConflict);
    EXPECT_EQ(Run("DROP TABLE Packed"), kErrSchemaLockConflict);
  }
  // The inner block has released the holder by now, and the same statement succeeds although the
  // other catalog is still open.
  EXPECT_EQ(Run("DROP TABLE Packed"), S_OK);
  EXPECT_THAT(FileEndings(), IsEmpty());
}

TEST_P(LifecycleTest, RenamingMovesAllFilesOrNone) {
  MakeTwins(20);
  Given({"CREATE INDEX Ix ON Packed (Code)"});
  const std::vector<std::string> files = FileEndings();
  // The datafile is built directly, so that the test can call Rename on it and go on using the
  // same object under its new file name.
  CompressedDatafile table(&m_catalog, u"Packed", Path(FromUtf8(m_packed.document)).GetFileName(),
                           std::make_shared<cdf::BlockCache>());
  ASSERT_EQ(table.Open(OpenMode::kReadOnly), S_OK);
  const std::vector<std::string> rows = DumpRows(table);

  const std::string newDocument = m_folder.Narrow("test.kvt/b.kvttable");
  // An empty file takes the name that the index file would get. Rename has to fail as a whole: no
  // file has moved and the open table still reads its rows.
  SaveFile(newDocument + ".Ix.kvttabidx", {});
  EXPECT_EQ(table.Rename(u"b.kvttable"), E_FAIL);
  EXPECT_EQ(FileEndings(), files);
  EXPECT_EQ(DumpRows(table), rows);

  std::filesystem::remove(newDocument + ".Ix.kvttabidx");
  ASSERT_EQ(table.Rename(u"b.kvttable"), S_OK);
  // FileEndings still looks for the old document's name, so an empty list means that no file
  // stayed behind.
  EXPECT_THAT(FileEndings(), IsEmpty());
  EXPECT_EQ(DumpRows(table), rows);
  Variant lowest;
  EXPECT_EQ(table.GetMinimumValue(u"Code", &lowest), S_OK) << "the index is found";

  // Without this the check after Delete would look for the old name and pass whatever Delete had
  // done.
  m_packed.document = newDocument;
  EXPECT_EQ(table.Delete(), S_OK);
  EXPECT_THAT(FileEndings(), IsEmpty());
}

}  // namespace
}  // namespace tabrinx
