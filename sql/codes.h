// The numbering schemes that all pieces of the SQL tree share.

#pragma once

#include <cstdint>

namespace tabrinx {

// The result of parsing and of name resolution. Commands report every value but kOk alike.
enum class SqlStatus : int32_t {
  kOk = 0,
  kOutOfMemory = 1,
  kUnknownColumn = 2,  // Also an IN subquery with several columns.
  kSyntaxError = 3,    // Also a construct in a place where it is not allowed.
  kTypeError = 6,
};

enum SqlNodeType : int32_t {
  nodeTypeWhere = 1,
  nodeTypeSortSpecification = 2,
  nodeTypeOrderby = 3,
  nodeTypeGroupBy = 4,
  nodeTypeBoolean = 5,
  nodeTypeComparison = 6,
  nodeTypeExists = 7,
  nodeTypeExpression = 8,
  nodeTypeColumns = 9,
  nodeTypeValues = 10,
  nodeTypeScalarSubquery = 11,
  nodeTypeFunction = 13,
  nodeTypeCase = 14,
  nodeTypeColumn = 15,
  nodeTypeTable = 16,
  nodeTypeJoinOperator = 17,
  nodeTypeTables = 18,
  nodeTypeString = 19,
  nodeTypeNumeric = 20,
  nodeTypeDatetime = 21,
  nodeTypeNull = 22,
  nodeTypeParameter = 23,
  nodeTypeIdentifier = 24,
  nodeTypeSelectSublist = 25,
  nodeTypeSelectList = 26,
  nodeTypeSqlExpression = 27,
  nodeTypeDataType = 28,
  nodeTypeColumnDefinition = 29,  // One definition and a list of them alike.
};

// The kind of a node's value.
enum SqlDataType : int32_t {
  dataTypeUnknown = 0,    // NULL, parameters, columns before they are typed.
  dataTypeNumeric = 1,    // Also conditions: 1 is true, 0 is false.
  dataTypeDatetime = 2,   // Days since 1899-12-30, the time as the fraction.
  dataTypeCharacter = 3,  // UTF-16 text.
  dataTypeBinary = 5,     // Geometry, blob, XML: can only be tested for NULL.
};

// IS [NOT] NULL has no code: it is OP_EQ or OP_NE with a SqlNodeNull on the right.
enum SqlOperator : int32_t {
  OP_EQ = 1,
  OP_NE = 2,
  OP_LE = 3,
  OP_LT = 4,
  OP_GE = 5,
  OP_GT = 6,
  OP_LIKE = 7,
  OP_NOT_LIKE = 8,
  OP_NEG = 9,
  OP_ADD = 10,
  OP_SUB = 11,
  OP_MUL = 12,
  OP_DIV = 13,
  OP_NOT = 14,
  OP_AND = 15,
  OP_OR = 16,
  OP_IN = 17,
  OP_NOT_IN = 18,
  OP_BETWEEN = 19,
  OP_NOT_BETWEEN = 20,
  OP_CONCAT = 21,
  OP_SIMILAR = 22,
  OP_NOT_SIMILAR = 23,
};

enum class SqlJoinKind : int32_t {
  kComma = 1,
  kCross,
  kInner,
  kLeftOuter,
  kRightOuter,
  kFullOuter
};

// The word that introduced a date-time literal. It does not restrict the value.
enum class SqlDatetimeType : int32_t { kDate = 1, kTime, kTimestamp };

// The type of a column definition or of a CAST.
enum class SqlTypeCode : int32_t {
  kInteger = 0,
  kSmallint,
  kNumeric,
  kDecimal,
  kReal,
  kDoublePrecision,
  kFloat,
  kChar,
  kVarchar,
  kDate,
  kTime,
  kTimestamp,
  kObjectId,
  kVarbinary,
  kGuid,
  kGlobalId,
  kXml,
};

enum class SqlStatementType : int32_t {
  kAlterTable = 0,
  kCreateIndex,
  kCreateTable,
  kCreateView,
  kDelete,
  kDropIndex,
  kDropTable,
  kDropView,
  kInsert,
  kSelect,
  kUpdate,
};

}  // namespace tabrinx
