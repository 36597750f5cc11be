// The releases of the data model, which decide what system tables a workspace has.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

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

// The release that "CURRENT", the empty text or a name such as "9.3" stands for. A name's number is
// ten times its first part plus its second. kErrReleaseInvalid for an unknown name and for a number
// below `minimumNumber`.
HRESULT ReleaseFromName(int32_t minimumNumber, std::u16string_view name, Release* release);
// Newest first.
std::vector<std::u16string> ListReleaseNames();

// Gives the field the geometry definition of KVT_Items' Shape.
HRESULT BuildDefaultShapeGeometryDef(IFieldEdit* field);

}  // namespace tabrinx
