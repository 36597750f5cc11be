// The writing half of coordsys/text/xml_text.h.

#include <algorithm>
#include <cstring>
#include <string_view>

#include "coordsys/runtime/utf_text.h"
#include "coordsys/text/xml_text.h"

namespace tabrinx {
namespace {

constexpr char kWriteError[] = "Error in write";

// What stands for a character in a value; empty when it stands for itself or gets a caret.
std::string_view Entity(char c) {
  // clang-format off
  switch (c) {
    case '"':  return "&quot;";
    case '&':  return "&amp;";
    case '\'': return "&apos;";
    case '<':  return "&lt;";
    case '>':  return "&gt;";
    // An XML parser turns a plain tab or line break in an attribute into a space, and a plain
    // carriage return into a line feed. As character references they survive.
    case '\t': return "&#x09;";
    case '\n': return "&#x0a;";
    case '\r': return "&#x0d;";
    default:   return {};
  }
  // clang-format on
}

// Writes one node with all below it. Gathers the text into pieces for the writer, and gives it
// nothing more once it has failed.
class NodePrinter {
 public:
  NodePrinter(const kx_pxml_write_context& context, kx_xd_writer writer)
      : m_context(context), m_writer(writer), m_message(context.message) {
    const uint32_t layout = context.options & KX_XD_LAYOUT_MASK;
    m_lineBreak = layout == 0 ? "" : "\n";
    m_indent = layout == KX_XD_INDENT_SPACES ? " " : layout == KX_XD_INDENT_TABS ? "\t" : "";
  }

  int Print(const kx_xd& node) {
    Element(node, 0);
    Flush();
    return m_failed ? -1 : 0;
  }

  int Print(std::string_view text) {
    Put(text);
    Flush();
    return m_failed ? -1 : 0;
  }

 private:
  // StartTag() and the callers that may write an end tag both ask this, so that a tag closed by
  // "/>" gets no end tag.
  bool IsEmpty(const kx_xd& node) const {
    return !(m_context.options & KX_XD_NO_EMPTY_TAGS) && !node.first_child && !*node.value;
  }

  void Element(const kx_xd& node, int level) {
    StartTag(node, level);
    Put(m_lineBreak);
    if (*node.value) {
      Indent(level + 1);
      PutEscaped(node.value);
      Put(m_lineBreak);
    }
    // Levels count from 0, so a node at level 255 is the 256th and may have no children. If the
    // writer has failed already, its message is kept.
    if (node.first_child && level + 1 == KX_XD_DEPTH_MAX && !m_failed) {
      m_message.SetTooDeep();
      // This also makes the last Flush() drop the piece gathered so far; earlier pieces have
      // already reached the writer.
      m_failed = true;
    }
    for (const kx_xd* child = node.first_child; child && !m_failed; child = child->next) {
      if (child->type == KX_XD_ELEMENT) Element(*child, level + 1);
      if (child->type == KX_XD_VALUE) ValueNode(*child, level + 1);
    }
    if (IsEmpty(node)) return;
    Indent(level);
    EndTag(node);
    Put(m_lineBreak);
  }

  // The value stays on the line of its tags, unlike the text in Element(), because in XML the
  // white space between the tags is part of the content.
  void ValueNode(const kx_xd& node, int level) {
    StartTag(node, level);
    PutEscaped(node.value);
    if (!IsEmpty(node)) EndTag(node);
    Put(m_lineBreak);
  }

  void StartTag(const kx_xd& node, int level) {
    // With one space as indentation, an element a at level 0 with x="1" takes three lines: "<a",
    // then " x="1"", then " >" or " />". Without indentation or attributes the tag stays on one
    // line.
    const bool ownLines =
        (m_context.options & KX_XD_ATTRIBUTE_LINES) && !m_indent.empty() && node.first_attribute;
    Indent(level);
    Put("<");
    Put(node.name);
    for (const kx_xd_attr* attribute = node.first_attribute; attribute;
         attribute = attribute->next) {
      Put(ownLines ? "\n" : " ");
      if (ownLines) Indent(level + 1);
      Put(attribute->name);
      Put("=\"");
      PutEscaped(attribute->value);
      Put("\"");
    }
    if (ownLines) {
      Put("\n");
      Indent(level + 1);
    }
    Put(IsEmpty(node) ? "/>" : ">");
  }

  void EndTag(const kx_xd& node) {
    Put("</");
    Put(node.name);
    Put(">");
  }

  // The caller's depth is added to the level, so depth 1 and level 2 give three indentations.
  void Indent(int level) {
    for (int i = 0; i < m_context.depth + level; ++i) Put(m_indent);
  }

  void PutEscaped(const char* text) {
    while (*text != '\0') {
      const int size = kx_utf8_character_size(text);
      if (size == 0) {
        PutLatin1(*text);
      } else if (size == 1) {
        PutAscii(*text);
      } else {
        Put(std::string_view(text, size));
      }
      // Size 0 marks a byte that is no UTF-8. It must still count as one, or the loop would never
      // get past it.
      text += std::max(size, 1);
    }
  }

  void PutAscii(char c) {
    constexpr char kDelete = 0x7f;
    constexpr char kCaretBit = 0x40;
    // Entity() is asked first, or tab, line feed and carriage return would get a caret. Flipping
    // bit 0x40 turns 0x01 into 'A' and 0x7f into '?', which gives ^A and ^?.
    if (const std::string_view entity = Entity(c); !entity.empty()) {
      Put(entity);
    } else if (c < ' ' || c == kDelete) {
      Put('^');
      Put(static_cast<char>(c ^ kCaretBit));
    } else {
      Put(c);
    }
  }

