#pragma once

#include <cstdint>
#include <functional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "platform/automation.h"
#include "platform/hresult.h"
#include "storage/indexes/definitions.h"
#include "storage/indexes/indexed_table.h"
#include "system/objects/interface_ptr.h"

namespace tabrinx {

struct IFIDSet;
struct IIndex;
struct IIndexes;
class Index;
class IndexAnswer;
class IndexInfo;
class SqlNodeWhere;
struct MTKeyCount;
struct TableIndex;

// The indexes of one table: their definitions, their files, and the keys of every row. Owned by
// the table and used on its thread.
//
// The table's share of the write protocol:
//  - RefreshIndexes after a lock is taken (and after it has refreshed its own header);
//  - BeginRowChanges before it touches its files for an insert, update, delete or truncation;
//  - InsertRowKeys, DeleteRowKeys or UpdateRowKeys after the row has been changed;
//  - FlushIndexes before the write lock is given back.
// From BeginRowChanges to FlushIndexes every index file carries a mark that all readers refuse. An
// index that is marked, damaged or missing is "lost": it answers no search, and the next holder of
// the write lock builds it again from the rows. So no failure of an index costs a row.
class IndexManager {
 public:
  // Reads the definitions that lie beside the row file; opens no index file and writes nothing.
  IndexManager(IndexedTable* table, std::u16string_view rowFilePath);
  IndexManager(const IndexManager&) = delete;
  IndexManager& operator=(const IndexManager&) = delete;
  // Writes nothing.
  ~IndexManager();

  // The current definitions. Ask each time: the set is replaced whenever the definitions change.
  HRESULT GetIndexSet(IIndexes** indexes) const;
  // False when there is no index but that of the object ids, or the table keeps none.
  bool HasIndexes() const;
  bool IsFieldIndexed(int32_t field) const;
  // -1 without a spatial index, 1 for the older grid, 2 for the current one.
  int32_t GetSpatialIndexKind() const;

  // --- Locks -------------------------------------------------------------------------------------

  // Drops all that another process may have changed, and reads the definitions again when their
  // file, or the table's field set object, is no longer the same.
  HRESULT RefreshIndexes();
  // Reads the definitions again if that has failed. Until it succeeds, HasIndexes and
  // IsFieldIndexed may deny indexes that exist.
  HRESULT RequireDefinitions();
  // Builds the lost indexes, if the table keeps any, and marks all. Costs nothing after the first
  // call under a lock. After a failure the rows must not be changed.
  HRESULT BeginRowChanges();
  // Marks the files that were built since then. Due before a change of a row is taken back.
  HRESULT MarkFiles();
  // Makes every index lost, for a row that is other than its keys say.
  HRESULT AbandonIndexes();
  // Writes the changed pages and takes the marks away. An index for which that fails is lost.
  HRESULT FlushIndexes();
  // Closes the files; flushes first if the table may still write.
  HRESULT CloseIndexes();

  // --- Rows --------------------------------------------------------------------------------------

  // After a failure no index holds the row's keys, and the table must take the row back.
  HRESULT InsertRowKeys(int32_t objectId, const RowKeys& keys);
  // E_UNEXPECTED in load-only mode. The row stays deleted whatever the answer.
  HRESULT DeleteRowKeys(int32_t objectId, const RowKeys& keys);
  // Both sets of keys cover every indexed field, changed or not. After a failure the indexes hold
  // the old keys, and the table must put the old row back.
  HRESULT UpdateRowKeys(int32_t objectId, const RowKeys& oldKeys, const RowKeys& newKeys);
  // Load-only mode refuses to change a key that has a value, with E_UNEXPECTED. Due before the row
  // is touched: a kill or a power cut would keep what was written until it is taken back.
  HRESULT CheckUpdate(const RowKeys& oldKeys, const RowKeys& newKeys) const;
  // Builds every index from the rows, as after all of them have gone.
  HRESULT TruncateIndexes();

  // --- Searches ----------------------------------------------------------------------------------

  // The rows that can satisfy `where`, or no set when no index helps. Comparisons that an index
  // answered exactly are marked as resolved.
  HRESULT SearchAttributeIndexes(SqlNodeWhere* where, IFIDSet** objectIds);
  // A superset of the rows whose envelopes meet `envelope`. No set, with S_OK or E_FAIL, means that
  // no index helps and all rows must be tested.
  HRESULT SearchSpatialIndex(const WKSEnvelope& envelope, IFIDSet** objectIds);
  HRESULT SearchIndexRange() { return E_NOTIMPL; }
  // The smallest and largest key of the index over `keyText` (a field name, or LOWER(name));
  // VT_NULL when it has no keys. E_FAIL when there is no such index or it cannot tell.
  HRESULT GetMinimumValue(std::u16string_view keyText, VARIANT* value);
  HRESULT GetMaximumValue(std::u16string_view keyText, VARIANT* value);
  // The values of an integer field, each with its number of rows. Anything but S_OK when no index
  // can tell, as when there are rows with NULL.
  HRESULT CountEachValue(std::u16string_view keyText, int32_t rowCount,
                         std::vector<MTKeyCount>* counts);

  // --- Definitions: all of these need the write lock ---------------------------------------------

