#pragma once

#include <libxml/tree.h>

#include <string>

namespace tabrinx::XMLImplementation {

// The stored form of a table, a feature class or a field that ParseAndValidate has let in. A table
// has an empty DSIDPLACEHOLDER in it where its DSID belongs. The document keeps its content.
// Any number of threads may be in here at once.
std::string DataElementToInfoTransform(xmlDoc* document);

}  // namespace tabrinx::XMLImplementation
