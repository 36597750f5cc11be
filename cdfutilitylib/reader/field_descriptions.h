// The sections of a table file that describe its fields. Each function reads from the file's
// position and throws Error for what it cannot accept.
#pragma once

#include <string>
#include <vector>

#include "cdfutilitylib/format/table_info.h"
#include "cdfutilitylib/reader/file_reader.h"

namespace tabrinx::cdf {

// Like every text of a description, it ends at its first zero if it has one.
std::u16string ReadUtf8Text(FileReader& file, uint64_t byteCount);
// After a vluint7 count of its bytes.
inline std::u16string ReadUtf8Text(FileReader& file) {
  return ReadUtf8Text(file, file.ReadVluint7());
}

// Also stores what the descriptions say about the whole table.
std::vector<field_info_t> ReadFieldDescriptionsCurrent(FileReader& file, TableInfo* table);
// Also stores what the descriptions say about the whole table. Until the column map is read, the
// method of a field is the GUID of its column.
std::vector<field_info_t> ReadFieldDescriptions9x0(FileReader& file, TableInfo* table);
void ReadColumnMap9x0(FileReader& file, std::vector<field_info_t>* fields);

}  // namespace tabrinx::cdf
