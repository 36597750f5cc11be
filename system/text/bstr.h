#pragma once

#include <optional>
#include <string>
#include <utility>

#include "platform/automation.h"
#include "system/text/wide_string.h"

namespace tabrinx {

// A BSTR with one character for each byte of `text`; null when memory runs out.
BSTR AllocSysStringFromBytes(const char* text);

// Owns one BSTR, which may be null. A value; one thread at a time.
class Bstr {
 public:
  Bstr() = default;
  Bstr(const char16_t* text) : m_text(SysAllocString(text)) {}
  Bstr(const char16_t* text, int length)
      : m_text(text != nullptr ? SysAllocStringLen(text, length) : nullptr) {}
  Bstr(const String& text) : m_text(text.AllocSysString()) {}
  explicit Bstr(const char* text, bool fromBytes = false);
  Bstr(const Bstr& other) : Bstr(other.m_text) {}
  Bstr(Bstr&& other) noexcept : m_text(other.Detach()) {}
  ~Bstr() { SysFreeString(m_text); }

  Bstr& operator=(Bstr other) noexcept {
    std::swap(m_text, other.m_text);
    return *this;
  }

  operator BSTR() const { return m_text; }
  TextView View() const { return BstrView(m_text); }
  // Frees the text and offers its place to an operation that fills a BSTR*.
  BSTR* operator&() { return &Empty().m_text; }
  // Hands the BSTR to the caller.
  BSTR Detach() { return std::exchange(m_text, nullptr); }

  Bstr& Empty() { return *this = Bstr(); }
  bool IsEmpty() const { return Length() == 0; }
  int Length() const { return static_cast<int>(SysStringLen(m_text)); }

  // E_OUTOFMEMORY leaves the text as it was.
  HRESULT Append(const char16_t* text, int length);
  HRESULT Append(BSTR text) { return Append(text, static_cast<int>(SysStringLen(text))); }
  Bstr& operator+=(const Bstr& other) {
    Append(other.m_text);
    return *this;
  }

  // Compares the texts, not the pointers.
  bool operator==(const char16_t* other) const { return View().compare(TextView(other)) == 0; }
  // Negative, 0 or positive; the largest int32 when either is null.
  int CompareNoCase(const char16_t* other) const;

 private:
  BSTR m_text = nullptr;
};

// Both forms, UTF-16 and UTF-8, of a text that outlives it; converts at most once. Both are null
// for a null text. One thread at a time.
class MultiByteHolder {
 public:
  explicit MultiByteHolder(const char* text) : m_narrow(text) {}
  explicit MultiByteHolder(const char16_t* text) : m_wide(text) {}
  MultiByteHolder(const MultiByteHolder&) = delete;
  MultiByteHolder& operator=(const MultiByteHolder&) = delete;

  const char16_t* GetWide();
  const char* c_str();

 private:
  const char* m_narrow = nullptr;
  const char16_t* m_wide = nullptr;
  std::string m_narrowCopy;
  std::u16string m_wideCopy;
};

}  // namespace tabrinx
