// A feature dataset's definition on its way into the catalogue and out again.
// xml/contexts/stored_contexts.h says how contexts are used, and renames a stored one;
// xml/elements/data_element.h writes one from a name and a spatial reference.
#pragma once

#include <string>
#include <string_view>

#include "xml/contexts/stored_contexts.h"

namespace tabrinx::XMLImplementation {

// Reads the data element of a feature dataset that is to be made, and proves that its spatial
// reference can be built. GetStoredXml() gives the stored form, with no children listed; it still
// needs FillInDatasetId.
class FeatureDatasetContext : public BaseParseXMLContext {
 public:
  explicit FeatureDatasetContext(std::string_view definition);

  // Not checked; it may be empty.
  const std::u16string& GetName() const { return m_name; }

 private:
  std::u16string m_name;
};

// The data element of a stored feature dataset.
std::string ConvertStoredFeatureDatasetDefinition(std::string_view storedDefinition);

}  // namespace tabrinx::XMLImplementation
