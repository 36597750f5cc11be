/*
 * Tests an ExtendedCatalog in a scratch folder together with its tables of items, relationships
 * and their types. Each test of the fixture starts from a newly created workspace; most go through
 * the two managers and check the outcome with their finders or by reading the raw rows. Several
 * reopen the catalog first, so that what they compare comes from the files and not from the old
 * object. A new workspace already holds two items, the root folder and the workspace itself, so
 * added items get object ids from 3 on.
 */
#include "catalog/datasets/extended_catalog.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <libxml/encoding.h>

#include <map>

#include "catalog/items/item_types.h"
#include "catalog/system_names.h"
#include "catalog/tables/row_search.h"
#include "catalog/tables/table_use.h"
#include "system/objects/error_manager.h"
#include "system/result_codes.h"
#include "system/text/bstr.h"
#include "tests/support/scratch_folder.h"
#include "tests/support/test_shape.h"
#include "xml/stored_definition.h"

namespace tabrinx {
namespace {

using ::testing::ElementsAre;
using ::testing::IsEmpty;

// A row as texts by field name; a null value is absent.
using TextRow = std::map<std::string, std::string>;

std::string DefinitionOf(const CatalogItem& item) {
  std::string xml;
  EXPECT_EQ(ByteVariantToXmlString(item.definition, &xml), S_OK);
  return xml;
}

class ExtendedCatalogTest : public ::testing::Test {
 protected:
  void SetUp() override { ASSERT_EQ(m_catalog->Create(), S_OK); }

  // The assignment destroys the previous catalog before Open runs. References taken earlier from
  // Items() or Relationships() dangle after this and must be fetched again. When Open fails, the
  // new catalog stays in m_catalog, and some tests go on to use it in that state.
  HRESULT Reopen() {
    m_catalog = std::make_unique<ExtendedCatalog>(m_folder);
    return m_catalog->Open();
  }

  KVTItemsTableManager& Items() { return m_catalog->GetItems(); }
  KVTRelationshipsTableManager& Relationships() { return m_catalog->GetRelationships(); }

  // The returned copy has the uuid and object id that the insertion filled in. The path is derived
  // from the name, so items of the same name share a path too and differ only in type and id. The
  // definition "<old/>" is there for updates to replace.
  CatalogItem AddItem(const GUID& type, const std::u16string& name) {
    CatalogItem item;
    item.type = type;
    item.name = name;
    item.path = u"\\" + name;
    item.definition = XmlStringToByteVariant("<old/>");
    EXPECT_EQ(Items().InsertItem(&item), S_OK);
    return item;
  }

  void Relate(const GUID& type, const CatalogItem& origin, const CatalogItem& destination,
              bool isVisible = true) {
    CatalogRelationship relationship;
    relationship.type = type;
    relationship.originId = origin.uuid;
    relationship.destId = destination.uuid;
    relationship.isVisible = isVisible;
    EXPECT_EQ(Relationships().InsertRelationship(relationship), S_OK);
  }

  // Reads past the managers.
  std::vector<TextRow> ReadTable(const char16_t* name) {
    std::vector<TextRow> rows;
    TableUse table(m_catalog.get(), name, OpenMode::kReadOnly);
    EXPECT_EQ(table.Begin(), S_OK);
    const auto add = [&](const FieldValues& values) {
      TextRow& row = rows.emplace_back();
      for (int32_t i = 0; i < values.Count(); ++i) {
        Variant value = values[i].value;
        // Leaving nulls out lets a comparison tell a null from an empty text, which appears as a
        // key with the value "".
        if (value.IsNull()) continue;
        // Byte arrays are taken as characters, which makes an XML definition comparable as text.
        // Other values go through their text form, so the object id 1 becomes "1".
        row[ToUtf8(table->GetSchema().fields->At(i)->Name())] =
            value.vt == kByteArrayType ? std::string(value.Bytes().begin(), value.Bytes().end())
                                       : ToUtf8(value.ToText());
      }
      return S_OK;
    };
    EXPECT_EQ(table.ForEachRow(0, add), S_OK);
    return rows;
  }

