// Copying elements from one document into another.
//
// A caller may bind any prefixes, but the stored form is made by replacing "qarv" in the text, and
// types are recognised by texts such as "xs:double". So a copy never keeps the prefixes of its
// source. Names and xsi:type values take the prefix that their namespace has in the target; where
// it has none, the copy declares the usual one ("qarv", "xsi", "xs") or makes one up.
//
// Comments, processing instructions and indentation are left behind. The parser's limit of 256
// levels bounds the recursion.
#pragma once

#include "xml/tree/document.h"

namespace tabrinx {

// Appends to `target` a copy of all that `source` holds.
void CopyContent(xmlNode* source, xmlNode* target);

// A new document whose root is a copy of `root` and declares "qarv", "xsi" and "xs".
ParsedXmlDocument CopyDocument(xmlNode* root);

// Removes the blank text between elements, so that saving indents old and new ones alike. The text
// of an element without children stays, blank or not.
void RemoveIndentation(xmlNode* element);

}  // namespace tabrinx
