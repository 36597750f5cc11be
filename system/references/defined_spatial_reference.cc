#include "system/references/defined_spatial_reference.h"

#include <cmath>

#include "coordsys/objects/object.h"
#include "coordsys/objects/systems/hvcoordsys.h"
#include "system/objects/answer.h"
#include "system/references/library_memory.h"
#include "system/references/vertical_coordinate_system.h"

namespace tabrinx {
namespace {

// Null when memory runs out.
OwnedObject<kx_hvcoordsys> MakeCompound(const kx_coordsys* horizontal, const kx_vertcs* vertical) {
  OwnedObject<kx_coordsys> horizontalCopy(kx_coordsys_clone(horizontal));
  OwnedObject<kx_vertcs> verticalCopy(kx_vertcs_clone(vertical));
  if (!horizontalCopy || !verticalCopy) return {};
  OwnedObject<kx_hvcoordsys> compound(kx_hvcoordsys_new(horizontalCopy.get(), verticalCopy.get()));
  if (compound) {
    horizontalCopy.release();
    verticalCopy.release();
  }
  return compound;
}

bool BlocksEqual(const SpatialReferenceBlock& a, const SpatialReferenceBlock& b) {
  if (&a == &b) return true;
  const int32_t code = a.ComputeFactoryCode();
  return code == b.ComputeFactoryCode() &&
         (code != 0 || CoordinateSystemsEqual(a.CoordSys(), b.CoordSys()));
}

bool VerticalSystemsEqual(IVerticalCoordinateSystem* a, IVerticalCoordinateSystem* b) {
  return a && b ? kx_vertcs_eq(a->GetLibraryObject(), b->GetLibraryObject()) : a == b;
}

}  // namespace

DefinitionParts ReadDefinition(const std::string& text) {
  const auto compound =
      WithLibraryMemory([&] { return OwnedObject(kx_hvcoordsys_from_string(text.c_str())); });
  DefinitionParts parts;
  if (!compound) return parts;
  parts.horizontal = std::move(compound->coordsys);
  if (compound->vertcs) {
    parts.vertical = MakeObject<VerticalCoordinateSystem>(std::move(compound->vertcs));
  }
  return parts;
}

DefinedSpatialReference::DefinedSpatialReference(const DefinedSpatialReference& source)
    : DefinedSpatialReference(source.m_block.get(), source.m_vertical) {
  CopyPrecisionFrom(source);
}

HRESULT DefinedSpatialReference::GetName(BSTR* name) {
  char buffer[KX_NAME_MAX];
  return StoreText(name, FromUtf8(kx_coordsys_name(CoordSys(), buffer)));
}

HRESULT DefinedSpatialReference::GetFactoryCode(int32_t* code) {
  const int32_t registered = m_block->RegisteredCode();
  return StoreResult(code, registered > 0 ? registered : m_block->ComputeFactoryCode());
}

HRESULT DefinedSpatialReference::SetVerticalCoordinateSystem(IVerticalCoordinateSystem* vertical) {
  m_vertical = vertical;
  return S_OK;
}

HRESULT DefinedSpatialReference::GetZCoordinateUnit(ILinearUnit** unit) {
  return m_vertical ? m_vertical->GetCoordinateUnit(unit) : StoreResult(unit, nullptr);
}

HRESULT DefinedSpatialReference::SetZCoordinateUnit(ILinearUnit* unit) {
  if (!unit) return SetVerticalCoordinateSystem(nullptr);
  if (m_vertical) return m_vertical->SetCoordinateUnit(unit);
  const auto vertical = MakeObject<VerticalCoordinateSystem>();
  RETURN_IF_FAILED(vertical->SetCoordinateUnit(unit));
  return SetVerticalCoordinateSystem(vertical);
}

HRESULT DefinedSpatialReference::ReplaceDefinition(OwnedObject<kx_coordsys> definition) {
  m_block.reset(new SpatialReferenceBlock(definition.release()));
  return NotifyChanged();
}

HRESULT DefinedSpatialReference::SetXYScale(double scale) {
  if (!m_precision.Has(kXYValues)) RETURN_IF_FAILED(SetDefaultXYDomain());
  const WKSPoint origin = m_precision.GetGrid(kXYValues).origin;
  return m_precision.SetXYOriginAndScale(origin.x, origin.y, scale);
}

double DefinedSpatialReference::StandardUnitsPerUnit(ValueKind kind) {
  if (kind != kZValues || !m_vertical) return 1;
  return kx_unit_factor(kx_vertcs_linunit(m_vertical->GetLibraryObject()));
}

double DefinedSpatialReference::DefaultTolerance(ValueKind kind) {
  const double meters = StandardUnitsPerUnit(kind);
  return std::isfinite(meters) && meters > 0 ? kDefaultTolerance / meters : kDefaultTolerance;
}

HRESULT DefinedSpatialReference::IsPrecisionEqual(ISpatialReference* other, VARIANT_BOOL* equal) {
  HRESULT result = IsXYPrecisionEqual(other, equal);
  if (result == S_OK) result = IsZPrecisionEqual(other, equal);
  if (result == S_OK) result = IsMPrecisionEqual(other, equal);
  return result;
}

HRESULT DefinedSpatialReference::SetXYDomain(double xmin, double xmax, double ymin, double ymax) {
  if (SUCCEEDED(SpatialReferenceBase::SetXYDomain(xmin, xmax, ymin, ymax))) return S_OK;
  const HRESULT result = SetDefaultXYDomain();
  SetDefaultXYTolerance();
  return result;
}

HRESULT DefinedSpatialReference::SetZResolution(VARIANT_BOOL inStandardUnits, double resolution) {
  if (resolution < 0) return E_INVALIDARG;
  const double meters = inStandardUnits || resolution == 0 ? StandardUnitsPerUnit(kZValues) : 1;
  const double size = m_precision.GridExtent() * ResolutionOrDefault(resolution) / meters;
  const double origin = OriginOrDefault(kZValues);
  return SetZDomain(origin, origin + size);
}

HRESULT DefinedSpatialReference::GetExportSize(int32_t* bytes) {
  return StoreResult(bytes, int32_t{KX_BUFFER_MAX * sizeof(char16_t)});
}

HRESULT DefinedSpatialReference::GetSizeMax(uint64_t* size) {
  constexpr uint64_t kSizeWithoutText = 34;
  return StoreResult(size, kSizeWithoutText + KX_BUFFER_MAX);
}

HRESULT DefinedSpatialReference::ImportFromText(TextView text, int32_t* bytesRead) {
  const std::string narrow = ToUtf8(text);
  if (narrow.size() >= KX_BUFFER_MAX) return E_INVALIDARG;
  DefinitionParts parts = ReadDefinition(narrow);
  if (!parts.horizontal || parts.horizontal->kind != CoordSys()->kind) return E_INVALIDARG;

  RETURN_IF_FAILED(ReplaceDefinition(std::move(parts.horizontal)));
  m_vertical = parts.vertical;
  m_precision.Reset();
  if (bytesRead) *bytesRead = TextBytes(text);
  return S_OK;
}

HRESULT DefinedSpatialReference::ExportToText(BSTR* text, int32_t* bytes) {
  char buffer[KX_BUFFER_MAX];
  const auto write = [&](const kx_object* definition) {
    return kx_object_to_string_opts_len(definition, 0, sizeof buffer, buffer) == 0;
  };
  const bool written = WithLibraryMemory([&] {
    if (!m_vertical) return write(CoordSys());
    return write(MakeCompound(CoordSys(), m_vertical->GetLibraryObject()).get());
  });
  return written ? StoreText(text, FromUtf8(buffer), bytes) : E_FAIL;
}

HRESULT DefinedSpatialReference::IsEqualCoordinateSystem(IUnknown* other, VARIANT_BOOL* equal) {
  return VerdictAndOptionalFlag(equal, IsEqualTo(other, /*compareVertical=*/false));
}

HRESULT DefinedSpatialReference::IsEqual(IClone* other, VARIANT_BOOL* equal) {
  return VerdictAndOptionalFlag(equal, IsEqualTo(other, /*compareVertical=*/true));
}

bool DefinedSpatialReference::IsEqualTo(IUnknown* other, bool compareVertical) {
  const DefinedSpatialReference* sibling = OfSameClass(other);
  return sibling && BlocksEqual(*m_block, *sibling->m_block) &&
         (!compareVertical || VerticalSystemsEqual(m_vertical, sibling->m_vertical));
}

HRESULT DefinedSpatialReference::Assign(IClone* source) {
  if (!source) return E_POINTER;
  const DefinedSpatialReference* sibling = OfSameClass(source);
  if (!sibling) return E_INVALIDARG;
  if (sibling == this) return S_OK;
  m_vertical = CloneObject(sibling->m_vertical.Get());
  m_block = ShareBlock(sibling->m_block.get());
  CopyPrecisionFrom(*sibling);
  return NotifyChanged();
}

const DefinedSpatialReference* DefinedSpatialReference::OfSameClass(IUnknown* other) const {
  const InterfacePtr<DefinedSpatialReference> sibling = InterfacePtr<ISpatialReference3>(other);
  return sibling && sibling->ClassId() == ClassId() ? sibling.Get() : nullptr;
}

}  // namespace tabrinx
