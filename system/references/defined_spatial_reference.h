#pragma once

#include "system/references/spatial_reference_base.h"
#include "system/references/spatial_reference_block.h"

namespace tabrinx {

// The parts of a well-known text or its XML form. One may be null; both are when the text holds no
// whole coordinate system.
struct DefinitionParts {
  OwnedObject<kx_coordsys> horizontal;
  InterfacePtr<IVerticalCoordinateSystem> vertical;
};
DefinitionParts ReadDefinition(const std::string& text);

// A spatial reference with a definition: a shared horizontal system and, optionally, a vertical one
// for its Z values. A derived class adds what depends on the unit of XY. Reference-counted; one
// thread at a time.
class DefinedSpatialReference : public Extends<SpatialReferenceBase, ISpatialReference3> {
 public:
  HRESULT GetName(BSTR* name) override;
  HRESULT GetFactoryCode(int32_t* code) override;
  HRESULT GetSpatialReferenceBlock(SpatialReferenceBlock** block) override {
    return StoreResult(block, m_block.get());
  }

  HRESULT GetVerticalCoordinateSystem(IVerticalCoordinateSystem** vertical) override {
    return m_vertical.CopyTo(vertical);
  }
  HRESULT SetVerticalCoordinateSystem(IVerticalCoordinateSystem* vertical) override;
  HRESULT GetZCoordinateUnit(ILinearUnit** unit) override;
  // Makes a vertical system where there is none; null drops it.
  HRESULT SetZCoordinateUnit(ILinearUnit* unit) override;

  HRESULT IsPrecisionEqual(ISpatialReference* other, VARIANT_BOOL* equal) override;
  // A domain that is refused leaves the default one.
  HRESULT SetXYDomain(double xmin, double xmax, double ymin, double ymax) override;
  HRESULT SetZResolution(VARIANT_BOOL inStandardUnits, double resolution) override;

  // An upper bound, the same for every definition.
  HRESULT GetExportSize(int32_t* bytes) override;
  // Takes only a system of this object's kind. Unsets the grids and keeps the tolerances.
  HRESULT ImportFromText(TextView text, int32_t* bytesRead) override;
  HRESULT ExportToText(BSTR* text, int32_t* bytes) override;
  HRESULT GetSizeMax(uint64_t* size) override;

  HRESULT IsEqualCoordinateSystem(IUnknown* other, VARIANT_BOOL* equal) override;
  HRESULT IsEqual(IClone* other, VARIANT_BOOL* equal) override;
  HRESULT IsIdentical(IClone*, VARIANT_BOOL*) override { return E_NOTIMPL; }
  // Gets a vertical system of its own, whereas clones share theirs.
  HRESULT Assign(IClone* source) override;

 protected:
  // Adds references of its own; only `vertical` may be null.
  DefinedSpatialReference(SpatialReferenceBlock* block, IVerticalCoordinateSystem* vertical)
      : Extends(nullptr), m_block(ShareBlock(block)), m_vertical(vertical) {}
  DefinedSpatialReference(const DefinedSpatialReference& source);

  const kx_coordsys* CoordSys() const { return m_block->CoordSys(); }
  IVerticalCoordinateSystem* Vertical() const { return m_vertical.Get(); }
  // Gives this object a block of its own; those that shared the former one keep that.
  HRESULT ReplaceDefinition(OwnedObject<kx_coordsys> definition);
  // Keeps the XY origin, or takes the default one where there is none.
  HRESULT SetXYScale(double scale);
  bool IsEqualTo(IUnknown* other, bool compareVertical);

  double StandardUnitsPerUnit(ValueKind kind) override;
  double DefaultTolerance(ValueKind kind) override;
  bool HasComparableGrids(ISpatialReference* other) override {
    return OfSameClass(other) != nullptr;
  }

 private:
  const DefinedSpatialReference* OfSameClass(IUnknown* other) const;

  BlockReference m_block;
  InterfacePtr<IVerticalCoordinateSystem> m_vertical;
};

}  // namespace tabrinx
