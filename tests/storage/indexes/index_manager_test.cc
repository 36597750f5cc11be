// Definitions, builds and failures, over a table in memory whose reads can be made to fail.
// index_search_test.cc has the searches, over real tables.

#include "storage/indexes/index_manager.h"

#include <gmock/gmock.h>

#include <map>
#include <random>
#include <set>

#include "platform/little_endian.h"
#include "schema/fid_set.h"
#include "schema/index_set.h"
#include "storage/numbered_name.h"
#include "system/references/unknown_coordinate_system.h"
#include "system/result_codes.h"
#include "system/text/text_format.h"
#include "tests/support/file_bytes.h"
#include "tests/support/scratch_folder.h"

namespace tabrinx {
namespace {

using Bytes = std::vector<uint8_t>;
using ::testing::ElementsAre;
using ::testing::IsEmpty;
using ::testing::UnorderedElementsAre;

// These positions must match the order in which MemoryTable adds its fields, since they index both
// the field set and the values of a Row.
enum FieldPosition { kOid, kShape, kName, kA, kB, kNumber, kPhoto, kFieldCount };

struct Row {
  // All values follow from n: 2 gives "RowC", 2, -2 and 1.0. The object id, shape and photo values
  // stay as default variants, and the default envelope yields no keys in a spatial index.
  explicit Row(int32_t n, const WKSEnvelope& shape = {}) : values(kFieldCount), envelope(shape) {
    values[kName].SetText(u"Row" + std::u16string(1, u'A' + n % 26));
    values[kA].SetInteger(n);
    values[kB].SetShort(static_cast<int16_t>(-n));
    values[kNumber].SetDouble(n * 0.5);
    for (const Variant& value : values) pointers.push_back(&value);
  }
  // A move hands over the buffer of `values`, so `pointers` stay valid. A copy would keep pointing
  // into the old row; declaring the move rules copies out.
  Row(Row&&) = default;
  RowKeys Keys() const { return {pointers, envelope}; }

  std::vector<Variant> values;
  std::vector<const VARIANT*> pointers;
  WKSEnvelope envelope;
};

// The table side of the manager, held in a map. Tests change its rows and fields directly and set
// the public members to take away the write lock, choose the catalogue version or make a scan or a
// save fail. `scans` shows whether an index was built from the rows, and how often the rows were
// read for it.
class MemoryTable : public IndexedTable {
 public:
  MemoryTable() {
    geometry->put_GeometryType(GeometryType::kPolygon);
    geometry->putref_SpatialReference(MakeObject<UnknownCoordinateSystem>());
    fields->AddField(MakeField(u"OBJECTID", qarvFieldTypeOID));
    fields->AddField(MakeField(u"Shape", qarvFieldTypeGeometry));
    fields->AddField(MakeField(u"Name", qarvFieldTypeString, 10));
    fields->AddField(MakeField(u"A", qarvFieldTypeInteger));
    fields->AddField(MakeField(u"B", qarvFieldTypeSmallInteger));
    fields->AddField(MakeField(u"Number", qarvFieldTypeDouble));
    fields->AddField(MakeField(u"Photo", qarvFieldTypeBlob));
    fields->At(kShape)->putref_GeometryDef(geometry);
    // A and B are the integer pair that shares one file when indexed together, and neither admits
    // nulls.
    fields->At(kA)->put_IsNullable(VARIANT_FALSE);
    fields->At(kB)->put_IsNullable(VARIANT_FALSE);
  }

  IFields* TableFields() override { return fields; }
  ISpatialReference* TableSpatialReference() override { return geometry->GetSpatialReference(); }
  WKSEnvelope TableExtent() override { return {}; }
  int32_t CatalogVersion() override { return version; }
  bool MayWrite() override { return hasWriteLock; }
  HRESULT AnnounceChange() override { return S_OK; }
  HRESULT SaveGridSizes() override {
    // Lack of memory arrives as an exception and other failures as a result code, so both ways out
    // of the manager get tested.
    if (saveResult == E_OUTOFMEMORY) throw std::bad_alloc();
    return saveResult;
  }
  HRESULT ScanRowKeys(std::span<const int32_t>, const RowKeysVisitor& visit) override {
    ++scans;
    if (scanResult == E_OUTOFMEMORY) throw std::bad_alloc();
    // Rows come in ascending order of id, whatever fields are asked for, and the visitor's first
    // failure ends the scan. A failing `scanResult` is returned only after all rows were visited,
    // so a build has already taken in every key when it fails.
    for (const auto& [id, row] : rows) RETURN_IF_FAILED(visit(id, row.Keys()));
    return scanResult;
  }
  HRESULT FindObjectId(int32_t from, int32_t* objectId) override {
    // The first id that is not below `from`; past the last row the output stays untouched.
    const auto found = rows.lower_bound(from);
    return found == rows.end() ? S_FALSE : StoreResult(objectId, found->first);
  }
  HRESULT TrimToLastObjectId(int32_t* objectId) override {
    return StoreResult(objectId, rows.empty() ? 0 : rows.rbegin()->first);
  }

