/*
 * Creates, compares, reads and writes parameters, and looks them up in a constant table expanded
 * from parameters.def. Text goes through ParameterKind::Read, which checks the value and hands
 * over to kx_parameter_new_errext; the kx_parmlist_parameter functions start from a table row and
 * go through kx_parameter_new_parmlist. A row's slot ties the table to ParameterArray, the owning
 * array in which a system keeps its parameters. SetSystemParameter uses that slot to change a
 * value and then drops the system's identity.
 */
#include "coordsys/objects/parameter.h"

#include <algorithm>

#include "coordsys/objects/object_kind.h"
#include "coordsys/runtime/code_ranges.h"
#include "coordsys/runtime/list_search.h"

namespace tabrinx {
namespace {

// The macro's arguments have the name before the version, while kx_parmlist_entry has the version
// first, after the authority, so the macro reorders them. A change to the order of the struct's
// fields has to be made here too.
constexpr kx_parmlist_entry kParameters[] = {
#define KX_PARAMETER(code, name, version, value, slot, kinds) \
  {code, KX_AUTHORITY_OWN, version, name, value, slot, kinds},
#include "coordsys/objects/parameters.def"
#undef KX_PARAMETER
};

constexpr char kDatasetPrefix[] = "Dataset_";
constexpr size_t kDatasetPrefixLength = sizeof kDatasetPrefix - 1;

// The buffer holds the eight characters of the prefix and a terminator, so a longer name is cut
// before the comparison: Dataset_alaska is compared as Dataset_.
bool NamesDataset(const char* name) {
  char prefix[sizeof kDatasetPrefix];
  kx_str_copy_n(prefix, name, sizeof prefix);
  return kx_keyword_compare(prefix, kDatasetPrefix) == 0;
}

// The grid file that a parameter names, without its folders; null for any other parameter.
const char* GridName(const kx_parameter& parameter) {
  const char* name = parameter.name;
  if (kx_name_compare_len2(name, kDatasetPrefix) != 0) return nullptr;
  // strnlen keeps the skip within a name that is shorter than the prefix. Dataset_conus/alaska
  // leaves conus/alaska here, and alaska after the last slash.
  const char* path = name + strnlen(name, kDatasetPrefixLength);
  const char* slash = strrchr(path, '/');
  return slash ? slash + 1 : path;
}

struct ParameterKind : KindOf<kx_parameter> {
  static constexpr const char* kKeyword = "parameter";
  static constexpr int kMinimumTokens = 3;

  // The values have to agree in every case. Names that differ still match when both lead to the
  // same grid file, so Dataset_a/x equals Dataset_x. strcmp makes the case of the file names
  // count.
  static bool Equal(const kx_parameter& a, const kx_parameter& b) {
    if (!kx_double_eq(a.value, b.value)) return false;
    if (SameName(a.name, b.name)) return true;
    const char* gridA = GridName(a);
    const char* gridB = GridName(b);
    return gridA && gridB && strcmp(gridA, gridB) == 0;
  }

  static void WriteValues(const kx_parameter& parameter, WktWriter& out) {
    out.Number(parameter.value);
  }

