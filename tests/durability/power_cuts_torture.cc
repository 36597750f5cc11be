// Cuts the power at any moment of some scripts. Each script runs once while its calls are recorded;
// then images are made of what a cut after the n-th call could leave on the disk, and each is
// opened in a process of its own. What has been closed must be as it was, and what was being
// written must open, take changes, and hold no row but those it was given.
//
//   power_cuts_torture                    a sample of the cuts, in seconds
//   power_cuts_torture STRIDE [NAME]      every STRIDE-th cut of each script with NAME in its name
//   power_cuts_torture pages [NAME]       likewise, before each wait for the disk, images in which
//                                         one page alone is missing, is there, or is outdated
//   power_cuts_torture 0 NAME CUT SEED    one image again, which is left in the present folder
//
// Each failure is told with the arguments that repeat it.

#include <linux/capability.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <cstdio>
#include <cstdlib>
#include <deque>
#include <filesystem>
#include <fstream>
#include <memory>
#include <optional>
#include <set>
#include <span>

#include "tests/durability/dataset_operations.h"
#include "tests/durability/simulated_disk.h"
#include "tests/durability/system_faults.h"
#include "tests/durability/table_user.h"
#include "tests/support/child_process.h"
#include "tests/support/scratch_folder.h"

namespace tabrinx {
namespace {

namespace fs = std::filesystem;
using enum Step::Kind;

constexpr int64_t kPageSize = 4096;
constexpr int64_t kImagesOfCut = 8;
// How many cuts of each script the short run tries, and how many images in which one page fares
// unlike all others. Under the address sanitizer an image takes many times as long.
#ifdef __SANITIZE_ADDRESS__
constexpr int64_t kSampleSize = 1;
constexpr int64_t kSampleSizeOfPages = 1;
#else
constexpr int64_t kSampleSize = 4;
constexpr int64_t kSampleSizeOfPages = 6;
#endif
// No image takes a fraction of this to inspect, unless something goes on for ever.
constexpr int kMaxSecondsOfImage = 120;

class Scenario {
 public:
  explicit Scenario(std::string name) : m_name(std::move(name)) {}
  virtual ~Scenario() = default;

  const std::string& GetName() const { return m_name; }

  // Makes the workspace, and closes it.
  virtual void Prepare(const Path& folder) = 0;
  // Adds what the disk has besides the files that have been prepared.
  virtual void CompleteDisk(SimulatedDisk*) const {}
  // Takes the next step in the workspace. False, with nothing left open, when it was the last.
  virtual bool TakeStep() = 0;
  // Opens an image for writing and closes it, so that whatever a cut has left is mended.
  virtual void Mend(const Path& folder) const = 0;
  // Throws what is wrong in `folder`, the image of a cut after so many steps. `isInStep` when the
  // next had begun. `isBrief` leaves out what hardly depends on the image.
  virtual void Inspect(const Path& folder, size_t stepsDone, bool isInStep, bool isBrief) const = 0;

 private:
  const std::string m_name;
};

// Makes the files of a folder read-only while it lives.
class ReadOnlyFolder {
 public:
  explicit ReadOnlyFolder(const Path& folder) : m_folder(folder.Text()) {
    Set(fs::perm_options::remove);
  }
  ReadOnlyFolder(const ReadOnlyFolder&) = delete;
  ReadOnlyFolder& operator=(const ReadOnlyFolder&) = delete;
  ~ReadOnlyFolder() { Set(fs::perm_options::add); }

 private:
  void Set(fs::perm_options change) const {
    constexpr fs::perms kWrite =
        fs::perms::owner_write | fs::perms::group_write | fs::perms::others_write;
    for (const fs::directory_entry& file : fs::directory_iterator(m_folder)) {
      fs::permissions(file, kWrite, change);
    }
  }

  const fs::path m_folder;
};

// Its file can be read and not written from now on.
void ForbidNote(const Path& file) {
  const fs::path note = UnsyncedNote::PathFor(file).Text();
  std::ofstream(note, std::ios::app).close();
  fs::permissions(note, fs::perms::owner_read);
}

// Each note begins with the id of the boot in which it was written, as text. With another first
// letter it counts as one of an earlier boot, and with a third as one of a boot before that.
void PretendRestart(const fs::path& folder) {
  for (const fs::directory_entry& entry : fs::directory_iterator(folder)) {
    if (entry.path().extension() != ".unsynced" || entry.file_size() == 0) continue;
    std::fstream note(entry.path(), std::ios::in | std::ios::out | std::ios::binary);
    const int letter = note.peek();
    note.seekp(0);
    note.put(letter == '0' ? '1' : letter == '1' ? '2' : '0');
  }
}

// --- Rows of one table ---------------------------------------------------------------------------

// Kills the writers. Others take their place.
constexpr Step kKill = {kClose, -1};

struct RowScript {
  std::string name;
  std::vector<Step> steps;
  // As many of a second writer, which take turns with the first's.
  std::vector<Step> othersSteps = {};
  int32_t initialRows = 40;
  // New rows that come before the others, and are lost in a first cut: the disk has their pages,
  // but not the sizes that the files have had with them.
  std::vector<Step> lostSteps = {};
  std::u16string keyword = {};
  int32_t moreFields = 0;
  // The write lock is held from each opening to its closing, so writes go through mappings.
  bool holdsLock = false;
  // As on a full disk. Then each step is on the disk when it is done.
  bool hasNoNote = false;
};

class RowScenario : public Scenario {
 public:
  explicit RowScenario(const RowScript& script) : Scenario(script.name), m_script(script) {
    m_script.steps.push_back({kClose});
    if (!m_script.othersSteps.empty()) m_script.othersSteps.push_back({kClose});
  }

