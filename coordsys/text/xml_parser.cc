// The reading half of coordsys/text/xml_text.h: expat does the parsing, and its events build the
// tree.

#include <expat.h>

#include <algorithm>
#include <cstring>
#include <string_view>
#include <utility>

#include "coordsys/runtime/memory.h"
#include "coordsys/text/xml_text.h"

namespace tabrinx {
namespace {

constexpr int kChunkSize = 1024;
constexpr XML_Memory_Handling_Suite kLibraryHeap = {kx_mem_alloc, kx_mem_realloc, kx_mem_free};

// One parse. A node is linked into the tree as soon as it opens, so that freeing the root frees
// all that a failed parse has made.
class TreeParser {
 public:
  // The null encoding lets the document name its own, and the null separator leaves namespaces
  // unprocessed, so a prefixed name arrives as it is written. Parse() checks whether the parser
  // was created.
  TreeParser(kx_xd_callback callback, void* data, XmlMessage& message)
      : m_parser(XML_ParserCreate_MM(nullptr, &kLibraryHeap, nullptr), XML_ParserFree),
        m_callback(callback),
        m_callbackData(data),
        m_message(message) {}

  void ReadBeyondRoot() { m_endsWithRoot = false; }
  bool passedOver() const { return m_passedOver; }

  kx_xd* Parse(void* source, kx_xd_reader reader) {
    if (!m_parser) {
      m_message.Set("Cannot create parser struct");
      return nullptr;
    }
    XML_SetUserData(m_parser.get(), this);
    XML_SetElementHandler(m_parser.get(), Handler<&TreeParser::Open>, Handler<&TreeParser::Close>);
    XML_SetCharacterDataHandler(m_parser.get(), Handler<&TreeParser::AddText>);
    XML_SetStartDoctypeDeclHandler(m_parser.get(), Handler<&TreeParser::CheckDoctype>);
    XML_SetCommentHandler(m_parser.get(), Handler<&TreeParser::SkipComment>);
    XML_SetProcessingInstructionHandler(m_parser.get(), Handler<&TreeParser::SkipInstruction>);
    // On failure the root stays in m_root, and the destructor frees what was built.
    return Feed(source, reader) ? m_root.release() : nullptr;
  }

 private:
  // Expat may deliver a few more events after it was told to stop.
  template <auto Member, class... Arguments>
  static void Handler(void* self, Arguments... arguments) {
    auto* parser = static_cast<TreeParser*>(self);
    if (!parser->m_stopped) (parser->*Member)(arguments...);
  }

  bool Feed(void* source, kx_xd_reader reader) {
    for (bool started = false; !m_done;) {
      char chunk[kChunkSize];
      const int count = reader(source, chunk, kChunkSize, m_message.text());
      if (count < 0) {
        if (!*m_message.text()) m_message.Set("Error in read");
        return false;
      }
      // A count of 0 is the end of input. It is still passed to expat, as its final flag, so that
      // a document cut short is reported.
      m_done = count == 0;
      const char* begin = chunk;
      const char* end = chunk + count;
      if (!started) {
        if (m_done) {
          m_message.Set("Empty input stream");
          return false;
        }
        // The parser would refuse white space before the declaration.
        begin = std::find_if_not(begin, end, kx_isspace);
        if (begin == end) continue;
        started = true;
      }
      if (XML_Parse(m_parser.get(), begin, static_cast<int>(end - begin), m_done) !=
          XML_STATUS_OK) {
        // After Stop() the message already gives the reason, and expat's own text, which would
        // only say that parsing was aborted, must not replace it.
        if (!m_stopped) DescribeError();
        return false;
      }
    }
    return true;
  }

  void DescribeError() {
    const char* text = XML_ErrorString(XML_GetErrorCode(m_parser.get()));
    m_message.Set("line %d: col %d: %s", static_cast<int>(XML_GetCurrentLineNumber(m_parser.get())),
                  static_cast<int>(XML_GetCurrentColumnNumber(m_parser.get())),
                  text ? text : "unknown error code");
  }

