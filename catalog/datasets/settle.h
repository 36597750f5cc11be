#pragma once

#include "catalog/datasets/change_note.h"

namespace tabrinx {

class ExtendedCatalog;

// Brings the item of a note into line with the facts that have their home elsewhere
// (dataset_change.h):
//
//  - The item of a table that is gone is deleted, and so are the relationships of a missing item.
//  - With a table id in the note, the item takes that table's name.
//  - Its path becomes that of its container and its name; so do those of a feature dataset's
//  members.
//  - Descriptions of fields that the table lacks go.
//  - One relationship is left for each existing domain that a field or a subtype names.
//
// It never changes or deletes a table, and can be repeated after a kill at any point. It leaves a
// definition alone that does not parse, and answers S_FALSE if it had to pass over the fields
// because the table does not open. The caller is in a DatasetChange.
HRESULT Settle(ExtendedCatalog& catalog, const ChangeNote& note);

}  // namespace tabrinx