  // The order of these members matters. Each is built from the one before, and destruction runs
  // backwards, so the catalog is gone before the scratch folder is.
  ScratchFolder m_scratch;
  const Path m_folder{m_scratch.Wide("new.kvt")};
  std::unique_ptr<ExtendedCatalog> m_catalog = std::make_unique<ExtendedCatalog>(m_folder);
};

TEST_F(ExtendedCatalogTest, ANewWorkspaceHoldsTheRootFolderAndItsOwnDefinition) {
  ASSERT_EQ(Reopen(), S_OK);
  std::vector<TextRow> items = ReadTable(kItemsTable);
  ASSERT_EQ(items.size(), 2u);
  EXPECT_NE(items[0]["UUID"], items[1]["UUID"]);
  // The ids cannot be known beforehand. It is enough that they differ; then they are taken out so
  // that whole rows can be compared with fixed texts.
  for (TextRow& item : items) item.erase("UUID");

  // There is no Definition key, so the root folder has a null there, while Name and URL are stored
  // as empty texts.
  EXPECT_EQ(items[0], (TextRow{{"ObjectID", "1"},
                               {"Type", "{F3783E6F-65CA-4514-8315-CE3985DAD3B1}"},
                               {"Name", ""},
                               {"PhysicalName", ""},
                               {"Path", "\\"},
                               {"URL", ""},
                               {"Properties", "1"}}));
  // The comparison is exact, so indentation, the order of the attributes and the line break at the
  // end all count.
  const std::string definition =
      R"(<?xml version="1.0" encoding="UTF-8"?>
<DEWorkspace xmlns:typens="http://schemas.tabrinx.example/10.3" )"
      R"(xmlns:xsi="http://www.w3.org/2001/XMLSchema-instance" )"
      R"(xmlns:xs="http://www.w3.org/2001/XMLSchema" xsi:type="typens:DEWorkspace">
  <CatalogPath>\</CatalogPath>
  <Name/>
  <ChildrenExpanded>false</ChildrenExpanded>
  <WorkspaceType>qarvLocalDatabaseWorkspace</WorkspaceType>
  <WorkspaceFactoryProgID/>
  <ConnectionString/>
  <ConnectionInfo xsi:nil="true"/>
  <Domains xsi:type="typens:ArrayOfDomain"/>
  <MajorVersion>3</MajorVersion>
  <MinorVersion>0</MinorVersion>
  <BugfixVersion>0</BugfixVersion>
</DEWorkspace>
)";
  EXPECT_EQ(items[1], (TextRow{{"ObjectID", "2"},
                               {"Type", "{C673FE0F-7280-404F-8532-20755DD8FC06}"},
                               {"Name", "Workspace"},
                               {"PhysicalName", "WORKSPACE"},
                               {"Path", ""},
                               {"URL", ""},
                               {"Properties", "0"},
                               {"Definition", definition}}));
  EXPECT_THAT(ReadTable(kItemRelationshipsTable), IsEmpty());

  CatalogItem item;
  EXPECT_EQ(Items().FindItemByName(u"", kItemTypeFolder, &item), S_OK);
  EXPECT_EQ(Items().FindItemByPath(u"\\", kItemTypeFolder, &item), S_OK);
  // The flag mirrors the Properties column seen above: 1 for the root folder, 0 for the workspace.
  EXPECT_TRUE(item.isVisible);
  EXPECT_EQ(Items().FindItemByName(u"workspace", kItemTypeWorkspace, &item), S_OK);
  EXPECT_FALSE(item.isVisible);
}

