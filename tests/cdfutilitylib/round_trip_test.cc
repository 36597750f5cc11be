// What the encoders write, the decoders must read. Each side has its own tests against spelled-out
// bits, since a mistake that both share would pass here.

#include <gtest/gtest.h>

#include <bit>
#include <cmath>
#include <limits>
#include <random>

#include "cdfutilitylib/decoders/decompressor.h"
#include "cdfutilitylib/decoders/doubles.h"
#include "cdfutilitylib/decoders/strings.h"
#include "cdfutilitylib/encoders/compressor.h"
#include "cdfutilitylib/encoders/shapes/shape_wrapper.h"
#include "tests/support/test_columns.h"
#include "tests/support/test_shape.h"

namespace tabrinx::cdf {
namespace {

using enum CdfFieldType;
using std::nullopt;
using Bytes = std::vector<uint8_t>;
using Random = std::mt19937_64;

// Serves both as the resolution of the table and as the unit of the tolerances below, so the two
// change together.
constexpr double kResolution = 0.0001;

// The defaults suit the shape tests, which name just a shape type; the others start with the field
// type. `exact` is told to the compressor alone, so the decompressor has to learn from the chunk
// which form was written.
struct Coding {
  CdfFieldType type = kGeometry;
  uint32_t rasterStorageKind = 0;
  uint32_t shapeType = 0;
  bool exact = true;
  bool wide = true;
};

// Both sides are built from the same table and field. The record count is handed to the decoder
// from the original column.
Column RoundTrip(const Coding& coding, const Column& column) {
  TableInfo table;
  table.xyResolution = table.zResolution = table.mResolution = kResolution;
  field_info_t field;
  field.type = coding.type;
  field.rasterStorageKind = coding.rasterStorageKind;
  field.shapeType = coding.shapeType;
  field.hasWideCoordinates = coding.wide;

  CdfWrtBitStream writer;
  CreateCompressor(table, field, coding.exact)->Compress(column, &writer);
  // A copy of the exact size, so that the sanitizer sees any read beyond the chunk.
  const Bytes chunk(writer.GetBuffer().begin(), writer.GetBuffer().end());
  Column decoded = DecodeChunk(*CreateDecompressor(table, field), chunk, column.recordCount);
  EXPECT_EQ(decoded.recordCount, column.recordCount);
  return decoded;
}

// These overloads give one view of a record for each way in which a column stores its values.
// `std::visit` in `BytesAt` compiles only if every alternative has one, so a new kind of storage
// needs an overload here.
template <typename T>
std::span<const T> ElementsAt(const std::vector<T>& values, size_t record) {
  return {&values.at(record), 1};
}
template <typename T>
std::span<const T> ElementsAt(const PooledValues<T>& values, size_t record) {
  return values.At(record);
}
std::span<const uint8_t> ElementsAt(AllNull, size_t) { return {}; }

// Values are compared as raw bytes, which tells -0.0 from 0.0 and lets a NaN equal itself. An
// empty text or blob gives an empty vector, which differs from the `nullopt` of a null.
std::optional<Bytes> BytesAt(const Column& column, size_t record) {
  if (column.IsNull(record)) return nullopt;
  const auto bytesOf = [&](const auto& values) {
    const auto elements = ElementsAt(values, record);
    const auto* first = reinterpret_cast<const uint8_t*>(elements.data());
    return Bytes(first, first + elements.size_bytes());
  };
  return std::visit(bytesOf, column.values);
}

// The assertions leave this function only, so a caller goes on after a failure with its next
// column.
void ExpectSame(const Column& actual, const Column& expected) {
  for (int32_t record = 0; record < expected.recordCount; ++record) {
    ASSERT_EQ(BytesAt(actual, record), BytesAt(expected, record)) << "record " << record;
    // The kind of storage matters only where a value exists: a column of nulls may come back as
    // `AllNull` whatever it was before.
    if (expected.IsNull(record)) continue;
    ASSERT_EQ(actual.values.index(), expected.values.index());
  }
}

// Sequences of `values` that between them make an encoder choose each of its forms: single values,
// constants, the given order, random picks and long runs, each without and with nulls.
template <typename T>
std::vector<Nullable<T>> Arrangements(const std::vector<T>& values) {
  // A fixed seed makes the sequences the same in each run, so the arrangement number in a failure
  // trace can be looked up.
  Random random(6);
  // `values.back()` needs at least one value. Three values lead to 2 + 3 + 3 = 8 arrangements
  // without nulls, and to 25 in all with the two variants of each and the last one.
  std::vector<Nullable<T>> all = {{values.begin(), values.end()}, Nullable<T>(40, values.back())};
  for (size_t i = 0; i < std::min<size_t>(values.size(), 12); ++i) all.push_back({values[i]});
  // A limit of 1 gives single picks, since `random() % 1` is 0; a limit of 200 gives runs of 1 to
  // 200. The last run may carry the sequence past 1500.
  for (const size_t longestRun : {1, 3, 200}) {
    Nullable<T>& picks = all.emplace_back();
    while (picks.size() < 1500) {
      const T& value = values[random() % values.size()];
      picks.insert(picks.end(), 1 + random() % longestRun, value);
    }
  }
  // The count is taken beforehand because the loop appends to the vector it reads. For the same
  // reason the variants are made as copies, since a reference into `all` would dangle once it
  // grows.
  for (size_t i = 0, count = all.size(); i < count; ++i) {
    Nullable<T> scattered = all[i];
    for (std::optional<T>& value : scattered) {
      if (random() % 5 == 0) value = nullopt;
    }
    all.push_back(scattered);
    Nullable<T> framed = all[i];
    // A long stretch of nulls before the first value and one null after the last test the two ends
    // of a column.
    framed.insert(framed.begin(), 100, nullopt);
    framed.push_back(nullopt);
    all.push_back(framed);
  }
  all.push_back(Nullable<T>(9, nullopt));
  return all;
}

// Texts, blobs and others without a plain `ColumnOf` pass their own `makeColumn`. A braced list of
// values needs `T` spelled out at the call.
template <typename T>
void ExpectAllSurvive(const Coding& coding, const std::vector<T>& values,
                      Column (*makeColumn)(const Nullable<T>&) = ColumnOf<T>) {
  int index = 0;
  for (const Nullable<T>& arrangement : Arrangements(values)) {
    SCOPED_TRACE(testing::Message() << "arrangement " << index++);
    const Column column = makeColumn(arrangement);
    ExpectSame(RoundTrip(coding, column), column);
  }
}

// Extremes whose differences wrap; every category; a steady rise; values close to a negative mean.
template <typename T>
std::vector<std::vector<T>> IntegerSets() {
  constexpr T kMin = std::numeric_limits<T>::min();
  constexpr T kMax = std::numeric_limits<T>::max();
  std::vector<std::vector<T>> sets = {{kMin, kMax, 0, -1, 1, -2, kMin + 1, kMax - 1}, {}, {}, {}};
  Random random(7);
  for (T i = 0; i < 2000; ++i) {
    // The shift is 0 to 31 or 0 to 63 bits and keeps the sign, so both small and large numbers of
    // either sign turn up; unshifted random numbers would nearly all be large.
    sets[1].push_back(static_cast<T>(random()) >> random() % (8 * sizeof(T)));
    sets[2].push_back(1000 + 3 * i);
    // For `int32_t` these are -536870 to -536862. Even 2000 of them add up to about half of the
    // minimum, so their sum still fits the type.
    sets[3].push_back(kMin / 4000 + static_cast<T>(random() % 9));
  }
  return sets;
}

TEST(RoundTrip, Integers) {
  for (const std::vector<int32_t>& values : IntegerSets<int32_t>()) {
    ExpectAllSurvive({kInt32}, values);
    // The storage kind decides what a raster column holds: 1 goes with integers here, while the
    // tests below use 0 with texts and 2 with blobs.
    ExpectAllSurvive({kRaster, 1}, values);
  }
  for (const std::vector<int64_t>& values : IntegerSets<int64_t>()) {
    ExpectAllSurvive({kInt64}, values);
  }
  // Columns of 16-bit integers and object ids are held as `int32_t` in memory too.
  ExpectAllSurvive<int32_t>({kInt16}, {-32768, 32767, 0});
  ExpectAllSurvive<int32_t>({kObjectId}, {1, 2, 3, 70000});
}

TEST(RoundTrip, ExactDoublesKeepEveryBit) {
  using Limits = std::numeric_limits<double>;
  ExpectAllSurvive<double>({kDouble}, {0.0, -0.0, Limits::denorm_min(), Limits::lowest(), 0.1,
                                       Limits::infinity(), NaNDouble, -Limits::quiet_NaN(), 1.0});
  // The literals are floats widened to double. A double such as 0.1, which no float equals, could
  // not come back unchanged from a float field.
  ExpectAllSurvive<double>({kFloat}, {0.1f, -3e38f, 1e-45f});
}

TEST(RoundTrip, DecimalsLoseAtMostTheLastBits) {
  const std::vector<double> sets[] = {
      {1.15, 0.29, -1234.567, 0, 42}, {1e-15, 0.5}, {4e15, -7, 0.001}, {1.0 / 3, 2}};
  for (const std::vector<double>& values : sets) {
    for (const Nullable<double>& arrangement : Arrangements(values)) {
      const Column decoded = RoundTrip({.type = kDouble, .exact = false}, ColumnOf(arrangement));
      for (size_t i = 0; i < arrangement.size(); ++i) {
        ASSERT_EQ(decoded.IsNull(i), !arrangement[i]);
        if (!arrangement[i]) continue;
        // The bound is relative, 2^-44 or 256 times the epsilon of a double: about 2.4e-12 for 42.
        // For 0 it is 0, so a zero must return as exactly zero.
        ASSERT_NEAR(std::get<std::vector<double>>(decoded.values)[i], *arrangement[i],
                    std::abs(*arrangement[i]) * 0x1p-44);
      }
    }
  }
}

// The last two values lie next to each other in the given order, and their difference does not fit
// 64 bits: it wraps to 1.
TEST(RoundTrip, Dates) {
  ExpectAllSurvive<datetime_t>(
      {kDateTime}, {datetime_t(0), datetime_t(-1), datetime_t(-1000), datetime_t(999),
                    datetime_t(100, 1, 1, 0, 0, 0, 1), datetime_t(9999, 12, 31, 23, 59, 59, 999),
                    datetime_t(INT64_MAX), datetime_t(INT64_MIN)});
}

TEST(RoundTrip, Texts) {
  std::u16string everyByte;
  // Takes each code unit up to 0x100 and then every 61st, and stops below the surrogates, which
  // would not survive on their own.
  for (char16_t c = 1; c < 0xD800; c += c < 0x100 ? 1 : 61) everyByte += c;
  std::vector<std::u16string> words;
  Random random(8);
  for (int i = 0; i < 500; ++i) {
    // Words have 0 to 11 letters. The alphabet grows with `i % 26` from just "a" to all of a to z,
    // which mixes very repetitive words with varied ones.
    std::u16string& word = words.emplace_back(random() % 12, u' ');
    for (char16_t& c : word) c = static_cast<char16_t>(u'a' + random() % (1 + i % 26));
  }
  ExpectAllSurvive({kString}, words, TextColumn);
  // With no characters at all, the empty texts must still be told from the nulls among them.
  ExpectAllSurvive<std::u16string>({kString}, {u""}, TextColumn);
  ExpectAllSurvive<std::u16string>({kRaster, 0}, {u"a", u"aa", u"\U0001F600\uFFFF ", u""},
                                   TextColumn);

  // The length does not fit in 16 bits.
  const std::u16string longText(70000, u'x');
  // Surrogates without a partner are the one loss allowed: each comes back as U+FFFD, so the
  // expected column is written out separately.
  ExpectSame(RoundTrip({kString}, TextColumn({everyByte, longText, u"\xDC00-\xD800"})),
             TextColumn({everyByte, longText, u"\uFFFD-\uFFFD"}));
}

// The null GUID is a value here and must not turn into a null record. The second GUID has bytes
// that all differ, so any change of their order shows.
TEST(RoundTrip, Guids) {
  const std::vector<GUID> guids = {GUID_NULL,
                                   GuidConstant(u"{0A1B2C3D-4E5F-6071-8293-A4B5C6D7E8F9}"),
                                   GuidConstant(u"{FFFFFFFF-FFFF-FFFF-FFFF-FFFFFFFFFFFF}")};
  ExpectAllSurvive({kGuid}, guids);
  ExpectAllSurvive({kGlobalId}, guids);
}

TEST(RoundTrip, Blobs) {
  const std::vector<Bytes> blobs = {{}, {0}, {1, 2, 3}, {255, 0, 128, 7, 9}, Bytes(300, 0xA5)};
  ExpectAllSurvive({kRaster, 2}, blobs, BlobColumn);

  for (const Nullable<Bytes>& arrangement : Arrangements(blobs)) {
    // A blob field decodes to places in the chunk's blob data and not to the bytes. Nulls take no
    // room, and an empty blob has a place of size 0. The blobs in their given order lie at 0, 0,
    // 1, 4 and 9.
    Nullable<BlobLocation> locations;
    uint64_t end = 0;
    for (const std::optional<Bytes>& blob : arrangement) {
      locations.push_back(blob ? std::optional(BlobLocation{end, blob->size()}) : nullopt);
      if (blob) end += blob->size();
    }
    ExpectSame(RoundTrip({kBlob}, BlobColumn(arrangement)), ColumnOf(locations));
  }
}

// A type that the coders do not know is no error: the values are dropped, and the number of
// records stays.
TEST(RoundTrip, AFieldOfAnUnknownTypeIsNull) {
  ExpectSame(RoundTrip({CdfFieldType{13}}, ColumnOf<int32_t>({1, 2})), NullColumn(2));
}

// `bits` must stand at the first bit of the column and is left behind its last one, where the next
// column begins. The count comes from the caller.
template <typename T>
std::vector<T> ReadIntegerKeys(CdfRdBitStream& bits, size_t count) {
  ValueStream<T> stream;
  stream.Init(bits);
  std::vector<T> keys;
  stream.DecodeBlock(count, &keys);
  return keys;
}

TEST(RoundTrip, KeyColumnsFollowEachOtherAtAnyBit) {
  const std::vector<int64_t> dates = {INT64_MIN, -1, 0, 0, INT64_MAX};
  const std::vector<double> doubles = {-InfiniteDouble, -0.0, 0.1, 0.1, NaNDouble};
  const std::vector<std::u16string_view> texts = {u"", u"a", u"a", u"ab", u"é"};
  const std::vector<int32_t> records = {7, 0, 3, 4, INT32_MAX};
  for (int offset = 0; offset < 8; ++offset) {
    CdfWrtBitStream writer;
    // Leading zero bits move the first column to each of the eight places in a byte. `Flush` comes
    // once, after the last column, so that nothing aligns the columns in between.
    writer.WriteBits(0, offset);
    CreateIndexCompressor(kDateTime)->EncodeColumn(dates, &writer);
    CreateIndexCompressor(kDouble)->EncodeColumn(doubles, &writer);
    CreateIndexCompressor(kString)->EncodeColumn(texts, &writer);
    CreateIndexCompressor(kInt32)->EncodeColumn(records, &writer);
    writer.Flush();

    CdfRdBitStream bits(writer.GetBuffer());
    bits.Skip(offset);
    EXPECT_EQ(ReadIntegerKeys<int64_t>(bits, 5), dates);
    // The double and text columns open with a 32-bit word that these decompressors do not read, so
    // it is taken off first. The integer columns are read from their first bit.
    bits.ReadWord32();
    ExpectSame(DecodeFrom(DblDecompressor(), bits, 5),
               ColumnOf<double>({doubles.begin(), doubles.end()}));
    bits.ReadWord32();
    ExpectSame(DecodeFrom(BWTDecompressor(), bits, 5), TextColumn({texts.begin(), texts.end()}));
    EXPECT_EQ(ReadIntegerKeys<int32_t>(bits, 5), records);
  }
}

// Where the points of a block lie. Each makes the encoder take other turns.
enum class Layout { kAnywhere, kOnResolution, kOnCoarseGrid, kUpright, kStraight, kTinySteps };
// A new layout must be added here to be tested, and needs its own case in `ShapeMaker::NextPoint`.
// Failure traces print a layout as its number, with `kAnywhere` as 0.
constexpr Layout kLayouts[] = {Layout::kAnywhere, Layout::kOnResolution, Layout::kOnCoarseGrid,
                               Layout::kUpright,  Layout::kStraight,     Layout::kTinySteps};

// The position and the earlier points carry over from one `Make` to the next, so the shapes of a
// block lie near each other and share points. What a call returns therefore depends on the calls
// before it.
class ShapeMaker {
 public:
  explicit ShapeMaker(Layout layout) : m_layout(layout) {}