  static kx_object* Read(WktClause& clause) {
    const std::optional<double> value = clause.Number(KX_ERR_WKT_MISSING_PARAMETER_VALUE);
    if (!value) return nullptr;
    // It would be stored as "Inf" and come back as 0.
    if (kx_is_infinite(*value)) return clause.Refuse(KX_ERR_WKT_MISSING_PARAMETER_VALUE, *value);
    // The rest of the clause is read before the parameter exists, so a failure here leaves no
    // object to free.
    if (!clause.ReadRest()) return nullptr;
    return kx_parameter_new_errext(clause.name(), *value, clause.err());
  }
};

// An empty `value` selects the row's default and the status KX_STATUS_CODE; a given one, even if
// it equals the default, selects KX_STATUS_STRING. `function` is the name of the public caller, so
// that the error reports that one and not this helper.
kx_parameter* FromCode(int code, std::optional<double> value, const char* function, kx_err* err) {
  const kx_parmlist_entry* row = kx_parmlist_entry_from_code(code);
  if (!row) {
    kx_err_clear(err);
    kx_err_set_arg(err, KX_SEVERITY_ERROR, KX_CATEGORY_FACTORY, KX_ERR_CODE_PARAMETER, function,
                   'd', code);
    return nullptr;
  }
  kx_parameter* parameter = kx_parameter_new_parmlist(row, value.value_or(row->default_value), err);
  kx_parameter_set_status(parameter, value ? KX_STATUS_STRING : KX_STATUS_CODE);
  return parameter;
}

}  // namespace

constexpr kx_class_entry kParameterClass = ClassOf<ParameterKind>();

kx_parameter* kx_parameter_new_errext(const char* name, double value, kx_err* err) {
  kx_parameter* parameter = Constructor<kx_parameter>(name, err).Allocate();
  kx_parameter_set_value(parameter, value);
  kx_parmlist_parameter_set_code(parameter);
  return parameter;
}

double kx_parameter_value(const kx_object* object) {
  const auto* parameter = ObjectAs<kx_parameter>(object);
  return parameter ? parameter->value : 0.0;
}

bool kx_parameter_set_value(kx_object* object, double value) {
  auto* parameter = ObjectAs<kx_parameter>(object);
  if (parameter) parameter->value = value;
  return parameter != nullptr;
}

// Because the code stays, kx_parameter_slot goes on answering for the old code after a renaming,
// as long as that code is 1 or more.
bool kx_parameter_set_name(kx_object* parameter, const char* name) {
  if (!kx_parameter_is_valid(parameter) || !name) return false;
  kx_str_copy_n(parameter->name, name, KX_NAME_MAX);
  return true;
}

int kx_parameter_set_synonym_name(kx_object* parameter, const char* name) {
  if (!kx_parameter_is_valid(parameter)) return 0;
  return kx_str_copy_n(parameter->synonym_name, name, KX_NAME_MAX);
}

int kx_parameter_slot(const kx_object* parameter) {
  if (!kx_parameter_is_valid(parameter)) return -2;
  return parameter->code >= 1 ? kx_parmlist_slot_from_code(parameter->code)
                              : kx_parmlist_slot_from_name(parameter->name);
}

int kx_parmlist_count() { return std::ssize(kParameters); }

const kx_parmlist_entry* kx_parmlist_entry_from_index(int index) {
  return RowAtIndex(kParameters, index);
}

const kx_parmlist_entry* kx_parmlist_entry_from_code(int code) {
  return RowWithCode(kParameters, code);
}

// A row's own name wins. Only a name without one is tested for the prefix, which leads the names
// of different grid files to the same row and slot.
const kx_parmlist_entry* kx_parmlist_entry_from_name(const char* name) {
  if (const kx_parmlist_entry* row = RowWithName(kParameters, name)) return row;
  return NamesDataset(name) ? kx_parmlist_entry_from_code(KX_PAR_DATASET) : nullptr;
}

int kx_parmlist_slot_from_code(int code) {
  const kx_parmlist_entry* row = kx_parmlist_entry_from_code(code);
  return row ? row->slot : -1;
}

int kx_parmlist_slot_from_name(const char* name) {
  const kx_parmlist_entry* row = kx_parmlist_entry_from_name(name);
  return row ? row->slot : -1;
}

double kx_parmlist_default_from_code(int code) {
  const kx_parmlist_entry* row = kx_parmlist_entry_from_code(code);
  return row ? row->default_value : 0.0;
}

double kx_parmlist_default_from_name(const char* name) {
  const kx_parmlist_entry* row = RowWithName(kParameters, name);
  return row ? row->default_value : 0.0;
}

kx_parameter* kx_parameter_new_parmlist(const kx_parmlist_entry* row, double value, kx_err* err) {
  if (!row) return nullptr;
  kx_parameter* parameter = Constructor<kx_parameter>(row->name, err, "new_parmlist").Allocate();
  kx_parameter_set_value(parameter, value);
  SetCodesFromRow(parameter, row);
  return parameter;
}

kx_parameter* kx_parmlist_parameter_from_code(int code, kx_err* err) {
  return FromCode(code, std::nullopt, __func__, err);
}

kx_parameter* kx_parmlist_parameter_from_code_value(int code, double value, kx_err* err) {
  return FromCode(code, value, __func__, err);
}

kx_parameter* kx_parmlist_parameter_from_name(const char* name, kx_err* err) {
  const kx_parmlist_entry* row = kx_parmlist_entry_from_name(name);
  if (!row) {
    kx_err_clear(err);
    kx_err_set_text(err, KX_SEVERITY_ERROR, KX_CATEGORY_ARGUMENT, KX_ERR_ARG_PARAMETER_NAME,
                    __func__, name);
    return nullptr;
  }
  kx_parameter* parameter = kx_parameter_new_parmlist(row, row->default_value, err);
  kx_parameter_set_status(parameter, KX_STATUS_STRING);
  return parameter;
}

void kx_parmlist_parameter_set_code(kx_object* parameter) {
  if (!kx_parameter_is_valid(parameter)) return;
  // Searches the table alone, without the Dataset_ rule of kx_parmlist_entry_from_name.
  SetCodesFromRow(parameter, RowWithName(kParameters, parameter->name));
}

// Delegates, so that the destructor runs for the copies made before one fails.
ParameterArray::ParameterArray(const ParameterArray& other) : ParameterArray() {
  for (int slot = 0; slot < KX_PARAMETER_SLOTS; ++slot) {
    m_slots[slot] = static_cast<kx_parameter*>(CopyObject(other[slot]));
  }
}

ParameterArray::~ParameterArray() {
  for (kx_parameter* parameter : m_slots) {
    if (parameter) DeleteObject(parameter);
  }
}

// Copies pointers, not parameters, and overwrites the slots without deleting what they held. If
// the source is a ParameterArray too, it has to be released afterwards, or both destructors delete
// the same parameters.
void ParameterArray::Adopt(kx_parameter* const* parameters) {
  CopyParameterPointers(parameters, m_slots.data());
}

void ParameterArray::Scale(int slot, double ratio) {
  if (m_slots[slot]) m_slots[slot]->value *= ratio;
}

// Both arrays need room for KX_PARAMETER_SLOTS pointers. Ownership is not touched, and a null
// source empties the output.
void CopyParameterPointers(kx_parameter* const* parameters, kx_parameter** out) {
  if (!out) return;
  if (parameters) {
    std::copy_n(parameters, KX_PARAMETER_SLOTS, out);
  } else {
    std::fill_n(out, KX_PARAMETER_SLOTS, nullptr);
  }
}

// Returns -1 for a code without a row, for a parameter whose `kinds` lack the bit of this system's
// kind, and when the value cannot be set; the system is then unchanged. On success its authority
// and codes go, since they identify the definition with the former value.
int SetSystemParameter(kx_system& system, ParameterArray& parameters, int code, double value) {
  const kx_parmlist_entry* row = kx_parmlist_entry_from_code(code);
  if (!row || !(row->kinds & system.kind)) return -1;
  if (!kx_parameter_set_value(parameters[row->slot], value)) return -1;
  system.authority.reset();
  family::SetCodes(&system, -1, -1, system.database_id, "", "");
  return 0;
}

}  // namespace tabrinx
