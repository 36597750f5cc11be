/*
 * Reads and writes single entries of a text file. LineScanner yields logical lines with their byte
 * ranges; once a caller has split one at its commas, ReadTextEntry hands the tokens by position to
 * an EntryReader, fields first and parameter pairs behind. WriteTextEntry puts out the same order
 * from a record. Both directions follow the EntryLayout of the kind and type, so a change to the
 * order of one needs the same change in the other.
 */
#include "coordsys/database/flat_file/text_entry.h"

#include <algorithm>
#include <climits>
#include <string_view>

#include "coordsys/database/flat_file/code_text.h"
#include "coordsys/database/flat_file/field_text.h"
#include "coordsys/objects/parameter.h"
#include "coordsys/runtime/text_files.h"

namespace tabrinx {
namespace {

using Tokens = std::span<const char* const>;

constexpr std::string_view kByteOrderMark = "\xef\xbb\xbf";
constexpr size_t kCodeWidth = 6;
constexpr char kComma[] = ", ";
// The backslash before the line end makes the reader join the next line to this one.
constexpr char kContinuation[] = ", \\\n   ";

bool IsKindWord(const char* token, uint32_t kind) { return (kx_type_from_name(token) & kind) != 0; }

// The unit of a coordinate system may stand anywhere between its parameters.
void ReadUnitAndParameters(Tokens tokens, const EntryField& unit, EntryReader& reader) {
  bool hasUnit = false;
  // A unit takes one token and a parameter two. For 100006, 0.0, 9001, 100007, 1.0 the index goes
  // 0, 2, 3 and ends at 5, with 9001 read as the unit.
  for (size_t i = 0; i < tokens.size(); ++i) {
    uint32_t kinds;
    kx_db_ff_code_from_text(&kinds, tokens[i]);
    // Tested by equality: a token that could be a linear unit as well falls through to the next
    // branch. An angular unit does not set `hasUnit`, so without a linear one the entry is refused
    // for a missing unit too.
    if (kinds == KX_TYPE_ANGUNIT) {
      reader.Refuse(KX_ERR_ENTRY_UNIT_TYPE, tokens[i]);
    } else if (kinds & KX_TYPE_LINUNIT) {
      if (hasUnit) reader.Refuse(KX_ERR_ENTRY_DUPLICATE_UNIT, tokens[i]);
      reader.Read(unit, tokens[i]);
      hasUnit = true;
    } else if (i + 1 == tokens.size()) {
      reader.Refuse(KX_ERR_ENTRY_MISSING_VALUE, tokens[i]);
    } else {
      reader.ReadParameter(tokens[i], tokens[i + 1]);
      // Steps over the value, which might otherwise be taken for a unit, as a plain 9001 would.
      ++i;
    }
  }
  if (!hasUnit) reader.Refuse(KX_ERR_ENTRY_MISSING_UNIT);
}

// `count` may exceed neither the tokens nor the fields of the layout; callers see to that.
void ReadFields(Tokens tokens, size_t count, EntryReader& reader) {
  for (size_t i = 0; i < count; ++i) reader.Read(reader.layout().fields[i], tokens[i]);
}

bool HasTokenCount(const EntryReader& reader, size_t count) {
  const EntryLayout& layout = reader.layout();
  if (reader.TakesParameters() || layout.type == KX_RECORD_SYNONYM) {
    return count >= layout.requiredFields;
  }
  // Optional fields come all together or not at all: with 3 required of 5, counts of 3 and 5 pass
  // and 4 does not.
  return count == layout.requiredFields || count == layout.fields.size();
}

void AppendPadded(std::string_view text, HeapString& out) {
  // The minimum keeps the unsigned subtraction from wrapping. "4326" gets two spaces, and a code
  // of six or more characters gets none.
  out.append(kCodeWidth - std::min(text.size(), kCodeWidth), ' ');
  out += text;
}

// Nothing is escaped, so a text with a double quote in it would end early when read.
void AppendQuoted(std::string_view text, HeapString& out) {
  out += '"';
  out += text;
  out += '"';
}

void AppendDataset(std::string_view name, HeapString& out) {
  // A comma would split the bare name into two tokens, and a backslash at its end, which is also
  // the end of the line, would draw in the next line.
  if (name.find(',') != name.npos || name.starts_with('\'') || name.ends_with('\\')) {
    AppendQuoted(name, out);
  } else {
    out += name;
  }
}

// The second of a corner's two numbers stays on the line of the first.
bool IsLatitudeOfCorner(const EntryField& field) {
  const std::string_view name = field.attribute;
  return name == "slat" || name == "nlat";
}

}  // namespace

const char* SingleFileName(uint32_t type) {
  switch (type) {
    case KX_RECORD_CHANGE:
      return "kx_chgs.txt";
    case KX_RECORD_STATUS:
      return "kx_deps.txt";
    case KX_RECORD_SYNONYM:
      return "kx_syns.txt";
    default:
      return "kx_objs.txt";
  }
}

LineScanner::LineScanner(FILE* file) : m_file(file) {
  char start[kByteOrderMark.size()];
  const size_t count = std::fread(start, 1, sizeof start, file);
  if (std::string_view(start, count) == kByteOrderMark) m_end = kByteOrderMark.size();
  // Without the mark, `m_end` is still 0 and this goes back to the start. The stream must
  // therefore be seekable.
  fseeko(file, m_end, SEEK_SET);
}

bool LineScanner::Next() {
  const int lines = kx_file_read_logical_line(m_file, m_text, sizeof m_text, &m_cut);
  m_number = m_nextNumber;
  m_nextNumber += std::clamp(lines, 0, INT_MAX - m_nextNumber);
  // Each range begins where the last one ended, so the ranges cover the file without gaps. If
  // ftello fails, its -1 ends the walk.
  m_begin = std::exchange(m_end, ftello(m_file));
  // A last line that promises another counts as it stands.
  return m_end > m_begin && !std::ferror(m_file);
}

bool ReadTextEntry(const kx_strlist& list, EntryReader& reader) {
  const EntryLayout& layout = reader.layout();
  // The word of the kind is optional; `offset` is 1 when it is there and has to be skipped.
  const int offset = list.count > 0 && IsKindWord(list.field[0], layout.kind);
  const Tokens tokens = Tokens(list.field, list.count).subspan(offset);
  if (!HasTokenCount(reader, tokens.size())) {
    reader.RefuseNumber(KX_ERR_ENTRY_TOKEN_COUNT, list.count + offset - 1);
    return false;
  }

  const size_t required = layout.requiredFields;
  if (!reader.TakesParameters()) {
    ReadFields(tokens, std::min(tokens.size(), layout.fields.size()), reader);
    // Only a synonym gets here with tokens to spare, as HasTokenCount turns away other such
    // entries.
    if (tokens.size() > layout.fields.size()) reader.NoteLoss();
  } else if (layout.fields.back().type == FieldType::kUnit) {
    // The unit is the last of the required fields but has no fixed place, so it is left out here
    // and looked for among the parameters.
    ReadFields(tokens, required - 1, reader);
    ReadUnitAndParameters(tokens.subspan(required - 1), layout.fields.back(), reader);
  } else {
    ReadFields(tokens, required, reader);
    if ((tokens.size() - required) % 2 != 0) {
      const int pairs = (list.count - static_cast<int>(required) - 1) / 2;
      reader.RefuseNumber(KX_ERR_ENTRY_PARAMETER_COUNT, pairs);
    }
    // An odd token at the end is never read. With 5 required and 8 given, tokens 5 and 6 form a
    // pair and the loop stops at 7.
    for (size_t i = required; i + 1 < tokens.size(); i += 2) {
      reader.ReadParameter(tokens[i], tokens[i + 1]);
    }
  }
  return reader.Finish();
}

void WriteTextEntry(const EntryLayout& layout, const kx_dbrec& record, uint32_t options,
                    HeapString& out) {
  const bool multiLine =
      (options & KX_FF_MULTI_LINE) && (layout.type & (KX_RECORD_OBJECT | KX_RECORD_SYNONYM));
  const char* separator = multiLine ? kContinuation : kComma;

  // A synonym such as "Unit" would itself be taken for the word of the kind.
  const FieldText first(layout, layout.fields[0], record, options);
  // ReadTextEntry drops a first token that names the kind, so such a token needs the real word in
  // front even when words are left out.
  const bool hasWord = !(options & KX_FF_NO_KIND_WORD) || IsKindWord(first.c_str(), layout.kind);
  if (hasWord) {
    char word[KX_NAME_MAX];
    kx_str_toupper(word, kx_type_to_name(layout.kind));
    out.append(word).append(kComma);
  }
  if (layout.type == KX_RECORD_SYNONYM) {
    AppendQuoted(first.c_str(), out);
  } else if (layout.kind == KX_TYPE_HVCOORDSYS && multiLine && hasWord) {
    out += first.c_str();
  } else {
    AppendPadded(first.c_str(), out);
  }

  for (const EntryField& field : layout.fields.subspan(1)) {
    // The dataset is written last, behind the parameters, as a pair of its own.
    if (field.type == FieldType::kDataset) break;
    const FieldText text(layout, field, record, options);
    out += IsLatitudeOfCorner(field) ? kComma : separator;
    if (field.IsText()) {
      AppendQuoted(text.c_str(), out);
    } else if (layout.type == KX_RECORD_CHANGE && hasWord) {
      AppendPadded(text.c_str(), out);
    } else {
      out += text.c_str();
    }
  }

  const auto beginPair = [&](int code) {
    out.append(separator).append(FieldText::OfParameterCode(code, options).c_str()).append(kComma);
  };
  for (const kx_parameter_entry& parameter : ParametersOf(layout, record)) {
    // A slot with code 0 is empty, but used ones may follow it.
    if (parameter.code == 0) continue;
    beginPair(parameter.code);
    out += FieldText::OfNumber(parameter.value, options).c_str();
  }
  const EntryField& last = layout.fields.back();
  if (last.type == FieldType::kDataset && *last.In<char>(record) != '\0') {
    beginPair(KX_PAR_DATASET);
    AppendDataset(last.In<char>(record), out);
  }
  // FileLoader counts the empty line as one that a save writes, so it does not pile up over
  // repeated loads and saves.
  out += multiLine ? "\n\n" : "\n";
}

}  // namespace tabrinx
