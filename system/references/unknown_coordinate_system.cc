/*
 * Implements the members in which a system without a definition differs from others. Grids are set
 * by way of domains: a resolution times the grid extent gives the side of a square, which goes to
 * SetXYDomain. Equality looks at the kind of object, and precision is compared separately.
 */
#include "system/references/unknown_coordinate_system.h"

#include "system/objects/answer.h"

namespace tabrinx {

HRESULT UnknownCoordinateSystem::IsPrecisionEqual(ISpatialReference* other, VARIANT_BOOL* equal) {
  if (!other) return E_POINTER;
  SpatialReferencePrecision* precision = nullptr;
  RETURN_IF_FAILED(other->GetPrecisionData(&precision));
  bool same = false;
  // The result of the comparison is returned rather than that of the flag, so kErrValueNotSet
  // reaches the caller while `equal` is still filled in.
  const HRESULT result = m_precision.IsEqual(*precision, &same);
  VerdictAndOptionalFlag(equal, same);
  return result;
}

HRESULT UnknownCoordinateSystem::SetDefaultXYDomain() {
  // Half a side on each side of zero centres the domain there.
  const double half = m_precision.GridExtent() * ResolutionOrDefault(0) * 0.5;
  return SetXYDomain(-half, half, -half, half);
}

HRESULT UnknownCoordinateSystem::SetXYResolution(VARIANT_BOOL, double resolution) {
  if (resolution < 0) return E_INVALIDARG;
  // The origin stays and the opposite corner moves. In low precision, a resolution of 0.001 gives
  // a side of 2147483645 * 0.001 = 2147483.645.
  const double size = m_precision.GridExtent() * ResolutionOrDefault(resolution);
  const WKSPoint origin = m_precision.GetGrid(kXYValues).origin;
  return SetXYDomain(origin.x, origin.x + size, origin.y, origin.y + size);
}

HRESULT UnknownCoordinateSystem::ImportFromText(TextView text, int32_t* bytesRead) {
  // The text carries no grids, so there is nothing to read beyond the identifier, and the object
  // stays as it was.
  if (GuidFromText(text) != kCLSID) return E_FAIL;
  if (bytesRead) *bytesRead = TextBytes(text);
  return S_OK;
}

HRESULT UnknownCoordinateSystem::GetSizeMax(uint64_t* size) {
  constexpr uint64_t kSizeWithoutTexts = 98;
  // The name has 7 characters of 2 bytes, so the result is 98 + 14 = 112.
  return StoreResult(size, kSizeWithoutTexts + kName.size() * sizeof(char16_t));
}

HRESULT UnknownCoordinateSystem::IsEqualCoordinateSystem(IUnknown* other, VARIANT_BOOL* equal) {
  return VerdictAndOptionalFlag(equal, InterfacePtr<IUnknownCoordinateSystem>(other) != nullptr);
}

HRESULT UnknownCoordinateSystem::IsIdentical(IClone* other, VARIANT_BOOL* identical) {
  return VerdictAndOptionalFlag(identical, IsSameObject(this, other));
}

HRESULT UnknownCoordinateSystem::Clone(IClone** copy) {
  const InterfacePtr<UnknownCoordinateSystem> clone = MakeObject<UnknownCoordinateSystem>();
  // Replaces the defaults that the constructor has applied.
  clone->CopyPrecisionFrom(*this);
  return clone.CopyTo(copy);
}

HRESULT UnknownCoordinateSystem::Assign(IClone* source) {
  if (!source) return E_POINTER;
  const InterfacePtr<UnknownCoordinateSystem> other = source;
  if (!other) return E_INVALIDARG;
  CopyPrecisionFrom(*other);
  return S_OK;
}

}  // namespace tabrinx
