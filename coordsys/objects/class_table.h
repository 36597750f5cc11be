// The class table: all that differs between the kinds of object, one row for each. The operation
// family and the readers and writers of WKT and XML are written against these rows alone.
#pragma once

#include <array>
#include <span>

#include "coordsys/objects/types.h"

namespace tabrinx {

class ParameterArray;
class WktClause;
class WktWriter;
struct ObjectParts;
struct kx_err;

inline constexpr int kMaxParts = 4;

// One place for another definition inside a definition, such as the datum of a geographic system.
// Places of one kind are filled in their order.
struct PartRule {
  uint32_t kinds;      // that may fill it
  int duplicateError;  // for a text that fills it twice
  int missingError;    // for a WKT text that leaves it empty; 0 when it may be
};

// What an object consists of, lent to a writer.
struct PartList {
  std::array<const kx_object*, kMaxParts> parts = {};  // in the order of the kind's rules
  const ParameterArray* parameters = nullptr;
};

// The functions take objects of the row's kind.
struct kx_class_entry {
  uint32_t kind = 0;

  const char* keyword = nullptr;       // of the WKT clause
  const char* otherKeyword = nullptr;  // read as well, or null
  const char* writtenKeyword = nullptr;
  int minimumTokens = 0;  // of a clause, keyword and name included

  std::span<const PartRule> partRules = {};
  bool takesParameters = false;

  kx_object* (*copy)(const kx_object& object) = nullptr;  // throws std::bad_alloc
  void (*del)(kx_object* object) = nullptr;
  bool (*eq)(const kx_object& a, const kx_object& b) = nullptr;
  PartList (*listParts)(const kx_object& object) = nullptr;
  // Writes the numbers and texts that follow the name.
  void (*writeValues)(const kx_object& object, WktWriter& out) = nullptr;
  // Reads what follows the name and calls the constructor.
  kx_object* (*read)(WktClause& clause) = nullptr;
  // The constructor of a kind that has nothing but a name and parts; else null.
  kx_object* (*assemble)(const char* name, const ObjectParts& parts, kx_err* err) = nullptr;
  // Mends a known mistake in an object that was read as a whole text; may be null.
  void (*correct)(kx_object* object) = nullptr;
};

// The row of exactly these kind bits, or null. Of the unions only KX_TYPE_UNIT has one.
const kx_class_entry* kx_class_lookup(uint32_t kind);

// Each row stands in the file of its kind.
extern const kx_class_entry kAdjhcsClass, kAngunitClass, kAreaunitClass, kArrayClass,
    kAuthorityClass, kDatumClass, kDispnameClass, kGeogcsClass, kGeogtranClass, kGeoxyzcsClass,
    kHtmethodClass, kHvcoordsysClass, kLinunitClass, kMetadataClass, kMethodClass, kParameterClass,
    kPrimemClass, kProjcsClass, kProjectionClass, kSpheroidClass, kTimeunitClass, kUnitClass,
    kVdatumClass, kVertcsClass, kVerttranClass, kVtmethodClass;

}  // namespace tabrinx
