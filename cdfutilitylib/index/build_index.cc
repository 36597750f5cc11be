// The tree is written from the bottom up: the leaves, then each level from the first entries of the
// pages below it, until a level takes one page. Every level comes from a sort, which bounds the
// memory.

#include "cdfutilitylib/index/build_index.h"

#include <algorithm>
#include <cmath>
#include <string>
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
// Bounds the memory where very long texts compress very well.
constexpr size_t kMaxWaitingTextUnits = size_t{4} << 20;

// The new file, which is deleted unless it has been committed.
class SideFile {
 public:
  SideFile(TextView path, int model) : m_path(path), m_file(m_path + u".new") {
    Check(m_file.CreateCompanion(model));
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

// The entries of one level that wait for their page. They are fetched from the sort as they are
// needed, so that little is moved up after each page.
class WaitingEntries {
 public:
  WaitingEntries(const IndexLayout& layout, KeySort* more) : m_entries(layout), m_more(more) {}

  const IndexEntries& Entries() const { return m_entries; }

  // How many of the `wanted` are there now, and can be read again from one page; at least one,
  // unless the level is at its end.
  size_t Fetch(size_t wanted) {
    while (m_more != nullptr && m_entries.Count() < wanted && TextUnits() < kMaxWaitingTextUnits) {
      if (!m_more->AppendNext(&m_entries)) m_more = nullptr;
    }
    return std::min(wanted, CountWithin(kMaxPageText));
  }

  // Drops the entries of a page, and gives the first to the level above.
  void PassOn(size_t count, uint32_t pageNumber, KeySort* above) {
    above->AddFirst(m_entries, static_cast<int32_t>(pageNumber));
    for (KeyColumn& column : m_entries.keys) {
      std::visit([&](auto& values) { DropFirst(count, &values); }, column);
    }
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

  // How many entries come before the one whose text passes that many bytes of UTF-8.
  size_t CountWithin(size_t textBytes) const {
    constexpr size_t kMostBytesForUnit = 3;
    if (TextUnits() * kMostBytesForUnit <= textBytes) return m_entries.Count();
    for (size_t entry = 0; entry < m_entries.Count(); ++entry) {
      for (const KeyColumn& column : m_entries.keys) {
        const auto* texts = std::get_if<Texts>(&column);
        const size_t bytes = texts != nullptr ? Utf8Length(texts->TextAt(entry)) : 0;
        if (bytes <= textBytes) {
          textBytes -= bytes;
          continue;
        }
        if (entry == 0) ThrowError("a text is too long for an index");
        return entry;
      }
    }
    return m_entries.Count();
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
  uint32_t WriteTree(std::unique_ptr<KeySort> entries) {
    for (uint32_t level = 0;; ++level) {
      auto above = std::make_unique<KeySort>(m_layout, KeySort::Level::kInner);
      WriteLevel(level, entries.get(), above.get());
      if (above->Count() == 1) return m_nextPage - 1;
      above->Finish();
      entries = std::move(above);
    }
  }

 private:
  // Gives `above` the entries of the next level.
  void WriteLevel(uint32_t level, KeySort* entries, KeySort* above) {
    WaitingEntries waiting(m_layout, entries);
    m_trialCount = kFirstTrialCount;
    while (waiting.Fetch(1) > 0) {
      std::vector<uint8_t> page;
      const size_t count = FitPage(level, &waiting, &page);
      waiting.PassOn(count, m_nextPage, above);
      const bool isRoot = above->Count() == 1 && waiting.Fetch(1) == 0;
      m_file->WritePage(isRoot && !m_layout.format9x0 ? 0 : m_nextPage, std::move(page));
      ++m_nextPage;
      if (!CanEndInOnePage(level, entries->Count(), above->Count())) {
        ThrowError("the keys are too long for an index");
      }
    }
  }

  // Whether the levels that are left can bring so many pages down to one, should each take as many
  // entries to a page as this one, and some more. Asked after each page, so that hopeless keys are
  // refused before much has been written.
  static bool CanEndInOnePage(uint32_t level, int64_t entries, int64_t pages) {
    constexpr double kAllowance = 4;
    if (pages == 1) return true;
    if (level == kMaxIndexLevel) return false;
    const double entriesOnPage = static_cast<double>(entries) / static_cast<double>(pages);
    const double pagesAbove = std::pow(entriesOnPage, kMaxIndexLevel - level);
    return static_cast<double>(pages) <= kAllowance * pagesAbove;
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
                const KeySource& nextBlock, int model) {
  CheckLayout(layout);
  auto leaves = std::make_unique<KeySort>(layout, KeySort::Level::kLeaves);
  while (const std::optional<KeyBlock> block = nextBlock()) leaves->Add(*block);
  leaves->Finish();

  SideFile file(path, model);
  if (leaves->Count() == 0) {
    std::vector<uint8_t> page;
    ColumnPageEncoder(layout).Encode(IndexEntries(layout), 0, 0, &page);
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
