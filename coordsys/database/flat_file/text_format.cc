// The text files of an "objedit" database. A file is written as
//
//   head       the comments before the first entry, up to their last empty line if they have one
//   for each table with records:
//     header   "#-------------------------", "# GEOGCS data table", the dashes, an empty line;
//              only with the options ml, noname and sf
//     entries  (coordsys/database/flat_file/text_entry.h), each below its own comments
//     an empty line, with sf
//   tail       entries that were not taken, and comments that have no entry
//
// in UTF-8 with LF. CRLF and a byte-order mark are read too.

#include <algorithm>

#include "coordsys/database/flat_file/store.h"
#include "coordsys/database/flat_file/text_entry.h"

namespace tabrinx {
namespace {

constexpr uint32_t kOptionsWithHeaders = KX_FF_MULTI_LINE | KX_FF_NO_KIND_WORD | KX_FF_SINGLE_FILES;

uint32_t ParseOptions(const char* text) {
  static constexpr OptionWord kWords[] = {{"macro", KX_FF_MACRO},
                                          {"ml", KX_FF_MULTI_LINE},
                                          {"noname", KX_FF_NO_KIND_WORD},
                                          {"sf", KX_FF_SINGLE_FILES}};
  const uint32_t options = ParseOptionWords(text, kWords);
  return (options & KX_FF_SINGLE_FILES) ? options & ~KX_FF_NO_KIND_WORD : options;
}

void kx_db_ff_txt_path(const FolderListing& folder, const char* language, kx_db_ff_file& file) {
  const uint32_t kind = file.tables.front().kind();
  for (const char* suffix : {"", FileSuffix(file.type)}) {
    if (*suffix == '\0' && file.type != KX_RECORD_OBJECT) continue;
    for (const char* stem : {kx_type_to_abbr(kind), kx_type_to_name(kind)}) {
      for (const char* extension : {"", ".txt"}) {
        char name[KX_NAME_MAX];
        kx_snprintf(name, sizeof name, "%s%s%s%s%s", stem, suffix, *language ? "_" : "", language,
                    extension);
        if (folder.Find(name, &file.path)) return;
      }
    }
  }
}

const char* TypeWord(uint32_t type) {
  if (type == KX_RECORD_CHANGE) return "codechange";
  if (type == KX_RECORD_STATUS) return "deprecated";
  return type == KX_RECORD_SYNONYM ? "synonym" : "data";
}

HeapString HeaderOf(const RecordTable& table, const char* lineEnd) {
  constexpr char kDashes[] = "#-------------------------";
  char word[KX_NAME_MAX];
  kx_str_toupper(word, kx_type_to_name(table.kind()));
  char header[KX_MESSAGE_MAX];
  kx_snprintf(header, sizeof header, "%s%s# %s %s table%s%s%s%s", kDashes, lineEnd, word,
              TypeWord(table.type()), lineEnd, kDashes, lineEnd, lineEnd);
  return header;
}

// Whether the last of these lines, which has its line end, goes on in the next.
bool IsContinued(std::string_view lines) {
  lines.remove_suffix(1);
  const size_t last = lines.find_last_not_of(" \t\r\v\f");
  return last != lines.npos && lines[last] == '\\';
}

// Sorts each line of one file into a record, the comments of a record, the head or the tail. Only
// the headers and the empty lines that a save writes again are let go.
class FileLoader {
 public:
  FileLoader(kx_db_ff_file& file, uint32_t options, kx_err* err)
      : m_file(file), m_options(options), m_err(err), m_records(file.tables.size()) {}

  void Load(HeapString& bytes) {
    const Stream stream = OpenBytes(bytes);
    LineScanner line(stream.get());
    m_file.head.assign(bytes, 0, line.end());
    while (line.Next()) {
      HeapString source(bytes, line.begin(), line.end() - line.begin());
      if (line.end() == std::ssize(bytes)) CloseLastLine(source);
      if (line.IsEntry()) {
        TakeEntry(line, std::move(source));
      } else {
        TakeComment(line, source);
      }
    }
    for (size_t i = 0; i < m_records.size(); ++i) FillTable(m_file.tables[i], m_records[i]);
    (m_inHead ? m_file.head : m_file.tail) += m_comments;
  }

 private:
  // Whatever is written behind the last line must not become a part of it.
  static void CloseLastLine(HeapString& source) {
    if (!source.ends_with('\n')) source += '\n';
    if (IsContinued(source)) source += '\n';
  }

  void LeaveHead() {
    if (std::exchange(m_inHead, false)) m_file.head += std::exchange(m_comments, {});
  }

  void TakeComment(const LineScanner& line, const HeapString& source) {
    if (line.IsBlank() && m_writtenBlanks > 0) {
      --m_writtenBlanks;
      return;
    }
    m_writtenBlanks = 0;
    m_comments += source;
    if (!line.IsBlank()) return;
    if (m_options & kOptionsWithHeaders) DropHeader();
    if (m_inHead) {
      m_file.head += std::exchange(m_comments, {});
      m_headIsSetOff = true;
    }
  }

