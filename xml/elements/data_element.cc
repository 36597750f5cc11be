#include "xml/elements/data_element.h"

#include "xml/tree/nodes.h"

namespace tabrinx::XMLImplementation {

void WriteWorkspaceDataElement(WorkspaceContext& context) {
  xmlNode* root = CreateRootElement(context.GetDocument(), "DEWorkspace");
  DeclareTypensNamespaces(root);
  SetAttribute(root, "xsi:type", "typens:DEWorkspace");

  AppendElement(root, "CatalogPath", "\\");
  AppendElement(root, "Name");
  AppendElement(root, "ChildrenExpanded", "false");
  AppendElement(root, "WorkspaceType", "qarvLocalDatabaseWorkspace");
  AppendElement(root, "WorkspaceFactoryProgID");
  AppendElement(root, "ConnectionString");
  SetAttribute(AppendElement(root, "ConnectionInfo"), "xsi:nil", "true");
  SetAttribute(AppendElement(root, "Domains"), "xsi:type", "typens:ArrayOfDomain");
  AppendNumberElement(root, "MajorVersion", context.majorVersion);
  AppendNumberElement(root, "MinorVersion", context.minorVersion);
  AppendNumberElement(root, "BugfixVersion", context.bugfixVersion);
}

}  // namespace tabrinx::XMLImplementation
