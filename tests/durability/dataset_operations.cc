/*
 * Builds the workspace, the operations to run on it and the checks that follow them. Stops gets
 * four points and its indexes, then loses row 3, and the index check relies on exactly these rows.
 * Each operation is an Action that reports an HRESULT, while the checks throw at the first thing
 * amiss. The check that tables take rows leaves its rows behind, so pictures taken earlier no
 * longer match.
 */
#include "tests/durability/dataset_operations.h"

#include <set>
#include <stdexcept>

#include "sql/commands/command.h"
#include "tests/storage/table_fixture.h"

namespace tabrinx {
namespace {

// Keeps the pointer and not the text, so the text must outlive the Action, as a literal does. The
// command is made anew in each run, for the catalogue of that run.
Action Sql(const char16_t* text) {
  return [text](ExtendedCatalog& catalog) {
    std::unique_ptr<SqlCommand> command;
    RETURN_IF_FAILED(SqlCommand::Create(&catalog, text, &command));
    return command->Execute();
  };
}

// The Action holds its own copies of the member pointer and the XML, since it runs after this call
// has returned.
Action OnRoads(HRESULT (ExtendedCatalog::*change)(Datafile*, std::string_view), std::string xml) {
  return [=](ExtendedCatalog& catalog) {
    return WithTable(catalog, u"Roads",
                     [&](Datafile* table) { return (catalog.*change)(table, xml); });
  };
}

// Of points, which lie in a sub-file.
HRESULT CreateFeatureClass(ExtendedCatalog& catalog, TextView path) {
  const InterfacePtr<FieldSet> fields =
      MakeTableFields({MakeField(u"N", qarvFieldTypeInteger), MakeField(u"M", qarvFieldTypeInteger),
                       MakeShapeField(GeometryType::kPoint)});
  Datafile* table = nullptr;
  RETURN_IF_FAILED(catalog.CreateTable(path, fields, u"GEOMETRY_AND_BLOB_OUTOFLINE", &table));
  const DatafilePtr holder(table, {&catalog});
  return S_OK;
}

// Each row lies at (N, N). The end of load-only mode gives the spatial index its grid.
HRESULT FillFeatureClass(Datafile* table) {
  RETURN_IF_FAILED(table->SetLoadOnlyMode(true));
  for (const int32_t n : {1, 2, 3, 4}) {
    RETURN_IF_FAILED(InsertValues(*table, {Variant(n), Variant(n), PointValue(n, n)}));
  }
  RETURN_IF_FAILED(CreateIndexOn(*table, u"ByN", {u"N"}));
  RETURN_IF_FAILED(CreateIndexOn(*table, u"ByM", {u"M"}));
  RETURN_IF_FAILED(table->SetLoadOnlyMode(false));
  // Deleted once the indexes stand, so an index that kept the row would answer 2, 3, 4 where 2, 4
  // is expected.
  return DeleteById(*table, 3);
}

}  // namespace

// Where Roads itself is dropped or renamed, the entry names another table for the other user to
// hold.
std::vector<Operation> MakeOperations() {
  using Workspace = ExtendedCatalog&;
  const auto addField = &ExtendedCatalog::AddFieldFromDefinition;
  const auto alterField = &ExtendedCatalog::AlterField;
  const Action dropRoads = Sql(u"DROP TABLE Roads");
  // Half ways are taken one after the other and add up: deleting Net may leave the old state, one
  // without Roads, or one without Roads and Rails.
  return {
      {"create table",
       [](Workspace w) {
         return MakeTable(w, u"\\Net", TableXml("New", {{"N", "A"}, {"M", "B"}}));
       }},
      {"create table by SQL", Sql(u"CREATE TABLE New (id OBJECTID, n INTEGER)")},
      {"drop table", dropRoads, u"Rails"},
      {"rename table", [](Workspace w) { return w.RenameTable(u"\\Net\\Roads", u"Lanes"); },
       u"Rails"},
      {"move table", [](Workspace w) { return w.MoveDataset(u"\\Net\\Roads", u"\\"); }},
      {"create feature dataset",
       [](Workspace w) { return w.CreateFeatureDatasetFromDefinition(FeatureDatasetXml("New")); }},
      {"rename feature dataset",
       [](Workspace w) { return w.RenameFeatureDataset(u"\\Net", u"Web"); }},
      {"delete feature dataset",
       [](Workspace w) { return w.DeleteFeatureDataset(u"\\Net"); },
       u"Towns",
       {dropRoads, Sql(u"DROP TABLE Rails")}},
      {"add field", OnRoads(addField, FieldXml({"Extra", "B"}))},
      {"add field to every row", Sql(u"ALTER TABLE Roads ADD g GLOBALID")},
      {"delete field", Sql(u"ALTER TABLE Roads DROP Kind")},
      {"alter field",
       OnRoads(alterField, FieldXml({"Kind", "B", "Sort", "3"})),
       u"Roads",
       {OnRoads(alterField, FieldXml({"Kind", "B"}))}},
      {"enable subtypes",
       [](Workspace w) {
         return w.EnableSubtypes({u"Roads"}, u"Kind", SubtypeXml("Lane", 7, "C"));
       }},
      {"create domain", [](Workspace w) { return w.CreateDomain(DomainXml("D")); }},
      {"alter domain", [](Workspace w) { return w.AlterDomain(DomainXml("A", 20)); }},
      {"delete domain", [](Workspace w) { return w.DeleteDomain(u"C"); }},
      {"create feature class", [](Workspace w) { return CreateFeatureClass(w, u"\\New"); }},
      {"drop feature class", Sql(u"DROP TABLE Stops")},
      {"rename feature class", [](Workspace w) { return w.RenameTable(u"\\Stops", u"Halts"); }},
      {"add blob to features", Sql(u"ALTER TABLE Stops ADD b VARBINARY"), u"Stops"},
      {"delete indexed field of features", Sql(u"ALTER TABLE Stops DROP M"), u"Stops"},
      {"compact", [](Workspace w) { return w.CompactDatabase(); }, u"Stops"},
  };
}

HRESULT CreateOperationsWorkspace(const Path& folder) {
  // Destroyed when the function returns, so the caller can copy the folder without this catalogue
  // being open on it.
  ExtendedCatalog catalog(folder);
  RETURN_IF_FAILED(CreateSampleWorkspace(catalog));
  RETURN_IF_FAILED(CreateFeatureClass(catalog, u"\\Stops"));
  RETURN_IF_FAILED(WithTable(catalog, u"Stops", FillFeatureClass));
  // Something for a compaction to do, and an index for a deleted field to take along.
  for (const char16_t* sql : {u"INSERT INTO Roads (N) VALUES (3)", u"DELETE FROM Roads WHERE N = 2",
                              u"CREATE INDEX ByKind ON Roads (Kind)"}) {
    RETURN_IF_FAILED(Sql(sql)(catalog));
  }
  return S_OK;
}

// The caller builds the complaint even when the condition holds, so its expression must be valid
// in either case.
void Expect(bool holds, const std::string& complaint) {
  if (!holds) throw std::runtime_error(complaint);
}

void FinishEarlierChanges(ExtendedCatalog& catalog) {
  // The callback does nothing, so whatever is settled here is settled by ChangeDatasets itself. A
  // result other than S_OK is a complaint, even a success code such as S_FALSE.
  Expect(ChangeDatasets(&catalog, [](DatasetChange&) { return S_OK; }) == S_OK,
         "the datasets cannot be changed any more");
}

void ExpectIndexesEqualScans(ExtendedCatalog& catalog, const Picture& tables, bool mustAnswer) {
  for (const auto& [name, picture] : tables) {
    // An operation may drop or rename the class. If neither name is in the picture, nothing is
    // checked.
    if (name != "Stops" && name != "Halts") continue;
    const std::u16string wideName = FromUtf8(name);
    TableUse table(&catalog, wideName, OpenMode::kReadOnly);
    Require(table.Begin());
    TestQuery byNumber(*table);
    TestQuery byPlace(*table);
    // Of the rows 1, 2 and 4, both queries take 2 and 4, as the number 1 and the point (1, 1) lie
    // outside. The number 9 that ExpectTablesTakeRows inserts lies above the range, so this check
    // can follow that one.
    byNumber.Where(u"N BETWEEN 2 AND 8", /*useIndexes=*/true);
    byPlace.Within({1.5, 1.5, 8, 8}, /*useIndexes=*/true);
    for (TestQuery* query : {&byNumber, &byPlace}) {
      // Without mustAnswer a query may do without its index, but its ids are still checked.
      Expect(!mustAnswer || query->HasCandidates(), "an index of " + name + " stays lost");
      Expect(query->Ids() == ObjectIds{2, 4}, "an index of " + name + " is wrong");
    }
  }
}

void ExpectNoLeftovers(ExtendedCatalog& catalog) {
  std::vector<ListedTable> tables;
  Require(catalog.ListTables(&tables));
  const Path folder(catalog.GetPath());
  std::set<std::string> stems;
  for (const ListedTable& table : tables) {
    stems.insert(ToUtf8(catalog.TableFilePath(table.entry.id, false).GetBaseName()));
  }
  for (const std::string& file : FilesLike(folder, u"a0*")) {
    // The name is cut at its first dot, so "a0x.ByN.idx" belongs to the stem "a0x". A name with
    // ".new" in it is left over even when its table is listed.
    const bool isListed = stems.contains(file.substr(0, file.find('.')));
    Expect(isListed && file.find(".new") == std::string::npos, file + " is left over");
  }
  Expect(FilesLike(folder, u"*.pending").empty(), "a note is left over");
}

// The pictures must date from just before the call: one that ends in 4 must now end in 4 9. The
// new rows stay, so a caller that wants the old state back has to delete them.
void ExpectTablesTakeRows(ExtendedCatalog& writer, ExtendedCatalog& reader, const Picture& tables) {
  const auto insert = [](Datafile* table) { return InsertNumber(table, 9); };
  for (const auto& [name, picture] : tables) {
    Expect(WithTable(writer, FromUtf8(name), insert) == S_OK, "no row goes into " + name);
    Expect(PictureOfTables(reader).at(name) == picture + " 9", "a row of " + name + " is lost");
  }
}

}  // namespace tabrinx
