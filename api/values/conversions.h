// Between the value classes of the API and the engine's objects. A refusal leaves an error record.
#pragma once

#include <vector>

#include "api/internal.h"
#include "system/references/spatial_reference.h"

namespace tabrinx {

// Each number that is set takes the place of the coordinate system's default.
HRESULT ConvertSpatialReference(const TabrinxAPI::SpatialReference& given,
                                ISpatialReference** reference);

HRESULT ConvertFieldDefToField(const TabrinxAPI::FieldDef& definition, Field** field);
HRESULT ConvertFieldDefsToFields(const std::vector<TabrinxAPI::FieldDef>& definitions,
                                 FieldSet** fields);
// Replaces what `definitions` holds.
HRESULT ConvertFieldsToFieldDefs(const FieldSet& fields,
                                 std::vector<TabrinxAPI::FieldDef>* definitions);

// The test of every argument that is an XML definition: E_INVALIDARG for an empty text and for one
// whose bytes do not follow each other as in UTF-8. The parser looks closer.
HRESULT CheckXmlArgument(std::string_view xml);

}  // namespace tabrinx
