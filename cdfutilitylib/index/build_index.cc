// The tree is written from the bottom up: the leaves straight from the sort, then each level from
// the first entries of the pages below it, until a level takes one page.

#include "cdfutilitylib/index/build_index.h"

#include <algorithm>
#include <string>
#include <type_traits>
#include <utility>

#include "cdfutilitylib/index/key_sort.h"
#include "cdfutilitylib/index/page.h"
#include "cdfutilitylib/index/page_9x0.h"
#include "platform/guarded.h"
#include "system/files/file.h"
#include "system/files/paths.h"

namespace tabrinx::cdf {
namespace {

// Each trial of a page is a whole encoding, so one that is nearly full is taken as it is.
constexpr double kWantedFill = 0.97;
constexpr double kLeastFill = 0.9;
constexpr size_t kFirstTrialCount = 1024;
// Bounds the memory, and what one page decodes to, where very long texts compress very well.
constexpr size_t kMaxWaitingTextUnits = size_t{4} << 20;

// The new file, which is deleted unless it has been committed.
class SideFile {
 public:
  SideFile(TextView path, TextView model) : m_path(path), m_file(m_path + u".new") {
    Check(m_file.OpenCompanion(model, FileAccess::kWrite, FileShare::kNone,
                               FileDisposition::kCreateAlways));
  }
  ~SideFile() {
    m_file.Close();
    if (!m_committed) Guarded([&] { return m_file.Delete() ? S_OK : E_FAIL; });
  }

  void WritePage(uint32_t number, std::vector<uint8_t> page) {
    if (page.size() > kIndexPageSize) ThrowError("an index page is too long");
    page.resize(kIndexPageSize);
    Check(m_file.WriteAt(int64_t{number} * int64_t{kIndexPageSize}, page));
  }

  // Contents and name must be on the disk before the table's document lists the index.
  void Commit() {
    Check(m_file.Flush());
    m_file.Close();
    m_committed = File::Replace(m_file.GetName(), m_path);
    if (!m_committed) throw WriteError(ResultFromFileError(File::MapLastError()));
    // Not every file system can do this, and a listed index whose file is missing costs no row.
    File::SyncFolder(Path(m_path).GetDirectory());
  }

 private:
  void Check(bool succeeded) const {
    if (!succeeded) throw WriteError(ResultFromFileError(m_file.GetErrorCode()));
  }

  std::u16string m_path;
  File m_file;
  bool m_committed = false;
};

template <class Number>
void CopyFirst(const std::vector<Number>& from, std::vector<Number>* to) {
  to->push_back(from[0]);
}
void CopyFirst(const Texts& from, Texts* to) { to->Append(from.At(0)); }

template <class Value>
void DropFirst(size_t count, std::vector<Value>* values) {
  values->erase(values->begin(), values->begin() + std::min(count, values->size()));
}

// The texts lie in the pool in the order of their entries.
void DropFirst(size_t count, Texts* texts) {
  DropFirst(count, &texts->entries);
  const size_t dropped = texts->entries.empty() ? texts->pool.size() : texts->entries[0].offset;
  DropFirst(dropped, &texts->pool);
  for (Texts::Entry& entry : texts->entries) entry.offset -= static_cast<uint32_t>(dropped);
}

// The entries of one level that wait for their page. Those of the leaves are fetched from the sort
// as they are needed, so that little is moved up after each page.
class WaitingEntries {
 public:
  WaitingEntries(IndexEntries entries, KeySort* more)
      : m_entries(std::move(entries)), m_more(more) {}

  const IndexEntries& Entries() const { return m_entries; }

  // How many of the `wanted` are there now; at least one, unless the level is at its end.
  size_t Fetch(size_t wanted) {
    while (m_more != nullptr && m_entries.Count() < wanted && TextUnits() < kMaxWaitingTextUnits) {
      if (!m_more->AppendNext(&m_entries)) m_more = nullptr;
    }
    return std::min(wanted, m_entries.Count());
  }

  // Drops the entries of a page, and gives the first to the level above.
  void PassOn(size_t count, uint32_t pageNumber, IndexEntries* above) {
    for (size_t field = 0; field < m_entries.keys.size(); ++field) {
      const auto passOn = [&]<class Values>(Values& values) {
        CopyFirst(values, &std::get<Values>(above->keys[field]));
        DropFirst(count, &values);
      };
      std::visit(passOn, m_entries.keys[field]);
    }
    CopyFirst(m_entries.records, &above->records);
    above->children.push_back(static_cast<int32_t>(pageNumber));
    DropFirst(count, &m_entries.records);
    DropFirst(count, &m_entries.children);
  }

