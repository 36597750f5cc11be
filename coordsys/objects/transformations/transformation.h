// What a geographic and a vertical transformation share: parameters, and the data of their method.
//
// Nothing loads a transformation by itself, and a copy starts unloaded. A failure with
// KX_LOAD_FAILED or KX_LOAD_OUTSIDE stands until the next unload.
#pragma once

#include "coordsys/objects/parameter.h"
#include "coordsys/transformations/slots.h"

namespace tabrinx {

// Belongs to a transformation, which must unload it before its method is gone.
class MethodData {
 public:
  MethodData() = default;
  MethodData(const MethodData&) {}
  MethodData& operator=(const MethodData&) = delete;

  kx_constants* constants() const { return m_constants; }
  int state() const { return m_state; }

  // `load` fills the new constants and returns the state. True when all is ready afterwards.
  template <class Load>
  bool LoadOnce(bool needed, Load load) {
    if (m_state == KX_LOAD_FAILED || m_state == KX_LOAD_OUTSIDE) return false;
    if (m_state == KX_LOAD_DONE || m_state == KX_LOAD_NOT_NEEDED) return true;
    if (!needed) {
      m_state = KX_LOAD_NOT_NEEDED;
      return true;
    }
    m_constants = kx_constants_new();
    m_state = m_constants ? load(m_constants) : KX_LOAD_FAILED;
    if (m_state != KX_LOAD_DONE) DropConstants();
    return m_state == KX_LOAD_DONE;
  }

  void Unload(kx_unload_fn unload) {
    if (unload) unload(m_constants);
    DropConstants();
    m_state = KX_LOAD_NONE;
  }

 private:
  void DropConstants() {
    kx_constants_del(m_constants);
    m_constants = nullptr;
  }

  kx_constants* m_constants = nullptr;
  int m_state = KX_LOAD_NONE;
};

struct kx_transformation : kx_system {
  static constexpr uint32_t kKind = KX_TYPES_OF_TRANSFORMATIONS;

  ParameterArray parameters;
  MethodData data;
};

// The name of the Dataset_ parameter of an array; "" without one.
inline const char* DatasetName(kx_parameter* const* parameters) {
  const kx_parameter* dataset = parameters[KX_SLOT_DATASET];
  return dataset ? dataset->name : "";
}

template <class T>
struct TransformationFamily {
  // The transformation's own array.
  static kx_parameter** Parameters(const kx_object* object) {
    const T* transformation = ObjectAs<T>(object);
    return transformation ? transformation->parameters.slots() : nullptr;
  }
  // Copies the pointers, not the parameters; all null for an object of another kind.
  static void GetParameters(const kx_object* object, kx_parameter** out) {
    CopyParameterPointers(Parameters(object), out);
  }
  // The transformation loses its code and authority. Returns 0, or -1 when it has no parameter in
  // the slot of `code`.
  static int SetParameterValue(kx_object* object, int code, double value) {
    T* transformation = ObjectAs<T>(object);
    if (!transformation) return -1;
    return SetSystemParameter(*transformation, transformation->parameters, code, value);
  }
  // Null unless a load has made them.
  static kx_constants* Constants(const kx_object* object) {
    const T* transformation = ObjectAs<T>(object);
    return transformation ? transformation->data.constants() : nullptr;
  }
  static bool IsLoaded(const kx_object* object) { return Constants(object) != nullptr; }
  static int LoadState(const kx_object* object) {
    const T* transformation = ObjectAs<T>(object);
    return transformation ? transformation->data.state() : KX_LOAD_NONE;
  }
};

#define KX_TRANSFORMATION_MEMBER(kind, member, Member) \
  inline constexpr auto& kx_##kind##_##member = TransformationFamily<kx_##kind>::Member

#define KX_TRANSFORMATION_FAMILY(kind)                                    \
  KX_SYSTEM_FAMILY(kind);                                                 \
  KX_TRANSFORMATION_MEMBER(kind, parameters, Parameters);                 \
  KX_TRANSFORMATION_MEMBER(kind, get_parameters, GetParameters);          \
  KX_TRANSFORMATION_MEMBER(kind, set_parameter_value, SetParameterValue); \
  KX_TRANSFORMATION_MEMBER(kind, constants, Constants);                   \
  KX_TRANSFORMATION_MEMBER(kind, is_loaded, IsLoaded);                    \
  KX_TRANSFORMATION_MEMBER(kind, load_state, LoadState)

}  // namespace tabrinx
