/*
 * Builds, joins and compares BSTR texts and converts between UTF-8 and UTF-16 on demand.
 */
#include "system/text/bstr.h"

#include <algorithm>

namespace tabrinx {

BSTR AllocSysStringFromBytes(const char* text) {
  const std::string_view bytes(text);
  BSTR result = SysAllocStringLen(nullptr, static_cast<uint32_t>(bytes.size()));
  // The uint8_t parameter keeps bytes above 0x7F positive: 0xE9 becomes U+00E9, where a signed
  // char would give 0xFFE9.
  if (result != nullptr) std::ranges::transform(bytes, result, [](uint8_t byte) { return byte; });
  return result;
}

Bstr::Bstr(const char* text, bool fromBytes) {
  if (text == nullptr) return;
  m_text = fromBytes ? AllocSysStringFromBytes(text) : SysAllocString(FromUtf8(text).c_str());
}

HRESULT Bstr::Append(const char16_t* text, int length) {
  // A null text appends nothing, yet a null Bstr still becomes an empty, non-null one.
  if (text == nullptr || length < 0) length = 0;
  // A new block, because `text` may lie in the old one.
  BSTR joined = SysAllocStringLen(nullptr, SysStringLen(m_text) + length);
  if (joined == nullptr) return E_OUTOFMEMORY;
  std::copy_n(text, length, std::copy_n(m_text, Length(), joined));
  SysFreeString(std::exchange(m_text, joined));
  return S_OK;
}

int Bstr::CompareNoCase(const char16_t* other) const {
  // Two nulls give INT32_MAX too, so they do not count as equal.
  return m_text != nullptr && other != nullptr ? tabrinx::CompareNoCase(m_text, other) : INT32_MAX;
}

const char16_t* MultiByteHolder::GetWide() {
  // The pointer leads into this object's own copy, hence the deleted copy operations.
  if (m_wide == nullptr && m_narrow != nullptr) m_wide = (m_wideCopy = FromUtf8(m_narrow)).c_str();
  return m_wide;
}

const char* MultiByteHolder::c_str() {
  if (m_narrow == nullptr && m_wide != nullptr) m_narrow = (m_narrowCopy = ToUtf8(m_wide)).c_str();
  return m_narrow;
}

}  // namespace tabrinx
