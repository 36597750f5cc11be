/*
 * Writes a line to the debugger output for a failed interface query or object creation, with the
 * identifier and the result in hexadecimal.
 */
#include "system/objects/interface_ptr.h"

#include "platform/debug_output.h"
#include "system/text/text_format.h"

namespace tabrinx {

void TraceQueryFailure(const IID& iid, HRESULT result) {
  WriteDebugOutput(FormatText(u"QueryInterface on %lS failed: %X\n", GuidToText(iid), result));
}

void TraceCreationFailure(const CLSID& classId, HRESULT result) {
  WriteDebugOutput(FormatText(u"CreateInstance of %lS failed: %X\n", GuidToText(classId), result));
}

}  // namespace tabrinx
