// SIMILAR TO has a file of its own because Boost.Regex is slow to compile.

#include <boost/iterator/iterator_adaptor.hpp>
#include <boost/regex.hpp>
#include <cstdint>
#include <locale>
#include <stdexcept>
#include <string>

#include "platform/unicode.h"
#include "sql/evaluation/match.h"

namespace tabrinx {
namespace {

// The budget of one match. The library's own limit grows with the square of the pattern's length,
// and does not count what a repeat of single characters does.
constexpr int64_t kStepsForEachMatch = 50'000'000;
constexpr int64_t kStepsForEachCharacter = 100;

// The library compiles each end of a line and each edge of a word with one level of recursion.
constexpr int kMostAnchors = 256;

// A place in the text that takes a step from the budget whenever it is compared with another, which
// the matcher does before it reads a character.
class MeteredIterator : public boost::iterator_adaptor<MeteredIterator, const wchar_t*> {
 public:
  MeteredIterator() : iterator_adaptor_(nullptr) {}
  MeteredIterator(const wchar_t* place, int64_t* stepsLeft)
      : iterator_adaptor_(place), m_stepsLeft(stepsLeft) {}

 private:
  friend class boost::iterator_core_access;

  // Throws only once: the matcher may compare again while it cleans up.
  bool equal(const MeteredIterator& other) const {
    if (m_stepsLeft != nullptr && --*m_stepsLeft == 0) throw std::runtime_error("out of steps");
    return base() == other.base();
  }

  int64_t* m_stepsLeft = nullptr;
};

// A "$" in brackets counts too, although it is no anchor there.
int CountAnchors(std::u16string_view pattern) {
  constexpr std::u16string_view kAnchors[] = {u"$", u"\\<", u"\\>", u"[:<:]", u"[:>:]"};
  int count = 0;
  for (size_t i = 0; i < pattern.size(); i += pattern[i] == u'\\' ? 2 : 1) {
    for (const std::u16string_view anchor : kAnchors)
      count += pattern.substr(i).starts_with(anchor);
  }
  return count;
}

class BoostPattern final : public SqlSimilarToPattern {
 public:
  explicit BoostPattern(std::u16string_view pattern) {
    m_regex.imbue(std::locale::classic());
    m_regex.assign(ToWide(pattern), boost::regex::extended);
  }

  std::optional<bool> Match(std::u16string_view text) override {
    AssignWide(text, &m_text);
    m_stepsLeft = kStepsForEachMatch + kStepsForEachCharacter * std::ssize(m_text);
    const MeteredIterator begin(m_text.data(), &m_stepsLeft);
    try {
      // Only yes or no is wanted, so there is no need to search for the longest sub-matches.
      return boost::regex_match(begin, begin + std::ssize(m_text), m_results, m_regex,
                                boost::match_perl | boost::match_any);
    } catch (const std::runtime_error&) {
      return std::nullopt;
    }
  }

 private:
  boost::wregex m_regex;
  int64_t m_stepsLeft = 0;
  // Kept from row to row for their memory.
  std::wstring m_text;
  boost::match_results<MeteredIterator> m_results;
};

}  // namespace

std::unique_ptr<SqlSimilarToPattern> SqlSimilarToPattern::Compile(std::u16string_view pattern) {
  if (CountAnchors(pattern) > kMostAnchors) return nullptr;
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
