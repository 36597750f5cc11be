// Tabrinx: create, read, write and search a Cartovault, a geographic database kept in a folder.
// This is the only header that a program includes. It needs C++17.
//
//   TabrinxAPI::Cartovault vault;
//   TabrinxAPI::EnumRows rows;
//   TabrinxAPI::Row row;
//   TabrinxAPI::OpenCartovault(L"world.kvt", vault);
//   vault.ExecuteSQL(L"SELECT Name FROM Cities ORDER BY Name", true, rows);
//   while (rows.Next(row) == TabrinxAPI::kOk) row.GetString(L"Name", name);
//
// Results. Operations return an int: 0 is success, 1 is "nothing" (such as the end of the rows),
// and a negative value is a failure, which ErrorInfo explains. Nothing throws. An object that is
// not set up (a closed Cartovault, an unbound Table or Row) answers kUnexpected.
//
// Lifetimes. Objects may be closed and destroyed in any order. Closing a Cartovault unbinds its
// Tables and empties its cursors; a Row and a FieldInfo keep what they hold.
//
// Threads and processes. One object belongs to one thread at a time. Any number of threads and
// processes may have one folder open, each through objects of its own. A table has either readers
// or one writer among processes; the one who comes second gets kLockConflict and may try again.
// A process with an open Cartovault must not fork without exec.
//
// Durability. A write that returned 0 survives the death of the process. What a power cut can take
// is told in docs/durability.md.
#pragma once

#include <cstdint>
#include <ctime>
#include <memory>
#include <string>

#define TABRINX_EXPORT __attribute__((visibility("default")))

namespace tabrinx {
struct ApiAccess;
class Session;
class TableBinding;
class Cursor;
class RowBinding;
struct FieldList;
}  // namespace tabrinx

namespace TabrinxAPI {

// The results that a program is likely to act on. There are others.
enum ResultCode : int {
  kOk = 0,
  kNothing = 1,
  kNotImplemented = static_cast<int>(0x80004001),
  kFailure = static_cast<int>(0x80004005),
  kUnexpected = static_cast<int>(0x8000FFFF),
  kFileNotFound = static_cast<int>(0x80070002),
  kPathNotFound = static_cast<int>(0x80070003),
  kAccessDenied = static_cast<int>(0x80070005),
  kOutOfMemory = static_cast<int>(0x8007000E),
  kDiskFull = static_cast<int>(0x80070027),
  kFileExists = static_cast<int>(0x80070050),
  kInvalidArgument = static_cast<int>(0x80070057),
  kNoPermission = static_cast<int>(0x80040205),
  kInvalidSql = static_cast<int>(0x80040207),
  kSchemaLockConflict = static_cast<int>(0x80040216),
  kLockNotHeld = static_cast<int>(0x80040218),
  kLockConflict = static_cast<int>(0x8004022D),
  kTableNotFound = static_cast<int>(0x80040351),
  kTableExists = static_cast<int>(0x80040353),
  kNoObjectId = static_cast<int>(0x80040354),
  kFieldNotFound = static_cast<int>(0x80040653),
  kFieldNotNullable = static_cast<int>(0x80040659),
  kRowNotFound = static_cast<int>(0x80040952),
  kBadValue = static_cast<int>(0x80040955),
  kTypeMismatch = static_cast<int>(0x8004100D),
};

// The type of a field, with the accessor of Row that belongs to it.
enum FieldType : int {
  kFieldSmallInteger = 0,  // GetShort
  kFieldInteger = 1,       // GetInteger
  kFieldSingle = 2,        // GetFloat
  kFieldDouble = 3,        // GetDouble
  kFieldString = 4,        // GetString
  kFieldDate = 5,          // GetDate
  kFieldOID = 6,           // GetOID: the number of the row, given by the table
  kFieldGeometry = 7,
  kFieldBlob = 8,  // GetBinary
  kFieldRaster = 9,
  kFieldGUID = 10,      // GetGUID
  kFieldGlobalID = 11,  // GetGlobalID: a GUID given by the table
  kFieldXML = 12,       // GetXML
};

// ---- Values -------------------------------------------------------------------------------------

// A 16-byte identifier; all zero when new.
class TABRINX_EXPORT Guid {
 public:
  bool operator==(const Guid& other) const;
  bool operator!=(const Guid& other) const { return !(*this == other); }

