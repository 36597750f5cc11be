// Runs each operation on datasets, and lets its n-th system call fail or be the process's last, or
// its n-th allocation fail. Then the workspace must be as it was or as the operation leaves it,
// whichever the result said: for the victim, for a user who had it open all along, and for a
// newcomer. Repeating the operation must work, and nothing may be left lying about.
//
//   datasets_torture                  a sample of the n, in seconds
//   datasets_torture STRIDE [NAME]    every STRIDE-th n, for each "operation, fault" that contains
//                                     NAME

#include <cstdio>
#include <filesystem>
#include <functional>
#include <optional>
#include <set>

#include "platform/guarded.h"
#include "sql/commands/command.h"
#include "system/result_codes.h"
#include "tests/catalog/dataset_fixture.h"
#include "tests/durability/system_faults.h"
#include "tests/storage/table_fixture.h"
#include "tests/support/child_process.h"
#include "tests/support/scratch_folder.h"

namespace tabrinx {
namespace {

namespace fs = std::filesystem;

// How many calls of an operation the short run tries for each fault. Under the address sanitizer a
// trial takes many times as long, so each operation meets only every so many of the faults.
#ifdef __SANITIZE_ADDRESS__
constexpr int64_t kSampleSize = 1;
constexpr int kFaultThinning = 4;
#else
constexpr int64_t kSampleSize = 2;
constexpr int kFaultThinning = 1;
#endif

constexpr int64_t kScatter = 7919;

using Action = std::function<HRESULT(ExtendedCatalog&)>;

struct Operation {
  std::string name;
  Action action;
  // The table that the other user has open meanwhile.
  const char16_t* heldTable = u"Roads";
  // Leads from the old state to one more that a failure may leave.
  std::vector<Action> halfWays = {};
};

Action Sql(const char16_t* text) {
  return [text](ExtendedCatalog& catalog) {
    std::unique_ptr<SqlCommand> command;
    RETURN_IF_FAILED(SqlCommand::Create(&catalog, text, &command));
    return command->Execute();
  };
}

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
  return DeleteById(*table, 3);
}

std::vector<Operation> MakeOperations() {
  using Workspace = ExtendedCatalog&;
  const auto addField = &ExtendedCatalog::AddFieldFromDefinition;
  const auto alterField = &ExtendedCatalog::AlterField;
  const Action dropRoads = Sql(u"DROP TABLE Roads");
  return {
      {"create table",
       [](Workspace w) {
         return MakeTable(w, u"\\Net", TableXml("New", {{"N", "A"}, {"M", "B"}}));
       }},
      {"create table by SQL", Sql(u"CREATE TABLE New (id OBJECTID, n INTEGER)")},
      {"drop table", dropRoads, u"Rails"},
      {"rename table", [](Workspace w) { return w.RenameTable(u"Lanes", u"\\Net\\Roads"); },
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
      {"rename feature class", [](Workspace w) { return w.RenameTable(u"Halts", u"\\Stops"); }},
      {"add blob to features", Sql(u"ALTER TABLE Stops ADD b VARBINARY"), u"Stops"},
      {"delete indexed field of features", Sql(u"ALTER TABLE Stops DROP M"), u"Stops"},
      {"compact", [](Workspace w) { return w.CompactDatabase(); }, u"Stops"},
  };
}

struct State {
  static State Of(ExtendedCatalog& catalog) {
    return {PictureOfTables(catalog), PictureOfItems(catalog)};
  }
  bool operator==(const State&) const = default;

  std::string Text() const {
    std::string text;
    for (const Picture* picture : {&tables, &items}) {
      for (const auto& [name, entry] : *picture) text += "\n    " + name + " = " + entry;
    }
    return text;
  }

  Picture tables;
  Picture items;
};

// What the victim leaves for its parent.
struct Diary {
  std::optional<HRESULT> result;
  int64_t calls = 0;
  char complaint[1024] = {};
};

void Expect(bool holds, const std::string& complaint) {
  if (!holds) throw std::runtime_error(complaint);
}

// Begins as every change of a dataset does, and changes nothing.
void FinishEarlierChanges(ExtendedCatalog& catalog) {
  Expect(ChangeDatasets(&catalog, [](DatasetChange&) { return S_OK; }) == S_OK,
         "the datasets cannot be changed any more");
}

// Of the feature class that has rows. Just after a fault an index may be lost, but never wrong.
void ExpectIndexesEqualScans(ExtendedCatalog& catalog, const Picture& tables, bool mustAnswer) {
  for (const auto& [name, picture] : tables) {
    if (name != "Stops" && name != "Halts") continue;
    const std::u16string wideName = FromUtf8(name);
    TableUse table(&catalog, wideName, OpenMode::kReadOnly);
    Require(table.Begin());
    TestQuery byNumber(*table);
    TestQuery byPlace(*table);
    byNumber.Where(u"N BETWEEN 2 AND 8", /*useIndexes=*/true);
    byPlace.Within({1.5, 1.5, 8, 8}, /*useIndexes=*/true);
    for (TestQuery* query : {&byNumber, &byPlace}) {
      Expect(!mustAnswer || query->HasCandidates(), "an index of " + name + " stays lost");
      Expect(query->Ids() == ObjectIds{2, 4}, "an index of " + name + " is wrong");
    }
  }
}

// One operation, and the states that it may leave.
class Trials {
 public:
  explicit Trials(const Operation& operation) : m_operation(operation) {
    {
      ExtendedCatalog initial{Path(m_folder.Wide("initial"))};
      Require(CreateSampleWorkspace(initial));
      Require(CreateFeatureClass(initial, u"\\Stops"));
      Require(WithTable(initial, u"Stops", FillFeatureClass));
      // Something for a compaction to do, and an index for a deleted field to take along.
      for (const char16_t* sql :
           {u"INSERT INTO Roads (N) VALUES (3)", u"DELETE FROM Roads WHERE N = 2",
            u"CREATE INDEX ByKind ON Roads (Kind)"}) {
        Require(Sql(sql)(initial));
      }
    }
    m_unfinished = StatesAlong(operation.halfWays);
    m_finished = StatesAlong({operation.action}).back();
  }

  // Empty when all is well.
  std::string Try(Fault fault, int64_t call) try {
    RestoreWorkspace();
    ExtendedCatalog witness(m_path);
    DatafilePtr held;
    Require(witness.Open());
    Require(OpenDatafile(&witness, m_operation.heldTable, OpenMode::kReadOnly, &held));
    // So that it holds the files of the indexes too.
    ExpectIndexesEqualScans(witness, m_unfinished[0].tables, /*mustAnswer=*/true);

    const int status = RunVictim(fault, call);
    Expect(status == 0 || status == kDeathStatus,
           "the victim ended with " + std::to_string(status));
    Expect(m_diary->complaint[0] == 0, m_diary->complaint);
    Inspect(witness, /*witnessGoesFirst=*/call % 2 == 0);
    return {};
  } catch (const std::runtime_error& error) {
    return error.what();
  }

  // How many calls of the operation the fault can strike.
  int64_t CountCalls(Fault fault) {
    RestoreWorkspace();
    RunVictim(fault, INT64_MAX);
    return m_diary->calls;
  }

 private:
  void RestoreWorkspace() const {
    fs::remove_all(m_folder.Narrow("trial"));
    fs::copy(m_folder.Narrow("initial"), m_folder.Narrow("trial"));
  }

  // The old state, and that after each action.
  std::vector<State> StatesAlong(const std::vector<Action>& actions) const {
    RestoreWorkspace();
    ExtendedCatalog catalog(m_path);
    Require(catalog.Open());
    std::vector<State> states = {State::Of(catalog)};
    for (const Action& action : actions) {
      Require(action(catalog));
      states.push_back(State::Of(catalog));
    }
    return states;
  }

  // Those that agree with the victim's result.
  std::vector<State> AllowedStates() const {
    const std::optional<HRESULT> result = m_diary->result;
    if (result && SUCCEEDED(*result)) return {m_finished};
    std::vector<State> states = m_unfinished;
    if (!result) states.push_back(m_finished);
    return states;
  }

  State ExpectAllowedState(ExtendedCatalog& catalog, const std::string& who) const {
    const State state = State::Of(catalog);
    Expect(std::ranges::count(AllowedStates(), state) > 0, who + " finds" + state.Text());
    return state;
  }

  int RunVictim(Fault fault, int64_t call) {
    *m_diary = {};
    return ChildProcess([&] { return PlayVictim(fault, call); }).Wait();
  }

  int PlayVictim(Fault fault, int64_t call) {
    try {
      ExtendedCatalog victim(m_path);
      Require(victim.Open());
      InjectFault(fault, call);
      m_diary->result = Guarded([&] { return m_operation.action(victim); });
      m_diary->calls = CountedCalls();
      InjectFault(Fault::kNone);
      // Every other time, what is left is left to the others.
      if (call % 4 < 2) FinishEarlierChanges(victim);
      if (FilesLike(m_path, u"*.pending").empty()) ExpectAllowedState(victim, "the victim");
    } catch (const std::runtime_error& error) {
      std::snprintf(m_diary->complaint, sizeof m_diary->complaint, "%s", error.what());
    }
    return 0;
  }

  void Inspect(ExtendedCatalog& witness, bool witnessGoesFirst) {
    // The items may lag behind until somebody settles them, but the tables never do.
    const Picture tables = PictureOfTables(witness);
    ExpectIndexesEqualScans(witness, tables, /*mustAnswer=*/false);
    if (witnessGoesFirst) FinishEarlierChanges(witness);
    ExtendedCatalog newcomer(m_path);
    Require(newcomer.Open());
    const State state = ExpectAllowedState(newcomer, "the newcomer");
    Expect(state.tables == tables, "settling has changed a table");
    Expect(State::Of(witness) == state, "the witness and the newcomer disagree");
    Expect(FilesLike(m_path, u"*.pending").empty(), "a note has survived an opening");

    if (state != m_finished) {
      Expect(m_operation.action(newcomer) == S_OK, "the operation cannot be repeated");
    }
    Expect(newcomer.CompactDatabase() == S_OK, "the workspace cannot be compacted");
    Expect(State::Of(witness) == m_finished, "repeating gives" + State::Of(witness).Text());
    ExpectNoLeftovers(newcomer);
    for (const auto& [name, picture] : m_finished.tables) {
      const auto insert = [](Datafile* table) { return InsertNumber(table, 9); };
      Expect(WithTable(witness, FromUtf8(name), insert) == S_OK, "no row goes into " + name);
      Expect(PictureOfTables(newcomer).at(name) == picture + " 9", "a row of " + name + " is lost");
    }
    ExpectIndexesEqualScans(newcomer, m_finished.tables, /*mustAnswer=*/true);
  }

  void ExpectNoLeftovers(ExtendedCatalog& catalog) const {
    std::vector<ListedTable> tables;
    Require(catalog.ListTables(&tables));
    std::set<std::string> stems;
    for (const ListedTable& table : tables) {
      stems.insert(ToUtf8(catalog.TableFilePath(table.entry.id, false).GetBaseName()));
    }
    for (const std::string& file : FilesLike(m_path, u"a0*")) {
      const bool isListed = stems.contains(file.substr(0, file.find('.')));
      Expect(isListed && file.find(".new") == std::string::npos, file + " is left over");
    }
    Expect(FilesLike(m_path, u"*.pending").empty(), "a note is left over");
  }

  const Operation& m_operation;
  const ScratchFolder m_folder;
  const Path m_path{m_folder.Wide("trial")};
  const SharedMemory<Diary> m_diary;
  std::vector<State> m_unfinished;
  State m_finished;
};

constexpr std::pair<Fault, const char*> kFaults[] = {{Fault::kDeath, "death"},
                                                     {Fault::kOneError, "one error"},
                                                     {Fault::kBrokenDisk, "broken disk"},
                                                     {Fault::kFullDisk, "full disk"},
                                                     {Fault::kNoDescriptors, "no descriptors"},
                                                     {Fault::kNoMemory, "no memory"}};

// Without a stride, kSampleSize calls are spread over each operation.
int Torture(std::optional<int64_t> stride, std::string_view namePart) {
  int64_t trialCount = 0;
  int64_t failureCount = 0;
  int faultCount = 0;
  for (const Operation& operation : MakeOperations()) {
    std::optional<Trials> trials;
    for (const auto& [fault, faultName] : kFaults) {
      if ((operation.name + ", " + faultName).find(namePart) == std::string::npos) continue;
      if (!trials) trials.emplace(operation);
      if (!stride && faultCount++ % kFaultThinning != 0) continue;
      const int64_t calls = trials->CountCalls(fault);
      const int64_t step = stride.value_or(calls / kSampleSize + 1);
      // The first call varies, or a sample would always miss the same ones.
      for (int64_t call = 1 + kScatter * trialCount % step; call <= calls; call += step) {
        ++trialCount;
        const std::string complaint = trials->Try(fault, call);
        if (complaint.empty()) continue;
        ++failureCount;
        std::printf("%s, %s at call %ld: %s\n", operation.name.c_str(), faultName, call,
                    complaint.c_str());
        std::fflush(stdout);
      }
    }
  }
  std::printf("%ld trials, %ld failed\n", trialCount, failureCount);
  return trialCount > 0 && failureCount == 0 ? 0 : 1;
}

}  // namespace
}  // namespace tabrinx

// Freed memory that is held back would be copied at every fork.
extern "C" const char* __asan_default_options() { return "quarantine_size_mb=8"; }

int main(int argc, char** argv) {
  if (argc < 2) return tabrinx::Torture(std::nullopt, "");
  return tabrinx::Torture(std::max(std::atol(argv[1]), 1L), argc > 2 ? argv[2] : "");
}
