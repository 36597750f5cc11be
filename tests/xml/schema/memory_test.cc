#include <gtest/gtest.h>
#include <libxml/xmlmemory.h>

#include <cstdlib>
#include <cstring>

#include "tests/xml/examples.h"
#include "xml/contexts/stored_contexts.h"
#include "xml/contexts/subtype_context.h"
#include "xml/tree/copy.h"
#include "xml/tree/nodes.h"

namespace tabrinx::XMLImplementation {
namespace {

// The allocation of libxml2 with this number fails.
int64_t g_failing = 0;
int64_t g_allocations = 0;

bool Strikes() { return ++g_allocations == g_failing; }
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

// Reads a stored definition, and builds on it as the changes of datasets do.
std::string Edit(const std::string& stored) {
  SubtypeContext context(stored);
  context.SetSubtypeField(u"Class");
  context.SetDefaultSubtypeCode(3);
  const ParsedXmlDocument copy = CopyDocument(context.GetRoot());
  CopyContent(copy.GetRoot(), AppendTypedElement(context.GetRoot(), "Copy", "xs:string"));
  return RegisteredTableUpdateNameAndPath(u"\\Lanes", u"Lanes", context.GetStoredXml()).GetXml();
}

// Validating and transforming are left out: there libxml2 can end the process.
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

}  // namespace
}  // namespace tabrinx::XMLImplementation