  void DropHeader() {
    for (const RecordTable& table : m_file.tables) {
      for (const char* lineEnd : {"\n", "\r\n"}) {
        const HeapString header = HeaderOf(table, lineEnd);
        if (!m_comments.ends_with(header)) continue;
        const std::string_view rest(m_comments.data(), m_comments.size() - header.size());
        // A comment that goes on in the header would go on in the entry below without it.
        if (!rest.empty() && (!rest.ends_with('\n') || IsContinued(rest))) continue;
        m_comments.resize(rest.size());
        return LeaveHead();
      }
    }
  }

  void TakeEntry(const LineScanner& line, HeapString source) {
    // What stands between the head's empty line and the entry is about that entry.
    if (m_headIsSetOff) m_inHead = false;
    LeaveHead();
    m_writtenBlanks = 0;
    StoredRecord* record = ReadEntry(line);
    if (record == nullptr) {
      m_file.tail += std::exchange(m_comments, {}) + source;
      return;
    }
    record->line = line.number();
    record->comments = std::exchange(m_comments, {});
    record->source = std::move(source);
    m_writtenBlanks = !!(m_options & KX_FF_MULTI_LINE) + !!(m_options & KX_FF_SINGLE_FILES);
  }

  // Null for an entry that is refused or belongs to no table.
  StoredRecord* ReadEntry(const LineScanner& line) {
    kx_strlist tokens;
    kx_str_split_list(&tokens, line.text(), ",", 0);
    const RecordTable* table = (m_options & KX_FF_SINGLE_FILES)
                                   ? m_file.FindTable(kx_type_from_name(tokens.field[0]))
                                   : &m_file.tables.front();
    if (table == nullptr) return nullptr;

    const EntryLocation location(m_file, line.number());
    EntryReader reader(LayoutOf(table->kind(), table->type(), Notation::kText), Notation::kText,
                       location.c_str(), m_err);
    if (line.IsCut()) {
      reader.Refuse(KX_ERR_ENTRY_TOO_MANY_TOKENS, "The line is too long or holds a NUL");
      return nullptr;
    }
    if (!ReadTextEntry(tokens, reader)) return nullptr;
    StoredRecords& records = m_records[table - m_file.tables.data()];
    records.push_back(MakeHeapObject<StoredRecord>(reader.record()));
    records.back()->keepsSource = reader.losesText();
    return records.back().get();
  }

  void FillTable(RecordTable& table, StoredRecords& records) {
    StoredRecords duplicates = RemoveDuplicates(m_file, table, ':', records, m_err);
    std::ranges::sort(duplicates, {}, &StoredRecord::line);
    for (const auto& duplicate : duplicates) m_file.tail += duplicate->comments + duplicate->source;
    table.Assign(std::move(records));
  }

  kx_db_ff_file& m_file;
  const uint32_t m_options;
  kx_err* const m_err;

  HeapVector<StoredRecords> m_records;  // for each table of the file
  HeapString m_comments;                // since the last entry
  bool m_inHead = true;
  bool m_headIsSetOff = false;  // by an empty line
  int m_writtenBlanks = 0;      // the empty lines that a save may put at this place
};

bool Load(FILE* stream, uint32_t options, kx_db_ff_file& file, kx_err* err) {
  HeapString bytes;
  if (!ReadBytesAt(stream, 0, file.stamp.size, &bytes)) return false;
  FileLoader(file, options, err).Load(bytes);
  // Lines added to a file in UTF-16 would make it unreadable as anything.
  return !bytes.starts_with("\xff\xfe") && !bytes.starts_with("\xfe\xff");
}

void PrintTable(const RecordTable& table, uint32_t options, HeapString& out) {
  const EntryLayout layout = LayoutOf(table.kind(), table.type(), Notation::kText);
  if (options & kOptionsWithHeaders) out += HeaderOf(table, "\n");
  for (const auto& stored : table.records()) {
    out += stored->comments;
    if (stored->keepsSource) {
      out += stored->source;
      continue;
    }
    kx_dbrec record = {};
    stored->CopyTo(&record);
    WriteTextEntry(layout, record, WriterOptions(*stored, options), out);
  }
  if (options & KX_FF_SINGLE_FILES) out += '\n';
}

HeapString Print(const kx_db_ff_file& file, uint32_t options) {
  HeapString out = file.head;
  for (const RecordTable& table : file.tables) {
    if (table.count() > 0) PrintTable(table, options, out);
  }
  return out += file.tail;
}

bool ReadBack(const kx_dbrec& record, uint32_t options, EntryReader& reader) {
  HeapString line;
  WriteTextEntry(reader.layout(), record, options & ~KX_FF_MULTI_LINE, line);
  kx_strlist tokens;
  kx_str_split_list(&tokens, line.c_str(), ",", 0);
  return ReadTextEntry(tokens, reader);
}

}  // namespace

const kx_db_ff_format kx_db_ff_text_format = {
    Notation::kText, ParseOptions, kx_db_ff_txt_path, Load, Print, ReadBack};

}  // namespace tabrinx
