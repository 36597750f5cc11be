/*
 * Holds the files of a database folder as record tables and writes the changed ones back. A load
 * first plans which tables go into which file, then finds and reads each file through the function
 * pointers of the chosen format. Later changes look up their table through FileOf, alter it in
 * memory and set the file's dirty flag. A save prints only dirty files, and refuses one that was
 * not taken whole or whose stamp on disk differs from the one kept since the last load or save.
 */
#include "coordsys/database/flat_file/store.h"

#include <algorithm>
#include <cstring>

#include "coordsys/database/flat_file/field_text.h"
#include "coordsys/database/flat_file/text_entry.h"
#include "coordsys/runtime/names.h"
#include "coordsys/runtime/text_files.h"

namespace tabrinx {
namespace {

constexpr char kNoTable[] = "the database has no such table";

// Whether no two records of the table may share a name or a code.
bool HoldsDefinitions(const RecordTable& table) {
  return table.type() == KX_RECORD_OBJECT && !(table.kind() & kDescribingKinds);
}

// Moves to `removed` each record that `compare` finds equal to one from further up in the file.
template <class Compare, class Report>
void RemoveEqual(StoredRecords& records, Compare compare, Report report, StoredRecords& removed) {
  std::ranges::sort(records, [&](const auto& a, const auto& b) {
    const auto order = compare(*a, *b);
    return order != 0 ? order < 0 : a->line < b->line;
  });
  const StoredRecord* kept = nullptr;
  for (auto& record : records) {
    // The comparison is with the last kept record, not the previous one, whose pointer may just
    // have been moved away.
    if (kept == nullptr || compare(*kept, *record) != 0) {
      kept = record.get();
    } else {
      report(*record);
      removed.push_back(std::move(record));
    }
  }
  // Moving a record out leaves a null pointer in its place, and these are cleared only after the
  // loop, since erasing within it would upset the iteration.
  std::erase(records, nullptr);
}

}  // namespace

// The match is by equality, so `kind` has to be a single kind and not a mask of several. The
// pointer leads into `tables` and holds only until that vector changes.
RecordTable* kx_db_ff_file::FindTable(uint32_t kind) {
  const auto found = std::ranges::find(tables, kind, &RecordTable::kind);
  return found != tables.end() ? &*found : nullptr;
}

const char* kx_db_ff_file::name() const { return kx_path_basename(path.c_str()); }

EntryLocation::EntryLocation(const kx_db_ff_file& file, int line, char separator) {
  kx_snprintf(m_text, sizeof m_text, "%s%c %d", file.name(), separator, line);
}

StoredRecords RemoveDuplicates(const kx_db_ff_file& file, const RecordTable& table,
                               char nameSeparator, StoredRecords& records, kx_err* err) {
  StoredRecords removed;
  if (!HoldsDefinitions(table)) return removed;
  const auto byName = [](auto& a, auto& b) { return kx_name_compare(a.name, b.name); };
  const auto reportName = [&](const StoredRecord& record) {
    kx_err_set_text(err, KX_SEVERITY_ERROR, KX_CATEGORY_ENTRY, KX_ERR_ENTRY_DUPLICATE_NAME,
                    EntryLocation(file, record.line, nameSeparator).c_str(), record.name);
  };
  // Names go first, and a record dropped here no longer claims its code. Given (A, 10), (A, 20)
  // and (B, 20) in file order, the second goes for its name, so the third keeps code 20.
  RemoveEqual(records, byName, reportName, removed);

  const auto byCode = [](auto& a, auto& b) { return a.values.code <=> b.values.code; };
  const auto reportCode = [&](const StoredRecord& record) {
    kx_err_set_arg(err, KX_SEVERITY_ERROR, KX_CATEGORY_ENTRY, KX_ERR_ENTRY_DUPLICATE_CODE,
                   EntryLocation(file, record.line).c_str(), 'd', record.values.code);
  };
  // This leaves `records` in order of code, no longer in order of line.
  RemoveEqual(records, byCode, reportCode, removed);
  return removed;
}

const char* FileSuffix(uint32_t type) {
  if (type == KX_RECORD_CHANGE) return "_chg";
  if (type == KX_RECORD_STATUS) return "_dep";
  return type == KX_RECORD_SYNONYM ? "_syn" : "_dat";
}

uint32_t ParseOptionWords(const char* text, std::span<const OptionWord> words) {
  kx_strlist list;
  kx_str_split_list(&list, text, "|", 0);
  uint32_t bits = 0;
  for (int i = 0; i < list.count; ++i) {
    for (const OptionWord& option : words) {
      // A word that matches no option adds no bit and is not reported.
      if (kx_name_compare(list.field[i], option.word) == 0) bits |= option.bit;
    }
  }
  return bits;
}

// The database must have its format_vector set before this runs. Both it and the format are held
// by reference and have to outlive the store.
kx_db_ff_store::kx_db_ff_store(kx_db& db)
    : m_db(db), m_format(*static_cast<const kx_db_ff_format*>(db.format_vector)) {}

// Gives -1 so that a caller can report and return in one statement.
int kx_db_ff_store::Fail(kx_err* err, const char* subject, const char* reason) const {
  kx_err_printf(err, KX_SEVERITY_ERROR, KX_CATEGORY_FACTORY, KX_ERR_DB_FAILED, m_db.location,
                "%s: %s", subject, reason);
  return -1;
}

bool kx_db_ff_store::HasSingleFiles() const { return m_db.format_options & KX_FF_SINGLE_FILES; }

void kx_db_ff_store::PlanFiles() {
  // From here on the database's kinds mean those that are present: the set starts empty, and
  // LoadFile and Put add to it.
  const uint32_t asked = std::exchange(m_db.kinds, KX_TYPE_NONE);
  for (const uint32_t kind : kFlatFileKinds) {
    for (const uint32_t type : kRecordTypes) {
      if (!(asked & kind) || !(m_db.record_types & type)) continue;
      if (type != KX_RECORD_OBJECT && (kind & kDescribingKinds)) continue;
      auto file = std::ranges::find(m_files, type, &kx_db_ff_file::type);
      // Two kinds with two record types make four files, or two with single files, where a file
      // found for the type takes in a further table. The iterator is set anew because emplace may
      // move the files.
      if (!HasSingleFiles() || file == m_files.end()) file = m_files.emplace(m_files.end());
      file->type = type;
      file->tables.emplace_back(kind, type);
    }
  }
}

void kx_db_ff_store::Load(kx_err* err) {
  try {
    PlanFiles();
    const FolderListing folder(m_db.location);
    for (kx_db_ff_file& file : m_files) {
      if (HasSingleFiles()) {
        folder.Find(SingleFileName(file.type), &file.path);
      } else {
        m_format.find_file(folder, m_db.language, file);
      }
      LoadFile(file, err);
    }
  } catch (const std::bad_alloc&) {
    // Files not yet read keep takenWhole false, so a later save cannot overwrite them with the
    // little that memory holds.
    kx_err_set(err, KX_SEVERITY_ERROR, KX_CATEGORY_ENTRY, KX_ERR_NO_MEMORY, m_db.location);
  }
}

void kx_db_ff_store::LoadFile(kx_db_ff_file& file, kx_err* err) {
  // Taken first, so that a change during the reading is noticed by a save.
  file.stamp = FileStamp::Of(file.path.c_str());
  // A missing file has nothing to lose, so a save may create it. One that exists but cannot be
  // opened stays false and is never written.
  file.takenWhole = !file.stamp.exists;
  const Stream stream = OpenForReading(file.path.c_str());
  if (stream == nullptr) return;
  file.takenWhole = m_format.load(stream.get(), m_db.format_options, file, err);
  for (const RecordTable& table : file.tables) {
    // A file of its own makes its kind present even without records, whereas a shared file says
    // nothing about a kind that has none in it.
    if (!HasSingleFiles() || table.count() > 0) m_db.kinds |= table.kind();
  }
}

int kx_db_ff_store::Save(uint32_t kind, uint32_t type, kx_err* err) {
  // A single file mixes all kinds, so it is not written for one of them. It waits for a save with
  // KX_TYPE_NONE.
  if (kind != KX_TYPE_NONE && HasSingleFiles()) return 0;
  int result = 0;
  for (kx_db_ff_file& file : m_files) {
    if (!file.dirty || (type != 0 && !(type & file.type))) continue;
    // Looking at the first table is enough, because files shared by several kinds have left the
    // function above.
    if (kind != KX_TYPE_NONE && !(kind & file.tables.front().kind())) continue;
    try {
      // A failure is remembered but does not stop the remaining files from being saved.
      if (SaveFile(file, err) != 0) result = -1;
    } catch (const std::bad_alloc&) {
      result = Fail(err, file.name(), "no memory");
    }
  }
  return result;
}

int kx_db_ff_store::SaveFile(kx_db_ff_file& file, kx_err* err) {
  const char* path = file.path.c_str();
  if (!file.takenWhole) return Fail(err, file.name(), "holds more than was loaded from it");
  // From the comparison until the new stamp is taken. Otherwise two savers may both find the file
  // unchanged, and the second replaces what the first has just written.
  const FolderLock lock(path);
  if (!lock.MaySave()) return Fail(err, file.name(), "another process keeps the folder locked");
  if (FileStamp::Of(path) != file.stamp) return Fail(err, file.name(), "changed since it was read");

  const HeapString contents = m_format.print(file, m_db.format_options);
  // An empty file of one kind is removed, while a single file is written even when empty.
  const bool removes = contents.empty() && !HasSingleFiles();
  int error = removes ? RemoveFile(path) : ReplaceContents(path, contents);
  if (error == 0) {
    // Taken before the folder is synced: if that fails, the new contents are already in place, and
    // a repeated save must not mistake them for a foreign change.
    file.stamp = FileStamp::Of(path);
    error = SyncFolderOf(path);
  }
  if (error != 0) return Fail(err, file.name(), strerrordesc_np(error));
  // Reached only on full success, so a failed file stays dirty and the next save tries it again.
  file.dirty = false;
  return 0;
}

kx_db_ff_file* kx_db_ff_store::FileOf(uint32_t kind, uint32_t type) {
  for (kx_db_ff_file& file : m_files) {
    // Bits of record types that the database does not keep are masked off. What is left must be
    // exactly one type, and zero matches no file.
    if (file.type == (type & m_db.record_types) && file.FindTable(kind) != nullptr) return &file;
  }
  return nullptr;
}

const RecordTable* kx_db_ff_store::Find(uint32_t kind, uint32_t type) {
  kx_db_ff_file* file = FileOf(kind, type);
  return file != nullptr ? file->FindTable(kind) : nullptr;
}

int kx_db_ff_store::Create(uint32_t kind, uint32_t type, kx_err* err) {
  // PlanFiles has already made every table the database can have, so creating one only checks that
  // it exists.
  return FileOf(kind, type) != nullptr ? 0 : Fail(err, kx_type_to_name(kind), kNoTable);
}

int kx_db_ff_store::Empty(uint32_t kind, uint32_t type) {
  kx_db_ff_file* file = FileOf(kind, type);
  if (file == nullptr) return 0;
  RecordTable& table = *file->FindTable(kind);
  HeapString comments;
  // Gathered in a string of their own first, so that running out of memory halfway leaves the tail
  // and the table untouched. The comments outlive their records in the tail.
  for (const auto& record : table.records()) comments += record->comments;
  file->tail += comments;
  table.Assign({});
  file->dirty = true;
  return 0;
}

// Lets in only what the next load gives back, and turns the record into just that.
int kx_db_ff_store::Admit(const RecordTable& table, kx_dbrec* record, kx_err* err) const {
  const auto refuse = [&](const char* why) {
    return Fail(err, kx_type_to_name(table.kind()), why);
  };
  TerminateTexts(table.kind(), table.type(), record);
  if (*record->definition != '\0') return refuse("a definition text cannot be stored");

  const EntryLayout layout = LayoutOf(table.kind(), table.type(), m_format.notation);
  if (!HasWritableTexts(layout, m_format.notation, *record)) {
    return refuse("a text has a character that the file cannot hold");
  }
  // The reader gets neither a location nor an error list. Its first error is fetched below and
  // reported through `refuse`.
  EntryReader reader(layout, m_format.notation, nullptr, nullptr);
  // The record is written as an entry and parsed again, so anything the format would lose or
  // reject shows up now and not at the next load.
  if (!m_format.read_back(*record, m_db.format_options, reader)) {
    char reason[KX_MESSAGE_MAX];
    return refuse(kx_msg_text(reason, reader.firstError()));
  }
  kx_dbrec copy = reader.record();
  if (!RestoreDigits(layout, *record, &copy)) return refuse("a value would not be read back");

  const StoredRecord* namesake = table.Find(copy.name, KX_KEY_NAME);
  // The same name with the same code is an update and passes. If "Harbour" is stored as 205601,
  // putting it as 205602 is refused.
  if (HoldsDefinitions(table) && namesake != nullptr && namesake->values.code != copy.values.code) {
    return refuse("another code has that name");
  }
  *record = copy;
  return 0;
}

int kx_db_ff_store::Put(uint32_t kind, uint32_t type, const kx_dbrec& given, bool updates,
                        kx_err* err) {
  kx_db_ff_file* file = FileOf(kind, type);
  if (file == nullptr) return Fail(err, kx_type_to_name(kind), kNoTable);
  RecordTable& table = *file->FindTable(kind);
  kx_dbrec record = given;
  if (Admit(table, &record, err) != 0) return -1;

  auto stored = MakeHeapObject<StoredRecord>(record);
  // Areainfo may hold several records with one key, so without `updates` a new one is added beside
  // the old.
  const bool appends = kind == KX_TYPE_AREAINFO && !updates;
  if (const StoredRecord* old = appends ? nullptr : table.FindWithKeyOf(record)) {
    // A user's comments stay with the entry when its values change. They are copied before
    // Replace, which gives up the old record.
    stored->comments = old->comments;
    table.Replace(old, std::move(stored));
  } else {
    table.Insert(std::move(stored));
  }
  file->dirty = true;
  m_db.kinds |= kind;
  return 0;
}

int kx_db_ff_store::Remove(uint32_t kind, uint32_t type, const void* key, kx_err* err) {
  kx_db_ff_file* file = FileOf(kind, type);
  if (file == nullptr) return Fail(err, kx_type_to_name(kind), kNoTable);
  RecordTable& table = *file->FindTable(kind);
  // `key` must point to a value of the table's own key type, which is not checked here.
  const StoredRecord* record = table.Find(key, table.OwnKeyType());
  if (record == nullptr) return Fail(err, kx_type_to_name(kind), "no record has that key");
  // Has to come before Erase, after which `record` is no longer valid.
  file->tail += record->comments;
  table.Erase(record);
  file->dirty = true;
  return 0;
}

}  // namespace tabrinx