TEST_F(ExtendedCatalogTest, TheBuiltInTypesFormOneTreeThatTheRelationshipTypesReferTo) {
  ASSERT_EQ(Reopen(), S_OK);
  std::vector<TextRow> types = ReadTable(kItemTypesTable);
  ASSERT_EQ(types.size(), 32u);
  EXPECT_EQ(types[0], (TextRow{{"ObjectID", "1"},
                               {"UUID", "{8405ADD5-8DF8-4227-8FAC-3FCADE073386}"},
                               {"Name", "Item"},
                               {"ParentTypeID", "{00000000-0000-0000-0000-000000000000}"}}));
  // The map starts with the null id that the topmost type names as its parent, with an empty
  // lineage. Each type then extends the lineage of its parent, so "Item" becomes "/Item" and its
  // child "/Item/Resource". The assertion in the loop also demands that a parent is stored before
  // its children.
  std::map<std::string, std::string> lineages = {{types[0]["ParentTypeID"], ""}};
  for (TextRow& type : types) {
    ASSERT_TRUE(lineages.contains(type["ParentTypeID"])) << type["Name"];
    lineages[type["UUID"]] = lineages[type["ParentTypeID"]] + "/" + type["Name"];
  }
  EXPECT_EQ(lineages["{70737809-852C-4A03-9E22-2CECEA5B9BFA}"],
            "/Item/Resource/Dataset/AbstractTable/Feature Class");
  EXPECT_EQ(lineages[types.back()["UUID"]], "/Item/Resource/Dataset/Domain/Coded Value Domain");

  std::vector<TextRow> relations = ReadTable(kItemRelationshipTypesTable);
  ASSERT_EQ(relations.size(), 16u);
  EXPECT_EQ(relations[3], (TextRow{{"ObjectID", "4"},
                                   {"UUID", "{DC78F1AB-34E4-43AC-BA47-1C4EABD0E7C7}"},
                                   {"Name", "DatasetInFolder"},
                                   {"ForwardLabel", "Contains Dataset"},
                                   {"BackwardLabel", "Contained in Dataset"},
                                   {"OrigItemTypeID", "{F3783E6F-65CA-4514-8315-CE3985DAD3B1}"},
                                   {"DestItemTypeID", "{28DA9E89-FF80-4D6D-8926-4EE2B161677D}"},
                                   {"IsContainment", "1"}}));
  std::string containment;
  for (TextRow& relation : relations) {
    // Both ends of a relationship type must name an item type from the tree built above.
    EXPECT_TRUE(lineages.contains(relation["OrigItemTypeID"]) &&
                lineages.contains(relation["DestItemTypeID"]))
        << relation["Name"];
    containment += relation["IsContainment"];
  }
  // One digit for each type in the order of the rows: the first four and the fifteenth are
  // containments.
  EXPECT_EQ(containment, "1111000000000010");
}

TEST_F(ExtendedCatalogTest, AnItemComesBackAsItWasInserted) {
  CatalogItem item;
  item.type = kItemTypeFeatureClass;
  item.name = u"Roads";
  item.physicalName = u"Roads_1";
  item.path = u"\\Transport\\Roads";
  item.url = u"http://example.org/roads";
  item.datasetSubtype1 = 1;
  item.datasetSubtype2 = 3;
  item.datasetInfo1 = u"Shape";
  item.datasetInfo2 = u"second";
  item.definition = XmlStringToByteVariant("<a>Straße</a>");
  item.documentation = XmlStringToByteVariant("<b/>");
  // Visibility can be set only until the item is stored. After the insertion even the same call
  // with another value is refused.
  ASSERT_EQ(item.put_Visible(false), S_OK);
  ASSERT_EQ(Items().InsertItem(&item), S_OK);
  // The insertion writes back into the caller's object: the id that follows the two built-in
  // items, and the physical name in upper case.
  EXPECT_EQ(item.objectId, 3);
  EXPECT_EQ(item.physicalName, u"ROADS_1");
  EXPECT_EQ(item.put_Visible(true), kErrItemVisibility);

  ASSERT_EQ(Reopen(), S_OK);
  CatalogItem found;
  ASSERT_EQ(Items().FindItemByUUID(item.uuid, &found), S_OK);
  // The tuple holds references, so the items must outlive the comparison. Definition and
  // documentation are variants and are compared separately below.
  const auto members = [](const CatalogItem& i) {
    return std::tie(i.objectId, i.uuid, i.type, i.isVisible, i.name, i.physicalName, i.path, i.url,
                    i.datasetSubtype1, i.datasetSubtype2, i.datasetInfo1, i.datasetInfo2);
  };
  EXPECT_TRUE(members(found) == members(item));
  EXPECT_EQ(DefinitionOf(found), "<a>Straße</a>");
  // Just the four characters are stored, without a terminating null.
  EXPECT_THAT(found.documentation.Bytes(), ElementsAre('<', 'b', '/', '>'));

  // Nothing of the item that the object held before shows through the nulls of the next.
  ASSERT_EQ(Items().FindItemByPath(u"\\", kItemTypeFolder, &found), S_OK);
  EXPECT_EQ(found.datasetSubtype1, CatalogItem::kNoSubtype);
  EXPECT_TRUE(found.datasetInfo1.empty() && found.definition.IsNull());
  EXPECT_EQ(Items().FindItemByUUID(CreateGuid(), &found), kErrItemNotFound);
}

