// What every method with a grid must do, through a transformation's own functions.

#include <random>

#include "tests/coordsys/transformations/test_grids.h"

namespace tabrinx {
namespace {

// Runs the tests below once for each method name in the list, horizontal and vertical alike. The
// base class supplies the scratch folder and the sample files, and m_grid hides which kind of
// transformation is being used.
class EveryGridMethod : public GridTest, public testing::WithParamInterface<std::string> {
 protected:
  bool IsVertical() const { return kx_verttran_is_valid(m_grid.get()); }

  // The files count longitudes eastwards from Greenwich.
  void ExpectShiftAt(Place start) const {
    SCOPED_TRACE(testing::Message() << start.lon << ", " << start.lat);
    const double lon = start.lon < 0 ? start.lon + 360 : start.lon;
    const double north = Saddle(lon, start.lat);
    const std::optional<Place> end = m_grid.Forward(start);
    ASSERT_TRUE(end);
    if (IsVertical()) {
      // Methods whose names begin with V add the grid's value to the height. The others subtract
      // it, so a height of 0 over a value of 5 becomes -5.
      const double sign = GetParam().starts_with("V") ? 1 : -1;
      // The tolerance grows with the value, to allow for nodes stored in single precision.
      EXPECT_NEAR(end->height, sign * north, 1e-7 * (20 + std::fabs(north)));
    } else {
      EXPECT_NEAR(end->lon, start.lon + Slope(lon, start.lat) / 3600, 1e-12);
      EXPECT_NEAR(end->lat, start.lat + north / 3600, 1e-12);
      EXPECT_NEAR(end->height, GetParam() == "GEOCON" ? 1 : 0, 1e-12);
    }
    // The inverse starts from the computed end, so an error in either direction shows up here.
    const std::optional<Place> back = m_grid.Inverse(*end);
    ASSERT_TRUE(back);
    EXPECT_NEAR(back->lon, start.lon, 1e-12);
    EXPECT_NEAR(back->lat, start.lat, 1e-12);
    EXPECT_NEAR(back->height, 0, 1e-12);
  }

  // Whatever was loaded, these must end without a fault.
  void ConvertAwkwardPoints() const {
    for (const Place place : {Place{10, 40},
                              {22.2, 43.2},
                              {9.7, 41},
                              {15.1, 41.3},
                              {NAN, 41},
                              {15, NAN},
                              {INFINITY, 1e300},
                              {15, 41, NAN}}) {
      // The results are dropped on purpose, since after damage any answer will do.
      m_grid.Forward(place);
      m_grid.Inverse(place);
    }
  }

