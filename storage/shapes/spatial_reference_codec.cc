/*
 * Turns a spatial reference into the block of a table header and back. Writing exports the text
 * and collects the precision numbers in one struct; reading fills the same struct, creates an
 * object from the text and then puts the numbers on it. Both directions walk the numbers through
 * one visitor, so that their order is fixed in a single place. The whole block is read before an
 * object is made of it.
 */
#include "storage/shapes/spatial_reference_codec.h"

#include <algorithm>
#include <limits>

#include "system/planar/nan_values.h"
#include "system/references/coordinate_reference.h"
#include "system/result_codes.h"
#include "system/text/bstr.h"

namespace tabrinx {
namespace {

enum PrecisionFlag : uint8_t { kHasXY = 1, kHasM = 2, kHasZ = 4 };

// With flags 5, for XY and Z, the visitor meets x origin, y origin, scale, z origin, z scale, XY
// tolerance and Z tolerance: seven doubles, 56 bytes. Another order here would misread the headers
// that are already stored.
struct StoredPrecision {
  // Visits the numbers that `flags` announces, in file order.
  template <class Visit>
  void ForEachNumber(Visit visit) {
    const auto group = [&](PrecisionFlag flag, std::initializer_list<double*> numbers) {
      if (flags & flag) std::ranges::for_each(numbers, visit);
    };
    group(kHasXY, {&xOrigin, &yOrigin, &xyScale});
    group(kHasM, {&mOrigin, &mScale});
    group(kHasZ, {&zOrigin, &zScale});
    group(kHasXY, {&xyTolerance});
    group(kHasM, {&mTolerance});
    group(kHasZ, {&zTolerance});
  }

