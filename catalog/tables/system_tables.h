// Which system tables a workspace of each release has, with their fields and indexes.
#pragma once

#include <cstdint>
#include <initializer_list>
#include <span>

#include "catalog/tables/release_table.h"
#include "platform/unicode.h"
#include "schema/field_type.h"

namespace tabrinx {

struct SystemFieldDescriptor {
  const char16_t* name;
  qarvFieldType type;
  int32_t length = 0;
  bool nullable = false;
};

// All are ascending.
struct SystemIndexDescriptor {
  const char16_t* name;
  bool unique;
  std::initializer_list<const char16_t*> fields;
};

// From `first` up to, not including, `end`.
struct ReleaseWindow {
  bool Contains(Release release) const {
    return IsReleaseAtLeast(release, first) && !IsReleaseAtLeast(release, end);
  }

  Release first;
  Release end;
};

struct SystemTableDescriptor {
  const char16_t* name;
  ReleaseWindow releases;
  // The table is only entered in the catalogue, and gets its files when it is first written.
  bool registerOnly;
  std::initializer_list<SystemFieldDescriptor> fields;
  std::initializer_list<SystemIndexDescriptor> indexes;
};

// A workspace is created from the first list and then the second. A table whose fields changed
// between releases is listed once for each form.
std::span<const SystemTableDescriptor> CoreSystemTableList();
std::span<const SystemTableDescriptor> SystemTableList();

// Whether a new workspace has a table of this name. The prefix does not tell: users may take it
// too.
bool IsBuiltinTable(TextView name);

}  // namespace tabrinx
