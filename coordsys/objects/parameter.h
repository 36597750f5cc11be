// A named number of a projection, a vertical system or a transformation:
//   PARAMETER["Central_Meridian",15.0]
// and the list of the parameters that the library knows (coordsys/objects/parameters.def).
#pragma once

#include <array>

#include "coordsys/objects/family.h"

namespace tabrinx {

// An owner keeps its parameters in an array, each in the slot that its row of the list names.
// The slots of a projected system, named after their most usual occupant.
enum {
  KX_SLOT_FALSE_EASTING = 0,
  KX_SLOT_FALSE_NORTHING = 1,
  KX_SLOT_CENTRAL_MERIDIAN = 2,
  KX_SLOT_STANDARD_PARALLEL_1 = 3,
  KX_SLOT_STANDARD_PARALLEL_2 = 4,
  KX_SLOT_SCALE_FACTOR = 5,
  KX_SLOT_LATITUDE_OF_ORIGIN = 6,
  KX_SLOT_AZIMUTH = 7,
  KX_SLOT_LONGITUDE_OF_1ST_POINT = 8,
  KX_SLOT_LONGITUDE_OF_2ND_POINT = 9,
  KX_SLOT_LONGITUDE_OF_CENTER = 10,
  KX_SLOT_LATITUDE_OF_CENTER = 11,
  KX_SLOT_X_SCALE = 12,
  KX_SLOT_Y_SCALE = 13,
  KX_SLOT_XY_PLANE_ROTATION = 14,
  KX_SLOT_HEIGHT = 15,
};
// The slots of a vertical system.
enum { KX_SLOT_VERTICAL_SHIFT = 0, KX_SLOT_DIRECTION = 1 };

// The codes that the library itself tells apart.
enum {
  KX_PAR_FALSE_EASTING = 100001,
  KX_PAR_FALSE_NORTHING = 100002,
  KX_PAR_SCALE_FACTOR = 100003,
  KX_PAR_HEIGHT = 100005,
  KX_PAR_DATASET = 100047,  // every name that is "Dataset_" followed by the name of a grid file
};

// The value is in whatever unit the owner uses.
struct kx_parameter : kx_definition {
  static constexpr uint32_t kKind = KX_TYPE_PARAMETER;

  double value = 0.0;
};

KX_FAMILY(parameter);

// A name of the list gives the parameter that row's code.
kx_parameter* kx_parameter_new_errext(const char* name, double value, kx_err* err);
inline kx_parameter* kx_parameter_new(const char* name, double value) {
  return kx_parameter_new_errext(name, value, nullptr);
}

// 0.0 for what is no parameter.
double kx_parameter_value(const kx_object* parameter);
bool kx_parameter_set_value(kx_object* parameter, double value);
// Leaves the code as it is.
bool kx_parameter_set_name(kx_object* parameter, const char* name);
// Returns the number of bytes copied.
int kx_parameter_set_synonym_name(kx_object* parameter, const char* name);
// By code, or by name when it has none. -1 without a row, -2 for what is no parameter.
int kx_parameter_slot(const kx_object* parameter);

struct kx_parmlist_entry {
  int code;
  const char* authority;
  const char* version;
  const char* name;
  double default_value;
  int slot;
  uint32_t kinds;  // of the objects that take the parameter
};

int kx_parmlist_count();
// Null, -1 and 0.0 where there is no row.
const kx_parmlist_entry* kx_parmlist_entry_from_index(int index);
const kx_parmlist_entry* kx_parmlist_entry_from_code(int code);
const kx_parmlist_entry* kx_parmlist_entry_from_name(const char* name);
int kx_parmlist_slot_from_code(int code);
int kx_parmlist_slot_from_name(const char* name);
double kx_parmlist_default_from_code(int code);
double kx_parmlist_default_from_name(const char* name);
inline constexpr auto& kx_parameter_slot_from_code = kx_parmlist_slot_from_code;

// New parameters with a row's name and code, and its default value unless one is given.
kx_parameter* kx_parameter_new_parmlist(const kx_parmlist_entry* row, double value, kx_err* err);
kx_parameter* kx_parmlist_parameter_from_code(int code, kx_err* err);
kx_parameter* kx_parmlist_parameter_from_code_value(int code, double value, kx_err* err);
kx_parameter* kx_parmlist_parameter_from_name(const char* name, kx_err* err);
// Gives the parameter the code of the row of its name, if there is one.
void kx_parmlist_parameter_set_code(kx_object* parameter);

// The parameter array of an owner. It owns what its slots hold; copying it copies the parameters.
class ParameterArray {
 public:
  ParameterArray() = default;
  ParameterArray(const ParameterArray& other);  // throws std::bad_alloc
  ParameterArray& operator=(const ParameterArray&) = delete;
  ~ParameterArray();

  // The array itself, which callers may change in place even through a borrowed object.
  kx_parameter** slots() const { return m_slots.data(); }
  kx_parameter* operator[](int slot) const { return m_slots[slot]; }
  auto begin() const { return m_slots.cbegin(); }
  auto end() const { return m_slots.cend(); }

  // Takes over the parameters of a caller's array. This one must be empty.
  void Adopt(kx_parameter* const* parameters);
  // Forgets the parameters, which another has adopted.
  void Release() { m_slots.fill(nullptr); }

  // Multiplies the value in a slot, if it is filled.
  void Scale(int slot, double ratio);

 private:
  mutable std::array<kx_parameter*, KX_PARAMETER_SLOTS> m_slots = {};
};

// The bodies of kx_<system>_parameters_copy() and kx_<system>_set_parameter_value().
void CopyParameterPointers(kx_parameter* const* parameters, kx_parameter** out);
int SetSystemParameter(kx_system& system, ParameterArray& parameters, int code, double value);

}  // namespace tabrinx