TEST_F(ExtendedCatalogTest, AnItemsShapeIsStoredAndSurvivesAnUpdate) {
  const std::vector<uint8_t> bytes =
      TestShape{kShapePolygon, {{7, 50}, {7, 51}, {8.5, 51}, {7, 50}}, {0}}.Bytes();
  const auto size = static_cast<uint32_t>(bytes.size());
  CatalogItem item;
  item.type = kItemTypeFeatureClass;
  item.name = u"Roads";
  item.shape = CreateGeometry(GeometryType::kPolygon);
  ASSERT_EQ(InterfacePtr<IQARVShape2>(item.shape)->ImportShape(&size, bytes.data()), S_OK);
  ASSERT_EQ(Items().InsertItem(&item), S_OK);
  // The update names only a definition, so the shape stored with the insertion has to stay as it
  // was.
  ASSERT_EQ(Items().UpdateItemByName(item.name, item.type, "<new/>"), S_OK);

  TableUse table(m_catalog.get(), kItemsTable, OpenMode::kReadOnly);
  ASSERT_EQ(table.Begin(), S_OK);
  InterfacePtr<IQARVShape2> stored;
  const auto keepShape = [&](int32_t, const FieldValues& row) {
    const Variant& value = row[table->GetSchema().shapeField].value;
    // The smart pointer keeps its own reference, so the shape can be examined after the visit is
    // over. It stays null if no row matched or the value was not an object, which the assertion
    // below catches.
    if (value.vt == VT_UNKNOWN) stored = value.punkVal;
    return S_OK;
  };
  ASSERT_EQ(VisitRowsWhere(*table, u"Name = 'Roads'", keepShape), S_OK);
  ASSERT_TRUE(stored != nullptr);
  EXPECT_TRUE(std::ranges::equal(stored->GetShapeBytes(), bytes));
}

