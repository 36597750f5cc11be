// Whole chunks and key columns, spelled out bit by bit. No decoder takes part.

#include "cdfutilitylib/encoders/compressor.h"

#include <gtest/gtest.h>

#include <cmath>
#include <random>

#include "cdfutilitylib/format/error.h"
#include "tests/cdfutilitylib/encoders/written_bits.h"
#include "tests/support/test_columns.h"

namespace tabrinx::cdf {
namespace {

using enum CdfFieldType;
using std::nullopt;

std::unique_ptr<ICDFCompressor> CompressorOf(CdfFieldType type, bool exact = false,
                                             uint32_t rasterStorageKind = 0) {
  // The table settings stay at their defaults, so a chunk depends on the field type, the storage
  // kind and `exact` alone.
  field_info_t field;
  field.type = type;
  field.rasterStorageKind = rasterStorageKind;
  return CreateCompressor({}, field, exact);
}

std::string Chunk(CdfFieldType type, const Column& column, bool exact = false) {
  return ChunkBits(*CompressorOf(type, exact), column);
}

std::string RasterChunk(uint32_t storageKind, const Column& column) {
  return ChunkBits(*CompressorOf(kRaster, false, storageKind), column);
}

TEST(Factories, ChooseByFieldType) {
  // For a field type: the column type its chunk compressor reports, the type its scalar compressor
  // reports, and whether it can be a key. Narrow types share the compressor of a wider one, as
  // kInt16 does with kInt32. kGuid and kGlobalId both become texts, but kGlobalId alone has an
  // index compressor.
  const struct {
    CdfFieldType type, column, scalar;
    bool isKey;
  } cases[] = {
      {kInt16, kInt32, kInt32, true},
      {kObjectId, kInt32, kInt32, true},
      {kInt64, kInt64, kInt64, true},
      {kFloat, kDouble, kDouble, true},
      {kString, kString, kString, true},
      {kDateTime, kDateTime, kUnknown, true},
      {kGuid, kString, kUnknown, false},
      {kGlobalId, kString, kUnknown, true},
      {kBlob, kBlob, kUnknown, false},
      {kRaster, kRaster, kUnknown, false},
      {CdfFieldType{12}, kUnknown, kUnknown, false},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(static_cast<int>(c.type));
    EXPECT_EQ(CompressorOf(c.type)->GetFieldType(), c.column);
    EXPECT_EQ(CreateScalarCompressor(c.type)->GetFieldType(), c.scalar);
    EXPECT_EQ(CreateIndexCompressor(c.type) != nullptr, c.isKey);
  }
  // A type without a compressor of its own still gives a chunk, made of four bytes that do not
  // depend on the column.
  EXPECT_EQ(Chunk(kUnknown, ColumnOf<int32_t>({1, 2})), BitsOf(Bytes{0xEF, 0xCD, 0xAB, 0x00}));
}

TEST(Compressors, RefuseAColumnOfAnotherKind) {
  EXPECT_THROW(Chunk(kDouble, ColumnOf<int32_t>({1})), Error);
  EXPECT_THROW(Chunk(kInt32, ColumnOf<int64_t>({1})), Error);
}

TEST(IntegerChunk, HasRunsOnlyWhereTheyAreCheaper) {
  // A constant stream spends no bits on its values, so runs could not save anything here.
  Nullable<int32_t> values(1000, 7);
  EXPECT_EQ(Chunk(kInt32, ColumnOf(values)), Bits(kZeroWord + "0" + ConstantStream(7) + "|"));
  EXPECT_EQ(Chunk(kInt64, NullColumn(1000)), Bits(kZeroWord + "0" + NullStream(8) + "|"));

  values.assign(500, 1);
  values.resize(1000, 2);
  // The run values 1 and 2 are both one more than the value before them, counting from 0. The
  // stream thus has a sole symbol and is complete with its header.
  const std::string stepsOfOne = "0 0 0 0 100000 100000 1";
  // The leading 1 says that runs follow. Both runs have 500 values and a length is stored less
  // one, hence the constant 499, and again no value bits come after the headers.
  EXPECT_EQ(Chunk(kInt32, ColumnOf(values)),
            Bits(kZeroWord + "1" + stepsOfOne + ConstantStream(499) + "|"));
}

TEST(IntegerChunk, ARunOfNullsIsNotARunOfZeros) {
  Nullable<int32_t> values(300, 0);
  values.resize(400, nullopt);
  // The null run has to keep its own code in the stream of run values, or it would come back as
  // 100 more zeros.
  const Stream runs = StreamOf({0, nullopt});
  const Stream lengths = StreamOf({299, 99});
  // Both headers come first, then the value and the length of one run after the other. A decoder
  // needs this order to read run by run.
  EXPECT_EQ(Chunk(kInt32, ColumnOf(values)),
            Bits(kZeroWord + "1" + runs.header + lengths.header + "|" + runs.values[0] +
                 lengths.values[0] + runs.values[1] + lengths.values[1] + "|"));
}

TEST(DoubleChunk, HasTheFewestDecimalsThatHoldEveryValue) {
  // Builds the decimal form: the number of decimals, then one stream of the values scaled by that
  // power of ten. Three decimals turn 2.25 into 2250.
  const auto decimals = [](int count, const Nullable<int64_t>& scaled) {
    const Stream stream = StreamOf(scaled);
    return Bits(kZeroWord + Groups(count) + stream.header + "|" + stream.AllValues() + "|");
  };
  EXPECT_EQ(Chunk(kDouble, ColumnOf<double>({1.5, 2.25, nullopt, 3.125})),
            decimals(3, {1500, 2250, nullopt, 3125}));
  // In doubles 1.15 * 100 is slightly less than 115 and 0.29 * 100 slightly less than 29, so the
  // scaled values must be rounded, not cut off.
  EXPECT_EQ(Chunk(kDouble, ColumnOf<double>({1.15, 0.29})), decimals(2, {115, 29}));
  EXPECT_EQ(Chunk(kDouble, NullColumn(2)), decimals(0, {nullopt, nullopt}));
}

TEST(DoubleChunk, IsLosslessWhereDecimalsWouldNotDo) {
  // An integer has no negative zero, NaN or infinity. The last pair needs five decimals for
  // 0.00001, and 1e15 scaled by 1e5 is 1e20, more than 64 bits hold.
  const Nullable<double> cases[] = {
      {-0.0}, {1.0, NAN}, {INFINITY}, {1e-16}, {0x1p52}, {1e15, 0.00001},
  };
  for (const Nullable<double>& values : cases) {
    const std::string chunk = Chunk(kDouble, ColumnOf(values));
    // The count of decimals follows the 32 bits of the first word. 127 stands for the lossless
    // form and takes two groups of six bits.
    EXPECT_EQ(chunk.substr(32, 12), Groups(127));
    EXPECT_EQ(chunk, Chunk(kDouble, ColumnOf(values), /*exact=*/true));
  }
}

TEST(DoubleChunk, LosslessFormHasFractionsAndTopBits) {
  const std::string start = kZeroWord + Groups(127);
  EXPECT_EQ(Chunk(kDouble, ColumnOf<double>({1.0}), true),
            Bits(start + ConstantStream(0) + ConstantStream(1023) + "|"));
  EXPECT_EQ(Chunk(kDouble, NullColumn(3), true), Bits(start + NullStream(8) + "|"));

  // A double is split into its low 52 bits and the 12 bits of sign and exponent. 1.5 gives 2^51
  // and 1023; -2.0 gives 0 and 2048 + 1024, where 2048 is the sign.
  const Stream fractions = StreamOf<int64_t>({int64_t{1} << 51, nullopt, 0});
  const Stream tops = StreamOf({1023, 2048 + 1024});
  // A null stands in the stream of fractions and has no top bits, so the second list of values is
  // one shorter than the column.
  EXPECT_EQ(
      Chunk(kDouble, ColumnOf<double>({1.5, nullopt, -2.0}), true),
      Bits(start + fractions.header + tops.header + "|" + fractions.values[0] + tops.values[0] +
           fractions.values[1] + fractions.values[2] + tops.values[1] + "|"));
}

TEST(TextChunk, AllNullAndAllEmptyAreOneByte) {
  // A column without rows is stored like one of nulls.
  EXPECT_EQ(Chunk(kString, NullColumn(0)), kMarker + Field(0, 8));
  EXPECT_EQ(Chunk(kString, TextColumn({nullopt, nullopt})), kMarker + Field(0, 8));
  EXPECT_EQ(Chunk(kString, TextColumn({u"", u""})), kMarker + Field(1, 8));
}

TEST(TextChunk, HasAlphabetAndDistances) {
  // The transform of a b 0 b 0 is b b 0 0 a, with the primary index 2.
  const Stream alphabet = StreamOf({0, 'a', 'b'});
  // The suffixes sort as 0, 0b0, ab0b0, b0, b0b0. The characters before them, with the last one
  // before the whole text, give the transform, and the whole text is the suffix at index 2.
  const Stream distances = StreamOf({2, 3, 1, 1, 0});
  // The four bytes are the alphabet size, the primary index, the length of the transformed text
  // and the number of distances. The 0 after the alphabet header says that no repeat counts
  // follow.
  EXPECT_EQ(Chunk(kString, TextColumn({u"ab", u"b"})),
            Bits(kMarker + BitsOf(Bytes{3, 2, 5, 5}) + alphabet.header + "0" + distances.header +
                 "|" + alphabet.AllValues() + distances.AllValues() + "|"));
}

TEST(TextChunk, StoresEqualNeighboursOnceWhereThatIsCheaper) {
  // The transform of 256 0 0 is 0 256 0, with the primary index 2.
  Nullable<std::u16string> texts(5000, nullopt);
  // In the text a null is 256 and its end 0, while an empty value is just the end. Storing
  // neighbours once leaves three characters of 10000 values.
  texts.resize(10000, u"");
  // A suffix that begins another one sorts before it: 0, then 0 0, then 256 0 0. Sorting rotations
  // instead would give a different transform here.
  const Stream alphabet = StreamOf({0, 256});
  const Stream distances = StreamOf({0, 0, 1, 0, 0});
  // Both runs have 5000 values, stored less one as the constant 4999.
  EXPECT_EQ(Chunk(kString, TextColumn(texts)),
            Bits(kMarker + BitsOf(Bytes{2, 2, 3, 5}) + alphabet.header + "1" + distances.header +
                 ConstantStream(4999) + "|" + alphabet.AllValues() + distances.AllValues() + "|"));
}

TEST(TextChunk, RefusesTheCharacterThatEndsAValue) {
  // The length is passed explicitly because a literal alone would end at the zero. Stored as it
  // is, the value would read back as two.
  EXPECT_THROW(Chunk(kString, TextColumn({std::u16string(u"a\0b", 3)})), Error);
}

TEST(TextChunk, HoldsGuidsAsTheirTexts) {
  constexpr char16_t kText[] = u"{0A1B2C3D-4E5F-6071-8293-A4B5C6D7E8F9}";
  EXPECT_EQ(Chunk(kGuid, ColumnOf<GUID>({GuidFromText(kText), nullopt})),
            Chunk(kString, TextColumn({kText, nullopt})));
}

TEST(BlobChunk, HasLengthsAndOnlyForRastersTheBytes) {
  // Two set bits mean that there are nulls and nothing else. A column without blobs has no nulls,
  // so it goes on to a stream of lengths with no values in it.
  EXPECT_EQ(Chunk(kBlob, NullColumn(4)), Bits(kMarker + "1 1|"));
  EXPECT_EQ(Chunk(kBlob, BlobColumn({})), Bits(kMarker + "0 0" + ConstantStream(0) + "|"));

  const Column blobs = BlobColumn({nullopt, Bytes{1, 2, 3}});
  const Stream lengths = StreamOf({nullopt, 3});
  const std::string start = kMarker + "1 0 0" + lengths.header + "|" + lengths.AllValues();
  EXPECT_EQ(Chunk(kBlob, blobs), Bits(start + "|"));
  // The bytes come right after the bits of the lengths, without alignment. For a plain blob field
  // the chunk ends before them.
  EXPECT_EQ(RasterChunk(2, blobs), Bits(start + BitsOf(Bytes{1, 2, 3}) + "|"));
}

TEST(RasterChunk, HasTextsOrIdentifiers) {
  // Storage kind 0 holds texts, kind 1 integer identifiers and kind 2, tested above, the bytes
  // themselves.
  EXPECT_EQ(RasterChunk(0, TextColumn({u"a"})), Chunk(kString, TextColumn({u"a"})));
  EXPECT_EQ(RasterChunk(1, NullColumn(2)), Bits(kMarker + "1|"));
  const Stream ids = StreamOf({40, nullopt, 41});
  EXPECT_EQ(RasterChunk(1, ColumnOf<int32_t>({40, nullopt, 41})),
            Bits(kMarker + "0 1 1" + ids.header + "|" + ids.AllValues() + "|"));
}

TEST(DateChunk, SplitsOffTheMillisecondsRoundingDown) {
  EXPECT_EQ(Chunk(kDateTime, NullColumn(2)), Bits(kMarker + "1 11|"));
  // -1 ms is second -1 plus 999 ms, and 1500 ms is second 1 plus 500. Rounding down keeps the
  // fraction within 0 to 999 for dates before the epoch too. A null has no fraction.
  const Stream seconds = StreamOf<int64_t>({-1, nullopt, 1});
  const Stream fractions = StreamOf({999, 500});
  EXPECT_EQ(Chunk(kDateTime, ColumnOf<datetime_t>({datetime_t(-1), nullopt, datetime_t(1500)})),
            Bits(kMarker + "0 11" + seconds.header + fractions.header + "|" + seconds.values[0] +
                 fractions.values[0] + seconds.values[1] + seconds.values[2] + fractions.values[1] +
                 "|"));
}

TEST(KeyColumns, FollowEachOtherWithoutPadding) {
  const int32_t integers[] = {5, 6, 7, 8};
  const double doubles[] = {1.0, 1.0};
  const std::u16string_view texts[] = {u"", u""};
  CdfWrtBitStream writer;
  CreateIndexCompressor(kInt32)->EncodeColumn(integers, &writer);
  CreateIndexCompressor(kGlobalId)->EncodeColumn(texts, &writer);
  CreateIndexCompressor(kFloat)->EncodeColumn(doubles, &writer);
  // The integers take 31 bits, so the cut removes the padding bit of the last byte and the texts
  // start in the middle of a byte. The doubles have the lossless form although 1.0 needs no
  // decimals.
  EXPECT_EQ(WrittenBits(writer),
            Bits(BitsOf(Bytes{0x20, 0x10, 0x47, 0x06}).substr(0, 31) + kMarker + Field(1, 8) +
                 kZeroWord + Groups(127) + ConstantStream(0) + ConstantStream(1023) + "|"));
  // A header of 26 bits in whole bytes, and the cost.
  EXPECT_EQ(CreateIndexCompressor(kInt32)->EstimateColumnBits(integers), 32u + 31);
}

TEST(KeyColumns, EstimatesAreCloseAndNeverTooLow) {
  std::mt19937_64 random(4);
  std::vector<int64_t> integers;  // of nearly every category, for the longest header
  std::vector<double> doubles;
  std::vector<std::u16string> owned;
  for (int i = 0; i < 5000; ++i) {
    // The random shift spreads the magnitudes over the whole range; unshifted values would nearly
    // all be of the largest ones.
    integers.push_back(static_cast<int64_t>(random()) >> random() % 64);
    doubles.push_back(static_cast<double>(integers.back()) / 3);
    // Characters start at 1 because 0 would be refused as the end of a value.
    owned.emplace_back(random() % 5, static_cast<char16_t>(1 + random() % 1000));
  }
  // The views point into `owned`, which must be complete before they are taken.
  const std::vector<std::u16string_view> texts(owned.begin(), owned.end());
  const std::pair<CdfFieldType, KeyValues> columns[] = {
      {kDateTime, integers}, {kDouble, doubles}, {kString, texts}};
  for (const auto& [type, keys] : columns) {
    const std::unique_ptr<ICDFIndexCompressor> compressor = CreateIndexCompressor(type);
    const uint64_t estimate = compressor->EstimateColumnBits(keys);
    CdfWrtBitStream writer;
    compressor->EncodeColumn(keys, &writer);
    // The estimate must be an upper bound, and by the next check less than two percent above the
    // real size.
    EXPECT_GE(estimate, writer.GetBitPosition());
    EXPECT_LT(estimate, writer.GetBitPosition() * 102 / 100);
  }
}

}  // namespace
}  // namespace tabrinx::cdf
