#include "tests/durability/table_user.h"

#include <algorithm>

#include "schema/fid_set.h"
#include "schema/index_set.h"
#include "sql/commands/command.h"
#include "system/text/text_format.h"
#include "tests/storage/table_fixture.h"

namespace tabrinx {
namespace {

constexpr char16_t kExtraIndex[] = u"ByKey";
constexpr char16_t kExtraTable[] = u"Rivers";
constexpr int32_t kKeyField = 1;

InterfacePtr<FieldSet> MakeFields(double gridSize) {
  const InterfacePtr<Field> shape = MakeShapeField(GeometryType::kMultipoint);
  shape->GetGeometryDef()->put_GridSize(0, gridSize);
  return MakeTableFields(
      {MakeField(u"K", qarvFieldTypeInteger), MakeField(u"N", qarvFieldTypeInteger),
       MakeField(u"S", qarvFieldTypeString, 255), MakeField(u"B", qarvFieldTypeBlob), shape});
}

std::vector<Variant> ValuesOf(const Step& step) {
  const int32_t number = (step.key * 7 + step.version * 13) % 100;
  std::u16string text = FormatText(u"%02d", number);
  text.append(step.blobSize % 50, u'x');
  Variant blob = BlobValue(std::string(step.blobSize, static_cast<char>('a' + number % 26)));
  if (step.blobSize == 0) blob.SetNull();
  const double corner = number + 100.0 * step.version;
  const double side = step.version == Step::kOversize ? 3000 : 10;
  return {Variant(step.key), Variant(number), Variant(TextView(text)), blob,
          ShapeValue({kShapeMultipoint, {{corner, corner}, {corner + side, corner + side}}})};
}

// Long values are hashed, so that a message stays readable.
std::string DescribeBriefly(const Variant& value) {
  if (value.vt != VT_UNKNOWN) return Describe(value) + '|';
  const std::vector<uint8_t> bytes = BytesOf(value);
  const std::string_view text(reinterpret_cast<const char*>(bytes.data()), bytes.size());
  return std::to_string(text.size()) + '#' + std::to_string(std::hash<std::string_view>()(text)) +
         '|';
}

HRESULT ReadRows(Datafile& table, QueryContext& context, std::map<int32_t, std::string>* rows) {
  const std::unique_ptr<FieldValues> values = table.CreateRowValues(false);
  HRESULT result = S_OK;
  while ((result = table.NextRow(context, *values, {})) == S_OK) {
    // A key that occurs twice gets both descriptions, and so equals no model's.
    std::string& row = (*rows)[(*values)[kKeyField].value.lVal];
    for (int32_t i = kKeyField; i < values->Count(); ++i)
      row += DescribeBriefly((*values)[i].value);
  }
  return result == kEndOfRows ? S_OK : result;
}

HRESULT Execute(Catalog* catalog, std::u16string_view sql) {
  std::unique_ptr<SqlCommand> command;
  RETURN_IF_FAILED(SqlCommand::Create(catalog, sql, &command));
  return command->Execute();
}

std::string DescribeRows(const std::map<int32_t, std::string>& rows,
                         const std::map<int32_t, std::string>& except) {
  std::string text;
  for (const auto& [key, row] : rows) {
    if (!except.contains(key) || except.at(key) != row) text += ' ' + row;
  }
  return text.substr(0, 200);
}

}  // namespace

void Model::Apply(const Step& step) {
  switch (step.kind) {
    case Step::kUpdate:
      if (rows.erase(step.key) == 0) break;
      [[fallthrough]];
    case Step::kInsert:
    case Step::kInsertAtKey:
      for (const Variant& value : ValuesOf(step)) rows[step.key] += DescribeBriefly(value);
      break;
    case Step::kDelete:
    case Step::kDeleteBySql:
      rows.erase(step.key);
      break;
    case Step::kTruncate:
      rows.clear();
      break;
    case Step::kCreateIndex:
    case Step::kDropIndex:
      hasExtraIndex = step.kind == Step::kCreateIndex;
      break;
    case Step::kCreateTable:
      hasExtraTable = true;
      break;
    default:
      break;
  }
}

HRESULT TableUser::Create(std::u16string_view keyword, double gridSize) {
  RETURN_IF_FAILED(m_catalog.Create());
  RETURN_IF_FAILED(m_catalog.CreateTable(kTable, MakeFields(gridSize), keyword, &m_table));
  RETURN_IF_FAILED(CreateIndexOn(*m_table, u"ByNumber", {u"N"}));
  return CreateIndexOn(*m_table, u"ByText", {u"S"});
}

HRESULT TableUser::Open() {
  RETURN_IF_FAILED(m_catalog.Open());
  return m_catalog.OpenDatafile(kTable, OpenMode::kReadOnly, &m_table);
}

HRESULT TableUser::Run(const Step& step, const Model& model) {
  if (step.kind == Step::kClose) {
    m_table = nullptr;
    return m_catalog.Close();
  }
  if (m_table == nullptr) RETURN_IF_FAILED(Open());
  if (step.kind == Step::kQuery) return Query(model);
  if (step.kind == Step::kTruncate) return Execute(&m_catalog, u"DELETE FROM Roads");
  if (step.kind == Step::kDeleteBySql) {
    return Execute(&m_catalog,
                   FormatText(u"DELETE FROM Roads WHERE N >= 0 AND OID = %d", step.key));
  }
  if (step.kind == Step::kCreateTable) return m_catalog.CreateTable(kExtraTable, MakeFields(16));
  if (!m_table->IsOpen() || m_table->GetOpenMode() != OpenMode::kReadWrite) {
    RETURN_IF_FAILED(m_table->Open(OpenMode::kReadWrite));
  }
  TableLockHolder lock(&m_catalog, kTable, LockKind::kWrite);
  RETURN_IF_FAILED(lock.Acquire());
  RETURN_IF_FAILED(Write(step));
  return S_OK;
}

bool TableUser::Perform(const Step& step, Model* model) {
  if (Run(step, *model) != S_OK) return false;
  model->Apply(step);
  return true;
}

HRESULT TableUser::Write(const Step& step) {
  const std::unique_ptr<FieldValues> row = m_table->CreateRowValues(false);
  int32_t field = kKeyField;
  for (const Variant& value : ValuesOf(step)) row->Change(field++) = value;
  int32_t objectId = step.key;
  QueryContext context(objectId);
  switch (step.kind) {
    case Step::kInsert:
    case Step::kInsertAtKey:
      return m_table->InsertRow(*row, &objectId, {.assignObjectId = step.kind == Step::kInsert});
    case Step::kUpdate:
      return m_table->UpdateRow(context, *row, {});
    case Step::kDelete:
      return m_table->DeleteRow(context);
    case Step::kCreateIndex:
      return CreateIndexOn(*m_table, kExtraIndex, {u"K"});
    case Step::kDropIndex:
      return m_table->DeleteIndex(FindExtraIndex());
    default:
      return m_table->SetLoadOnlyMode(step.kind == Step::kLoadOnlyOn);
  }
}

InterfacePtr<IIndex> TableUser::FindExtraIndex() {
  InterfacePtr<IIndexes> indexes;
  if (FAILED(m_table->GetIndexes(&indexes))) return nullptr;
  const int32_t position = IndexSet::From(indexes)->Find(kExtraIndex);
  return position == kNoPosition ? nullptr : IndexSet::From(indexes)->At(position);
}

// Asks every index at once for all rows.
HRESULT TableUser::Query(const Model& model) {
  TableLockHolder lock(&m_catalog, kTable, LockKind::kRead);
  RETURN_IF_FAILED(lock.Acquire());
  Variant lastId;
  RETURN_IF_FAILED(m_table->GetMaximumValue(u"OID", &lastId));
  TestQuery query(*m_table);
  query.Where(u"OID > 0 AND N >= 0 AND S >= '0'", true).Within({0, 0, 1e6, 1e6}, true);
  RETURN_IF_FAILED(query.Open());
  std::map<int32_t, std::string> rows;
  RETURN_IF_FAILED(ReadRows(*m_table, query.context, &rows));
  return rows == model.rows && lastId.IsNull() == rows.empty() ? S_OK : kWrongAnswer;
}

std::string TableUser::FindDifference(const Model& model, bool needsIndexes) {
  TableLockHolder lock(&m_catalog, kTable, LockKind::kRead);
  if (FAILED(lock.Acquire())) return "the table cannot be locked";
  const int32_t rowCount = m_table->GetRowCount();
  QueryContext context;
  std::map<int32_t, std::string> rows;
  if (FAILED(m_table->CreateContext(context, {})) || FAILED(ReadRows(*m_table, context, &rows))) {
    return "the rows cannot be read";
  }
  if (rows != model.rows) {
    return "missing:" + DescribeRows(model.rows, rows) +
           "; found:" + DescribeRows(rows, model.rows);
  }
  if (rowCount != std::ssize(rows)) return "the row count is wrong";
  if ((FindExtraIndex() != nullptr) != model.hasExtraIndex) return "the list of indexes is wrong";

  Datafile* extra = nullptr;
  const HRESULT opened = m_catalog.OpenDatafile(kExtraTable, OpenMode::kReadOnly, &extra);
  m_catalog.ReleaseDatafile(extra);
  if (opened != (model.hasExtraTable ? S_OK : kErrTableNotFound)) {
    return "the list of tables is wrong";
  }
  return CompareIndexesWithScan(needsIndexes);
}

std::string TableUser::CompareIndexesWithScan(bool needsIndexes) {
  for (const std::u16string_view condition :
       {u"N < 50", u"N >= 50", u"S < '5'", u"S >= '5'", u"K > 0"}) {
    const ObjectIds scanned = TestQuery(*m_table).Where(condition, false).Ids();
    TestQuery indexed(*m_table);
    indexed.Where(condition, true);
    // A cursor passes over the keys of deleted rows, but a later row with their id would get them.
    const bool isRight =
        indexed.HasCandidates()
            ? FIDSet::From(indexed.context.m_indexResultSet)->Count() == std::ssize(scanned)
            : !needsIndexes || condition.starts_with(u'K');
    if (!isRight || indexed.Ids() != scanned) return "the index is wrong for " + ToUtf8(condition);
  }
  for (const WKSEnvelope& area : {WKSEnvelope(0, 0, 60, 60), WKSEnvelope(120, 120, 1e6, 1e6)}) {
    if (TestQuery(*m_table).Within(area, true).Ids() !=
        TestQuery(*m_table).Within(area, false).Ids()) {
      return "the spatial index or the extent is wrong";
    }
  }
  return {};
}

}  // namespace tabrinx