  void Stop() {
    m_stopped = true;
    XML_StopParser(m_parser.get(), XML_FALSE);
  }

  void SkipComment(const char* /*text*/) { m_passedOver = true; }
  void SkipInstruction(const char* /*target*/, const char* /*text*/) { m_passedOver = true; }

  // Entities and default attributes could blow a few hundred bytes up to gigabytes of nodes, long
  // before the parser's own limit on expansion is reached.
  void CheckDoctype(const char* /*name*/, const char* /*systemId*/, const char* /*publicId*/,
                    int hasDeclarations) {
    m_passedOver = true;
    if (!hasDeclarations) return;
    m_message.Set("Declarations in a document type are not supported");
    Stop();
  }

  void Open(const char* name, const char** attributes) {
    // The root has depth 1, so KX_XD_DEPTH_MAX levels are accepted and the next one ends the
    // parse.
    if (++m_depth > KX_XD_DEPTH_MAX) {
      m_message.SetTooDeep();
      return Stop();
    }
    if (!AddNode(name) || !AddAttributes(attributes)) {
      m_message.Set("No memory");
      Stop();
    }
  }

  bool AddNode(const char* name) {
    char cutName[KX_XD_NAME_MAX];
    const int length = kx_str_copy_n(cutName, name, KX_XD_NAME_MAX);
    m_passedOver |= name[length] != '\0';
    // Each node starts as a value and becomes an element when its first child opens.
    kx_xd* node = kx_xd_value_new(cutName, "");
    if (!node) return false;

    node->parent = m_open;
    if (!m_open) {
      m_root.reset(node);
    } else if (m_lastChild) {
      kx_xd_list_append(m_lastChild, node);
    } else {
      m_open->first_child = node;
      m_open->type = KX_XD_ELEMENT;
    }
    m_open = node;
    m_lastChild = nullptr;
    // The count for the parent may be lost here: with a child it is an element and takes no
    // further text.
    m_textLength = 0;
    return true;
  }

  bool AddAttributes(const char** namesAndValues) {
    kx_xd_attr* last = nullptr;
    for (const char** pair = namesAndValues; *pair; pair += 2) {
      // An attribute that does not fit is left out whole, where an element's name or text is cut.
      if (!kx_xd_fits(pair[0], pair[1])) {
        m_passedOver = true;
        continue;
      }
      last = kx_xd_attribute_append(m_open, last, pair[0], pair[1]);
      if (!last) return false;
    }
    return true;
  }

  void AddText(const char* bytes, int count) {
    // Expat may deliver one text in several calls, so each piece is added to what the node has.
    // `room` includes the terminator: with room for 5, a piece of 4 goes in whole and leaves 1,
    // while a piece of 7 is cut to at most 4 bytes and leaves 0, after which later text is
    // dropped.
    const int room = KX_XD_VALUE_MAX - m_textLength;
    const bool takesText = m_open->type == KX_XD_VALUE;
    if (!takesText || count >= room) m_passedOver |= !std::all_of(bytes, bytes + count, kx_isspace);
    if (!takesText || room == 0) return;
    // One byte more than fits lets the copy see whether it would cut a character.
    char piece[KX_XD_VALUE_MAX + 1];
    const int length = std::min(count, room);
    memcpy(piece, bytes, length);
    piece[length] = '\0';
    kx_str_copy_n(m_open->value + m_textLength, piece, room);
    m_textLength += length;
  }

  void Close(const char*) {
    kx_xd* node = std::exchange(m_open, m_open->parent);
    kx_str_trim_right(node->value);
    m_lastChild = node;
    --m_depth;
    // Depth 0 means that the root has closed. This ends Feed() after the chunk at hand, but a root
    // that had no children lets it read on to the end of the input.
    if (m_endsWithRoot && m_depth == 0 && node->type == KX_XD_ELEMENT) m_done = true;
    // A child of the root is offered to the callback when complete, and a result of 0 frees it at
    // once, so that a long document need not be held as a whole. Being the newest child it has no
    // next sibling, so clearing the one pointer to it unlinks it. m_lastChild steps back first, or
    // the next node would be appended to a freed one.
    if (m_depth == 1 && m_callback && m_callback(m_callbackData, node) == 0) {
      m_lastChild = node->previous;
      (m_lastChild ? m_lastChild->next : m_open->first_child) = nullptr;
      kx_xd_delete(node);
    }
  }

