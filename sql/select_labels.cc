/*
 * Matches ORDER BY keys to select items through a map from case-folded label to position. The
 * constructor and Find() must fold in the same way, or equal names would miss each other.
 * FindUnselectedSortKey() builds the map for one statement and looks up each key by the label that
 * SqlLabelOf() gives it.
 */
#include "sql/select_labels.h"

#include <algorithm>

#include "platform/unicode.h"
#include "sql/statements.h"

namespace tabrinx {
namespace {

std::u16string Folded(std::u16string label) {
  std::ranges::transform(label, label.begin(), FoldCase);
  return label;
}

}  // namespace

std::u16string SqlLabelOf(const SqlNode& expression) {
  if (const auto* column = expression.As<SqlNodeColumn>()) return column->columnName;
  return expression.As<SqlNodeFunction>() ? expression.GetSql() : u"";
}

SqlSelectLabels::SqlSelectLabels(const SqlNodeSelectList& list, Aliases aliases) {
  for (int32_t position = 0; position < std::ssize(list.sublists); ++position) {
    const SqlNodeSelectSublist& item = *list.sublists[position];
    const bool isRenamed = aliases == Aliases::kReplaceLabels && !item.alias.empty();
    std::u16string label = isRenamed ? item.alias : SqlLabelOf(*item.expression);
    // The first of two equal labels keeps its position. Items without a label are left out, so a
    // key such as a + 1, whose label is empty, is never found.
    if (!label.empty()) m_positionByFoldedLabel.try_emplace(Folded(std::move(label)), position);
  }
}

std::optional<int32_t> SqlSelectLabels::Find(std::u16string_view label) const {
  const auto found = m_positionByFoldedLabel.find(Folded(std::u16string(label)));
  if (found == m_positionByFoldedLabel.end()) return std::nullopt;
  return found->second;
}

const SqlNode* FindUnselectedSortKey(const SqlSelectStatement& select) {
  if (!select.orderBy || select.selectList->selectAll) return nullptr;
  const SqlSelectLabels labels(*select.selectList, SqlSelectLabels::Aliases::kReplaceLabels);
  for (const auto& key : select.orderBy->sortSpecifications) {
    if (!labels.Find(SqlLabelOf(*key->expression))) return key->expression.get();
  }
  return nullptr;
}

}  // namespace tabrinx
