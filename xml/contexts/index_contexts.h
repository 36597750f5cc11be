// Indexes as callers give and take them: one Index document each. They are no part of a stored
// definition. xml/contexts/stored_contexts.h says how contexts are used.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "schema/index.h"
#include "xml/exception.h"
#include "xml/tree/context.h"

namespace tabrinx {

class Datafile;

namespace XMLImplementation {

// Reads an Index document. Whether the table can have that index is for the table to say.
class NewIndexContext : public BaseParseXMLContext {
 public:
  explicit NewIndexContext(std::string_view indexDefinition);

  // Never null.
  const InterfacePtr<Index>& GetIndex() const { return m_index; }

 private:
  InterfacePtr<Index> m_index;
};

// One document for each index of the table, which is open and locked.
std::vector<std::string> WriteTableIndexElements(Datafile& table);

}  // namespace XMLImplementation
}  // namespace tabrinx
