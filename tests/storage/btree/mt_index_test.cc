/*
 * Exercises an index file that maps keys to row ids, both through its calls and through the bytes
 * it leaves on disk. A tree is filled in bulk between PrepareBuild and FinishBuild, or changed in
 * place by InsertKey and DeleteKey, which take effect for others only after Commit. Contents are
 * compared with a multimap, and the structure by Validate, whose debug output is captured. Other
 * tests cut short, overwrite or fill up the file, and expect an error in place of wrong answers. A
 * second object on the same file needs Refresh to see changes.
 */
#include "storage/btree/mt_index.h"

#include <gmock/gmock.h>

#include <map>
#include <random>

#include "platform/debug_output.h"
#include "platform/little_endian.h"
#include "system/result_codes.h"
#include "tests/support/file_bytes.h"
#include "tests/support/scratch_folder.h"

namespace tabrinx {
namespace {

using Bytes = std::vector<uint8_t>;
using Ids = std::vector<uint32_t>;
using Model = std::multimap<int32_t, uint32_t>;
using ::testing::ElementsAre;
using ::testing::HasSubstr;

constexpr size_t kPage = 4096;
// The trailer follows the last node: a two-byte key format and five four-byte words. The tests use
// the third as the key count, the fourth as the first free node and the last as the mark of a
// committed file.
constexpr size_t kTrailer = 22;
const MTKeyFormat kLongKeys(mtTypeLong);

// A node is 12 bytes of header followed by an id and a key of four bytes for each entry, so 4 keys
// give 44 bytes. Tiny nodes make a few hundred entries produce a deep tree.
MTPageOptions SmallPages(uint32_t maxKeys, size_t cachedPages = 8) {
  return {12 + 8 * maxKeys, cachedPages};
}

// Encodes a value for the given format. A failure is only recorded, since a function with a result
// cannot use ASSERT, and the caller then gets a zeroed key.
MTKey Key(const MTKeyFormat& format, const Variant& value) {
  MTKey key{};
  EXPECT_EQ(format.Encode(value, &key), S_OK);
  return key;
}
MTKey Key(int32_t value) { return Key(kLongKeys, Variant(value)); }

Ids Words(const Bytes& bytes, size_t offset, size_t count) {
  Ids words;
  for (size_t i = 0; i < count; ++i) {
    // The bounds check is made on the last byte of the word and the pointer then goes back to its
    // first, so a word that sticks out of the file throws.
    words.push_back(LoadLittleEndian<uint32_t>(&bytes.at(offset + 4 * i + 3) - 3));
  }
  return words;
}

// Gathers the matching ids in the order of delivery. Returning S_OK from the callback lets the
// search go on.
HRESULT Find(MTIndexNG& tree, SqlSearchOperator relation, const std::vector<Variant>& values,
             Ids* ids) {
  ids->clear();
  return tree.Search(relation, values, 0, [&](uint32_t id) {
    ids->push_back(id);
    return S_OK;
  });
}

// The default bounds lie outside the range of a 32-bit integer, so they take in any long key.
Ids IdsBetween(MTIndexNG& tree, double low = -1e10, double high = 1e10) {
  Ids ids;
  EXPECT_EQ(Find(tree, SEARCH_BETWEEN, {Variant(low), Variant(high)}, &ids), S_OK);
  return ids;
}

Ids IdsBetween(const Model& model, int32_t low = INT32_MIN, int32_t high = INT32_MAX) {
  std::vector<std::pair<int32_t, uint32_t>> pairs(model.lower_bound(low), model.upper_bound(high));
  // A multimap keeps equal keys in the order of insertion, while the tree orders them by id, so
  // the pairs are sorted before the comparison.
  std::ranges::sort(pairs);
  Ids ids;
  for (const auto& [key, id] : pairs) ids.push_back(id);
  return ids;
}

// Replaces the tree's contents by a bulk load. The pairs arrive in descending order, which leaves
// the sorting to FinishBuild. A failed ASSERT leaves only this helper, not the calling test.
void Load(MTIndexNG& tree, const Model& model) {
  ASSERT_EQ(tree.PrepareBuild(), S_OK);
  for (auto pair = model.rbegin(); pair != model.rend(); ++pair) {
    ASSERT_EQ(tree.InsertKey(Key(pair->first), pair->second), S_OK);
  }
  ASSERT_EQ(tree.FinishBuild(), S_OK);
}

Model Ascending(int32_t count, int32_t idsPerKey = 1) {
  Model model;
  // Integer division groups the ids: with 9 per key, ids 1 to 8 get key 0 and ids 9 to 17 get key
  // 1.
  for (int32_t id = 1; id <= count; ++id) model.emplace(id / idsPerKey, id);
  return model;
}

// What Validate has to say; nothing for a sound tree.
std::string Complaints(MTIndexNG& tree) {
  // Static, so that the lambda can append to it without capturing anything.
  static std::string output;
  output.clear();
  const DebugSink before = SetDebugSink([](std::string_view text) { output += text; });
  const bool valid = tree.Validate();
  SetDebugSink(before);
  // A valid tree that printed warnings still returns them. An invalid one that printed nothing
  // never got as far as the checks, hence the substitute text.
  return valid || !output.empty() ? output : "cannot be opened";
}

class MTIndexTest : public ::testing::Test {
 protected:
  // Overwrites one word of the file. A negative offset counts from the end, which reaches the
  // trailer whatever the number of nodes.
  void Patch(ptrdiff_t offset, uint32_t word) {
    Bytes bytes = LoadFile(m_file);
    StoreLittleEndian<uint32_t>(&bytes.at(offset < 0 ? bytes.size() + offset : offset), word);
    SaveFile(m_file, bytes);
  }

