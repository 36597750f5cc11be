// The functions that SQL knows: one table for the parser, the resolver and the formatter.

#pragma once

#include <array>
#include <cstdint>
#include <span>
#include <string_view>

#include "sql/codes.h"

namespace tabrinx {

enum class SqlFunctionId : int32_t {
  kMin = 1,
  kMax = 2,
  kCount = 3,
  kSum = 4,
  kAvg = 5,
  kVar = 6,
  kStddev = 7,
  kConcat = 8,
  kLower = 10,
  kSubstring = 12,
  kUpper = 14,
  kTrim = 19,
  kAbs = 20,
  kAcos = 21,
  kAsin = 22,
  kAtan = 23,
  kCeiling = 24,
  kCos = 25,
  kFloor = 26,
  kLog = 27,
  kMod = 29,
  kSign = 30,
  kSin = 31,
  kTan = 32,
  kLog10 = 33,
  kPower = 34,
  kRound = 35,
  kTruncate = 36,
  kSinh = 37,
  kCosh = 38,
  kTanh = 39,
  kExtract = 41,
  kCharLength = 43,
  kPosition = 45,
  kCurrentDate = 46,
  kCurrentTime = 47,
  kCoalesce = 49,
  kCast = 51,
  kCurrentTimestamp = 52,
  kNullIf = 53,
  kVarSamp = 54,
  kVarPop = 55,
  kStddevSamp = 56,
  kStddevPop = 57,
};

inline constexpr int kMaxSqlArguments = 3;

struct SqlFunction {
  std::u16string_view name;
  SqlFunctionId id;
  SqlDataType resultType;  // dataTypeUnknown: taken from the arguments.
  int argumentCount;
  std::array<SqlDataType, kMaxSqlArguments> argumentTypes = {};  // dataTypeUnknown: any.
  // What stands before the second and before the third argument; may be empty.
  std::array<std::u16string_view, kMaxSqlArguments - 1> separators = {};
};

std::span<const SqlFunction> SqlNodeFunctionTable();

// The row of the table with this name (in any case) or id; -1 when there is none.
int FindSqlFunction(std::u16string_view name);
int FindSqlFunction(SqlFunctionId id);

// TRIM and EXTRACT take a word as their first argument. The tree holds it as a number: its
// position in SqlLeadingWords(), which is empty for every other function.
enum class SqlTrimSide { kBoth, kLeading, kTrailing };
enum class SqlDatePart { kYear, kMonth, kDay, kHour, kMinute, kSecond };
std::span<const std::u16string_view> SqlLeadingWords(SqlFunctionId id);

// `x` as a multiple of 10^power: rounded half away from zero, or else cut toward zero.
double RoundToPower(double x, int power, bool round);

}  // namespace tabrinx
