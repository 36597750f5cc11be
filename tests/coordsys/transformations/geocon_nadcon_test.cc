// What GEOCON and NADCON grids have of their own.

#include "coordsys/transformations/grids/geocon.h"
#include "coordsys/transformations/grids/nadcon.h"
#include "tests/coordsys/transformations/test_grids.h"

namespace tabrinx {
namespace {

using testing::HasSubstr;
using testing::StartsWith;

class Geocon : public GridTest {
 protected:
  // The result is empty if the file is refused, and m_error then tells why. Without load the nodes
  // of a binary file stay on disk, but a text file is read whole in either case.
  OwnedGrid<kx_geocon> Open(const std::string& path, bool load = true) {
    return OwnedGrid<kx_geocon>(kx_geocon_open(path.c_str(), nullptr, load, &m_error));
  }
  // Returns the error code rather than the result, after checking that the two agree: 0 goes with
  // KX_GEOCON_OK and -1 with anything else.
  int Write(const OwnedGrid<kx_geocon>& grid, const char* name, int order = KX_ORDER_AS_READ) {
    const int result = kx_geocon_write(grid.get(), Path(name).c_str(), order, &m_error);
    EXPECT_EQ(result, m_error == KX_GEOCON_OK ? 0 : -1);
    return m_error;
  }
  // The height shift at a point, found by converting a height of 0. NAN stands for a point that
  // was not converted.
  static double Rise(const OwnedGrid<kx_geocon>& grid, int mode, double lon, double lat) {
    double point[] = {lon, lat};
    double height = 0;
    return kx_geocon_transform(grid.get(), mode, 1, 1, 1, point, &height, 1) == 1 ? height : NAN;
  }