  InterfacePtr<FieldSet> fields = MakeObject<FieldSet>();
  InterfacePtr<GeometryDef> geometry = MakeObject<GeometryDef>();
  std::map<int32_t, Row> rows;
  int32_t version = 5;
  bool hasWriteLock = true;
  HRESULT scanResult = S_OK;
  HRESULT saveResult = S_OK;
  int scans = 0;
};

InterfacePtr<Index> MakeIndex(const char16_t* name, std::initializer_list<const char16_t*> keys) {
  const auto fields = MakeObject<FieldSet>();
  // Every key is declared an integer, whatever the table has. Only the names matter, since the
  // manager puts the table's own fields in their place.
  for (const char16_t* key : keys) fields->AddField(MakeField(key, qarvFieldTypeInteger));
  const auto index = MakeObject<Index>();
  if (name != nullptr) index->put_Name(name);
  index->putref_Fields(fields);
  return index;
}

// "name:key,key" for each index.
std::vector<std::string> Describe(const IndexManager& manager) {
  InterfacePtr<IIndexes> indexes;
  EXPECT_EQ(manager.GetIndexSet(&indexes), S_OK);
  std::vector<std::string> texts;
  for (const Index* index : *IndexSet::From(indexes)) {
    std::string text = ToUtf8(index->Name()) + ':';
    for (const Field* key : *index->Fields()) text += ToUtf8(key->Name()) + ',';
    texts.push_back(text.substr(0, text.size() - 1));
  }
  return texts;
}

// The largest key as text, or "none" when no index tells.
std::string Largest(IndexManager& manager, const char16_t* keyText) {
  Variant value;
  // Every result but S_OK counts as "none", failures included. A test that expects "none"
  // therefore says only that no answer came, not why.
  if (manager.GetMaximumValue(keyText, &value) != S_OK) return "none";
  return value.IsNull() ? "NULL" : ToUtf8(value.ToText());
}

// Tests drive the manager through these helpers, which keep the rows in m_table and the keys in
// the index files in step. A second IndexManager over the same table and files plays another user,
// or shows what the files alone say.
class IndexManagerTest : public ::testing::Test {
 protected:
  HRESULT Create(const char16_t* name, std::initializer_list<const char16_t*> keys) {
    return m_manager.CreateIndex(MakeIndex(name, keys));
  }

  HRESULT CreateSpatial(std::vector<double> gridSizes) {
    // The key is a copy of the table's shape field because MakeIndex would make an integer field,
    // which has no geometry definition to carry the grid sizes.
    const InterfacePtr<Field> shape = CloneObject(m_table.fields->At(kShape));
    shape->GetGeometryDef()->SetGridSizes(gridSizes);
    const auto index = MakeIndex(u"grid", {});
    index->Fields()->AddField(shape);
    return m_manager.CreateIndex(index);
  }

  // As a table does it.
  HRESULT Insert(int32_t id, const WKSEnvelope& shape = {}) {
    // The order matters: if the changes cannot begin, no row is added. The row is in the table
    // before its keys are inserted, so a build started by the insertion sees it.
    RETURN_IF_FAILED(m_manager.BeginRowChanges());
    const Row& row = m_table.rows.emplace(id, Row(id, shape)).first->second;
    const HRESULT result = m_manager.InsertRowKeys(id, row.Keys());
    // A refused row is taken out again, but an exception passes this line by and leaves the row in
    // the table. An id that is already there keeps its old row, so ids must be new.
    if (FAILED(result)) m_table.rows.erase(id);
    return result;
  }

  std::set<int32_t> Candidates(const WKSEnvelope& rectangle) {
    InterfacePtr<IFIDSet> found;
    EXPECT_EQ(m_manager.SearchSpatialIndex(rectangle, &found), S_OK);
    std::set<int32_t> ids;
    // A search that finds nothing may succeed with a null set, which counts as empty here. The
    // std::set makes the order of the answer irrelevant.
    for (int32_t id = 0; found != nullptr && found->Next(&id) == S_OK;) ids.insert(id);
    return ids;
  }

  // Without the "t." that all begin with.
  std::vector<std::string> Files() const {
    std::vector<std::string> names;
    // The directory gives its entries in no fixed order, so lists of several files are compared
    // without regard to it.
    for (const auto& entry : std::filesystem::directory_iterator(m_folder.Narrow())) {
      names.push_back(entry.path().filename().string().substr(2));
    }
    return names;
  }

  void SaveDefinitions(const std::vector<IndexDefinition>& definitions) {
    SaveFile(m_definitionFile, SerializeIndexDefinitions(definitions));
    ASSERT_EQ(m_manager.RefreshIndexes(), S_OK);
  }

