#include "cdfutilitylib/table/schema.h"

#include <algorithm>
#include <cmath>

#include "cdfutilitylib/format/error.h"
#include "storage/shapes/spatial_reference_codec.h"
#include "system/objects/error_manager.h"
#include "system/references/unknown_coordinate_system.h"
#include "system/text/text_format.h"

namespace tabrinx {
namespace {

constexpr uint32_t kRasterIsManaged = 1;
constexpr uint32_t kRasterIsByFunction = 2;

qarvFieldType FieldTypeFromCdfType(cdf::CdfFieldType type) {
  using enum cdf::CdfFieldType;
  switch (type) {
    case kInt16:
      return qarvFieldTypeSmallInteger;
    case kObjectId:
      return qarvFieldTypeOID;
    case kFloat:
      return qarvFieldTypeSingle;
    case kDouble:
      return qarvFieldTypeDouble;
    case kString:
      return qarvFieldTypeString;
    case kGeometry:
      return qarvFieldTypeGeometry;
    case kDateTime:
      return qarvFieldTypeDate;
    case kGuid:
      return qarvFieldTypeGUID;
    case kBlob:
      return qarvFieldTypeBlob;
    case kRaster:
      return qarvFieldTypeRaster;
    case kGlobalId:
      return qarvFieldTypeGlobalID;
    default:
      return qarvFieldTypeInteger;
  }
}

// Shapes are decoded without these grids, so one that is refused is no failure.
void ApplyFalseOrigins(const cdf::TableInfo& table, const TableMetadata& metadata,
                       const GeometryDef& geometry, ISpatialReference* reference) {
  const auto lowest = [&](std::string_view name) {
    return metadata.GetDouble(name).value_or(cdf::extent_t::kUnknown);
  };
  // Only a domain with an upper bound counts.
  const auto originOf = [&](std::string_view low, std::string_view high) {
    return metadata.GetDouble(high) ? lowest(low) : cdf::extent_t::kUnknown;
  };
  if (const InterfacePtr<IControlPrecision2> control = reference) {
    control->SetIsHighPrecision(VARIANT_TRUE);
  }
  const bool isCurrent = cdf::IsCurrentFormat(table);
  SetXYGrid(isCurrent ? lowest("domain_minx") : table.xOrigin,
            isCurrent ? lowest("domain_miny") : table.yOrigin, 1 / table.xyResolution, reference);
  if (geometry.HasM()) {
    reference->SetMOriginAndScale(originOf("domain_minm", "domain_maxm"),
                                  1 / metadata.GetDouble("resolution_m").value_or(1));
  }
  if (geometry.HasZ()) {
    reference->SetZOriginAndScale(originOf("domain_minz", "domain_maxz"), 1 / table.zResolution);
  }
}

HRESULT ApplyTolerances(const TableMetadata& metadata, const GeometryDef& geometry,
                        ISpatialReference* reference) {
  using Tolerances = ISpatialReferenceTolerance;
  const InterfacePtr<Tolerances> tolerances = reference;
  const auto apply = [&](std::string_view element, TextView dimension,
                         HRESULT (Tolerances::*set)(double)) {
    const std::optional<double> value = metadata.GetDouble(element);
    const HRESULT result = value && tolerances != nullptr ? (*tolerances.*set)(*value) : E_FAIL;
    if (SUCCEEDED(result)) return S_OK;
    return ReportError(E_FAIL,
                       FormatText(u"put_%sTolerance failed (error code %d)", dimension, result));
  };
  RETURN_IF_FAILED(apply("tolerance_xy", u"XY", &Tolerances::SetXYTolerance));
  if (geometry.HasZ()) RETURN_IF_FAILED(apply("tolerance_z", u"Z", &Tolerances::SetZTolerance));
  if (geometry.HasM()) RETURN_IF_FAILED(apply("tolerance_m", u"M", &Tolerances::SetMTolerance));
  return S_OK;
}

HRESULT ApplyGridSizes(const TableMetadata& metadata, GeometryDef* geometry) {
  std::vector<double> sizes;
  const int32_t count = metadata.GetSpatialIndexGridCount();
  for (int32_t level = 0; level < count; ++level) {
    const std::optional<double> size = metadata.GetSpatialIndexGridSize(level);
    if (!size) return E_FAIL;
    sizes.push_back(*size);
  }
  geometry->SetGridSizes(sizes);
  return S_OK;
}

HRESULT AddGeometryDef(const cdf::TableInfo& table, const TableMetadata& metadata,
                       uint32_t shapeType, Field* field) {
  const auto geometry = MakeObject<GeometryDef>();
  geometry->put_GeometryType(ShapeTypeToGeometryType(shapeType));
  geometry->put_HasZ(ToVariantBool(ShapeTypeHasZ(shapeType)));
  geometry->put_HasM(ToVariantBool(ShapeTypeHasM(shapeType)));

  const std::u16string text = table.spatialReferenceText.value_or(u"");
  InterfacePtr<ISpatialReference> reference;
  if (text.empty()) {
    reference = MakeObject<UnknownCoordinateSystem>();
  } else {
    RETURN_IF_FAILED(CreateSpatialReference(text, &reference));
  }
  ApplyFalseOrigins(table, metadata, *geometry, reference);
  if (const InterfacePtr<IGeographicCoordinateSystem2> geographic = reference) {
    WKSEnvelope extent = ExtentOf(table).xy;
    geographic->SetLongitudeRangeFromExtent(&extent);
  }
  RETURN_IF_FAILED(ApplyTolerances(metadata, *geometry, reference));
  RETURN_IF_FAILED(ApplyGridSizes(metadata, geometry));
  RETURN_IF_FAILED(geometry->putref_SpatialReference(reference));
  return field->putref_GeometryDef(geometry);
}

HRESULT AddRasterDef(const cdf::field_info_t& info, Field* field) {
  const auto raster = MakeObject<RasterDef>();
  raster->put_IsManaged(ToVariantBool((info.rasterStorageKind & kRasterIsManaged) != 0));
  raster->put_IsByFunction(ToVariantBool((info.rasterStorageKind & kRasterIsByFunction) != 0));
  RETURN_IF_FAILED(raster->put_Description(info.rasterText.c_str()));
  if (!info.rasterBytes.empty()) {
    ByteReader in(info.rasterBytes);
    InterfacePtr<ISpatialReference> reference;
    RETURN_IF_FAILED(ReadSpatialReferenceBlock(in, reference));
    RETURN_IF_FAILED(raster->putref_SpatialReference(reference));
  }
  return field->putref_RasterDef(raster);
}

HRESULT AddField(const cdf::TableInfo& table, const TableMetadata& metadata,
                 const cdf::field_info_t& info, FieldSet* fields) {
  const qarvFieldType type = FieldTypeFromCdfType(info.type);
  const InterfacePtr<Field> field = MakeField(info.name, type);
  RETURN_IF_FAILED(field->put_AliasName(info.name.c_str()));
  // The types of identifiers have made the field not nullable, and refuse to be told otherwise.
  if (field->IsNullable()) field->put_IsNullable(ToVariantBool(info.nullable));
  if (type != qarvFieldTypeGUID && type != qarvFieldTypeGlobalID && type != qarvFieldTypeRaster) {
    field->put_Length(static_cast<int32_t>(std::min<uint32_t>(info.valueSize, INT32_MAX)));
  }
  field->put_Precision(static_cast<int32_t>(info.parameter1));
  field->put_Scale(static_cast<int32_t>(info.parameter2));

  if (type == qarvFieldTypeGeometry) {
    RETURN_IF_FAILED(AddGeometryDef(table, metadata, info.shapeType, field));
  }
  if (type == qarvFieldTypeRaster) RETURN_IF_FAILED(AddRasterDef(info, field));
  return fields->AddField(field);
}

}  // namespace

HRESULT MakeCompressedSchema(const cdf::TableDriver& table, const TableMetadata& metadata,
                             TableSchema* schema) {
  using cdf::CdfFieldType;
  if (table.Fields().empty()) cdf::ThrowError("the table has no fields");
  for (const CdfFieldType single : {CdfFieldType::kObjectId, CdfFieldType::kGeometry}) {
    if (std::ranges::count(table.Fields(), single, &cdf::field_info_t::type) > 1) {
      cdf::ThrowError("two fields of object ids or of shapes");
    }
  }
  const auto fields = MakeObject<FieldSet>();
  for (const cdf::field_info_t& field : table.Fields()) {
    RETURN_IF_FAILED(AddField(table.Header(), metadata, field, fields));
  }
  if (FAILED(TableSchema::FromFields(fields, schema))) cdf::ThrowError("impossible fields");
  return S_OK;
}

ShapeExtent ExtentOf(const cdf::TableInfo& table) {
  const cdf::extent_t& stored = table.extent;
  ShapeExtent extent{.z = {stored.zmin, stored.zmax}, .m = {stored.mmin, stored.mmax}};
  if (!std::isunordered(stored.xmin, stored.xmax) && !std::isunordered(stored.ymin, stored.ymax)) {
    extent.xy.PutCoords(stored.xmin, stored.ymin, stored.xmax, stored.ymax);
  }
  return extent;
}

}  // namespace tabrinx
