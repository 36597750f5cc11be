#pragma once

#include <map>
#include <set>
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
    kAddField,     // the field number `key` of kExtraFields
    kDeleteField,  // the field number `key` of kExtraFields
    kRenameField,  // the blob field, to "B" for the key 0 and else to "C"
    kIndexField,   // the first of kExtraFields
    kCompact,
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

// The fields that steps add behind those that every row has. A row that is written while one is
// there gets a value in it. The first two take spare bits of the null mask; the third has rows
// copied.
inline constexpr struct {
  const char16_t* name;
  qarvFieldType type;
} kExtraFields[] = {
    {u"X", qarvFieldTypeInteger}, {u"Y", qarvFieldTypeBlob}, {u"Z", qarvFieldTypeGlobalID}};

// Rows by key, each as a text that has a '|' behind every value.
using DescribedRows = std::map<int32_t, std::string>;

// What the workspace should hold.
struct Model {
  void Apply(const Step& step);

  DescribedRows Rows() const;

  std::map<int32_t, Step> rows;  // the step that last wrote each
  // By the number of each extra field that is there: the keys of the rows that have a value in it.
  std::map<int32_t, std::set<int32_t>> extraFields;
  bool isBlobRenamed = false;
  bool hasExtraIndex = false;
  bool hasExtraTable = false;
};

// A program that has the workspace and its table open, and uses them as the public API does.
class TableUser {
 public:
  static constexpr char16_t kTable[] = u"Roads";

  explicit TableUser(const Path& folder) : m_catalog(folder) {}

  // Makes the workspace. `gridSize` 0 leaves the choice to the first build of the spatial index.
  // The table gets `moreFields` fields of integers behind the others.
  HRESULT Create(std::u16string_view keyword, double gridSize, int32_t moreFields = 0);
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
  // Empty when the rows, their count and the indexes are as in `wanted`; else what differs.
  std::string FindDifference(const DescribedRows& wanted, bool needsIndexes);
  HRESULT ReadRows(DescribedRows* rows);
  // Compacts the table. Empty when that succeeds and leaves no file that is of no use.
  std::string FindLeftovers();

 private:
  HRESULT Write(const Step& step);
  HRESULT Query(const Model& model);
  InterfacePtr<IIndex> FindExtraIndex();
  std::string CompareIndexesWithScan(bool needsIndexes);

  Catalog m_catalog;
  Datafile* m_table = nullptr;
};

}  // namespace tabrinx
