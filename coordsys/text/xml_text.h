// XML text to a data tree (coordsys/text/xml_tree.h) and back.
//
// `message` is null or holds KX_MESSAGE_MAX bytes; it is emptied first and says what went wrong.
// Paths are UTF-8, and "-" is the standard input or output. Calls share no state.
#pragma once

#include <cstdio>

#include "coordsys/runtime/text_util.h"
#include "coordsys/text/xml_tree.h"

namespace tabrinx {

// Returns the bytes placed in `buffer`, 0 at the end, -1 on an error.
using kx_xd_reader = int (*)(void* source, char* buffer, int size, char* message);
// Returns 0 or -1.
using kx_xd_writer = int (*)(void* sink, const char* bytes, int count, char* message);
// Sees each child of the root as soon as it is complete. Answering 0 has it freed, so that a file
// of any number of records is read with one of them in memory; otherwise it stays in the tree.
using kx_xd_callback = int (*)(void* data, kx_xd* record);

// The readers return the root, or null. A node keeps the text before its first child, without
// trailing white space. What exceeds the tree's limits is cut, or dropped if it is an attribute.
// Reading ends with the piece of input that closes a root with children. `callback` may be null.
// A document that declares entities or anything else in its DOCTYPE is refused.
kx_xd* kx_pxml_parse(void* source, kx_xd_reader reader, kx_xd_callback callback, void* data,
                     char* message);
kx_xd* kx_xd_read_file(const char* path, kx_xd_callback callback, void* data, char* message);
kx_xd* kx_xd_read_stream(FILE* stream, kx_xd_callback callback, void* data, char* message);
kx_xd* kx_xd_read_buffer(const char* text, kx_xd_callback callback, void* data, char* message);
// For a caller who may write the file anew. It reads to the end of the stream, and `passedOver`
// tells whether the tree lacks something: a comment, an instruction, a DOCTYPE, text behind a
// child, or what exceeds the tree's limits.
kx_xd* kx_xd_read_document(FILE* stream, kx_xd_callback callback, void* data, char* message,
                           bool* passedOver);

inline kx_xd* kx_pxml_parse_default(void* source, kx_xd_reader reader, char* message) {
  return kx_pxml_parse(source, reader, nullptr, nullptr, message);
}
inline kx_xd* kx_xd_read_file_default(const char* path, char* message) {
  return kx_xd_read_file(path, nullptr, nullptr, message);
}
inline kx_xd* kx_xd_read_stream_default(FILE* stream, char* message) {
  return kx_xd_read_stream(stream, nullptr, nullptr, message);
}
inline kx_xd* kx_xd_read_buffer_default(const char* text, char* message) {
  return kx_xd_read_buffer(text, nullptr, nullptr, message);
}

// Options of the writers. The three low bits are one value: 0 for a single line, one of the two
// indentations, or any other for line breaks alone.
enum : uint32_t {
  KX_XD_INDENT_SPACES = 1,
  KX_XD_INDENT_TABS = 2,
  KX_XD_LAYOUT_MASK = 0x7,
  KX_XD_ATTRIBUTE_LINES = 0x8,  // each attribute on its own line; needs an indentation
  KX_XD_NO_EMPTY_TAGS = 0x10,   // <a></a> for <a/>
  KX_XD_NO_DECLARATION = 0x40,
};

// The writers return 0 or -1. Control characters that XML cannot hold are written as ^A to ^_ and
// ^?, and are not read back as what they were. A byte that is no UTF-8 is taken for Latin-1.
int kx_pxml_write(void* sink, kx_xd_writer writer, const kx_xd* list, uint32_t options,
                  char* message);
int kx_xd_write_file(const char* path, const kx_xd* list, uint32_t options, char* message);
int kx_xd_write_stream(FILE* stream, const kx_xd* list, uint32_t options, char* message);
// When the text does not fit, the buffer holds its beginning and the result is its whole length.
int kx_xd_write_buffer(char* buffer, int length, const kx_xd* list, uint32_t options,
                       char* message);

// The steps of kx_pxml_write(), for a caller who writes records inside a root of its own.
struct kx_pxml_write_context {
  void* sink;
  char* message;
  int32_t depth;  // of indentation
  uint32_t options;
};
int kx_pxml_write_declaration(const kx_pxml_write_context* context, kx_xd_writer writer);
int kx_pxml_write_element(const kx_pxml_write_context* context, kx_xd_writer writer,
                          const kx_xd* node);

// The buffer for the message of one call: the caller's, else its own. It starts empty.
class XmlMessage {
 public:
  explicit XmlMessage(char* buffer) : m_text(buffer ? buffer : m_own) { m_text[0] = '\0'; }
  XmlMessage(const XmlMessage&) = delete;
  XmlMessage& operator=(const XmlMessage&) = delete;

  char* text() { return m_text; }
  template <class... Arguments>
  void Set(const char* format, Arguments... arguments) {
    kx_snprintf(m_text, KX_MESSAGE_MAX, format, arguments...);
  }
  void Set(const char* text) { kx_str_copy_n(m_text, text, KX_MESSAGE_MAX); }
  void SetTooDeep() { Set("Elements nested deeper than %d levels", KX_XD_DEPTH_MAX); }

 private:
  char* m_text;
  char m_own[KX_MESSAGE_MAX];
};

}  // namespace tabrinx
