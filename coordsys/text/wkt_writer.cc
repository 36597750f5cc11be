/*
 * Turns an object, with the parts, parameters and descriptions it holds, into well-known text in a
 * caller's buffer. Plain text goes there directly; for an indented one a heap copy is made first
 * and then laid out. The writer walks down the object by recursion: a clause gets its opening,
 * then its values, which the kind writes by calling back, then its inner clauses. The walk's
 * output passes through one appending step that goes on counting when the buffer is full, so a
 * single pass both writes and measures.
 */
#include "coordsys/text/wkt_writer.h"

#include <algorithm>
#include <cstring>

#include "coordsys/objects/dispname.h"
#include "coordsys/objects/systems/hvcoordsys.h"
#include "coordsys/runtime/memory.h"
#include "coordsys/runtime/number_text.h"
#include "coordsys/runtime/text_util.h"
#include "coordsys/runtime/utf_text.h"
#include "coordsys/text/object_text.h"

namespace tabrinx {
namespace {

// A name in UTF-8 that is fit to stand between double quotes.
struct Quotable {
  explicit Quotable(const char* source) { Mend(kx_str_copy_n(text, source, sizeof text)); }
  explicit Quotable(const char16_t* source) { Mend(kx_wcs_to_utf8_n(text, source, sizeof text)); }

  // A double quote would end the name, and the rest of it would be read as clauses.
  void Mend(int length) { std::replace(text, text + length, '"', '\''); }

  // A UTF-16 unit needs at most three bytes in UTF-8, so a wide name of KX_NAME_MAX units fits
  // uncut.
  char text[3 * KX_NAME_MAX];
};

// Whether the object is a compound that is written as its parts alone.
bool HasBareForm(const kx_object& object) {
  const auto* compound = ObjectAs<kx_hvcoordsys>(&object);
  return compound && !*compound->name && !compound->authority && !compound->dispname &&
         !compound->metadata;
}

int WriteLaidOut(const kx_object& object, const char* auth, uint32_t options, int length,
                 char* buffer) {
  // A second pass may come out longer: another thread can give a compound its authority meanwhile.
  HeapBlock<char> plain;
  // The first pass has no buffer and only measures. A text of 120 characters gives 120 >= 0, so
  // 121 bytes are allocated, and the second pass ends the loop with 120 < 121.
  int size = 0;
  for (int needed; (needed = WktWriter(auth, options, plain.get(), size).Write(object)) >= size;) {
    size = needed + 1;
    plain.reset(static_cast<char*>(kx_mem_alloc(size)));
    if (!plain) return -1;
  }
  const int needed = kx_wkt_pretty_length(plain.get(), "");
  if (needed >= length) return needed;
  kx_wkt_pretty_print(plain.get(), "", options, length, buffer);
  return 0;
}

}  // namespace

int WriteWkt(const kx_object* object, const char* auth, uint32_t options, int length,
             char* buffer) {
  if ((options & (KX_OPT_INDENT_SPACES | KX_OPT_INDENT_TABS)) && !(options & KX_OPT_NESTED)) {
    return WriteLaidOut(*object, auth, options, length, buffer);
  }
  const int needed = WktWriter(auth, options, buffer, length).Write(*object);
  // A text of 10 characters in a buffer of 10 has no room for its terminator and returns 10.
  return needed < length ? 0 : needed;
}

int WktWriter::Write(const kx_object& object) {
  Clause(object, m_options);
  if (m_length < m_size) m_buffer[m_length] = '\0';
  return m_length;
}

void WktWriter::Clause(const kx_object& object, uint32_t options) {
  const kx_class_entry& kind = *kx_class_lookup(object.kind);
  const WrittenDescriptions descriptions(object, options);
  const PartList list = kind.listParts(object);

  if (HasBareForm(object)) {
    // Each part is then an outermost object. A compound is never inside another clause.
    for (const kx_object* part : list.parts) {
      // The comma depends on what is written already, so a null first part leaves none at the
      // front.
      if (part && m_length > 0) Append(",");
      if (part) Clause(*part, options);
    }
    return;
  }

  Opening(object, kind.writtenKeyword);
  kind.writeValues(object, *this);
  // The unit of a coordinate system, its last part, follows the parameters.
  const auto parts = std::span(list.parts).first(kind.partRules.size());
  // With three parts the parameters stand between the second and the third. For a transformation
  // nothing follows them but the descriptions.
  const size_t following = list.parameters && !(kind.kind & KX_TYPES_OF_TRANSFORMATIONS) ? 1 : 0;
  for (const kx_object* part : parts.first(parts.size() - following)) {
    InnerClause(part, descriptions.innerOptions);
  }
  if (list.parameters) {
    for (const kx_parameter* parameter : *list.parameters) {
      InnerClause(parameter, descriptions.innerOptions);
    }
  }
  for (const kx_object* part : parts.last(following)) InnerClause(part, descriptions.innerOptions);
  for (const kx_object* description : descriptions.objects) {
    InnerClause(description, descriptions.innerOptions);
  }
  Append("]");
}

void WktWriter::InnerClause(const kx_object* object, uint32_t options) {
  if (!object) return;
  Append(",");
  Clause(*object, options);
}

void WktWriter::Opening(const kx_object& object, const char* keyword) {
  char synonym[KX_NAME_MAX];
  const char* written =
      HasOption(KX_OPT_CANONICAL_NAMES) ? object.name : WrittenName(object, m_auth, synonym);
  const auto* dispname = ObjectAs<kx_dispname>(&object);
  const Quotable name = dispname ? Quotable(dispname->text) : Quotable(written);
  char opening[KX_NAME_MAX + sizeof name.text];
  const int length = kx_wkt_put_keyword(opening, keyword, name.text);
  Append(std::string_view(opening, length));
}

void WktWriter::Number(double value) {
  char text[KX_NUMBER_MAX];
  Append(",");
  Append(kx_double_to_string(value, text, KX_DIGITS_MAX));
}

void WktWriter::Integer(int value) {
  char text[KX_NUMBER_MAX];
  Append(",");
  Append(kx_int_to_string(value, text));
}

void WktWriter::Text(const char* text) {
  Append(",\"");
  Append(Quotable(text).text);
  Append("\"");
}

// The second Quotable changes nothing, as the quotes are already replaced and both buffers have
// the same size.
void WktWriter::Text(const char16_t* text) { Text(Quotable(text).text); }

void WktWriter::Append(std::string_view piece) {
  const int end = m_length + static_cast<int>(piece.size());
  // A piece goes in whole or not at all, and one byte stays free for the terminator. Once a piece
  // is refused, m_length is at or past m_size, so no later one can land behind the gap.
  if (end < m_size) memcpy(m_buffer + m_length, piece.data(), piece.size());
  m_length = end;
}

}  // namespace tabrinx