  // Copied as it is, a byte that is no UTF-8 would make the whole document unreadable.
  void PutLatin1(char byte) {
    // The cast prevents sign extension where char is signed: 0xE9 must become U+00E9, not U+FFE9.
    const char16_t character[] = {static_cast<unsigned char>(byte), 0};
    char encoded[KX_UTF8_PER_UNIT + 1];
    kx_wcs_to_utf8_n(encoded, character, sizeof encoded);
    Put(encoded);
  }

  void Put(std::string_view text) {
    for (const char c : text) Put(c);
  }

  void Put(char c) {
    if (m_count == std::ssize(m_piece)) Flush();
    m_piece[m_count++] = c;
  }

  void Flush() {
    // The short circuit keeps the writer from being called again after a failure. The count is
    // reset even then, so that Put() can go on without overrunning m_piece.
    m_failed = m_failed || m_writer(m_context.sink, m_piece, m_count, m_message.text()) != 0;
    m_count = 0;
  }

  // Held by reference, so the context must outlive the printer.
  const kx_pxml_write_context& m_context;
  kx_xd_writer m_writer;
  XmlMessage m_message;
  std::string_view m_lineBreak;
  std::string_view m_indent;
  char m_piece[1024];
  int m_count = 0;
  bool m_failed = false;
};

int Fail(char* message, const char* text) {
  XmlMessage(message).Set(text);
  return -1;
}

int WriteToStream(void* sink, const char* bytes, int count, char* message) {
  const size_t written = fwrite(bytes, 1, count, static_cast<FILE*>(sink));
  return written == static_cast<size_t>(count) ? 0 : Fail(message, kWriteError);
}

struct BufferSink {
  char* buffer;
  int capacity;  // without the terminator
  int total;     // goes on beyond the capacity
};

// Reports no failure when the buffer is full, so that the whole length gets counted. With capacity
// 4 and total 3, five more bytes find room for 1: one is copied and total becomes 8. After that
// the room is negative and nothing is copied.
int WriteToBuffer(void* sink, const char* bytes, int count, char*) {
  auto& out = *static_cast<BufferSink*>(sink);
  const int room = out.capacity - out.total;
  if (room > 0) memcpy(out.buffer + out.total, bytes, std::min(count, room));
  out.total += count;
  return 0;
}

}  // namespace

int kx_pxml_write_declaration(const kx_pxml_write_context* context, kx_xd_writer writer) {
  return NodePrinter(*context, writer).Print("<?xml version=\"1.0\" encoding=\"UTF-8\"?>\n");
}

int kx_pxml_write_element(const kx_pxml_write_context* context, kx_xd_writer writer,
                          const kx_xd* node) {
  return NodePrinter(*context, writer).Print(*node);
}

int kx_pxml_write(void* sink, kx_xd_writer writer, const kx_xd* list, uint32_t options,
                  char* message) {
  if (!list) return Fail(message, "NULL data object");
  const kx_pxml_write_context context = {sink, message, 0, options};
  int result = (options & KX_XD_NO_DECLARATION) ? 0 : kx_pxml_write_declaration(&context, writer);
  // Each node gets a new printer, which empties the message; stopping at the first failure keeps
  // its text.
  for (; list && result == 0; list = list->next) {
    result = kx_pxml_write_element(&context, writer, list);
  }
  return result;
}

int kx_xd_write_file(const char* path, const kx_xd* list, uint32_t options, char* message) {
  // Checked before fopen(), which would already have emptied an existing file.
  if (!list) return Fail(message, "NULL object pointer");
  if (!path) path = "";
  // Returns without reaching fclose(), so standard output stays open.
  if (strcmp(path, "-") == 0) return kx_xd_write_stream(stdout, list, options, message);
  FILE* file = fopen(path, "we");
  if (!file) {
    XmlMessage(message).Set("Cannot open output file %s", path);
    return -1;
  }
  const int result = kx_xd_write_stream(file, list, options, message);
  // A full disk may show only when the last block goes out.
  return fclose(file) != 0 && result == 0 ? Fail(message, kWriteError) : result;
}

int kx_xd_write_stream(FILE* stream, const kx_xd* list, uint32_t options, char* message) {
  if (!stream) return Fail(message, "NULL stream pointer");
  if (!list) return Fail(message, "NULL object pointer");
  return kx_pxml_write(stream, WriteToStream, list, options, message);
}

int kx_xd_write_buffer(char* buffer, int length, const kx_xd* list, uint32_t options,
                       char* message) {
  if (!buffer) return Fail(message, "NULL buffer pointer");
  if (!list) return Fail(message, "NULL object pointer");
  // One byte is set aside for the terminator: length 10 gives capacity 9. A length of 0 or less
  // gives capacity 0, and then the buffer is not touched.
  BufferSink sink = {buffer, std::max(length, 1) - 1, 0};
  const int result = kx_pxml_write(&sink, WriteToBuffer, list, options, message);
  if (length > 0) buffer[std::min(sink.total, sink.capacity)] = '\0';
  if (result != 0 || sink.total <= sink.capacity) return result;
  XmlMessage(message).Set("Buffer length exceeded");
  // The terminator is not counted, so the text needs a buffer at least one byte longer than this.
  return sink.total;
}

}  // namespace tabrinx