TEST_F(ExtendedCatalogTest, NamesMatchWithoutCaseButOtherwiseExactly) {
  // The name with the blank at the end goes in first. A search that ignored such blanks would find
  // this row when asked for "roads".
  const int32_t blank = AddItem(kItemTypeTable, u"Roads ").objectId;
  const int32_t roads = AddItem(kItemTypeTable, u"Roads").objectId;
  // This one matches "roads" as well, yet the cases expect the id of the item inserted before it.
  AddItem(kItemTypeTable, u"ROADS");
  const int32_t quoted = AddItem(kItemTypeRasterCatalog, u"O'Brien's \"x\"; --").objectId;
  const int32_t foreign =
      AddItem(kItemTypeFeatureClass, u"Ärzte_Дороги_道路🛣").objectId;
  AddItem(kItemTypeAbstractTable, u"Abstract");
  AddItem(kItemTypeFeatureDataset, u"Transport");

  // This is also the object id that an untouched CatalogItem is expected to have, so the checks
  // below show that a failed search leaves the result alone.
  constexpr int32_t kNone = -1;
  // Wildcards and quotes must count as plain characters. The length 7 keeps the embedded null and
  // the x after it in the name, so a comparison that stopped at the null would wrongly find
  // "Roads".
  const std::pair<std::u16string, int32_t> cases[] = {{u"roads", roads},
                                                      {u"roads ", blank},
                                                      {u"roads  ", kNone},
                                                      {u"Road%", kNone},
                                                      {std::u16string(u"Roads\0x", 7), kNone},
                                                      {u"o'brien's \"X\"; --", quoted},
                                                      {u"x' OR 'a' = 'a", kNone},
                                                      {u"äRZTE_дОРОГИ_道路🛣", foreign},
                                                      {u"Abstract", kNone},
                                                      {u"Transport", kNone}};
  for (const auto& [name, objectId] : cases) {
    SCOPED_TRACE(ToUtf8(name));
    const HRESULT expected = objectId == kNone ? kErrItemNotFound : S_OK;
    CatalogItem byName;
    CatalogItem byPath;
    // The search asks for the abstract type and finds tables, raster catalogs and feature classes,
    // which descend from it. An item of the abstract type itself is not found, nor is the feature
    // dataset.
    EXPECT_EQ(Items().FindItemByName(name, kItemTypeAbstractTable, &byName), expected);
    EXPECT_EQ(Items().FindItemByPath(u"\\" + name, kItemTypeAbstractTable, &byPath), expected);
    EXPECT_EQ(byName.objectId, objectId);
    EXPECT_EQ(byPath.objectId, objectId);
  }
  CatalogItem item;
  EXPECT_EQ(Items().FindItemByPath(u"/Roads", kItemTypeTable, &item), kErrItemNotFound);
  // A concrete type does not match another one: Roads exists, but as a table.
  EXPECT_EQ(Items().FindItemByName(u"Roads", kItemTypeFeatureClass, &item), kErrItemNotFound);
}

TEST_F(ExtendedCatalogTest, UpdatesChangeOnlyWhatTheyName) {
  AddItem(kItemTypeTable, u"It's");
  AddItem(kItemTypeRangeDomain, u"It's");
  AddItem(kItemTypeTable, u"Öl");
  // Rows 0 and 1 are the root folder and the workspace, so the three added items are at 2, 3 and
  // 4. Each update is repeated by hand on this copy, and the comparison at the end covers every
  // other value as well.
  std::vector<TextRow> expected = ReadTable(kItemsTable);

  ASSERT_EQ(Items().UpdateItemByName(u"Workspace", kItemTypeWorkspace, "<hidden/>"), S_OK);
  expected[1]["Definition"] = "<hidden/>";
  // The domain has the same path as the table, so the type must keep the update away from it. The
  // next update goes the other way and must leave the table alone.
  ASSERT_EQ(Items().UpdateItemByPath("<table/>", kItemTypeAbstractTable, u"\\it's"), S_OK);
  expected[2]["Definition"] = "<table/>";
  ASSERT_EQ(Items().UpdateDomainItem(u"IT'S", "<domain/>"), S_OK);
  expected[3]["Definition"] = "<domain/>";
  ASSERT_EQ(Items().UpdateItemNameAndPath(u"\\öl", kItemTypeTable, u"Été", u"\\A\\Été", ""), S_OK);
  // An empty definition is stored as a null, so the key disappears. The physical name follows the
  // new name in upper case, accented letters included.
  expected[4].erase("Definition");
  expected[4]["Name"] = "Été";
  expected[4]["PhysicalName"] = "ÉTÉ";
  expected[4]["Path"] = "\\A\\Été";
  EXPECT_EQ(Items().UpdateItemByName(u"Öl", kItemTypeTable, "<lost/>"), kErrItemNotFound);

  ASSERT_EQ(Reopen(), S_OK);
  EXPECT_EQ(ReadTable(kItemsTable), expected);
}

