#pragma once

#include <memory>

#include "schema/geometry_def.h"
#include "storage/indexes/index_info.h"
#include "storage/indexes/spatial_grid.h"

namespace tabrinx {

// Puts `sizes` into the definition of a table's shape field and has the table store it. After a
// failure the definition is as it was.
HRESULT StoreGridSizes(IndexedTable* table, GeometryDef* definition, std::span<const double> sizes);

// The spatial index: one entry (cell key, object id) for every grid cell that the envelope of a
// row's shape covers. The grid sizes are not in the file but in the shape field's definition. While
// there are none the index keeps no keys and answers no search; a build over rows chooses them.
class GridIndexNG final : public TreeIndexInfo {
 public:
  // `definition` is that of the table's shape field.
  GridIndexNG(std::u16string_view path, IndexedTable* table, int32_t field, GeometryDef* definition,
              bool isOlderKind);
  ~GridIndexNG() override;

  HRESULT Open() override { return KeepsKeys() ? TreeIndexInfo::Open() : S_OK; }
  HRESULT Close() override;
  void Refresh() override;
  HRESULT BeginChanges() override { return KeepsKeys() ? TreeIndexInfo::BeginChanges() : S_OK; }

  // kErrGridSizeInvalid for a shape that covers too many cells on every level. A build tells that
  // at its end, and writes no file.
  HRESULT InsertRowKeys(int32_t objectId, const RowKeys& keys) override;
  HRESULT DeleteRowKeys(int32_t objectId, const RowKeys& keys) override;
  HRESULT UpdateRowKeys(int32_t objectId, const RowKeys& oldKeys, const RowKeys& newKeys) override;

  HRESULT CreateFile() override;
  HRESULT FinishBuild(int rowFile) override;

  // E_FAIL when the index keeps no keys; no set when it has none yet.
  HRESULT SearchEnvelope(const WKSEnvelope& envelope, IFIDSet** objectIds) override;

  bool NeedsGridSizes() const override { return !m_grid.HasLevel(0); }
  void ResetGridSizes() override { m_grid = {}; }

 private:
  struct Collection;

  bool KeepsKeys() const { return !m_inert && !NeedsGridSizes(); }
  void ReadGrid();
  HRESULT MoveShape(int32_t objectId, const WKSEnvelope& from, const WKSEnvelope& to);
  HRESULT ChooseGridAndAddKeys(Collection& collection);
  HRESULT SearchCells(const CellRange& range, const MTReceiver& receiver);

  IndexedTable* const m_table;
  const InterfacePtr<GeometryDef> m_definition;
  const bool m_isOlderKind;
  // The older kind is not kept up for projected coordinates.
  bool m_inert = false;
  WKSEnvelope m_extent;
  bool m_extentIsDomain = false;
  SpatialGrid m_grid;

  // The envelopes of a build that began without grid sizes.
  std::unique_ptr<Collection> m_collection;
  bool m_buildMetOversizeShape = false;
};

}  // namespace tabrinx
