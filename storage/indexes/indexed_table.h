#pragma once

#include <cstdint>
#include <functional>
#include <span>

#include "platform/automation.h"
#include "platform/hresult.h"
#include "system/planar/wks_envelope.h"

namespace tabrinx {

struct IFields;
struct ISpatialReference;

// The key values of one row, borrowed for the length of a call. They must be the values as a read
// of the stored row returns them, or the keys of an insert are not those of the later delete.
struct RowKeys {
  // One entry for each field of the table, in the field's own value type. Only the entries of
  // indexed fields other than the shape and object-id fields are read; null stands for NULL.
  std::span<const VARIANT* const> values;
  // The envelope of the stored shape; empty for a row without one.
  WKSEnvelope envelope;
};

// What the indexes need of the table that they index. The table outlives them, and is open
// whenever it calls them.
class IndexedTable {
 public:
  using RowKeysVisitor = std::function<HRESULT(int32_t objectId, const RowKeys& keys)>;

  virtual ~IndexedTable() = default;

  // The table's own field set and spatial reference (null without geometry); no reference added.
  virtual IFields* TableFields() = 0;
  virtual ISpatialReference* TableSpatialReference() = 0;
  virtual WKSEnvelope TableExtent() = 0;
  virtual int32_t CatalogVersion() = 0;
  // Then it has no files whose names are in another case, and the folder need not be searched.
  virtual bool IsBeingCreated() { return false; }

  // Its files get the rights of this one. -1 keeps them private.
  virtual int RowFileDescriptor() { return -1; }

  // True under the write lock and while the table is being created. Otherwise the indexes write,
  // build and delete nothing.
  virtual bool MayWrite() = 0;
  // False while nothing would tell after a power cut that the indexes are older than the rows. All
  // of them are lost then, and stay so.
  virtual bool KeepsIndexes() { return true; }
  // Due before an index is built outside a change of the table, as for a query: it tells other
  // processes that their caches are out of date. After a failure nothing may be written.
  virtual HRESULT AnnounceChange() = 0;
  // Stores the table header now: the grid sizes of the shape field's definition were changed.
  virtual HRESULT SaveGridSizes() = 0;

  // Visits every row with the keys of `fields` (positions; the envelope when the shape field is
  // among them). Stops at the first failure, of a read or of `visit`, and returns it. May be called
  // from within any operation of the IndexManager, so it must not use the buffers of a row write.
  virtual HRESULT ScanRowKeys(std::span<const int32_t> fields, const RowKeysVisitor& visit) = 0;

  // The lowest object id at or above `from` (at least 1) that has a row; S_FALSE when there is
  // none.
  virtual HRESULT FindObjectId(int32_t from, int32_t* objectId) = 0;
  // The highest object id that has a row, 0 when there is none. In a table that is open for
  // writing, the deleted ids above it become free for new rows.
  virtual HRESULT TrimToLastObjectId(int32_t* objectId) = 0;
};

}  // namespace tabrinx