TEST_F(ExtendedCatalogTest, DeletesTellDomainsFromTablesOfTheSameName) {
  const CatalogItem table = AddItem(kItemTypeTable, u"It's");
  AddItem(kItemTypeCodedValueDomain, u"It's");
  CatalogItem found;
  ASSERT_EQ(Items().FindDomainItemByName(u"it's", &found), S_OK);
  EXPECT_EQ(found.type, kItemTypeCodedValueDomain);

  // Deleting the domain once and failing the second time shows that the search does not fall back
  // on the table of the same name.
  EXPECT_EQ(Items().DeleteDomainItem(u"it's"), S_OK);
  EXPECT_EQ(Items().DeleteDomainItem(u"it's"), kErrItemNotFound);
  EXPECT_EQ(Items().FindItemByUUID(table.uuid, &found), S_OK);
  EXPECT_EQ(Items().DeleteItemByPath(u"\\IT'S", kItemTypeAbstractTable), S_OK);
  EXPECT_EQ(Items().FindItemByUUID(table.uuid, &found), kErrItemNotFound);
  // The root folder and the workspace are left.
  EXPECT_EQ(ReadTable(kItemsTable).size(), 2u);
}

TEST_F(ExtendedCatalogTest, RelationshipsAreFoundFromEitherEndAndGoWithTheirItem) {
  CatalogItem root;
  ASSERT_EQ(Items().FindItemByPath(kRootItemPath, kItemTypeFolder, &root), S_OK);
  const CatalogItem transport = AddItem(kItemTypeFeatureDataset, u"Transport");
  const CatalogItem roads = AddItem(kItemTypeFeatureClass, u"Roads");
  const CatalogItem rails = AddItem(kItemTypeFeatureClass, u"Rails");
  const CatalogItem surface = AddItem(kItemTypeRangeDomain, u"Surface");
  // The rows get the object ids 1 to 6 in the order of these calls, and the expectations below
  // refer to them.
  Relate(kRelationDatasetInFolder, root, transport);
  Relate(kRelationDatasetsRelatedThrough, roads, roads);
  Relate(kRelationDatasetInFeatureDataset, transport, roads);
  Relate(kRelationDatasetInFeatureDataset, transport, rails);
  Relate(kRelationDomainInDataset, roads, surface, /*isVisible=*/false);
  Relate(kRelationDomainInDataset, transport, surface);
  ASSERT_EQ(Reopen(), S_OK);
  KVTRelationshipsTableManager& manager = Relationships();

  std::vector<int32_t> objectIds;
  EXPECT_EQ(manager.FindRelationshipsOfItem(roads.uuid, &objectIds), S_OK);
  // Roads is both origin and destination of row 2, which must still be listed only once. It is the
  // destination of row 3 and the origin of row 5.
  EXPECT_THAT(objectIds, ElementsAre(2, 3, 5));
  std::vector<GUID> members;
  EXPECT_EQ(manager.FindRelationshipsByOrigin(transport, &members), S_OK);
  // Transport is also the origin of row 6, but the domain Surface is not among its members.
  EXPECT_THAT(members, ElementsAre(roads.uuid, rails.uuid));

  CatalogRelationship found;
  EXPECT_EQ(manager.FindRelationshipsByDestination(transport, &found), S_OK);
  EXPECT_EQ(found.originId, root.uuid);
  EXPECT_EQ(manager.FindRelationshipsByDestination(roads, &found), S_OK);
  // Only domain relationships lead to Surface, and the answer is S_FALSE. That does not count as a
  // failure for FAILED, so a caller has to compare the code itself.
  EXPECT_EQ(manager.FindRelationshipsByDestination(surface, &found), S_FALSE);
  EXPECT_EQ(found.originId, transport.uuid);

  const GUID types[] = {kRelationDatasetInFolder, kRelationDomainInDataset};
  std::vector<CatalogRelationship> users;
  // Neither call may find anything: Surface is the origin of no relationship, and an empty list of
  // types matches none rather than all.
  EXPECT_EQ(manager.FindRelationships(surface, RelationshipEnd::kOrigin, types, &users), S_OK);
  EXPECT_EQ(manager.FindRelationships(surface, RelationshipEnd::kDestination, {}, &users), S_OK);
  EXPECT_EQ(users.size(), 0u);
  EXPECT_EQ(manager.FindRelationships(surface, RelationshipEnd::kDestination, types, &users), S_OK);
  ASSERT_EQ(users.size(), 2u);
  // Rows 5 and 6 come in the order of their ids, so the hidden one is first.
  EXPECT_TRUE(!users[0].isVisible && users[1].isVisible);
  EXPECT_EQ(manager.FindRelationshipByUUID(users[1].uuid, &found), S_OK);
  EXPECT_EQ(found.type, kRelationDomainInDataset);

  // This removes row 6. Roads then takes rows 2, 3 and 5 along, which leaves nothing for Surface,
  // and deleting nothing still succeeds. Rows 1 and 4 remain.
  EXPECT_EQ(manager.DeleteRelationship(found), S_OK);
  EXPECT_EQ(manager.DeleteRelationship(found), kErrRowNotFound);
  EXPECT_EQ(manager.FindRelationshipByUUID(users[1].uuid, &found), kErrRelationshipNotFound);
  EXPECT_EQ(manager.DeleteRelationshipsOfItem(roads), S_OK);
  EXPECT_EQ(manager.DeleteRelationshipsOfItem(surface), S_OK);
  std::string remaining;
  for (TextRow& row : ReadTable(kItemRelationshipsTable)) remaining += row["ObjectID"];
  EXPECT_EQ(remaining, "14");
}

