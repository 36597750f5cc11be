// Short ways for tests to make spatial references and ask them.
#pragma once

#include <gtest/gtest.h>

#include <functional>

#include "system/objects/interface_ptr.h"
#include "system/references/builtin_coordinate_systems.h"
#include "system/references/spatial_reference.h"
#include "system/text/bstr.h"

namespace tabrinx {

inline constexpr char kVerticalInFeet[] =
    R"(VERTCS["Height",VDATUM["Local"],PARAMETER["Vertical_Shift",0.0],)"
    R"(PARAMETER["Direction",1.0],UNIT["Foot",0.3048]])";

inline std::string TextOf(int32_t code) {
  const BuiltinCoordinateSystemRecord* row = nullptr;
  BuiltinSystemKind kind;
  return FindBuiltinSpatialReferenceByWkid(code, &row, &kind) ? std::string(row->wkt) : "";
}

// Each has a factory of its own, as all callers in the engine do.
inline InterfacePtr<ISpatialReference> ReferenceOf(const std::string& text) {
  InterfacePtr<ISpatialReference> reference;
  EXPECT_EQ(CreateSpatialReference(FromUtf8(text), &reference), S_OK) << text;
  return reference;
}

// What a getter stores in its last argument.
template <class Result, class Object, class Getter, class... Arguments>
Result Get(const Object& object, Getter getter, Arguments... arguments) {
  Result result{};
  EXPECT_EQ(std::invoke(getter, object.Get(), arguments..., &result), S_OK);
  return result;
}

inline std::string Exported(const InterfacePtr<IQARVSpatialReferenceGEN>& system) {
  Bstr text;
  int32_t bytes = 0;
  EXPECT_EQ(system->ExportToText(&text, &bytes), S_OK);
  EXPECT_EQ(bytes, 2 * text.Length() + 2);
  return ToUtf8(text.View());
}

inline SpatialReferenceBlock* BlockOf(const InterfacePtr<ISpatialReference>& system) {
  return Get<SpatialReferenceBlock*>(system, &ISpatialReference::GetSpatialReferenceBlock);
}

}  // namespace tabrinx
