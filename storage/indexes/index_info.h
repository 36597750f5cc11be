#pragma once

#include <cstdint>
#include <functional>
#include <span>
#include <string>
#include <vector>

#include "schema/fid_set.h"
#include "storage/btree/index_condition.h"
#include "storage/btree/mt_index.h"
#include "storage/indexes/indexed_table.h"

namespace tabrinx {

// What the indexes have found out about one WHERE condition so far.
class IndexAnswer {
 public:
  // Gives rows to the receiver. S_OK says that they are exactly those asked for, S_FALSE that
  // there may be others among them.
  using Search = std::function<HRESULT(const MTReceiver&)>;

  // A search that finds more than `limit` rows is given up, and its sub-clauses are left to the row
  // filter. Once there are candidates, the limit is what testing them would cost.
  explicit IndexAnswer(int64_t limit) : m_limit(limit) {}

  // Keeps only the rows that `search` finds for `clauses`.
  HRESULT Narrow(std::span<SqlSubClause* const> clauses, const Search& search);
  // Whether there were searches, and all of them were given up.
  bool NeedsHigherLimit() const { return m_hasGivenUp && m_objectIds == nullptr; }
  // Gives the rows, or null when nothing narrowed them, and marks the satisfied sub-clauses. Until
  // then the condition is untouched, so an answer can be dropped at any point.
  HRESULT HandOut(IFIDSet** objectIds);

 private:
  int64_t m_limit;
  bool m_hasGivenUp = false;
  InterfacePtr<IFIDSet> m_objectIds;
  std::vector<SqlSubClause*> m_satisfied;
};

// Has `ask` put the question to every index, and hands the answer out. A first round has a low
// limit, so that a narrow search spares the wide ones in any order.
HRESULT AskIndexesInRounds(const std::function<HRESULT(IndexAnswer*)>& ask, IFIDSet** objectIds);

// Adds an id that an index has delivered; E_UNEXPECTED for a number that is none.
HRESULT AddObjectId(uint32_t id, FIDSet* objectIds);

// The descriptor of an index, or of one key field of it: what the IndexManager, which owns it, does
// the work through. It is bound to field positions for life. Any operation may answer
// kErrIndexNotFound: the index is lost and has to be built again. The operations as they stand here
// are those of an index without a file.
class IndexInfo {
 public:
  IndexInfo(const IndexInfo&) = delete;
  IndexInfo& operator=(const IndexInfo&) = delete;
  virtual ~IndexInfo() = default;

  // The positions of the key fields.
  std::span<const int32_t> GetFieldIndexes() const { return m_fields; }
  virtual bool HasFile() const { return false; }

  // Opens the file for writing, to learn whether it is lost.
  virtual HRESULT Open() { return S_OK; }
  // Waits for what was committed to reach the disk, and drops what was not.
  virtual HRESULT Close() { return S_OK; }
  virtual void Refresh() {}
  // Success means that nobody accepts the file until Commit, or, for a lost index, until a build.
  virtual HRESULT BeginChanges() { return S_OK; }
  virtual HRESULT Commit() { return S_OK; }
  // Makes the index lost.
  virtual HRESULT Abandon() { return S_OK; }
  // S_FALSE when there is none.
  virtual HRESULT DeleteFile() { return S_FALSE; }

  // A failure other than kErrIndexNotFound changes nothing.
  virtual HRESULT InsertRowKeys(int32_t /*objectId*/, const RowKeys&) { return S_OK; }
  virtual HRESULT DeleteRowKeys(int32_t /*objectId*/, const RowKeys&) { return S_OK; }
  virtual HRESULT UpdateRowKeys(int32_t /*objectId*/, const RowKeys& /*oldKeys*/,
                                const RowKeys& /*newKeys*/) {
    return S_OK;
  }

  // A build is CreateFile, InsertRowKeys for every row, and FinishBuild; Close gives it up. A new
  // file gets the rights of the row file. S_FALSE says that a power cut could bring back the old
  // one.
  virtual HRESULT CreateFile() { return S_OK; }
  virtual HRESULT FinishBuild(int /*rowFile*/) { return S_OK; }

  virtual HRESULT Search(SqlNodeWhere&, IndexAnswer*) { return E_NOTIMPL; }
  // May succeed without a set.
  virtual HRESULT SearchEnvelope(const WKSEnvelope&, IFIDSet**) { return E_NOTIMPL; }
  // VT_NULL when there are no keys.
  virtual HRESULT GetMinValue(Variant*) { return E_NOTIMPL; }
  virtual HRESULT GetMaxValue(Variant*) { return E_NOTIMPL; }
  // S_FALSE unless there is a key for each of the table's rows.
  virtual HRESULT CountEachKey(int32_t /*rowCount*/, std::vector<MTKeyCount>*) { return E_NOTIMPL; }

  virtual bool NeedsGridSizes() const { return false; }
  // Has the next build choose new grid sizes.
  virtual void ResetGridSizes() {}

 protected:
  explicit IndexInfo(std::vector<int32_t> fields) : m_fields(std::move(fields)) {}

 private:
  const std::vector<int32_t> m_fields;
};

// A descriptor whose keys lie in a B-tree file.
class TreeIndexInfo : public IndexInfo {
 public:
  bool HasFile() const override { return true; }
  HRESULT Open() override { return Read(m_index.Open()); }
  HRESULT Close() override;
  void Refresh() override { m_index.Refresh(); }
  HRESULT BeginChanges() override;
  HRESULT Commit() override { return m_index.Commit(); }
  HRESULT Abandon() override { return m_index.Abandon(); }
  HRESULT DeleteFile() override;
  HRESULT CreateFile() override { return m_index.PrepareBuild(); }
  HRESULT FinishBuild(int rowFile) override {
    return m_index.FinishBuild(/*mergeExisting=*/false, rowFile);
  }

 protected:
  TreeIndexInfo(std::vector<int32_t> fields, std::u16string_view path, const MTKeyFormat& format)
      : IndexInfo(std::move(fields)), m_index(path, format) {}

  // The descriptor's answer for what the tree answered to a reading or a changing operation.
  static HRESULT Read(HRESULT result);
  HRESULT Changed(HRESULT result);

  MTIndexNG m_index;
};

// The value of a key field; null for NULL.
inline const VARIANT* KeyValue(const RowKeys& keys, int32_t field) {
  const VARIANT* value = keys.values[field];
  return value == nullptr || value->vt == VT_NULL || value->vt == VT_EMPTY ? nullptr : value;
}

}  // namespace tabrinx