  GridTransformation m_grid{GetParam()};
};

TEST_P(EveryGridMethod, ShiftsThereAndBackInEitherByteOrderAndMode) {
  // The object is of one kind or the other, so both questions are asked. Before a file exists,
  // neither may say yes, and loading and converting must fail.
  EXPECT_FALSE(kx_geogtran_is_available(m_grid.get()) || kx_verttran_is_available(m_grid.get()));
  EXPECT_EQ(m_grid.Load(), KX_LOAD_FAILED);
  EXPECT_FALSE(m_grid.Forward({15, 41}));
  for (const bool big : {false, true}) {
    SaveGridOf(GetParam(), big);
    EXPECT_TRUE(kx_geogtran_is_available(m_grid.get()) || kx_verttran_is_available(m_grid.get()));
    for (const int mode : {KX_GRID_IN_MEMORY, KX_GRID_ON_DEMAND}) {
      ASSERT_EQ(m_grid.Load(mode), KX_LOAD_DONE);
      for (const Place place :
           {Place{15.3, 41.2}, {10, 40}, {22, 43}, {10, 43}, {21.9, 42.9}, {10.1, 40.1}}) {
        ExpectShiftAt(place);
      }
      // The grid ends at 22 and fades out over one cell of 0.5, so 22.6 is beyond it. EGM84 still
      // converts there.
      EXPECT_EQ(m_grid.Forward({22.6, 41}).has_value(), GetParam() == "EGM84");
      EXPECT_FALSE(m_grid.Forward({NAN, 41}));
      EXPECT_FALSE(m_grid.Inverse({15, NAN}));
    }
  }
}

TEST_P(EveryGridMethod, LoadsOnlyTheCellsThatCoverAnArea) {
  for (const bool big : {false, true}) {
    SaveGridOf(GetParam(), big);
    // 12.2 to 14.9 degrees east and 40.6 to 41.9 north, in grads and from another meridian.
    const kx_extent area = {10.2 / 0.9, 40.6 / 0.9, 12.9 / 0.9, 41.9 / 0.9, 2, kPi / 200};
    ASSERT_EQ(m_grid.Load(KX_GRID_IN_MEMORY, area), KX_LOAD_DONE);
    // The first two places lie just outside the area but inside the cells that cover it, 12 to 15
    // by 40.5 to 42. Loading the nodes within the area alone would not serve them.
    for (const Place place : {Place{12.01, 40.51}, {14.99, 41.99}, {13.3, 41.2}})
      ExpectShiftAt(place);
    // This place is in the file but not among the cells loaded.
    EXPECT_FALSE(m_grid.Forward({21, 41}));
    // This area lies inside a single cell and contains no node, yet the four corners must be
    // loaded.
    ASSERT_EQ(m_grid.Load(KX_GRID_IN_MEMORY, Degrees(13.1, 41.1, 13.4, 41.4)), KX_LOAD_DONE);
    ExpectShiftAt({13.3, 41.2});
  }
  // No grid reaches latitude 91. Two of the methods report a plain failure instead of saying that
  // the area is outside.
  const bool tellsWhy = GetParam() != "GEOCON" && GetParam() != "NTv2";
  EXPECT_EQ(m_grid.Load(KX_GRID_IN_MEMORY, Degrees(12, 91, 14, 92)),
            tellsWhy ? KX_LOAD_OUTSIDE : KX_LOAD_FAILED);
}

TEST_P(EveryGridMethod, ServesBothSidesOfTheAntimeridian) {
  SaveGridOf(GetParam(), false, {170, 40, 0.5, 41, 7});
  // The nodes run from 170 to 190. The area has its west edge at 178 and its east edge at -178, a
  // west greater than the east, and so crosses the antimeridian.
  for (const auto& area : {std::optional<kx_extent>(), {Degrees(178, 40.6, -178, 41.9)}}) {
    ASSERT_EQ(m_grid.Load(KX_GRID_IN_MEMORY, area), KX_LOAD_DONE);
    ExpectShiftAt({179.3, 41.2});
    ExpectShiftAt({-179.3, 41.2});
  }
}

TEST_P(EveryGridMethod, AFailedReadConvertsNothing) {
  // So many rows that the point lies beyond what was read ahead with the header.
  const std::string path = Path(SaveGridOf(GetParam(), false, {10, -20, 0.5, 25, 219}));
  ASSERT_EQ(m_grid.Load(KX_GRID_ON_DEMAND), KX_LOAD_DONE);
  // The file is emptied after loading, so the nodes must be fetched from a file that no longer has
  // them. Of the 219 rows, more than 90 lie on either side of the point.
  std::filesystem::resize_file(path, 0);
  EXPECT_FALSE(m_grid.Forward({15.3, 41.2}));
  EXPECT_FALSE(m_grid.Inverse({15.3, 41.2}));
}

TEST_P(EveryGridMethod, NoPrefixThatLacksANodeLoads) {
  const std::string path = Path(SaveGridOf(GetParam()));
  // An NTv2 file closes with a record of 16 bytes that holds no nodes, so it may be cut off
  // without harm.
  const int endRecord = GetParam() == "NTv2" ? 16 : 0;
  const int64_t needed = std::filesystem::file_size(path) - endRecord;
  // The size has to go down: resize_file would fill a growing file with zeros, and it would no
  // longer be a prefix of the sound one.
  for (int64_t size = needed + endRecord; size >= 0; --size) {
    std::filesystem::resize_file(path, size);
    // Odd and even sizes take turns between the load modes. A short file must be refused at once,
    // even when its nodes would be read later.
    ASSERT_EQ(m_grid.Load(size % 2), size >= needed ? KX_LOAD_DONE : KX_LOAD_FAILED) << size;
  }
}

TEST_P(EveryGridMethod, RandomDamageLoadsOrFailsCleanly) {
  const std::string name = SaveGridOf(GetParam());
  const std::vector<uint8_t> sound = LoadFile(Path(name));
  const size_t header =
      GetParam() == "GEOCON" || GetParam() == "NTv2" || GetParam() == "VTGridFile" ? 360 : 100;
  // The fixed seed gives the same damage in each run, so a failure can be repeated.
  std::mt19937 random(1);
  int loaded = 0;
  for (int round = 0; round < 1500; ++round) {
    std::vector<uint8_t> bytes = sound;
    for (int wounds = 1 + random() % 4; wounds > 0; --wounds) {
      const uint8_t values[] = {0, 0x7f, 0x80, 0xff, 0xf0, static_cast<uint8_t>(random())};
      // Three rounds in four hit the header, where damage matters most to the reader. The fourth
      // may hit any byte of the file.
      bytes[random() % (round % 4 ? header : bytes.size())] = values[random() % 6];
    }
    Save(name, bytes);
    const auto area = round % 3 ? std::nullopt : std::optional(Degrees(14, 41, 23, 44));
    loaded += m_grid.Load(round % 2, area) == KX_LOAD_DONE;
    // This also runs after a failed load, which must leave an object that can still be called.
    ConvertAwkwardPoints();
  }
  // Guards the test itself: if nearly all files were refused, the conversions would hardly be
  // tried on damaged grids.
  EXPECT_GT(loaded, 100);
  EXPECT_EQ(loaded == 1500, GetParam() == "EGM84") << "only that has no header";
}

INSTANTIATE_TEST_SUITE_P(Grids, EveryGridMethod,
                         testing::Values("GEOCON", "NADCON", "HARN", "NTv2", "EGM84", "EGM96",
                                         "GEOID", "VDATUM", "VERTCON", "VTGridFile"),
                         [](const auto& method) { return method.param; });

TEST_F(GridTest, ANodeThatIsNoNumberShiftsNoPoint) {
  constexpr double kNorth = 14;  // No other node has this value.
  ASSERT_EQ(Saddle(22, 43), kNorth);
  const std::pair<const char*, double> cases[] = {
      {"GEOCON", kNorth}, {"GEOCON", 100},   {"NADCON", kNorth},
      {"NTv2", kNorth},   {"GEOID", kNorth}, {"EGM96_Natural_Spline", kNorth}};
  // The second GEOCON case damages a height shift, the others a value that belongs to the corner
  // at 22, 43.
  for (const auto& [method, value] : cases) {
    Bytes sound(false), damaged(false);
    sound.Put<float>(value);
    damaged.Put<float>(NAN);
    const std::string name = SaveGridOf(method);
    std::vector<uint8_t> bytes = LoadFile(Path(name));
    // Takes the last place where the value occurs. The file has to contain it, since the copy
    // needs four bytes to overwrite.
    std::ranges::copy(damaged, std::ranges::find_end(bytes, sound).begin());
    Save(name, bytes);
    GridTransformation grid(method);
    ASSERT_EQ(grid.Load(), KX_LOAD_DONE);
    // The point shares a cell with the damaged corner, so it must fail both ways, while the
    // distant point below still converts.
    EXPECT_FALSE(grid.Forward({21.9, 42.9})) << method;
    EXPECT_FALSE(grid.Inverse({21.9, 42.9})) << method;
    EXPECT_TRUE(grid.Forward({15, 41})) << method;
  }
}

TEST_F(GridTest, AGlobalGridHasNoMarginAtItsSeam) {
  for (const char* method : {"GEOCON", "NTv2"}) {
    SaveGridOf(method, false, {0, -90, 10, 37, 19});
    GridTransformation grid(method);
    ASSERT_EQ(grid.Load(), KX_LOAD_DONE);
    // The nodes run from 0 to 360, so -1 is 359 and lies between the last two columns. It must get
    // the full shift, with no fading towards an edge.
    EXPECT_NEAR((grid.Forward({-1, 41})->lat - 41) * 3600, Saddle(359, 41), 1e-8) << method;
  }
}

TEST_F(GridTest, AShiftFallsToZeroAcrossTheMargin) {
  for (const char* method : {"NADCON", "NTv2"}) {
    SaveGridOf(method);
    GridTransformation grid(method);
    ASSERT_EQ(grid.Load(), KX_LOAD_DONE);
    const auto seconds = [&](Place place) { return (grid.Forward(place)->lat - place.lat) * 3600; };
    // Half a cell past the edge leaves half the shift, a quarter of a cell leaves 0.75 and three
    // quarters leave 0.25. Beyond a corner the two factors multiply: 0.5 * 0.5 = 0.25.
    EXPECT_NEAR(seconds({22.25, 41}), Saddle(22, 41) / 2, 1e-9) << method;
    EXPECT_NEAR(seconds({9.875, 41}), Saddle(10, 41) * 0.75, 1e-9) << method;
    EXPECT_NEAR(seconds({15, 43.375}), Saddle(15, 43) / 4, 1e-9) << method;
    EXPECT_NEAR(seconds({9.75, 39.75}), Saddle(10, 40) / 4, 1e-9) << method;
  }
}

}  // namespace
}  // namespace tabrinx
