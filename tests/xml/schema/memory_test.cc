#include <gtest/gtest.h>
#include <libxml/xmlmemory.h>

#include <cstdlib>
#include <cstring>

#include "tests/support/child_process.h"
#include "tests/xml/examples.h"
#include "xml/contexts/stored_contexts.h"
#include "xml/contexts/subtype_context.h"
#include "xml/schema/transform.h"
#include "xml/schema/validator.h"
#include "xml/tree/copy.h"
#include "xml/tree/nodes.h"

namespace tabrinx::XMLImplementation {
namespace {

// The allocation of libxml2 with this number fails.
int64_t g_failing = 0;
int64_t g_allocations = 0;
// Whether libxml2 seems to print a message at each.
bool g_complains = false;

bool Strikes() {
  if (g_complains) xmlGenericError(xmlGenericErrorContext, "%s", "");
  return ++g_allocations == g_failing;
}
void* Allocate(size_t size) { return Strikes() ? nullptr : std::malloc(size); }
void* Reallocate(void* block, size_t size) {
  return Strikes() ? nullptr : std::realloc(block, size);
}
char* CopyText(const char* text) { return Strikes() ? nullptr : strdup(text); }

class XmlMemoryTest : public testing::Test {
 protected:
  static void SetUpTestSuite() { xmlMemSetup(std::free, Allocate, Reallocate, CopyText); }
  ~XmlMemoryTest() override { g_failing = 0; }
};

// Without memory for a part of the schema, libxml2 can print that and go on. The schema is made
// only once, so this test comes first.
TEST_F(XmlMemoryTest, ASchemaThatCameWithAMessageIsMadeAgain) {
  const auto validate = [] { ParseAndValidate(Documented().featureClass, "DataElement", {}); };
  g_complains = true;
  EXPECT_THROW(validate(), std::bad_alloc);
  g_complains = false;
  EXPECT_NO_THROW(validate());
}

// Reads a stored definition, and builds on it as the changes of datasets do.
std::string Edit(const std::string& stored) {
  SubtypeContext context(stored);
  context.SetSubtypeField(u"Class");
  context.SetDefaultSubtypeCode(3);
  const ParsedXmlDocument copy = CopyDocument(context.GetRoot());
  CopyContent(copy.GetRoot(), AppendTypedElement(context.GetRoot(), "Copy", "xs:string"));
  return RegisteredTableUpdateNameAndPath(u"\\Lanes", u"Lanes", context.GetStoredXml()).GetXml();
}

// Validating is left out: there libxml2 can end the process.
TEST_F(XmlMemoryTest, ADefinitionIsWholeOrThereIsNoMemoryForIt) {
  const std::string stored = StoredTable();
  const std::string whole = Edit(stored);
  int64_t refusals = 0;
  g_allocations = 0;
  for (g_failing = 1; g_allocations >= g_failing - 1; ++g_failing) {
    SCOPED_TRACE(testing::Message() << "allocation " << g_failing);
    g_allocations = 0;
    try {
      EXPECT_EQ(Edit(stored), whole);
    } catch (const std::bad_alloc&) {
      ++refusals;
    }
  }
  EXPECT_GT(refusals, 100);
}

// Here libxslt can end the process, so children try it.
TEST_F(XmlMemoryTest, AConvertedDefinitionIsWholeOrThereIsNoMemoryForIt) {
  constexpr int kIsWrong = 3;
  const ParsedXmlDocument document(Documented().field);
  const std::string whole = DataElementToInfoTransform(document.GetDocument());
  const SharedMemory<int64_t> failing;
  int status = -1;
  while (status != 0 && status != kIsWrong) {
    ChildProcess child([&] {
      // Without a report of a sanitizer.
      signal(SIGSEGV, _exit);
      do {
        g_failing = ++*failing;
        g_allocations = 0;
        try {
          if (DataElementToInfoTransform(document.GetDocument()) != whole) return kIsWrong;
        } catch (const std::exception&) {
        }
      } while (g_allocations >= g_failing);
      return 0;
    });
    status = child.Wait();
  }
  EXPECT_EQ(status, 0) << "allocation " << *failing;
  EXPECT_GT(*failing, 100);
}

}  // namespace
}  // namespace tabrinx::XMLImplementation
