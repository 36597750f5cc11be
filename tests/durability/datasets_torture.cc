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
#include <optional>

#include "platform/guarded.h"
#include "system/result_codes.h"
#include "tests/durability/dataset_operations.h"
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

// What the victim leaves for its parent.
struct Diary {
  std::optional<HRESULT> result;
  int64_t calls = 0;
  char complaint[1024] = {};
};

// One operation, and the states that it may leave.
class Trials {
 public:
  explicit Trials(const Operation& operation) : m_operation(operation) {
    Require(CreateOperationsWorkspace(Path(m_folder.Wide("initial"))));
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
      if (call % 4 == 0) GoOnWith(victim);
    } catch (const std::runtime_error& error) {
      std::snprintf(m_diary->complaint, sizeof m_diary->complaint, "%s", error.what());
    }
    return 0;
  }

  // The victim's own objects have outlived the fault, and must not have kept half of a change.
  void GoOnWith(ExtendedCatalog& victim) {
    ExpectTablesTakeRows(victim, victim, PictureOfTables(victim));
    for (const auto& [name, picture] : PictureOfTables(victim)) {
      Require(WithTable(victim, FromUtf8(name), [](Datafile* table) {
        return DeleteById(*table, table->GetMaxObjectID());
      }));
    }
    if (State::Of(victim) == m_finished) return;
    Expect(m_operation.action(victim) == S_OK, "the victim cannot repeat the operation");
    m_diary->result = S_OK;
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
    ExpectTablesTakeRows(witness, newcomer, m_finished.tables);
    ExpectIndexesEqualScans(newcomer, m_finished.tables, /*mustAnswer=*/true);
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
                                                     {Fault::kBriefShortage, "brief shortage"},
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