TEST_F(ExtendedCatalogTest, AnotherCatalogueSeesChangesAndCanKeepThemOut) {
  ExtendedCatalog other(m_folder);
  ASSERT_EQ(other.Open(), S_OK);
  CatalogItem item;
  // The same question is asked before and after the insertion, so an answer remembered from the
  // first time would show.
  EXPECT_EQ(other.GetItems().FindItemByName(u"Roads", kItemTypeTable, &item), kErrItemNotFound);
  AddItem(kItemTypeTable, u"Roads");
  EXPECT_EQ(other.GetItems().FindItemByName(u"Roads", kItemTypeTable, &item), S_OK);

  // A read lock held by one catalog keeps the other from writing. The refused item must not
  // receive an id, or it would look as if it were stored. The deletion below succeeds only because
  // the lock is freed first.
  ASSERT_EQ(other.SetTableLock(kItemsTable, LockKind::kRead), S_OK);
  CatalogItem refused;
  EXPECT_EQ(Items().InsertItem(&refused), kErrLockConflict);
  EXPECT_EQ(refused.uuid, GUID_NULL);
  ASSERT_EQ(other.FreeTableLock(kItemsTable, LockKind::kRead), S_OK);
  EXPECT_EQ(Items().DeleteItemByPath(u"\\Roads", kItemTypeTable), S_OK);
  EXPECT_EQ(other.GetItems().FindItemByUUID(item.uuid, &item), kErrItemNotFound);
}

TEST_F(ExtendedCatalogTest, OpenRefusesAWorkspaceWithoutSoundItemTables) {
  // A table of another layout takes the place of the items.
  InterfacePtr<IFields> fields;
  // The layout is fetched while the catalog is still whole, since the catalogs opened below fail
  // to open.
  ASSERT_EQ(m_catalog->GetSystemTableFields(kItemTypesTable, &fields), S_OK);
  {
    // Removing the row that lists the items table makes its name unknown, though this deletes none
    // of its files. The block ends the use of the list before the catalog is replaced.
    TableUse list(m_catalog.get(), kSystemCatalogTable, OpenMode::kReadWrite);
    TableEntry items;
    ASSERT_EQ(m_catalog->LookUpTable(kItemsTable, &items), S_OK);
    ASSERT_EQ(list.Begin(), S_OK);
    QueryContext row(items.id);
    ASSERT_EQ(list->CreateContext(row, {}), S_OK);
    ASSERT_EQ(list->DeleteRow(row), S_OK);
  }
  EXPECT_EQ(Reopen(), kErrTableNotFound);
  // The qualified name calls the function of the base class directly. It runs on a catalog whose
  // Open has just failed. The table now has the right name but the fields of the item types, so
  // the next Open gets past the missing table and fails on a missing field.
  ASSERT_EQ(m_catalog->Catalog::CreateTable(kItemsTable, fields), S_OK);
  EXPECT_EQ(Reopen(), kErrFieldNotFound);

  CatalogItem item;
  // After a failed Open the managers must answer with an error instead of touching tables they
  // never got.
  EXPECT_EQ(Items().FindItemByUUID(GUID_NULL, &item), E_UNEXPECTED);
  EXPECT_EQ(Items().InsertRootItem(), E_UNEXPECTED);
}

