/*
 * Wraps units and authorities of the coordinate-system library as objects with text and number
 * getters. A Unit owns its library unit and reads from it at each call, except for the factory
 * code, which it looks up once and keeps. Authority getters go through a short-lived
 * KxAuthorityRef that only borrows the pointer, and SetAuthority uses the same helper to build a
 * replacement.
 */
#include "system/references/unit_objects.h"

#include "coordsys/database/object_codes.h"
#include "coordsys/runtime/utf_text.h"
#include "system/objects/answer.h"
#include "system/result_codes.h"

namespace tabrinx {

std::u16string KxAuthorityRef::GetName() const {
  char name[KX_NAME_MAX];
  return FromUtf8(kx_authority_name(m_authority, name));
}

std::u16string KxAuthorityRef::GetVersion() const {
  char version[KX_NAME_MAX];
  return FromUtf8(kx_authority_version(m_authority, version));
}

kx_authority* KxAuthorityRef::MakeModified(const char16_t* name, int32_t code,
                                           const char16_t* version) const {
  char newName[KX_NAME_MAX];
  char newVersion[KX_VERSION_MAX];
  // Present values are copied into local buffers, so the new authority does not depend on the old
  // one. MakeModified(nullptr, 9001, nullptr) changes the code alone.
  kx_wcs_to_utf8_n(newName, name ? name : GetName().c_str(), sizeof newName);
  kx_wcs_to_utf8_n(newVersion, version ? version : GetVersion().c_str(), sizeof newVersion);
  return kx_authority_new(newName, code != 0 ? code : GetCode(), newVersion);
}

template <class I>
HRESULT Unit<I>::GetName(BSTR* name) {
  char buffer[KX_NAME_MAX];
  return StoreText(name, FromUtf8(kx_unit_name(m_unit.get(), buffer)));
}

template <class I>
HRESULT Unit<I>::GetFactoryCode(int32_t* code) {
  // Asks the library only on the first call, unless the constructor was given a code.
  if (m_unitFactoryCode == kCodeNotKnownYet) m_unitFactoryCode = kx_unit_code(m_unit.get());
  return StoreResult(code, m_unitFactoryCode);
}

template <class I>
HRESULT Unit<I>::GetConversionFactor(double* factor) {
  return StoreResult(factor, kx_unit_factor(m_unit.get()));
}

template <class I>
HRESULT Unit<I>::GetAuthorityName(BSTR* name) {
  return StoreText(name, Authority().GetName());
}

template <class I>
HRESULT Unit<I>::GetAuthorityVersion(BSTR* version) {
  return StoreText(version, Authority().GetVersion());
}

template <class I>
HRESULT Unit<I>::GetAuthorityCode(int32_t* code) {
  return StoreResult(code, Authority().GetCode());
}

template <class I>
HRESULT Unit<I>::SetAuthority(const char16_t* name, int32_t code, const char16_t* version) {
  if (!m_unit) return kErrNoDefinition;
  // Built in full before the unit is touched, so a refusal leaves the old authority in place.
  kx_authority* authority = Authority().MakeModified(name, code, version);
  if (!authority) return E_INVALIDARG;
  kx_unit_set_authority(m_unit.get(), authority);
  return S_OK;
}

// The member templates are defined only in this file and the header declares these instantiations
// extern, so another unit interface needs a line here as well.
template class Unit<IAngularUnit>;
template class Unit<ILinearUnit>;

}  // namespace tabrinx
