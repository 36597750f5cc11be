#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <vector>

#include "cdfutilitylib/format/page_alloc.h"
#include "cdfutilitylib/format/table_info.h"
#include "cdfutilitylib/reader/file_reader.h"
#include "system/files/paths.h"

namespace tabrinx::cdf {

class SectionDirectory;

struct ChunkLocation {
  uint64_t position = 0;
  uint64_t size = 0;
};

// An open table file of either format, and all that it says about itself. Nothing changes after the
// constructor, so any thread may use it.
class TableDriver {
 public:
  static constexpr int32_t kNoShapeField = -1;

  // Throws Error for a file that is missing, damaged or no table.
  explicit TableDriver(const Path& path);

  const TableInfo& Header() const { return m_header; }
  std::span<const field_info_t> Fields() const { return m_fields; }
  std::span<const BlockInfo> Blocks() const { return m_blocks; }
  int32_t ShapeFieldIndex() const { return m_shapeField; }
  // Of all that is decoded from this table and its indexes: kMaxTableMemory in total.
  const std::shared_ptr<PageAlloc>& Memory() const { return m_memory; }

  // For a record that the table has.
  int32_t BlockOfRecord(int32_t record) const;
  // As the block directory has it; it may lie outside the file.
  ChunkLocation ChunkOf(int32_t block, int32_t field) const {
    return m_chunks[block * m_fields.size() + m_fields[field].columnIndex];
  }
  // Throws Error when the file does not have these bytes.
  void ReadAt(uint64_t position, uint64_t count, std::vector<uint8_t>* bytes) const {
    m_file.ReadAt(position, count, bytes);
  }

 private:
  void ReadHeader();
  void ReadFieldDescriptions(const SectionDirectory& sections);
  void ReadBlockDirectory();
  void ReadSpatialInfo();
  void ReadProjection9x0(const Path& path);
  void ReadSpatialInfo9x0(const Path& path);

  const std::shared_ptr<PageAlloc> m_memory =
      std::make_shared<PageAlloc>(PageAlloc::kDefaultPageSize, kMaxTableMemory);
  FileReader m_file;
  TableInfo m_header;
  std::vector<field_info_t> m_fields;
  std::vector<BlockInfo> m_blocks;
  std::vector<ChunkLocation> m_chunks;  // by block, then by column
  int32_t m_shapeField = kNoShapeField;
};

}  // namespace tabrinx::cdf
