// Writers of data elements, the XML descriptions of what a workspace holds. They fail by throwing
// an XmlException, such as those of the Field element (xml/elements/field_element.h).
#pragma once

#include <cstdint>
#include <string>

#include "platform/unicode.h"
#include "xml/tree/context.h"

namespace tabrinx {

class Datafile;
class FieldSet;
struct ISpatialReference;

namespace XMLImplementation {

// The CLSID element of a table and of a feature class.
inline constexpr char kTableClassId[] = "{7A566981-C114-11D2-8A28-006097AFF44E}";
inline constexpr char kFeatureClassClassId[] = "{52353152-891A-11D0-BEC6-00805F7C4268}";

// The definition of a table that is yet to be made, for NewTableContext. With a geometry field it
// is a feature class. `path` is its whole catalogue path; the keyword may be empty.
std::string WriteNewTableDataElement(TextView path, const FieldSet& fields,
                                     TextView configurationKeyword);

// The definition of a table that has no item, from its file alone. The table is open and locked.
std::string WriteUnregisteredTableDataElement(Datafile& table);

// Has a table's definition name the global id that is among `fields`, or none.
void UpdateGlobalIdElements(const xmlNode* root, const FieldSet& fields);

// The definition of a feature dataset that is yet to be made, for FeatureDatasetContext. Throws
// E_FAIL without a spatial reference.
std::string WriteFeatureDatasetDataElement(TextView name, ISpatialReference* spatialReference);

// Carries the release of a new Cartovault to the writer of its definition.
struct WorkspaceContext : BaseXMLContext {
  WorkspaceContext(int32_t major, int32_t minor, int32_t bugfix)
      : majorVersion(major), minorVersion(minor), bugfixVersion(bugfix) {}

  const int32_t majorVersion;
  const int32_t minorVersion;
  const int32_t bugfixVersion;
};

// Makes the workspace's definition, in the stored form, the context's document.
void WriteWorkspaceDataElement(WorkspaceContext& context);

}  // namespace XMLImplementation
}  // namespace tabrinx
