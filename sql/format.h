#pragma once

#include <string>
#include <string_view>

#include "sql/codes.h"
#include "sql/functions.h"

namespace tabrinx {

// Answers what SQL dialects spell differently, for the ToString() of nodes and statements. This
// class gives the library's own spelling, which a null helper stands for too. Operations with an
// `out` replace it, and leave it empty when they return false.
class SqlFormatHelper {
 public:
  enum class OperatorKind { kConcatenation = 1 };

  virtual ~SqlFormatHelper() = default;

  virtual bool FormatTableName(std::u16string_view database, std::u16string_view owner,
                               std::u16string_view table, std::u16string& out) const;
  virtual bool FormatColumnName(std::u16string_view table, std::u16string_view column,
                                std::u16string& out) const;
  virtual bool GetFunctionName(SqlFunctionId id, std::u16string& out) const;
  virtual bool GetOperatorName(OperatorKind kind, std::u16string& out) const;
  virtual bool FormatDatetime(double date, SqlDatetimeType type, std::u16string& out) const;
  virtual bool NiladicFunctionsNeedParentheses() const { return false; }
  virtual bool ExtractUsesCommas() const { return false; }
  virtual bool PositionUsesCommas() const { return false; }
  virtual bool SubstringUsesCommas() const { return false; }
  virtual bool TableAliasUsesAs() const { return true; }
  virtual bool GetNationalStringPrefix(std::u16string& out) const;
};

}  // namespace tabrinx
