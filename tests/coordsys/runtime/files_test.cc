// Paths, text files, folder walks, the data home and module loading.

#include <fcntl.h>
#include <gtest/gtest.h>

#include <filesystem>
#include <string>

#include "coordsys/database/module.h"
#include "coordsys/runtime/data_home.h"
#include "coordsys/runtime/record_array.h"
#include "coordsys/runtime/text_files.h"
#include "tests/support/scratch_folder.h"

namespace tabrinx {
namespace {

// A dot inside a folder name starts no extension, and a final dot gives an empty extension rather
// than none.
TEST(Paths, SplitAtEitherSeparator) {
  EXPECT_STREQ(kx_path_basename("a/b\\c.txt"), "c.txt");
  EXPECT_STREQ(kx_path_extension("a.b/c."), "");
  EXPECT_EQ(kx_path_extension("a.b/c"), nullptr);
  const std::pair<const char*, const char*> folders[] = {
      {"a/b\\c", "a/b"}, {"a/", "a"}, {"a", "."}, {"/a", ""}, {"", ""}, {nullptr, ""}};
  for (const auto& [path, expected] : folders) {
    // The old content shows that the buffer is written even when the folder is empty or the path
    // is null.
    char folder[8] = "stale";
    EXPECT_TRUE(kx_path_dirname(folder, path));
    EXPECT_STREQ(folder, expected);
  }
}

// "a/b.SO" takes 7 of the 8 bytes with its terminator. Adding ".so" succeeds without a change, as
// the extension is already there in another case; ".x" or "/c" would need 9 bytes, so both are
// refused and the path stays whole.
TEST(Paths, GrowOnlyWhenTheyFit) {
  char path[8] = "a";
  EXPECT_TRUE(kx_path_append(path, "b.SO"));
  EXPECT_TRUE(kx_path_add_extension(path, ".so"));
  EXPECT_FALSE(kx_path_add_extension(path, "x"));
  EXPECT_FALSE(kx_path_append(path, "c"));
  EXPECT_STREQ(path, "a/b.SO");
  char16_t wide[16] = u"é\\";
  EXPECT_TRUE(kx_wpath_append(wide, u"b.txt") && kx_wpath_add_extension(wide, u"so"));
  kx_wpath_set_separators(wide, KX_SEPARATOR_PLATFORM);
  EXPECT_EQ(std::u16string(wide), u"é/b.txt.so");
}

class Files : public testing::Test {
 protected:
  void Write(const std::string& name, const char* text = "") {
    ASSERT_EQ(kx_file_write_text(m_folder.Narrow(name).c_str(), text, /*makeFolders=*/true), 0);
  }