  TestShape Make(uint32_t type) {
    TestShape shape = {type};
    const GeometryType kind = ShapeTypeToGeometryType(type);
    // A curve replaces a segment, so a shape with curves needs two points. Counts run from 1 to
    // 14, or from 2 to 15 with curves.
    const size_t fewest = (type & kShapeHasCurves) != 0 ? 2 : 1;
    const size_t count = kind == GeometryType::kPoint ? 1 : fewest + Below(14);
    // At the first point the inner loop runs exactly once, so the first part starts at 0. Later,
    // two starts at the same point leave an empty part between them.
    for (size_t i = 0; i < count; ++i) {
      // Parts of one point are common, and now and then there is one of none.
      while (i == 0 ? shape.partStarts.empty() : Below(6) == 0) shape.partStarts.push_back(i);
      shape.points.push_back(NextPoint());
      shape.zs.push_back(Anywhere());
      shape.ms.push_back(i > 0 && Below(4) == 0 ? NaNDouble : Anywhere());
      shape.ids.push_back(static_cast<int32_t>(m_random()) >> Below(32));
      for (int axis = 0; axis < 3; ++axis) shape.normals.push_back(static_cast<float>(Anywhere()));
    }
    // Two floats for each point, borrowed from the three of its normal.
    shape.textureCoordinates = {shape.normals.begin(), shape.normals.begin() + 2 * count};
    shape.materialOffsets = {0, 3, 3 + static_cast<uint32_t>(Below(7))};
    shape.curveTypes = {kBezierSegment, kEllipticArcSegment, 3, kCircularArcSegment};
    // There are `count - 1` segments and at most one curve on each; a single point gets none.
    shape.curveTypes.resize(std::min(count - 1, shape.curveTypes.size()));
    return shape;
  }

