#pragma once

#include "coordsys/objects/systems/vertcs.h"
#include "system/objects/clone.h"
#include "system/references/unit_objects.h"

namespace tabrinx {

// What the Z values of a spatial reference mean: their datum, unit, shift and direction. It owns
// its definition alone and changes it in place; a changed one has no well-known id any more.
// Reference-counted; one thread at a time.
class VerticalCoordinateSystem final
    : public Implements<IVerticalCoordinateSystem, ISpatialReferenceAuthority, IPersistStream,
                        IClone> {
 public:
  TABRINX_CLASS_WITH_ID(VerticalCoordinateSystem,
                        GuidConstant(u"{6D7EF7C6-40DB-48FB-B5BB-BADFDCA5A2D8}"));

  static constexpr int32_t kCodeNotKnownYet = -1;

  explicit VerticalCoordinateSystem(OwnedObject<kx_vertcs> definition,
                                    int32_t code = kCodeNotKnownYet)
      : m_vertcs(std::move(definition)), m_factoryCode(code) {}
  // Heights in metres above an unknown datum.
  VerticalCoordinateSystem();

  HRESULT GetName(BSTR* name) override;
  HRESULT GetAlias(BSTR* alias) override { return StoreResult(alias, nullptr); }
  HRESULT GetAbbreviation(BSTR* text) override { return StoreResult(text, nullptr); }
  HRESULT GetRemarks(BSTR* remarks) override { return StoreResult(remarks, nullptr); }
  HRESULT get_DescriptiveText(BSTR* text) override { return StoreResult(text, nullptr); }
  HRESULT GetFactoryCode(int32_t* code) override;
  kx_vertcs* GetLibraryObject() override { return m_vertcs.get(); }

  HRESULT GetCoordinateUnit(ILinearUnit** unit) override;
  HRESULT SetCoordinateUnit(ILinearUnit* unit) override;
  HRESULT get_VerticalShift(double* shift) override;
  HRESULT put_VerticalShift(double shift) override;
  HRESULT get_ValueDirection(int32_t* direction) override;
  HRESULT put_ValueDirection(int32_t direction) override;

  HRESULT GetAuthorityName(BSTR* name) override;
  HRESULT GetAuthorityVersion(BSTR* version) override;
  HRESULT GetAuthorityCode(int32_t* code) override;
  HRESULT SetAuthority(const char16_t* name, int32_t code, const char16_t* version) override;

  // It is stored as part of a spatial reference's text, never as a stream.
  HRESULT GetClassID(CLSID* classId) override { return Unknown::GetClassID(classId); }
  HRESULT IsDirty() override { return S_OK; }
  HRESULT Load(IStream*) override { return E_NOTIMPL; }
  HRESULT Save(IStream*, bool) override { return E_NOTIMPL; }
  HRESULT GetSizeMax(uint64_t* size) override;

  HRESULT Clone(IClone** copy) override;
  HRESULT Assign(IClone* source) override;
  HRESULT IsEqual(IClone* other, VARIANT_BOOL* equal) override;
  HRESULT IsIdentical(IClone*, VARIANT_BOOL*) override { return E_NOTIMPL; }

 private:
  KxAuthorityRef Authority() const { return KxAuthorityRef(kx_vertcs_authority(m_vertcs.get())); }
  HRESULT SetParameter(const char* name, double value);

  OwnedObject<kx_vertcs> m_vertcs;
  int32_t m_factoryCode = kCodeNotKnownYet;
};

}  // namespace tabrinx
