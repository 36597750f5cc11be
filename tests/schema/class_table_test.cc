/*
 * Checks that, once the class registry is set up, objects of the schema and the system layer can
 * be made from a class identifier alone, whether named by class or written out.
 */
#include "schema/class_table.h"

#include <gtest/gtest.h>

#include "schema/field_set.h"
#include "system/geometry/envelope.h"
#include "system/references/spatial_reference.h"

namespace tabrinx {
namespace {

TEST(ClassTable, MakesClassesOfBothLayersByIdentifier) {
  InitClassRegistryTable();
  EXPECT_NE(InterfacePtr<IFields>(FieldSet::kCLSID), nullptr);
  EXPECT_NE(InterfacePtr<IEnvelope>(QARV::Envelope::kCLSID), nullptr);
  // This identifier is stored in table headers.
  EXPECT_NE(
      InterfacePtr<ISpatialReference>(GuidConstant(u"{B286C06B-0879-11D2-AACA-00C04FA33C20}")),
      nullptr);
}

}  // namespace
}  // namespace tabrinx
