/*
 * Runs short XML texts through the reader, the searches and the printer and compares what comes
 * out. Most tests parse a string into an XmlTree, which owns the nodes, and print it back, so that
 * one comparison of strings covers a whole tree. A text that is refused gives an empty tree and
 * leaves its reason in the caller's message buffer. Real files serve just for the record callback
 * and the file writer.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <string>
#include <vector>

#include "coordsys/text/xml_text.h"
#include "tests/support/scratch_folder.h"

namespace tabrinx {
namespace {

XmlTree Parse(const std::string& text, char* message = nullptr) {
  return XmlTree(kx_xd_read_buffer_default(text.c_str(), message));
}

// The text must fit in the buffer with its terminator. A longer one makes the writer return
// something other than 0, which fails the test.
std::string Print(const kx_xd* list, uint32_t options = 0) {
  char buffer[8192];
  EXPECT_EQ(
      kx_xd_write_buffer(buffer, sizeof buffer, list, options | KX_XD_NO_DECLARATION, nullptr), 0);
  return buffer;
}

TEST(XmlParser, KeepsWhatTheTreeCanHold) {
  // The longest value that fits beside its terminator. Longer element text is cut, while an
  // attribute that is one byte too long is dropped whole.
  const std::string full(KX_XD_VALUE_MAX - 1, 'x');
  // In the sixth case one byte is free but é needs two in UTF-8. It is left out rather than split,
  // and the & after it is dropped too, although it would fit.
  const std::pair<std::string, std::string> cases[] = {
      {"\n\n<?xml version='1.0'?><?pi x?><a>x<b>1</b>y<d/></a>", "<a>x<b>1</b><d/></a>"},
      {"<a><b>\n  text  \n</b></a>", "<a><b>&#x0a;  text</b></a>"},
      {"<?xml version='1.0' encoding='ISO-8859-1'?><a v='\xe9'/>", "<a v=\"é\"/>"},
      {"<!DOCTYPE a SYSTEM 'a.dtd'><a/>", "<a/>"},
      {"<a>" + full + "yyy</a>", "<a>" + full + "</a>"},
      {"<a>" + full.substr(1) + "é&amp;</a>", "<a>" + full.substr(1) + "</a>"},
      {"<a long='" + full + "x' short='1'/>", "<a short=\"1\"/>"},
  };
  for (const auto& [text, printed] : cases) EXPECT_EQ(Print(Parse(text).get()), printed);
}

TEST(XmlParser, SaysWhatIsWrong) {
  std::string deep;
  // The <= gives one tag more than the limit, 257 for a limit of 256.
  for (int i = 0; i <= KX_XD_DEPTH_MAX; ++i) deep += "<a>";
  const std::pair<std::string, const char*> cases[] = {
      {"", "Empty buffer"},
      {std::string(3000, ' '), "Empty input stream"},
      {"<a>\n<b></a>", "line 2: col 5: mismatched tag"},
      {deep, "nested deeper than 256"},
      {"<!DOCTYPE a [<!ENTITY e '<b/><b/>'>]><a>&e;&e;</a>", "Declarations in a document type"},
  };
  for (const auto& [text, expected] : cases) {
    char message[KX_MESSAGE_MAX];
    EXPECT_FALSE(Parse(text, message));
    EXPECT_THAT(message, testing::HasSubstr(expected));
  }
}

TEST(XmlParser, HandsOverEveryRecordEvenIfNamedLikeTheRoot) {
  const ScratchFolder folder;
  const std::string path = folder.Narrow("records.xml");
  FILE* file = fopen(path.c_str(), "w");
  fputs("<r>\n<r><x/></r>\n<keep><x/></keep>\n<r>2</r>\n<keep/>\n<r><x/></r>\n</r>\n<<<junk\n",
        file);
  fclose(file);

  std::vector<std::string> names;
  // A nonzero result keeps the record in the tree, and 0 drops it once seen. The lambda captures
  // nothing, as it must to become a plain function pointer, so the vector travels through data.
  const kx_xd_callback callback = [](void* data, kx_xd* record) -> int {
    auto& seen = *static_cast<std::vector<std::string>*>(data);
    return seen.emplace_back(record->name) == "keep";
  };
  // The junk after the root's end tag does not spoil the result.
  const XmlTree root(kx_xd_read_file(path.c_str(), callback, &names, nullptr));
  EXPECT_THAT(names, testing::ElementsAre("r", "keep", "r", "keep", "r"));
  EXPECT_EQ(Print(root.get()), "<r><keep><x/></keep><keep/></r>");
}

TEST(XmlTree, IsSearchedWithoutRegardToCase) {
  const XmlTree root = Parse("<r><a><b k='1'>first</b></a><B K='Two'>second</B><c k='two'/></r>");
  kx_xd* children = root->first_child;
  EXPECT_EQ(kx_xd_list_count(children), 3);
  EXPECT_STREQ(kx_xd_find(children, "b")->value, "second");
  EXPECT_STREQ(kx_xd_find_deep(root.get(), "B")->value, "first");
  EXPECT_STREQ(kx_xd_find_down(root.get(), "b")->value, "first");
  // This search goes down by first children, r to a to b, so it does not meet c, the third child.
  EXPECT_EQ(kx_xd_find_down(root.get(), "c"), nullptr);
  EXPECT_STREQ(kx_xd_find_path(root.get(), "A.b")->value, "first");
  EXPECT_EQ(kx_xd_find_path(root.get(), "a."), nullptr);
  // The search is handed c but returns the earlier B, so it starts from the head of the list.
  EXPECT_STREQ(kx_xd_value_by_attribute(kx_xd_find(children, "c"), "", "k", "TWO", "-"), "second");
  EXPECT_STREQ(kx_xd_value_by_attribute(children, "a", "k", "two", "-"), "-");
}

TEST(XmlTree, OfAnyDepthIsRefusedByTheWriterAndFreed) {
  XmlTree root(kx_xd_element_new("a"));
  kx_xd* innermost = root.get();
  for (int i = 0; i < 100000; ++i) {
    // The call returns the parent, so first_child steps down to the new node.
    innermost = kx_xd_add_child(innermost, kx_xd_element_new("a"))->first_child;
  }
  EXPECT_EQ(kx_xd_find_deep(root.get(), "b"), nullptr);
  char buffer[16];
  char message[KX_MESSAGE_MAX];
  EXPECT_EQ(kx_xd_write_buffer(buffer, sizeof buffer, root.get(), 0, message), -1);
  EXPECT_THAT(message, testing::HasSubstr("nested deeper"));
}

TEST(XmlPrinter, LaysOutAndEscapes) {
  const XmlTree root(kx_xd_element_new_opts("a", KX_XD_UPPER_CASE));
  kx_xd_attribute_add(root.get(), "v", "\"<&'>\t\x01\x7fé");
  kx_xd_add_child(root.get(), kx_xd_value_new("b", "1"));
  kx_xd_add_child(root.get(), kx_xd_element_new("c"));
  // The tab becomes a character reference, the other control characters caret notation: 0x01 xor
  // 0x40 is A, 0x7f xor 0x40 is ?.
  const std::string v = "v=\"&quot;&lt;&amp;&apos;&gt;&#x09;^A^?é\"";
  EXPECT_EQ(Print(root.get()), "<A " + v + "><b>1</b><c/></A>");
  EXPECT_EQ(Print(root.get(), KX_XD_INDENT_TABS), "<A " + v + ">\n\t<b>1</b>\n\t<c/>\n</A>\n");
  EXPECT_EQ(Print(root.get(), 3 | KX_XD_ATTRIBUTE_LINES | KX_XD_NO_EMPTY_TAGS),
            "<A " + v + ">\n<b>1</b>\n<c>\n</c>\n</A>\n");
  EXPECT_EQ(Print(root.get(), KX_XD_INDENT_SPACES | KX_XD_ATTRIBUTE_LINES),
            "<A\n " + v + "\n >\n <b>1</b>\n <c/>\n</A>\n");
}

TEST(XmlPrinter, TellsWhenTheTextDidNotArriveWhole) {
  const XmlTree root = Parse("<a><b>1</b></a>");
  char message[KX_MESSAGE_MAX];
  char buffer[6];
  // The result is the length of the whole text, 15, while six bytes hold five characters and the
  // terminator.
  EXPECT_EQ(kx_xd_write_buffer(buffer, sizeof buffer, root.get(), KX_XD_NO_DECLARATION, message),
            15);
  EXPECT_STREQ(buffer, "<a><b");
  EXPECT_STREQ(message, "Buffer length exceeded");
  // On Linux this device opens normally and refuses what is written with a full disk error.
  EXPECT_EQ(kx_xd_write_file("/dev/full", root.get(), 0, message), -1);
  EXPECT_STREQ(message, "Error in write");

  const ScratchFolder folder;
  const std::string path = folder.Narrow("tree.xml");
  EXPECT_EQ(kx_xd_write_file(path.c_str(), root.get(), KX_XD_INDENT_SPACES, message), 0);
  EXPECT_EQ(Print(XmlTree(kx_xd_read_file_default(path.c_str(), message)).get()),
            Print(root.get()));
  EXPECT_EQ(kx_xd_read_file_default(std::string(1000, 'x').c_str(), message), nullptr);
  EXPECT_THAT(message, testing::StartsWith("Cannot open input file xxx"));
}

}  // namespace
}  // namespace tabrinx
