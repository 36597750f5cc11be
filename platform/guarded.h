#pragma once

#include <new>

#include "platform/hresult.h"

namespace tabrinx {

// Runs `body`, which returns a result code, where no exception may leave: in a public member, and
// in whatever a destructor calls to give a table or a lock back.
template <class Body>
HRESULT Guarded(Body&& body) noexcept {
  try {
    return body();
  } catch (const std::bad_alloc&) {
    return E_OUTOFMEMORY;
  } catch (...) {
    return E_FAIL;
  }
}

// Of two steps that are both due whatever becomes of the first. A positive result becomes S_OK.
inline HRESULT FirstFailure(HRESULT first, HRESULT second) {
  return FAILED(first) ? first : FAILED(second) ? second : S_OK;
}

}  // namespace tabrinx
