#include "storage/records/free_space.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <filesystem>
#include <random>

#include "tests/storage/records/record_table.h"

namespace tabrinx {
namespace {

constexpr int64_t kPage = 4096;

class FreeSpaceTest : public RecordTableTest {
 protected:
  // As a table that others may use meanwhile is closed and opened again.
  void Reopen() {
    ASSERT_TRUE(m_table.Sync());
    ASSERT_TRUE(m_table.MarkHeldBack() && m_table.WriteHeaders());
    ASSERT_TRUE(m_table.SyncDataFile() && m_table.Refresh());
    ASSERT_TRUE(m_table.ListHeldBack());
    m_table.Close();
    ASSERT_TRUE(m_table.Open(eReadWrite));
  }
  int64_t GetFileSize() const { return std::filesystem::file_size(m_folder.Narrow(kData)); }

  // The rows that are left when a power cut has kept the present entries, and a data file of which
  // some pages are still as they were in `onDisk`.
  Rows ReadAfterPowerCut(Bytes image, const Bytes& onDisk) {
    const Bytes present = Load(kData);
    Save(kData, image);
    TableSubfile table(m_path);
    table.SetMayBeTorn(true, onDisk.size());
    EXPECT_TRUE(table.Open(eReadOnly));
    Rows rows = ReadRows(table);
    table.Close();
    Save(kData, present);
    return rows;
  }
};

struct Usage {
  const char* name;
  int32_t rowCount;
  size_t shortest;
  size_t longest;
  // In each round, so many rows are changed, or all of them are deleted and inserted again.
  int32_t changeCount;
  int rounds;
  bool staysOpen = false;
  // Somebody reads at every closing, so that no space is given back there.
  bool isRefusedTheLock = false;
};

TEST_F(FreeSpaceTest, FilesSettleHoweverTheTableIsUsed) {
  constexpr Usage kUsages[] = {
      {"nightly updates", 300, 16, 22, 300, 60},
      {"longer ones", 300, 1500, 1506, 300, 60},
      {"rows that cross pages", 300, 3000, 12000, 300, 60},
      {"rows of many pages", 100, 5000, 50000, 100, 60},
      {"very long rows", 12, 300'000, 1'500'000, 12, 40},
      {"one row", 1, 5'000'000, 9'000'000, 1, 20},
      {"few changes at a time", 3000, 300, 1100, 100, 400},
      {"deleted and inserted in turn", 1000, 2000, 6000, 0, 30},
      {"the same under one lock", 5000, 50, 150, 0, 60, /*staysOpen=*/true},
      {"updates under one lock", 2000, 50, 3000, 2000, 50, /*staysOpen=*/true},
      {.name = "closings that are refused the lock",
       .rowCount = 20,
       .shortest = 500'000,
       .longest = 1'000'000,
       .changeCount = 6,
       .rounds = 80,
       .isRefusedTheLock = true},
  };
  for (const Usage& usage : kUsages) {
    SCOPED_TRACE(usage.name);
    ASSERT_TRUE(m_table.Create(eReadWrite));
    m_rows.clear();
    std::mt19937 random;
    const auto put = [&](int32_t id) {
      const size_t size = usage.shortest + random() % (usage.longest - usage.shortest + 1);
      Put(id, Filled(size, random() | 1));
    };
    int64_t longestRows = 0;
    for (int round = 0; round < usage.rounds; ++round) {
      for (int32_t i = 0; i < usage.changeCount && round > 0; ++i) {
        put(1 + random() % usage.rowCount);
      }
      for (int32_t id = 1; id <= usage.rowCount; ++id) {
        if (usage.changeCount == 0 && round > 0) Remove(id);
      }
      for (int32_t id = 1; id <= usage.rowCount; ++id) {
        if (!m_rows.contains(id)) put(id);
      }
      int64_t size = 0;
      for (const auto& [id, data] : m_rows) size += std::ssize(data);
      longestRows = std::max(longestRows, size);
      if (usage.isRefusedTheLock) {
        ASSERT_TRUE(m_table.Sync());
        m_table.Close();
        ASSERT_TRUE(m_table.Open(eReadWrite) && m_table.FindLostSpace());
      } else if (!usage.staysOpen || round == 0) {
        Reopen();
      }
    }
    ASSERT_TRUE(m_table.WriteHeaders());
    // Less than 4 MB of freed space is not worth the waits for the disk, but on closing.
    const bool isKeptWaiting = usage.staysOpen || usage.isRefusedTheLock;
    EXPECT_LT(GetFileSize(), 3 * longestRows + (isKeptWaiting ? 4 << 20 : 0));
    EXPECT_TRUE(ReadRows(m_table) == m_rows);
  }
}

// More is deleted at a time than is made blank on closing.
TEST_F(FreeSpaceTest, RowsThatComeLongAfterOthersHaveGoneTakeTheirSpace) {
  constexpr int32_t kRowCount = 40;
  constexpr size_t kLongest = 1'000'000;
  std::mt19937 random;
  for (int round = 0; round < 30; ++round) {
    for (int32_t id = 1; id <= kRowCount; ++id) {
      if (random() % 2 == 0 && m_rows.contains(id)) Remove(id);
    }
    Reopen();
    for (int32_t id = 1; id <= kRowCount; ++id) {
      if (!m_rows.contains(id)) Put(id, Filled(kLongest - random() % (kLongest / 2), round));
    }
    Reopen();
  }
  EXPECT_LT(GetFileSize(), 2 * kRowCount * kLongest);
  EXPECT_TRUE(ReadRows(m_table) == m_rows);
}

// A record that ends in the first bytes of a page leaves a place that no other of its size can
// take.
TEST_F(FreeSpaceTest, FilesSettleWhereRowsLeaveNoPlaceForOthersOfTheirSize) {
  constexpr size_t kSize = 2 * kPage - 4;
  constexpr int32_t kLastRow = 500;
  Put(1, Filled(kPage - 41, 1));
  for (int32_t id = 2; id <= kLastRow; ++id) Put(id, Filled(kSize, 2));
  ASSERT_EQ(PositionOf(2) % kPage, 3);
  Reopen();
  std::mt19937 random;
  for (int round = 0; round < 150; ++round) {
    for (int i = 0; i < 20; ++i) Put(2 + random() % (kLastRow - 1), Filled(kSize, round));
    Reopen();
  }
  EXPECT_LT(GetFileSize(), 3 * kLastRow * kSize + (4 << 20));
  EXPECT_TRUE(ReadRows(m_table) == m_rows);
}

// Each can have to be read from the disk.
TEST_F(FreeSpaceTest, ARowLooksAtAFewBlocksThatAreNotBlankButNotAtAll) {
  constexpr size_t kSize = 5000;
  constexpr int32_t kRowCount = 3000;
  const auto countListed = [&] {
    EXPECT_TRUE(m_table.WriteHeaders() && m_table.Refresh());
    return FreeList(Path(m_path), TableSubfile::kDefaultOffsetWidth).GetBlockCount();
  };
  for (int32_t id = 1; id <= kRowCount; ++id) Put(id, Filled(kSize, 1));
  Reopen();
  for (int32_t id = 1; id <= kRowCount; id += 2) Remove(id);
  Reopen();
  int64_t mostTaken = 0;
  for (int32_t id = 1; id < 2000; id += 2) {
    const int64_t count = countListed();
    Put(id, Filled(kSize, 2));
    mostTaken = std::max(mostTaken, count - countListed());
  }
  EXPECT_GT(mostTaken, 1);
  EXPECT_LT(mostTaken, 10);
}

// Each holds back what he has freed, and never closes the table.
TEST_F(FreeSpaceTest, WritersWhoTakeTurnsLetTheFileGrowNoMoreThanOne) {
  constexpr int kWriters = 4;
  constexpr int32_t kRowCount = 500;
  constexpr size_t kLongest = 6000;
  TableSubfile second(m_path), third(m_path), fourth(m_path);
  const std::array<TableSubfile*, kWriters> writers = {&m_table, &second, &third, &fourth};
  for (int32_t id = 1; id <= kRowCount; ++id) Put(id, Filled(kLongest, id));
  Reopen();
  for (TableSubfile* writer : writers) ASSERT_TRUE(writer == &m_table || writer->Open(eReadWrite));
  std::mt19937 random;
  for (int turn = 0; turn < 600; ++turn) {
    TableSubfile& writer = *writers[turn % kWriters];
    ASSERT_TRUE(writer.Refresh());
    for (int i = 0; i < 20; ++i) {
      const int32_t id = 1 + random() % kRowCount;
      m_rows[id] = Filled(kLongest / 2 + random() % (kLongest / 2), random() | 1);
      ASSERT_TRUE(writer.UpdateRecord(id, m_rows[id]));
    }
    ASSERT_TRUE(writer.WriteHeaders());
  }
  EXPECT_LT(GetFileSize(), 3 * kRowCount * kLongest + (4 << 20));
  ASSERT_TRUE(m_table.Refresh());
  EXPECT_TRUE(ReadRows(m_table) == m_rows);
}

// The pages of the record before are on the disk, and so is the entry that leads to the new one.
TEST_F(FreeSpaceTest, ARowInFreedSpaceThatLosesAPageIsLostAndNeverAMixture) {
  for (const size_t size : {20, 4000, 9000, 30000}) {
    for (const int32_t padding : {1, 2500, 4030, 4036, 4050}) {
      SCOPED_TRACE(testing::Message() << size << " bytes behind " << padding);
      ASSERT_TRUE(m_table.Create(eReadWrite));
      m_rows.clear();
      Put(1, Filled(padding, 1));
      Put(2, Filled(size + 100, 2));
      Put(3, Filled(100, 3));
      Reopen();
      Remove(2);
      Reopen();
      const Bytes onDisk = Load(kData);
      Put(4, Filled(size, 4));
      Put(5, Filled(20, 5));
      ASSERT_LT(PositionOf(4), PositionOf(3)) << "not in freed space";
      ASSERT_TRUE(m_table.WriteHeaders());
      const Bytes now = Load(kData);
      ASSERT_EQ(now.size(), onDisk.size());
      for (int64_t page = 0; page < std::ssize(now); page += kPage) {
        if (page == 0 && padding > 4000) continue;
        Bytes image = now;
        std::copy_n(&onDisk[page], std::min(kPage, std::ssize(now) - page), &image[page]);
        const Rows rows = ReadAfterPowerCut(image, onDisk);
        EXPECT_TRUE(std::ranges::includes(m_rows, rows)) << "page at " << page;
        EXPECT_TRUE(rows.contains(1) && rows.contains(3));
      }
    }
  }
}

// A long record neither begins in the last bytes of a page nor ends in the first ones, so that a
// short piece stays free before it. What that held may still be on the disk.
TEST_F(FreeSpaceTest, APieceBeforeALongRowIsUsedOnlyWhenItIsOnTheDisk) {
  Put(1, Filled(5 << 20, 1));
  Put(2, Filled(500, 2));
  // To a row that begins in its middle, it reads as a record of four bytes.
  Bytes old = Filled(60, 0xFF);
  std::ranges::copy(std::initializer_list<uint8_t>{4, 0, 0, 0, 'O', 'L', 'D', '!'}, &old[4]);
  Put(3, old);
  Put(4, Filled(20000, 4));
  Put(5, Filled(60, 5));
  Reopen();
  const int64_t position = PositionOf(3);
  const int64_t page = position / kPage * kPage;
  Remove(4);
  Reopen();
  // So much is freed that not all of it is made blank.
  Remove(1);
  Remove(3);
  Reopen();
  const Bytes onDisk = Load(kData);
  Put(10, Filled(page + 3 * kPage - position, 10));
  Put(11, Filled(4, 'a'));
  Put(12, Filled(4, 'b'));
  ASSERT_EQ(PositionOf(10), position + 16);
  ASSERT_TRUE(m_table.WriteHeaders());
  Bytes image = Load(kData);
  std::copy_n(&onDisk[page], kPage, &image[page]);
  EXPECT_TRUE(std::ranges::includes(m_rows, ReadAfterPowerCut(image, onDisk)));
}

// Nothing waits for the list, so after a power cut pages of it can be older than others.
TEST_F(FreeSpaceTest, AnOlderListOffersNoPartOfALongerBlock) {
  for (const int32_t removedFirst : {2, 3, 4}) {
    ASSERT_TRUE(m_table.Create(eReadWrite));
    m_rows.clear();
    for (int32_t id = 1; id <= 5; ++id) Put(id, Filled(100, id));
    Reopen();
    const FreeBlock part{PositionOf(removedFirst), 104};
    Remove(removedFirst);
    Reopen();
    for (const int32_t id : {2, 3, 4}) {
      if (id != removedFirst) Remove(id);
    }
    Reopen();
    m_table.Close();
    FreeList list(Path(m_path), TableSubfile::kDefaultOffsetWidth);
    list.AddFreeBlock(part);
    ASSERT_TRUE(list.Close());

    ASSERT_TRUE(m_table.Open(eReadWrite));
    Put(6, Filled(100, 6));
    Put(7, Filled(300, 7));
    EXPECT_TRUE(ReadRows(m_table) == m_rows);
  }
}

// The same with the whole list, and rows that come and go at one place.
TEST_F(FreeSpaceTest, ARowOutlivesTheListOfAnEarlierClosing) {
  for (int32_t padding = 1; padding < 150; padding += 12) {
    SCOPED_TRACE(padding);
    ASSERT_TRUE(m_table.Create(eReadWrite));
    m_rows.clear();
    Put(1, Filled(padding, 1));
    Put(2, Filled(10, 2));
    Put(3, Filled(3000, 3));
    for (int32_t id = 10; id < 110; ++id) Put(id, Filled(10, id));
    Reopen();
    for (int32_t id = 10; id < 110; id += 2) Remove(id);
    Remove(3);
    Reopen();
    const Bytes olderList = Load(kFreeList);
    Put(3, Filled(3000, 4));
    Reopen();
    m_table.Close();
    Save(kFreeList, olderList);
    ASSERT_TRUE(m_table.Open(eReadWrite));
    for (const int32_t id : {3, 2}) {
      Remove(id);
      Reopen();
    }
    Put(300, Filled(2950, 5));
    Put(301, Filled(3050, 6));
    EXPECT_TRUE(ReadRows(m_table) == m_rows);
  }
}

TEST_F(FreeSpaceTest, WhatIsFreedBetweenMarkingAndListingWaitsForTheNextTime) {
  Put(1, Filled(100, 1));
  Put(2, Filled(200, 2));
  Put(3, Filled(10, 3));
  ASSERT_TRUE(m_table.Sync());
  const int64_t first = PositionOf(1);
  const int64_t second = PositionOf(2);
  Remove(1);
  ASSERT_TRUE(m_table.Sync() && m_table.MarkHeldBack());
  Remove(2);
  ASSERT_TRUE(m_table.Sync() && m_table.ListHeldBack());
  Put(4, Filled(200, 4));
  Put(5, Filled(100, 5));
  EXPECT_NE(PositionOf(4), second);
  EXPECT_EQ(PositionOf(5), first);
  EXPECT_TRUE(m_table.HoldsSpaceBack());
}

// As when closing was refused the lock.
TEST_F(FreeSpaceTest, FindsLostSpaceAgainAndOffersNoneTwice) {
  constexpr int64_t kSize = 1 << 20;
  for (int32_t id = 1; id <= 12; ++id) Put(id, Filled(kSize, id));
  Put(13, Filled(100, 13));
  Reopen();
  for (int32_t id = 1; id <= 3; ++id) Remove(id);
  Reopen();
  for (int32_t id = 4; id <= 11; ++id) Remove(id);
  ASSERT_TRUE(m_table.Sync());
  m_table.Close();
  ASSERT_TRUE(m_table.Open(eReadWrite));
  const int64_t fileSize = GetFileSize();
  Remove(13);
  ASSERT_TRUE(m_table.Sync() && m_table.FindLostSpace());
  Reopen();
  for (int32_t id = 20; id < 29; ++id) {
    Put(id, Filled(kSize, id));
    Reopen();
  }
  EXPECT_LT(GetFileSize(), fileSize + 3 * kSize);
  EXPECT_TRUE(ReadRows(m_table) == m_rows);
}

// It is not empty, and its space not lost.
TEST_F(FreeSpaceTest, OffersNoSpaceTwiceWhenTheListCannotBeOpenedForAWhile) {
  constexpr int64_t kSize = 5 << 20;
  for (int32_t id = 1; id <= 2; ++id) Put(id, Filled(kSize, id));
  Put(3, Filled(100, 3));
  Reopen();
  Remove(1);
  Reopen();
  const std::string list = m_folder.Narrow(kFreeList);
  std::filesystem::rename(list, list + ".aside");
  std::filesystem::create_symlink(kData, list);
  ASSERT_TRUE(m_table.FindLostSpace() && m_table.WriteHeaders());
  std::filesystem::rename(list + ".aside", list);

  ASSERT_TRUE(m_table.Refresh());
  Put(4, Filled(100, 4));
  Reopen();
  EXPECT_TRUE(ReadRows(m_table) == m_rows);
}

// It takes a visit to every row, and can be in vain.
TEST_F(FreeSpaceTest, LooksForLostSpaceOnlyAfterAFairNumberOfChanges) {
  constexpr int32_t kCount = 40'000;
  const Bytes record = Filled(300, 1);
  for (int32_t id = 1; id <= kCount; ++id) ASSERT_TRUE(m_table.WriteNewRecord(id, record));
  ASSERT_TRUE(m_table.Sync());
  for (int32_t id = 1; id <= kCount / 2; ++id) ASSERT_TRUE(m_table.DeleteRecord(id));
  ASSERT_TRUE(m_table.Sync());
  m_table.Close();
  ASSERT_TRUE(m_table.Open(eReadWrite));
  const int64_t end = GetFileSize();
  for (const int32_t changeCount : {1, 3}) {
    for (int32_t i = 0; i < changeCount; ++i) {
      ASSERT_TRUE(m_table.DeleteRecord(kCount - 10 * changeCount - 2 * i));
    }
    ASSERT_TRUE(m_table.Sync() && m_table.FindLostSpace());
    Reopen();
    bool isFound = false;
    for (int32_t i = 1; i <= 10; ++i) {
      const int32_t id = kCount + 10 * changeCount + i;
      Put(id, Filled(100'000, 2));
      isFound = isFound || PositionOf(id) < end;
    }
    EXPECT_EQ(isFound, changeCount > 1);
  }
}

// Nothing tells others of it between the locks, and they may find it.
TEST_F(FreeSpaceTest, OrderedWritesTakeOverNoSpaceThatWasHeldBack) {
  constexpr int64_t kSize = 1 << 20;
  for (int32_t id = 1; id <= 12; ++id) Put(id, Filled(kSize, id));
  ASSERT_TRUE(m_table.Sync());
  for (int32_t id = 1; id <= 6; ++id) Remove(id);
  ASSERT_TRUE(m_table.Sync());
  m_table.SetOrdersWrites(true);

  TableSubfile other(m_path);
  ASSERT_TRUE(other.Open(eReadWrite));
  ASSERT_TRUE(other.DeleteRecord(11));
  m_rows.erase(11);
  ASSERT_TRUE(other.Sync() && other.FindLostSpace());
  ASSERT_TRUE(other.MarkHeldBack() && other.ListHeldBack());
  const Bytes data = Filled(kSize, 20);
  for (int32_t id = 20; id <= 25; ++id) {
    ASSERT_TRUE(other.WriteNewRecord(id, data));
    m_rows[id] = data;
  }
  other.Close();

  ASSERT_TRUE(m_table.Refresh());
  Remove(12);
  ASSERT_TRUE(m_table.WriteHeaders());
  EXPECT_TRUE(ReadRows(m_table) == m_rows);
}

TEST_F(FreeSpaceTest, ALargeDeletionWritesOnlyWhatRecordsMayWantSoon) {
  constexpr int64_t kSize = 1 << 20;
  for (int32_t id = 1; id <= 40; ++id) Put(id, Filled(kSize, 1));
  Reopen();
  Reopen();
  for (int32_t id = 1; id <= 40; ++id) Remove(id);
  Reopen();
  const Bytes data = Load(kData);
  int64_t pagesLeft = 0;
  for (int64_t page = 0; page < std::ssize(data); page += kPage) pagesLeft += data[page + 100] == 1;
  EXPECT_GT(pagesLeft * kPage, 30 * kSize);

  // The pages that are left take no row that crosses them: a power cut could leave it with theirs.
  Put(1, Filled(kSize - 10'000, 2));
  const int64_t position = PositionOf(1);
  EXPECT_TRUE(position >= std::ssize(data) || data[position + kSize / 2] != 1);

  // And yet all of it is there when they come.
  const int64_t fileSize = GetFileSize();
  for (int32_t id = 2; id <= 40; ++id) Put(id, Filled(kSize - 10'000, 2));
  EXPECT_LT(GetFileSize(), fileSize * 3 / 2);
  EXPECT_TRUE(ReadRows(m_table) == m_rows);
}

// Not all that a large deletion frees is made blank, nor was what earlier versions have listed.
TEST_F(FreeSpaceTest, ALongRowNeitherBeginsNorEndsInAPageThatIsNotBlank) {
  for (const bool isAtStart : {true, false}) {
    ASSERT_TRUE(m_table.Create(eReadWrite));
    m_rows.clear();
    Put(1, Filled(5000, 1));
    Put(2, Filled(20000, 2));
    Put(3, Filled(100, 3));
    const int64_t position = PositionOf(2);
    Reopen();
    Remove(2);
    Reopen();
    m_table.Close();
    Bytes onDisk = Load(kData);
    // To a row that begins there, the zeros read as an empty record.
    constexpr int64_t kLastPage = 4 * kPage;
    std::fill_n(&onDisk[isAtStart ? position + 4 : kLastPage], 100, 0);
    Save(kData, onDisk);

    ASSERT_TRUE(m_table.Open(eReadWrite));
    // The first would end in the first bytes of a page, so it leaves a piece free before it.
    Put(4, Filled(kLastPage + (isAtStart ? 0 : 200) - position, 4));
    ASSERT_TRUE(m_table.WriteHeaders());
    Bytes image = Load(kData);
    const int64_t lostPage = isAtStart ? kPage : kLastPage;
    std::copy_n(&onDisk[lostPage], kPage, &image[lostPage]);
    EXPECT_TRUE(std::ranges::includes(m_rows, ReadAfterPowerCut(image, onDisk))) << isAtStart;
  }
}

}  // namespace
}  // namespace tabrinx
