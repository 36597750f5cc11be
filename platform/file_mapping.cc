/*
 * Maps part of a file as shared memory and records which file offsets it covers, so that callers
 * go on using file offsets; Populate needs a range that Map has covered.
 */
#include "platform/file_mapping.h"

#include <sys/mman.h>
#include <unistd.h>

#include <cerrno>

namespace tabrinx {

bool FileMapping::Map(int descriptor, int64_t offset, int64_t length) {
  Unmap();
  // mmap accepts only page-aligned offsets: with 4096-byte pages, offset 5000 and length 100 map
  // 1004 bytes from 4096.
  const int64_t begin = offset - offset % sysconf(_SC_PAGESIZE);
  const int64_t end = offset + length;
  void* address = mmap(nullptr, end - begin, PROT_READ | PROT_WRITE, MAP_SHARED, descriptor, begin);
  if (address == MAP_FAILED) return false;
  m_address = static_cast<uint8_t*>(address);
  m_begin = begin;
  m_end = end;
  return true;
}

bool FileMapping::Populate(int64_t offset, int64_t length) {
  const int64_t begin = offset - offset % sysconf(_SC_PAGESIZE);
  // Kernels before 5.14 answer EINVAL, and fault the pages in one by one.
  return madvise(At(begin), offset + length - begin, MADV_POPULATE_WRITE) == 0 || errno == EINVAL;
}

void FileMapping::Unmap() {
  if (m_address != nullptr) munmap(m_address, m_end - m_begin);
  m_address = nullptr;
  m_begin = m_end = 0;
}

}  // namespace tabrinx
