// A spatial reference as a table header holds it:
//
//   uint16   byte count of the text; 0 for no spatial reference
//   UTF-16   well-known text, or the class identifier of the unknown coordinate system
//   uint8    precision flags: 1 XY, 2 M, 4 Z
//   doubles  with XY: x origin, y origin, scale;  with M: origin, scale;  with Z: origin, scale
//   doubles  the tolerances of XY, M and Z, as present

#pragma once

#include <string>

#include "platform/little_endian.h"
#include "system/objects/interface_ptr.h"
#include "system/references/spatial_reference.h"

namespace tabrinx {

// `reference` may be null. kErrSpatialReferenceInvalid when its text is too long for the block.
HRESULT WriteSpatialReferenceBlock(ISpatialReference* reference, ByteWriter& out);

// `reference` is left empty by a block without text. A block that is cut short fails `in`.
HRESULT ReadSpatialReferenceBlock(ByteReader& in, InterfacePtr<ISpatialReference>& reference);

// Setting a scale can lower it by its last bit. This keeps the very number with which shapes were
// stored, and which the next header must have again.
HRESULT SetXYGrid(double xOrigin, double yOrigin, double scale, ISpatialReference* reference);

// The texts of a header: UTF-16 at any alignment. An odd last byte is dropped.
std::u16string LoadUtf16(std::span<const uint8_t> bytes);

}  // namespace tabrinx