  void Prepare(const Path& folder) override {
    TableUser user(folder);
    Require(user.Create(m_script.keyword, /*gridSize=*/16, m_script.moreFields));
    Model model;
    {
      TableLockHolder lock(&user.GetCatalog(), TableUser::kTable, LockKind::kWrite);
      Require(lock.Acquire());
      for (int32_t key = 1; key <= m_script.initialRows; ++key) {
        Expect(user.Perform({kInsert, key, 0, key % 3 == 2 ? 0 : 150}, &model), "no first rows");
      }
    }
    TableEntry entry;
    Require(user.GetCatalog().LookUpTable(TableUser::kTable, &entry));
    Expect(user.Perform({kClose}, &model), "the first rows cannot be closed");
    if (m_script.hasNoNote) ForbidNote(user.GetCatalog().TableFilePath(entry.id, false));
    m_folder = folder;
    m_states = {model};
    m_rows = {model.Rows()};
    m_lastSyncs = {0};
    StartUsers();
    if (!m_script.lostSteps.empty()) LoseSteps(model);
  }

  void CompleteDisk(SimulatedDisk* disk) const override {
    for (const auto& [name, bytes] : m_bytesBehindEnds) disk->PutBehindEnd(name, bytes);
  }

  bool TakeStep() override {
    const size_t turn = m_states.size() - 1;
    const size_t who = turn % m_users.size();
    const std::vector<Step>& steps = who == 0 ? m_script.steps : m_script.othersSteps;
    const Step step = steps.at(turn / m_users.size());
    TableUser& user = m_users[who];
    Model model = m_states.back();
    const bool isKill = step.key == kKill.key;
    if (isKill) {
      KillUsers();
      StartUsers();
    } else {
      if (step.kind == kClose) m_heldLock.reset();
      Expect(user.Perform(step, &model), "step " + std::to_string(turn) + " fails");
    }
    if (m_script.holdsLock && !m_heldLock && step.kind != kClose) {
      m_heldLock = std::make_unique<TableLockHolder>(&user.GetCatalog(), TableUser::kTable,
                                                     LockKind::kWrite);
      Require(m_heldLock->Acquire());
    }
    m_states.push_back(model);
    m_rows.push_back(model.Rows());
    const bool isSynced = m_script.hasNoNote || (step.kind == kClose && !isKill);
    m_lastSyncs.push_back(isSynced ? turn + 1 : m_lastSyncs.back());
    const bool isLast = turn + 1 == m_script.steps.size() + m_script.othersSteps.size();
    if (isLast) m_users.clear();
    return !isLast;
  }

  void Mend(const Path& folder) const override {
    TableUser user(folder);
    user.Run({kDelete, 77777}, {});  // There is no such row.
    user.Run({kClose}, {});
  }

  void Inspect(const Path& folder, size_t stepsDone, bool isInStep, bool isBrief) const override {
    const size_t lastSync = m_lastSyncs[stepsDone];
    const std::span states =
        std::span(m_rows).subspan(lastSync, stepsDone + isInStep + 1 - lastSync);
    const bool isClosed = states.size() == 1;
    const Versions versions = FindVersions(states);
    DescribedRows rows;
    {
      const ReadOnlyFolder readOnly(folder);
      TableUser reader(folder);
      Expect(reader.ReadRows(&rows) == S_OK, "who may only read cannot");
      ExpectAllowedRows(versions, rows);
      if (!isBrief) Demand(reader.FindDifference(rows, /*needsIndexes=*/false), "for a reader");
    }

    TableUser user(folder);
    rows.clear();
    Expect(user.ReadRows(&rows) == S_OK, "the rows cannot be read");
    ExpectAllowedRows(versions, rows);
    const bool needsIndexes = isClosed && !m_script.hasNoNote;
    if (!isBrief) Demand(user.FindDifference(rows, needsIndexes), "at first");

    TakeChanges(user, versions, &rows);
    Demand(user.FindDifference(rows, /*needsIndexes=*/true), "after changes");
    if (isBrief) return;
    Demand(user.FindLeftovers(), "after changes");
    Demand(user.FindDifference(rows, /*needsIndexes=*/true), "after compaction");
    Expect(user.Run({kClose}, {}) == S_OK, "the table cannot be closed");
    TableUser newcomer(folder);
    Require(newcomer.Open());
    Demand(newcomer.FindDifference(rows, /*needsIndexes=*/true), "after closing");
  }

 private:
  void StartUsers() {
    m_users.clear();
    m_users.emplace_back(m_folder);
    if (!m_script.othersSteps.empty()) m_users.emplace_back(m_folder);
  }

  void LoseSteps(Model model) {
    const fs::path folder = m_folder.Text();
    std::map<fs::path, uintmax_t> oldSizes;
    for (const fs::directory_entry& file : fs::directory_iterator(folder)) {
      oldSizes[file.path()] = file.file_size();
    }
    for (const Step& step : m_script.lostSteps) {
      Expect(m_users[0].Perform(step, &model), "a row that is to be lost cannot be stored");
    }
    KillUsers();
    for (const auto& [path, size] : oldSizes) {
      if (path.extension() == ".unsynced" || fs::file_size(path) <= size) continue;
      std::string bytes(kPageSize - size % kPageSize, '\0');
      std::ifstream stream(path, std::ios::binary);
      stream.seekg(size);
      stream.read(bytes.data(), bytes.size());
      m_bytesBehindEnds[path.filename()] = bytes;
      fs::resize_file(path, size);
    }
    PretendRestart(folder);
    StartUsers();
  }

