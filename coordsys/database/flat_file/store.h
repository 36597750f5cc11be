// A folder of definition files in memory, and what a file format must do for it.

#pragma once

#include "coordsys/database/flat_file/entry_reader.h"
#include "coordsys/database/flat_file/folder.h"
#include "coordsys/database/record_table.h"

namespace tabrinx {

// One file, which need not exist, with the tables that are kept in it.
struct kx_db_ff_file {
  uint32_t type = 0;
  HeapVector<RecordTable> tables;  // one, or with single files one for each kind
  HeapString path;
  FileStamp stamp;  // when it was loaded or last saved
  bool dirty = false;
  // Memory holds all that the file says. Otherwise it is never replaced or removed.
  bool takenWhole = false;

  // Lines of a text file that belong to no record. Entries that were not taken go behind those that
  // were: of two duplicates the first one counts, and that must stay the same one.
  HeapString head;
  HeapString tail;

  RecordTable* FindTable(uint32_t kind);
  const char* name() const;
};

// Where an entry stands, as reports name it.
class EntryLocation {
 public:
  EntryLocation(const kx_db_ff_file& file, int line, char separator = ':');
  const char* c_str() const { return m_text; }

 private:
  char m_text[KX_MESSAGE_MAX];
};

// Drops, reports and returns the objects that have the name or the code of an earlier one.
// `nameSeparator` is that of the location of a duplicate name.
StoredRecords RemoveDuplicates(const kx_db_ff_file& file, const RecordTable& table,
                               char nameSeparator, StoredRecords& records, kx_err* err);

// The options with which a save writes the record. What a user wrote must keep its values.
inline uint32_t WriterOptions(const StoredRecord& record, uint32_t options) {
  return record.line != 0 ? options | KX_FF_ALL_DIGITS : options;
}

// "_chg", "_dep" and "_syn"; "_dat" for objects.
const char* FileSuffix(uint32_t type);

// The functions may throw std::bad_alloc.
struct kx_db_ff_format {
  Notation notation;
  uint32_t (*parse_options)(const char* text);
  // Sets the path of a kind's own file: an existing one, or else the one that a save creates.
  void (*find_file)(const FolderListing& folder, const char* language, kx_db_ff_file& file);
  // Fills the tables. True when the file was taken whole.
  bool (*load)(FILE* stream, uint32_t options, kx_db_ff_file& file, kx_err* err);
  // The bytes of the file; none when it has nothing to hold.
  HeapString (*print)(const kx_db_ff_file& file, uint32_t options);
  // Hands the reader what would be written of the record. True when it takes that.
  bool (*read_back)(const kx_dbrec& record, uint32_t options, EntryReader& reader);
};

extern const kx_db_ff_format kx_db_ff_text_format;
extern const kx_db_ff_format kx_db_ff_xml_format;

// The bits of those of the words, with '|' between them, that the text holds.
struct OptionWord {
  const char* word;
  uint32_t bit;
};
uint32_t ParseOptionWords(const char* text, std::span<const OptionWord> words);

// The state of an open "objedit" or "xmledit" database, which owns it. Threads may read it while
// none changes it. Functions that return int give 0, or -1 with the reason reported.
class kx_db_ff_store {
 public:
  explicit kx_db_ff_store(kx_db& db);

  // Reports what is wrong with the files and takes the rest.
  void Load(kx_err* err);
  // Writes the files that have changed; 0 stands for every kind and for every type.
  int Save(uint32_t kind, uint32_t type, kx_err* err);

  // Null for a kind or a record type that the database does not keep.
  const RecordTable* Find(uint32_t kind, uint32_t type);

  int Create(uint32_t kind, uint32_t type, kx_err* err);
  int Empty(uint32_t kind, uint32_t type);
  // A record takes the place of the one with its key; one of areainfo only when `updates` is set.
  int Put(uint32_t kind, uint32_t type, const kx_dbrec& record, bool updates, kx_err* err);
  int Remove(uint32_t kind, uint32_t type, const void* key, kx_err* err);

 private:
  bool HasSingleFiles() const;
  void PlanFiles();
  void LoadFile(kx_db_ff_file& file, kx_err* err);
  int SaveFile(kx_db_ff_file& file, kx_err* err);
  kx_db_ff_file* FileOf(uint32_t kind, uint32_t type);
  int Admit(const RecordTable& table, kx_dbrec* record, kx_err* err) const;
  int Fail(kx_err* err, const char* subject, const char* reason) const;

  kx_db& m_db;
  const kx_db_ff_format& m_format;
  HeapVector<kx_db_ff_file> m_files;
};

}  // namespace tabrinx
