// The folder of a database: finding its files, and replacing them so that a crash or a full disk
// leaves the old file or the new one.

#pragma once

#include <cstdio>
#include <string_view>

#include "coordsys/database/backend.h"
#include "coordsys/runtime/heap_containers.h"

namespace tabrinx {

// Whether the database's location is a folder; reports why not. `create` makes a missing one.
bool CheckFolder(const kx_db& db, bool create, kx_err* err);

// The names in a folder at one moment.
class FolderListing {
 public:
  explicit FolderListing(const char* folder);

  // Gives `path` the file of exactly that name, else one whose name differs in case only: folders
  // come from systems where it does not count. False, with the exact name, when there is neither.
  bool Find(std::string_view name, HeapString* path) const;

 private:
  HeapString PathOf(std::string_view name) const;

  HeapString m_folder;
  HeapVector<HeapString> m_names;
};

// Tells one state of a file from another.
struct FileStamp {
  bool exists = false;
  uint64_t inode = 0;
  int64_t size = 0;
  int64_t seconds = 0;
  int64_t nanoseconds = 0;

  static FileStamp Of(const char* path);
  bool operator==(const FileStamp&) const = default;
};

struct StreamCloser {
  void operator()(FILE* stream) const { std::fclose(stream); }
};
using Stream = std::unique_ptr<FILE, StreamCloser>;

// Null for what is no plain file or cannot be opened.
Stream OpenForReading(const char* path);
// The bytes must outlive the stream.
Stream OpenBytes(HeapString& bytes);
// Appends `count` bytes from `offset` without moving the stream, so any thread may do it.
bool ReadBytesAt(FILE* stream, int64_t offset, size_t count, HeapString* bytes);

// Keeps other saves, of any process, from the folder of a file while it lives, and waits for them
// first. Where a folder cannot be locked it keeps nobody out.
class FolderLock {
 public:
  explicit FolderLock(const char* path);
  FolderLock(const FolderLock&) = delete;
  FolderLock& operator=(const FolderLock&) = delete;
  ~FolderLock();

  // False when somebody has kept the folder locked for too long. Whoever can read it can do that.
  bool MaySave() const { return m_maySave; }

 private:
  int m_descriptor;
  bool m_maySave;
};

// These give 0 or an errno value. SyncFolderOf() makes what the other two did last.
int ReplaceContents(const char* path, std::string_view contents);
int RemoveFile(const char* path);
int SyncFolderOf(const char* path);

}  // namespace tabrinx