  // Must stay ahead of the two paths, because members are initialised in the order of declaration
  // and both ask the folder for a name.
  ScratchFolder m_folder;
  const std::u16string m_path = m_folder.Wide("a.atx");
  const std::string m_file = m_folder.Narrow("a.atx");
};

TEST_F(MTIndexTest, EmptyTreeIsOneZeroPageAndTheTrailer) {
  MTIndexNG tree(m_path, MTKeyFormat(mtTypeWChar, 100));
  ASSERT_EQ(tree.PrepareBuild(), S_OK);
  ASSERT_EQ(tree.FinishBuild(), S_OK);
  const Bytes bytes = LoadFile(m_file);
  ASSERT_EQ(bytes.size(), 4118u);
  EXPECT_EQ(std::count(bytes.begin(), bytes.begin() + kPage, 0), 4096);
  EXPECT_EQ(LoadLittleEndian<uint16_t>(&bytes[kPage]), 8192 + 160);
  EXPECT_THAT(Words(bytes, kPage + 2, 5), ElementsAre(1, 1, 0, 0, 1));
}

// A page has room for (4096 - 12) / 8 = 510 entries. Loading 511 thus fills one leaf, puts the
// last entry in a second and adds a root, whereas inserting the 511th into a full root shares the
// entries out as 255 and 256.
TEST_F(MTIndexTest, LoadFillsTheLeavesAndInsertionHalvesTheRoot) {
  // Keys start behind the header and the room for 510 ids, also in nodes that are not full.
  constexpr size_t kKeys = 12 + 4 * 510;
  MTIndexNG tree(m_path, kLongKeys);
  Load(tree, Ascending(511));
  Bytes bytes = LoadFile(m_file);
  ASSERT_EQ(bytes.size(), 3 * kPage + kTrailer);
  // The root has no next node and one key, and its children are nodes 2 and 3.
  EXPECT_THAT(Words(bytes, 0, 5), ElementsAre(0, 1, 2, 3, 0));
  // The separating key equals the highest key of the left child.
  EXPECT_THAT(Words(bytes, kKeys, 2), ElementsAre(510, 0));
  // A leaf links to the next one, here node 3, then gives its count; its ids start at the fourth
  // word.
  EXPECT_THAT(Words(bytes, kPage, 4), ElementsAre(3, 510, 0, 1));
  EXPECT_THAT(Words(bytes, 2 * kPage, 5), ElementsAre(0, 1, 0, 511, 0));
  EXPECT_THAT(Words(bytes, 3 * kPage + 2, 5), ElementsAre(1, 2, 511, 0, 1));

  Load(tree, Ascending(510));
  EXPECT_EQ(LoadFile(m_file).size(), kPage + kTrailer);
  ASSERT_EQ(tree.InsertKey(Key(511), 511), S_OK);
  ASSERT_EQ(tree.Commit(), S_OK);
  bytes = LoadFile(m_file);
  EXPECT_THAT(Words(bytes, 0, 5), ElementsAre(0, 1, 2, 3, 0));
  EXPECT_THAT(Words(bytes, kPage, 2), ElementsAre(3, 255));
  // The 255th key is the last of this leaf, and the entry behind it reads zero although 510 keys
  // stood here before the split.
  EXPECT_THAT(Words(bytes, kPage + kKeys + 4 * 254, 2), ElementsAre(255, 0));
  EXPECT_THAT(Words(bytes, 2 * kPage, 2), ElementsAre(0, 256));

  // The last leaf fills and splits in three with its neighbour; then the first one has a brother
  // with room, and no further node is needed.
  for (int32_t id = 512; id <= 766; ++id) ASSERT_EQ(tree.InsertKey(Key(id), id), S_OK);
  // Key 0 sorts before the others, so these 300 ids go to the first leaf. After the split in three
  // it holds roughly a third of 766 entries, and adding 300 goes past 510, so some have to move
  // over.
  for (int32_t id = 1000; id < 1300; ++id) ASSERT_EQ(tree.InsertKey(Key(0), id), S_OK);
  ASSERT_EQ(tree.Commit(), S_OK);
  EXPECT_EQ(LoadFile(m_file).size(), 4 * kPage + kTrailer);
}

// Few distinct keys give long runs of equal ones, where only the id tells entries apart; with
// distinctKeys at 1 this holds for the whole tree.
struct Workload {
  uint32_t maxKeys;
  int32_t distinctKeys;
};

class MTIndexModelTest : public MTIndexTest, public ::testing::WithParamInterface<Workload> {};

// Grows and shrinks a tree whose cache is far too small, with equal keys spanning many parents.
TEST_P(MTIndexModelTest, AgreesWithAMultimap) {
  const auto [maxKeys, distinctKeys] = GetParam();
  // The seed comes from the parameters, so a failing workload repeats exactly.
  std::mt19937 random(maxKeys * 1000 + distinctKeys);
  MTIndexNG tree(m_path, kLongKeys, SmallPages(maxKeys));
  Model model;
  for (uint32_t id = 1; id <= 200; ++id) model.emplace(random() % distinctKeys, id);
  Load(tree, model);

  for (int step = 0; step < 9000; ++step) {
    // Phases of 1500 steps alternate. Steps 0 to 1499 insert with a chance of 8 in 10, steps 1500
    // to 2999 with 1 in 10.
    const bool growing = step / 1500 % 2 == 0;
    int32_t key = random() % distinctKeys;
    uint32_t id = 1 + random() % 2000;
    const bool inserts = random() % 10 < (growing ? 8u : 1u);
    // Most deletions aim at a pair that exists. The remaining ones take a random pair, which may
    // be absent, so deleting nothing is tried as well.
    if (!inserts && !model.empty() && random() % 16 != 0) {
      // Half of the picks are the first or the last entry, which keeps the edges of the tree busy.
      // The last index needs a model that is not empty, as the condition above makes certain.
      const size_t ends[] = {0, model.size() - 1, random() % model.size(), random() % model.size()};
      std::tie(key, id) = *std::next(model.begin(), ends[random() % 4]);
    }
    const auto [first, last] = model.equal_range(key);
    const auto found =
        std::find_if(first, last, [&](const auto& pair) { return pair.second == id; });
    if (inserts) {
      // Inserting a pair that is already there reports S_FALSE and must leave the tree as it was.
      ASSERT_EQ(tree.InsertKey(Key(key), id), found == last ? S_OK : S_FALSE) << step;
      if (found == last) model.emplace(key, id);
    } else {
      // Deletion reports S_OK whether or not the pair existed, unlike insertion.
      ASSERT_EQ(tree.DeleteKey(Key(key), id), S_OK) << step;
      if (found != last) model.erase(found);
    }

    if (step % 60 != 0) continue;
    ASSERT_EQ(tree.Commit(), S_OK);
    // Closing makes the checks that follow read the committed file again.
    tree.Close();
    ASSERT_EQ(Complaints(tree), "") << step;
    ASSERT_EQ(IdsBetween(tree), IdsBetween(model)) << step;
    ASSERT_EQ(IdsBetween(tree, key, key + 1), IdsBetween(model, key, key + 1)) << step;
    uint32_t count = 0;
    ASSERT_EQ(tree.GetKeyCount(&count), S_OK);
    ASSERT_EQ(count, model.size());
    Variant low, high;
    ASSERT_EQ(tree.GetMinValue(&low), model.empty() ? S_FALSE : S_OK);
    ASSERT_EQ(tree.GetMaxValue(&high), model.empty() ? S_FALSE : S_OK);
    // The lines below use the first and last element of the model, which an empty one does not
    // have.
    if (model.empty()) continue;
    ASSERT_EQ(low.ToInt32(), model.begin()->first);
    ASSERT_EQ(high.ToInt32(), model.rbegin()->first);
  }
}

INSTANTIATE_TEST_SUITE_P(Workloads, MTIndexModelTest,
                         ::testing::Values(Workload{4, 1}, Workload{4, 3}, Workload{4, 5000},
                                           Workload{5, 3}, Workload{5, 40}, Workload{6, 3},
                                           Workload{24, 10}));

// Fills and empties the tree three times. The file may grow in the first round only, since later
// rounds have to take their nodes from the free ones.
TEST_F(MTIndexTest, FreedNodesAreUsedAgain) {
  MTIndexNG tree(m_path, kLongKeys, SmallPages(4));
  Load(tree, {});
  size_t firstSize = 0;
  for (int round = 0; round < 3; ++round) {
    for (int32_t id = 1; id <= 300; ++id) ASSERT_EQ(tree.InsertKey(Key(id % 7), id), S_OK);
    for (int32_t id = 1; id <= 300; ++id) ASSERT_EQ(tree.DeleteKey(Key(id % 7), id), S_OK);
    ASSERT_EQ(tree.Commit(), S_OK);
    const Bytes bytes = LoadFile(m_file);
    if (round == 0) firstSize = bytes.size();
    EXPECT_EQ(bytes.size(), firstSize);
    // The second and third words of the trailer: one level and no keys.
    EXPECT_THAT(Words(bytes, bytes.size() - 16, 2), ElementsAre(1, 0));
  }
}

TEST_F(MTIndexTest, LoadMergesWithTheFileAndRefusesOtherWorkMeanwhile) {
  MTIndexNG tree(m_path, kLongKeys, SmallPages(4));
  Model model = Ascending(100, 9);
  Load(tree, model);
  // From here to FinishBuild insertions go to the load, while deletion and search are turned away
  // with E_UNEXPECTED.
  ASSERT_EQ(tree.PrepareBuild(), S_OK);
  ASSERT_EQ(tree.InsertKey(Key(5), 1000), S_OK);
  model.emplace(5, 1000);
  Ids ids;
  EXPECT_EQ(tree.DeleteKey(Key(0), 1), E_UNEXPECTED);
  EXPECT_EQ(Find(tree, SEARCH_EQ, {Variant(5.0)}, &ids), E_UNEXPECTED);
  // With mergeExisting the new pair joins the 100 in the file; without it the load would replace
  // them, as Load relies on.
  ASSERT_EQ(tree.FinishBuild(/*mergeExisting=*/true), S_OK);
  EXPECT_EQ(IdsBetween(tree), IdsBetween(model));
}

// Bulk loading sorts and insertion searches, so both must order texts by the same rule. If they
// differed, inserting a loaded pair again would miss it and return S_OK.
TEST_F(MTIndexTest, LoadAndInsertionOrderTextsAlike) {
  const std::u16string texts[] = {u"ab", u"ab ", u"ab\t", u"ab c", u"AB",
                                  u"aB", u"",    u"\x01", u"b"};
  for (const MTKeyType type : {mtTypeChar, mtTypeWChar}) {
    const MTKeyFormat format(type, 20);
    // A wide key of 20 characters takes 40 bytes and its id 4, so a node holds four of them.
    MTIndexNG tree(m_path, format, {12 + 44 * 4, 8});
    ASSERT_EQ(tree.PrepareBuild(), S_OK);
    const auto keyOf = [&](uint32_t id) { return Key(format, Variant(texts[id % 9].c_str())); };
    for (uint32_t id = 1; id <= 90; ++id) ASSERT_EQ(tree.InsertKey(keyOf(id), id), S_OK);
    ASSERT_EQ(tree.FinishBuild(), S_OK);
    EXPECT_EQ(Complaints(tree), "");
    Ids ids;
    ASSERT_EQ(Find(tree, SEARCH_EQ, {Variant(u"ab  ")}, &ids), S_OK);
    // Ten ids share each text. Trailing blanks do not count, so "ab" and "ab " give 20; for
    // mtTypeChar case does not count either, which adds AB and aB.
    EXPECT_EQ(ids.size(), type == mtTypeChar ? 40u : 20u);
    for (uint32_t id = 1; id <= 90; ++id) ASSERT_EQ(tree.InsertKey(keyOf(id), id), S_FALSE);
  }
}

TEST_F(MTIndexTest, NobodyAcceptsAFileBetweenTheFirstChangeAndCommit) {
  // With four cached pages the writer has to write changed nodes out long before Commit, so the
  // file on disk really is half-changed.
  const MTPageOptions options = SmallPages(4, 4);
  MTIndexNG writer(m_path, kLongKeys, options);
  MTIndexNG reader(m_path, kLongKeys, options);
  Load(writer, {});
  for (int32_t id = 1; id <= 200; ++id) {
    ASSERT_EQ(writer.InsertKey(Key(id), id), S_OK);
    // Refresh makes the reader look at the file again, so that Open judges its present state.
    reader.Refresh();
    ASSERT_EQ(reader.Open(), E_FAIL) << id;
  }
  // At four keys per leaf, 200 keys need 50 leaves, and the inner nodes come on top.
  EXPECT_GT(LoadFile(m_file).size(), 50 * options.nodeSize);  // The file did grow meanwhile.
  ASSERT_EQ(writer.Commit(), S_OK);
  EXPECT_EQ(IdsBetween(reader).size(), 200u);

  ASSERT_EQ(writer.DeleteKey(Key(1), 1), S_OK);
  // Closing without Commit leaves the file marked as unfinished, and even the writer cannot open
  // it again.
  writer.Close();
  EXPECT_EQ(writer.Open(), E_FAIL);
}

// Covers a change made within the same file and a bulk load that replaces the contents; the reader
// needs Refresh after both.
TEST_F(MTIndexTest, RefreshSeesChangesAndReplacements) {
  MTIndexNG writer(m_path, kLongKeys);
  MTIndexNG reader(m_path, kLongKeys);
  Load(writer, Ascending(1));
  EXPECT_THAT(IdsBetween(reader), ElementsAre(1));
  ASSERT_EQ(writer.InsertKey(Key(2), 2), S_OK);
  ASSERT_EQ(writer.Commit(), S_OK);
  reader.Refresh();
  EXPECT_THAT(IdsBetween(reader), ElementsAre(1, 2));
  Load(writer, {{7, 7}});
  reader.Refresh();
  EXPECT_THAT(IdsBetween(reader), ElementsAre(7));
}

TEST_F(MTIndexTest, FullDiskLeavesTheOldFileOrARefusedOne) {
  MTIndexNG tree(m_path, kLongKeys);
  Load(tree, Ascending(510));
  {
    // Two pages are too few for either attempt: 2000 keys need four leaves and a root, and the
    // split of a full root needs three pages. The limit ends with the block.
    const FileSizeLimit limit(2 * kPage);
    ASSERT_EQ(tree.PrepareBuild(), S_OK);
    for (int32_t id = 1; id <= 2000; ++id) ASSERT_EQ(tree.InsertKey(Key(id), id), S_OK);
    EXPECT_TRUE(FAILED(tree.FinishBuild()));
    // The failed load wrote to a separate file, so the 510 old entries can still be read.
    EXPECT_EQ(IdsBetween(tree).size(), 510u);
    EXPECT_FALSE(std::filesystem::exists(m_file + ".new"));

    // The insertion itself succeeds; the lack of room is reported by Commit.
    ASSERT_EQ(tree.InsertKey(Key(511), 511), S_OK);
    EXPECT_TRUE(FAILED(tree.Commit()));
  }
  EXPECT_TRUE(FAILED(tree.Open()));
}

TEST_F(MTIndexTest, SenselessTrailersAreRefused) {
  // Negative offsets address the trailer. A patch at -22 covers the two-byte format and half of
  // the next word, and the 0x10000 keeps that half at its regular 1, so the format alone is wrong.
  const struct {
    ptrdiff_t offset;
    uint32_t word;
    HRESULT result;
  } kCases[] = {
      {-4, 0, S_OK},
      {-4, 2, E_FAIL},
      {-20, 2, E_UNEXPECTED},
      {-16, 21, E_UNEXPECTED},
      {-16, 0, E_UNEXPECTED},
      {-22, 0x10000 | 0x4003, E_UNEXPECTED},  // integers of three bytes
      {-22, 0x10000 | 0x6004, E_UNEXPECTED},  // floats
      {-22, 0x10000 | 0xC004, E_UNEXPECTED},
  };
  MTIndexNG tree(m_path, kLongKeys);
  EXPECT_EQ(tree.Open(), kErrFileNotFound);
  for (const auto& [offset, word, result] : kCases) {
    Load(tree, Ascending(3));
    Patch(offset, word);
    EXPECT_EQ(tree.Open(), result) << offset << ' ' << word;
  }
}

TEST_F(MTIndexTest, ValidateNamesWhatIsWrong) {
  // Eleven pairs make the root and the leaves 2, 3 and 4; keys begin at 28.
  constexpr ptrdiff_t kNode = 44;
  // The leaves hold keys 1 to 4, 5 to 8 and 9 to 11, so the root's keys are 4 at offset 28 and 8
  // at 32. Writing 3 at 28 puts node 2's highest key, 4, above its separator; writing 5 puts it
  // below.
  const struct {
    ptrdiff_t offset;
    uint32_t word;
    const char* complaint;
  } kCases[] = {
      {kNode + 28, 9, "Error: Disorder in leaf node 2.\n"},
      {kNode + 4, 1, "Warning: Underflow in node 2.\n"},
      {kNode, 4, "Error: Missing child 4 in internal node 1."},
      {12, 77, "Error: Invalid index value 77 in internal node 1.\n"},
      {28, 3, "Error: High key of node 2 is greater than matching key in parent 1.\n"},
      {28, 5, "Warning: High key of node 2 is less than matching key in parent 1.\n"},
      {32, 2, "Error: Disorder in internal node 1.\n"},
      {-8, 4, "Free node 4 not empty!\nFree node 4 is an active node!\n"},
  };
  MTIndexNG tree(m_path, kLongKeys, SmallPages(4));
  for (const auto& [offset, word, complaint] : kCases) {
    Load(tree, Ascending(11));
    Patch(offset, word);
    // Only part of the output is compared, since one damaged word can draw more than one
    // complaint.
    EXPECT_THAT(Complaints(tree), HasSubstr(complaint));
  }
  // A bulk load keeps both copies of a repeated pair, so Validate has to report them; InsertKey
  // would have returned S_FALSE for the second.
  Load(tree, {{1, 8}, {1, 8}});
  EXPECT_EQ(Complaints(tree), "Error: Duplicate ID 8 in in leaf node 1.\n");
}

// Passes by ending, and under the sanitizers by staying inside its pages.
TEST_F(MTIndexTest, DamagedFilesFailCleanly) {
  const MTPageOptions options = SmallPages(4);
  MTIndexNG tree(m_path, kLongKeys, options);
  Load(tree, Ascending(90, 5));
  for (int32_t id = 20; id < 45; ++id) ASSERT_EQ(tree.DeleteKey(Key(id / 5), id), S_OK);
  ASSERT_EQ(tree.Commit(), S_OK);
  const Bytes sound = LoadFile(m_file);
  // The trailer is shorter than a node, so the division drops it and leaves the number of nodes.
  const uint32_t nodes = sound.size() / options.nodeSize;

  // A file cut at any length short of the full one must be found invalid, the empty file included.
  for (size_t size = 0; size < sound.size(); ++size) {
    tree.Close();
    SaveFile(m_file, Bytes(sound.begin(), sound.begin() + size));
    EXPECT_FALSE(tree.Validate()) << size;
  }

  std::mt19937 random(1);
  int failures = 0;
  for (int round = 0; round < 10000; ++round) {
    Bytes bytes = sound;
    for (int damages = 1 + random() % 3; damages > 0; --damages) {
      // Mostly numbers that pass for links and counts, and often in the trailer.
      const size_t offset = random() % 16 == 0 ? sound.size() - 4 * (1 + random() % 5)
                                               : 4 * (random() % (sound.size() / 4));
      // The ranges give small counts, node numbers up to just past the last node, and nearly any
      // value.
      const uint32_t ranges[] = {5, nodes + 2, nodes + 2, UINT32_MAX};
      StoreLittleEndian<uint32_t>(&bytes[offset], random() % ranges[random() % 4]);
    }
    tree.Close();
    SaveFile(m_file, bytes);
    if (round % 4 == 0) tree.Validate();
    Ids ids;
    Variant value;
    Find(tree, SEARCH_NE, {Variant(3.0)}, &ids);
    tree.GetMaxValue(&value);
    HRESULT result = S_OK;
    for (int32_t step = 0, id = random() % 90; step < 12 && SUCCEEDED(result); ++step, ++id) {
      result = round % 2 ? tree.DeleteKey(Key(id / 5), id) : tree.InsertKey(Key(id / 5), id + 100);
    }
    // The damage may lie where these calls do not look, so a round without an error is no failure
    // of the test.
    if (SUCCEEDED(result)) continue;
    ++failures;
    ASSERT_TRUE(FAILED(tree.Open())) << "a failed change must leave the file refused";
  }
  // Makes sure that the assertion above was reached often enough to mean something.
  EXPECT_GT(failures, 500);
}

TEST_F(MTIndexTest, ReplayOfATraceMakesTheSameFile) {
  const MTKeyFormat format(mtTypeWChar, 10);
  MTIndexNG tree(m_path, format);
  tree.SetTrace(true);
  ASSERT_EQ(tree.PrepareBuild(), S_OK);
  ASSERT_EQ(tree.InsertKey(Key(format, Variant(u"b,c")), 1), S_OK);
  ASSERT_EQ(tree.InsertKey(Key(format, Variant(u"a")), 2), S_OK);
  ASSERT_EQ(tree.FinishBuild(), S_OK);
  ASSERT_EQ(tree.InsertKey(Key(format, Variant(u"é")), 3), S_OK);
  ASSERT_EQ(tree.DeleteKey(Key(format, Variant(u"a")), 2), S_OK);
  ASSERT_EQ(tree.Commit(), S_OK);
  const Bytes trace = LoadFile(m_file + ".trace");
  // A line holds the operation, the key and the id. The key is written as it is, so in B,b,c,1 the
  // id has to be found after the last comma.
  EXPECT_EQ(std::string(trace.begin(), trace.end()), "B,b,c,1\nB,a,2\nI,é,3\nD,a,2\n");

  MTIndexNG copy(m_folder.Wide("b.atx"), format);
  ASSERT_EQ(copy.ReplayTrace(m_path + u".trace"), S_OK);
  // The trace has no line for a commit, so the replayed changes need one here.
  ASSERT_EQ(copy.Commit(), S_OK);
  EXPECT_EQ(LoadFile(m_folder.Narrow("b.atx")), LoadFile(m_file));

  EXPECT_EQ(copy.ReplayTrace(m_folder.Wide("missing")), E_FAIL);
  // X is none of the operations in a trace, which gives a different error from a missing file.
  SaveFile(m_folder.Narrow("bad"), {'X', ',', 'a', ',', '1'});
  EXPECT_EQ(copy.ReplayTrace(m_folder.Wide("bad")), E_UNEXPECTED);
}

}  // namespace
}  // namespace tabrinx
