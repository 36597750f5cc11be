/*
 * Answers questions about a table from its schema and extent in memory, and copies the table's
 * files. The getters for geometry fail when the table has none. Indexes are loaded when they are
 * asked for, and the lowest and highest values are offered for the object id field alone, so
 * callers must be ready for E_NOTIMPL.
 */
#include "storage/datafile.h"

#include "storage/rows/table_files.h"
#include "storage/shapes/shape_storage.h"
#include "system/files/file.h"

namespace tabrinx {
namespace {

// Both ends are stored even if the table lacks this dimension; S_FALSE then tells the caller not
// to rely on them.
HRESULT GetRange(const ValueRange& range, bool isPresent, double* minimum, double* maximum) {
  RETURN_IF_FAILED(StoreResult(minimum, range.min));
  RETURN_IF_FAILED(StoreResult(maximum, range.max));
  return isPresent ? S_OK : S_FALSE;
}

}  // namespace

// An empty file name makes a temporary table, whose path comes from MakeTempFileName and not from
// the folder of the catalog.
Datafile::Datafile(TableCatalog* catalog, std::u16string_view name, std::u16string_view fileName)
    : m_catalog(catalog),
      m_path(fileName.empty() ? Path(MakeTempFileName(u"d", u"kvttable"))
                              : Path(catalog->GetPath()) / fileName),
      m_name(name),
      m_isTemporary(fileName.empty()) {}

Datafile::~Datafile() = default;

HRESULT Datafile::GetFields(IFields** fields) const {
  RETURN_IF_FAILED(m_schema.fields.CopyTo(fields));
  return m_schema.fields != nullptr ? S_OK : E_FAIL;
}

std::unique_ptr<FieldValues> Datafile::CreateRowValues(bool fillDefaults) const {
  if (m_schema.fields == nullptr) return nullptr;
  auto values = std::make_unique<FieldValues>(m_schema.fields.Get(), fillDefaults);
  // Records which state of the schema the row was built from.
  values->SetSchemaGeneration(m_schema.generation);
  return values;
}

HRESULT Datafile::GetSpatialReference(ISpatialReference** spatialReference) const {
  return HasGeometry() ? m_schema.spatialReference.CopyTo(spatialReference) : E_FAIL;
}

HRESULT Datafile::GetExtent(WKSEnvelope* extent) const {
  return HasGeometry() ? StoreResult(extent, m_extent.xy) : E_FAIL;
}

HRESULT Datafile::GetZRange(double* minimum, double* maximum) const {
  return HasGeometry() ? GetRange(m_extent.z, m_schema.hasZ, minimum, maximum) : E_FAIL;
}

HRESULT Datafile::GetMRange(double* minimum, double* maximum) const {
  return HasGeometry() ? GetRange(m_extent.m, m_schema.hasM, minimum, maximum) : E_FAIL;
}

WKSEnvelope Datafile::CandidateArea(const WKSEnvelope& rectangle) const {
  return tabrinx::CandidateArea(m_schema, rectangle);
}

HRESULT Datafile::SetLoadOnlyMode(bool on, bool* fieldSetWasDirty) {
  // Only the mode is noted here, so no field set can have been dirty.
  m_loadOnlyMode = on;
  if (fieldSetWasDirty != nullptr) *fieldSetWasDirty = false;
  return S_OK;
}

HRESULT Datafile::Copy(std::u16string_view folder, std::u16string_view newName) const {
  const std::u16string oldName = m_path.GetBaseName();
  const std::u16string baseName = newName.empty() ? oldName : std::u16string(newName);
  const std::vector<std::u16string> names = ListTableFiles(m_path);
  // A virtual table may have no files, and copying it then succeeds without doing anything. For
  // other formats an empty list is an error.
  if (names.empty() && GetFileFormat() != DatafileFormat::kVirtual) return E_FAIL;
  for (const std::u16string& name : names) {
    const Path source = Path(m_path.GetDirectory()) / name;
    // What follows the old base name is kept: for the table "roads" copied as "streets", "roads.x"
    // becomes "streets.x". If a copy fails, the files copied before it stay in the target folder.
    const Path target = Path(folder) / (baseName + name.substr(oldName.size()));
    if (!File::Copy(source, target, /*failIfExists=*/false)) {
      return ResultFromFileError(File::MapLastError());
    }
  }
  return S_OK;
}

HRESULT Datafile::GetIndexes(IIndexes** indexes) {
  // Cleared first, so that the caller holds no stale pointer if loading fails.
  RETURN_IF_FAILED(StoreResult(indexes, nullptr));
  RETURN_IF_FAILED(LoadIndexes());
  return m_indexes != nullptr ? m_indexes.CopyTo(indexes) : E_UNEXPECTED;
}

HRESULT Datafile::GetMinimumValue(std::u16string_view fieldName, VARIANT* value) {
  return GetObjectIdBound(fieldName, &Datafile::GetMinObjectID, value);
}

HRESULT Datafile::GetMaximumValue(std::u16string_view fieldName, VARIANT* value) {
  return GetObjectIdBound(fieldName, &Datafile::GetMaxObjectID, value);
}

HRESULT Datafile::GetObjectIdBound(std::u16string_view fieldName, int32_t (Datafile::*bound)(),
                                   VARIANT* value) {
  // A table without an object id field is turned away before its fields are searched.
  if (m_schema.oidField == kNoField || m_schema.fields->Find(fieldName) != m_schema.oidField) {
    return E_NOTIMPL;
  }
  const Variant objectId((this->*bound)());
  // A bound below 1 is not an object id, so it is reported as no answer and the caller's value is
  // left alone.
  return objectId.lVal < 1 ? E_NOTIMPL : VariantCopy(value, &objectId);
}

}  // namespace tabrinx
