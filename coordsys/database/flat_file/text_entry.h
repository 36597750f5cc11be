// One entry of a text file. Its fields (coordsys/database/flat_file/entry_layout.h) stand behind
// the word of its kind with commas between them, and pairs of a parameter's code and value follow:
//
//   GEOGCS,   4326, "GCS_WGS_1984", 6326, 8901, 9102
//   VERTCS, 205601, "Harbour", 5100, 9001, 100006, 0.0, 100007, 1.0
//
// A line that ends in '\' goes on in the next, and one that begins with '#' is a comment. Texts
// stand between double quotes and have no escapes. Files of one kind may leave its word out.

#pragma once

#include <cstdio>

#include "coordsys/database/flat_file/entry_reader.h"
#include "coordsys/runtime/heap_containers.h"
#include "coordsys/runtime/text_util.h"

namespace tabrinx {

// The name of the file that holds the records of a type for all kinds.
const char* SingleFileName(uint32_t type);

// Walks through the logical lines of a stream, which stays the caller's and is at its start.
class LineScanner {
 public:
  explicit LineScanner(FILE* file);

  // False at the end and on an error.
  bool Next();

  const char* text() const { return m_text; }
  bool IsBlank() const { return *m_text == '\0' && !m_cut; }
  bool IsEntry() const { return *m_text != '#' && !IsBlank(); }
  bool IsCut() const { return m_cut; }
  int number() const { return m_number; }  // of its first line in the file, from 1
  // Its bytes in the file. Before the first line, end() is the size of the byte-order mark.
  int64_t begin() const { return m_begin; }
  int64_t end() const { return m_end; }

 private:
  FILE* m_file;
  char m_text[KX_BUFFER_MAX];
  bool m_cut = false;
  int m_number = 0;
  int m_nextNumber = 1;
  int64_t m_begin = 0;
  int64_t m_end = 0;
};

// True when the entry is taken.
bool ReadTextEntry(const kx_strlist& tokens, EntryReader& reader);

// Appends the entry with its line end, and the empty line behind one of several lines.
void WriteTextEntry(const EntryLayout& layout, const kx_dbrec& record, uint32_t options,
                    HeapString& out);

}  // namespace tabrinx
