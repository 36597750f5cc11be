// The releases of the data model, which decide what system tables a workspace has.
#pragma once

#include <cstdint>

#include "platform/hresult.h"

namespace tabrinx {

struct IFieldEdit;

// A negative `bugfix` marks a pre-release.
struct Release {
  int32_t major;
  int32_t minor;
  int32_t bugfix;
  bool operator==(const Release&) const = default;
};

inline constexpr Release kCurrentRelease = {3, 0, 0};
// From here on the item tables take the place of KVT_Release and its many companions.
inline constexpr Release kItemTablesRelease = {2, 4, -2};

// The place of a release in the order of the known ones, or -1.
int32_t FindReleaseIndex(Release release);
// By that order, not by the numbers. False when either release is unknown.
bool IsReleaseAtLeast(Release release, Release other);

// Gives the field the geometry definition of KVT_Items' Shape.
HRESULT BuildDefaultShapeGeometryDef(IFieldEdit* field);

}  // namespace tabrinx