  // Makes all bytes zero.
  void SetNull();
  // Takes a new random value.
  void Create();
  // Gives the form {0B1C2D3E-4F50-4172-8394-A5B6C7D8E9FA}.
  int ToString(std::wstring& text) const;
  // Reads that form, in either case. Any other text fails and changes nothing.
  int FromString(const std::wstring& text);

 private:
  friend struct tabrinx::ApiAccess;
  std::uint8_t m_bytes[16] = {};
};

// The bytes of a blob value. To write one: Allocate, fill `buffer`, set `usedSize`.
class TABRINX_EXPORT ByteArray {
 public:
  explicit ByteArray(std::uint32_t size = 0);
  ByteArray(const ByteArray&) = delete;
  ByteArray& operator=(const ByteArray&) = delete;
  ~ByteArray();

  // Makes room for `size` bytes, keeping the contents; never shrinks. False without memory.
  bool Allocate(std::uint32_t size);

  std::uint8_t* buffer = nullptr;  // owned
  std::uint32_t allocatedSize = 0;
  std::uint32_t usedSize = 0;  // the length of the value
};

// Stands for a raster value. Rasters can be neither read nor written.
class TABRINX_EXPORT Raster {
 public:
  Raster() = default;
  Raster(const Raster&) = delete;
  Raster& operator=(const Raster&) = delete;
};

// A rectangle with a Z range. NaN marks a value that is not set.
class TABRINX_EXPORT Envelope {
 public:
  // Empty.
  Envelope();
  // Mind the order: both x values come first. The Z range is not set.
  Envelope(double minX, double maxX, double minY, double maxY);

  // Whether xMin is NaN.
  bool IsEmpty() const;
  // Makes all six values NaN.
  void SetEmpty();

  double xMin, yMin, xMax, yMax, zMin, zMax;
};

// ---- Rows ---------------------------------------------------------------------------------------

// Describes the fields of a Row or of a cursor, whose GetFieldInformation sets it up. Positions
// start at 0; one that is out of range gives kInvalidArgument.
class TABRINX_EXPORT FieldInfo {
 public:
  FieldInfo();
  FieldInfo(const FieldInfo&) = delete;
  FieldInfo& operator=(const FieldInfo&) = delete;
  ~FieldInfo();

  int GetFieldCount(int& count) const;
  int GetFieldName(int position, std::wstring& name) const;
  int GetFieldType(int position, FieldType& type) const;
  // For a text field the most characters that it holds, counted in UTF-16 units.
  int GetFieldLength(int position, int& length) const;
  int GetFieldIsNullable(int position, bool& isNullable) const;

 private:
  friend struct tabrinx::ApiAccess;
  std::unique_ptr<tabrinx::FieldList> m_fields;
};

// The values of one row. Table::CreateRowObject binds it to a new row, EnumRows::Next to a row that
// was found. Setters change only this object; Table::Insert and Table::Update write it. All Rows
// that one cursor has bound show the values of its latest row.
//
// A field is named by its position (from 0, the faster way) or by its name, in any case. Accessors
// do not convert: each serves one FieldType. They fail with
//   kFieldNotFound  for an unknown name or position,
//   kTypeMismatch   for a field of another type,
//   kFailure        when a getter meets a null value; ask IsNull first.
class TABRINX_EXPORT Row {
 public:
  Row();
  Row(const Row&) = delete;
  Row& operator=(const Row&) = delete;
  ~Row();

  // A position that is out of range gives kUnexpected here.
  int IsNull(int position, bool& isNull) const;
  int IsNull(const std::wstring& field, bool& isNull) const;
  // kFieldNotNullable for a field that must have a value.
  int SetNull(int position);
  int SetNull(const std::wstring& field);

  // The row's object id and global id, which a new row has once it is inserted. kFieldNotFound
  // when the table has no such field or the query did not select it.
  int GetOID(int& objectId) const;
  int GetGlobalID(Guid& globalId) const;

  int GetShort(int position, short& value) const;
  int GetShort(const std::wstring& field, short& value) const;
  int SetShort(int position, short value);
  int SetShort(const std::wstring& field, short value);

  int GetInteger(int position, int& value) const;
  int GetInteger(const std::wstring& field, int& value) const;
  int SetInteger(int position, int value);
  int SetInteger(const std::wstring& field, int value);

