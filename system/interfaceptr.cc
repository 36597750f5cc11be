/*
 * Writes failed interface queries and object creations to the debug output, with the identifier as
 * text and the result in hexadecimal.
 */
#include "system/interfaceptr.h"

#include "platform/debugoutput.h"
#include "system/textformat.h"

namespace tabrinx {

void TraceQueryFailure(const IID& iid, HRESULT result) {
  WriteDebugOutput(FormatText(u"QueryInterface on %lS failed: %X\n", GuidToText(iid), result));
}

void TraceCreationFailure(const CLSID& classId, HRESULT result) {
  WriteDebugOutput(FormatText(u"CreateInstance of %lS failed: %X\n", GuidToText(classId), result));
}

}  // namespace tabrinx
