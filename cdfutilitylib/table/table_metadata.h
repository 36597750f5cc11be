#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "cdfutilitylib/format/table_info.h"
#include "platform/hresult.h"
#include "platform/unicode.h"
#include "system/files/file.h"
#include "system/files/paths.h"
#include "xml/tree/document.h"

namespace tabrinx {

// An attribute index as the document lists it.
struct IndexEntry {
  std::u16string name;
  std::vector<std::u16string> fieldNames;
  // Of the older layout only, and unchecked: the name of its file.
  std::u16string storagePath;
};

// Whether a text from a document or a caller can only name a file of the table's own folder.
bool IsPlainFileName(TextView name);

// The XML document of a compressed table, which lies at the table's own path. Edits change only
// this object until Save. It keeps the file open. One thread at a time.
class TableMetadata {
 public:
  // Throws cdf::Error when the file cannot be read or is no such document.
  explicit TableMetadata(const Path& path);

  const Path& GetPath() const { return m_path; }
  // False once the file has been replaced, also by Save.
  bool IsCurrent() const { return m_file.IsCurrent(); }
  // The model of the table's new files.
  int GetDescriptor() const { return m_file.GetDescriptor(); }

  // The table file that it names, or else the one that lies beside it. Throws cdf::Error for a name
  // that leads out of the folder.
  Path FindTableFile() const;
  // Of the workspace; null when the table belongs to none in particular.
  GUID GetGuid() const;
  // -1 when it is not given.
  int32_t GetSpatialIndexGridCount() const;
  std::optional<double> GetSpatialIndexGridSize(int32_t level) const;
  // A bound of the domain, a tolerance or a resolution, by the name of its element.
  std::optional<double> GetDouble(std::string_view name) const;
  // None where there are more than kMaxIndexes.
  std::vector<IndexEntry> GetIndexes() const;

  void SetGuid(const GUID& guid);
  // Refuses to exceed kMaxIndexes. E_INVALIDARG for several fields where the document lists its
  // indexes in the older layout. Throws an XmlException for a text that XML cannot hold.
  HRESULT AddIndex(const IndexEntry& index, cdf::CdfFieldType firstKeyType, bool isFormat9x0);
  // The first one of exactly that name.
  void RemoveIndex(TextView name);
  // Follows the table's files, which had another base name until the document came to lie here.
  // Throws an XmlException for a text that XML cannot hold.
  void RenameTable(TextView oldBaseName);

  // In one step. The caller holds the table's write lock.
  HRESULT Save() const;

 private:
  std::vector<xmlNode*> IndexElements() const;
  xmlNode* FindStorage(std::u16string_view name) const;
  xmlNode* StorageOf(const xmlNode* index) const;
  void AddIndex9x0(const IndexEntry& index, cdf::CdfFieldType keyType);

  Path m_path;
  File m_file;
  ParsedXmlDocument m_document;
  xmlNode* m_schema = nullptr;
  xmlNode* m_table = nullptr;
};

}  // namespace tabrinx
