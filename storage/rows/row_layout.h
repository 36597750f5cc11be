// Where the fields of a row lie. A row is one main record, in table file 0:
//
//   null mask   one bit for each nullable field, in field order, lowest bit first; set means NULL.
//               Spare bits are set.
//   fields      in field order; NULL fields, out-of-line fields and the object id take no bytes
//
//     SmallInteger          int16
//     Integer               int32
//     Single                float
//     Double, Date          double
//     GUID, GlobalID        16 bytes
//     Raster, managed       int32
//     String                varuint length, UTF-8 or UTF-16
//     Geometry              varuint length, geometry blob or shape buffer
//     Blob, XML, Raster     varuint length, bytes
//
// and one record in table file n for the n-th field that is stored out of line: varuint length,
// bytes. Such a field is NULL when it has no record, whatever its bit in the mask says.
// See docs/formats/rows.md.

#pragma once

#include <algorithm>
#include <cstdint>
#include <span>
#include <string>
#include <vector>

#include "platform/hresult.h"
#include "schema/field_type.h"
#include "storage/table_schema.h"

namespace tabrinx {

enum class FieldStorage : uint8_t { kNone, kFixed, kVariable, kOutOfLine };

struct FieldLocator {
  bool IsNullable() const { return nullMask != 0; }
  bool IsNullIn(const uint8_t* mask) const { return IsNullable() && (mask[nullByte] & nullMask); }

  qarvFieldType type = qarvFieldTypeInteger;
  FieldStorage storage = FieldStorage::kVariable;
  uint8_t fixedSize = 0;
  uint8_t nullMask = 0;
  uint32_t nullByte = 0;
  uint32_t tableFile = 0;
  int32_t maxLength = 0;  // of a text, in UTF-16 units
  std::u16string name;
};

// The records of one row, one for each table file; empty where there is none or it was not read.
using RowRecords = std::vector<std::vector<uint8_t>>;

// A row's records and, once RowLayout::Parse has run, its values in them. Reused from row to row.
struct StoredRow {
  bool IsNull(int32_t field) const { return values[field].data() == nullptr; }

  int32_t objectId = 0;
  RowRecords records;
  // Without their length prefixes. That of the object id is empty and means nothing.
  std::vector<std::span<const uint8_t>> values;
};

// The places of a table's fields. An immutable value.
class RowLayout {
 public:
  // A byte of the null mask by which its fields are NULL.
  static constexpr uint8_t kAllNull = 0xFF;

  // E_FAIL for a field of a type that cannot be stored.
  static HRESULT Make(const TableSchema& schema, const StorageOptions& options, RowLayout* layout);

  int32_t FieldCount() const { return static_cast<int32_t>(m_fieldLocators.size()); }
  const FieldLocator& Locator(int32_t field) const { return m_fieldLocators[field]; }
  size_t GetNullMaskByteCount() const { return m_nullMaskBytes; }
  size_t TableFileCount() const { return 1 + m_outOfLineNames.size(); }
  // The fields of table files 1, 2, ...
  const std::vector<std::u16string>& OutOfLineFieldNames() const { return m_outOfLineNames; }
  // Whether rows have main records without a byte, as where there is only an object id.
  bool HasEmptyRecords() const;
  // Whether the records of the one mean the same to the other.
  bool IsCompatible(const RowLayout& other) const;

  // Finds the first `fieldCount` values. E_UNEXPECTED when a record is shorter than it claims.
  HRESULT Parse(StoredRow* row, int32_t fieldCount) const;
  HRESULT Parse(StoredRow* row) const { return Parse(row, FieldCount()); }
  // The bytes of a field of fixed size. Null when it is NULL, or lies beyond `mainRecord`.
  const uint8_t* FindFixedValue(std::span<const uint8_t> mainRecord, int32_t field) const;

 private:
  std::vector<FieldLocator> m_fieldLocators;
  size_t m_nullMaskBytes = 0;
  std::vector<std::u16string> m_outOfLineNames;
};

// How much of each row a reader needs: which table files, and how many leading fields.
class RowPortion {
 public:
  RowPortion() = default;
  // No field yet; the main record alone, which tells whether the row exists.
  explicit RowPortion(const RowLayout& layout) : m_tableFiles(layout.TableFileCount()) {
    m_tableFiles[0] = true;
  }

  static RowPortion Whole(const RowLayout& layout) {
    RowPortion portion(layout);
    for (int32_t field = 0; field < layout.FieldCount(); ++field) portion.Add(layout, field);
    return portion;
  }

  void Add(const RowLayout& layout, int32_t field) {
    m_tableFiles[layout.Locator(field).tableFile] = true;
    m_fieldCount = std::max(m_fieldCount, field + 1);
  }
  bool Has(const RowLayout& layout, int32_t field) const {
    return field < m_fieldCount && HasTableFile(layout.Locator(field).tableFile);
  }
  bool HasTableFile(size_t tableFile) const { return m_tableFiles[tableFile]; }
  int32_t FieldCount() const { return m_fieldCount; }

 private:
  std::vector<uint8_t> m_tableFiles;
  int32_t m_fieldCount = 0;
};

}  // namespace tabrinx