  int GetFloat(int position, float& value) const;
  int GetFloat(const std::wstring& field, float& value) const;
  int SetFloat(int position, float value);
  int SetFloat(const std::wstring& field, float value);

  int GetDouble(int position, double& value) const;
  int GetDouble(const std::wstring& field, double& value) const;
  int SetDouble(int position, double value);
  int SetDouble(const std::wstring& field, double value);

  // A text ends at its first zero character. One that is too long for its field is refused when
  // the row is written.
  int GetString(int position, std::wstring& value) const;
  int GetString(const std::wstring& field, std::wstring& value) const;
  int SetString(int position, const std::wstring& value);
  int SetString(const std::wstring& field, const std::wstring& value);

  // Whole seconds, without a time zone, from 2 January 100 to 31 December 9999. SetDate gives
  // kFailure for a day or time that does not exist; it ignores tm_wday, tm_yday and tm_isdst.
  int GetDate(int position, std::tm& value) const;
  int GetDate(const std::wstring& field, std::tm& value) const;
  int SetDate(int position, const std::tm& value);
  int SetDate(const std::wstring& field, const std::tm& value);

  int GetGUID(int position, Guid& value) const;
  int GetGUID(const std::wstring& field, Guid& value) const;
  int SetGUID(int position, const Guid& value);
  int SetGUID(const std::wstring& field, const Guid& value);

  // UTF-8 text, stored as it is.
  int GetXML(int position, std::string& value) const;
  int GetXML(const std::wstring& field, std::string& value) const;
  int SetXML(int position, const std::string& value);
  int SetXML(const std::wstring& field, const std::string& value);

  // Both copy the bytes. GetBinary enlarges the array as needed and sets its usedSize.
  int GetBinary(int position, ByteArray& value) const;
  int GetBinary(const std::wstring& field, ByteArray& value) const;
  int SetBinary(int position, const ByteArray& value);
  int SetBinary(const std::wstring& field, const ByteArray& value);

  // kNotImplemented for a raster field.
  int GetRaster(const std::wstring& field, Raster& value) const;
  int SetRaster(const std::wstring& field, const Raster& value);

  // Sets `information` up to describe this row's fields.
  int GetFieldInformation(FieldInfo& information) const;

 private:
  friend struct tabrinx::ApiAccess;
  std::unique_ptr<tabrinx::RowBinding> m_binding;
};

// A cursor over the result of Table::Search or of a SELECT run by Cartovault::ExecuteSQL. While it
// is open no other process can write to its table, so read it to the end or Close it.
class TABRINX_EXPORT EnumRows {
 public:
  EnumRows();
  EnumRows(const EnumRows&) = delete;
  EnumRows& operator=(const EnumRows&) = delete;
  ~EnumRows();

  // Binds `row` to the next row and returns kOk. At the end (kNothing) and after a failure `row` is
  // unbound and the cursor closed.
  int Next(Row& row);
  // Ends the query early.
  void Close();
  // Sets `information` up to describe the columns of the result. Ask before the rows end.
  int GetFieldInformation(FieldInfo& information) const;

 private:
  friend struct tabrinx::ApiAccess;
  std::unique_ptr<tabrinx::Cursor> m_cursor;
};

// ---- Tables and Cartovaults ---------------------------------------------------------------------

// One table, bound by Cartovault::OpenTable.
class TABRINX_EXPORT Table {
 public:
  Table();
  Table(const Table&) = delete;
  Table& operator=(const Table&) = delete;
  ~Table();

  // Runs "SELECT <subFields> FROM <this table> WHERE <whereClause>". `subFields` is "*" or a list
  // of columns; `whereClause` may be empty and may end in ORDER BY. Both are SQL as they stand: in
  // a text that you put between single quotes, double each single quote. `recycling` is not used.
  int Search(const std::wstring& subFields, const std::wstring& whereClause, bool recycling,
             EnumRows& rows);
  // The same, for the rows whose shapes have envelopes that meet `envelope`, unless that is empty.
  int Search(const std::wstring& subFields, const std::wstring& whereClause,
             const Envelope& envelope, bool recycling, EnumRows& rows);

  // Binds `row` to a new row: each field has its default, else null, else the zero of its type.
  int CreateRowObject(Row& row);

