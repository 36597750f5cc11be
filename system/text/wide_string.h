#pragma once

#include <atomic>
#include <compare>
#include <cstdint>
#include <string_view>
#include <utility>

#include "platform/automation.h"
#include "platform/unicode.h"
#include "system/text/text_format.h"

namespace tabrinx {

// The engine's text value: UTF-16, always NUL-terminated. Copies share one block until one of
// them changes, so a copy costs one increment. An object belongs to one thread at a time; its
// copies may go to others. Indexes count code units, null pointers are the empty text and narrow
// text is UTF-8. Functions that only read a text take a TextView.
class String {
 public:
  String() = default;
  String(const char16_t* text, int capacity = 0);
  String(TextView text);
  String(std::u16string_view text) : String(TextView(text)) {}
  String(const std::u16string& text) : String(TextView(text)) {}
  explicit String(const char* text);
  explicit String(char16_t character);
  // Converts `value` itself to text first; throws the HRESULT when that fails.
  explicit String(VARIANT& value);
  String(const String& other) noexcept : m_block(other.m_block) { AddRef(); }
  String(String&& other) noexcept : m_block(std::exchange(other.m_block, nullptr)) {}
  ~String() { Release(); }

  String& operator=(String other) noexcept {
    std::swap(m_block, other.m_block);
    return *this;
  }
  String& operator=(const char16_t* text) { return Assign(TextView(text)); }
  String& operator=(const char* text) { return *this = String(text); }
  String& operator=(char16_t character) { return *this = String(character); }
  // Keeps the block when it is large enough and not shared.
  String& Assign(TextView text);
  void Empty() { Assign({}); }

  // Valid until the String changes or dies.
  const char16_t* c_str() const { return m_block != nullptr ? m_block->Text() : u""; }
  TextView View() const { return {c_str(), static_cast<size_t>(Length())}; }
  operator std::u16string_view() const { return View(); }
  char16_t operator[](int index) const { return c_str()[index]; }
  const char16_t* begin() const { return c_str(); }
  const char16_t* end() const { return c_str() + Length(); }

  int Length() const { return m_block != nullptr ? m_block->length : 0; }
  int GetLength() const { return Length(); }
  bool IsEmpty() const { return Length() == 0; }
  // The number of bytes of the narrow form.
  int GetMultiByteLength() const { return static_cast<int>(Utf8Length(View())); }
  // A new BSTR, which the caller owns.
  BSTR AllocSysString() const { return SysAllocStringLen(c_str(), Length()); }

  template <std::convertible_to<TextView> Text>
  bool operator==(const Text& other) const {
    return std::u16string_view(View()) == std::u16string_view(TextView(other));
  }
  friend std::strong_ordering operator<=>(const String& a, const String& b) {
    return std::u16string_view(a) <=> std::u16string_view(b);
  }
  // Negative, 0 or positive; the largest int32 for a null pointer.
  int CompareNoCase(const char16_t* other) const {
    return other != nullptr ? tabrinx::CompareNoCase(View(), other) : INT32_MAX;
  }
  int CompareNoCase(TextView other) const { return tabrinx::CompareNoCase(View(), other); }

  String& operator+=(TextView text);
  String& operator+=(const char* text);
  String& operator+=(char16_t character);
  friend String operator+(String left, TextView right) { return std::move(left += right); }
  friend String operator+(String left, char16_t right) { return std::move(left += right); }
  // At most `count` characters from `start` on.
  String& Append(const char16_t* text, int start, int count);
  String& Append(const char* text, int start, int count);
  // Appends the text from `index` on to `target`; empties `target` when there is none.
  void AppendFrom(int index, String& target) const;

  // A negative count means all there is.
  String Mid(int start, int count = -1) const;
  String Left(int count) const { return Mid(0, count); }
  String Right(int count) const;
  // Left(), but for a Chinese, Japanese or Korean user `count` is in bytes of the narrow form.
  String LeftMultiByte(int count) const;

  // Each gives an index, or -1.
  int Find(char16_t character) const;
  int ReverseFind(char16_t character) const;
  int Find(TextView text, int start = 0) const;
  int FindNoCase(TextView text) const;  // the length for an empty text
  int FindWord(TextView text) const;    // with no letter or digit on either side
  // A null text, unlike an empty one, is found nowhere.
  int Find(const char16_t* text, int start = 0) const {
    return text != nullptr ? Find(TextView(text), start) : -1;
  }
  int FindNoCase(const char16_t* text) const {
    return text != nullptr ? FindNoCase(TextView(text)) : -1;
  }

  // False beyond the end. The character 0 cuts the text there.
  bool SetAt(int index, char16_t character);
  void MakeLower();
  void MakeUpper();
  // Without an argument: blanks, tabs and line feeds.
  void TrimLeft();
  void TrimLeft(char16_t character);
  void TrimRight();
  void TrimRight(char16_t character);
  // Returns how many characters it replaced.
  int Replace(char16_t from, char16_t to);
  // Looks only at `first` to `last` inclusive, which must be two positions or more. Returns how
  // many characters it replaced.
  int Replace(int first, int last, char16_t from, char16_t to);

  // Each reads the number at the start of the text, or 0; see platform/number_text.h.
  double ToDouble() const;
  double ToDoubleInvariant() const { return ToDouble(); }
  int32_t ToLong() const;

  // Replaces the text; see system/text/text_format.h.
  template <class... Arguments>
  void Format(TextView format, const Arguments&... arguments) {
    Assign(FormatText(format, arguments...));
  }
  // Replaces the text; see system/text/text_format.h. Throws "FormatMessage failed!".
  template <class... Arguments>
  void FormatMessage(TextView format, const Arguments&... arguments) {
    const auto text = FormatMessageV(format, {FormatArgument(arguments)...});
    if (!text) throw "FormatMessage failed!";
    Assign(*text);
  }

  // Formats `value` through a display mask; system/text/display_mask.cc lists the mask characters.
  static String ApplyMask(const String& value, const String& mask);

 private:
  // The characters and their NUL follow the block.
  struct Block {
    std::atomic<int32_t> references;
    int32_t capacity;
    int32_t length;

    char16_t* Text() { return reinterpret_cast<char16_t*>(this + 1); }
  };

  void AddRef() const {
    if (m_block != nullptr) m_block->references.fetch_add(1, std::memory_order_relaxed);
  }
  void Release() {
    if (m_block != nullptr) ReleaseBlock(m_block);
  }
  static void ReleaseBlock(Block* block);

  // Keeps the first `keep` characters and puts `tail`, which may lie in this text, after them, in
  // a block of its own with room for at least `capacity` characters. Returns the text.
  char16_t* AllocBuffer(int keep, TextView tail, size_t capacity = 0);
  int ReplaceInRange(int begin, int end, char16_t from, char16_t to);

  Block* m_block = nullptr;  // null for a text that has always been empty
};

// `x` to the power `n`, by repeated squaring.
double PowInt(double x, int n);

}  // namespace tabrinx
