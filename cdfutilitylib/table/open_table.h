// What the files that implement CompressedDatafile share.
#pragma once

#include <memory>
#include <new>
#include <utility>

#include "cdfutilitylib/format/error.h"
#include "cdfutilitylib/reader/table.h"
#include "cdfutilitylib/table/index_list.h"
#include "cdfutilitylib/table/object_ids.h"
#include "cdfutilitylib/table/table_metadata.h"
#include "xml/exception.h"

namespace tabrinx {

// All that a CompressedDatafile has only while it is open.
class CompressedDataFileImpl {
 public:
  // Throws cdf::Error for a table file that cannot be read.
  CompressedDataFileImpl(TableMetadata document, std::shared_ptr<cdf::BlockCache> cache);

  // Where the document has been replaced, takes the new one and its indexes.
  void Refresh();

  const cdf::CDFTable table;
  ObjectIdMap objectIds;
  TableMetadata metadata;
  // Those of `metadata`.
  std::unique_ptr<CompressedIndexList> indexes;
  // Describes them; null until it is asked for.
  InterfacePtr<IndexSet> indexSet;
};

// Leaves a record of what is wrong with a table, and returns `code`.
HRESULT ReportCompressedError(HRESULT code, TextView table, const cdf::Error& error);

// Runs an operation of the table: here the exceptions of the reader and of the document end.
template <class Operation>
HRESULT CatchCompressedErrors(TextView table, const Operation& operation,
                              HRESULT whenDamaged = E_FAIL) {
  try {
    return XMLImplementation::CatchXmlException(operation);
  } catch (const cdf::Error& error) {
    return ReportCompressedError(whenDamaged, table, error);
  } catch (const std::bad_alloc&) {
    return E_OUTOFMEMORY;
  }
}

}  // namespace tabrinx
