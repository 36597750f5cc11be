// What a power cut could leave of a folder: follows the recorded calls of a program, and writes
// images of the disk as the next start of the system might find it.
#pragma once

#include <cstdint>
#include <filesystem>
#include <map>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "tests/durability/system_faults.h"

namespace tabrinx {

class SimulatedDisk {
 public:
  // Everything that `folder` holds now is on the disk.
  explicit SimulatedDisk(const std::filesystem::path& folder);

  // Calls that concern other folders are passed over.
  void Apply(const DiskCall& call);

  // Writes into `target`, an empty folder, what has been synced, and of everything else what `seed`
  // chooses: pages as they are, were or were in between, sizes, and names. Pages that have never
  // reached the disk are holes. A seed makes the same choice for the same calls; with 0 everything
  // has reached the disk.
  void WriteImage(const std::filesystem::path& target, uint32_t seed) const;

  // An image in which one page fares unlike all others.
  struct PageImage {
    enum Fate { kMissing, kAlone, kOutdated };  // the last lacks only the last write to the page

    std::string name;
    int64_t page;
    Fate fate;
    bool hasOldSize;
  };
  // For each page that was written since the last wait for the disk.
  std::vector<PageImage> ListPageImages() const;
  void WriteImage(const std::filesystem::path& target, const PageImage& image) const;

  // Bytes that an earlier cut has left behind the end of a file. They show when the disk gets a
  // greater size of the file and not its page.
  void PutBehindEnd(const std::string& name, std::string_view bytes);

 private:
  struct Contents {
    int64_t size = 0;
    std::map<int64_t, std::string> pages;  // by number; one that is not there is a hole

    void Truncate(int64_t newSize);
    // Writes those pages for which `reachesDisk(page)` holds; kSizeOnly asks for growth without
    // any.
    template <class Predicate>
    void Write(const DiskCall& write, Predicate reachesDisk);
    void Save(const std::filesystem::path& path) const;
  };
  struct File {
    Contents synced;
    std::vector<DiskCall> writes;  // since then
    size_t writesBeforeWait = 0;   // those of them that came before the last wait for any file

    void Sync();
  };
  using Names = std::map<std::string, std::shared_ptr<File>>;
  // One step for the disk: `removed` goes and `added` leads to the file. Either may be empty.
  struct NameChange {
    std::string removed;
    std::string added;
    std::shared_ptr<File> file;

    void Apply(Names* names) const;
  };
  enum class Fate { kOld, kNew, kMixed };
  class Chance;

  void ChangeName(NameChange change);
  Names ChooseNames(const Chance& chance) const;
  static Contents ChooseContents(const std::string& name, const File& file, const Chance& chance,
                                 Fate fate);

  std::filesystem::path m_folder;
  Names m_names;
  Names m_syncedNames;
  std::vector<NameChange> m_nameChanges;  // since then
};

}  // namespace tabrinx