 private:
  size_t TextUnits() const {
    size_t units = 0;
    for (const KeyColumn& column : m_entries.keys) {
      if (const auto* texts = std::get_if<Texts>(&column)) units += texts->pool.size();
    }
    return units;
  }

  IndexEntries m_entries;
  KeySort* m_more;
};

// Writes the pages of one index that has entries.
class IndexMaker {
 public:
  IndexMaker(const IndexLayout& layout, SideFile* file) : m_layout(layout), m_file(file) {
    if (layout.format9x0) {
      m_encoder = std::make_unique<KeyPageCompressor9x0>(layout.keyTypes[0]);
    } else {
      m_encoder = std::make_unique<ColumnPageEncoder>(layout);
    }
  }

  // Returns the number that the root has in the older form.
  uint32_t WriteTree(WaitingEntries waiting) {
    for (uint32_t level = 0; level <= kMaxIndexLevel; ++level) {
      IndexEntries above = WriteLevel(level, &waiting);
      if (above.Count() == 1) return above.children[0];
      waiting = WaitingEntries(std::move(above), nullptr);
    }
    ThrowError("the keys are too long for an index");
  }

 private:
  // Returns the entries of the level above.
  IndexEntries WriteLevel(uint32_t level, WaitingEntries* waiting) {
    IndexEntries above(m_layout);
    m_trialCount = kFirstTrialCount;
    while (waiting->Fetch(1) > 0) {
      std::vector<uint8_t> page;
      const size_t count = FitPage(level, waiting, &page);
      waiting->PassOn(count, m_nextPage, &above);
      const bool isRoot = above.Count() == 1 && waiting->Fetch(1) == 0;
      m_file->WritePage(isRoot && !m_layout.format9x0 ? 0 : m_nextPage, std::move(page));
      ++m_nextPage;
    }
    return above;
  }

  // Encodes the next page and returns its number of entries. Neighbouring pages are alike, so the
  // first trial, which follows from the page before, is most often the only one.
  size_t FitPage(uint32_t level, WaitingEntries* waiting, std::vector<uint8_t>* page) {
    size_t fitting = 0;
    size_t tooMany = kMaxPageEntries + 1;
    std::vector<uint8_t> trial;
    for (int trials = 1; fitting + 1 < tooMany; ++trials) {
      const size_t count = waiting->Fetch(std::clamp(m_trialCount, fitting + 1, tooMany - 1));
      if (count == fitting) break;
      m_encoder->Encode(waiting->Entries(), count, level, &trial);
      const double fill = static_cast<double>(trial.size()) / m_encoder->Capacity();
      m_trialCount = static_cast<size_t>(count * kWantedFill / fill);

      if (trial.size() > m_encoder->Capacity()) {
        tooMany = count;
      } else {
        fitting = count;
        page->swap(trial);
      }
      if (fitting == count && fill >= kLeastFill) {
        // What is left of the level may fit as well, which saves a page or even a level.
        const size_t limit = std::min(count + count / 8 + 2, tooMany);
        if (waiting->Fetch(limit) == limit) break;
        m_trialCount = limit;
      } else if (trials >= kTrialsByProportion) {
        m_trialCount = (fitting + tooMany) / 2;
      }
    }
    if (fitting == 0) ThrowError("a key is too long for an index");
    return fitting;
  }

  // Where the size does not grow with the count, halving takes over.
  static constexpr int kTrialsByProportion = 4;

  const IndexLayout& m_layout;
  SideFile* m_file;
  std::unique_ptr<PageEncoder> m_encoder;
  uint32_t m_nextPage = 1;
  size_t m_trialCount = kFirstTrialCount;
};

}  // namespace

void BuildIndex(TextView path, const IndexLayout& layout, TextView fieldName,
                const KeySource& nextBlock, TextView model) {
  CheckLayout(layout);
  KeySort sort(layout);
  while (const std::optional<KeyBlock> block = nextBlock()) sort.Add(*block);
  sort.Finish();

  SideFile file(path, model);
  WaitingEntries leaves(IndexEntries(layout), &sort);
  if (leaves.Fetch(1) == 0) {
    std::vector<uint8_t> page;
    ColumnPageEncoder(layout).Encode(leaves.Entries(), 0, 0, &page);
    file.WritePage(0, std::move(page));
  } else {
    const uint32_t root = IndexMaker(layout, &file).WriteTree(std::move(leaves));
    if (layout.format9x0) {
      file.WritePage(root + 1, MakeDirectory9x0(layout.keyTypes[0], fieldName, root));
      file.WritePage(0, MakeFileHeader9x0(root + 1));
    }
  }
  file.Commit();
}

}  // namespace tabrinx::cdf