  ScratchFolder m_folder;
};

TEST_F(Files, LongPathsReachTheirOwnFile) {
  // This path is exactly 255 bytes long and the other one 257. Code that cut a path at 255 would
  // read and remove the shorter file instead, which the checks on the text and on the surviving
  // file would show.
  const std::string shorter = "é/" + std::string(255 - m_folder.Narrow("é/").size(), 'x');
  Write(shorter, "short");
  Write(shorter + "yz", " two\tlong\nlines ");
  char text[32];
  EXPECT_EQ(kx_wfile_read_text(m_folder.Wide(shorter + "yz").c_str(), text, sizeof text), 0);
  EXPECT_STREQ(text, "two longlines");
  EXPECT_EQ(kx_wremove_file(m_folder.Wide(shorter + "yz").c_str()), 0);
  EXPECT_TRUE(kx_path_is_file(m_folder.Narrow(shorter).c_str()));
  // Cut to any length, this would name the folder.
  EXPECT_FALSE(kx_wpath_is_dir((m_folder.Wide() + std::u16string(PATH_MAX, u'/')).c_str()));
}

TEST_F(Files, FailuresAreReported) {
  // On Linux this device can be opened but every write to it fails for lack of space, so the error
  // may appear only when buffered text is flushed.
  EXPECT_EQ(kx_file_write_text("/dev/full", "text", /*makeFolders=*/false), -1);
  Write("file");
  EXPECT_EQ(kx_path_make_dir(m_folder.Narrow("file/a").c_str(), /*recursive=*/true), -1);
  EXPECT_EQ(kx_path_make_dir(m_folder.Narrow("a/b").c_str(), /*recursive=*/false), -1);
  char text[8];
  EXPECT_EQ(kx_file_read_text(m_folder.Narrow().c_str(), text, sizeof text), -1);
}

TEST_F(Files, LinesContinueBehindABackslash) {
  // A backslash joins lines also before "\r\n", and the blanks around the joint shrink to one. An
  // empty second line still counts, so "three" spans 2 lines. At the end of the file nothing
  // follows "four\", which gives -1.
  Write("lines", " one \\\r\n  two\nthree\\\n\nfour\\");
  FILE* file = kx_fopen_utf8(m_folder.Narrow("lines").c_str(), "r");
  char line[32];
  EXPECT_EQ(kx_file_read_logical_line(file, line, sizeof line), 2);
  EXPECT_STREQ(line, "one two");
  EXPECT_EQ(kx_file_read_logical_line(file, line, sizeof line), 2);
  EXPECT_STREQ(line, "three");
  EXPECT_EQ(kx_file_read_logical_line(file, line, sizeof line), -1);
  std::fclose(file);
}

TEST_F(Files, ALineThatIsTooLongIsConsumedWhole) {
  Write("lines", "# a comment with a tail\n1234567\ntoo long to fit \\\n and more\nlast\n");
  FILE* file = kx_fopen_utf8(m_folder.Narrow("lines").c_str(), "r");
  EXPECT_TRUE(fcntl(fileno(file), F_GETFD) & FD_CLOEXEC);
  // Eight bytes hold seven characters, so "1234567" just fits and is not cut. The rest of a long
  // line must be skipped along with its continuation, or " and more" would be read as the next
  // line.
  const std::tuple<int, const char*, bool> expected[] = {
      {1, "# a com", true}, {1, "1234567", false}, {2, "too lon", true}, {1, "last", false}};
  for (const auto& [lines, text, isCut] : expected) {
    char line[8];
    bool cut;
    EXPECT_EQ(kx_file_read_logical_line(file, line, sizeof line, &cut), lines);
    EXPECT_STREQ(line, text);
    EXPECT_EQ(cut, isCut) << text;
  }
  std::fclose(file);
}

TEST_F(Files, ListingIsSortedAndSurvivesLinks) {
  for (const char* name : {"c.gsb", "A.GSB", "b/deep.gsb", "other.txt"}) Write(name);
  // Following this link would lead back into the same folder without end, and the dangling link
  // matches the pattern but has no file behind it. Neither may add to the three files found.
  std::filesystem::create_directory_symlink(".", m_folder.Narrow("loop"));
  std::filesystem::create_symlink("nowhere", m_folder.Narrow("dangling.gsb"));
  kx_recarray* list = kx_dir_list(m_folder.Narrow().c_str(), "*.gsb", /*recursive=*/true);
  ASSERT_EQ(kx_recarray_count(list), 3);
  EXPECT_EQ(static_cast<char*>(kx_recarray_at(list, 0)), m_folder.Narrow("A.GSB"));
  EXPECT_EQ(static_cast<char*>(kx_recarray_at(list, 1)), m_folder.Narrow("b/deep.gsb"));
  kx_recarray_del(list);
  list = kx_wdir_list(m_folder.Wide().c_str(), "*.gsb", /*recursive=*/false);
  ASSERT_EQ(kx_recarray_count(list), 2);
  EXPECT_EQ(static_cast<char16_t*>(kx_recarray_at(list, 1)), m_folder.Wide("c.gsb"));
  kx_recarray_del(list);
}

TEST_F(Files, DataFilesAreFoundOnlyBelowTheirFolder) {
  Write("nadcon/us/CONUS.LAS");
  // This file lies where "../secret" leads from the nadcon folder, so the lookups below fail
  // because they are refused and not because nothing is there.
  Write("secret.las");
  kx_datahome_set((m_folder.Narrow() + "\\").c_str());
  EXPECT_EQ(kx_datahome_wide(), m_folder.Wide());
  char path[KX_PATH_MAX];
  EXPECT_FALSE(kx_data_path(path, "nadcon", "", "Dataset_us\\conus", "las", KX_DATA_EXACT));
  EXPECT_TRUE(kx_data_path(path, "nadcon", "", "Dataset_us\\conus", "las", KX_DATA_PATTERN));
  EXPECT_EQ(path, m_folder.Narrow("nadcon/us/CONUS.LAS"));
  EXPECT_FALSE(kx_data_path({}, "nadcon", "", "Dataset_../secret", "las", KX_DATA_EXACT));
  EXPECT_FALSE(kx_data_path({}, "nadcon", "", "us\\..\\..\\secret", "las", KX_DATA_EXACT));
  FILE* file = kx_data_fopen({}, "nadcon", "us", "CONUS.LAS", "las", KX_DATA_EXACT);
  ASSERT_NE(file, nullptr);
  std::fclose(file);
  // A folder name that does not fit leaves the data home empty instead of cut short.
  kx_datahome_set(std::string(KX_PATH_MAX, 'x').c_str());
  EXPECT_STREQ(kx_datahome(), "");
}

TEST(Modules, LoadByNameAndFindSymbols) {
  EXPECT_EQ(kx_db_dll_load("no_such_module"), nullptr);
  kx_db_dll* module = kx_db_dll_load("libm.so.6");
  ASSERT_NE(module, nullptr);
  EXPECT_NE(kx_db_dll_symbol(module, "cos"), nullptr);
  EXPECT_EQ(kx_db_dll_symbol(module, "kx_database_vector"), nullptr);
  kx_db_dll_free(module, /*unload=*/true);
}

}  // namespace
}  // namespace tabrinx
