// The B-tree of an index. In names, "MT" marks the tree and its parts, and "NG" the tree itself and
// the indexes that use it (MTreeNG, GridIndexNG).

#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <span>
#include <string_view>
#include <vector>

#include "platform/guarded.h"
#include "storage/btree/index_condition.h"
#include "storage/btree/key.h"
#include "storage/btree/page_file.h"

namespace tabrinx {

class MTLoader;

// Takes the object ids that a search finds, in the order of their keys. A failure ends the search;
// kEnoughKeys ends the range of keys that it is in, and is no failure of it.
using MTReceiver = std::function<HRESULT(uint32_t objectId)>;
constexpr HRESULT kEnoughKeys = 2;

// One of the different keys of a tree of integers.
struct MTKeyCount {
  int32_t key;
  uint32_t entries;
  uint32_t lowestObjectId;
};

// A set of (key, object id) pairs in a B+-tree file. A full node gives entries to its right
// brother before two nodes become three; every node but the last of its level is half full or more.
//
// Operations open the file when they need it, and only a build creates it. Changes reach the file
// for good with Commit; until then it is refused by everybody else, and by this object too once an
// operation has failed or the tree was closed or refreshed. Owned by one index descriptor and used
// on its thread.
class MTIndexNG {
 public:
  MTIndexNG(std::u16string_view path, const MTKeyFormat& format, const MTPageOptions& options = {});
  ~MTIndexNG();

  const MTKeyFormat& GetKeyFormat() const { return m_format; }
  const std::u16string& GetPath() const { return m_pages.GetPath(); }

  // Opens the file for writing now, with the answers of MTPageFile::Open.
  HRESULT Open() { return m_pages.Open(FileAccess::kReadWrite); }
  // Marks the file as unfinished. Inserting and deleting do so too.
  HRESULT BeginChanges();
  HRESULT Commit();
  // Waits until the committed changes are on the disk.
  HRESULT Sync() {
    return Guarded([&] { return m_pages.Sync(); });
  }
  // Forgets all that another process may have changed.
  void Refresh() { m_pages.Refresh(); }
  // Writes nothing, and ends load mode.
  void Close();
  // Sees to it that nobody accepts the file until it has been built again. Destructors come here.
  HRESULT Abandon() {
    return Guarded([&] { return m_pages.Abandon(); });
  }

  // S_FALSE when the pair is there already.
  HRESULT InsertKey(const MTKey& key, uint32_t objectId);
  // S_OK also when the pair is not there.
  HRESULT DeleteKey(const MTKey& key, uint32_t objectId, bool* wasPresent = nullptr);

  // Enters load mode, in which InsertKey only collects pairs and everything else is refused.
  HRESULT PrepareBuild();
  bool IsLoading() const { return m_loader != nullptr; }
  // Writes the collected pairs, with `mergeExisting` also those of the present file, to a new file
  // and puts that in its place. Load mode ends; after a failure the old file is as it was. The new
  // one gets the rights of `model`, the descriptor of the table's row file. S_FALSE as from
  // SyncName.
  HRESULT FinishBuild(bool mergeExisting = false, int model = -1);

  // Whether Search has an answer, for keys other than mtTypeInt64.
  bool CanSearch(SqlSearchOperator relation, std::span<const Variant> values) const;
  // Finds the keys that stand in `relation` to the values; numbers within `tolerance` are equal,
  // and NaN is never found. S_FALSE when the answer may hold more than that: for truncated keys and
  // for LIKE. E_FAIL unless CanSearch. The relation may be an interval.
  HRESULT Search(SqlSearchOperator relation, std::span<const Variant> values, double tolerance,
                 const MTReceiver& receiver);
  // Finds the mtTypeInt64 keys from `low` to `high`, both included, and tells the next higher key.
  HRESULT SearchRange(int64_t low, int64_t high, const MTReceiver& receiver,
                      std::optional<int64_t>* nextKey = nullptr);
  HRESULT GetKeyCount(uint32_t* count);
  // The different keys of a tree of mtTypeShort or mtTypeLong, in ascending order. S_FALSE, without
  // a walk, unless the tree has `expectedEntries`.
  HRESULT CountEachKey(uint32_t expectedEntries, std::vector<MTKeyCount>* counts);
  // S_FALSE for an empty tree, E_FAIL for truncated keys.
  HRESULT GetMinValue(Variant* value) { return GetEndValue(false, value); }
  HRESULT GetMaxValue(Variant* value) { return GetEndValue(true, value); }

  // Checks the whole tree and the free nodes, and writes what is wrong to the debug output.
  bool Validate();
  // While on, every insertion and deletion adds a line to the file "<index file>.trace".
  void SetTrace(bool on) { m_tracing = on; }
  // Repeats the operations of a trace file.
  HRESULT ReplayTrace(std::u16string_view path);

 private:
  // Runs `operation` on the open file. A failure may have left the cached pages in any state, so it
  // closes the file.
  template <class Operation>
  HRESULT WithFile(FileAccess access, Operation operation) {
    if (m_loader != nullptr) return E_UNEXPECTED;
    RETURN_IF_FAILED(m_pages.Open(access));
    struct CloseOnFailure {
      ~CloseOnFailure() {
        if (FAILED(result)) pages.Close();
      }
      MTPageFile& pages;
      HRESULT result = E_OUTOFMEMORY;  // what an exception means
    } outcome{m_pages};
    return outcome.result = operation();
  }

  HRESULT GetEndValue(bool highest, Variant* value);
  void Trace(char operation, const MTKey& key, uint32_t objectId);
  HRESULT ReplayLine(std::string_view line);

  const MTKeyFormat m_format;
  const MTPageOptions m_options;
  MTPageFile m_pages;
  std::unique_ptr<MTLoader> m_loader;  // in load mode
  bool m_tracing = false;
  File m_traceFile;
};

}  // namespace tabrinx