 private:
  size_t Below(size_t limit) { return m_random() % limit; }
  // Whole numbers from `-reach` to `reach`, both included. The cast comes before the subtraction,
  // which would wrap in unsigned arithmetic.
  double Within(size_t reach) { return static_cast<double>(Below(2 * reach + 1)) - reach; }
  // Up to about 1000 in either direction. The odd divisor keeps nearly all results off the grid of
  // `kResolution`.
  double Anywhere() { return Within(1'000'000'000) / 999'983; }

  WKSPoint NextPoint() {
    // One point in seven repeats an earlier one, perhaps from another shape. It is not stored
    // again, so the turns of `kUpright` follow the new points only.
    if (!m_points.empty() && Below(7) == 0) return m_points[Below(m_points.size())];
    double unit = kResolution;
    switch (m_layout) {
      case Layout::kAnywhere:
        return m_points.emplace_back(WKSPoint{Anywhere(), Anywhere()});
      case Layout::kOnResolution:
        // `m_cell` counts whole steps and is scaled only at the return, so rounding errors do not
        // add up from point to point.
        m_cell += WKSPoint{Within(50000), Within(50000)};
        break;
      case Layout::kOnCoarseGrid:
        m_cell += WKSPoint{Within(9), Within(9)};
        unit = 0.25;
        break;
      case Layout::kUpright:
        (m_points.size() % 2 == 0 ? m_cell.x : m_cell.y) += Within(50000);
        break;
      case Layout::kStraight:
        m_cell += WKSPoint(4, 3) * Within(1000);
        break;
      case Layout::kTinySteps:
        m_cell += WKSPoint{Within(2), Within(2)};
        break;
    }
    // The shift is 123456 and -7 steps of `kResolution`: the points stay on that grid, but those
    // of the coarse layout are no longer multiples of 0.25.
    return m_points.emplace_back(m_cell * unit + WKSPoint(12.3456, -0.0007));
  }

  Layout m_layout;
  Random m_random{9};
  WKSPoint m_cell{0, 0};
  std::vector<WKSPoint> m_points;
};

Nullable<Bytes> MakeShapes(Layout layout, uint32_t type) {
  ShapeMaker maker(layout);
  Nullable<Bytes> shapes;
  // Records 0, 9, 18 and so on are null, so a block starts with a null and holds 177 shapes.
  for (int i = 0; i < 200; ++i) {
    shapes.push_back(i % 9 == 0 ? nullopt : std::optional(maker.Make(type).Bytes()));
  }
  return shapes;
}

constexpr uint32_t kZMAndIds = kShapeHasZs | kShapeHasMs | kShapeHasIDs;
constexpr uint32_t kPatch = kShapeGeneralMultiPatch | kShapeHasZs;
constexpr uint32_t kWholeTail = kShapeHasNormals | kShapeHasTextures | kShapeHasMaterials;

// As the decoder spells them: the basic type where one says it all.
constexpr uint32_t kShapeTypes[] = {
    kShapePoint,
    kShapePointZ,
    kShapePointM,
    kShapeGeneralPoint | kZMAndIds,
    kShapeMultipoint,
    kShapeMultipointZM,
    kShapeMultipointM,
    kShapeGeneralMultipoint | kZMAndIds,
    kShapePolyline,
    kShapePolylineZ,
    kShapePolylineM,
    kShapeGeneralPolyline | kShapeHasIDs,
    kShapePolygon,
    kShapePolygonZM,
    kPatch,
    kPatch | kShapeHasTextures,
    kPatch | kZMAndIds | kWholeTail,
};

TEST(RoundTrip, ExactShapesKeepEveryByte) {
  for (const uint32_t type : kShapeTypes) {
    for (const Layout layout : kLayouts) {
      SCOPED_TRACE(testing::Message()
                   << std::hex << type << " layout " << static_cast<int>(layout));
      const Column column = ShapeColumn(MakeShapes(layout, type));
      ExpectSame(RoundTrip({.shapeType = type}, column), column);
    }
  }
}

TEST(RoundTrip, CurvesKeepEveryByteButTheirBox) {
  // Clears the box, which follows the 4-byte type, on both sides of the comparison. Null records
  // have no bytes to clear.
  const auto withoutBoxes = [](Column column) {
    Shapes& shapes = std::get<Shapes>(column.values);
    for (const Shapes::Entry& entry : shapes.entries) {
      if (entry.length != 0) std::fill_n(&shapes.pool[entry.offset + 4], kShapeBoxSize, 0);
    }
    return column;
  };
  for (const uint32_t type : {kShapeGeneralPolyline | kShapeHasCurves,
                              kShapeGeneralPolygon | kShapeHasCurves | kZMAndIds}) {
    const Column column = ShapeColumn(MakeShapes(Layout::kOnCoarseGrid, type));
    ExpectSame(withoutBoxes(RoundTrip({.shapeType = type}, column)), withoutBoxes(column));
  }
}

void ExpectNear(std::span<const uint8_t> actual, std::span<const uint8_t> expected, double error) {
  ASSERT_EQ(actual.size(), expected.size());
  for (size_t at = 0; at < expected.size(); at += sizeof(double)) {
    const double a = LoadLittleEndian<double>(&actual[at]);
    const double b = LoadLittleEndian<double>(&expected[at]);
    // A NaN must come back as a NaN, and a NaN in place of a number fails too, since no comparison
    // with it holds.
    ASSERT_TRUE(std::isnan(b) ? std::isnan(a) : std::abs(a - b) <= error) << a << " " << b;
  }
}

// `xyError` depends on the layout, but z may be off by half a step plus a little for rounding, and
// m by 0.001 whatever the layout. Ids must match exactly.
void ExpectNear(const ShapeWrapper& actual, const ShapeWrapper& expected, double xyError) {
  ASSERT_EQ(actual.PointCount(), expected.PointCount());
  ASSERT_EQ(actual.PartCount(), expected.PartCount());
  for (uint32_t i = 0; i < expected.PointCount(); ++i) {
    ASSERT_NEAR(actual.Point(i).x, expected.Point(i).x, xyError);
    ASSERT_NEAR(actual.Point(i).y, expected.Point(i).y, xyError);
  }
  ExpectNear(actual.Zs(), expected.Zs(), 0.501 * kResolution);
  ExpectNear(actual.Ms(), expected.Ms(), 0.001);
  ASSERT_TRUE(std::ranges::equal(actual.Ids(), expected.Ids()));
}

TEST(RoundTrip, RoundedShapesStayOnTheGridOrWithinHalfAStep) {
  // Exact with wide coordinates is left out, since the test of exact shapes demands every byte of
  // it.
  const Coding codings[] = {{.exact = false}, {.exact = false, .wide = false}, {.wide = false}};
  for (Coding coding : codings) {
    for (const uint32_t type : {kShapeGeneralPolygon | kZMAndIds, kPatch | kWholeTail}) {
      for (const Layout layout : kLayouts) {
        SCOPED_TRACE(testing::Message() << "exact " << coding.exact << " wide " << coding.wide
                                        << " layout " << static_cast<int>(layout));
        coding.shapeType = type;
        const Nullable<Bytes> shapes = MakeShapes(layout, type);
        const Column decoded = RoundTrip(coding, ShapeColumn(shapes));
        // A correction that is cut to 32 bits can move a point as far again.
        const double offGrid = coding.exact ? 1.002 : 0.501;
        // Points that already lie on the grid must return almost unchanged, within 1e-7. Only
        // `kAnywhere` gets the tolerance for rounding.
        const double error = kResolution * (layout == Layout::kAnywhere ? offGrid : 0.001);
        for (size_t i = 0; i < shapes.size(); ++i) {
          ASSERT_EQ(decoded.IsNull(i), !shapes[i]);
          if (!shapes[i]) continue;
          const Bytes actual = *BytesAt(decoded, i);
          ASSERT_NO_FATAL_FAILURE(
              ExpectNear(ShapeWrapper(actual), ShapeWrapper(*shapes[i]), error));
        }
      }
    }
  }
}

// From about 10^8 steps on, rounding in the turned frame exceeds the tolerance of the search for
// grid points, and a point on a straight line lies on the border between two cells.
TEST(RoundTrip, LongStraightSegmentsStayOnTheGrid) {
  Random random(10);
  for (const double reach : {1e3, 1e6, 1e9}) {
    for (int trial = 0; trial < 100; ++trial) {
      TestShape line = {kShapePolyline, {}, {0}};
      // Whole numbers in `heading` and `along` put each point on the grid. x is at least 1 and
      // `along` grows each time, so no two points coincide.
      const WKSPoint heading{1.0 + random() % 40, random() % 81 - 40.0};
      double along = 0;
      for (int i = 0; i < 30; ++i) {
        along += static_cast<double>(1 + random() % static_cast<uint64_t>(reach));
        line.points.push_back(heading * along * kResolution);
      }
      const Bytes record = line.Bytes();
      const Column decoded =
          RoundTrip({.shapeType = line.type, .exact = false}, ShapeColumn({record}));
      const Bytes actual = *BytesAt(decoded, 0);
      // Coordinates reach about 1.2e8, where neighbouring doubles are 1.5e-8 apart, well within
      // this bound of 1e-6.
      ASSERT_NO_FATAL_FAILURE(
          ExpectNear(ShapeWrapper(actual), ShapeWrapper(record), 0.01 * kResolution))
          << reach;
    }
  }
}

TEST(RoundTrip, EmptyShapesAreNull) {
  const Bytes empty = TestShape{kShapePolyline}.Bytes();
  // One default-constructed point is enough to make the whole shape null, while a point at (0, 0),
  // as in `line`, is an ordinary one.
  const Bytes unplaced = TestShape{kShapePolyline, {WKSPoint(), {1, 1}}, {0}}.Bytes();
  const Bytes line = TestShape{kShapePolyline, {{0, 0}, {1, 1}}, {0}}.Bytes();
  const Coding coding = {.shapeType = kShapePolyline};
  ExpectSame(RoundTrip(coding, NullColumn(3)), NullColumn(3));
  ExpectSame(RoundTrip(coding, ShapeColumn({empty, nullopt, unplaced})), NullColumn(3));
  // With nulls on both sides, the line must still end up at its own record.
  ExpectSame(RoundTrip(coding, ShapeColumn({empty, unplaced, line, empty})),
             ShapeColumn({nullopt, nullopt, line, nullopt}));
}

TEST(RoundTrip, AShapeWithoutTheIdsOfItsBlockGetsNone) {
  ShapeMaker maker(Layout::kAnywhere);
  const uint32_t withIds = kShapeGeneralPolygon | kZMAndIds;
  const Column polygons =
      ShapeColumn({maker.Make(kShapePolygonZM).Bytes(), maker.Make(withIds).Bytes()});
  ExpectSame(RoundTrip({.shapeType = withIds}, polygons), polygons);
  const Column patches = ShapeColumn(
      {maker.Make(kPatch | kShapeHasIDs).Bytes(), maker.Make(kPatch | kWholeTail).Bytes()});
  // The field's type names neither ids nor the tail, so each record has to keep its own flags.
  ExpectSame(RoundTrip({.shapeType = kPatch}, patches), patches);
}

TEST(RoundTrip, ExactShapesKeepAwkwardCoordinates) {
  // Has a negative zero, the smallest denormal, z values that no grid can hold and an m below the
  // range of a float; 1e9 is 10^13 steps, more than 32 bits can count.
  const TestShape shape = {.type = kShapePolylineZM,
                           .points = {{0, 0}, {-0.0, 0}, {5e-324, -1e-300}, {1e9, -1e9}, {0, 0}},
                           .partStarts = {0},
                           .zs = {1e300, -InfiniteDouble, -0.0, 133 * kResolution, 1},
                           .ms = {-1e39, 0.133, NaNDouble, 1e-9, 2}};
  const Column column = ShapeColumn({shape.Bytes()});
  ExpectSame(RoundTrip({.shapeType = shape.type}, column), column);
}

}  // namespace
}  // namespace tabrinx::cdf
