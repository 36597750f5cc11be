/*
 * Null-tolerant equality of two cloneable objects; a comparison that itself fails counts as a
 * difference.
 */
#include "schema/schema_object.h"

namespace tabrinx {

bool ObjectsAreEqual(const InterfacePtr<IClone>& a, const InterfacePtr<IClone>& b) {
  if (a == nullptr || b == nullptr) return a.Get() == b.Get();
  VARIANT_BOOL equal = VARIANT_FALSE;
  return SUCCEEDED(a->IsEqual(b, &equal)) && equal != VARIANT_FALSE;
}

}  // namespace tabrinx