  // The system closes their files, and nothing that they would have done is done.
  void KillUsers() {
    static auto& killed = *new std::deque<std::deque<TableUser>>;
    static auto& killedLocks = *new std::deque<std::unique_ptr<TableLockHolder>>;
    killed.push_back(std::move(m_users));
    killedLocks.push_back(std::move(m_heldLock));
    std::vector<int> descriptors;
    for (const fs::directory_entry& entry : fs::directory_iterator("/proc/self/fd")) {
      std::error_code error;
      const std::string path = fs::read_symlink(entry.path(), error);
      if (path.starts_with(ToUtf8(m_folder.Text()))) {
        descriptors.push_back(std::stoi(entry.path().filename()));
      }
    }
    for (const int descriptor : descriptors) close(descriptor);
  }

  static void Demand(const std::string& difference, const std::string& when) {
    Expect(difference.empty(), when + ": " + difference);
  }

  // What each row may be, by its key. An empty text stands for a row that is not there.
  using Versions = std::map<int32_t, std::set<std::string_view>>;

  static Versions FindVersions(std::span<const DescribedRows> states) {
    Versions versions;
    for (const DescribedRows& state : states) {
      for (const auto& [key, row] : state) versions[key].insert(row);
    }
    for (auto& [key, rows] : versions) {
      const auto hasRow = [key = key](const DescribedRows& state) { return state.contains(key); };
      if (!std::ranges::all_of(states, hasRow)) rows.insert("");
    }
    return versions;
  }

  // A row that is alike in all states must be there as it was. Others may be as in one of them, or
  // missing.
  void ExpectAllowedRows(const Versions& allowed, const DescribedRows& rows) const {
    for (const auto& [key, row] : rows) {
      Expect(allowed.contains(key), "a row that nobody has written: " + row);
    }
    for (const auto& [key, versions] : allowed) {
      const auto found = rows.find(key);
      const std::string_view row = found == rows.end() ? std::string_view() : found->second;
      const bool mayBeMissing = versions.size() > 1;
      const bool isAllowed = versions.contains(row) || (mayBeMissing && row.empty()) ||
                             (!m_script.keyword.empty() && IsMixed(versions, row));
      if (isAllowed) continue;
      const std::string keyText = std::to_string(key);
      Expect(false, row.empty() ? "the row " + keyText + " is lost"
                                : "the row " + keyText + " has become " + std::string(row));
    }
  }

  // Fields that are stored out of line can be older or newer than the rest of their row, or NULL.
  static bool IsMixed(const std::set<std::string_view>& versions, std::string_view row) {
    const auto valuesOf = [](std::string_view text) {
      std::vector<std::string_view> values;
      for (size_t start = 0, end = 0; (end = text.find('|', start)) != text.npos; start = end + 1) {
        values.push_back(text.substr(start, end - start));
      }
      return values;
    };
    const std::vector<std::string_view> values = valuesOf(row);
    for (size_t i = 0; i < values.size(); ++i) {
      const bool isKnown = std::ranges::any_of(versions, [&](std::string_view version) {
        const std::vector<std::string_view> known = valuesOf(version);
        return i < known.size() && known[i] == values[i];
      });
      if (!isKnown && values[i] != "NULL") return false;
    }
    return versions.size() > 1 && !values.empty();
  }

  // New rows go where lost ones may have been. The first and the last row change, and those go that
  // had just been changed: what the cut has left of them must not lead into other rows.
  static void TakeChanges(TableUser& user, const Versions& versions, DescribedRows* rows) {
    std::vector<Step> steps = {{kInsert, 90001, 1, 30}, {kInsert, 90002}, {kInsert, 90003, 2, 200}};
    if (rows->size() > 2) {
      steps.push_back({kUpdate, rows->begin()->first, 3, 700});
      steps.push_back({kDelete, std::next(rows->begin())->first});
      steps.push_back({kUpdate, rows->rbegin()->first, 4, 5});
    }
    for (const auto& [key, row] : *rows) {
      const bool hasChanged = versions.at(key).size() > 1;
      if (hasChanged && std::ranges::count(steps, key, &Step::key) == 0) {
        steps.push_back({kDelete, key});
      }
    }
    for (const Step& step : steps) {
      Model model;
      if (step.kind != kInsert) model.rows[step.key] = step;
      Expect(user.Perform(step, &model),
             "the table does not take a change of row " + std::to_string(step.key));
      rows->erase(step.key);
      rows->merge(model.Rows());
    }
  }

