// SIMILAR TO has a file of its own because Boost.Regex is slow to compile.

#include <boost/regex.hpp>
#include <locale>
#include <stdexcept>
#include <string>

#include "platform/unicode.h"
#include "sql/evaluation/match.h"

namespace tabrinx {
namespace {

class BoostPattern final : public SqlSimilarToPattern {
 public:
  explicit BoostPattern(std::u16string_view pattern) {
    m_regex.imbue(std::locale::classic());
    m_regex.assign(ToWide(pattern), boost::regex::extended);
  }

  std::optional<bool> Match(std::u16string_view text) override {
    AssignWide(text, &m_text);
    try {
      // Only yes or no is wanted, so there is no need to search for the longest sub-matches.
      return boost::regex_match(m_text, m_results, m_regex, boost::match_perl | boost::match_any);
    } catch (const std::runtime_error&) {
      return std::nullopt;
    }
  }

 private:
  boost::wregex m_regex;
  // Kept from row to row for their memory.
  std::wstring m_text;
  boost::wsmatch m_results;
};

}  // namespace

std::unique_ptr<SqlSimilarToPattern> SqlSimilarToPattern::Compile(std::u16string_view pattern) {
  try {
    return std::make_unique<BoostPattern>(pattern);
  } catch (const std::runtime_error&) {
    return nullptr;
  }
}

bool SqlSimilarToMatch(std::u16string_view text, std::u16string_view pattern) {
  const auto compiled = SqlSimilarToPattern::Compile(pattern);
  return compiled && compiled->Match(text).value_or(false);
}

}  // namespace tabrinx
