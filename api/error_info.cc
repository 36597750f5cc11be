#include "api/internal.h"
#include "system/objects/error_manager.h"
#include "system/text/bstr.h"

namespace TabrinxAPI::ErrorInfo {

using namespace tabrinx;

int GetErrorDescription(int code, std::wstring& description) {
  return Guarded([&] {
    Bstr text;
    const HRESULT result = VymErrorManager::Global().GetErrorDescription(code, &text);
    AssignWide(text.View(), &description);
    return result;
  });
}

void GetErrorRecordCount(int& count) {
  count = 0;
  Guarded([&] { return VymErrorManager::Global().GetErrorRecordCount(&count); });
}

int GetErrorRecord(int index, int& code, std::wstring& description) {
  return Guarded([&] {
    Bstr text;
    const HRESULT result = VymErrorManager::Global().GetErrorRecord(index, &code, &text);
    AssignWide(text.View(), &description);
    return result;
  });
}

void ClearErrors() {
  Guarded([] { return VymErrorManager::Global().ClearErrors(); });
}

}  // namespace TabrinxAPI::ErrorInfo