  // The order of these members counts: the paths need the folder, and the manager needs the table
  // and the row file. Destruction runs backwards, so the manager goes while the table and the
  // folder still exist.
  ScratchFolder m_folder;
  const std::u16string m_rowFile = m_folder.Wide("t.kvttable");
  const std::string m_definitionFile = m_folder.Narrow("t.kvtindexes");
  MemoryTable m_table;
  IndexManager m_manager{&m_table, m_rowFile};
};

TEST(NextNumberedNameTest, CountsOn) {
  // A number from 1 up to the largest int32_t after the underscore is counted on, and text behind
  // the digits is dropped, as in "A_12x". Zero, a number that is too large, or a missing
  // underscore makes the whole name the stem of a new "_1".
  const std::pair<const char16_t*, std::u16string> kCases[] = {
      {u"IDX", u"IDX_1"},
      {u"IDX_9", u"IDX_10"},
      {u"IDX_0", u"IDX_0_1"},
      {u"A_B", u"A_B_1"},
      {u"A_12x", u"A_13"},
      {u"7", u"7_1"},
      {u"A_2147483648", u"A_2147483648_1"}};
  std::u16string next;
  for (const auto& [name, expected] : kCases) {
    ASSERT_EQ(NextNumberedName(name, &next), S_OK);
    EXPECT_EQ(next, expected);
  }
  EXPECT_EQ(NextNumberedName(u"", &next), E_UNEXPECTED);
}

TEST_F(IndexManagerTest, DefinitionFileHasItsLayoutAndGoesWithTheLastIndex) {
  const auto index = MakeIndex(u"Foo", {u"Name"});
  index->put_IsUnique(VARIANT_TRUE);
  ASSERT_EQ(m_manager.CreateIndex(index), S_OK);
  // Creation changes the caller's index: the unique flag is cleared and the field is replaced by
  // the table's own object.
  EXPECT_FALSE(index->IsUnique());
  EXPECT_EQ(index->Fields()->At(0), m_table.fields->At(kName));
  // The count of indexes comes first. Each text has its length in characters before it, 3 for
  // "Foo", and is stored as UTF-16.
  const char kExpected[] =
      "\1\0\0\0"
      "\3\0\0\0F\0o\0o\0\0\0"
      "\2\0\0\0"
      "\0\0"
      "\1\0\0\0"
      "\4\0\0\0N\0a\0m\0e\0\0\0";
  // The literal has 41 bytes with its closing zero, which is no part of the file.
  EXPECT_EQ(LoadFile(m_definitionFile), Bytes(kExpected, kExpected + 40));

  EXPECT_EQ(m_manager.DeleteIndex(MakeIndex(u"Bar", {})), kErrIndexNotFound);
  // Names are compared without regard to case, and the definition file goes together with the last
  // index.
  EXPECT_EQ(m_manager.DeleteIndex(MakeIndex(u"FOO", {})), S_OK);
  EXPECT_THAT(Files(), IsEmpty());
  EXPECT_FALSE(m_manager.IsFieldIndexed(kName));
}

TEST_F(IndexManagerTest, EachKindGetsItsFilesAndOthersReadTheSameIndexes) {
  ASSERT_EQ(Create(u"oid", {u"OBJECTID"}), S_OK);
  // An index on the object id is only a definition without a tree, so it does not count here.
  EXPECT_FALSE(m_manager.HasIndexes());
  IndexManager other(&m_table, m_rowFile);
  // A second index on the object id is accepted but not stored, as the list below shows.
  ASSERT_EQ(Create(u"again", {u"OBJECTID"}), S_OK);
  ASSERT_EQ(Create(nullptr, {u"Shape"}), S_OK);
  ASSERT_EQ(Create(u"idx", {u"A", u"B"}), S_OK);
  // The name is taken, so this becomes idx_1. With a text among the keys, each key gets a file of
  // its own, while A and B above share one.
  ASSERT_EQ(Create(u"idx", {u"A", u"LOWER(Name)"}), S_OK);
  // Case does not tell names apart, so IDX and then IDX_1 are both taken and IDX_2 is left.
  ASSERT_EQ(Create(u"IDX", {u"Number"}), S_OK);
  // The slash and the line feed are escaped in the file name, which keeps the file inside the
  // folder; the definition keeps the name as given.
  ASSERT_EQ(Create(u"../x\n", {u"Number"}), S_OK);
  EXPECT_THAT(Files(), UnorderedElementsAre("kvtindexes", "spx", "idx.atx", "idx_1.A.atx",
                                            "idx_1.LOWER(Name).atx", "IDX_2.atx", "..%2Fx%0A.atx"));
  ASSERT_EQ(other.RefreshIndexes(), S_OK);
  EXPECT_THAT(Describe(other), ElementsAre("oid:OBJECTID", "VYM_Shape:Shape", "idx:A,B",
                                           "idx_1:A,LOWER(Name)", "IDX_2:Number", "../x\n:Number"));
  EXPECT_EQ(other.GetSpatialIndexKind(), 2);
}

TEST_F(IndexManagerTest, FailedCreationLeavesNothing) {
  ASSERT_EQ(Insert(1, {0, 0, 1000, 1000}), S_OK);
  ASSERT_EQ(Create(u"kept", {u"A", u"Number"}), S_OK);
  EXPECT_EQ(m_manager.CreateIndex(nullptr), E_POINTER);
  EXPECT_EQ(Create(u"x", {}), E_FAIL);
  EXPECT_EQ(Create(u"x", {u"Name", u"Missing"}), kErrFieldNotFound);
  EXPECT_EQ(Create(u"x", {u"Photo"}), E_UNEXPECTED);
  EXPECT_EQ(Create(u"x", {u"LOWER(B)"}), E_UNEXPECTED);
  EXPECT_EQ(Create(u"kept.A", {u"Name"}), E_FAIL);  // would share a file
  // 28 is less than three times 10, while the step from 1 to 3 is accepted in another test.
  EXPECT_EQ(CreateSpatial({10, 28}), kErrGridSizeRatio);
  // The row of 1000 by 1000 would cover about a million cells of size 1.
  EXPECT_EQ(CreateSpatial({1}), kErrGridSizeInvalid);
  {
    // A tree needs a page of 4096 bytes, so the limit stops the build in the middle of writing its
    // file.
    const FileSizeLimit limit(1000);
    EXPECT_TRUE(FAILED(Create(u"x", {u"Name"})));
  }
  m_table.scanResult = kErrFileIo;
  EXPECT_EQ(Create(u"x", {u"Name"}), kErrFileIo);
  m_table.scanResult = S_OK;
  // A directory occupies the name under which the new definitions are written, so creation fails
  // after the tree is built, and that tree has to go again.
  std::filesystem::create_directory(m_definitionFile + ".new");
  EXPECT_TRUE(FAILED(Create(u"x", {u"Name"})));
  std::filesystem::remove(m_definitionFile + ".new");

  // The failures must show neither in the files, nor in this manager, nor in one that starts from
  // the files.
  EXPECT_THAT(Files(), UnorderedElementsAre("kvtindexes", "kept.A.atx", "kept.Number.atx"));
  EXPECT_THAT(Describe(m_manager), ElementsAre("kept:A,Number"));
  EXPECT_THAT(Describe(IndexManager(&m_table, m_rowFile)), ElementsAre("kept:A,Number"));
  EXPECT_FALSE(m_manager.IsFieldIndexed(kName));
}

TEST_F(IndexManagerTest, TwoIndexesOnOneFieldLiveApart) {
  ASSERT_EQ(Insert(1), S_OK);
  ASSERT_EQ(Create(u"first", {u"Name"}), S_OK);
  ASSERT_EQ(Create(u"second", {u"Name"}), S_OK);
  ASSERT_EQ(Create(u"lower", {u"lower(Name)"}), S_OK);
  ASSERT_EQ(m_manager.DeleteIndex(MakeIndex(u"first", {})), S_OK);
  // Row 2 holds "RowC" and row 1 only "RowB", so the answers below prove that the remaining trees
  // still receive keys after their neighbour on the same field was deleted.
  ASSERT_EQ(Insert(2), S_OK);
  EXPECT_EQ(Largest(m_manager, u"NAME"), "RowC");
  EXPECT_EQ(Largest(m_manager, u"LOWER(name)"), "rowc");
  ASSERT_EQ(m_manager.DeleteIndex(MakeIndex(u"lower", {})), S_OK);
  EXPECT_THAT(Files(), UnorderedElementsAre("kvtindexes", "second.atx"));
}

TEST_F(IndexManagerTest, ATableHasNoMoreIndexesThanOthersCanRead) {
  std::vector<IndexDefinition> definitions;
  for (int32_t i = 0; i < kMaxIndexes; ++i) {
    definitions.push_back({FormatText(u"i%d", i), IndexKind::kAttribute, false, {u"A"}});
  }
  // Only the definitions are written, so no trees exist in this test, and the refused calls must
  // not leave one.
  SaveDefinitions(definitions);
  EXPECT_EQ(std::ssize(Describe(m_manager)), kMaxIndexes);
  EXPECT_EQ(Create(u"one more", {u"B"}), kErrNotSupported);
  // For a time, the indexes of a renamed field stand there twice.
  EXPECT_EQ(m_manager.PrepareRename(u"A", u"C"), kErrNotSupported);
  EXPECT_THAT(Files(), ElementsAre("kvtindexes"));

  definitions.push_back({u"one more", IndexKind::kAttribute, false, {u"B"}});
  SaveFile(m_definitionFile, SerializeIndexDefinitions(definitions));
  // With one definition too many none is used, and row changes are refused too, since they would
  // pass by indexes that other readers rely on.
  EXPECT_TRUE(FAILED(m_manager.RefreshIndexes()));
  EXPECT_THAT(Describe(m_manager), IsEmpty());
  EXPECT_TRUE(FAILED(m_manager.BeginRowChanges()));
  definitions.resize(2);
  SaveDefinitions(definitions);
  EXPECT_EQ(m_manager.BeginRowChanges(), S_OK);
}

TEST_F(IndexManagerTest, AHoleForADefinitionFileTakesNoMemory) {
  SaveFile(m_definitionFile, {});
  // The file is one byte longer than 16 MiB. Damaged content does not make a refresh fail, as the
  // next test shows, so it is the size that is refused here.
  std::filesystem::resize_file(m_definitionFile, (16 << 20) + 1);
  EXPECT_TRUE(FAILED(m_manager.RefreshIndexes()));
}

TEST_F(IndexManagerTest, UnusableDefinitionsArePassedOver) {
  Bytes bytes = SerializeIndexDefinitions({{{u"xml", IndexKind::kXml, false, {u"Name"}}}});
  // An XML index carries eight more bytes than the other kinds. A reader that did not step over
  // them would misread everything behind.
  bytes.resize(bytes.size() + 8);
  const Bytes rest = SerializeIndexDefinitions({{
      {u"unknown kind", IndexKind{7}, false, {u"A"}},
      {u"unknown field", IndexKind::kAttribute, false, {u"LOWER(Gone)"}},
      {u"wrong field", IndexKind::kObjectId, false, {u"A"}},
      {u"no keys", IndexKind::kGrid, false, {}},
      {u"good", IndexKind::kAttribute, false, {u"B"}},
  }});
  // The second list is joined on without its count of four bytes, and the first count becomes 1 +
  // 5 = 6.
  bytes.insert(bytes.end(), rest.begin() + 4, rest.end());
  bytes[0] = 6;
  SaveFile(m_definitionFile, bytes);
  EXPECT_THAT(Describe(IndexManager(&m_table, m_rowFile)), ElementsAre("good:B"));

  // The one usable definition stands last, so a cut at any length damages it and leaves nothing to
  // describe.
  for (size_t size = 0; size < bytes.size(); ++size) {
    SaveFile(m_definitionFile, Bytes(bytes.begin(), bytes.begin() + size));
    ASSERT_THAT(Describe(IndexManager(&m_table, m_rowFile)), IsEmpty());
  }
  // The fixed seed repeats the same damage in each run. Half of the new bytes are below 8, which
  // gives plausible counts, lengths and kinds that lead the reader further than wild values would.
  // A refresh must accept whatever comes of it.
  std::mt19937 random(1);
  for (int round = 0; round < 10000; ++round) {
    Bytes damaged = bytes;
    for (int i = 0; i < 2; ++i)
      damaged[random() % bytes.size()] = random() % 2 ? random() % 8 : random();
    SaveFile(m_definitionFile, damaged);
    ASSERT_EQ(m_manager.RefreshIndexes(), S_OK);
  }
}

TEST_F(IndexManagerTest, NoRowChangesWhileTheDefinitionsCannotBeRead) {
  ASSERT_EQ(Create(u"a", {u"A"}), S_OK);
  std::filesystem::rename(m_definitionFile, m_definitionFile + ".kept");
  // A directory under the file's name makes the definitions unreadable rather than absent. An
  // absent file would mean a table without indexes, and rows would then change without their keys.
  std::filesystem::create_directory(m_definitionFile);
  EXPECT_TRUE(FAILED(m_manager.RefreshIndexes()));
  EXPECT_TRUE(FAILED(Insert(1)));
  std::filesystem::remove(m_definitionFile);
  std::filesystem::rename(m_definitionFile + ".kept", m_definitionFile);
  // No refresh is called in between: the start of the row changes reads the definitions again by
  // itself.
  ASSERT_EQ(Insert(2), S_OK);
  EXPECT_EQ(Largest(m_manager, u"A"), "2");
}

TEST_F(IndexManagerTest, OnlyTheHolderOfTheWriteLockBuildsALostIndex) {
  ASSERT_EQ(Create(u"a", {u"A"}), S_OK);
  const std::string file = m_folder.Narrow("t.a.atx");
  // In turn the file is gone, empty, cut off before its tail, left marked by a manager that began
  // changes and never finished them, or damaged inside the page. The count of 9999 is far more
  // than a page can hold.
  const std::function<void()> kLosses[] = {
      [&] { std::filesystem::remove(file); },
      [&] { SaveFile(file, {}); },
      [&] { std::filesystem::resize_file(file, 4096); },
      [&] { ASSERT_EQ(IndexManager(&m_table, m_rowFile).BeginRowChanges(), S_OK); },
      [&] {  // A page, which is noticed only when it is read.
        Bytes bytes = LoadFile(file);
        StoreLittleEndian<uint32_t>(&bytes[4], 9999);
        SaveFile(file, bytes);
      },
  };
  int32_t id = 0;
  for (const auto& lose : kLosses) {
    for (const bool bySearch : {false, true}) {
      // The flush settles the file, so that each round starts from a sound tree and the loss is
      // the only reason for a build.
      ASSERT_EQ(m_manager.FlushIndexes(), S_OK);
      lose();
      m_table.hasWriteLock = false;
      m_table.scans = 0;
      ASSERT_EQ(m_manager.RefreshIndexes(), S_OK);
      EXPECT_EQ(Largest(m_manager, u"A"), "none");
      // Without the write lock the search gives no answer and does not even read the rows for a
      // build.
      EXPECT_EQ(m_table.scans, 0);

      m_table.hasWriteLock = true;
      // Either the insertion or the search itself sets off the build. The first round inserts row
      // 1 and expects "1"; the second only searches and expects "1" again, with a single scan each
      // time.
      ASSERT_EQ(bySearch ? S_OK : Insert(++id), S_OK);
      EXPECT_EQ(Largest(m_manager, u"A"), std::to_string(id));
      EXPECT_EQ(m_table.scans, 1);
      // The new file is marked before the next row changes.
      ASSERT_EQ(m_manager.BeginRowChanges(), S_OK);
      // The last four bytes of the tail hold the mark: 1 in a settled file, 2 while rows are
      // changing.
      EXPECT_EQ(LoadFile(file).end()[-4], 2);
    }
  }
}

TEST_F(IndexManagerTest, ARefusedRowLeavesNoKeys) {
  ASSERT_EQ(Create(u"a", {u"A"}), S_OK);
  ASSERT_EQ(CreateSpatial({1, 3}), S_OK);
  ASSERT_EQ(Create(u"n", {u"Number"}), S_OK);
  ASSERT_EQ(Insert(1, {0, 0, 1, 1}), S_OK);

  // Even in cells of the coarser size, 3, this shape would cover more than 110,000 of them.
  const WKSEnvelope huge(0, 0, 1000, 1000);
  EXPECT_EQ(Insert(2, huge), kErrGridSizeInvalid);
  // A refused update must leave the old keys of row 1 in place and none of the new ones, in the
  // attribute indexes as well as in the grid.
  EXPECT_EQ(m_manager.UpdateRowKeys(1, m_table.rows.at(1).Keys(), Row(3, huge).Keys()),
            kErrGridSizeInvalid);
  ASSERT_EQ(m_manager.FlushIndexes(), S_OK);
  std::filesystem::remove(m_folder.Narrow("t.n.atx"));
  ASSERT_EQ(m_manager.RefreshIndexes(), S_OK);
  // The tree of "n" is lost and cannot be built, so the insertion fails for a reason that has
  // nothing to do with its row.
  m_table.scanResult = kErrFileIo;
  EXPECT_EQ(Insert(4, {0, 0, 1, 1}), kErrFileIo);

  // Scans still fail at this point, so these answers come from the trees as the refusals left them
  // and not from a new build. A leftover key would show as 2, 3 or 4.
  EXPECT_EQ(Largest(m_manager, u"A"), "1");
  EXPECT_THAT(Candidates(huge), ElementsAre(1));
  EXPECT_FALSE(std::filesystem::exists(m_folder.Narrow("t.n.atx")));
}

TEST_F(IndexManagerTest, AnIndexThatMissedARowForLackOfMemoryIsBuiltAgain) {
  ASSERT_EQ(Create(u"a", {u"A"}), S_OK);
  ASSERT_EQ(Create(u"n", {u"Number"}), S_OK);
  Bytes bytes = LoadFile(m_folder.Narrow("t.a.atx"));
  StoreLittleEndian<uint32_t>(&bytes[4], 9999);
  SaveFile(m_folder.Narrow("t.a.atx"), bytes);
  m_table.scanResult = E_OUTOFMEMORY;
  // The damaged page of "a" calls for a build, whose scan throws. The exception leaves row 2 in
  // the table while the indexes may lack its keys, so neither tree may be taken for complete
  // afterwards.
  EXPECT_THROW(Insert(2), std::bad_alloc);
  m_table.scanResult = S_OK;
  ASSERT_EQ(m_manager.FlushIndexes(), S_OK);
  EXPECT_EQ(Largest(m_manager, u"A"), "2");
  // Row 2 has the number 2 * 0.5 = 1, which "n" must know as well, although the trouble began in
  // "a".
  EXPECT_EQ(Largest(m_manager, u"Number"), "1");
}

TEST_F(IndexManagerTest, GeographicShapesBeyondTheGlobeLandOnItsBorder) {
  InterfacePtr<ISpatialReference> degrees;
  ASSERT_EQ(CreateSpatialReference(u"GEOGCS[\"G\",DATUM[\"D\",SPHEROID[\"S\",6378137,298]],"
                                   u"PRIMEM[\"P\",0],UNIT[\"Degree\",0.0174532925199433]]",
                                   &degrees),
            S_OK);
  m_table.geometry->putref_SpatialReference(degrees);
  ASSERT_EQ(CreateSpatial({7}), S_OK);
  ASSERT_EQ(Insert(1, WKSEnvelope(500, 120)), S_OK);
  ASSERT_EQ(Insert(2, WKSEnvelope(380, 80)), S_OK);
  // With the border at 400 and 90, row 1 falls in column 400 / 7 = 57 and row 90 / 7 = 12, the
  // same cell as the spot searched. Row 2 is in column 54 and row 11. Without the move to the
  // border, row 1 would be in column 71.
  EXPECT_THAT(Candidates(WKSEnvelope(399.9, 89.9)), ElementsAre(1));
}

TEST_F(IndexManagerTest, LoadOnlyModeBuildsEverythingAtItsEnd) {
  ASSERT_EQ(Create(u"a", {u"A"}), S_OK);
  ASSERT_EQ(Insert(1), S_OK);
  ASSERT_EQ(m_manager.SetLoadOnlyMode(true), S_OK);
  ASSERT_EQ(Create(u"n", {u"Number"}), S_OK);
  for (int32_t id = 2; id <= 5000; ++id)
    ASSERT_EQ(Insert(id, {id * 20.0, 0, id * 20.0 + 12, 5}), S_OK);
  // Keys cannot be taken out in this mode, so the row is removed from the table directly and the
  // build at the end does not see it.
  EXPECT_EQ(m_manager.DeleteRowKeys(5000, m_table.rows.at(5000).Keys()), E_UNEXPECTED);
  m_table.rows.erase(5000);
  // An update is refused when it changes the value of an indexed field but accepted when only the
  // shape differs. The table's own row 1 keeps its empty shape.
  EXPECT_EQ(m_manager.UpdateRowKeys(1, Row(1).Keys(), Row(2).Keys()), E_UNEXPECTED);
  EXPECT_EQ(m_manager.UpdateRowKeys(1, Row(1).Keys(), Row(1, {0, 0, 1, 1}).Keys()), S_OK);

  // Between two locks of the loader somebody else builds the indexes; they must not stay accepted.
  ASSERT_EQ(m_manager.FlushIndexes(), S_OK);
  IndexManager other(&m_table, m_rowFile);
  // The other manager has the write lock too, so its search builds a tree that is complete for
  // now.
  EXPECT_EQ(Largest(other, u"A"), "4999");
  ASSERT_EQ(m_manager.RefreshIndexes(), S_OK);
  // Row 6000 adds no key in this mode, so the tree just built lacks it. The manager has to mark
  // the tree again, or a search would answer 4999.
  ASSERT_EQ(Insert(6000), S_OK);
  ASSERT_EQ(m_manager.FlushIndexes(), S_OK);
  EXPECT_EQ(Largest(m_manager, u"A"), "none");

  m_table.scans = 0;
  ASSERT_EQ(m_manager.SetLoadOnlyMode(false), S_OK);
  EXPECT_EQ(Largest(m_manager, u"A"), "6000");
  EXPECT_EQ(Largest(m_manager, u"Number"), "3000");
  // No spatial index was created here, yet the end of the mode makes one and takes 12, the longer
  // side of the shapes, as its size.
  EXPECT_THAT(m_table.geometry->GridSizes(), ElementsAre(12));
  // Row 6 reaches from 120 to 132, exactly one cell of 12, and its neighbours end at 112 and begin
  // at 140.
  EXPECT_THAT(Candidates({126, 1, 126, 1}), ElementsAre(6));
  // Rows 2 to 4999 have shapes; rows 1 and 6000 have none and stay out of the grid.
  EXPECT_EQ(Candidates({0, 0, 1e9, 1e9}).size(), 4998u);
  // One pass over the rows serves all the trees and the choice of the grid size.
  EXPECT_EQ(m_table.scans, 1);
}

TEST_F(IndexManagerTest, EndOfLoadOnlyModeReplacesATooFineGridAndReportsFailures) {
  ASSERT_EQ(CreateSpatial({1}), S_OK);
  // A side of 1200 means 1,440,000 cells of size 1, and a side of 240000 still means 40,000 cells
  // of size 1200, so the grid is replaced both times. The id is the side itself.
  for (const double side : {1200.0, 240000.0}) {
    ASSERT_EQ(m_manager.SetLoadOnlyMode(true), S_OK);
    ASSERT_EQ(Insert(side, {0, 0, side, side}), S_OK);
    ASSERT_EQ(m_manager.SetLoadOnlyMode(false), S_OK);
    EXPECT_THAT(m_table.geometry->GridSizes(), ElementsAre(side));
  }

  ASSERT_EQ(m_manager.SetLoadOnlyMode(true), S_OK);
  ASSERT_EQ(Insert(1, {0, 0, 1e8, 1e8}), S_OK);
  // One failure is returned and the other thrown by the table, but both must come out as a result
  // code, and the geometry definition must get its old size back.
  for (const HRESULT failure : {kErrDiskFull, E_OUTOFMEMORY}) {
    m_table.saveResult = failure;
    ASSERT_EQ(m_manager.SetLoadOnlyMode(true), S_OK);
    EXPECT_EQ(m_manager.SetLoadOnlyMode(false), failure);
    EXPECT_THAT(m_table.geometry->GridSizes(), ElementsAre(240000));
  }
  m_table.saveResult = S_OK;
  // The mode is not switched on again, so this shows that an end that failed can simply be
  // repeated.
  ASSERT_EQ(m_manager.SetLoadOnlyMode(false), S_OK);
  EXPECT_THAT(Candidates({5, 5, 6, 6}), ElementsAre(1, 1200, 240000));
}

TEST_F(IndexManagerTest, WithoutGridSizesTheSpatialIndexWaitsForABuild) {
  InterfacePtr<IFIDSet> found;
  EXPECT_EQ(m_manager.SearchSpatialIndex({0, 0, 1, 1}, &found), E_FAIL);
  ASSERT_EQ(CreateSpatial({0}), S_OK);
  ASSERT_EQ(Insert(1, {0, 0, 12, 12}), S_OK);
  // A size of 0 lets the index be created and rows be inserted, but a search fails openly instead
  // of reporting that nothing is there.
  EXPECT_EQ(m_manager.SearchSpatialIndex({0, 0, 1, 1}, &found), E_FAIL);
  ASSERT_EQ(m_manager.BuildSpatialIndexIfNoGrid(), S_OK);
  EXPECT_THAT(Candidates({0, 0, 1, 1}), ElementsAre(1));

  m_table.rows.clear();
  ASSERT_EQ(m_manager.TruncateIndexes(), S_OK);
  EXPECT_EQ(m_manager.SearchSpatialIndex({0, 0, 1, 1}, &found), S_OK);
  // An empty index answers with success and no set, unlike the failures above.
  EXPECT_EQ(found, nullptr);
  // One empty page of 4096 bytes and the tail of 22.
  EXPECT_EQ(LoadFile(m_folder.Narrow("t.spx")).size(), 4118u);
}

TEST_F(IndexManagerTest, IndexesFollowRenamedAlteredAndDeletedFields) {
  ASSERT_EQ(Create(u"lower", {u"LOWER(Name)"}), S_OK);
  ASSERT_EQ(Create(u"both", {u"Number", u"Name"}), S_OK);
  ASSERT_EQ(Create(u"a", {u"A"}), S_OK);
  ASSERT_EQ(Insert(1), S_OK);

  m_table.fields->At(kName)->put_Name(u"Title");
  // The table's field already bears its new name when the manager is told, and the old name is
  // matched without regard to case.
  ASSERT_EQ(m_manager.RebindFields(u"name", u"Title"), S_OK);
  ASSERT_EQ(Insert(2), S_OK);
  m_table.fields->At(kName)->put_Length(20);
  // The name stays, but the keys of a text field are as wide as the field, so the trees have to be
  // built anew for 20 characters.
  ASSERT_EQ(m_manager.RebindFields(u"Title", u"Title"), S_OK);
  m_table.fields->AddField(MakeField(u"Extra", qarvFieldTypeDate));
  ASSERT_EQ(m_manager.OnFieldAdded(), S_OK);
  EXPECT_THAT(Describe(IndexManager(&m_table, m_rowFile)),
              ElementsAre("lower:LOWER(Title)", "both:Number,Title", "a:A"));
  EXPECT_THAT(Files(), UnorderedElementsAre("kvtindexes", "lower.atx", "both.Number.atx",
                                            "both.Title.atx", "a.atx"));
  // Without the write lock nothing can be built now, so the trees must already be complete after
  // the changes.
  m_table.hasWriteLock = false;
  EXPECT_EQ(Largest(m_manager, u"Title"), "RowC");
  EXPECT_EQ(Largest(m_manager, u"LOWER(Title)"), "rowc");

  m_table.hasWriteLock = true;
  m_table.fields->DeleteField(m_table.fields->At(kName));
  // An index goes as a whole when one of its fields goes: "both" loses its tree for Number too.
  ASSERT_EQ(m_manager.OnFieldDeleted(u"Title"), S_OK);
  EXPECT_THAT(Files(), UnorderedElementsAre("kvtindexes", "a.atx"));
  // The fields behind the deleted one move up, so A is now at kA - 1, and the position kA belongs
  // to B, which has no index.
  EXPECT_TRUE(m_manager.IsFieldIndexed(kA - 1));
  EXPECT_FALSE(m_manager.IsFieldIndexed(kA));
}

TEST_F(IndexManagerTest, UpgradeReplacesTheOlderGridAndDropsDoubles) {
  m_table.geometry->SetGridSizes(std::vector{10.0});
  m_table.TableSpatialReference()->SetXYDomain(-1000, 1000, -1000, 1000);
  SaveDefinitions({{u"oid", IndexKind::kObjectId, true, {u"OBJECTID"}},
                   {u"oid2", IndexKind::kObjectId, true, {u"OBJECTID"}},
                   {u"old", IndexKind::kOlderGrid, false, {u"Shape"}},
                   {u"old2", IndexKind::kOlderGrid, false, {u"Shape"}},
                   {u"ab", IndexKind::kAttribute, false, {u"A", u"B"}}});
  // Only definitions were saved, so the trees are first built when row changes begin.
  ASSERT_EQ(Insert(1, {0, 0, 1, 1}), S_OK);
  ASSERT_EQ(Insert(2, {50, 50, 51, 51}), S_OK);
  // In cells of 10 the rectangle touches columns 4 and 5. Row 2 lies in column 5 and row 1 in
  // column 0.
  EXPECT_THAT(Candidates({49, 49, 52, 52}), ElementsAre(2));
  ASSERT_TRUE(m_manager.NeedsUpgrade());

  ASSERT_EQ(m_manager.UpgradeIndexes(), S_OK);
  // From here on nothing can be built, so the answers depend on what the upgrade itself left in
  // the files.
  m_table.hasWriteLock = false;
  EXPECT_EQ(m_manager.GetSpatialIndexKind(), 2);
  EXPECT_THAT(Candidates({49, 49, 52, 52}), ElementsAre(2));
  // The first of each pair of doubles stays, and the grid keeps its name although its kind has
  // changed.
  EXPECT_THAT(Describe(IndexManager(&m_table, m_rowFile)),
              ElementsAre("oid:OBJECTID", "old:Shape", "ab:A,B"));
  EXPECT_THAT(Files(), UnorderedElementsAre("kvtindexes", "spx", "ab.atx"));
}

TEST_F(IndexManagerTest, AnOldCatalogueStoresDefinitionsOnlyWhenUpgraded) {
  m_table.version = 2;
  ASSERT_EQ(Create(u"ab", {u"A", u"B"}), S_OK);
  ASSERT_EQ(m_manager.RefreshIndexes(), S_OK);
  // In this version the pair gets one file for each field instead of a common one, and no
  // definition file is written.
  EXPECT_THAT(Files(), UnorderedElementsAre("ab.A.atx", "ab.B.atx"));
  // The definitions are written while the version still reads 2, so they are ready when the
  // version rises and a new manager looks for them.
  ASSERT_EQ(m_manager.RewriteDefinitions(), S_OK);
  m_table.version = 3;
  EXPECT_THAT(Describe(IndexManager(&m_table, m_rowFile)), ElementsAre("ab:A,B"));
}

}  // namespace
}  // namespace tabrinx
