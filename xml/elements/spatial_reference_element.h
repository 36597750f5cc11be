// The SpatialReference element. Its xsi:type tells the kind of coordinate system; its children are
//
//   WKT                                   missing for the unknown coordinate system
//   XOrigin, YOrigin, XYScale             each group only where that grid is set
//   ZOrigin, ZScale
//   MOrigin, MScale
//   XYTolerance, ZTolerance, MTolerance   each only where it is set
//   HighPrecision, WKID                   always written, never read
#pragma once

#include <libxml/tree.h>

#include "system/objects/interface_ptr.h"
#include "system/references/spatial_reference.h"

namespace tabrinx::XMLImplementation {

// Appends the element. Null is written as the unknown coordinate system.
void WriteSpatialReferenceElement(xmlNode* parent, ISpatialReference* reference);

// The coordinate system comes from WKT alone, and what the element lacks keeps its default. Throws
//   E_FAIL                       for an empty element, or a WKT that is not understood
//   kErrXmlParse                 for an origin without the rest of its group
//   kErrSpatialReferenceInvalid  for an infinite origin or scale, or an XYScale that is not above 0
InterfacePtr<ISpatialReference> ReadSpatialReferenceElement(const xmlNode* element);

}  // namespace tabrinx::XMLImplementation
