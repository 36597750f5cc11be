#include "cdfutilitylib/table/open_table.h"

#include <algorithm>

#include "platform/debug_output.h"
#include "platform/guarded.h"
#include "system/objects/error_manager.h"

namespace tabrinx {
namespace {

int32_t FindObjectIdField(const cdf::TableDriver& table) {
  const std::span<const cdf::field_info_t> fields = table.Fields();
  const auto found =
      std::ranges::find(fields, cdf::CdfFieldType::kObjectId, &cdf::field_info_t::type);
  return found != fields.end() ? static_cast<int32_t>(found - fields.begin()) : kNoField;
}

}  // namespace

CompressedDataFileImpl::CompressedDataFileImpl(TableMetadata document,
                                               std::shared_ptr<cdf::BlockCache> cache)
    : table(document.FindTableFile(), std::move(cache)),
      objectIds(table, FindObjectIdField(table)),
      metadata(std::move(document)),
      indexes(std::make_unique<CompressedIndexList>(table, metadata)) {}

void CompressedDataFileImpl::Refresh() {
  if (metadata.IsCurrent()) return;
  // The document first: should an index file be replaced meanwhile, so is the document again.
  TableMetadata current(metadata.GetPath());
  indexes = std::make_unique<CompressedIndexList>(table, current);
  indexSet = nullptr;
  metadata = std::move(current);
}

HRESULT ReportCompressedError(HRESULT code, TextView table, const cdf::Error& error) {
  return Guarded([&] {
    WriteDebugOutput(std::string("************************  EXCEPTION: ") + error.what() + '\n');
    return ReportError(code, std::u16string(table) + u": " + FromUtf8(error.what()));
  });
}

}  // namespace tabrinx
