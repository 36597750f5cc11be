// How the indexes follow changes of the table's fields, and their upgrade. Deleting and renaming
// start from the stored definitions, because those that name the field may no longer be bound.

#include <algorithm>
#include <set>

#include "storage/indexes/factory.h"
#include "storage/indexes/index_manager.h"

namespace tabrinx {
namespace {

bool NamesField(const std::u16string& keyText, std::u16string_view fieldName) {
  return EqualsNoCase(KeyText(keyText).fieldName, fieldName);
}

// Whether the definition has such a key.
bool RenameKeys(std::u16string_view oldName, std::u16string_view newName,
                IndexDefinition* definition) {
  bool hasKey = false;
  for (std::u16string& keyText : definition->keyTexts) {
    if (!NamesField(keyText, oldName)) continue;
    const std::u16string_view field = KeyText(keyText).fieldName;
    keyText.replace(field.data() - keyText.data(), field.size(), newName);
    hasKey = true;
  }
  return hasKey;
}

std::set<std::u16string> FilesOf(std::u16string_view tableFile,
                                 std::span<const IndexDefinition> definitions) {
  std::set<std::u16string> files;
  for (const IndexDefinition& definition : definitions) {
    for (auto& path : FindIndexFiles(tableFile, definition)) files.insert(std::move(path));
  }
  return files;
}

}  // namespace

HRESULT IndexManager::OnFieldAdded() { return ReplaceOrBind(BoundDefinitions()); }

HRESULT IndexManager::OnFieldDeleted(std::u16string_view name) {
  std::vector<IndexDefinition> definitions = ParseIndexDefinitions(m_storedDefinitions);
  std::erase_if(definitions, [&](const IndexDefinition& definition) {
    return std::ranges::any_of(definition.keyTexts,
                               [&](const auto& keyText) { return NamesField(keyText, name); });
  });
  return ReplaceOrBind(definitions);
}

// For changes of the fields that the table does not take back.
HRESULT IndexManager::ReplaceOrBind(std::span<const IndexDefinition> definitions) {
  const HRESULT result = ReplaceDefinitions(definitions);
  if (FAILED(result)) Bind(definitions);
  return result;
}

HRESULT IndexManager::RebindFields(std::u16string_view oldName, std::u16string_view newName) {
  std::vector<IndexDefinition> definitions = ParseIndexDefinitions(m_storedDefinitions);
  for (IndexDefinition& definition : definitions) RenameKeys(oldName, newName, &definition);
  return ReplaceDefinitions(definitions);
}

HRESULT IndexManager::PrepareRename(std::u16string_view oldName, std::u16string_view newName) {
  std::vector<IndexDefinition> definitions = BoundDefinitions();
  for (IndexDefinition definition : BoundDefinitions()) {
    if (RenameKeys(oldName, newName, &definition)) definitions.push_back(std::move(definition));
  }
  return ReplaceDefinitions(definitions);
}

HRESULT IndexManager::ReplaceDefinitions(std::span<const IndexDefinition> definitions) {
  if (AreTooMany(definitions)) return ReportTooManyIndexes();
  const auto before = FilesOf(m_definitionPath, ParseIndexDefinitions(m_storedDefinitions));
  const auto after = FilesOf(m_definitionPath, definitions);
  CloseIndexes();
  // Some files are named after their field. One that was left under a name that comes into use
  // again would pass for an index, though nobody has kept it up.
  for (const std::u16string& file : after) {
    if (!before.contains(file) && !File::Remove(file) && File::MapLastError() != kFileNotFound)
      return E_FAIL;
  }
  RETURN_IF_FAILED(WriteDefinitions(definitions));
  for (const std::u16string& file : before) {
    if (!after.contains(file)) File::Remove(file);
  }
  Bind(definitions);
  if (MayBuild()) BuildLostIndexes();
  return S_OK;
}

HRESULT IndexManager::ChangeGrid(const std::function<HRESULT()>& store) {
  const TableIndex* spatial = FindSpatialIndex();
  if (spatial == nullptr) return store();
  IndexInfo* descriptor = spatial->descriptors[0].get();
  RETURN_IF_FAILED(descriptor->Abandon());
  const HRESULT result = store();
  descriptor->Refresh();
  // Where the build fails the index is lost, which costs searches only time.
  if (SUCCEEDED(result) && MayBuild()) RebuildIndex(descriptor);
  return result;
}

bool IndexManager::NeedsUpgrade() const { return GetSpatialIndexKind() == 1; }

HRESULT IndexManager::UpgradeIndexes() {
  if (m_loadOnly) return S_OK;
  if (NeedsUpgrade()) {
    // The files keep their names and change their meaning.
    for (IndexInfo* descriptor : m_descriptors) RETURN_IF_FAILED(descriptor->Abandon());
    std::vector<IndexDefinition> definitions;
    bool hasObjectIdIndex = false;
    for (IndexDefinition& definition : BoundDefinitions()) {
      definition.kind = ChooseIndexKind(m_table, definition.keyTexts);
      if (definition.kind == IndexKind::kObjectId && std::exchange(hasObjectIdIndex, true))
        continue;
      definitions.push_back(std::move(definition));
    }
    RETURN_IF_FAILED(ReplaceDefinitions(definitions));
    // That has built them, unless it failed to: then the second attempt tells why.
    // A spatial index without grid sizes does not count as lost, and is still to be built.
    if (!m_buildFailed) return BuildSpatialIndexIfNoGrid();
  }
  return BuildIndexKeys(m_descriptors);
}

}  // namespace tabrinx
