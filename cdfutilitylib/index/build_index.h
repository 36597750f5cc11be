// Makes the index files of compressed tables. Runs on the caller's thread and takes no lock.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <vector>

#include "cdfutilitylib/format/column.h"
#include "cdfutilitylib/format/error.h"
#include "cdfutilitylib/index/keys.h"
#include "platform/hresult.h"
#include "platform/unicode.h"

namespace tabrinx::cdf {

// The key fields of one block, in key order and as their decoders give them. Numbers are
// converted to the key's type; a GlobalID comes as a GUID or as text.
struct KeyBlock {
  int32_t firstRecord = 0;
  std::vector<std::shared_ptr<const Column>> columns;
};

// Gives the blocks of the table one by one, then nothing. What it throws ends the build.
using KeySource = std::function<std::optional<KeyBlock>()>;

// The index file or a temporary file of the sort could not be written.
class WriteError : public Error {
 public:
  explicit WriteError(HRESULT result) : Error("the index cannot be written"), m_result(result) {}
  HRESULT Result() const { return m_result; }

 private:
  HRESULT m_result;
};

// Writes the index of all records that have no null in a key field; if there are none, an empty
// one. `fieldName` is that of the first key field, which only the older form stores.
//
// The file is written as `path` + ".new", brought to the disk, and then takes the place of `path`
// in one step, even if somebody has that open. It gets the rights of `model`, the descriptor of a
// file of the table. The caller holds the table's write lock.
//
// Throws WriteError, or Error for a layout that CheckLayout refuses, a column of the wrong kind, a
// number beyond its key type, and texts too long for a page. Then no new file is left.
void BuildIndex(TextView path, const IndexLayout& layout, TextView fieldName,
                const KeySource& nextBlock, int model = -1);

}  // namespace tabrinx::cdf
