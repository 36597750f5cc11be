/*
 * Reads and writes the older form of an index, which has one key field and big-endian numbers. The
 * file header leads to a directory, the directory to the root, and the tree pages below hold the
 * entries. In a page each key is stored by its difference from the one before, numbers as deltas
 * and texts by the bytes they share, so entries can only be read from the first on and have to be
 * written in order. Each key is followed by one reference, a record number on a leaf or a child's
 * page number above, stored as its distance from the page's least. The reading and writing
 * functions mirror each other bit by bit and must be changed together.
 */
#include "cdfutilitylib/index/page_9x0.h"

#include <algorithm>
#include <array>
#include <bit>
#include <numeric>
#include <string_view>
#include <type_traits>

#include "cdfutilitylib/decoders/streams/bit_reader.h"
#include "cdfutilitylib/format/error.h"

namespace tabrinx::cdf {
namespace {

constexpr uint32_t kFileHeaderKind = 1;
constexpr uint32_t kDirectoryKind = 2;
constexpr uint32_t kStorageSignature = 0x53545247;  // "STRG"
constexpr uint32_t kStorageVersion = 1;
constexpr uint32_t kTreePageLength = 8176;
// Counted from the directory's byte 16: the count and the name's length, then after the name four
// more words, 6 * 4 bytes in all.
constexpr uint32_t kDirectoryLengthWithoutName = 24;
constexpr size_t kDirectoryNumberOffset = 24;
constexpr size_t kCountOffset = 16;  // in the directory and in the tree
// The seven words that KeyPageCompressor9x0::Encode puts before the entries.
constexpr size_t kTreeHeaderSize = 28;
// The count has 32 bits here, and stored pages may hold one entry more than ours.
constexpr size_t kMaxStoredEntries = kMaxPageEntries + 1;

// A key of 8 bytes and two references, and a unit of a text, in lists that grow by doubling.
constexpr size_t kBytesForEntry = 3 * 16;
// While a list doubles, the old buffer and one of twice its size exist together, hence three times
// the size of an element.
constexpr size_t kBytesForSymbol = 3 * sizeof(char16_t);

constexpr size_t kByteValues = 256;
// 128 different bytes still get by with 7 bits each. From 129 on a symbol would need 8 bits, as
// many as the byte itself, so a list would save nothing.
constexpr size_t kMaxListedBytes = 128;
constexpr uint32_t kNoAlphabet = 255;

uint32_t TagOf(CdfFieldType type) {
  // For int64_t keys this gives 0x00030101. No tag is 0, the value that marks a directory entry as
  // not in use.
  const auto tag = [](uint32_t typeCode) { return typeCode << 16 | 0x0101; };
  switch (type) {
    case CdfFieldType::kInt16:
      return tag(1);
    case CdfFieldType::kInt32:
    case CdfFieldType::kObjectId:
      return tag(2);
    case CdfFieldType::kInt64:
    case CdfFieldType::kDateTime:
      return tag(3);
    case CdfFieldType::kFloat:
      return tag(4);
    case CdfFieldType::kDouble:
      return tag(5);
    default:
      return tag(6);
  }
}

// 0 has width 0, so a field whose values are all the same takes no bits at all: 7 gives 3, and 8
// gives 4.
int WidthOf(uint64_t value) { return static_cast<int>(std::bit_width(value)); }

// Reading

uint64_t ReadBigEndian(CdfRdBitStream& bits, int bytes) {
  uint64_t value = 0;
  for (int i = 0; i < bytes; ++i) value = value << 8 | bits.ReadBits(8);
  return value;
}

uint32_t ReadUint32BE(CdfRdBitStream& bits) {
  return static_cast<uint32_t>(ReadBigEndian(bits, 4));
}

unsigned ReadWidthByte(CdfRdBitStream& bits, unsigned limit) {
  const unsigned width = bits.ReadBits(8);
  // Refused here, before the width is used to read a field for each entry.
  if (width > limit) ThrowError("an index page has fields of too many bits");
  return width;
}

int32_t ReadReference(CdfRdBitStream& bits, uint64_t base, unsigned width) {
  // The sum is made in 64 bits and compared before it is cut down to an int32_t.
  const uint64_t reference = base + bits.ReadBits(width);
  if (reference > INT32_MAX) ThrowError("an index page names a record or page out of range");
  return static_cast<int32_t>(reference);
}

// Narrow texts are UTF-8 as we write them; other writers used the Western code page, 1252.
std::u16string Widen(std::string_view text) {
  std::u16string wide = FromUtf8(text);
  // U+FFFD may stand for a broken byte or really be in the text; only the latter gives the same
  // bytes again. A lone E9 comes back as EF BF BD, so it is taken as code page 1252, where it is
  // é.
  const bool isUtf8 = wide.find(u'\uFFFD') == std::u16string::npos || ToUtf8(wide) == text;
  if (isUtf8) return wide;

  // It differs from the first 256 characters of Unicode in these only.
  constexpr uint8_t kFirstSpecial = 0x80;
  constexpr std::u16string_view kSpecial = u"€\x81‚ƒ„…†‡ˆ‰Š‹Œ\x8DŽ\x8F\x90‘’“”•–—˜™š›œ\x9DžŸ";
  static_assert(kSpecial.size() == 32);
  wide.clear();
  for (const uint8_t byte : text) {
    // Bytes below 0x80 wrap round to huge places, so a single comparison sorts out both sides:
    // 0x80 has place 0 and becomes €, while 0x41 and 0xE9 lie outside the table and keep their
    // number.
    const size_t place = size_t{byte} - kFirstSpecial;
    wide.push_back(place < kSpecial.size() ? kSpecial[place] : char16_t{byte});
  }
  return wide;
}

template <class Number>
void ReadEntries(CdfRdBitStream& bits, size_t count, SizeBudget&, std::vector<Number>* keys,
                 std::vector<int32_t>* references) {
  // A delta can be as wide as the key: up to 32 bits for int32_t and up to 64 for the others.
  const unsigned deltaWidth = ReadWidthByte(bits, 8 * sizeof(Number));
  const unsigned referenceWidth = ReadWidthByte(bits, 32);
  uint64_t value = ReadBigEndian(bits, 8);
  const uint64_t base = ReadBigEndian(bits, 8);
  for (size_t i = 0; i < count; ++i) {
    // Unsigned sums wrap, so keys may cross zero: a first key of -5 is stored with its sign
    // extended, and a delta of 8 leads to 3.
    if (i > 0) value += bits.ReadBits64(deltaWidth);
    if constexpr (std::is_integral_v<Number>) {
      keys->push_back(static_cast<Number>(value));
    } else {
      keys->push_back(std::bit_cast<double>(OrderValue(static_cast<int64_t>(value))));
    }
    references->push_back(ReadReference(bits, base, referenceWidth));
  }
}

std::vector<uint8_t> ReadAlphabet(CdfRdBitStream& bits) {
  std::vector<uint8_t> alphabet;
  const uint32_t size = bits.ReadBits(8);
  if (size == 0) ThrowError("an index page has no alphabet");
  if (size == kNoAlphabet) {
    // Without a list each byte is its own symbol, and 8 bits are read for it.
    alphabet.resize(kByteValues);
    std::iota(alphabet.begin(), alphabet.end(), uint8_t{0});
  } else {
    bits.AppendBytes(size, &alphabet);
  }
  return alphabet;
}

void ReadEntries(CdfRdBitStream& bits, size_t count, SizeBudget& budget, Texts* keys,
                 std::vector<int32_t>* references) {
  const unsigned referenceWidth = ReadWidthByte(bits, 32);
  const uint64_t base = ReadBigEndian(bits, 8);
  const std::vector<uint8_t> alphabet = ReadAlphabet(bits);
  // The width is that of the greatest symbol, not of the number of symbols: an alphabet of 5 takes
  // 3 bits, and an alphabet of 1 takes none.
  const unsigned symbolWidth = WidthOf(alphabet.size() - 1);
  const size_t prefixLength = ReadBigEndian(bits, 2);
  if (prefixLength > kMaxKeyBytes9x0) ThrowError("an index page has too long a prefix");

  std::string text;  // with its 0 once it is whole
  const auto appendSymbol = [&] {
    const uint32_t symbol = bits.ReadBits(symbolWidth);
    // With 5 symbols of 3 bits each, the values 5 to 7 stand for nothing.
    if (symbol >= alphabet.size()) ThrowError("an index page has a symbol beyond its alphabet");
    // Leaves room for the greatest length and its 0. It also ends the loops below when a damaged
    // page never comes to a 0.
    if (text.size() > kMaxKeyBytes9x0) ThrowError("an index page has too long a text");
    text.push_back(static_cast<char>(alphabet[symbol]));
  };

  for (size_t i = 0; i < count; ++i) {
    if (i == 0) {
      while (text.size() < prefixLength) appendSymbol();
      // Where all texts are equal, the prefix takes in their 0.
      if (const size_t end = text.find('\0'); end != std::string::npos) text.resize(end + 1);
    } else {
      // The prefix is shared by all texts and costs no bits. After it, each 1 keeps one more byte
      // of the previous text and a 0 stops. When the whole text is kept no 0 follows, so the loop
      // must test the length before it reads a bit.
      size_t kept = std::min(prefixLength, text.size());
      while (kept < text.size() && bits.ReadBit()) ++kept;
      text.resize(kept);
    }
    if (i > 0 && text.ends_with('\0')) {
      // The previous text was kept with its 0, so the two are equal. The new entry points at the
      // same units, and nothing more is taken from the budget.
      keys->entries.push_back(keys->entries.back());
    } else {
      while (!text.ends_with('\0')) appendSymbol();
      // A byte of either encoding gives at most one UTF-16 unit, so the number of bytes is bound
      // enough.
      budget.Take(text.size(), kBytesForSymbol);
      keys->Append(Widen(text.c_str()));
    }
    references->push_back(ReadReference(bits, base, referenceWidth));
  }
}

// Writing

// The references of one page, and how they are stored.
struct References {
  explicit References(std::span<const int32_t> numbers) : values(numbers) {
    // There must be at least one number, or there is no least. The references 100, 107 and 103
    // give base 100 and a width of 3 bits, for the distances 0, 7 and 3.
    const auto [least, greatest] = std::ranges::minmax(numbers);
    base = least;
    width = WidthOf(greatest - least);
  }

