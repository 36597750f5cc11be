/*
 * Checks the in-memory stream by comparing its whole content, which BytesOf copies out whatever
 * the position, after writes, resizes, borrowed blocks, copies and file round trips.
 */
#include "system/objects/memory_blob_stream.h"

#include <gmock/gmock.h>

#include "tests/support/scratch_folder.h"

namespace tabrinx {
namespace {

using testing::ElementsAre;

std::vector<uint8_t> BytesOf(const MemoryBlobStream* stream) {
  return {stream->Bytes().begin(), stream->Bytes().end()};
}

TEST(MemoryBlobStream, BytesNeverWrittenAreZero) {
  const auto stream = MakeObject<MemoryBlobStream>();
  stream->Write("\1\2\3\4", 4, nullptr);
  stream->SetSize(1);
  // Two past the end of size 1 is position 3. Bytes 1 and 2 must read as zero, not as the 2 and 3
  // cut off before.
  stream->Seek(2, STREAM_SEEK_END, nullptr);
  stream->Write("\7", 1, nullptr);
  stream->SetSize(5);
  EXPECT_THAT(BytesOf(stream), ElementsAre(1, 0, 0, 7, 0));

  // This moves the position far past the end; at the old position 4 the read would have returned a
  // byte.
  stream->Seek(-1, STREAM_SEEK_SET, nullptr);
  uint8_t byte = 0;
  uint32_t count = 9;
  EXPECT_TRUE(stream->Read(&byte, 1, &count) == S_OK && count == 0);
  EXPECT_EQ(stream->Write("ab", 2, nullptr), E_OUTOFMEMORY);
}

TEST(MemoryBlobStream, LeavesABorrowedBlockAlone) {
  uint8_t block[] = {1, 2};
  const auto stream = MakeObject<MemoryBlobStream>();
  stream->AttachBuffer(block, 2, false);
  EXPECT_EQ(stream->Write("x", 1, nullptr), E_FAIL);
  // Growing makes the stream take its own copy. The refused write did not move the position, so 7
  // lands at index 0.
  stream->SetSize(3);
  stream->Write("\7", 1, nullptr);
  EXPECT_THAT(BytesOf(stream), ElementsAre(7, 2, 0));
  EXPECT_THAT(block, ElementsAre(1, 2));
}

TEST(MemoryBlobStream, CopiesWhatIsLeftAndThroughFiles) {
  const auto source = MakeObject<MemoryBlobStream>();
  const auto target = MakeObject<MemoryBlobStream>();
  source->Write("\1\2\3", 3, nullptr);
  source->Seek(1, STREAM_SEEK_SET, nullptr);
  // Fewer bytes are left than asked for, hence the failure, yet both are copied.
  EXPECT_EQ(source->CopyTo(target, UINT64_MAX, nullptr, nullptr), E_FAIL);
  EXPECT_THAT(BytesOf(target), ElementsAre(2, 3));

  const ScratchFolder folder;
  EXPECT_EQ(target->LoadFromFile(folder.Wide("blob").c_str()), E_FAIL);
  EXPECT_EQ(source->SaveToFile(folder.Wide("blob").c_str()), S_OK);
  EXPECT_EQ(target->LoadFromFile(folder.Wide("blob").c_str()), S_OK);
  EXPECT_THAT(BytesOf(target), ElementsAre(1, 2, 3));
}

}  // namespace
}  // namespace tabrinx
