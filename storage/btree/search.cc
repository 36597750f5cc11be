// Every relation is a few ranges of keys, and every range one descent and a walk along the leaves.

#include <algorithm>
#include <cmath>
#include <string>
#include <vector>

#include "platform/ole_date.h"
#include "sql/evaluation/match.h"
#include "storage/btree/cursor.h"
#include "storage/btree/mt_index.h"
#include "system/planar/tolerance.h"

namespace tabrinx {
namespace {

// A search value, in the form in which keys compare with it.
struct Bound {
  // The type of the keys decides which of the two is filled. The other keeps its default in all
  // bounds of a search, so SortAndThin can compare both.
  double number = 0;
  std::u16string text;
};

// One end of a range; without a bound it is open.
struct Limit {
  const Bound* bound = nullptr;
  bool inclusive = true;
};

Limit Including(const Bound& bound) { return {&bound, true}; }
Limit Excluding(const Bound& bound) { return {&bound, false}; }

bool IsList(SqlSearchOperator relation) {
  return relation == SEARCH_IN || relation == SEARCH_NOT_IN;
}

// Whether all that lies above (below) `text` has a truncated key that is not below (above) that of
// `text`. Truncating can lay blanks bare, which then count as less than a control character.
bool OrderSurvivesTruncation(std::u16string_view text, size_t keyLength) {
  text = WithoutTrailingBlanks(text);
  // With 4 characters per key, "abc def" is cut to "abc " and stored as "abc". A text with a tab
  // after "abc" sorts below "abc def", yet its key, which keeps the tab, sorts above "abc". A
  // range that ends at "abc def" would miss it, so such a bound is refused.
  if (text.size() > keyLength && text[keyLength - 1] == u' ') return false;
  return std::ranges::none_of(text, [](char16_t c) { return c < u' '; });
}

bool SuitsKeys(const MTKeyFormat& format, SqlSearchOperator relation, const Variant& value) {
  if (!format.IsText()) {
    // Keys are ordered as plain numbers, which early dates are not.
    if (value.vt == VT_DATE) return value.date >= kFirstOrderedDate;
    return VariantIsNumeric(value) && !std::isnan(value.ToDouble());
  }
  if (value.vt != VT_BSTR) return false;
  // Equal texts have equal truncated keys, and LIKE looks only for a common prefix. The other
  // relations need keys that ascend as the whole texts do.
  const bool usesOrder = relation != SEARCH_EQ && relation != SEARCH_IN && relation != SEARCH_LIKE;
  return !usesOrder || !format.IsTruncated() ||
         OrderSurvivesTruncation(value.Text(), format.TextLength());
}

// One search of an open file.
class KeySearch {
 public:
  KeySearch(MTPageFile& pages, const MTKeyFormat& format, double tolerance,
            const MTReceiver& receiver)
      : m_cursor(pages), m_format(format), m_tolerance(tolerance), m_receiver(receiver) {}

  // Relies on CanSearch having accepted the same arguments: values[0] and bounds[1] are read here
  // without a check of the count.
  HRESULT Run(SqlSearchOperator relation, std::span<const Variant> values) {
    if (relation == SEARCH_LIKE) return EmitPrefixOf(values[0].Text());
    std::vector<Bound> bounds;
    bounds.reserve(values.size());
    for (const Variant& value : values) {
      bounds.push_back(m_format.IsText() ? Bound{0, AsKeyText(value.Text())}
                                         : Bound{value.ToDouble(), {}});
    }
    // IN would report the entries of a repeated value twice, and EmitGaps needs its bounds in
    // ascending order.
    if (IsList(relation)) SortAndThin(&bounds);

    if (IsInterval(relation)) {
      return Emit({&bounds[0], (relation & SEARCH_GE) != 0},
                  {&bounds[1], (relation & SEARCH_LE) != 0});
    }
    switch (relation) {
      case SEARCH_EQ:
      case SEARCH_IN:
        for (const Bound& bound : bounds)
          RETURN_IF_FAILED(Emit(Including(bound), Including(bound)));
        return S_OK;
      case SEARCH_NE:
      case SEARCH_NOT_IN:
        return EmitGaps(bounds);
      case SEARCH_LT:
      case SEARCH_LE:
        return Emit({}, {&bounds[0], relation == SEARCH_LE});
      case SEARCH_GT:
      case SEARCH_GE:
        return Emit({&bounds[0], relation == SEARCH_GE}, {});
      case SEARCH_BETWEEN:
        return Emit(Including(bounds[0]), Including(bounds[1]));
      default:
        // Not between 3 and 7 is two ranges: the keys below 3, then those above 7.
        RETURN_IF_FAILED(Emit({}, Excluding(bounds[0])));
        return Emit(Excluding(bounds[1]), {});
    }
  }

