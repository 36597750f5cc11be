// CompressedDatafile: rows, counts and searches. A search only proposes candidates; the row filter
// decides.

#include "cdfutilitylib/table/compressed_datafile.h"
#include "cdfutilitylib/table/compressed_rows.h"
#include "cdfutilitylib/table/open_table.h"
#include "schema/fid_set.h"
#include "system/objects/error_manager.h"

namespace tabrinx {
namespace {

RowCursor<CompressedRows> MakeCursor(const TableSchema& schema, CompressedDataFileImpl& open,
                                     QueryContext& context) {
  return {schema, context, CompressedRows(schema, open.table, open.objectIds, context)};
}

HRESULT SearchObjectIds(ObjectIdMap& ids, TextView fieldName, SqlNodeWhere& where,
                        IndexAnswer* answer) {
  try {
    for (const IndexCondition& condition : IndexConditionsOn(where, fieldName)) {
      const auto ranges = IntegerRangesOf(condition);
      if (!ranges) continue;
      RETURN_IF_FAILED(answer->Narrow({}, [&](const MTReceiver& receiver) {
        for (const IntegerRange range : *ranges) {
          RETURN_IF_FAILED(ids.FindCandidates(range, receiver));
        }
        return S_FALSE;
      }));
    }
  } catch (const cdf::Error&) {
    // The scan meets the damage only where the query needs that row.
  }
  return S_OK;
}

// A block whose extent is not known may hold anything.
bool MayMeet(const cdf::extent_t& block, const WKSEnvelope& envelope) {
  return !(block.xmin > envelope.xmax || envelope.xmin > block.xmax || block.ymin > envelope.ymax ||
           envelope.ymin > block.ymax);
}

}  // namespace

int32_t CompressedDatafile::GetRowCount() {
  return SUCCEEDED(EnsureOpen()) ? m_impl->table.Header().recordCount : 0;
}

int32_t CompressedDatafile::GetMaxObjectID() {
  int32_t highest = 0;
  if (FAILED(EnsureOpen())) return highest;
  CatchCompressedErrors(m_name,
                        [&] { return StoreResult(&highest, m_impl->objectIds.HighestId()); });
  return highest;
}

HRESULT CompressedDatafile::CreateContext(QueryContext& context, FieldMap fieldMap) {
  return IsOpen() ? CDFContext::Create(*this, context, fieldMap) : E_FAIL;
}

HRESULT CompressedDatafile::NextRow(QueryContext& context, FieldValues& values, FieldMap fieldMap) {
  if (!IsOpen()) return E_FAIL;
  return CatchCompressedErrors(
      m_name, [&] { return MakeCursor(m_schema, *m_impl, context).NextRow(values, fieldMap); });
}

HRESULT CompressedDatafile::FetchRow(QueryContext& context, FieldValues& values,
                                     FieldMap fieldMap) {
  if (!IsOpen()) return E_FAIL;
  return CatchCompressedErrors(
      m_name, [&] { return MakeCursor(m_schema, *m_impl, context).FetchRow(values, fieldMap); });
}

HRESULT CompressedDatafile::GetMinimumValue(std::u16string_view fieldName, VARIANT* value) {
  return GetEndValue(fieldName, /*highest=*/false, value);
}

HRESULT CompressedDatafile::GetMaximumValue(std::u16string_view fieldName, VARIANT* value) {
  return GetEndValue(fieldName, /*highest=*/true, value);
}

HRESULT CompressedDatafile::GetEndValue(TextView fieldName, bool highest, VARIANT* value) {
  if (value == nullptr) return E_POINTER;
  RETURN_IF_FAILED(EnsureOpen());
  const ErrorSilencer silencer;  // The caller reads the rows instead.
  return CatchCompressedErrors(m_name, [&] {
    Variant end;
    RETURN_IF_FAILED(m_impl->indexes->GetEndValue(m_schema.fields->Find(fieldName), highest, &end));
    return VariantCopy(value, &end);
  });
}

HRESULT CompressedDatafile::SearchAttributeIndexes(SqlNodeWhere* where, QueryContext& context) {
  RETURN_IF_FAILED(EnsureOpen());
  if (where == nullptr) return S_OK;
  const auto ask = [&](IndexAnswer* answer) {
    if (m_schema.oidField != kNoField) {
      const TextView name = m_schema.fields->At(m_schema.oidField)->Name();
      if (m_schema.fields->Find(name) == m_schema.oidField) {
        RETURN_IF_FAILED(SearchObjectIds(m_impl->objectIds, name, *where, answer));
      }
    }
    return m_impl->indexes->Search(*where, answer);
  };
  return CatchCompressedErrors(m_name, [&] {
    InterfacePtr<IFIDSet> found;
    RETURN_IF_FAILED(AskIndexesInRounds(ask, &found));
    return context.NarrowCandidates(found);
  });
}

HRESULT CompressedDatafile::SearchSpatialIndex(const WKSEnvelope& envelope, QueryContext& context) {
  RETURN_IF_FAILED(EnsureOpen());
  const auto found = MakeObject<FIDSet>();
  for (const cdf::BlockInfo& block : m_impl->table.Blocks()) {
    if (envelope.IsEmpty() || !MayMeet(block.extent, envelope)) continue;
    for (int32_t offset = 0; offset < block.recordCount; ++offset) {
      RETURN_IF_FAILED(found->Add(CandidateOfRecord(block.minRecord + offset)));
    }
  }
  return context.NarrowCandidates(found);
}

HRESULT CompressedDatafile::CombineObjectIdSets(IFIDSet* objectIds, QueryContext& context) {
  if (objectIds == nullptr) return E_POINTER;
  RETURN_IF_FAILED(EnsureOpen());
  return CatchCompressedErrors(m_name, [&] {
    const FIDSet& ids = *FIDSet::From(objectIds);
    const auto found = MakeObject<FIDSet>();
    for (int32_t id = ids.NextAfter(-1); id >= 0; id = ids.NextAfter(id)) {
      const int32_t record = m_impl->objectIds.RecordOf(id);
      if (record != cdf::kNoRecord) RETURN_IF_FAILED(found->Add(CandidateOfRecord(record)));
    }
    return context.NarrowCandidates(found);
  });
}

}  // namespace tabrinx