  void Write(size_t entry, CdfWrtBitStream* bits) const {
    bits->WriteBits(values[entry] - base, width);
  }

  std::span<const int32_t> values;
  int32_t base;
  int width;
};

template <class Number>
void WriteEntries(const std::vector<Number>& keys, const References& references,
                  CdfWrtBitStream* bits) {
  // Unsigned, because two keys can be further apart than a signed number can say.
  const auto valueAt = [&](size_t entry) -> uint64_t {
    if constexpr (std::is_integral_v<Number>) {
      // Extends the sign to 64 bits before the number is taken as unsigned, so that the
      // differences come out right for negative keys.
      return int64_t{keys[entry]};
    } else {
      return OrderValue(std::bit_cast<int64_t>(keys[entry]));
    }
  };
  const size_t count = references.values.size();
  uint64_t widestDelta = 0;
  for (size_t i = 1; i < count; ++i) {
    // Counts on keys that do not fall. A smaller key after a greater one would wrap to a huge
    // delta and widen the field for the whole page. The keys 10, 12 and 20 have deltas 2 and 8, so
    // 4 bits for each.
    widestDelta = std::max(widestDelta, valueAt(i) - valueAt(i - 1));
  }
  const int deltaWidth = WidthOf(widestDelta);

  bits->WriteBits(deltaWidth, 8);
  bits->WriteBits(references.width, 8);
  bits->WriteUint64BE(valueAt(0));
  bits->WriteUint64BE(references.base);
  for (size_t i = 0; i < count; ++i) {
    // The first key is already in the header, so its reference alone is written here.
    if (i > 0) bits->WriteBits64(valueAt(i) - valueAt(i - 1), deltaWidth);
    references.Write(i, bits);
  }
}

struct SymbolCodes {
  std::array<uint8_t, kByteValues> ofByte = {};
  // Holds when no alphabet is listed, and each byte is its own code.
  int width = 8;
};

SymbolCodes WriteAlphabet(std::span<const std::string> texts, CdfWrtBitStream* bits) {
  std::array<bool, kByteValues> occurs = {};
  for (const std::string& text : texts) {
    for (const uint8_t byte : text) occurs[byte] = true;
  }
  SymbolCodes codes;
  // Each text has its closing 0 by now, so at least one byte occurs and size - 1 below does not
  // wrap.
  const auto size = static_cast<uint32_t>(std::ranges::count(occurs, true));
  if (size > kMaxListedBytes) {
    bits->WriteBits(kNoAlphabet, 8);
    std::iota(codes.ofByte.begin(), codes.ofByte.end(), uint8_t{0});
    return codes;
  }
  bits->WriteBits(size, 8);
  codes.width = WidthOf(size - 1);
  uint8_t nextCode = 0;
  for (uint32_t byte = 0; byte < kByteValues; ++byte) {
    if (!occurs[byte]) continue;
    bits->WriteBits(byte, 8);
    // Codes are given in the order in which the bytes are listed, which is how the reader looks
    // them up.
    codes.ofByte[byte] = nextCode++;
  }
  return codes;
}

size_t CommonLength(std::string_view a, std::string_view b) {
  return std::ranges::mismatch(a, b).in1 - a.begin();
}

void WriteEntries(const Texts& keys, const References& references, CdfWrtBitStream* bits) {
  std::vector<std::string> texts(references.values.size());
  // Equal texts of the greatest length share one byte more than a prefix may have.
  size_t prefixLength = kMaxKeyBytes9x0;
  for (size_t i = 0; i < texts.size(); ++i) {
    texts[i] = ToUtf8(keys.TextAt(i));
    // Measured in UTF-8 and without the 0, which is added next.
    if (texts[i].size() > kMaxKeyBytes9x0) ThrowError("a text is too long for an index");
    texts[i].push_back('\0');
    // What each text shares with the first is shared by all, so there is no need to compare them
    // pairwise.
    prefixLength = std::min(prefixLength, CommonLength(texts[0], texts[i]));
  }

  bits->WriteBits(references.width, 8);
  bits->WriteUint64BE(references.base);
  const SymbolCodes codes = WriteAlphabet(texts, bits);
  bits->WriteBits(static_cast<uint32_t>(prefixLength >> 8), 8);
  bits->WriteBits(static_cast<uint32_t>(prefixLength), 8);
  for (size_t i = 0; i < texts.size(); ++i) {
    const std::string_view text = texts[i];
    size_t kept = 0;
    if (i > 0) {
      // With a prefix of 1, "car" after "cab" shares 2 bytes. That gives one 1 for the 'a', a 0 to
      // stop, and then the codes of 'r' and the closing 0.
      kept = CommonLength(texts[i - 1], text);
      for (size_t j = prefixLength; j < kept; ++j) bits->WriteBit(true);
      // An equal text is kept whole, and the reader knows from the length that no stop bit
      // follows. Writing one would shift all that comes after it.
      if (kept < text.size()) bits->WriteBit(false);
    }
    // The first text is written whole, prefix included, since the reader has nothing yet to keep
    // bytes from.
    for (const uint8_t byte : text.substr(kept)) bits->WriteBits(codes.ofByte[byte], codes.width);
    references.Write(i, bits);
  }
}

void WriteWords(std::initializer_list<uint32_t> words, CdfWrtBitStream* bits) {
  for (const uint32_t word : words) bits->WriteUint32BE(word);
}

std::vector<uint8_t> FlushedBytes(CdfWrtBitStream* bits) {
  // The buffer is complete only when the last bits, which may not fill a byte, have been flushed.
  bits->Flush();
  return {bits->GetBuffer().begin(), bits->GetBuffer().end()};
}

}  // namespace

uint32_t ReadDirectoryNumber9x0(std::span<const uint8_t> header) {
  CdfRdBitStream bits(header.subspan(kDirectoryNumberOffset));
  const uint32_t number = ReadUint32BE(bits);
  if (number == 0) ThrowError("an index file has no directory");
  return number;
}

uint32_t ReadRootNumber9x0(std::span<const uint8_t> directory) {
  CdfRdBitStream bits(directory.subspan(kCountOffset));
  for (uint32_t entriesLeft = ReadUint32BE(bits); entriesLeft > 0; --entriesLeft) {
    // Held in 64 bits because the length is multiplied by 8 below: from 0x20000000 on, the product
    // would not fit 32 bits.
    const uint64_t nameLength = ReadUint32BE(bits);
    bits.Skip(8 * nameLength);
    const uint32_t tag = ReadUint32BE(bits);
    const uint32_t rootNumber = ReadUint32BE(bits);
    // The first entry with a tag wins. A tag of 0 marks an entry that is not in use, and the
    // remaining two words are skipped to reach the next.
    if (tag != 0) return rootNumber;
    bits.Skip(64);
  }
  ThrowError("the directory of an index file has no entry in use");
}

IndexPage DecodePage9x0(std::span<const uint8_t> bytes, const IndexLayout& layout,
                        SizeBudget& budget) {
  CdfRdBitStream header(bytes);
  // The tag is passed over: the type of the keys is taken from the layout, not from the page.
  header.Skip(32);
  const uint32_t length = ReadUint32BE(header);
  header.Skip(64);
  const uint32_t count = ReadUint32BE(header);
  IndexPage page(layout);
  page.level = ReadUint32BE(header);
  if (count > kMaxStoredEntries) ThrowError("an index page has too many entries");
  if (count == 0) {
    // A page of zeros, or one outside the tree, must not pass for an empty index.
    if (length != kTreePageLength || page.level != 0) ThrowError("an index page is empty");
    return page;
  }

  // 48 bytes for each entry, so the greatest count of 65536 takes 3 MiB. Texts take their units
  // from the budget in addition, as they are read.
  budget.Take(count, kBytesForEntry);
  CdfRdBitStream bits(bytes.subspan(kTreeHeaderSize));
  IndexEntries& entries = page.entries;
  // An entry has a single reference here, and the level tells whether it is a record or a child.
  std::vector<int32_t>* references = page.level == 0 ? &entries.records : &entries.children;
  std::visit([&](auto& keys) { ReadEntries(bits, count, budget, &keys, references); },
             entries.keys[0]);
  // Inner pages have filled the children alone. Count() goes by the records, so these are brought
  // to the same length with zeros; on a leaf nothing changes.
  entries.records.resize(count);
  return page;
}

std::vector<uint8_t> MakeFileHeader9x0(uint32_t directoryNumber) {
  CdfWrtBitStream bits;
  // The directory's number is the seventh word and so lies at byte 24, where
  // ReadDirectoryNumber9x0 looks for it.
  WriteWords({kFileHeaderKind, 0, 0, 0, kStorageSignature, kStorageVersion, directoryNumber},
             &bits);
  return FlushedBytes(&bits);
}

std::vector<uint8_t> MakeDirectory9x0(CdfFieldType keyType, TextView fieldName,
                                      uint32_t rootNumber) {
  // The length counts characters, so a name beyond ASCII is cut. No reader looks at it.
  const auto length = static_cast<uint32_t>(fieldName.size());
  CdfWrtBitStream bits;
  WriteWords({kDirectoryKind, kDirectoryLengthWithoutName + length, 0, 0, 1, length}, &bits);
  for (const uint8_t byte : ToUtf8(fieldName).substr(0, length)) bits.WriteBits(byte, 8);
  WriteWords({TagOf(keyType), rootNumber, 0, 0}, &bits);
  return FlushedBytes(&bits);
}

void KeyPageCompressor9x0::Encode(const IndexEntries& entries, size_t count, uint32_t level,
                                  std::vector<uint8_t>* page) {
  m_bits.Reset();
  WriteWords({TagOf(m_keyType), kTreePageLength, 0, 0, static_cast<uint32_t>(count), level, 0},
             &m_bits);
  // The count must not be 0, since the least and greatest reference are taken from these numbers.
  const References references(
      std::span(level == 0 ? entries.records : entries.children).first(count));
  std::visit([&](const auto& keys) { WriteEntries(keys, references, &m_bits); }, entries.keys[0]);
  *page = FlushedBytes(&m_bits);
}

}  // namespace tabrinx::cdf
