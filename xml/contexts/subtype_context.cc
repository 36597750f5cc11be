/*
 * Edits the subtype elements of a stored table definition in place, one call at a time, on the
 * tree that the context holds. Callers' Subtype documents are validated before the tree is
 * touched, and their content is then copied into new elements. New children of the root are placed
 * by a fixed order, while subtypes are found by exact name.
 */
#include "xml/contexts/subtype_context.h"

#include <vector>

#include "system/result_codes.h"
#include "xml/schema/validator.h"
#include "xml/tree/copy.h"
#include "xml/tree/nodes.h"

namespace tabrinx::XMLImplementation {
namespace {

// The children of a table's root in the schema's order, from its fields to its subtypes.
constexpr std::string_view kSchemaOrder[] = {"GPFieldInfoExs",   "CLSID",
                                             "EXTCLSID",         "RelationshipClassNames",
                                             "AliasName",        "ModelName",
                                             "HasGlobalID",      "GlobalIDFieldName",
                                             "RasterFieldName",  "ExtensionProperties",
                                             "SubtypeFieldName", "DefaultSubtypeCode",
                                             "Subtypes"};

// Anywhere else the schema would refuse the element when the definition comes back.
xmlNode* FindOrInsertInSchemaOrder(const xmlNode* root, const char* name) {
  if (xmlNode* present = FindChild(root, name)) return present;
  xmlNode* previous = nullptr;
  // Finds the last present child that belongs before `name`. For DefaultSubtypeCode in a root with
  // GPFieldInfoExs, AliasName and Subtypes, `previous` ends at AliasName, because the loop stops
  // before it reaches Subtypes. The new element goes right after AliasName.
  for (const std::string_view earlier : kSchemaOrder) {
    if (earlier == name) break;
    if (xmlNode* child = FindChild(root, earlier)) previous = child;
  }
  // Reached when the root has none of the children that may come earlier, so there is nothing to
  // place the new one after.
  if (previous == nullptr) throw XmlException(kErrXmlParse, "The stored definition is no table's");
  return InsertElementAfter(previous, name);
}

std::vector<xmlNode*> WithName(std::vector<xmlNode*> subtypes, TextView name) {
  std::erase_if(subtypes, [name](const xmlNode* subtype) {
    // A subtype without a SubtypeName counts as having the empty name.
    return GetChildText(subtype, "SubtypeName") != name;
  });
  return subtypes;
}

void FillSubtype(xmlNode* element, const ParsedXmlDocument& given) {
  SetXsiType(element, "qarv:Subtype");
  CopyContent(given.GetRoot(), element);
}

}  // namespace

void SubtypeContext::SetSubtypeField(TextView fieldName) {
  SetElementText(FindOrInsertInSchemaOrder(GetRoot(), "SubtypeFieldName"), ToUtf8(fieldName));
  // Subtypes is last in the order, so the SubtypeFieldName that the line above made sure of can
  // serve as its anchor.
  SetXsiType(FindOrInsertInSchemaOrder(GetRoot(), "Subtypes"), "qarv:ArrayOfSubtype");
}

int32_t SubtypeContext::CreateSubtype(std::string_view subtype) {
  const ParsedXmlDocument given = ParseAndValidate(subtype, "Subtype");
  xmlNode* list = FindChild(GetRoot(), "Subtypes");
  // SetSubtypeField makes this list, so it has to come first. Nothing has been added yet when this
  // throws.
  if (list == nullptr) throw XmlException(E_FAIL, "Subtypes are not enabled");
  FillSubtype(AppendElement(list, "Subtype"), given);
  return ReadInteger(FindChild(given.GetRoot(), "SubtypeCode"));
}

void SubtypeContext::AlterSubtype(std::string_view subtype) {
  const ParsedXmlDocument given = ParseAndValidate(subtype, "Subtype");
  const std::u16string name = GetChildText(given.GetRoot(), "SubtypeName");
  const auto matches = WithName(GetSubtypes(), name);
  if (matches.empty()) throw XmlException(E_FAIL, "There is no subtype of that name", ToUtf8(name));
  // The matches were collected before any edit, so the replacements, which bear the same name, are
  // not visited again. Each goes in beside its old element before that is removed, which keeps its
  // position in the list. If two subtypes are called "Road", both end up with the given content.
  for (xmlNode* old : matches) {
    FillSubtype(InsertElementAfter(old, "Subtype"), given);
    RemoveElement(old);
  }
}

void SubtypeContext::DeleteSubtype(TextView name) {
  const auto matches = WithName(GetSubtypes(), name);
  // Of two subtypes called "Road" the one appended later goes and the earlier stays. The default
  // code is left as it is, even if it was the code of the removed subtype.
  if (!matches.empty()) RemoveElement(matches.back());
}

int32_t SubtypeContext::GetDefaultSubtypeCode() const {
  const xmlNode* code = FindChild(GetRoot(), "DefaultSubtypeCode");
  return code != nullptr ? ReadInteger(code) : kNoDefaultCode;
}

void SubtypeContext::SetDefaultSubtypeCode(int32_t code) {
  SetElementText(FindOrInsertInSchemaOrder(GetRoot(), "DefaultSubtypeCode"), std::to_string(code));
}

}  // namespace tabrinx::XMLImplementation
