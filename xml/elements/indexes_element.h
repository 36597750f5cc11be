// Writing indexes. An Index element has Name, IsUnique, IsAscending and Fields; a table's
// definition holds them in Indexes\IndexArray.
#pragma once

#include <libxml/tree.h>

#include "schema/index_set.h"
#include "xml/elements/table_context_properties.h"

namespace tabrinx {

class Datafile;

namespace XMLImplementation {

// Appends the children of an Index element.
void WriteIndexContent(const TableContextProperties& properties, xmlNode* indexElement,
                       const Index& index);
// Puts the Indexes element right after `previous`.
void WriteIndexesElement(const TableContextProperties& properties, xmlNode* previous,
                         const IndexSet& indexes);

// Adds an ascending index with the name that is derived from the field's.
void AddSingleFieldIndex(IndexSet& indexes, Field* field, bool unique);
// Throws the table's failure, rather than describe it as having no indexes.
InterfacePtr<IndexSet> GetTableIndexes(Datafile& table);

}  // namespace XMLImplementation
}  // namespace tabrinx