 private:
  // A value is cut only where the keys are, so that it cannot equal a shorter whole key.
  std::u16string AsKeyText(std::u16string_view text) const {
    if (m_format.IsTruncated()) text = text.substr(0, m_format.TextLength());
    // Blanks are stripped after the cut, because the cut can expose new ones: "abc def" cut to 4
    // characters ends in a blank and becomes "abc".
    std::u16string folded(WithoutTrailingBlanks(text));
    for (char16_t& c : folded) c = m_format.Fold(c);
    return folded;
  }

  // Valid until the next call.
  std::u16string_view TextOf(MTKeyView key) {
    const std::u16string_view text = m_format.DecodeText(key, &m_keyText);
    for (size_t i = 0; i < text.size(); ++i) m_keyText[i] = m_format.Fold(m_keyText[i]);
    return text;
  }

  static void SortAndThin(std::vector<Bound>* bounds) {
    const auto order = [](const Bound& bound) { return std::tie(bound.number, bound.text); };
    std::ranges::sort(*bounds, {}, order);
    const auto same = [&](const Bound& a, const Bound& b) { return order(a) == order(b); };
    bounds->erase(std::unique(bounds->begin(), bounds->end(), same), bounds->end());
  }

  int Compare(MTKeyView key, const Bound& bound) {
    if (m_format.IsText()) return TextOf(key).compare(bound.text);
    const double number = m_format.DecodeNumber(key);
    // Tested before the order, so that a key within the tolerance counts as the bound itself: an
    // excluding limit leaves it out, and an including one takes it even from the far side.
    if (DoubleEqualsWithTolerance(number, bound.number, m_tolerance)) return 0;
    return number < bound.number ? -1 : 1;
  }

  HRESULT Emit(Limit low, Limit high) {
    // A truncated key that equals a bound may stand for a value on either side of it.
    if (m_format.IsTruncated()) low.inclusive = high.inclusive = true;
    // The predicate holds for the keys in front of the range. For keys 3, 5, 5, 8 and the bound 5,
    // Compare gives -1, 0, 0, 1: an including limit skips results below 0 and starts at the first
    // 5, an excluding one skips those below 1 and starts at 8. The upper limit works the other way
    // round and ends the walk.
    RETURN_IF_FAILED(m_cursor.Seek([&](MTKeyView key) {
      return low.bound != nullptr && Compare(key, *low.bound) < (low.inclusive ? 0 : 1);
    }));
    return EmitWhile([&](MTKeyView key) {
      if (high.bound != nullptr) return Compare(key, *high.bound) < (high.inclusive ? 1 : 0);
      // Without an upper bound the walk ends at the first NaN key, so that "greater than" does not
      // report such entries.
      return m_format.IsText() || !std::isnan(m_format.DecodeNumber(key));
    });
  }

  // The bounds 3 and 7 give three ranges: below 3, between 3 and 7, and above 7. A single bound
  // gives the two sides of SEARCH_NE.
  HRESULT EmitGaps(const std::vector<Bound>& ascending) {
    Limit low;
    for (const Bound& bound : ascending) {
      RETURN_IF_FAILED(Emit(low, Excluding(bound)));
      low = Excluding(bound);
    }
    return Emit(low, {});
  }

  // Keys have lost their trailing blanks, which count in a pattern: matching is left to the caller.
  HRESULT EmitPrefixOf(std::u16string_view pattern) {
    // "ab%c" is searched as "ab", and a pattern without wildcards as a whole. "ab %" also becomes
    // "ab" and so brings in "abc", which the caller has to sort out. If only blanks precede the
    // wildcard, the prefix is empty and fits all keys.
    const std::u16string prefix = AsKeyText(pattern.substr(0, pattern.find_first_of(u"%_")));
    RETURN_IF_FAILED(m_cursor.Seek([&](MTKeyView key) { return TextOf(key) < prefix; }));
    return EmitWhile([&](MTKeyView key) { return TextOf(key).starts_with(prefix); });
  }

  template <class IsWanted>
  HRESULT EmitWhile(IsWanted isWanted) {
    return m_cursor.VisitWhile(isWanted, [&](MTKeyView, uint32_t id) { return m_receiver(id); });
  }

