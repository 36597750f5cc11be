// Writes definitions as well-known text. Every clause has the form
//
//   KEYWORD["name",value,...,PART[...],...,METADATA[...],DISPNAME[...],AUTHORITY[...]]
//
// without blanks, its parameters standing before its last part, the unit. Numbers have at most 16
// digits. A quoted text has no way to hold a double quote and gets an apostrophe for it.
#pragma once

#include <string_view>

#include "coordsys/objects/types.h"

namespace tabrinx {

// The WKT half of Family<T>::ToStringExt(), which has tested the arguments and empties the buffer
// after a failure.
int WriteWkt(const kx_object* object, const char* auth, uint32_t options, int length, char* buffer);

// Appends to a caller's buffer as far as that reaches, and counts on beyond its end.
class WktWriter {
 public:
  WktWriter(const char* auth, uint32_t options, char* buffer, int size)
      : m_auth(auth), m_options(options), m_buffer(buffer), m_size(size) {}

  // Writes the whole text and returns its length. It is complete and terminated only when that is
  // less than the buffer's size.
  int Write(const kx_object& object);

  // For the kinds' WriteValues(). Each value comes with its comma.
  bool HasOption(uint32_t option) const { return m_options & option; }
  void Number(double value);
  void Integer(int value);
  void Text(const char* text);
  void Text(const char16_t* text);

 private:
  void Clause(const kx_object& object, uint32_t options);
  void InnerClause(const kx_object* object, uint32_t options);
  void Opening(const kx_object& object, const char* keyword);
  void Append(std::string_view piece);

  const char* m_auth;
  uint32_t m_options;  // as the caller gave them; those that change with depth are passed along
  char* m_buffer;
  int m_size;
  int m_length = 0;
};

}  // namespace tabrinx
