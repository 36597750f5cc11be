#include "api/rows/row_geometry.h"

#include "api/internal.h"
#include "system/geometry/geometry.h"
#include "system/objects/error_manager.h"
#include "system/planar/ring_measure.h"
#include "system/planar/shape_blocks.h"

namespace tabrinx {
namespace {

using Bytes = std::span<const uint8_t>;

GeometryType KindOf(Bytes shape) {
  return ShapeTypeToGeometryType(ByteReader(shape).Read<uint32_t>());
}

double LengthOf(Bytes shape) {
  const GeometryType kind = KindOf(shape);
  return kind == GeometryType::kPolyline || kind == GeometryType::kPolygon ? ShapeLength(shape) : 0;
}

double AreaOf(Bytes shape) {
  return KindOf(shape) == GeometryType::kPolygon ? ShapeArea(shape) : 0;
}

InterfacePtr<IQARVShape2> ShapeIn(const Variant& value) {
  return value.vt == VT_UNKNOWN ? value.punkVal : nullptr;
}

// A basic type that does not exist is not "no shape": the write must refuse it.
bool IsNoShape(Bytes shape) {
  return (ByteReader(shape).Read<uint32_t>() & kShapeBasicTypeMask) == kShapeNull;
}

// Has the geometry object hold a copy of `shape` that storage and searches can trust.
HRESULT ImportShape(Bytes shape, const ShapeBlocks& blocks, IQARVShape2& target) {
  auto size = static_cast<uint32_t>(shape.size());
  RETURN_IF_FAILED(target.ImportShape(&size, shape.data()));
  // The object has just made these bytes its own, so they can be mended without another copy.
  const std::span<uint8_t> copy(const_cast<uint8_t*>(target.GetShapeBytes().data()), size);
  WriteShapeExtent(copy, blocks, ExtentsToWrite::kForStorage);
  size = PackShape(copy, blocks);
  return size < copy.size() ? target.ImportShape(&size, copy.data()) : S_OK;
}

HRESULT GetGeometry(const RowBuffer& row, TabrinxAPI::ShapeBuffer& out) {
  out.usedSize = 0;
  const ValueRecord* record = row.Record(row.ShapeColumns().shape);
  if (record == nullptr) return ReportError(kErrFieldNotFound, u"shape");
  if (record->value.IsNull()) return E_FAIL;
  const InterfacePtr<IQARVShape2> stored = ShapeIn(record->value);
  if (stored == nullptr) return E_NOINTERFACE;
  return FillBuffer(out, stored->GetShapeBytes());
}

HRESULT SetGeometry(const RowBuffer& row, const TabrinxAPI::ShapeBuffer& in) {
  const int32_t column = row.ShapeColumns().shape;
  ValueRecord* record = row.Record(column);
  if (record == nullptr) return ReportError(kErrFieldNotFound, u"shape");
  if (in.usedSize > in.allocatedSize) {
    return ReportError(E_INVALIDARG, u"The usedSize of a shape is above its allocatedSize");
  }
  const Bytes shape(in.buffer, in.usedSize);
  const GeometryType kind = KindOf(shape);
  const ShapeBlocks blocks = ShapeBlocks::Find(shape, kind);
  if (kind != GeometryType::kNull) {
    if (!blocks.AllFit()) return ReportError(E_INVALIDARG, u"A shape is shorter than it says");
    if (kind != GeometryType::kPoint && !ShapeParts::Of(shape, kind)) {
      return ReportError(E_INVALIDARG, u"The parts of a shape are out of order");
    }
  }

  InterfacePtr<IQARVShape2> target = ShapeIn(record->value);
  if (target == nullptr) target = CreateGeometry(row.fields->At(column)->GetGeometryDef()->Type());
  if (target == nullptr) return E_FAIL;
  RETURN_IF_FAILED(IsNoShape(shape) ? InterfacePtr<IGeometry>(target)->SetEmpty()
                                    : ImportShape(shape, blocks, *target));
  if (record->value.vt != VT_UNKNOWN) record->value = static_cast<IUnknown*>(target.Get());
  row.MarkChanged(column);
  StoreMeasures(row, shape);
  return S_OK;
}

}  // namespace

void StoreMeasures(const RowBuffer& row, Bytes shape) {
  const auto store = [&](int32_t column, double (*measure)(Bytes)) {
    if (column == kNoPosition) return;
    row.Record(column)->value.SetDouble(measure(shape));
    row.MarkChanged(column);
  };
  store(row.ShapeColumns().length, LengthOf);
  store(row.ShapeColumns().area, AreaOf);
}

void AddMissingMeasures(const ShapePositions& fields, FieldValues& values) {
  if (fields.shape == kNoPosition || !values[fields.shape].changed) return;
  const InterfacePtr<IQARVShape2> stored = ShapeIn(values[fields.shape].value);
  const Bytes shape = stored != nullptr ? stored->GetShapeBytes() : Bytes();
  const auto add = [&](int32_t field, double (*measure)(Bytes)) {
    if (field == kNoPosition || values[field].changed) return;
    values.Change(field).SetDouble(measure(shape));
  };
  add(fields.length, LengthOf);
  add(fields.area, AreaOf);
}

}  // namespace tabrinx

namespace TabrinxAPI {

using namespace tabrinx;

int Row::GetGeometry(ShapeBuffer& shape) const {
  const RowBuffer* row = BufferOf(m_binding);
  if (row == nullptr) return E_UNEXPECTED;
  return Guarded([&] { return tabrinx::GetGeometry(*row, shape); });
}

int Row::SetGeometry(const ShapeBuffer& shape) {
  const RowBuffer* row = BufferOf(m_binding);
  if (row == nullptr) return E_UNEXPECTED;
  return Guarded([&] { return tabrinx::SetGeometry(*row, shape); });
}

}  // namespace TabrinxAPI
