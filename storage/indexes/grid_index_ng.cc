#include "storage/indexes/grid_index_ng.h"

#include <algorithm>
#include <vector>

#include "platform/guarded.h"
#include "storage/indexes/extents_file.h"
#include "system/objects/error_manager.h"
#include "system/references/projected_interfaces.h"
#include "system/references/spatial_reference.h"

namespace tabrinx {
namespace {

// 400 and 90 degrees in radians; longitudes may go round the globe once more in either direction.
// The older grid has its origin at this corner, so the last digits decide in which cell a shape on
// a cell's border is stored.
constexpr double kLongitudeLimit = 6.98131700797732;
constexpr double kLatitudeLimit = 1.570796326794897;

// Empty unless the reference is geographic.
WKSEnvelope GeographicExtent(ISpatialReference* reference) {
  const InterfacePtr<IGeographicCoordinateSystem> geographic = reference;
  InterfacePtr<IAngularUnit> unit;
  double radians = 0;
  if (geographic == nullptr || FAILED(geographic->GetAngularUnit(&unit)) || unit == nullptr ||
      FAILED(unit->GetRadiansPerUnit(&radians)) || !(radians > 0)) {
    return {};
  }
  return {-kLongitudeLimit / radians, -kLatitudeLimit / radians, kLongitudeLimit / radians,
          kLatitudeLimit / radians};
}

// Empty unless the reference is projected and its map has an outline.
WKSEnvelope HorizonOf(ISpatialReference* reference) {
  const InterfacePtr<IProjectedCoordinateSystem5> projected = reference;
  WKSEnvelope box;
  VARIANT_BOOL inclusive;
  InterfacePtr<IUnknown> shape;
  if (projected != nullptr) projected->GetHorizon(&box, &inclusive, &shape);
  return box;
}

WKSEnvelope DomainOf(ISpatialReference* reference) {
  WKSEnvelope domain;
  if (reference == nullptr ||
      FAILED(reference->GetXYDomain(&domain.xmin, &domain.xmax, &domain.ymin, &domain.ymax))) {
    return {};
  }
  return domain;
}

double XYScaleOf(ISpatialReference* reference) {
  double x = 0, y = 0, scale = NaNDouble;
  if (reference != nullptr) reference->GetXYOriginAndScale(&x, &y, &scale);
  return scale;
}

// Calls `act(key)` for the cells of `range` that are not in `except`.
template <class Act>
HRESULT ForEachCell(const CellRange& range, const CellRange& except, Act act) {
  for (int64_t column = range.firstColumn; column <= range.lastColumn; ++column) {
    for (int64_t row = range.firstRow; row <= range.lastRow; ++row) {
      if (except.Contains(range.level, column, row)) continue;
      RETURN_IF_FAILED(act(MTKeyFormat::EncodeInt64(MakeCellKey({range.level, column, row}))));
    }
  }
  return S_OK;
}

}  // namespace

HRESULT StoreGridSizes(IndexedTable* table, GeometryDef* definition,
                       std::span<const double> sizes) {
  const std::vector<double> before(definition->GridSizes().begin(), definition->GridSizes().end());
  if (std::ranges::equal(before, sizes)) return S_OK;
  definition->SetGridSizes(sizes);
  const HRESULT result = Guarded([&] { return table->SaveGridSizes(); });
  if (SUCCEEDED(result)) return result;
  // Other sizes than the stored ones would hide rows. There is room for these, so nothing throws.
  definition->put_GridCount(std::ssize(before));
  for (int32_t level = 0; level < std::ssize(before); ++level) {
    definition->put_GridSize(level, before[level]);
  }
  return result;
}

struct GridIndexNG::Collection {
  GridSizeStatistics statistics;
  ExtentsFile extents;
  int64_t rowCount = 0;
};

GridIndexNG::GridIndexNG(std::u16string_view path, IndexedTable* table, int32_t field,
                         GeometryDef* definition, bool isOlderKind)
    : TreeIndexInfo({field}, path, MTKeyFormat(mtTypeInt64)),
      m_table(table),
      m_definition(definition),
      m_isOlderKind(isOlderKind) {
  ReadGrid();
}

GridIndexNG::~GridIndexNG() = default;

void GridIndexNG::ReadGrid() {
  ISpatialReference* reference = m_table->TableSpatialReference();
  m_inert = m_isOlderKind && InterfacePtr<IProjectedCoordinateSystem>(reference) != nullptr;
  m_extent = GeographicExtent(reference);
  if (m_extent.IsEmpty()) m_extent = HorizonOf(reference);
  m_extentIsDomain = m_extent.IsEmpty();
  if (m_extentIsDomain) m_extent = DomainOf(reference);
  m_grid = SpatialGrid(m_extent, UsableGridSizes(m_definition->GridSizes()), !m_isOlderKind);
}

HRESULT GridIndexNG::Close() {
  m_collection.reset();
  // A build that is given up may have left other sizes than the stored ones. Destructors come
  // here; without memory the next refresh reads them.
  Guarded([&] {
    ReadGrid();
    return S_OK;
  });
  return TreeIndexInfo::Close();
}

void GridIndexNG::Refresh() {
  ReadGrid();
  TreeIndexInfo::Refresh();
}

HRESULT GridIndexNG::InsertRowKeys(int32_t objectId, const RowKeys& keys) {
  if (m_collection == nullptr) return MoveShape(objectId, {}, keys.envelope);
  ++m_collection->rowCount;
  if (keys.envelope.IsEmpty()) return S_OK;
  m_collection->statistics.AddEnvelope(keys.envelope);
  return m_collection->extents.Add(objectId, keys.envelope);
}

HRESULT GridIndexNG::DeleteRowKeys(int32_t objectId, const RowKeys& keys) {
  return MoveShape(objectId, keys.envelope, {});
}

HRESULT GridIndexNG::UpdateRowKeys(int32_t objectId, const RowKeys& oldKeys,
                                   const RowKeys& newKeys) {
  return MoveShape(objectId, oldKeys.envelope, newKeys.envelope);
}

HRESULT GridIndexNG::MoveShape(int32_t objectId, const WKSEnvelope& from, const WKSEnvelope& to) {
  if (!KeepsKeys()) return S_OK;
  const std::optional<CellRange> entered = m_grid.ChooseLevel(to);
  if (!entered) {
    if (!m_index.IsLoading()) return ReportError(kErrGridSizeInvalid, u"");
    m_buildMetOversizeShape = true;
    return S_OK;
  }
  const CellRange left = m_grid.ChooseLevel(from).value_or(CellRange());
  RETURN_IF_FAILED(Changed(ForEachCell(
      left, *entered, [&](const MTKey& key) { return m_index.DeleteKey(key, objectId); })));
  return Changed(ForEachCell(*entered, left,
                             [&](const MTKey& key) { return m_index.InsertKey(key, objectId); }));
}

HRESULT GridIndexNG::CreateFile() {
  m_buildMetOversizeShape = false;
  m_collection.reset();
  if (NeedsGridSizes() && !m_inert) {
    // A domain is far larger than any grid; there it is enough to reach the present shapes.
    const GridSizeStatistics statistics(XYScaleOf(m_table->TableSpatialReference()),
                                        m_extentIsDomain ? m_table->TableExtent() : m_extent);
    m_collection.reset(
        new Collection{statistics, ExtentsFile(m_definition->Type() == GeometryType::kPoint)});
  }
  return TreeIndexInfo::CreateFile();
}

HRESULT GridIndexNG::FinishBuild(int rowFile) {
  if (const std::unique_ptr<Collection> collection = std::move(m_collection)) {
    RETURN_IF_FAILED(ChooseGridAndAddKeys(*collection));
  }
  return m_buildMetOversizeShape ? kErrGridSizeInvalid : TreeIndexInfo::FinishBuild(rowFile);
}

HRESULT GridIndexNG::ChooseGridAndAddKeys(Collection& collection) {
  const GridSizes sizes =
      m_definition->Type() == GeometryType::kPoint
          ? collection.statistics.GetPointGridSizes(m_table->TableExtent(), collection.rowCount)
          : collection.statistics.GetGridSizes();
  // The old keys mean nothing under the new sizes, whenever the build may be cut short.
  RETURN_IF_FAILED(m_index.Abandon());
  const auto levels = std::max<size_t>(std::ranges::find(sizes, 0.0) - sizes.begin(), 1);
  RETURN_IF_FAILED(StoreGridSizes(m_table, m_definition, std::span(sizes).first(levels)));
  ReadGrid();
  return collection.extents.ForEach(
      [&](int32_t objectId, const WKSEnvelope& shape) { return MoveShape(objectId, {}, shape); });
}

HRESULT GridIndexNG::SearchEnvelope(const WKSEnvelope& envelope, IFIDSet** objectIds) {
  if (!KeepsKeys()) return E_FAIL;
  uint32_t keyCount = 0;
  RETURN_IF_FAILED(Read(m_index.GetKeyCount(&keyCount)));
  if (keyCount == 0) return S_OK;

  const auto found = MakeObject<FIDSet>();
  const MTReceiver receiver = [&](uint32_t id) { return AddObjectId(id, found); };
  for (int level = 0; m_grid.HasLevel(level); ++level) {
    RETURN_IF_FAILED(Read(SearchCells(m_grid.GetCellRange(envelope, level), receiver)));
  }
  return found.CopyTo(objectIds);
}

HRESULT GridIndexNG::SearchCells(const CellRange& range, const MTReceiver& receiver) {
  for (int64_t column = range.firstColumn; column <= range.lastColumn;) {
    std::optional<int64_t> nextKey;
    RETURN_IF_FAILED(m_index.SearchRange(MakeCellKey({range.level, column, range.firstRow}),
                                         MakeCellKey({range.level, column, range.lastRow}),
                                         receiver, &nextKey));
    if (!nextKey || CellOfKey(*nextKey).level != range.level) break;
    // A wide query may cover 2^31 columns: go on with the next one that has keys.
    column = std::max(column + 1, CellOfKey(*nextKey).column);
  }
  return S_OK;
}

}  // namespace tabrinx
