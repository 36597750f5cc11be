// Writers of data elements, the XML descriptions of what a workspace holds.
#pragma once

#include <cstdint>

#include "xml/context.h"

namespace tabrinx::XMLImplementation {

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

}  // namespace tabrinx::XMLImplementation