  RowScript m_script;
  Path m_folder;
  std::vector<Model> m_states;        // by the number of steps that have been taken
  std::vector<DescribedRows> m_rows;  // likewise
  std::vector<size_t> m_lastSyncs;    // likewise, the state that was last sure to last
  std::map<std::string, std::string> m_bytesBehindEnds;  // by file, what a first cut has left there
  std::deque<TableUser> m_users;
  std::unique_ptr<TableLockHolder> m_heldLock;
};

std::vector<RowScript> MakeRowScripts() {
  const auto inserts = [](int32_t first, int32_t count, int32_t size = 100) {
    std::vector<Step> steps;
    for (int32_t key = first; key < first + count; ++key) steps.push_back({kInsert, key, 0, size});
    return steps;
  };
  std::vector<Step> sessions;
  for (int32_t key = 41; key < 53; key += 3) {
    for (const Step& step : inserts(key, 3)) sessions.push_back(step);
    sessions.insert(sessions.end(), {{kUpdate, key - 5, 1, 300}, {kDelete, key - 39}, {kClose}});
  }
  std::vector<Step> reuse;
  for (int32_t key = 5; key < 25; ++key) reuse.push_back({kDelete, key});
  // Space is used again only after a closing. These rows are shorter than the old ones and do not
  // begin where those did.
  reuse.push_back({kClose});
  for (int32_t key = 41; key < 61; ++key) reuse.push_back({kInsert, key, 0, key * 37 % 140});
  reuse.insert(reuse.end(), {{kUpdate, 30, 1, 20}, {kDelete, 45}, {kDelete, 46}, {kClose}});
  for (int32_t key = 61; key < 71; ++key) reuse.push_back({kInsert, key, 0, key * 53 % 90});
  // So much is freed here that space is used again before the closing.
  std::vector<Step> megabytes = inserts(41, 2, 1'000'000);
  for (int32_t round = 1; round <= 5; ++round) {
    megabytes.push_back({kUpdate, 41, round, 1'000'000 + round * 1237});
    megabytes.push_back({kUpdate, 42, round, 1'000'000 - round * 2111});
  }
  // Their space is joined, given to several rows at once, and joined again.
  std::vector<Step> rounds;
  for (int32_t round = 1; round <= 4; ++round) {
    for (int32_t key = 3; key < 19; ++key) {
      rounds.push_back({kUpdate, key, round, 60 + (key * 37 + round * 101) % 90});
    }
    rounds.push_back({kClose});
  }
  // The same with rows that cross pages.
  std::vector<Step> longRounds;
  for (int32_t round = 1; round <= 6; ++round) {
    for (int32_t key = 3; key < 11; ++key) {
      longRounds.push_back({kUpdate, key, round, 3000 + (key * 1237 + round * 2111) % 9000});
    }
    longRounds.push_back({kClose});
  }
  // The new rows come to lie where the killed writer had others. Their entries are in another page,
  // so a cut can leave those of both.
  std::vector<Step> killedUnderLock;
  for (int32_t key = 3; key < 9; ++key) killedUnderLock.push_back({kUpdate, key, 1, 400});
  for (int32_t key = 3; key < 9; ++key) killedUnderLock.push_back({kDelete, key});
  killedUnderLock.push_back(kKill);
  for (const Step& step : inserts(1001, 6, 400)) killedUnderLock.push_back(step);
  // And these in the space between, which the repair has found.
  killedUnderLock.push_back({kClose});
  for (const Step& step : inserts(1007, 4, 90)) killedUnderLock.push_back(step);
  // A writer who is killed between two locks loses the space that he holds back, and leaves nothing
  // to repair. The next closing finds it. What it joins had several rows and marks.
  std::vector<Step> lostSpace = inserts(41, 9, 700'000);
  for (int32_t key = 41; key < 49; ++key) lostSpace.push_back({kDelete, key});
  lostSpace.insert(lostSpace.end(), {kKill, {kUpdate, 3, 1, 300}, {kClose}});
  for (int32_t key = 50; const int32_t size : {900'000, 9000, 50, 700'000, 120, 30'000, 600'000}) {
    lostSpace.push_back({kInsert, key++, 0, size});
  }
  lostSpace.insert(lostSpace.end(), {{kUpdate, 4, 1, 200}, {kDelete, 49}});
  // More is freed at once than a closing makes blank. The first row that finds other space lies at
  // the end, and the next one waits until that space is blank, too.
  std::vector<Step> largeDeletion = inserts(41, 16, 700'000);
  largeDeletion.push_back({kClose});
  for (int32_t key = 41; key < 57; ++key) largeDeletion.push_back({kDelete, key});
  largeDeletion.push_back({kClose});
  for (const Step& step : inserts(57, 14, 690'000)) largeDeletion.push_back(step);
  // One writer holds as much back while the other closes the table, who must not find that.
  std::vector<Step> holder;
  std::vector<Step> finder;
  for (int32_t key = 101; key < 109; ++key) holder.push_back({kInsertAtKey, key, 0, 700'000});
  for (int32_t key = 101; key < 109; ++key) holder.push_back({kDelete, key});
  for (int32_t key = 21; key < 36; ++key) finder.push_back({kUpdate, key, 1, 300});
  finder.push_back({kClose});
  for (int32_t key = 1; key < 6; ++key) {
    holder.push_back({kDelete, key});
    finder.push_back({kInsertAtKey, 200 + key, 0, 600'000 + key});
  }
  holder.insert(holder.end(), {{kUpdate, 6, 1, 300}, {kClose}, {kUpdate, 7, 1, 300}});
  finder.insert(finder.end(), {{kUpdate, 36, 1, 300}, {kClose}, {kUpdate, 37, 1, 300}});
  // With the ninth block that comes between others, all that are missing come. Later rows go there.
  std::vector<Step> betweenOthers = {{kInsertAtKey, 30'000}};
  for (int32_t i = 0; i < 12; ++i) {
    betweenOthers.push_back({kInsertAtKey, 2000 + i * 5 % 12 * 2048, 0, i * 10});
  }
  betweenOthers.insert(betweenOthers.end(), {{kInsertAtKey, 28'000},
                                             {kUpdate, 2000, 1, 400},
                                             {kDelete, 30'000},
                                             {kClose},
                                             {kInsertAtKey, 27'000},
                                             {kInsertAtKey, 31'000}});
  const std::vector<Step> sizes = {
      {kUpdate, 3, 1, 9000}, {kUpdate, 4, 1, 400}, {kUpdate, 3, 2, 10},   {kUpdate, 39, 1, 1},
      {kUpdate, 4, 2, 20},   {kUpdate, 3, 3, 800}, {kInsert, 41, 0, 5000}};
  // The entries of the rows 1636, 2455 and 3274 lie in two pages each.
  const auto atTornEntry = [&](int32_t key) {
    std::vector<Step> steps = inserts(key - 4, 8);
    steps.insert(steps.end(), {{kClose},
                               {kUpdate, key, 1, 300},
                               {kUpdate, key + 1, 1, 250},
                               {kUpdate, key, 2, 20'000},
                               {kUpdate, key - 1, 1, 500},
                               {kClose},
                               {kDelete, key},
                               {kUpdate, 5, 1, 500},
                               {kClose},
                               {kInsert, key + 4, 0, 40}});
    return steps;
  };
  // Its old position mixed with each new one leads near either, into rows that have been closed. In
  // those are many numbers, which pass for the lengths of records.
  std::vector<Step> positions = {{kUpdate, 5, 1, 3000}};
  for (int32_t key = 1641; key < 1677; key += 3) {
    positions.insert(positions.end(), {{kInsert, key},
                                       {kUpdate, 1636, key % 100, key - 1600},
                                       {kInsert, key + 1},
                                       {kInsert, key + 2},
                                       {kClose}});
  }
  std::vector<Step> longRows = inserts(41, 3, 20'000);
  longRows.insert(longRows.end(), {{kUpdate, 7, 1, 20'500},
                                   {kClose},
                                   {kUpdate, 41, 1, 21'000},
                                   {kUpdate, 8, 1, 17'000},
                                   {kDelete, 42},
                                   {kClose},
                                   {kInsert, 44, 0, 18'000},
                                   {kUpdate, 43, 2, 19'000},
                                   {kClose}});
  // Each ends so near the end of a page that only a part of the next one's head fits there.
  const auto toPageEnds = [](std::initializer_list<int32_t> sizes) {
    std::vector<Step> steps;
    for (const int32_t size : sizes) {
      steps.push_back({kInsert, 41 + static_cast<int32_t>(steps.size()), 0, size});
    }
    steps.insert(steps.end(), {{kClose}, {kDelete, 42}, {kUpdate, 43, 1, 100}, {kClose}});
    return steps;
  };
  const std::vector<Step> writer = {
      {kInsertAtKey, 41, 0, 50}, {kUpdate, 3, 1, 400}, {kInsertAtKey, 43}};
  const std::vector<Step> otherWriter = {
      {kInsertAtKey, 42, 0, 50}, {kUpdate, 4, 1, 400}, {kDelete, 5}};
  // The ids of the lost rows are not given out again.
  const std::vector<Step> afterLoss = {
      {kInsert, 61, 1, 90}, {kUpdate, 7, 1, 170}, {kInsert, 62},         {kClose},
      {kUpdate, 8, 1, 200}, {kDelete, 3},         {kInsert, 63, 1, 400}, {kClose}};
  return {
      {.name = "rows at a torn entry", .steps = atTornEntry(1636), .initialRows = 1631},
      {.name = "rows at a second torn entry", .steps = atTornEntry(2455), .initialRows = 2450},
      {.name = "rows at a third torn entry", .steps = atTornEntry(3274), .initialRows = 3269},
      {.name = "a row with a torn entry",
       .steps = positions,
       .initialRows = 1640,
       .moreFields = 60},
      {"long rows", longRows},
      {.name = "long rows out of line",
       .steps = longRows,
       .keyword = u"GEOMETRY_AND_BLOB_OUTOFLINE"},
      {"rows at the ends of pages", toPageEnds({1908, 4024, 4023, 300, 20'000})},
      {.name = "rows at the ends of pages out of line",
       .steps = toPageEnds({3931, 4088, 4089, 4087, 4086, 300, 20'000}),
       .keyword = u"GEOMETRY_AND_BLOB_OUTOFLINE"},
      {.name = "rows after lost ones", .steps = afterLoss, .lostSteps = inserts(41, 20, 70)},
      {.name = "rows out of line after lost ones",
       .steps = afterLoss,
       .lostSteps = inserts(41, 20, 70),
       .keyword = u"GEOMETRY_AND_BLOB_OUTOFLINE"},
      {.name = "rows beyond a block", .steps = inserts(1001, 40), .initialRows = 1000},
      {.name = "rows beyond a block, mapped",
       .steps = inserts(1001, 80),
       .initialRows = 1000,
       .holdsLock = true},
      {"rows that grow and shrink", sizes},
      {.name = "rows that grow and shrink out of line",
       .steps = sizes,
       .keyword = u"GEOMETRY_AND_BLOB_OUTOFLINE"},
      {"rows in freed space", reuse},
      {.name = "rows in freed space, mapped", .steps = reuse, .holdsLock = true},
      {"rows of ever other lengths", rounds},
      {"rows longer than a page", longRounds},
      {.name = "rows longer than a page, under one lock", .steps = longRounds, .holdsLock = true},
      {.name = "rows longer than a megabyte", .steps = megabytes, .holdsLock = true},
      {"rows in space that was lost", lostSpace},
      {"rows in space of a large deletion", largeDeletion},
      {"rows in several sessions", sessions},
      {.name = "rows that enlarge the extent",
       .steps = {{kInsert, 41, 5}, {kInsert, 42, 9}, {kUpdate, 7, 12}},
       .moreFields = 170},
      {"rows far apart",
       {{kInsertAtKey, 5000}, {kInsertAtKey, 2000, 0, 10}, {kUpdate, 2000, 1, 400}}},
      {"rows in blocks between many others", betweenOthers},
      {"rows beyond a gap",
       {{kInsertAtKey, 5000},
        {kClose},
        {kInsertAtKey, 6200},
        {kInsertAtKey, 7300, 0, 10},
        {kUpdate, 5000, 1, 400},
        {kInsertAtKey, 9300},
        {kClose},
        {kInsertAtKey, 13400}}},
      {"rows through a compaction",
       {{kDelete, 5}, {kUpdate, 6, 1, 700}, {kCompact}, {kInsert, 41}, {kUpdate, 7, 1, 800}}},
      {"rows after all have gone", {{kTruncate}, {kInsertAtKey, 41, 1, 50}, {kInsertAtKey, 42}}},
      {"rows and indexes", {{kCreateIndex}, {kInsert, 41}, {kDropIndex}, {kInsert, 42, 0, 60}}},
      {"rows loaded at once",
       {{kLoadOnlyOn}, {kInsert, 41}, {kDelete, 3}, {kLoadOnlyOff}, {kInsert, 42}}},
      {"rows of killed writers",
       {{kInsert, 41, 0, 50},
        {kUpdate, 3, 1, 400},
        kKill,
        {kDelete, 4},
        {kInsert, 42},
        {kClose},
        {kInsert, 43},
        {kDelete, 5},
        kKill,
        {kUpdate, 6, 1, 5},
        {kClose},
        {kInsertAtKey, 60, 0, 70}}},
      {.name = "rows of a writer killed under the lock",
       .steps = killedUnderLock,
       .initialRows = 1000,
       .holdsLock = true},
      {.name = "rows of two writers", .steps = writer, .othersSteps = otherWriter},
      {.name = "rows of two writers out of line",
       .steps = writer,
       .othersSteps = otherWriter,
       .keyword = u"GEOMETRY_AND_BLOB_OUTOFLINE"},
      {.name = "rows beside space of another writer", .steps = holder, .othersSteps = finder},
      {.name = "rows in freed space, without a note", .steps = reuse, .hasNoNote = true},
      {.name = "rows without a note",
       .steps = {{kInsert, 41, 1, 50}, {kUpdate, 3, 1, 400}, {kDelete, 4}, kKill, {kUpdate, 5, 1}},
       .hasNoNote = true},
  };
}

// --- Datasets ------------------------------------------------------------------------------------

class DatasetScenario : public Scenario {
 public:
  explicit DatasetScenario(const Operation& operation, bool hasNote = true)
      : Scenario(operation.name + (hasNote ? "" : " without a note")),
        m_operation(operation),
        m_hasNote(hasNote) {}

  void Prepare(const Path& folder) override {
    const ScratchFolder scratch;
    Require(CreateOperationsWorkspace(folder));
    const auto addStatesAlong = [&](const std::vector<Action>& actions) {
      const fs::path copy = scratch.Narrow("copy");
      fs::remove_all(copy);
      fs::copy(fs::path(folder.Text()), copy);
      ExtendedCatalog catalog{Path(copy.u16string())};
      Require(catalog.Open());
      m_states.push_back(State::Of(catalog));
      for (const Action& action : actions) {
        Require(action(catalog));
        m_states.push_back(State::Of(catalog));
      }
    };
    addStatesAlong(m_operation.halfWays);
    addStatesAlong({m_operation.action});
    if (!m_hasNote) ForbidNote(folder / u"kvt");
    m_catalog.emplace(folder);
    Require(m_catalog->Open());
  }

  bool TakeStep() override {
    if (m_stepsDone++ == 0) {
      Require(m_operation.action(*m_catalog));
      return true;
    }
    Require(m_catalog->Close());
    m_catalog.reset();
    return false;
  }

  void Mend(const Path& folder) const override {
    ExtendedCatalog catalog(folder);
    if (catalog.Open() == S_OK) FinishEarlierChanges(catalog);
    catalog.Close();
  }

  void Inspect(const Path& folder, size_t stepsDone, bool, bool) const override {
    const State& finished = m_states.back();
    {
      const ReadOnlyFolder readOnly(folder);
      ExtendedCatalog reader(folder);
      Expect(reader.Open() == S_OK, "who may only read cannot open the workspace");
      const Picture tables = PictureOfTables(reader);
      Expect(std::ranges::count(m_states, tables, &State::tables) > 0,
             "a reader finds other tables");
      ExpectIndexesEqualScans(reader, tables, /*mustAnswer=*/false);
    }
    ExtendedCatalog catalog(folder);
    Expect(catalog.Open() == S_OK, "the workspace does not open");
    FinishEarlierChanges(catalog);
    const State state = State::Of(catalog);
    const bool isAllowed =
        stepsDone < 2 ? std::ranges::count(m_states, state) > 0 : state == finished;
    Expect(isAllowed, "finds" + state.Text());
    ExpectIndexesEqualScans(catalog, state.tables, /*mustAnswer=*/true);

    if (state != finished) {
      Expect(m_operation.action(catalog) == S_OK, "the operation cannot be repeated");
    }
    Expect(catalog.CompactDatabase() == S_OK, "the workspace cannot be compacted");
    Expect(State::Of(catalog) == finished, "repeating gives" + State::Of(catalog).Text());
    ExpectNoLeftovers(catalog);
    ExpectTablesTakeRows(catalog, catalog, finished.tables);
    Expect(catalog.Close() == S_OK, "the workspace cannot be closed");
    ExtendedCatalog newcomer(folder);
    Require(newcomer.Open());
    ExpectIndexesEqualScans(newcomer, finished.tables, /*mustAnswer=*/true);
  }

 private:
  const Operation m_operation;
  const bool m_hasNote;
  std::vector<State> m_states;  // all that a cut may leave; the last is the finished one
  std::optional<ExtendedCatalog> m_catalog;
  size_t m_stepsDone = 0;
};

class WorkspaceScenario : public Scenario {
 public:
  explicit WorkspaceScenario(bool isDeletion)
      : Scenario(isDeletion ? "delete workspace" : "create workspace"), m_isDeletion(isDeletion) {}

  void Prepare(const Path& folder) override {
    if (m_isDeletion) Require(CreateOperationsWorkspace(folder));
    m_catalog.emplace(folder);
    if (m_isDeletion) Require(m_catalog->Open());
  }

  bool TakeStep() override {
    if (m_isDeletion) {
      Require(m_catalog->DeleteWorkspace());
    } else {
      Require(m_catalog->Create());
      Require(m_catalog->Close());
    }
    m_catalog.reset();
    return false;
  }

  void Mend(const Path& folder) const override { ExtendedCatalog(folder).Open(); }

  void Inspect(const Path& folder, size_t stepsDone, bool, bool) const override {
    ExtendedCatalog catalog(folder);
    const bool isWhole = catalog.Open() == S_OK;
    Expect(isWhole != m_isDeletion || stepsDone == 0, "the step has been taken back");
    if (!isWhole) Expect(catalog.Create() == S_OK, "the workspace cannot be created again");
    Require(MakeTable(catalog, u"", TableXml("New", {{"N"}})));
    State::Of(catalog);
    ExpectTablesTakeRows(catalog, catalog, PictureOfTables(catalog));
    Expect(catalog.DeleteWorkspace() == S_OK, "the workspace cannot be deleted");
  }

 private:
  const bool m_isDeletion;
  std::optional<ExtendedCatalog> m_catalog;
};

// --- The cuts ------------------------------------------------------------------------------------

class Campaign {
 public:
  // Without a stride, kSampleSize cuts are spread over the scenario.
  void Run(Scenario& scenario, std::optional<int64_t> stride) {
    Record(scenario);
    const int64_t step = stride.value_or(std::max(m_cutCount / kSampleSize, int64_t{1}));
    // It varies, or a sample would always miss the same cuts.
    const int64_t firstCut = m_imageCount * 7919 % step;
    const int64_t waitStep =
        std::max(std::ssize(m_cutsBeforeWaits) / kSampleSizeOfPages, int64_t{1});
    int64_t waitCount = 0;
    ForEachCut([&](int64_t cut, size_t stepsDone, bool isInStep) {
      if (!stride && m_cutsBeforeWaits.contains(cut) && ++waitCount % waitStep == 0) {
        TryPages(scenario, cut, /*onlyOne=*/true, stepsDone, isInStep);
      }
      if (cut % step != firstCut) return;
      if (!stride) {
        return Try(scenario, cut, cut * kImagesOfCut + m_imageCount, stepsDone, isInStep);
      }
      for (int64_t i = 0; i < kImagesOfCut; ++i) {
        // 0 comes once for each cut.
        Try(scenario, cut, i == 0 ? 0 : cut * kImagesOfCut + i, stepsDone, isInStep);
      }
    });
  }

  void RunPages(Scenario& scenario) {
    Record(scenario);
    ForEachCut([&](int64_t cut, size_t stepsDone, bool isInStep) {
      if (!m_cutsBeforeWaits.contains(cut)) return;
      TryPages(scenario, cut, /*onlyOne=*/false, stepsDone, isInStep);
    });
  }

  // Tries one image. Leaves it in the present folder, and tells of the calls that led to it.
  void Repeat(Scenario& scenario, int64_t wantedCut, int64_t seed) {
    m_isRepetition = true;
    Record(scenario);
    ForEachCut([&](int64_t cut, size_t stepsDone, bool isInStep) {
      if (cut == wantedCut) Try(scenario, cut, seed, stepsDone, isInStep);
    });
  }

  int Finish() const {
    std::printf("%ld images, %ld failed\n", m_imageCount, m_failureCount);
    return m_imageCount > 0 && m_failureCount == 0 ? 0 : 1;
  }

 private:
  void Record(Scenario& scenario) {
    fs::remove_all(Folder("run"));
    fs::create_directory(Folder("run"));
    scenario.Prepare(Path(m_folder.Wide("run")));
    m_disk.emplace(Folder("run"));
    scenario.CompleteDisk(&*m_disk);
    m_callsOfSteps.clear();
    m_cutsBeforeWaits.clear();
    m_cutCount = 0;
    for (bool goesOn = true; goesOn;) {
      m_callsOfSteps.push_back(RecordDiskCalls([&] { goesOn = scenario.TakeStep(); }));
      for (const DiskCall& call : m_callsOfSteps.back()) {
        const bool isWait = call.kind == DiskCall::kSync || call.kind == DiskCall::kSyncFolder;
        if (isWait) m_cutsBeforeWaits.insert(m_cutCount);
        ++m_cutCount;
      }
    }
  }

  template <class Action>
  void ForEachCut(Action action) {
    int64_t cut = 0;
    for (size_t step = 0; step < m_callsOfSteps.size(); ++step) {
      const std::vector<DiskCall>& calls = m_callsOfSteps[step];
      for (size_t i = 0; i < calls.size(); ++i) {
        Apply(calls[i], &*m_disk);
        const bool isStepDone = i + 1 == calls.size();
        action(++cut, step + isStepDone, !isStepDone);
      }
    }
  }

  void Try(const Scenario& scenario, int64_t cut, int64_t seed, size_t stepsDone, bool isInStep) {
    WriteImage(*m_disk, seed);
    std::string complaint;
    if (seed % 3 == 1) complaint = RunApart([&] { CutAgain(scenario, seed); });
    if (m_isRepetition) {
      fs::remove_all("power_cut_image");
      fs::copy(Folder("image"), "power_cut_image");
    }
    const Path image(m_folder.Wide("image"));
    if (complaint.empty()) {
      complaint =
          RunApart([&] { scenario.Inspect(image, stepsDone, isInStep, /*isBrief=*/false); });
    }
    ++m_imageCount;
    if (!complaint.empty()) Report(scenario, cut, seed, stepsDone, complaint);
  }

  // Tries the images in which one page fares unlike all others. They share a process as long as
  // none fails: to start one takes longer than to inspect a small table.
  void TryPages(const Scenario& scenario, int64_t cut, bool onlyOne, size_t stepsDone,
                bool isInStep) {
    const int64_t count = std::ssize(m_disk->ListPageImages());
    if (count == 0) return;
    const int64_t first = onlyOne ? m_imageCount * 7919 % count + 1 : 1;
    const int64_t last = onlyOne ? first : count;
    int64_t& image = *m_pageImage;
    for (image = first; image <= last; ++image) {
      const std::string complaint = RunApart([&] {
        for (; image <= last; ++image) {
          alarm(kMaxSecondsOfImage);
          WriteImage(*m_disk, -image);
          scenario.Inspect(Path(m_folder.Wide("image")), stepsDone, isInStep, /*isBrief=*/true);
        }
      });
      if (!complaint.empty()) Report(scenario, cut, -image, stepsDone, complaint);
    }
    m_imageCount += last - first + 1;
  }

  void Report(const Scenario& scenario, int64_t cut, int64_t seed, size_t stepsDone,
              const std::string& complaint) {
    ++m_failureCount;
    std::printf("0 '%s' %ld %ld (step %zu): %s\n", scenario.GetName().c_str(), cut, seed, stepsDone,
                complaint.c_str());
    std::fflush(stdout);
  }

  // What the action throws in a process of its own; empty if nothing.
  template <class Action>
  std::string RunApart(Action action) const {
    (*m_complaint)[0] = 0;
    std::fflush(stdout);  // Else the process would tell its parent's texts again.
    ChildProcess process([&] {
      alarm(kMaxSecondsOfImage);
      try {
        action();
      } catch (const std::exception& error) {
        std::snprintf(m_complaint->data(), m_complaint->size(), "%s", error.what());
      }
      std::fflush(stdout);
      return 0;
    });
    const int status = process.Wait();
    return status == 0 ? m_complaint->data() : "the process ended with " + std::to_string(status);
  }

  // A negative seed is the number of an image in which one page fares unlike all others.
  void WriteImage(const SimulatedDisk& disk, int64_t seed) const {
    fs::remove_all(Folder("image"));
    fs::create_directory(Folder("image"));
    if (seed < 0) {
      disk.WriteImage(Folder("image"), disk.ListPageImages().at(-seed - 1));
    } else {
      disk.WriteImage(Folder("image"), static_cast<uint32_t>(seed));
    }
    PretendRestart(Folder("image"));
  }

  // Cuts the power once more, while the first cut is being mended.
  void CutAgain(const Scenario& scenario, int64_t seed) const {
    SimulatedDisk disk(Folder("image"));
    const std::vector<DiskCall> calls =
        RecordDiskCalls([&] { scenario.Mend(Path(m_folder.Wide("image"))); });
    const int64_t cut = seed * 7919 % (std::ssize(calls) + 1);
    if (m_isRepetition) std::puts("The second cut follows these calls:");
    for (int64_t i = 0; i < cut; ++i) Apply(calls[i], &disk);
    WriteImage(disk, seed);
  }

  void Apply(const DiskCall& call, SimulatedDisk* disk) const {
    disk->Apply(call);
    if (!m_isRepetition || m_imageCount > 0) return;
    constexpr const char* kKinds[] = {"create", "write", "sync", "sync folder", "rename", "remove"};
    std::printf("  %s %s", kKinds[call.kind], call.name.c_str());
    if (call.kind == DiskCall::kRename) std::printf(" to %s", call.newName.c_str());
    if (call.kind == DiskCall::kWrite) {
      std::printf(" %ld+%zu of %ld", call.offset, call.bytes.size(), call.newSize);
    }
    std::puts("");
  }

  fs::path Folder(const char* name) const { return m_folder.Narrow(name); }

  const ScratchFolder m_folder;
  const SharedMemory<std::array<char, 1024>> m_complaint;
  const SharedMemory<int64_t> m_pageImage;
  std::optional<SimulatedDisk> m_disk;
  std::vector<std::vector<DiskCall>> m_callsOfSteps;
  bool m_isRepetition = false;
  int64_t m_cutCount = 0;
  std::set<int64_t> m_cutsBeforeWaits;
  int64_t m_imageCount = 0;
  int64_t m_failureCount = 0;
};

std::vector<std::unique_ptr<Scenario>> MakeScenarios() {
  std::vector<std::unique_ptr<Scenario>> scenarios;
  for (const RowScript& script : MakeRowScripts()) {
    scenarios.push_back(std::make_unique<RowScenario>(script));
  }
  for (const bool isDeletion : {false, true}) {
    scenarios.push_back(std::make_unique<WorkspaceScenario>(isDeletion));
  }
  for (const Operation& operation : MakeOperations()) {
    scenarios.push_back(std::make_unique<DatasetScenario>(operation));
    if (operation.name != "rename table") continue;
    scenarios.push_back(std::make_unique<DatasetScenario>(operation, /*hasNote=*/false));
  }
  return scenarios;
}

// Else root could write to read-only files.
void GiveUpRights() {
  __user_cap_header_struct header = {_LINUX_CAPABILITY_VERSION_3, /*pid=*/0};
  const __user_cap_data_struct none[_LINUX_CAPABILITY_U32S_3] = {};
  syscall(SYS_capset, &header, none);
}

int Torture(const std::vector<std::string>& arguments) {
  const auto numberAt = [&](size_t i) { return std::atol(arguments[i].c_str()); };
  GiveUpRights();
  Campaign campaign;
  for (const auto& scenario : MakeScenarios()) {
    if (arguments.size() == 4) {
      if (scenario->GetName() == arguments[1]) {
        campaign.Repeat(*scenario, numberAt(2), numberAt(3));
      }
    } else if (arguments.size() < 2 ||
               scenario->GetName().find(arguments[1]) != std::string::npos) {
      if (!arguments.empty() && arguments[0] == "pages") {
        campaign.RunPages(*scenario);
        continue;
      }
      std::optional<int64_t> stride;
      if (!arguments.empty()) stride = std::max(numberAt(0), 1L);
      campaign.Run(*scenario, stride);
    }
  }
  return campaign.Finish();
}

}  // namespace
}  // namespace tabrinx

// Freed memory that is held back would be copied at every fork.
extern "C" const char* __asan_default_options() { return "quarantine_size_mb=8"; }

int main(int argc, char** argv) { return tabrinx::Torture({argv + 1, argv + argc}); }
