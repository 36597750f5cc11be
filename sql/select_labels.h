#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <unordered_map>

namespace tabrinx {

class SqlNode;
class SqlNodeSelectList;
class SqlSelectStatement;

// What ORDER BY and HAVING call an expression: a column by its name without the qualifier, a
// function call by its SQL text. Empty for any other expression, which they cannot name.
std::u16string SqlLabelOf(const SqlNode& expression);

// Finds the items of a select list by their labels, without regard to case. It keeps no reference
// to the list.
class SqlSelectLabels {
 public:
  enum class Aliases { kReplaceLabels, kIgnored };

  SqlSelectLabels(const SqlNodeSelectList& list, Aliases aliases);

  // The position of the first item that is called so.
  std::optional<int32_t> Find(std::u16string_view label) const;

 private:
  std::unordered_map<std::u16string, int32_t> m_positionByFoldedLabel;
};

// The first expression of ORDER BY that is called like no select item, or null. With "*" in the
// select list only the table can tell, so there is none.
const SqlNode* FindUnselectedSortKey(const SqlSelectStatement& select);

}  // namespace tabrinx
