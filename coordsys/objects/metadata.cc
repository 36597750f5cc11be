#include "coordsys/objects/metadata.h"

#include "coordsys/objects/builtin_units.h"
#include "coordsys/objects/object_kind.h"

namespace tabrinx {
namespace {

constexpr double kx_extent::*kExtentFields[] = {
    &kx_extent::llon, &kx_extent::slat,   &kx_extent::rlon,
    &kx_extent::nlat, &kx_extent::primem, &kx_extent::factor,
};

struct MetadataKind : KindOf<kx_metadata> {
  static constexpr const char* kKeyword = "metadata";
  static constexpr int kMinimumTokens = 2 + std::size(kExtentFields);

  static bool Equal(const kx_metadata& a, const kx_metadata& b) {
    return SameName(a.name, b.name) && kx_extent_eq(&a.extent, &b.extent) &&
           kx_double_eq(a.accuracy, b.accuracy) && a.area_code == b.area_code;
  }

  static void WriteValues(const kx_metadata& metadata, WktWriter& out) {
    for (const auto field : kExtentFields) out.Number(metadata.extent.*field);
    out.Number(metadata.accuracy);
    out.Integer(metadata.area_code);
  }

  static kx_object* Read(WktClause& clause) {
    kx_extent extent;
    for (const auto field : kExtentFields) {
      const char* value = clause.OptionalValue();
      if (!value) return clause.Refuse(KX_ERR_WKT_OBJECT_LEVEL);
      extent.*field = kx_string_to_double(value);
    }
    extent.factor = kx_unit_factor_snap_ang(extent.factor, nullptr);
    const char* accuracy = clause.OptionalValue();
    const int areaCode = kx_atoi(clause.OptionalValue());
    if (!clause.ReadRest()) return nullptr;
    return kx_metadata_new_errext(clause.name(), &extent,
                                  accuracy ? kx_string_to_double(accuracy) : KX_ACCURACY_UNKNOWN,
                                  areaCode, clause.err());
  }
};

}  // namespace

constexpr kx_class_entry kMetadataClass = ClassOf<MetadataKind>();

kx_metadata* kx_metadata_new_errext(const char* name, const kx_extent* extent, double accuracy,
                                    int areaCode, kx_err* err) {
  const Constructor<kx_metadata> constructor(name, err);
  if (!extent) return constructor.Refuse(KX_ERR_ARG_MISSING_EXTENT);
  // They would be stored as "Inf" and come back as 0.
  for (const auto field : kExtentFields) {
    const double value = extent->*field;
    if (kx_is_infinite(value)) return constructor.Refuse(KX_ERR_ARG_MISSING_EXTENT, value);
  }
  if (accuracy < 0 || kx_is_infinite(accuracy)) {
    return constructor.Refuse(KX_ERR_ARG_ACCURACY, accuracy);
  }
  kx_metadata* metadata = constructor.Allocate();
  if (!metadata) return nullptr;
  metadata->extent = *extent;
  metadata->accuracy = accuracy;
  metadata->area_code = areaCode;
  return metadata;
}

const kx_extent* kx_metadata_extent(const kx_object* object) {
  const auto* metadata = ObjectAs<kx_metadata>(object);
  return metadata ? &metadata->extent : nullptr;
}

void kx_metadata_get_extent(const kx_object* metadata, kx_extent* out) {
  const kx_extent* extent = kx_metadata_extent(metadata);
  if (out) *out = extent ? *extent : kx_extent{};
}

double kx_metadata_accuracy(const kx_object* object) {
  const auto* metadata = ObjectAs<kx_metadata>(object);
  return metadata ? metadata->accuracy : KX_ACCURACY_UNKNOWN;
}

int kx_metadata_area_code(const kx_object* object) {
  const auto* metadata = ObjectAs<kx_metadata>(object);
  return metadata ? metadata->area_code : 0;
}

}  // namespace tabrinx