  MTCursor m_cursor;
  const MTKeyFormat& m_format;
  const double m_tolerance;
  const MTReceiver& m_receiver;
  MTKeyFormat::TextBuffer m_keyText;
};

}  // namespace

bool MTIndexNG::CanSearch(SqlSearchOperator relation, std::span<const Variant> values) const {
  if (relation > SEARCH_LIKE || m_format.Type() == mtTypeInt64) return false;
  const bool hasTwoBounds =
      IsInterval(relation) || relation == SEARCH_BETWEEN || relation == SEARCH_NOT_BETWEEN;
  // Comparing with null finds nothing, which Search can answer without looking at a key. Relations
  // with two bounds and SEARCH_NOT_IN are turned down instead.
  if (values.empty() || values[0].IsNull()) return !hasTwoBounds && relation != SEARCH_NOT_IN;
  if (!IsList(relation) && values.size() != (hasTwoBounds ? 2 : 1)) return false;
  // A pattern that starts with a wildcard has no prefix to descend to.
  if (relation == SEARCH_LIKE &&
      (!m_format.IsText() || values[0].Text().find_first_of(u"%_") == 0)) {
    return false;
  }
  return std::ranges::all_of(
      values, [&](const Variant& value) { return SuitsKeys(m_format, relation, value); });
}

HRESULT MTIndexNG::Search(SqlSearchOperator relation, std::span<const Variant> values,
                          double tolerance, const MTReceiver& receiver) {
  if (!CanSearch(relation, values)) return E_FAIL;
  return WithFile(FileAccess::kRead, [&] {
    if (values.empty() || values[0].IsNull()) return S_OK;
    RETURN_IF_FAILED(KeySearch(m_pages, m_format, tolerance, receiver).Run(relation, values));
    // S_FALSE tells the caller that the ids are only candidates, to be checked against the full
    // values.
    return m_format.IsTruncated() || relation == SEARCH_LIKE ? S_FALSE : S_OK;
  });
}

HRESULT MTIndexNG::SearchRange(int64_t low, int64_t high, const MTReceiver& receiver,
                               std::optional<int64_t>* nextKey) {
  if (m_format.Type() != mtTypeInt64) return E_FAIL;
  const auto valueOf = [](MTKeyView key) { return LoadLittleEndian<int64_t>(key.data()); };
  return WithFile(FileAccess::kRead, [&] {
    MTCursor cursor(m_pages);
    RETURN_IF_FAILED(cursor.Seek([&](MTKeyView key) { return valueOf(key) < low; }));
    RETURN_IF_FAILED(cursor.VisitWhile([&](MTKeyView key) { return valueOf(key) <= high; },
                                       [&](MTKeyView, uint32_t id) { return receiver(id); }));
    // The cursor rests on the first key above the range. With keys 10, 20 and 30, a search from 10
    // to 20 gives 30 here, and one from 10 to 30 gives no value.
    if (nextKey != nullptr) {
      *nextKey = cursor.AtEnd() ? std::nullopt : std::optional(valueOf(cursor.GetKey()));
    }
    return S_OK;
  });
}

HRESULT MTIndexNG::GetKeyCount(uint32_t* count) {
  return WithFile(FileAccess::kRead,
                  [&] { return StoreResult(count, m_pages.GetHeader().keyCount); });
}

HRESULT MTIndexNG::CountEachKey(uint32_t expectedEntries, std::vector<MTKeyCount>* counts) {
  counts->clear();
  if (m_format.Type() != mtTypeShort && m_format.Type() != mtTypeLong) return E_FAIL;
  return WithFile(FileAccess::kRead, [&] {
    // A count in the trailer that differs from the caller's ends the call before the leaves are
    // walked, with no counts.
    if (m_pages.GetHeader().keyCount != expectedEntries) return S_FALSE;
    uint32_t entries = 0;
    // Entries with the same key ascend by object id, so the first one has the lowest.
    const auto count = [&](MTKeyView key, uint32_t objectId) {
      const auto value = static_cast<int32_t>(m_format.DecodeNumber(key));
      // Keys 4, 4, 9 with ids 1, 5, 2 give {4, 2, 1} and {9, 1, 2}. A key below the previous one
      // opens no new count and fails on the next line, since the leaves are then out of order.
      if (counts->empty() || value > counts->back().key) counts->push_back({value, 0, objectId});
      if (value < counts->back().key) return E_UNEXPECTED;
      ++counts->back().entries;
      ++entries;
      return S_OK;
    };
    MTCursor cursor(m_pages);
    RETURN_IF_FAILED(cursor.First());
    RETURN_IF_FAILED(cursor.VisitWhile([](MTKeyView) { return true; }, count));
    // The entries met on the leaves have to agree with the trailer as well; otherwise the counts
    // are not to be used.
    return entries == expectedEntries ? S_OK : E_UNEXPECTED;
  });
}

HRESULT MTIndexNG::GetEndValue(bool highest, Variant* value) {
  // A truncated key does not hold the whole value, so it cannot stand for the lowest or highest
  // one.
  if (m_format.IsTruncated() || m_loader != nullptr) return E_FAIL;
  return WithFile(FileAccess::kRead, [&] {
    MTCursor cursor(m_pages);
    // The answer does not depend on the key: true for each one leads to the last leaf, false to
    // the first.
    RETURN_IF_FAILED(cursor.Seek([&](MTKeyView) { return highest; }));
    const MTNode& leaf = cursor.GetLeaf();
    if (leaf.IsEmpty()) return S_FALSE;
    *value = m_format.Decode(highest ? leaf.LastKey() : leaf.Key(0));
    return S_OK;
  });
}

}  // namespace tabrinx