  // Gives `index` a free name and the table's own field objects, and fills it from the rows.
  HRESULT CreateIndex(IIndex* index);
  // Removes the index that has the name of `index`.
  HRESULT DeleteIndex(IIndex* index);
  // While the mode is on, no keys are kept and changed rows leave the indexes lost; switching it
  // off builds every index. Switching it on gives a table with shapes a spatial index if it has
  // none. After a failure the mode is as it was.
  HRESULT SetLoadOnlyMode(bool on);
  bool IsLoadOnlyMode() const { return m_loadOnly; }
  HRESULT BuildSpatialIndexIfNoGrid();

  // Drops the definitions that fit no fields of the table. Due before a field name comes into use:
  // an index of an earlier field of that name would come back, though nobody has kept it up.
  HRESULT OnFieldAdded();
  // Defines the field's indexes under both names, so that they count whichever the table header
  // has after a kill. OnFieldDeleted of the old name is due afterwards.
  HRESULT PrepareRename(std::u16string_view oldName, std::u16string_view newName);
  // To be called after the table's field set was changed and its header saved.
  HRESULT OnFieldDeleted(std::u16string_view name);
  // After a field was renamed or, with two equal names, altered.
  HRESULT RebindFields(std::u16string_view oldName, std::u16string_view newName);

  // Around `store`, which gives the table other grid sizes or another spatial reference. Either
  // moves the cells of the spatial index, so that is built again.
  HRESULT ChangeGrid(const std::function<HRESULT()>& store);

  bool NeedsUpgrade() const;
  // Builds every index again, in its current kind.
  HRESULT UpgradeIndexes();
  // Writes the definition file even for a catalogue so old that it has none.
  HRESULT RewriteDefinitions();

 private:
  using Descriptors = std::span<IndexInfo* const>;
  // What a build does about a shape that is too large for the grid sizes that it was given.
  enum class Oversize { kRefuse, kChooseNewGrid };

  // Definitions (index_manager.cc).
  HRESULT ReadDefinitions();
  HRESULT WriteDefinitions(std::span<const IndexDefinition> definitions, bool force = false);
  std::vector<IndexDefinition> BoundDefinitions() const;
  // Makes the indexes anew; definitions that do not fit the table's fields are left out.
  void Bind(std::span<const IndexDefinition> definitions);
  HRESULT MakeIndex(const IndexDefinition& definition, TableIndex* made) const;
  // Brings the members that follow from m_indexes up to date.
  void OnIndexesChanged();
  // The same after the definitions have been stored.
  void FollowDefinitions();
  const TableIndex* FindSpatialIndex() const;

  // Builds (build.cc).
  HRESULT AddIndex(const IndexDefinition& definition);
  HRESULT AdoptGridSizes(const Index& index);
  HRESULT AddMissingSpatialIndex();
  // Fills the descriptors from the rows. One for which that fails is lost, and has no file.
  HRESULT BuildIndexKeys(Descriptors descriptors, Oversize oversize = Oversize::kChooseNewGrid);
  HRESULT FeedRows(Descriptors descriptors);
  HRESULT RebuildIndex(IndexInfo* descriptor) { return BuildIndexKeys({&descriptor, 1}); }
  void BuildLostIndexes();
  bool MayBuild() const { return !m_loadOnly && m_table->KeepsIndexes() && m_table->MayWrite(); }

  // Searches (queries.cc).
  // Calls `ask`, and once more after a build if the index is lost and may be built.
  template <class Ask>
  HRESULT AskIndex(IndexInfo* descriptor, Ask ask, HRESULT* buildResult = nullptr);
  HRESULT AskAllIndexes(SqlNodeWhere& where, IndexAnswer* answer);
  // Asks the indexes over `keyText` until one succeeds.
  template <class Ask>
  HRESULT AskIndexesOver(std::u16string_view keyText, Ask ask);

  // Changes of the fields (schema_changes.cc).
  HRESULT ReplaceDefinitions(std::span<const IndexDefinition> definitions);
  HRESULT ReplaceOrBind(std::span<const IndexDefinition> definitions);

  IndexedTable* const m_table;
  const std::u16string m_definitionPath;

  // The definition file as it was last read or written, and the field set that it was bound to.
  std::vector<uint8_t> m_storedDefinitions;
  InterfacePtr<IFields> m_boundFields;
  // While it is a failure, there may be indexes that this object does not know.
  HRESULT m_readResult = S_OK;
  // False while m_indexes is being changed, and so after memory has run out in the middle of that.
  bool m_isBound = false;

  std::vector<TableIndex> m_indexes;
  std::vector<IndexInfo*> m_descriptors;  // those of all indexes, in order
  std::vector<bool> m_fieldIsIndexed;
  InterfacePtr<IIndexes> m_indexSet;

  bool m_loadOnly = false;
  bool m_changesBegun = false;  // Holds until FlushIndexes.
  // Holds until FlushIndexes, or until a build makes a file without a mark.
  bool m_allFilesMarked = false;
  bool m_buildFailed = false;  // Holds until FlushIndexes.
  // A power cut could bring back an index, or a definition, that has been replaced or deleted. So
  // CloseIndexes waits for the folder once more.
  bool m_hasUnsyncedName = false;
};

}  // namespace tabrinx
