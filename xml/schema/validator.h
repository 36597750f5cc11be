// The door through which every definition of a caller comes in: it is held against the schema of
// definitions.xsd. That is compiled once for the process and then only read, so any number of
// threads may be in here at once.
#pragma once

#include <initializer_list>
#include <string_view>

#include "xml/tree/document.h"

namespace tabrinx::XMLImplementation {

// The document of a valid text whose root has that name and, unless `types` is empty, one of them
// as its xsi:type, prefix included. The schema namespaces 10.0 and 10.1, and a root in no
// namespace, count as 10.3. The document has the usual prefixes (see xml/tree/copy.h).
//
// Any other text throws E_FAIL. Each of the first 100 offences against the schema also leaves an
// error record with kErrXmlParse and libxml2's message.
ParsedXmlDocument ParseAndValidate(std::string_view definition, std::string_view rootName,
                                   std::initializer_list<std::string_view> types = {});

}  // namespace tabrinx::XMLImplementation
