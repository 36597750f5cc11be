/*
 * Keeps short named lists of numbers and turns them into text and back. The text gives the count
 * ahead of the values, and Read() accepts it only when the two agree, then hands over to
 * kx_array_new_errext(), which has the final say on the range. Later changes may replace the name
 * or the values but not the count.
 */
#include "coordsys/objects/transformations/array.h"

#include <algorithm>

#include "coordsys/objects/object_kind.h"

namespace tabrinx {
namespace {

struct ArrayKind : KindOf<kx_array> {
  static constexpr const char* kKeyword = "array";
  static constexpr int kMinimumTokens = 3;

  static bool Equal(const kx_array& a, const kx_array& b) {
    // All KX_ARRAY_MAX places are compared, used or not; this works because those behind the count
    // hold 0.0 in both arrays.
    return SameName(a.name, b.name) && a.num_values == b.num_values &&
           std::ranges::equal(a.values, b.values,
                              [](double x, double y) { return kx_double_eq(x, y); });
  }

  static void WriteValues(const kx_array& array, WktWriter& out) {
    out.Integer(array.num_values);
    for (int i = 0; i < array.num_values; ++i) out.Number(array.values[i]);
  }

  static kx_object* Read(WktClause& clause) {
    const char* countText = clause.OptionalValue();
    if (!countText) return clause.Refuse(KX_ERR_WKT_MISSING_NUM_VALUES);
    const int count = kx_atoi(countText);
    const char* texts[KX_ARRAY_MAX + 1] = {};  // The last shows that there are too many.
    if (!clause.ReadRest(texts)) return nullptr;
    const auto found = std::ranges::find(texts, nullptr) - texts;
    // The index of the first null is the number of values found. A count of 2 before three values
    // gives 2 against 3 and is refused, and so is a negative count, which keeps the copy below in
    // bounds. Seventeen values with a count of 17 agree, so the limit needs its own test. A count
    // of 0 without values would pass here and is left to the constructor.
    if (count != found || count > KX_ARRAY_MAX) {
      char number[KX_NUMBER_MAX];
      return clause.Refuse(KX_ERR_WKT_NUM_VALUES, kx_int_to_string(count, number));
    }
    double values[KX_ARRAY_MAX] = {};
    std::transform(texts, texts + count, values, kx_string_to_double);
    // It would be stored as "Inf" and come back as 0.
    if (std::ranges::any_of(values, kx_is_infinite)) return clause.Refuse(KX_ERR_WKT_NUM_VALUES);
    return kx_array_new_errext(clause.name(), count, values, clause.err());
  }
};

}  // namespace

constexpr kx_class_entry kArrayClass = ClassOf<ArrayKind>();

kx_array* kx_array_new_errext(const char* name, int count, const double* values, kx_err* err) {
  const Constructor<kx_array> constructor(name, err);
  if (count < 1 || count > KX_ARRAY_MAX) {
    char number[KX_NUMBER_MAX];
    return constructor.Error(KX_ERR_ARG_NUM_VALUES, constructor.name(),
                             kx_int_to_string(count, number));
  }
  if (!values) return constructor.Refuse(KX_ERR_ARG_VALUES);
  kx_array* array = constructor.Allocate();
  if (!array) return nullptr;
  array->num_values = count;
  std::copy_n(values, count, array->values);
  return array;
}

int kx_array_num_values(const kx_object* object) {
  const auto* array = ObjectAs<kx_array>(object);
  return array ? array->num_values : 0;
}

const double* kx_array_values(const kx_object* object) {
  const auto* array = ObjectAs<kx_array>(object);
  return array ? array->values : nullptr;
}

void kx_array_values_copy(const kx_object* array, double* out) {
  // Copies the full array whatever its count; `out` stays as it was when the object is no array.
  if (const double* values = kx_array_values(array)) std::copy_n(values, KX_ARRAY_MAX, out);
}

bool kx_array_set_name(kx_object* array, const char* name) {
  if (!kx_array_is_valid(array) || !name) return false;
  kx_str_copy_n(array->name, name, KX_NAME_MAX);
  return true;
}

bool kx_array_set_values(kx_object* object, int count, const double* values) {
  auto* array = ObjectAs<kx_array>(object);
  // Equality with the stored count also keeps the copy in bounds, since that count was tested at
  // construction.
  if (!array || !values || count != array->num_values) return false;
  std::copy_n(values, count, array->values);
  return true;
}

}  // namespace tabrinx
