/*
 * Opens the indexes that a table's document lists and uses them to narrow queries and to find the
 * lowest or highest value of a field. A condition becomes key ranges, the ranges of successive key
 * fields are joined into intervals, and a cursor walks each interval and passes on candidates. The
 * result may hold more rows than the query wants, as conditions that an index cannot use are left
 * to the row filter. An index that cannot be opened or read is passed over, so that the query
 * still runs without it.
 */
#include "cdfutilitylib/table/index_list.h"

#include <algorithm>
#include <cmath>

#include "cdfutilitylib/format/error.h"
#include "cdfutilitylib/reader/value_convertor.h"
#include "cdfutilitylib/table/key_ranges.h"
#include "cdfutilitylib/table/object_ids.h"
#include "platform/ole_date.h"
#include "system/files/directory_cursor.h"

namespace tabrinx {
namespace {

// Lists on several key fields multiply. Beyond this, the later fields are left to the row filter.
constexpr size_t kMostCombinations = 4096;

// One walk through an index.
struct KeyInterval {
  // Either key may be shorter than the index has fields, and then bounds only the leading ones. An
  // empty key leaves that end open.
  cdf::KeyBound low;
  cdf::KeyBound high;
};

// Each of `intervals`, which are single keys, continued with each of `ranges`.
std::vector<KeyInterval> Combine(const std::vector<KeyInterval>& intervals,
                                 const std::vector<KeyRange>& ranges) {
  std::vector<KeyInterval> combined;
  for (const KeyInterval& interval : intervals) {
    for (const KeyRange& range : ranges) {
      // Gives every pairing in order: keys 3 and 5 with values 7 and 8 become (3,7), (3,8), (5,7),
      // (5,8). A range without an upper end adds nothing to the high key, so 3 followed by "at
      // least 7" runs from (3,7) to the end of the keys that begin with 3.
      KeyInterval& longer = combined.emplace_back(interval);
      if (range.low) longer.low.key.push_back(*range.low);
      if (range.high) longer.high.key.push_back(*range.high);
    }
  }
  return combined;
}

// What the conditions of a query allow in one key field; each condition by itself.
using FieldRanges = std::vector<std::vector<KeyRange>>;

// Continues the ranges of the first key field with the later fields, for as long as that narrows.
std::vector<KeyInterval> MakeIntervals(const std::vector<KeyRange>& first,
                                       std::span<const FieldRanges> laterFields) {
  // Starts from one interval with empty keys, so that the result is just the ranges of the first
  // field.
  std::vector<KeyInterval> intervals = Combine({KeyInterval()}, first);
  const std::vector<KeyRange>* last = &first;
  for (const FieldRanges& next : laterFields) {
    // A later field narrows only while the field before it is fixed to single values. With a from
    // 1 to 5 and b = 2, the wanted keys are scattered between (1,2) and (5,2), so the walk is
    // bounded by a alone. A field without a condition ends the key for the same reason.
    if (next.empty() || !std::ranges::all_of(*last, &KeyRange::IsSingleValue)) break;
    // Only the first condition on a later field is used; leaving out the others can only let more
    // rows through.
    last = &next.front();
    // Checked before combining: 64 intervals with 64 ranges make 4096 and are joined, while 100
    // with 50 would make 5000, so the 100 are kept as they are.
    if (intervals.size() * last->size() > kMostCombinations) break;
    intervals = Combine(intervals, *last);
  }
  return intervals;
}

HRESULT Walk(cdf::IndexCursor& cursor, const std::vector<KeyInterval>& intervals,
             const MTReceiver& receiver) {
  for (const KeyInterval& interval : intervals) {
    cursor.SetRange(interval.low, interval.high);
    for (int32_t record = 0; cursor.Next(&record);) {
      const HRESULT taken = receiver(CandidateOfRecord(record));
      RETURN_IF_FAILED(taken);
      // A receiver that has enough ends the whole walk, not just this interval, with the same
      // S_FALSE as a walk that ran to its end. A failure is passed on.
      if (taken == kEnoughKeys) return S_FALSE;
    }
  }
  return S_FALSE;
}

// False for a key that is not the end of the field's values as SQL orders them.
bool ConvertEndKey(const cdf::field_info_t& field, const cdf::KeyValue& key, Variant* value) {
  if (const auto* text = std::get_if<std::u16string>(&key)) {
    value->SetText(*text);
    return true;
  }
  // Other keys go through a column of one value, so that ConvertValue() treats them just as it
  // does the value of a row.
  cdf::Column column;
  if (const double* number = std::get_if<double>(&key)) {
    // NaN has no place in the order of numbers, so it cannot serve as a minimum or maximum.
    if (std::isnan(*number)) return false;
    column.values = std::vector{*number};
  } else if (field.type == cdf::CdfFieldType::kDateTime) {
    column.values = std::vector{cdf::datetime_t(std::get<int64_t>(key))};
  } else {
    column.values = std::vector{std::get<int64_t>(key)};
  }
  cdf::ConvertValue(field, {column, 0}, *value);
  // Negative OLE dates do not rise with time within a day: -1.75 is 18:00 and -1.25 is 06:00 of
  // the same day. The end of the index need not be the end by value there.
  return value->vt != VT_DATE || value->date >= kFirstOrderedDate;
}

}  // namespace

Path MakeCompressedIndexPath(const Path& document, TextView indexName) {
  // The whole document name stays in front: t.xml with the index a gives t.xml.a.kvttabidx.
  return Path(document.Text() + u'.' + std::u16string(indexName) + u".kvttabidx");
}

Path FindCompressedIndexFile(const cdf::TableInfo& table, const Path& document,
                             const IndexEntry& entry) {
  const bool isNamedByEntry = cdf::IsFormat9x0(table) && !entry.storagePath.empty();
  // The name must be a plain one, so that the entry cannot lead out of the document's folder. The
  // empty path returned otherwise makes the constructor skip the index.
  if (!IsPlainFileName(isNamedByEntry ? entry.storagePath : entry.name)) return {};
  return FindFileIgnoringCase(isNamedByEntry ? Path(document.GetDirectory()) / entry.storagePath
                                             : MakeCompressedIndexPath(document, entry.name));
}

int32_t FindCompressedField(const cdf::TableDriver& table, TextView name) {
  int32_t similar = kNoField;
  for (int32_t field = 0; field < std::ssize(table.Fields()); ++field) {
    const std::u16string& own = table.Fields()[field].name;
    // An exact match wins even after a similar one. With the fields Name and NAME, "NAME" finds
    // the second, while "name" matches neither exactly and gets the first.
    if (own == name) return field;
    if (similar == kNoField && EqualsNoCase(own, name)) similar = field;
  }
  return similar;
}

cdf::IndexLayout MakeIndexLayout(const cdf::TableDriver& table, std::span<const int32_t> fields) {
  cdf::IndexLayout layout;
  layout.format9x0 = cdf::IsFormat9x0(table.Header());
  for (const int32_t field : fields) layout.keyTypes.push_back(table.Fields()[field].type);
  return layout;
}

CompressedIndexList::CompressedIndexList(const cdf::TableDriver& table,
                                         const TableMetadata& metadata)
    : m_table(table) {
  for (const IndexEntry& entry : metadata.GetIndexes()) {
    MultiIndexInfoEx index{entry.name, {}, nullptr};
    for (const std::u16string& name : entry.fieldNames) {
      index.fields.push_back(FindCompressedField(table, name));
    }
    const Path file = FindCompressedIndexFile(table.Header(), metadata.GetPath(), entry);
    // This must come before the layout is made, which uses each position to look up a field.
    if (file.IsEmpty() || std::ranges::count(index.fields, kNoField) > 0) continue;
    try {
      index.cursor =
          std::make_unique<cdf::IndexCursor>(file.Text(), MakeIndexLayout(table, index.fields),
                                             table.Header().recordCount, table.Memory());
    } catch (const cdf::Error&) {
      continue;
    }
    m_indexes.push_back(std::move(index));
  }
}

InterfacePtr<IndexSet> CompressedIndexList::MakeIndexSet(const FieldSet& fields) const {
  const auto require = [](HRESULT result) {
    if (FAILED(result)) cdf::ThrowError("an index cannot be described");
  };
  const auto set = MakeObject<IndexSet>();
  for (const MultiIndexInfoEx& info : m_indexes) {
    const auto keys = MakeObject<FieldSet>();
    // Relies on `fields` having the same order as the table, since the positions were found in the
    // table.
    for (const int32_t field : info.fields) require(keys->AddField(fields.At(field)));
    const auto index = MakeObject<Index>();
    require(index->put_Name(info.name.c_str()));
    require(index->putref_Fields(keys));
    require(set->AddIndex(index));
  }
  return set;
}

HRESULT CompressedIndexList::Search(SqlNodeWhere& where, IndexAnswer* answer) {
  for (const MultiIndexInfoEx& index : m_indexes) {
    try {
      // A cdf::Error costs only this index, and the next one is still tried. A failed HRESULT ends
      // the search. When no index applies, the answer stays as it was and the result is S_OK.
      RETURN_IF_FAILED(SearchIndex(index, where, answer));
    } catch (const cdf::Error&) {
      // What it had found so far has not reached the answer.
    }
  }
  return S_OK;
}

HRESULT CompressedIndexList::SearchIndex(const MultiIndexInfoEx& index, SqlNodeWhere& where,
                                         IndexAnswer* answer) {
  std::vector<FieldRanges> ranges;
  for (const int32_t position : index.fields) {
    const cdf::field_info_t& field = m_table.Fields()[position];
    // Of two names that differ only in case, SQL means the first.
    const auto isNamedAlike = [&](const auto& other) {
      return EqualsNoCase(other.name, field.name);
    };
    if (std::ranges::any_of(m_table.Fields().first(position), isNamedAlike)) return S_OK;

    FieldRanges& own = ranges.emplace_back();
    for (const IndexCondition& condition : IndexConditionsOn(where, field.name)) {
      // A condition that cannot be put as key ranges is left out here, which makes the search
      // wider but loses no row.
      if (auto found = KeyRangesOf(condition, field.type)) own.push_back(std::move(*found));
    }
    // The index lacks the rows with a NULL in this field, and the query may want them.
    if (own.empty() && field.nullable) return S_OK;
  }
  // Each condition on the first field narrows the answer by a walk of its own, so a >= 3 and a <=
  // 9 make two. Without a condition on that field there is no walk, even if later fields have
  // some.
  for (const std::vector<KeyRange>& first : ranges.front()) {
    const std::vector<KeyInterval> intervals = MakeIntervals(first, std::span(ranges).subspan(1));
    RETURN_IF_FAILED(answer->Narrow(
        {}, [&](const MTReceiver& receiver) { return Walk(*index.cursor, intervals, receiver); }));
  }
  return S_OK;
}

HRESULT CompressedIndexList::GetEndValue(int32_t field, bool highest, Variant* value) {
  // Only an index on this field alone will do; one that has further key fields is not considered.
  const auto index = std::ranges::find(m_indexes, std::vector{field}, &MultiIndexInfoEx::fields);
  if (index == m_indexes.end()) return E_FAIL;
  const std::optional<cdf::Key> key =
      highest ? index->cursor->LastKey() : index->cursor->FirstKey();
  // An index without keys leaves the value NULL and succeeds. As rows with NULL are not in the
  // index, this is also the answer for a field that holds nothing else.
  value->SetNull();
  return !key || ConvertEndKey(m_table.Fields()[field], key->front(), value) ? S_OK : E_FAIL;
}

}  // namespace tabrinx
