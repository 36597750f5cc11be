/*
 * Gives the other contexts their common searches in a stored definition: its fields, its subtypes
 * and the domains that both name. The searches walk the tree anew on each call and keep no result,
 * so they see edits made in between. The dataset id is filled in separately, on the text and not
 * on the tree.
 */
#include "xml/contexts/stored_contexts.h"

#include <algorithm>
#include <utility>

#include "xml/stored_definition.h"
#include "xml/tree/nodes.h"

namespace tabrinx::XMLImplementation {

StoredDefinitionContext::StoredDefinitionContext(std::string_view storedDefinition)
    : BaseXMLContext(storedDefinition, XmlSource::kStored) {}

std::u16string StoredDefinitionContext::GetName() const { return GetChildText(GetRoot(), "Name"); }

std::u16string StoredDefinitionContext::GetCatalogPath() const {
  return GetChildText(GetRoot(), "CatalogPath");
}

std::vector<std::u16string> StoredDefinitionContext::GetFieldNames() const {
  std::vector<std::u16string> names;
  for (const xmlNode* info : GetFieldInfos()) {
    // A description without a Name element is skipped, so there can be fewer names than
    // descriptions.
    if (const xmlNode* name = FindChild(info, "Name")) names.push_back(GetNodeTextWide(name));
  }
  return names;
}

std::vector<std::u16string> StoredDefinitionContext::GetDomainNames() const {
  std::vector<std::u16string> names;
  // Fields come before subtypes, and the first spelling is the one kept: "Roads" on a field and
  // "ROADS" on a subtype give just "Roads".
  for (const std::vector<xmlNode*>& infos : {GetFieldInfos(), GetSubtypeFieldInfos()}) {
    for (const xmlNode* info : infos) {
      std::u16string name = GetChildText(info, "DomainName");
      const auto isSame = [&name](TextView known) { return EqualsNoCase(known, name); };
      if (!name.empty() && std::ranges::none_of(names, isSame)) names.push_back(std::move(name));
    }
  }
  return names;
}

xmlNode* StoredDefinitionContext::GetFieldList() const {
  return FindChild(GetRoot(), "GPFieldInfoExs");
}

std::vector<xmlNode*> StoredDefinitionContext::GetFieldInfos() const {
  return FindChildren(GetFieldList(), "GPFieldInfoEx");
}

xmlNode* StoredDefinitionContext::FindFieldInfo(TextView name) const {
  for (xmlNode* info : GetFieldInfos()) {
    // A description without a Name element matches no name, not even the empty one. Callers may
    // therefore rely on the result having that child. Of several matches the first wins.
    const xmlNode* element = FindChild(info, "Name");
    if (element != nullptr && EqualsNoCase(GetNodeTextWide(element), name)) return info;
  }
  return nullptr;
}

std::vector<xmlNode*> StoredDefinitionContext::GetSubtypes() const {
  return FindChildren(FindChild(GetRoot(), "Subtypes"), "Subtype");
}

std::vector<xmlNode*> StoredDefinitionContext::GetSubtypeFieldInfos() const {
  std::vector<xmlNode*> all;
  for (const xmlNode* subtype : GetSubtypes()) {
    const auto infos = FindChildren(FindChild(subtype, "FieldInfos"), "SubtypeFieldInfo");
    // The lists are joined in the order of the subtypes; the result no longer tells which subtype
    // an element came from, other than through its parents.
    all.insert(all.end(), infos.begin(), infos.end());
  }
  return all;
}

void StoredDefinitionContext::DropAllSubtypes() {
  for (const char* name : {"SubtypeFieldName", "DefaultSubtypeCode", "Subtypes"}) {
    RemoveElement(FindChild(GetRoot(), name));
  }
}

RegisteredTableUpdateNameAndPath::RegisteredTableUpdateNameAndPath(
    TextView catalogPath, TextView name, std::string_view storedDefinition)
    : StoredDefinitionContext(storedDefinition) {
  const auto update = [this](std::string_view elementName, TextView text) {
    xmlNode* element = FindChild(GetRoot(), elementName);
    if (element == nullptr) return;
    // Set before the text is looked at, so WasFound() tells that an element exists, not that it
    // was changed.
    m_wasFound = true;
    if (!text.empty()) SetElementText(element, ToUtf8(text));
  };
  update("CatalogPath", catalogPath);
  update("Name", name);
}

std::string FillInDatasetId(std::string_view storedDefinition, int32_t datasetId) {
  const std::string element = "<DSID>" + std::to_string(datasetId) + "</DSID>";
  const std::string ofTable = ReplaceAll("<DSIDPLACEHOLDER/>", element, storedDefinition);
  // The place is kept in two spellings, an empty element and the one with text that
  // KeepPlaceForDatasetId writes. With the id 7, either becomes <DSID>7</DSID>. A definition with
  // neither passes through without an id being added.
  return ReplaceAll("<DSIDPLACEHOLDER>placeholder</DSIDPLACEHOLDER>", element, ofTable);
}

}  // namespace tabrinx::XMLImplementation
