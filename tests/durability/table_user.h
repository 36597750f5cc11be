#pragma once

#include <map>
#include <string>
#include <vector>

#include "catalog/tables/catalog.h"

namespace tabrinx {

// One call of a script. A row is known by its key, which is its object id if it was there before
// the script began. All its values follow from key, version and size.
struct Step {
  enum Kind {
    kInsert,
    kInsertAtKey,  // under the object id `key`
    kUpdate,
    kDelete,
    kDeleteBySql,
    kTruncate,
    kCreateIndex,
    kDropIndex,
    kLoadOnlyOn,
    kLoadOnlyOff,
    kCreateTable,
    kQuery,
    kClose,  // the whole workspace; the next step opens it again
  };
  // The shape of a row of this version covers too many cells, and the spatial index refuses it.
  static constexpr int32_t kOversize = 999;

  Kind kind;
  int32_t key = 0;
  int32_t version = 0;
  int32_t blobSize = 0;  // 0 is NULL
};

// What the workspace should hold.
struct Model {
  void Apply(const Step& step);

  std::map<int32_t, std::string> rows;  // described, by key
  bool hasExtraIndex = false;
  bool hasExtraTable = false;
};

// A program that has the workspace and its table open, and uses them as the public API does.
class TableUser {
 public:
  static constexpr char16_t kTable[] = u"Roads";

  explicit TableUser(const Path& folder) : m_catalog(folder) {}

  // Makes the workspace. `gridSize` 0 leaves the choice to the first build of the spatial index.
  HRESULT Create(std::u16string_view keyword, double gridSize);
  HRESULT Open();
  Catalog& GetCatalog() { return m_catalog; }

  // A query that succeeds with another answer than the model's gives kWrongAnswer.
  static constexpr HRESULT kWrongAnswer = S_FALSE;
  HRESULT Run(const Step& step, const Model& model);
  // Runs the step and, if it succeeds, applies it to the model.
  bool Perform(const Step& step, Model* model);

  // Empty when rows, count and every index are as in the model; else what differs. Indexes that are
  // lost, and so give no answer, differ only with `needsIndexes`.
  std::string FindDifference(const Model& model, bool needsIndexes);

 private:
  HRESULT Write(const Step& step);
  HRESULT Query(const Model& model);
  InterfacePtr<IIndex> FindExtraIndex();
  std::string CompareIndexesWithScan(bool needsIndexes);

  Catalog m_catalog;
  Datafile* m_table = nullptr;
};

}  // namespace tabrinx
