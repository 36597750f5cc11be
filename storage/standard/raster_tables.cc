// StandardDatafile: the four tables that hold the rasters of a managed raster field. They are
// ordinary tables of the catalogue, named after the table, and nothing here writes rows into them.

#include "schema/index.h"
#include "storage/standard/standard_datafile.h"

namespace tabrinx {
namespace {

struct Column {
  const char16_t* name;
  qarvFieldType type = qarvFieldTypeInteger;
  int32_t length = 0;
  const char16_t* indexName = nullptr;
};

constexpr Column kRasterColumns[] = {{u"raster_id", qarvFieldTypeOID, 4},
                                     {u"raster_flags"},
                                     {u"description", qarvFieldTypeString, 65},
                                     {u"storage_def", qarvFieldTypeBlob, 16}};

constexpr Column kAuxiliaryColumns[] = {{u"OBJECTID", qarvFieldTypeOID, 4},
                                        {u"rasterband_id"},
                                        {u"type"},
                                        {u"object", qarvFieldTypeBlob, 16}};

constexpr Column kBlockColumns[] = {{u"OBJECTID", qarvFieldTypeOID, 4},
                                    {u"rasterband_id", qarvFieldTypeInteger, 0, u"band_index"},
                                    {u"rrd_factor"},
                                    {u"row_nbr", qarvFieldTypeInteger, 0, u"row_index"},
                                    {u"col_nbr", qarvFieldTypeInteger, 0, u"col_index"},
                                    {u"block_data", qarvFieldTypeBlob, 16},
                                    {u"block_key", qarvFieldTypeString, 22, u"blk_key_index"}};

constexpr Column kBandColumns[] = {{u"rasterband_id", qarvFieldTypeOID, 4},
                                   {u"sequence_nbr"},
                                   {u"raster_id"},
                                   {u"name", qarvFieldTypeString, 65},
                                   {u"band_flags"},
                                   {u"band_width"},
                                   {u"band_height"},
                                   {u"band_types"},
                                   {u"block_width"},
                                   {u"block_height"},
                                   {u"block_origin_x", qarvFieldTypeDouble},
                                   {u"block_origin_y", qarvFieldTypeDouble},
                                   {u"eminx", qarvFieldTypeDouble},
                                   {u"eminy", qarvFieldTypeDouble},
                                   {u"emaxx", qarvFieldTypeDouble},
                                   {u"emaxy", qarvFieldTypeDouble},
                                   {u"cdate"},
                                   {u"mdate"},
                                   {u"srid"}};

struct SideTable {
  const char16_t* prefix;
  std::span<const Column> columns;
};

constexpr SideTable kSideTables[] = {{u"fras_ras_", kRasterColumns},
                                     {u"fras_aux_", kAuxiliaryColumns},
                                     {u"fras_blk_", kBlockColumns},
                                     {u"fras_bnd_", kBandColumns}};

HRESULT CreateColumnIndex(Datafile& table, const Column& column) {
  const FieldSet& fields = *table.GetSchema().fields;
  const InterfacePtr<FieldSet> keys = MakeObject<FieldSet>();
  RETURN_IF_FAILED(keys->AddField(fields.At(fields.Find(column.name))));
  const InterfacePtr<Index> index = MakeObject<Index>();
  RETURN_IF_FAILED(index->put_Name(column.indexName));
  RETURN_IF_FAILED(index->putref_Fields(keys));
  return table.CreateIndex(index);
}

HRESULT CreateRasterTable(TableCatalog* catalog, TextView name, std::span<const Column> columns,
                          TextView keyword) {
  const InterfacePtr<FieldSet> fields = MakeObject<FieldSet>();
  for (const Column& column : columns) {
    RETURN_IF_FAILED(fields->AddField(MakeField(column.name, column.type, column.length)));
  }
  Datafile* table = nullptr;
  RETURN_IF_FAILED(catalog->CreateSideTable(name, fields, keyword, &table));
  const DatafileHolder holder(catalog, name);
  for (const Column& column : columns) {
    // The table is of use without the index too.
    if (column.indexName != nullptr) CreateColumnIndex(*table, column);
  }
  return S_OK;
}

}  // namespace

HRESULT StandardDatafile::EnsureRasterSideTables(TextView keyword) {
  if (m_schema.rasterField == kNoField || m_schema.rasterKind != ManagedRaster) return S_FALSE;
  for (const SideTable& side : kSideTables) {
    RETURN_IF_FAILED(CreateRasterTable(m_catalog, side.prefix + m_name, side.columns, keyword));
  }
  return S_OK;
}

HRESULT StandardDatafile::UpdateRasterDef(ISpatialReference* spatialReference) {
  if (!HasGeometry() || m_schema.rasterField == kNoField) return E_FAIL;
  RasterDef* definition = m_schema.fields->At(m_schema.rasterField)->GetRasterDef();
  if (definition == nullptr) return E_FAIL;
  RETURN_IF_FAILED(definition->putref_SpatialReference(spatialReference));
  return SetFieldSetDirty();
}

}  // namespace tabrinx
