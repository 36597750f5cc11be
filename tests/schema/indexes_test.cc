/*
 * Exercises indexes, index sets and FID sets that are built in memory, with no database behind
 * them. Small builders make the objects, and the tests then read back names, positions or ids.
 * Indexes are compared by value, so a freshly built one serves as the expected result. The id sets
 * carry a cursor of their own, which reading moves, so the order of the checks in those tests
 * matters.
 */
#include <gmock/gmock.h>

#include <vector>

#include "schema/fid_set.h"
#include "schema/index_set.h"
#include "tests/schema/fixtures.h"

namespace tabrinx {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

// Gives the index no name, so that its name is derived from the fields: A and B make VYM_A_B.
InterfacePtr<Index> IndexOn(std::initializer_list<const char16_t*> names) {
  const auto fields = MakeObject<FieldSet>();
  for (const char16_t* name : names) fields->AddField(MakeField(name, qarvFieldTypeInteger));
  InterfacePtr<Index> index = MakeObject<Index>();
  index->putref_Fields(fields);
  return index;
}

InterfacePtr<IndexSet> SetOf(std::initializer_list<InterfacePtr<Index>> indexes) {
  InterfacePtr<IndexSet> set = MakeObject<IndexSet>();
  for (Index* index : indexes) set->AddIndex(index);
  return set;
}

// A getter that fails shows as <failed>, which keeps it apart from an empty name.
std::string NameOf(Index* index) { return TextOf(index, &Index::get_Name); }

TEST(IndexTest, DerivesItsNameUntilItIsNamedOrCopied) {
  // Without a field set there is nothing to derive a name from, while an empty set still gives the
  // bare prefix.
  EXPECT_EQ(NameOf(MakeObject<Index>()), "<failed>");
  EXPECT_EQ(NameOf(IndexOn({})), "VYM_");
  const auto index = IndexOn({u"A", u"B"});
  const auto clone = CloneObject(index.Get());
  // The index derives its name at each reading and so follows the renaming to C. The clone has
  // fields of its own and keeps the name it had when copied, even after its second field becomes
  // D.
  index->Fields()->At(0)->put_Name(u"C");
  clone->Fields()->At(1)->put_Name(u"D");
  EXPECT_EQ(NameOf(index), "VYM_C_B");
  EXPECT_EQ(NameOf(clone), "VYM_A_B");
  // A null name counts as a given one: it reads as empty and ends the derivation.
  index->put_Name(nullptr);
  EXPECT_EQ(NameOf(index), "");
}

TEST(IndexTest, IsComparedByNameFieldsAndFlags) {
  const auto index = IndexOn({u"A"});
  // VARIANT_TRUE is -1, and a flag set to 1 leaves the index equal to one whose flag was not
  // touched. The name vym_a likewise equals the derived VYM_A, as case is ignored.
  index->put_IsUnique(1);
  index->put_Name(u"vym_a");
  EXPECT_TRUE(AreEqual(index, IndexOn({u"A"})));
  for (const auto put : {&Index::put_IsUnique, &Index::put_IsAscending}) {
    // Unique becomes true or ascending becomes false, each the opposite of a new index, so that a
    // single flag makes the difference.
    const auto changed = IndexOn({u"A"});
    (changed->*put)(ToVariantBool(put == &Index::put_IsUnique));
    EXPECT_FALSE(AreEqual(index, changed));
    EXPECT_TRUE(AreEqual(changed, CloneObject(changed.Get())));
  }
  // The fields are compared in depth: a changed length is enough, though the names still agree.
  index->Fields()->At(0)->put_Length(2);
  EXPECT_FALSE(AreEqual(index, IndexOn({u"A"})));

  // Assigning from an index that has neither name nor fields keeps the present ones.
  EXPECT_EQ(index->Assign(MakeObject<Index>()), S_OK);
  EXPECT_EQ(NameOf(index), "vym_a");
  EXPECT_NE(index->Fields(), nullptr);
}

TEST(IndexSetTest, EnumeratesTheIndexesOfAFieldLastFirst) {
  auto set = SetOf({IndexOn({u"A"}), IndexOn({u"B"}), IndexOn({u"D", u"A"})});
  InterfacePtr<IEnumIndex> found, none;
  ASSERT_EQ(set->FindIndexesByFieldName(u"a", &found), S_OK);
  // An index without fields makes a new search fail, but the enumerator already handed out keeps
  // its findings, even once the set is released.
  set->AddIndex(MakeObject<Index>());
  EXPECT_EQ(set->FindIndexesByFieldName(u"a", &none), E_FAIL);
  set = nullptr;

  // Reset runs after each pass, so the second pass must give the same names again.
  for (int pass = 0; pass < 2; ++pass, found->Reset()) {
    std::vector<std::string> names;
    for (InterfacePtr<IIndex> index; found->Next(&index) == S_OK;) {
      names.push_back(NameOf(Index::From(index)));
    }
    EXPECT_THAT(names, ElementsAre("VYM_D_A", "VYM_A"));
  }
}

TEST(IndexSetTest, PassesOverEmptyPositionsAndNamelessIndexes) {
  const auto set = MakeObject<IndexSet>();
  // Position 0 stays empty, 1 gets an index without a name, and 2 gets VYM_A_B. The search must
  // pass the first two to answer 2, and an empty name must not match position 1.
  set->put_IndexCount(3);
  set->putref_Index(1, MakeObject<Index>());
  set->putref_Index(2, IndexOn({u"A", u"B"}));
  EXPECT_EQ(set->put_IndexCount(-1), E_INVALIDARG);
  InterfacePtr<IIndex> index;
  EXPECT_EQ(set->get_Index(0, &index), E_FAIL);
  EXPECT_EQ(set->Find(u"vym_a_b"), 2);
  EXPECT_EQ(set->Find(u""), kNoPosition);
  EXPECT_EQ(set->Assign(set), S_OK);

  const auto clone = CloneObject(set.Get());
  EXPECT_TRUE(AreEqual(set, clone));
  EXPECT_EQ(clone->At(0), nullptr);
  // The clone holds copies of the indexes, not the same objects, and keeps the empty position.
  EXPECT_NE(clone->At(2), set->At(2));
  EXPECT_EQ(set->IsDirty(), S_FALSE);
}

TEST(IndexSetTest, DeletesTheFirstEqualIndex) {
  const auto a = IndexOn({u"A"}), b = IndexOn({u"B"});
  const auto set = SetOf({a, b, a});
  EXPECT_EQ(set->DeleteIndex(IndexOn({u"C"})), E_FAIL);
  // The argument is matched by value, here with a lower-case field name. Of a, b, a the first
  // goes, which leaves b, a; the comparison of sets heeds that order.
  EXPECT_EQ(set->DeleteIndex(IndexOn({u"a"})), S_OK);
  EXPECT_TRUE(AreEqual(set, SetOf({b, a})));
  EXPECT_FALSE(AreEqual(set, SetOf({a, b})));
}

InterfacePtr<FIDSet> IdSet(std::initializer_list<int32_t> ids) {
  InterfacePtr<FIDSet> set = MakeObject<FIDSet>();
  for (const int32_t id : ids) set->Add(id);
  return set;
}

// The ids from the cursor's position on.
template <class Cursor>
std::vector<int32_t> Rest(const InterfacePtr<Cursor>& cursor) {
  // Reading uses up the cursor, so a second call gives nothing until it is moved back. At the end
  // Next stores -1 in the id.
  std::vector<int32_t> ids;
  int32_t id = 0;
  while (cursor->Next(&id) == S_OK) ids.push_back(id);
  EXPECT_EQ(id, -1);
  return ids;
}

TEST(FIDSetTest, HoldsEachIdOnceAndNoNegativeOne) {
  const auto set = IdSet({});
  // Drops earlier records, since the helper reports a code only when there is exactly one.
  TakeRecordedError();
  EXPECT_EQ(set->Add(-1), kErrNegativeFid);
  EXPECT_EQ(TakeRecordedError(), kErrNegativeFid);
  EXPECT_EQ(set->IsDirty(), S_FALSE);
  EXPECT_EQ(set->Add(5), S_OK);
  EXPECT_EQ(set->Add(5), S_FALSE);
  EXPECT_EQ(set->IsDirty(), S_OK);
  EXPECT_EQ(set->Count(), 1);
  EXPECT_EQ(set->Delete(-3), S_FALSE);
  EXPECT_EQ(set->Delete(5), S_OK);
  EXPECT_FALSE(set->Contains(5));
}

TEST(FIDSetTest, CursorsAreIndependentAndSeeChangesAhead) {
  auto set = IdSet({9, 2, 70000, INT32_MAX});
  InterfacePtr<IEnumIDs> ids;
  set->get_IdEnumerator(&ids);
  int32_t id = 0;
  // This takes 2, the lowest id. The 0 added next lies behind the cursor and is missed, while 3
  // lies ahead and is found. The separate enumerator has not moved yet, so it gives 0 as well, and
  // it outlives the set.
  set->Next(&id);
  set->Add(0);
  set->Add(3);
  set->Delete(9);
  EXPECT_THAT(Rest(set), ElementsAre(3, 70000, INT32_MAX));
  EXPECT_THAT(Rest(set), IsEmpty());
  set = nullptr;
  EXPECT_THAT(Rest(ids), ElementsAre(0, 2, 3, 70000, INT32_MAX));
}

TEST(FIDSetTest, SetOperationsLeaveTheirOperandsAlone) {
  const std::pair<decltype(&FIDSet::Union), std::vector<int32_t>> cases[] = {
      {&FIDSet::Union, {1, 2, 3, 4}},
      {&FIDSet::Intersect, {2, 3}},
      {&FIDSet::Difference, {1}},
      {&FIDSet::SymmetricDifference, {1, 4}}};
  for (const auto& [operation, expected] : cases) {
    const auto left = IdSet({1, 2, 3}), right = IdSet({2, 3, 4});
    InterfacePtr<IFIDSet> result;
    EXPECT_EQ((left->*operation)(nullptr, &result), E_POINTER);
    ASSERT_EQ((left->*operation)(right, &result), S_OK);
    EXPECT_EQ(Rest(result), expected);
    // Full lists here also show that the operation left the cursors of both operands at the start.
    EXPECT_THAT(Rest(left), ElementsAre(1, 2, 3));
    EXPECT_THAT(Rest(right), ElementsAre(2, 3, 4));
  }
}

TEST(FIDSetTest, CopyingAndComparingMoveTheCursor) {
  const auto set = IdSet({1, 2, 5});
  EXPECT_THAT(Rest(CloneObject(set.Get())), ElementsAre(1, 2, 5));
  // Cloning ran the source's cursor to its end, though nothing else has read the set.
  EXPECT_THAT(Rest(set), IsEmpty());

  VARIANT_BOOL equal = VARIANT_TRUE;
  // The comparison starts from the first id and stops at the first difference, 2 against 3, so
  // just 5 is left to read.
  EXPECT_EQ(set->IsEqual(IdSet({1, 3, 5}), &equal), S_OK);
  EXPECT_EQ(equal, VARIANT_FALSE);
  EXPECT_THAT(Rest(set), ElementsAre(5));
  EXPECT_FALSE(AreEqual(set, IdSet({1, 2, 5, 6})));

  EXPECT_EQ(set->Assign(MakeObject<Index>()), E_INVALIDARG);
  EXPECT_EQ(set->Assign(set), S_OK);
  EXPECT_TRUE(AreEqual(set, IdSet({1, 2, 5})));
}

}  // namespace
}  // namespace tabrinx
