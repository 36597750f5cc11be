// Definitions for the tests of datasets, made through the public header alone.
#pragma once

#include <string>
#include <vector>

#include "api/tabrinxapi.h"

namespace TabrinxAPI {

// The examples of docs/definitions.md: the domain Surfaces, the feature dataset \Transport, its
// feature class Roads with the field Class, the field Surface, the index ByClass, the subtype
// Track.
struct Examples {
  std::string domain, featureDataset, featureClass, field, index, subtype;
};
const Examples& Documented();

// Each occurrence is replaced; there must be one.
std::string Replaced(std::string text, const std::string& from, const std::string& to);

SpatialReference SystemWithId(int wkid);
FieldDef MakeFieldDef(const std::wstring& name, FieldType type, int length = 0);
// ID, Shape, Shape_Length, Shape_Area and the integer K.
std::vector<FieldDef> FeatureFields(GeometryType type, const SpatialReference& reference = {},
                                    bool hasZ = false, bool hasM = false);

// A line for each field, with all that a FieldDef holds; numbers to their last bit.
std::vector<std::wstring> Describe(const std::vector<FieldDef>& fields);
// The texts of the error records since the last call.
std::wstring TakeErrors();

}  // namespace TabrinxAPI
