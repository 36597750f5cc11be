/*
 * Lets data without a known coordinate system be handled through the same interfaces as other
 * data. Questions about name, code, unit and definition get fixed answers, while grids and
 * tolerances are left to the base class. As text, the object is one constant, which export writes
 * and import recognises.
 */
#pragma once

#include "system/references/spatial_reference_base.h"

namespace tabrinx {

// The spatial reference of data whose coordinate system is not known: grids and tolerances without
// a definition or units. All such objects equal each other. Reference-counted; one thread at a
// time.
class UnknownCoordinateSystem final
    : public Extends<SpatialReferenceBase, IUnknownCoordinateSystem> {
 public:
  // Stands in files wherever other systems have their well-known text.
  static constexpr std::u16string_view kDefinitionText = u"{B286C06B-0879-11D2-AACA-00C04FA33C20}";

  // Made from the exported text, so that ImportFromText, which compares with the class identifier,
  // accepts what ExportToText writes. Changing the constant changes both and makes text stored
  // earlier unreadable.
  TABRINX_CLASS_WITH_ID(UnknownCoordinateSystem, GuidConstant(kDefinitionText));

  explicit UnknownCoordinateSystem(IUnknown* outer = nullptr) : Extends(outer) { ApplyDefaults(); }

  HRESULT GetName(BSTR* name) override { return StoreText(name, kName); }
  HRESULT GetFactoryCode(int32_t* code) override { return StoreResult(code, 0); }
  // There is no definition to share, so callers must be ready for a null block.
  HRESULT GetSpatialReferenceBlock(SpatialReferenceBlock** block) override {
    return StoreResult(block, nullptr);
  }
  HRESULT GetZCoordinateUnit(ILinearUnit** unit) override { return StoreResult(unit, nullptr); }
  // The unit is not kept.
  HRESULT SetZCoordinateUnit(ILinearUnit* unit) override { return unit ? S_OK : E_POINTER; }
  HRESULT NotifyChanged() override { return S_OK; }
  HRESULT UnimplementedOperationA() override { return S_OK; }
  HRESULT UnimplementedOperationB() override { return S_OK; }

  HRESULT IsPrecisionEqual(ISpatialReference* other, VARIANT_BOOL* equal) override;
  HRESULT SetDefaultXYDomain() override;
  HRESULT SetXYResolution(VARIANT_BOOL inStandardUnits, double resolution) override;
  // Sets the scale directly, whereas SetXYResolution goes by way of a domain. The flag is ignored,
  // as there is no unit to convert from.
  HRESULT SetZResolution(VARIANT_BOOL, double resolution) override {
    return SetScaleFromResolution(kZValues, resolution);
  }

  // Measures the same constant that ExportToText writes; the two must stay in step.
  HRESULT GetExportSize(int32_t* bytes) override {
    return StoreResult(bytes, TextBytes(kDefinitionText));
  }
  HRESULT ImportFromText(TextView text, int32_t* bytesRead) override;
  HRESULT ExportToText(BSTR* text, int32_t* bytes) override {
    return StoreText(text, kDefinitionText, bytes);
  }
  HRESULT GetSizeMax(uint64_t* size) override;

  HRESULT IsEqualCoordinateSystem(IUnknown* other, VARIANT_BOOL* equal) override;
  // The option has nothing to act on, since equality rests on the kind of object alone.
  HRESULT IsEqualCoordinateSystemWithOption(IUnknown* other, VARIANT_BOOL,
                                            VARIANT_BOOL* equal) override {
    return IsEqualCoordinateSystem(other, equal);
  }
  // Two objects with different grids are equal here; IsPrecisionEqual compares the grids.
  HRESULT IsEqual(IClone* other, VARIANT_BOOL* equal) override {
    return IsEqualCoordinateSystem(other, equal);
  }
  HRESULT IsIdentical(IClone* other, VARIANT_BOOL* identical) override;
  HRESULT Clone(IClone** copy) override;
  HRESULT Assign(IClone* source) override;

 private:
  static constexpr std::u16string_view kName = u"Unknown";
};

}  // namespace tabrinx
