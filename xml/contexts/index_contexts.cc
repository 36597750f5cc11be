/*
 * Translates between Index documents and index objects, in both directions. Reading validates the
 * document and fills one new index through handlers keyed by element path; writing gives each
 * index of a table its own document.
 */
#include "xml/contexts/index_contexts.h"

#include "xml/elements/field_element.h"
#include "xml/elements/indexes_element.h"
#include "xml/schema/validator.h"
#include "xml/tree/nodes.h"

namespace tabrinx::XMLImplementation {

NewIndexContext::NewIndexContext(std::string_view indexDefinition)
    : BaseParseXMLContext(ParseAndValidate(indexDefinition, "Index")),
      m_index(MakeObject<Index>()) {
  SetHandler("\\Index\\Name", [this](xmlNode* name) {
    // Without one it is named after its fields. With the empty name it could not be read back.
    const std::u16string text = GetNodeTextWide(name);
    if (!text.empty()) m_index->put_Name(text.c_str());
  });
  SetHandler("\\Index\\IsUnique",
             [this](xmlNode* flag) { m_index->put_IsUnique(ToVariantBool(ReadFlag(flag))); });
  SetHandler("\\Index\\IsAscending",
             [this](xmlNode* flag) { m_index->put_IsAscending(ToVariantBool(ReadFlag(flag))); });
  SetHandler("\\Index\\Fields",
             [this](xmlNode* fields) { m_index->putref_Fields(ReadFieldsElement(fields)); });
  // Comes after all SetHandler calls because this is what runs them. They write through m_index,
  // which the initializer list has already made.
  DispatchDocument();
}

std::vector<std::string> WriteTableIndexElements(Datafile& table) {
  const InterfacePtr<IndexSet> indexes = GetTableIndexes(table);
  std::vector<std::string> texts;
  for (const Index* index : *indexes) {
    // A fresh document for each index, so that each text has a root of its own and can be read
    // back by NewIndexContext.
    const ParsedXmlDocument document;
    xmlNode* root = CreateQarvRootElement(document.GetDocument(), "Index", "qarv:Index");
    WriteIndexContent(TableContextProperties(), root, *index);
    texts.push_back(document.Save());
  }
  return texts;
}

}  // namespace tabrinx::XMLImplementation