  std::unique_ptr<XML_ParserStruct, void (*)(XML_Parser)> m_parser;
  kx_xd_callback m_callback;
  void* m_callbackData;
  XmlMessage& m_message;

  XmlTree m_root;
  kx_xd* m_open = nullptr;       // the innermost node whose end tag is still to come
  kx_xd* m_lastChild = nullptr;  // of m_open
  int m_depth = 0;
  int m_textLength = 0;  // in m_open; KX_XD_VALUE_MAX once its text was cut
  bool m_endsWithRoot = true;
  // Becomes true when the input has something that the tree does not: comments, instructions, a
  // document type, text between elements, and names, attributes or text that did not fit.
  bool m_passedOver = false;
  bool m_done = false;
  bool m_stopped = false;
};

// A line at a time, so that the stream is not read beyond the line that closes the root.
int ReadLine(void* source, char* buffer, int size, char*) {
  auto* stream = static_cast<FILE*>(source);
  int count = 0;
  // The newline is stored with the line, and a line longer than the buffer comes in several
  // pieces.
  for (int c = 0; c != '\n' && count < size - 1 && (c = getc(stream)) != EOF;) {
    buffer[count++] = static_cast<char>(c);
  }
  return ferror(stream) ? -1 : count;
}

int ReadText(void* source, char* buffer, int size, char*) {
  auto& rest = *static_cast<std::string_view*>(source);
  // With a size of 1024, a text of 2500 bytes is handed out as 1024, 1024 and 452, and then 0
  // marks its end.
  const size_t count = rest.copy(buffer, size);
  rest.remove_prefix(count);
  return static_cast<int>(count);
}

}  // namespace

kx_xd* kx_pxml_parse(void* source, kx_xd_reader reader, kx_xd_callback callback, void* data,
                     char* message) {
  XmlMessage text(message);
  return TreeParser(callback, data, text).Parse(source, reader);
}

kx_xd* kx_xd_read_file(const char* path, kx_xd_callback callback, void* data, char* message) {
  if (!path) path = "";
  if (strcmp(path, "-") == 0) return kx_xd_read_stream(stdin, callback, data, message);
  FILE* file = fopen(path, "re");
  if (!file) {
    XmlMessage(message).Set("Cannot open input file %s", path);
    return nullptr;
  }
  kx_xd* root = kx_xd_read_stream(file, callback, data, message);
  fclose(file);
  return root;
}

kx_xd* kx_xd_read_stream(FILE* stream, kx_xd_callback callback, void* data, char* message) {
  if (!stream) {
    XmlMessage(message).Set("NULL stream pointer");
    return nullptr;
  }
  return kx_pxml_parse(stream, ReadLine, callback, data, message);
}

kx_xd* kx_xd_read_document(FILE* stream, kx_xd_callback callback, void* data, char* message,
                           bool* passedOver) {
  XmlMessage text(message);
  TreeParser parser(callback, data, text);
  // Has to come before Parse(). With it what follows the root is read too, and so counts for
  // `passedOver`.
  parser.ReadBeyondRoot();
  kx_xd* root = parser.Parse(stream, ReadLine);
  *passedOver = parser.passedOver();
  return root;
}

kx_xd* kx_xd_read_buffer(const char* text, kx_xd_callback callback, void* data, char* message) {
  if (kx_str_is_empty(text)) {
    XmlMessage(message).Set(text ? "Empty buffer" : "NULL buffer pointer");
    return nullptr;
  }
  // The reader moves this view along. A local is enough, because the parse is over before the
  // function returns.
  std::string_view rest = text;
  return kx_pxml_parse(&rest, ReadText, callback, data, message);
}

}  // namespace tabrinx
