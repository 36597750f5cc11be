// Runs short scripts of changes, and lets the n-th system call fail or be the process's last, or
// the n-th allocation fail. Then the table must hold exactly what was acknowledged, its indexes
// must agree with a scan, and writing must go on: for the victim, for a user who had the table open
// all along, and for a newcomer.
//
//   faults_torture                    a sample of the n, in seconds
//   faults_torture STRIDE [NAME]      every STRIDE-th n, for each "script, fault" that contains
//                                     NAME; 1 takes hours for all of them

#include <algorithm>
#include <array>
#include <cstdio>
#include <filesystem>
#include <optional>

#include "platform/change_watch.h"
#include "platform/guarded.h"
#include "system/result_codes.h"
#include "tests/durability/system_faults.h"
#include "tests/durability/table_user.h"
#include "tests/support/child_process.h"
#include "tests/support/scratch_folder.h"

namespace tabrinx {
namespace {

namespace fs = std::filesystem;
using enum Step::Kind;

// As many as a page of the text index holds, so that the next row splits it.
constexpr int32_t kInitialRows = 24;
constexpr int32_t kMuch = 4'500'000;

// Under the address sanitizer a trial takes many times as long.
#ifdef __SANITIZE_ADDRESS__
constexpr int64_t kSampleThinning = 12;
#else
constexpr int64_t kSampleThinning = 1;
#endif

struct Script {
  std::string name;
  std::vector<Step> steps;
  double gridSize = 16;
  // Done beforehand, without faults.
  std::vector<Step> firstSteps = {};
  // What an earlier writer was doing when it died. The script is tried after each such death.
  std::vector<Step> fatalSteps = {};
  // Each script is run on a table of one file and on one with blobs and shapes out of line.
  std::u16string keyword = {};
  // The victim holds this throughout; besides, each step takes the lock that it needs.
  LockKind heldLock = LockKind::kNone;
};

std::vector<Script> MakeScripts() {
  std::vector<Step> run = {{kInsertAtKey, 1000}};
  for (int32_t key = 1001; key < 1040; ++key) run.push_back({kInsert, key, 0, 250});
  // With the ninth block between others, all that are missing come.
  std::vector<Step> gaps = {{kInsertAtKey, 22'000}};
  for (int32_t key = 2050; key < 20'000; key += 2050) gaps.push_back({kInsertAtKey, key});
  gaps.insert(gaps.end(), {{kInsertAtKey, 21'000}, {kDelete, 2050}, {kQuery}});
  // Enough short writes between other records for a mapping.
  std::vector<Step> reuse;
  for (int32_t key = 1; key <= 20; ++key) reuse.push_back({kDelete, key});
  for (int32_t key = 30; key < 50; ++key) reuse.push_back({kInsertAtKey, key, 0, 200});
  for (int32_t key = 30; key < 40; ++key) reuse.push_back({kUpdate, key, 1, 200 + key % 2});
  const Script kinds[] = {
      {"insert", {{kInsert, 30, 1, 10}, {kInsert, 31, 0, 40000}, {kQuery}, {kInsert, 32}}},
      {"update",
       {{kUpdate, 3, 1, 9000},
        {kUpdate, 3, 2, 5},
        {kUpdate, 4, 1, 0},
        {kUpdate, 24, 3, 600},
        {kQuery}}},
      {"delete",
       {{kDeleteBySql, 5}, {kDelete, 24}, {kQuery}, {kInsertAtKey, 24, 1}, {kInsert, 30, 0, 90}}},
      {"truncate", {{kTruncate}, {kQuery}, {kInsert, 30}, {kInsert, 31, 1, 10}}},
      {"refused",
       {{kInsert, 30, Step::kOversize, 10}, {kUpdate, 7, Step::kOversize, 1}, {kDelete, 8}}},
      {"index", {{kCreateIndex}, {kInsert, 30}, {kDropIndex}, {kDelete, 2}, {kCreateTable}}},
      {"load",
       {{kLoadOnlyOn},
        {kInsert, 30, 2, 10},
        {kDelete, 2},
        {kUpdate, 3, 1},
        {kQuery},
        {kLoadOnlyOff},
        {kInsert, 31}},
       /*gridSize=*/0},
      // Block 1 goes between two others, and the entry of row 1636 lies in two pages. Then two
      // blocks and four are added at once.
      {"blocks",
       {{kInsertAtKey, 5000},
        {kInsertAtKey, 1636, 0, 10},
        {kUpdate, 1636, 1, 5000},
        {kInsertAtKey, 6000},
        {kInsertAtKey, 7200},
        {kDelete, 5000},
        {kQuery}}},
      {"gaps", gaps},
      {"addfield",
       {{kAddField, 0},
        {kUpdate, 3, 1, 10},
        {kAddField, 1},
        {kInsert, 30},
        {kAddField, 2},
        {kQuery}}},
      // The index of the deleted field must not come back with the new field of its name.
      {.name = "deletefield",
       .steps = {{kDeleteField, 0}, {kDeleteField, 1}, {kAddField, 0}, {kAddField, 1}, {kQuery}},
       .firstSteps = {{kAddField, 0}, {kAddField, 1}, {kIndexField}, {kUpdate, 3, 1, 10}}},
      {"renamefield", {{kRenameField, 1}, {kUpdate, 3, 1, 10}, {kRenameField, 0}, {kQuery}}},
      {.name = "compact",
       .steps = {{kCompact}, {kQuery}, {kUpdate, 3, 1, 900}, {kCompact}},
       .firstSteps = {{kDelete, 4}, {kDelete, 24}, {kUpdate, 6, 1, 2000}}},
      // A swap that was left half done meets the next one.
      {.name = "swaps",
       .steps = {{kDeleteField, 0}, {kQuery}},
       .firstSteps = {{kAddField, 0}, {kDelete, 4}},
       .fatalSteps = {{kCompact}}},
      {"many", run},
      {"reuse", reuse},
      // Nothing is written to the row file.
      {"definitions", {{kCreateIndex}, {kQuery}, {kDropIndex}, {kCreateIndex}}},
      {"reopen", {{kInsert, 30, 1, 10}, {kClose}, {kQuery}, {kUpdate, 3, 1, 0}, {kClose}}},
      {.name = "recovery",
       .steps = {{kDelete, 9}, {kInsert, 31, 0, 10}, {kQuery}},
       .fatalSteps = {{kDelete, 4}, {kUpdate, 3, 1, 9000}, {kInsertAtKey, 2000, 0, 10}}},
      // So much of the file is free that whoever finds no list of it looks for lost space.
      {.name = "space",
       .steps = {{kInsert, 30, 0, 9000}, {kInsert, 31, 0, 40000}, {kClose}},
       .firstSteps = {{kInsert, 25, 0, kMuch}, {kDelete, 25}}},
      // A killed writer has left as much, which is looked for.
      {.name = "lost",
       .steps = {{kInsert, 30, 0, 9000}, {kInsert, 31, 0, 40000}, {kClose}},
       .firstSteps = {{kInsert, 25, 0, kMuch}},
       .fatalSteps = {{kDelete, 25}}},
  };
  std::vector<Script> scripts;
  for (const Script& kind : kinds) {
    for (const bool outOfLine : {false, true}) {
      for (const auto& [lock, lockName] : {std::pair{LockKind::kNone, "/unlocked"},
                                           {LockKind::kRead, "/reading"},
                                           {LockKind::kWrite, "/writing"}}) {
        if ((kind.name == "many" || kind.name == "reuse") && lock != LockKind::kWrite) continue;
        const bool closes = std::ranges::count(kind.steps, kClose, &Step::kind) > 0;
        if (closes && lock != LockKind::kNone) continue;
        Script& script = scripts.emplace_back(kind);
        script.name += (outOfLine ? "/outofline" : "/inline") + std::string(lockName);
        script.keyword = outOfLine ? u"GEOMETRY_AND_BLOB_OUTOFLINE" : u"";
        script.heldLock = lock;
      }
    }
  }
  return scripts;
}

// What the victim leaves for its parent.
struct Diary {
  size_t stepsDone = 0;
  std::array<bool, 64> succeeded = {};
  // The number of steps that took effect before the intruder's.
  std::optional<size_t> intrudedAfter;
  int64_t calls = 0;
  char complaint[512] = {};
};

// One script, and the workspace as it is before each trial.
class Trials {
 public:
  explicit Trials(const Script& script) : m_script(script) {
    TableUser user(Path(m_folder.Wide("initial")));
    bool made = SUCCEEDED(user.Create(script.keyword, script.gridSize));
    for (int32_t key = 1; key <= kInitialRows; ++key) {
      made = made && user.Perform({kInsert, key, 0, key % 3 == 2 ? 0 : 300}, &m_initial);
    }
    for (const Step& step : script.firstSteps) made = made && user.Perform(step, &m_initial);
    if (!made) throw std::runtime_error("cannot make the workspace");
  }

  // From now on the trials begin with what the fatal steps leave when their n-th call is their
  // last. False when they have fewer calls.
  bool BeginAfterDeath(int64_t call) {
    const Script fatal{.name = {}, .steps = m_script.fatalSteps, .heldLock = LockKind::kWrite};
    RestoreWorkspace();
    if (RunVictim(fatal, Fault::kDeath, call) != kDeathStatus) return false;
    TableUser reader(m_path);
    reader.Open();
    m_initial = ModelAfter(fatal, reader, /*victimDied=*/true);
    fs::remove_all(m_folder.Narrow("initial"));
    fs::copy(m_folder.Narrow("trial"), m_folder.Narrow("initial"));
    return true;
  }

  // Empty when all is well.
  std::string Try(Fault fault, int64_t call) {
    RestoreWorkspace();
    TableUser witness(m_path);
    if (witness.Run({kQuery}, m_initial) != S_OK) return "witness: cannot read the table";

    const int status = RunVictim(m_script, fault, call);
    if (status != 0 && status != kDeathStatus)
      return "the victim ended with " + std::to_string(status);
    if (m_diary->complaint[0] != 0) return m_diary->complaint;
    if (status != 0 && !IsDeletedWhole()) return "a deletion leaves files";
    return Inspect(witness, ModelAfter(m_script, witness, /*victimDied=*/status != 0));
  }

  bool WasCallReached(int64_t call) const { return m_diary->calls >= call; }
  std::string ResultsOfLastTrial() const {
    std::string text;
    for (size_t i = 0; i < m_diary->stepsDone; ++i) text += m_diary->succeeded[i] ? '+' : '-';
    return text;
  }

 private:
  static constexpr Step kVictimsLastStep = {kInsert, 9000, 0, 20};
  static constexpr Step kIntrudersStep = {kInsert, 8000, 2, 30};

  void RestoreWorkspace() const {
    fs::remove_all(m_folder.Narrow("trial"));
    fs::copy(m_folder.Narrow("initial"), m_folder.Narrow("trial"));
  }

  int RunVictim(const Script& script, Fault fault, int64_t call) {
    *m_diary = {};
    ChildProcess victim([&] {
      PlayVictim(script, fault, call);
      return 0;
    });
    const int status = victim.Wait();
    if (status == kDeathStatus) m_diary->calls = call;
    return status;
  }

  void Complain(const std::string& complaint) {
    if (m_diary->complaint[0] == 0)
      complaint.copy(m_diary->complaint, sizeof m_diary->complaint - 1);
  }

  void PlayVictim(const Script& script, Fault fault, int64_t call) {
    TableUser victim(m_path);
    TableLockHolder held(&victim.GetCatalog(), TableUser::kTable, script.heldLock);
    if (FAILED(victim.Open()) || FAILED(held.Acquire())) return Complain("victim: cannot begin");

    Model model = m_initial;
    const Step* current = nullptr;
    InjectFault(fault, call, [&] { PlayIntruder(*current, &model); });
    for (const Step& step : script.steps) {
      current = &step;
      TakeFailedSync();
      const HRESULT result = Guarded([&] { return victim.Run(step, model); });
      if (result == TableUser::kWrongAnswer) Complain("victim: a query gave a wrong answer");
      // What a killed writer has left is synced for him. If that fails, his note stays.
      const bool syncsOwnRows = step.kind == kClose && script.fatalSteps.empty();
      if (syncsOwnRows && TakeFailedSync() && SUCCEEDED(result)) {
        Complain("victim: was not told that the rows may not be on the disk");
      }
      const FaultPause pause;
      if (SUCCEEDED(result)) model.Apply(step);
      if (m_diary->intrudedAfter == m_diary->stepsDone + 1) model.Apply(kIntrudersStep);
      m_diary->succeeded[m_diary->stepsDone++] = SUCCEEDED(result);
    }
    if (script.heldLock == LockKind::kWrite) Guarded([&] { return held.Release(); });
    m_diary->calls = CountedCalls();
    InjectFault(Fault::kNone);

    if (!victim.Perform(kVictimsLastStep, &model)) Complain("victim: cannot go on writing");
    const std::string difference = victim.FindDifference(model, /*needsIndexes=*/false);
    if (!difference.empty()) Complain("victim: " + difference);
  }

  // Tries it on a copy of what the victim has left.
  bool IsDeletedWhole() const {
    const fs::path copy = m_folder.Narrow("copy");
    fs::copy(m_folder.Narrow("trial"), copy);
    Catalog catalog{Path(m_folder.Wide("copy"))};
    const bool isDeleted = SUCCEEDED(catalog.Open()) && catalog.DeleteWorkspace() == S_OK;
    return fs::remove_all(copy) == 0 && isDeleted;
  }

  // Opens the table in the middle of `step`. Unless the locks refuse it, it finds the table as it
  // is before or after that step, and adds a row.
  void PlayIntruder(const Step& step, Model* model) {
    // Its look-up would wait a second for the list of tables.
    if (step.kind == kCreateTable) return;
    TableUser intruder(m_path);
    if (FAILED(intruder.Open())) return Complain("intruder: cannot open the table");
    HRESULT result = intruder.Run({kQuery}, *model);
    if (result == kErrLockConflict) return;
    const bool isStepDone = result == TableUser::kWrongAnswer;
    if (isStepDone) {
      Model after = *model;
      after.Apply(step);
      result = intruder.Run({kQuery}, after);
    }
    if (result != S_OK) return Complain("intruder: a query failed or gave a wrong answer");
    if (FAILED(intruder.Run(kIntrudersStep, *model))) return;
    m_diary->intrudedAfter = m_diary->stepsDone + isStepDone;
    if (!isStepDone) model->Apply(kIntrudersStep);
  }

  // The step under way at a death may have been done, but then entirely: `reader` finds out.
  Model ModelAfter(const Script& script, TableUser& reader, bool victimDied) const {
    Model model = m_initial;
    for (size_t i = 0; i <= m_diary->stepsDone; ++i) {
      if (m_diary->intrudedAfter == i) model.Apply(kIntrudersStep);
      if (m_diary->succeeded[i]) model.Apply(script.steps[i]);
    }
    if (!victimDied) {
      model.Apply(kVictimsLastStep);
    } else if (m_diary->stepsDone < script.steps.size() &&
               !reader.FindDifference(model, /*needsIndexes=*/false).empty()) {
      model.Apply(script.steps[m_diary->stepsDone]);
    }
    return model;
  }

  std::string Inspect(TableUser& witness, Model model) {
    std::string difference = witness.FindDifference(model, /*needsIndexes=*/false);
    if (!difference.empty()) return "witness: " + difference;

    TableUser newcomer(m_path);
    if (FAILED(newcomer.Open())) return "newcomer: cannot open the workspace";
    difference = newcomer.FindDifference(model, /*needsIndexes=*/false);
    if (!difference.empty()) return "newcomer: " + difference;

    for (const Step& step : {Step{kInsert, 9001}, {kInsert, 9002, 1, 300}, {kInsert, 9003, 0, 5}}) {
      if (!witness.Perform(step, &model)) return "witness: cannot go on writing";
    }
    difference = newcomer.FindLeftovers();
    if (!difference.empty()) return "newcomer: " + difference;
    difference = newcomer.FindDifference(model, /*needsIndexes=*/true);
    if (difference.empty()) difference = witness.FindDifference(model, /*needsIndexes=*/true);
    return difference.empty() ? "" : "after more writing: " + difference;
  }

  const Script& m_script;
  const ScratchFolder m_folder;
  const Path m_path{m_folder.Wide("trial")};
  const SharedMemory<Diary> m_diary;
  Model m_initial;
};

const std::map<Fault, const char*> kFaultNames = {{Fault::kDeath, "death"},
                                                  {Fault::kOneError, "one error"},
                                                  {Fault::kBrokenDisk, "broken disk"},
                                                  {Fault::kFullDisk, "full disk"},
                                                  {Fault::kNoDescriptors, "no descriptors"},
                                                  {Fault::kNoMemory, "no memory"},
                                                  {Fault::kIntruder, "intruder"}};

// Counts trials and tells of those that fail.
class Campaign {
 public:
  void Run(const Script& script, Fault fault, int64_t stride) {
    if (script.fatalSteps.empty()) {
      Trials trials(script);
      return Sweep(trials, script.name, fault, stride);
    }
    for (int64_t death = 1;; death += stride) {
      Trials trials(script);
      if (!trials.BeginAfterDeath(death)) return;
      Sweep(trials, script.name + " after death at call " + std::to_string(death), fault, stride);
    }
  }

  int Finish() const {
    std::printf("%ld trials, %ld failed\n", m_trialCount, m_failureCount);
    return m_trialCount > 0 && m_failureCount == 0 ? 0 : 1;
  }

 private:
  // Until a call is asked for that the script does not reach.
  void Sweep(Trials& trials, const std::string& name, Fault fault, int64_t stride) {
    for (int64_t call = 1 + m_trialCount % stride;; call += stride) {
      ++m_trialCount;
      if (const std::string complaint = trials.Try(fault, call); !complaint.empty()) {
        ++m_failureCount;
        std::printf("%s, %s at call %ld, steps %s: %s\n", name.c_str(), kFaultNames.at(fault), call,
                    trials.ResultsOfLastTrial().c_str(), complaint.c_str());
        std::fflush(stdout);
      }
      if (!trials.WasCallReached(call)) return;
    }
  }

  int64_t m_trialCount = 0;
  int64_t m_failureCount = 0;
};

int Torture(int64_t stride, std::string_view namePart) {
  Campaign campaign;
  for (const Script& script : MakeScripts()) {
    for (const auto& [fault, name] : kFaultNames) {
      const bool isWanted = (script.name + ", " + name).find(namePart) != std::string::npos;
      if (isWanted) campaign.Run(script, fault, stride);
    }
  }
  return campaign.Finish();
}

// Each script and each fault at least once, and densely where mistakes have been made.
int TortureSample() {
  const struct {
    const char* script;
    Fault fault;
    int64_t stride;
  } kSample[] = {{"insert/outofline/unlocked", Fault::kFullDisk, 3},
                 {"update/outofline/writing", Fault::kDeath, 2},
                 {"update/outofline/unlocked", Fault::kBrokenDisk, 5},
                 {"update/inline/reading", Fault::kNoDescriptors, 1},
                 {"delete/inline/unlocked", Fault::kBrokenDisk, 4},
                 {"truncate/inline/writing", Fault::kNoDescriptors, 1},
                 {"refused/inline/writing", Fault::kOneError, 1},
                 {"blocks/inline/unlocked", Fault::kBrokenDisk, 1},
                 {"gaps/inline/writing", Fault::kDeath, 7},
                 {"index/inline/unlocked", Fault::kDeath, 7},
                 {"load/inline/unlocked", Fault::kIntruder, 11},
                 {"addfield/outofline/unlocked", Fault::kDeath, 5},
                 {"addfield/inline/writing", Fault::kFullDisk, 2},
                 {"deletefield/outofline/unlocked", Fault::kDeath, 3},
                 {"deletefield/inline/reading", Fault::kOneError, 17},
                 {"renamefield/outofline/unlocked", Fault::kBrokenDisk, 5},
                 {"compact/outofline/writing", Fault::kBrokenDisk, 7},
                 {"compact/inline/unlocked", Fault::kIntruder, 13},
                 {"swaps/inline/unlocked", Fault::kDeath, 5},
                 {"many/outofline/writing", Fault::kFullDisk, 2},
                 {"reuse/inline/writing", Fault::kOneError, 3},
                 {"definitions/inline/unlocked", Fault::kDeath, 3},
                 {"reopen/inline/unlocked", Fault::kOneError, 7},
                 {"recovery/outofline/unlocked", Fault::kDeath, 17},
                 {"blocks/inline/writing", Fault::kNoMemory, 5},
                 {"space/inline/unlocked", Fault::kOneError, 29},
                 {"lost/inline/unlocked", Fault::kOneError, 16}};
  const std::vector<Script> scripts = MakeScripts();
  Campaign campaign;
  for (const auto& [name, fault, stride] : kSample) {
    const auto script = std::ranges::find(scripts, name, &Script::name);
    if (script == scripts.end()) throw std::logic_error(name);
    campaign.Run(*script, fault, stride * kSampleThinning);
  }
  return campaign.Finish();
}

}  // namespace
}  // namespace tabrinx

// Freed memory that is held back would be copied at every fork.
extern "C" const char* __asan_default_options() { return "quarantine_size_mb=8"; }

int main(int argc, char** argv) {
  // So every reader keeps its caches, and a change that does not touch the row file goes unseen.
  tabrinx::ChangeWatch::SetMinimumAge({});
  if (argc < 2) return tabrinx::TortureSample();
  return tabrinx::Torture(std::max(std::atol(argv[1]), 1L), argc > 2 ? argv[2] : "");
}
