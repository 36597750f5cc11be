#include "api/rows/row_binding.h"

#include <algorithm>
#include <numeric>

#include "catalog/tables/table_identity.h"
#include "sql/commands/catalog_query.h"

namespace tabrinx {
namespace {

constexpr TextView kLengthSuffix = u"_Length";
constexpr TextView kAreaSuffix = u"_Area";

// `fieldAt` gives the table's field for each of `count` positions, or null. Only shapes with parts
// have a length and only polygons an area: elsewhere fields of these names are ordinary ones.
template <class FieldAt>
ShapePositions FindShapePositions(int32_t count, FieldAt fieldAt) {
  const auto findLast = [&](qarvFieldType type, const std::u16string& name) {
    for (int32_t position = count - 1; position >= 0; --position) {
      const Field* field = fieldAt(position);
      if (field == nullptr || field->Type() != type) continue;
      if (name.empty() || EqualsNoCase(field->Name(), name)) return position;
    }
    return kNoPosition;
  };
  ShapePositions found;
  found.shape = findLast(qarvFieldTypeGeometry, {});
  if (found.shape == kNoPosition) return found;

  const Field& shape = *fieldAt(found.shape);
  const auto findMeasure = [&](TextView suffix) {
    return findLast(qarvFieldTypeDouble, std::u16string(shape.Name()).append(suffix));
  };
  const GeometryType type = shape.GetGeometryDef()->Type();
  if (type == GeometryType::kPolygon) found.area = findMeasure(kAreaSuffix);
  if (type == GeometryType::kPolygon || type == GeometryType::kPolyline) {
    found.length = findMeasure(kLengthSuffix);
  }
  return found;
}

}  // namespace

RowBuffer::RowBuffer(const Datafile& source, std::shared_ptr<FieldValues> rowValues)
    : fields(source.GetSchema().fields),
      values(std::move(rowValues)),
      table(IdentifyTable(source.GetPath())),
      m_sourceFields(fields),
      m_sourceOfColumn(fields->Count()) {
  std::iota(m_sourceOfColumn.begin(), m_sourceOfColumn.end(), 0);
}

RowBuffer::RowBuffer(const Datafile& source, const ResultColumns& columns,
                     std::shared_ptr<FieldValues> rowValues)
    : fields(columns.fields),
      values(std::move(rowValues)),
      table(IdentifyTable(source.GetPath())),
      m_sourceFields(source.GetSchema().fields),
      m_sourceOfColumn(fields->Count(), kNoPosition),
      m_hasRepeats(!columns.repeats.empty()) {
  for (int32_t field = 0; field < std::ssize(columns.fieldMap); ++field) {
    if (const int32_t column = columns.fieldMap[field]; column != FieldValues::kNoSlot) {
      m_sourceOfColumn[column] = field;
    }
  }
  for (const auto [column, firstColumn] : columns.repeats) {
    // A repeated object id or global id has another type, which must not open a way to set it.
    if (fields->At(column)->Type() != fields->At(firstColumn)->Type()) continue;
    m_sourceOfColumn[column] = m_sourceOfColumn[firstColumn];
  }
}

const Field* RowBuffer::SourceOf(int32_t column) const {
  const int32_t field = m_sourceOfColumn[column];
  return field != kNoPosition ? m_sourceFields->At(field) : nullptr;
}

int32_t RowBuffer::FindColumn(const std::wstring& name) const {
  const size_t count = m_askedNames.size();
  const auto isAt = [&](size_t index) { return index < count && m_askedNames[index].name == name; };
  size_t index = m_nextAskedName < count ? m_nextAskedName : 0;
  // IsNull and a getter ask for one name twice.
  if (!isAt(index)) index = m_nextAskedName - 1;
  if (!isAt(index)) {
    index = std::ranges::find(m_askedNames, name, &AskedName::name) - m_askedNames.begin();
  }
  if (index == count) {
    const int32_t position = fields->Find(FromWide(name));
    // A name has more spellings than are worth keeping.
    if (position < 0 || std::ssize(m_askedNames) >= 2 * fields->Count()) return position;
    m_askedNames.push_back({name, position});
  }
  m_nextAskedName = index + 1;
  return m_askedNames[index].position;
}

void RowBuffer::MarkChanged(int32_t position) const {
  if (m_hasRepeats && SourceOf(position) != nullptr) {
    for (int32_t column = 0; column < fields->Count(); ++column) {
      if (SourceOf(column) == SourceOf(position)) Record(column)->changed = false;
    }
  }
  Record(position)->changed = true;
}

const ShapePositions& RowBuffer::ShapeColumns() const {
  if (!m_shapeColumns) {
    m_shapeColumns =
        FindShapePositions(fields->Count(), [&](int32_t column) { return SourceOf(column); });
  }
  return *m_shapeColumns;
}

const TableLayout& RowBuffer::LayoutIn(const TableSchema& schema) const {
  if (m_layout.generation == schema.generation) return m_layout;
  TableLayout layout;
  layout.generation = schema.generation;
  layout.fieldOfColumn = m_sourceOfColumn;
  if (schema.fields != m_sourceFields) {
    for (int32_t& field : layout.fieldOfColumn) {
      if (field != kNoPosition) field = schema.fields->Find(m_sourceFields->At(field)->Name());
    }
  }
  layout.shapeFields = FindShapePositions(
      schema.fieldCount, [&](int32_t field) -> const Field* { return schema.fields->At(field); });
  m_layout = std::move(layout);
  return m_layout;
}

}  // namespace tabrinx