  // Each of these three takes a Row of this table (else kInvalidArgument), from CreateRowObject or
  // from a search, and holds the write lock while it runs. They fail with kNoPermission for a table
  // that is not editable and with kBadValue for a value that does not fit its field.
  //
  // Insert adds the row and stores its new object id in `row`, which can be used again.
  int Insert(Row& row);
  // Update writes the values that were set in `row`, and Delete removes it. Both need its object
  // id (else kNoObjectId), so a search must select that field.
  int Update(Row& row);
  int Delete(Row& row);

  // False for a table whose rows belong to a feature that this library cannot keep consistent,
  // such as a relationship class or editor tracking, and for KVT_SystemCatalog.
  int IsEditable(bool& isEditable);

  // Keeps other processes from reading and writing the table. Hold it around a series of writes:
  // they are many times faster. Locks nest; FreeWriteLock gives back one that this object took
  // (else kLockNotHeld), and unbinding the Table gives back all. With the last one indexes and
  // headers are written, so look at the result.
  int SetWriteLock();
  int FreeWriteLock();

  // While it is on, writes do not keep the indexes up and searches do not use them; switching it
  // off builds them anew. For loading many rows.
  int LoadOnlyMode(bool on);

  // This and the next read the table, so they give kLockConflict while another process writes it.
  int GetRowCount(int& count) const;
  // The rectangle and Z range around all shapes. kNothing, and empty, without a geometry field.
  int GetExtent(Envelope& extent) const;

 private:
  friend struct tabrinx::ApiAccess;
  std::unique_ptr<tabrinx::TableBinding> m_binding;
};

// An open Cartovault folder, set up by OpenCartovault or CreateCartovault. The destructor closes
// it.
class TABRINX_EXPORT Cartovault {
 public:
  Cartovault();
  Cartovault(const Cartovault&) = delete;
  Cartovault& operator=(const Cartovault&) = delete;
  ~Cartovault();

  // Binds `table` to the table named by the last part of `path` ("Roads", "\\Transport\\Roads"),
  // in any case. After a failure, such as kTableNotFound, `table` is as it was.
  int OpenTable(const std::wstring& path, Table& table);
  // Unbinds `table`, as its destructor does.
  int CloseTable(Table& table);
  // The name by which SQL knows the table at `path`.
  int GetQueryName(const std::wstring& path, std::wstring& name) const;

  // Runs one statement of the SQL that docs/sql.md describes. After a SELECT `rows` holds the
  // result; after anything else it is empty. `recycling` is not used.
  int ExecuteSQL(const std::wstring& sql, bool recycling, EnumRows& rows);

 private:
  friend struct tabrinx::ApiAccess;
  std::shared_ptr<tabrinx::Session> m_session;
};

// Makes a new Cartovault and leaves it open. ".kvt" is added to a path without an extension.
// kFileExists, with nothing changed, where there is one already. This and the next first close
// what `cartovault` had open, and wait for a process that is creating or deleting the folder. What
// is left when such a process is killed counts as no Cartovault: it can be created or deleted.
TABRINX_EXPORT int CreateCartovault(const std::wstring& path, Cartovault& cartovault);
// Opens the folder at `path`, which includes its extension.
TABRINX_EXPORT int OpenCartovault(const std::wstring& path, Cartovault& cartovault);
// Afterwards the object is closed, whatever the result, and can be opened again.
TABRINX_EXPORT int CloseCartovault(Cartovault& cartovault);
// Removes the folder with everything in it, after closing all Cartovault objects of this process
// that have it open. kSchemaLockConflict while another process has it open.
TABRINX_EXPORT int DeleteCartovault(const std::wstring& path);

// The texts of result codes, and the records that failures leave. The records are one list for the
// whole process, oldest first; it keeps the latest 10,000.
namespace ErrorInfo {

// The standard text of a code; kNothing and the empty text when it has none.
TABRINX_EXPORT int GetErrorDescription(int code, std::wstring& description);
TABRINX_EXPORT void GetErrorRecordCount(int& count);
// The text names what the failure was about: "The table was not found. [Roads]".
TABRINX_EXPORT int GetErrorRecord(int index, int& code, std::wstring& description);
TABRINX_EXPORT void ClearErrors();

}  // namespace ErrorInfo
}  // namespace TabrinxAPI