TEST_F(ExtendedCatalogTest, OpenNamesTheSystemTableThatIsDamaged) {
  namespace fs = std::filesystem;
  VymErrorManager& errors = VymErrorManager::Global();
  const std::string copy = m_scratch.Narrow("copy");
  for (const char16_t* name : {kSystemCatalogTable, kItemsTable, kItemTypesTable,
                               kItemRelationshipsTable, kItemRelationshipTypesTable}) {
    SCOPED_TRACE(ToUtf8(name));
    std::string rowFile;
    {
      // The block closes the table once its path is known. The catalog goes next, so that neither
      // has the file open when it is moved away.
      TableUse table(m_catalog.get(), name, OpenMode::kReadOnly);
      ASSERT_EQ(table.Begin(), S_OK);
      rowFile = ToUtf8(table->GetPath());
    }
    m_catalog.reset();
    fs::rename(rowFile, copy);
    // The first pass finds no file at all, the second only the first 60 bytes of it. The two kinds
    // of damage give different codes.
    for (const bool isCut : {false, true}) {
      if (isCut) {
        fs::copy(copy, rowFile);
        fs::resize_file(rowFile, 60);
      }
      // The error manager is global, so records from an earlier pass would spoil the count of
      // exactly one.
      errors.ClearErrors();
      EXPECT_EQ(Reopen(), isCut ? E_UNEXPECTED : E_FAIL);
      int32_t count = 0;
      errors.GetErrorRecordCount(&count);
      EXPECT_EQ(count, 1);
      HRESULT code = S_OK;
      Bstr text;
      errors.GetErrorRecord(0, &code, &text);
      EXPECT_THAT(ToUtf8(text.View()), testing::HasSubstr('[' + ToUtf8(name) + ']'));
    }
    // The rename replaces the cut file with the whole one. Reopening proves that the workspace is
    // sound again and provides the open catalog that the next pass starts with.
    fs::rename(copy, rowFile);
    ASSERT_EQ(Reopen(), S_OK);
  }
}

// A clean-up of libxml2 would forget the alias, as it would all else that the host has set up.
TEST_F(ExtendedCatalogTest, TheLastCatalogueLeavesTheXmlLibraryToTheHost) {
  // The table of aliases belongs to the whole process and not to a catalog, which is why it can
  // reveal a clean-up.
  ASSERT_EQ(xmlAddEncodingAlias("UTF-8", "HOST"), 0);
  m_catalog.reset();
  EXPECT_STREQ(xmlGetEncodingAlias("HOST"), "UTF-8");
}

TEST(CatalogItemTest, TheDisplayNameKeepsTheSpellingOfTheName) {
  // A physical name that differs from the name only in case gives way to the name; any other is
  // shown instead, as Roads_1 is. An empty physical name falls back on the name, but an empty name
  // stays empty even if there is a physical one.
  const struct {
    const char16_t *name, *physicalName, *expected;
  } cases[] = {{u"Roads", u"ROADS", u"Roads"},
               {u"Roads", u"Roads_1", u"Roads_1"},
               {u"Roads", u"ROADS_1", u"ROADS_1"},
               {u"Roads", u"", u"Roads"},
               {u"", u"ROADS", u""}};
  for (const auto& each : cases) {
    CatalogItem item;
    item.name = each.name;
    item.physicalName = each.physicalName;
    EXPECT_EQ(item.get_DisplayName(), each.expected);
  }
}

}  // namespace
}  // namespace tabrinx
