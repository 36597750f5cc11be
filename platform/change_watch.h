#pragma once

#include <chrono>
#include <cstdint>
#include <optional>

namespace tabrinx {

// Sets the times of an open file to now, which every ChangeWatch on that file notices.
bool TouchFile(int descriptor);

// Tells with one system call that a file has been neither written nor touched since an earlier
// moment. Where it cannot be sure, it says that the file has changed. One thread at a time.
class ChangeWatch {
 public:
  // File times move in steps of up to 10 ms, so a second change can leave the time of the first.
  // A time that is this old cannot be given out again.
  static constexpr std::chrono::milliseconds kDefaultMinimumAge{50};
  // For tests, which cannot wait before each step. Holds for the whole process.
  static void SetMinimumAge(std::chrono::nanoseconds age);

  // Notes the file's stamp if that can be relied on. Nobody may change the file during the call.
  void Remember(int descriptor);
  void Forget() { m_stamp.reset(); }
  bool IsUnchanged(int descriptor) const { return m_stamp && m_stamp == ReadStamp(descriptor); }

 private:
  struct Stamp {
    bool operator==(const Stamp&) const = default;

    uint64_t inode;
    uint64_t size;
    std::chrono::nanoseconds changeTime;
  };

  static std::optional<Stamp> ReadStamp(int descriptor);

  std::optional<Stamp> m_stamp;
};

}  // namespace tabrinx
