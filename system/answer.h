#pragma once

#include "platform/automation.h"

namespace tabrinx {

// How spatial references and geometries answer a question: through `out`, unless that is null,
// and as S_OK for yes or S_FALSE for no.
inline HRESULT Answer(VARIANT_BOOL* out, bool yes) {
  if (out) *out = ToVariantBool(yes);
  return yes ? S_OK : S_FALSE;
}

}  // namespace tabrinx