  uint8_t flags = 0;
  // NaN stays where a getter writes nothing or the object has no tolerance interface. Such a
  // number is written all the same, because the flags alone tell a reader how many doubles follow.
  double xOrigin = NaNDouble, yOrigin = NaNDouble, xyScale = NaNDouble, xyTolerance = NaNDouble;
  double mOrigin = NaNDouble, mScale = NaNDouble, mTolerance = NaNDouble;
  double zOrigin = NaNDouble, zScale = NaNDouble, zTolerance = NaNDouble;
};

StoredPrecision GetPrecision(ISpatialReference* reference) {
  StoredPrecision p;
  const InterfacePtr<ISpatialReferenceTolerance> tolerance = reference;
  if (reference->HasXYPrecision(nullptr) == S_OK) {
    p.flags |= kHasXY;
    reference->GetXYOriginAndScale(&p.xOrigin, &p.yOrigin, &p.xyScale);
    if (tolerance != nullptr) tolerance->GetXYTolerance(&p.xyTolerance);
  }
  if (reference->HasMPrecision(nullptr) == S_OK) {
    p.flags |= kHasM;
    reference->GetMOriginAndScale(&p.mOrigin, &p.mScale);
    if (tolerance != nullptr) tolerance->GetMTolerance(&p.mTolerance);
  }
  if (reference->HasZPrecision(nullptr) == S_OK) {
    p.flags |= kHasZ;
    reference->GetZOriginAndScale(&p.zOrigin, &p.zScale);
    if (tolerance != nullptr) tolerance->GetZTolerance(&p.zTolerance);
  }
  return p;
}

// An XY grid that is refused is a failure: no coordinate could be read. A Z or M grid that is
// refused never held a value, and becomes unset; many tables store one and have no use for it.
HRESULT SetPrecision(const StoredPrecision& p, ISpatialReference* reference) {
  if (const InterfacePtr<IControlPrecision2> control = reference) {
    control->SetIsHighPrecision(VARIANT_TRUE);
  }
  const InterfacePtr<ISpatialReferenceTolerance> tolerance = reference;
  // Precision whose flag is missing stays as the creation of the object left it.
  if (p.flags & kHasXY) {
    RETURN_IF_FAILED(SetXYGrid(p.xOrigin, p.yOrigin, p.xyScale, reference));
    if (tolerance != nullptr) tolerance->SetXYTolerance(p.xyTolerance);
  }
  if (p.flags & kHasM) {
    if (FAILED(reference->SetMOriginAndScale(p.mOrigin, p.mScale))) {
      reference->SetMOriginAndScale(NaNDouble, NaNDouble);
    }
    if (tolerance != nullptr) tolerance->SetMTolerance(p.mTolerance);
  }
  if (p.flags & kHasZ) {
    if (FAILED(reference->SetZOriginAndScale(p.zOrigin, p.zScale))) {
      reference->SetZOriginAndScale(NaNDouble, NaNDouble);
    }
    if (tolerance != nullptr) tolerance->SetZTolerance(p.zTolerance);
  }
  return S_OK;
}

}  // namespace

HRESULT SetXYGrid(double xOrigin, double yOrigin, double scale, ISpatialReference* reference) {
  RETURN_IF_FAILED(reference->SetXYOriginAndScale(xOrigin, yOrigin, scale));
  CoordinateReferenceRecord* block = nullptr;
  RETURN_IF_FAILED(reference->GetPrecisionBlock(&block));
  // Has to follow the setter, so that the scale which the setter may have lowered is the one
  // replaced.
  crs_set_xy(block, xOrigin, yOrigin, std::max(scale, 1.0));
  return S_OK;
}

// A null reference gives three bytes: a length of zero and flags of zero.
HRESULT WriteSpatialReferenceBlock(ISpatialReference* reference, ByteWriter& out) {
  Bstr text;
  StoredPrecision precision;
  if (reference != nullptr) {
    const InterfacePtr<IQARVSpatialReferenceGEN> exporter = reference;
    if (exporter == nullptr) return kErrSpatialReferenceInvalid;
    RETURN_IF_FAILED(exporter->ExportToText(&text, nullptr));
    precision = GetPrecision(reference);
  }
  const size_t textBytes = text.View().size() * sizeof(char16_t);
  // The length has 16 bits: 32767 UTF-16 units make 65534 bytes and fit, 32768 make 65536 and do
  // not. The test precedes the first write, so a refusal leaves `out` untouched.
  if (textBytes > std::numeric_limits<uint16_t>::max()) return kErrSpatialReferenceInvalid;
  out.Write<uint16_t>(textBytes);
  out.WriteBytes(text.View().data(), textBytes);
  out.Write<uint8_t>(precision.flags);
  precision.ForEachNumber([&](double* number) { out.Write<double>(*number); });
  return S_OK;
}

HRESULT ReadSpatialReferenceBlock(ByteReader& in, InterfacePtr<ISpatialReference>& reference) {
  reference = nullptr;
  const std::u16string text = LoadUtf16(in.ReadBytes(in.Read<uint16_t>()));
  StoredPrecision precision;
  precision.flags = in.Read<uint8_t>();
  precision.ForEachNumber([&](double* number) { *number = in.Read<double>(); });
  // One test answers for all the reads above, before the text or a number reaches an object.
  if (!in.Ok()) return E_FAIL;
  // Flags and numbers are consumed even when there is no text, so `in` stands behind the block.
  if (text.empty()) return S_OK;
  // SetPrecision sets no XY grid without the flag, so the object must then come with a default
  // one.
  const XYGrid grid = precision.flags & kHasXY ? XYGrid::kSetByCaller : XYGrid::kDefault;
  RETURN_IF_FAILED(CreateSpatialReference(text, &reference, grid));
  return SetPrecision(precision, reference);
}

std::u16string LoadUtf16(std::span<const uint8_t> bytes) {
  std::u16string text(bytes.size() / sizeof(char16_t), u'\0');
  // An empty span can have a null pointer, which memcpy must not get even for zero bytes. The
  // units are copied unswapped, in the byte order of the host.
  if (!text.empty()) std::memcpy(text.data(), bytes.data(), text.size() * sizeof(char16_t));
  return text;
}

}  // namespace tabrinx