  int m_error = -1;
};

TEST_F(Geocon, AConstantShiftStaysConstantUpToTheEdgesInEveryMode) {
  const auto grid = Open(Save("g.gcb", GeoconFile(false)));
  for (const int mode : {0, 1, 2, 4}) {
    // The grid spans 10 to 22 degrees east and 40 to 43 north. A longitude of 375.2 is 15.2 after
    // a full turn and must be found as well.
    for (const Place p : {Place{21.8, 42.9}, {10.2, 40.2}, {15.2, 41.4}, {375.2, 41.4}}) {
      EXPECT_NEAR(Rise(grid, mode, p.lon, p.lat), 1, 1e-14) << mode;
    }
    EXPECT_TRUE(std::isnan(Rise(grid, mode, 22.5, 41)));
  }
  // Shifts fall to 0 over one cell, 0.5 degrees, beyond the edge. A quarter of the way out the
  // bilinear value is 0.75, and the smooth one 3 * 0.75² - 2 * 0.75³ = 0.84375.
  EXPECT_DOUBLE_EQ(Rise(grid, KX_GEOCON_BILINEAR, 22.125, 41), 0.75);
  EXPECT_DOUBLE_EQ(Rise(grid, KX_GEOCON_SMOOTH, 22.125, 41), 0.84375);
  // Halfway out, the parabola through 1, 1 and 0 at 21.5, 22 and 22.5 gives 0.625. The cubic sees
  // 0, 0, 1, 1 and by symmetry gives 0.5.
  EXPECT_DOUBLE_EQ(Rise(grid, KX_GEOCON_QUADRATIC, 22.25, 41), 0.625);
  EXPECT_DOUBLE_EQ(Rise(grid, KX_GEOCON_CUBIC, 9.75, 41), 0.5);
}

TEST_F(Geocon, TheQuadraticTakesTheThreeNearestNodes) {
  const auto grid = Open(Save("g.gcb", GeoconFile(false)));
  // Each node has three values, the height shift last. Column 6 lies at 10 + 6 * 0.5 = 13 degrees.
  for (int row = 0; row < kLattice.rows; ++row)
    grid->nodes[3 * (row * kLattice.columns + 6) + 2] = 0;
  // The node nearest to 12.125 is 12, so the parabola rests on 11.5, 12 and 12.5 and does not see
  // the zeros. For 12.375 it rests on 12, 12.5 and 13, and the values 1, 1, 0 make it overshoot to
  // 1.09375.
  EXPECT_DOUBLE_EQ(Rise(grid, KX_GEOCON_QUADRATIC, 12.125, 41), 1);
  EXPECT_DOUBLE_EQ(Rise(grid, KX_GEOCON_QUADRATIC, 12.375, 41), 1.09375);
}

TEST_F(Geocon, AMissingHeightShiftMattersOnlyToHeights) {
  const auto grid = Open(Save("g.gcb", GeoconFile(false)));
  for (int i = 0; i < kLattice.rows * kLattice.columns; ++i) grid->nodes[3 * i + 2] = NAN;
  EXPECT_TRUE(std::isnan(Rise(grid, KX_GEOCON_BILINEAR, 15, 41)));
  double point[] = {15, 41};
  // Without heights to convert, the NAN in the third value must not stop the horizontal shift.
  EXPECT_EQ(kx_geocon_forward(grid.get(), KX_GEOCON_BILINEAR, 1, 1, 1, point, nullptr), 1);
  EXPECT_NEAR(point[1], 41 + Saddle(15, 41) / 3600, 1e-12);
}

TEST_F(Geocon, WritesBothFormsAndByteOrders) {
  for (const bool reversed : {false, true}) {
    const auto grid = Open(Save("g.GCB", GeoconFile(false, reversed)));
    ASSERT_EQ(Write(grid, "big.gcb", KX_ORDER_FLIP_ON_LITTLE_HOST), 0);
    EXPECT_EQ(LoadFile(Path("big.gcb")), GeoconFile(true, reversed));
    // The chain from binary through text and back must end in the bytes it began with, so the text
    // has to carry enough digits for these values.
    ASSERT_EQ(Write(Open(Path("big.gcb")), "g.gca"), 0);
    ASSERT_EQ(Write(Open(Path("g.gca"), /*load=*/false), "back.gcb"), 0);
    EXPECT_EQ(LoadFile(Path("back.gcb")), GeoconFile(false, reversed));
  }
  const auto grid = Open(Path("g.GCB"));
  // The extension selects the form to write, in either case of letters, and an unknown one is
  // refused.
  EXPECT_EQ(Write(grid, "g.txt"), KX_GEOCON_UNKNOWN_FILETYPE);
  EXPECT_EQ(Write(grid, "none/g.gcb"), KX_GEOCON_CANNOT_OPEN);
  // This grid was opened without its nodes, so there is nothing to write.
  EXPECT_EQ(Write(Open(Path("g.GCB"), false), "x.gcb"), KX_GEOCON_NULL_PARAMETER);
  // The limit holds until the end of the test. The 175 nodes alone take 2100 bytes in binary, so
  // neither form fits.
  const FileSizeLimit fullDisk(1000);
  EXPECT_EQ(Write(grid, "x.gcb"), KX_GEOCON_IO_ERROR);
  EXPECT_EQ(Write(grid, "x.gca"), KX_GEOCON_IO_ERROR);
}

TEST_F(Geocon, TextIsReadOrRefusedWithItsReason) {
  ASSERT_EQ(Write(Open(Save("g.gcb", GeoconFile(false, false, {10, 40, 1, 3, 3}))), "g.gca"), 0);
  const std::vector<uint8_t> bytes = LoadFile(Path("g.gca"));
  const std::string text(bytes.begin(), bytes.end());
  EXPECT_THAT(text, StartsWith("info             \"a sample\"\nsource           \"\"\n"));
  const auto open = [&](const std::string& changed) {
    // Rise also runs when the file was refused, so the transformation has to cope with a null grid
    // as well as with whatever was read.
    const auto grid = Open(Save("x.gca", {changed.begin(), changed.end()}));
    EXPECT_EQ(grid != nullptr, m_error == KX_GEOCON_OK);
    Rise(grid, KX_GEOCON_CUBIC, 11.5, 41.5);
    return m_error;
  };
  EXPECT_EQ(open(Replaced(text, "W-E\n", "'W-E' # as usual\r\n\r\n")), KX_GEOCON_OK);
  EXPECT_EQ(open(Replaced(text, "W-E", "")), KX_GEOCON_TOKEN_COUNT);
  EXPECT_EQ(open(Replaced(text, "100.000000000", "")), KX_GEOCON_TOKEN_COUNT);
  EXPECT_EQ(open(Replaced(text, "3600", "0")), KX_GEOCON_INVALID_FILE);
  // A count this large must be refused as invalid.
  EXPECT_EQ(open(Replaced(text, "nrows            3", "nrows 2000000000")), KX_GEOCON_INVALID_FILE);
  for (size_t at = 0; at < text.size(); ++at) {
    // A prefix loads once it holds the first digit of the last number, since a number cut short is
    // still a number.
    EXPECT_EQ(open(text.substr(0, at)) == KX_GEOCON_OK, at > text.rfind("100.0"));
    // Overwrites one character with a digit, sign, quote, comment mark, line break or other
    // awkward byte. Either outcome will do, as long as the grid and the error code agree.
    open(std::string(text).replace(at, 1, 1, "9-\"#\n e\xff"[at % 8]));
  }
  char buffer[KX_NAME_MAX];
  EXPECT_STREQ(kx_geocon_errmsg(KX_GEOCON_UNEXPECTED_EOF, nullptr), "Unexpected EOF");
  EXPECT_STREQ(kx_geocon_errmsg(42, buffer), "42");
}

TEST_F(Geocon, Listings) {
  const auto grid = Open(Save("g.gcb", GeoconFile(false)));
  EXPECT_EQ(
      Printed([&](FILE* out) { kx_geocon_list(grid.get(), out, false); }),
      Path("g.gcb") +
          "\n                       10.000  40.000   22.000  43.000  0.500  0.500    7   25\n");
  EXPECT_THAT(Printed([&](FILE* out) { kx_geocon_dump_header(grid.get(), out); }),
              HasSubstr("  vert_scale      = 100\n\n  from_gcs        = \"Old\"\n"));
  // The dump shows values as stored: 100 here, which vert_scale turns into a rise of 1.
  EXPECT_THAT(
      Printed([&](FILE* out) { kx_geocon_dump_data(grid.get(), out); }),
      HasSubstr("-\n  40.500    10.000       2.000000000       3.250000000     100.000000000\n"));
}

class Nadcon : public GridTest {
 protected:
  // A pair that moves every point this many seconds north.
  void SavePair(const std::string& folder, double seconds, Lattice lattice = kLattice) {
    // Latitude shifts go into the .las file and longitude shifts into the .los file, both in
    // seconds and big-endian.
    Save(folder + "/g.las", NadconFile(
                                true, [&](double, double) { return seconds; }, lattice));
    Save(folder + "/g.los", NadconFile(
                                true, [](double, double) { return 0; }, lattice));
  }
  static double SecondsNorth(const char* method, Place place) {
    GridTransformation grid(method);
    grid.Load();
    // The result of Load is not checked: if loading or converting fails, the NAN makes the
    // caller's comparison fail.
    return (grid.Forward(place).value_or(Place{0, NAN}).lat - place.lat) * 3600;
  }
  static OwnedGrid<kx_nadcon> Open(const char* name, bool load = true,
                                   const kx_extent* area = nullptr) {
    // The folders are tried in turn, and these tests keep their pair in the second.
    kx_nadcon* grid = kx_nadcon_open(name, "none, harn");
    return OwnedGrid<kx_nadcon>(
        kx_nadcon_setup(nullptr, grid, load, area) == KX_LOAD_DONE ? grid : nullptr);
  }
};

TEST_F(Nadcon, EachMethodPrefersItsOwnFolderIfThatHoldsBothFiles) {
  SavePair("nadcon", 1);
  SavePair("harn", 2);
  EXPECT_NEAR(SecondsNorth("NADCON", {15, 41}), 1, 1e-9);
  EXPECT_NEAR(SecondsNorth("HARN", {15, 41}), 2, 1e-9);
  // With half of its pair gone, HARN must fall back to the other folder and not use the remaining
  // file alone.
  std::filesystem::remove(Path("harn/g.los"));
  EXPECT_NEAR(SecondsNorth("HARN", {15, 41}), 1, 1e-9);
  std::filesystem::resize_file(Path("nadcon/g.los"), 800);
  EXPECT_EQ(GridTransformation("NADCON").Load(), KX_LOAD_FAILED);
}

TEST_F(Nadcon, ServesThePacific) {
  SavePair("nadcon", 1, {-194, 46, 2, 34, 16});  // Alaska
  // The grid runs from 194 to 128 degrees west, so 173 east has to be looked up as -187.
  EXPECT_NEAR(SecondsNorth("NADCON", {173, 53}), 1, 1e-9);
  EXPECT_NEAR(SecondsNorth("NADCON", {-150, 61}), 1, 1e-9);
  SavePair("nadcon", 1, {-172, 13, 0.125, 25, 17});  // Samoa, mirrored
  // The file holds latitudes 13 to 15 as positive. The point at -14 is looked up at 14 and the
  // sign of its shift is turned, so 1 second north becomes -1.
  EXPECT_NEAR(SecondsNorth("NADCON", {-170.5, -14}), -1, 1e-9);
}

TEST_F(Nadcon, WritesThePairAndANarrowSubset) {
  for (const bool big : {false, true}) {
    SaveGridOf("HARN", big);
    ASSERT_EQ(kx_nadcon_write_subset(Open("g").get(), Path("").c_str(), false), 0);
    EXPECT_EQ(LoadFile(Path("g.las")), NadconFile(big, Saddle));
    EXPECT_EQ(LoadFile(Path("g.los")), NadconFile(big, SlopeWest));
  }
  // Widened to whole cells, the area is 12.5 to 13.5 by 41 to 41.5, or three columns by two rows.
  // The file name rounds outwards to whole degrees: 12, 41, 14, 42.
  const kx_extent area = Degrees(12.6, 41.1, 13.4, 41.4);
  const auto clipped = Open("g", true, &area);
  ASSERT_EQ(kx_nadcon_write_subset(clipped.get(), Path("harn").c_str(), true), 0);
  const auto subset = Open("g_12_41_14_42");
  ASSERT_TRUE(subset);
  // The result counts the characters printed, line break included.
  EXPECT_EQ(Printed([&](FILE* out) { EXPECT_EQ(kx_nadcon_list(subset.get(), out, false), 79); }),
            "g_12_41_14_42     3    2   12.500   41.000   13.500   41.500    0.500    0.500\n");
  const std::string nodes = Printed([&](FILE* out) { kx_nadcon_dump(subset.get(), out); });
  EXPECT_EQ(nodes, Printed([&](FILE* out) { kx_nadcon_dump(clipped.get(), out); }));
  EXPECT_THAT(
      nodes,
      HasSubstr("   0     1     13.00000000     41.00000000     -3.12500000      3.50000000\n"));

  EXPECT_EQ(kx_nadcon_write_subset(Open("g", false).get(), Path("").c_str(), false), -1);
  const FileSizeLimit fullDisk(500);
  EXPECT_EQ(kx_nadcon_write_subset(Open("g").get(), Path("").c_str(), false), -1);
}

}  // namespace
}  // namespace tabrinx
