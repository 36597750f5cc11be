// The forms of a definition, all of them UTF-8 XML:
//
//   data-element form   what callers give and take; the schema namespace has the prefix "qarv"
//   stored form         what the catalogue keeps; the prefix is "typens"
//   byte form           the stored form as the value of a field: its bytes, without a terminator
#pragma once

#include <string>
#include <string_view>

#include "system/objects/variant.h"

namespace tabrinx {

// VT_EMPTY for the empty text.
Variant XmlStringToByteVariant(std::string_view xml);
// E_INVALIDARG for any other type than a byte array, E_FAIL for one without data. `xml` then stays.
HRESULT ByteVariantToXmlString(const Variant& value, std::string* xml);

// Works on the text, not on the tree, and so reaches values and character data too.
std::string ConvertQarvToTypensPrefix(std::string_view xml);
// Works on the text, not on the tree, and so reaches values and character data too.
std::string ConvertTypensToQarvPrefix(std::string_view xml);
// Turns the schema namespaces 10.0 and 10.1 into 10.3.
std::string UpgradeNamespaceUris(std::string_view xml);
// What was put in is not searched again.
std::string ReplaceAll(std::string_view find, std::string_view replacement, std::string_view text);

// Whether both roots have a SpatialReference, and these differ in their WKT (blanks and case aside)
// or their WKID. Throws an XmlException with kErrXmlParse for a text that is not well-formed.
bool SpatialReferencesDiffer(std::string_view tableDefinition, std::string_view datasetDefinition);

}  // namespace tabrinx
