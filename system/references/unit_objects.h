#pragma once

#include "coordsys/objects/authority.h"
#include "coordsys/objects/units.h"
#include "system/objects/unknown.h"
#include "system/references/spatial_reference.h"

namespace tabrinx {

// Reads and rebuilds an authority of the coordinate-system library, which it does not own. A null
// one has empty texts and the code 0.
class KxAuthorityRef {
 public:
  explicit KxAuthorityRef(const kx_authority* authority) : m_authority(authority) {}

  std::u16string GetName() const;
  std::u16string GetVersion() const;
  int32_t GetCode() const { return kx_authority_code(m_authority); }
  // A new authority for the caller, in which a null text and the code 0 keep the present value.
  // Null when that leaves it without a name or a code.
  kx_authority* MakeModified(const char16_t* name, int32_t code, const char16_t* version) const;

 private:
  const kx_authority* m_authority;
};

// A unit of the coordinate-system library as an object; `UnitInterface` is IAngularUnit or
// ILinearUnit. Reference-counted; one thread at a time.
template <class UnitInterface>
class Unit : public Implements<UnitInterface, ISpatialReferenceAuthority> {
 public:
  static constexpr int32_t kCodeNotKnownYet = -1;

  template <class LibraryUnit>
  explicit Unit(OwnedObject<LibraryUnit> unit, int32_t code = kCodeNotKnownYet)
      : m_unit(unit.release()), m_unitFactoryCode(code) {}

  // Stays the object's.
  const kx_unit* GetLibraryUnit() const { return m_unit.get(); }

  HRESULT GetName(BSTR* name) override;
  HRESULT GetAlias(BSTR* alias) override { return StoreResult(alias, nullptr); }
  HRESULT GetAbbreviation(BSTR* text) override { return StoreResult(text, nullptr); }
  HRESULT GetRemarks(BSTR* remarks) override { return StoreResult(remarks, nullptr); }
  HRESULT GetFactoryCode(int32_t* code) override;
  HRESULT GetConversionFactor(double* factor) override;

  HRESULT GetAuthorityName(BSTR* name) override;
  HRESULT GetAuthorityVersion(BSTR* version) override;
  HRESULT GetAuthorityCode(int32_t* code) override;
  HRESULT SetAuthority(const char16_t* name, int32_t code, const char16_t* version) override;

 private:
  KxAuthorityRef Authority() const { return KxAuthorityRef(kx_unit_authority(m_unit.get())); }

  OwnedObject<kx_unit> m_unit;
  int32_t m_unitFactoryCode;
};

extern template class Unit<IAngularUnit>;
extern template class Unit<ILinearUnit>;

class AngularUnit final : public Unit<IAngularUnit> {
 public:
  TABRINX_CLASS_WITH_ID(AngularUnit, GuidConstant(u"{74AD43F4-D31C-11D1-BC9B-0000F875BCCE}"));
  using Unit::Unit;
};

class LinearUnit final : public Unit<ILinearUnit> {
 public:
  TABRINX_CLASS_WITH_ID(LinearUnit, GuidConstant(u"{DE162780-1DD1-11B2-BF4F-08002022F573}"));
  using Unit::Unit;
};

}  // namespace tabrinx
