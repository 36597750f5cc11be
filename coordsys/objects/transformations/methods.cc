/*
 * Makes the three kinds of method, geographic, vertical and horizontal, either from rows of
 * built-in lists or from functions of the caller. ListOf names what differs between the kinds, and
 * the templates below share the rest. A method's own function takes precedence, with the list as
 * the fallback. Geographic and vertical methods made from a row keep no functions and find them in
 * the list when asked, whereas horizontal ones copy them at once. Macros at the end turn the
 * templates into the public functions.
 */
#include "coordsys/objects/transformations/methods.h"

#include <algorithm>
#include <type_traits>

#include "coordsys/objects/object_kind.h"

namespace tabrinx {
namespace {

// What differs between the three kinds.
template <class T>
struct ListOf;

// FromName is the public function, not the template below, so that MethodKind can use it before
// the template is declared and errors carry the public name.
template <>
struct ListOf<kx_method> {
  static constexpr const char* kKeyword = "method";
  static constexpr const char* kRowConstructor = "new_methlist";
  static constexpr auto& RowOfCode = kx_methlist_entry_from_code;
  static constexpr auto& RowOfName = kx_methlist_entry_from_name;
  static constexpr auto& FromName = kx_methlist_method_from_name;
  static constexpr int kNoSuchCode = KX_ERR_CODE_METHOD;
  static constexpr int kNoSuchName = KX_ERR_ARG_METHOD_NAME;
  static constexpr int kCannotCheck = KX_ERR_ARG_METHOD_CODE;
};

template <>
struct ListOf<kx_vtmethod> {
  static constexpr const char* kKeyword = "vtmethod";
  static constexpr const char* kRowConstructor = "new_vtmethlist";
  static constexpr auto& RowOfCode = kx_vtmethlist_entry_from_code;
  static constexpr auto& RowOfName = kx_vtmethlist_entry_from_name;
  static constexpr auto& FromName = kx_vtmethlist_vtmethod_from_name;
  static constexpr int kNoSuchCode = KX_ERR_CODE_VTMETHOD;
  static constexpr int kNoSuchName = KX_ERR_ARG_VTMETHOD_NAME;
  static constexpr int kCannotCheck = KX_ERR_ARG_VTMETHOD_CODE;
};

// There is no kCannotCheck here because Valid() is used for the other two kinds only.
template <>
struct ListOf<kx_htmethod> {
  static constexpr const char* kKeyword = "htmethod";
  static constexpr const char* kRowConstructor = "new_htmethlist";
  static constexpr auto& RowOfCode = kx_htmethlist_entry_from_code;
  static constexpr auto& RowOfName = kx_htmethlist_entry_from_name;
  static constexpr auto& FromName = kx_htmethlist_htmethod_from_name;
  static constexpr int kNoSuchCode = KX_ERR_CODE_HTMETHOD;
  static constexpr int kNoSuchName = KX_ERR_ARG_HTMETHOD_NAME;
};

bool IsNadcon(const kx_object& method) {
  // Equal() treats these two names as one method. The kind is tested because the same template
  // also compares vertical and horizontal methods.
  return method.kind == KX_TYPE_METHOD &&
         (SameName(method.name, "NADCON") || SameName(method.name, "HARN"));
}

template <class T>
struct MethodKind : KindOf<T> {
  static constexpr const char* kKeyword = ListOf<T>::kKeyword;

  static kx_object* Assemble(const char* name, const ObjectParts&, kx_err* err) {
    // Text carries only a name, so a method can be read only when its name is in the list.
    return ListOf<T>::FromName(name, err);
  }

  static bool Equal(const T& a, const T& b) {
    // The functions must match as well as the names: a caller's method with a listed name differs
    // from the listed one. Two listed geographic or vertical methods both have null here, so their
    // names decide.
    return a.forward == b.forward && a.inverse == b.inverse &&
           (SameName(a.name, b.name) || (IsNadcon(a) && IsNadcon(b)));
  }
};

// Throwing is the one way for a copy to fail, and fails that of the owner with it.
kx_object* CopyMethod(const kx_object& source) {
  // A method from kx_method_new() has only its basic functions, which do not count here, so it can
  // be copied only when its name is in the list.
  const bool hasFunctions =
      static_cast<const kx_method&>(source).forward || kx_methlist_entry_from_name(source.name);
  if (!hasFunctions) throw std::bad_alloc();
  return CopyAs<kx_method>(source);
}

template <class T, class Row>
T* FromRow(const Row* row, kx_err* err, uint32_t status = KX_STATUS_NEW) {
  // A null row gives null and leaves the error record untouched. FromCode() and FromName()
  // therefore test the row themselves and report the failure.
  if (!row) return nullptr;
  T* method = Constructor<T>(row->name, err, ListOf<T>::kRowConstructor).Allocate();
  if (!method) return nullptr;
  SetCodesFromRow(method, row);
  // The status records how the method was found: by a row given directly, by code or by name.
  method->status = status;
  // Only this kind takes its functions from the row. In the others a null `forward` is the sign of
  // a listed method, on which NewExtended() and CopyMethod() depend.
  if constexpr (std::is_same_v<T, kx_htmethod>) {
    method->forward = row->forward;
    method->inverse = row->inverse;
  }
  return method;
}

template <class T>
T* FromCode(int code, const char* function, kx_err* err) {
  if (const auto* row = ListOf<T>::RowOfCode(code)) return FromRow<T>(row, err, KX_STATUS_CODE);
  // No Constructor has run on this path to clear the record, so it is done here before the error
  // is set.
  kx_err_clear(err);
  kx_err_set_arg(err, KX_SEVERITY_ERROR, KX_CATEGORY_FACTORY, ListOf<T>::kNoSuchCode, function, 'd',
                 code);
  return nullptr;
}

template <class T>
T* FromName(const char* name, const char* function, kx_err* err) {
  if (const auto* row = ListOf<T>::RowOfName(name)) return FromRow<T>(row, err, KX_STATUS_STRING);
  kx_err_clear(err);
  kx_err_set_text(err, KX_SEVERITY_ERROR, KX_CATEGORY_ARGUMENT, ListOf<T>::kNoSuchName, function,
                  name);
  return nullptr;
}

template <class T>
void SetCodesByName(kx_object* method) {
  if (ObjectAs<T>(method)) SetCodesFromRow(method, ListOf<T>::RowOfName(method->name));
}

template <class T, class Convert>
T* FromFunctions(const Constructor<T>& constructor, Convert forward, Convert inverse) {
  // One missing function is enough to set both aside: with a forward but no inverse, a listed name
  // gives the plain listed method and an unlisted one is refused.
  if (!forward || !inverse) {
    const auto* row = ListOf<T>::RowOfName(constructor.name());
    return row ? FromRow<T>(row, constructor.err()) : constructor.Refuse(KX_ERR_ARG_FUNCTION);
  }
  T* method = constructor.Allocate();
  if (!method) return nullptr;
  // A caller's method with a listed name gets the codes of that row but keeps the functions given.
  SetCodesByName<T>(method);
  method->forward = forward;
  method->inverse = inverse;
  return method;
}

template <class T, class Convert, class Load>
T* NewExtended(const char* name, Convert forward, Convert inverse, Load load, kx_unload_fn unload,
               kx_err* err) {
  T* method = FromFunctions(Constructor<T>(name, err, "new_extended"), forward, inverse);
  // A null `forward` means that FromFunctions() fell back on the list. The caller's load and
  // unload are then dropped too, since their data would not suit the listed functions.
  if (method && method->forward) {
    method->load = load;
    method->unload = unload;
  }
  return method;
}

// The type of `other` is not deduced, so that a plain nullptr will do. It is an argument, so the
// list has been searched before the call even when the method has its own function.
template <class T, class Function>
Function OwnOr(const kx_object* object, Function T::*slot, std::type_identity_t<Function> other) {
  const T* method = ObjectAs<T>(object);
  return method && method->*slot ? method->*slot : other;
}

int Defaults(const kx_object* method, kx_parameter_list_fn list, kx_parameter** parameters) {
  if (!method || !parameters) return 0;
  // Every slot is cleared first, so the array holds no stale pointers even when the method has no
  // list of parameters.
  std::fill_n(parameters, KX_PARAMETER_SLOTS, nullptr);
  return list ? list(parameters) : 0;
}

template <class T>
bool Valid(kx_parameter** parameters, const char* context, int code, const char* function,
           kx_err* err) {
  const auto* row = ListOf<T>::RowOfCode(code);
  // A row's own check decides when there is one. Without a row, a code below 1 passes, because
  // such a method is the caller's own and nothing here knows its parameters: code 0 passes unless
  // a row has it. A positive code without a row is an error, as are null parameters.
  if (parameters && (row || code < 1)) return !row || row->check(parameters, context, err);
  const int error = parameters ? ListOf<T>::kCannotCheck : KX_ERR_ARG_PARAMETERS;
  kx_err_set_text(err, KX_SEVERITY_ERROR, KX_CATEGORY_ARGUMENT, error, function, context);
  return false;
}

}  // namespace

// Only geographic methods get a copy function of their own, which refuses a method that would have
// no functions.
constexpr kx_class_entry kMethodClass = [] {
  kx_class_entry row = ClassOf<MethodKind<kx_method>>();
  row.copy = CopyMethod;
  return row;
}();
constexpr kx_class_entry kVtmethodClass = ClassOf<MethodKind<kx_vtmethod>>();
constexpr kx_class_entry kHtmethodClass = ClassOf<MethodKind<kx_htmethod>>();

kx_method* kx_method_new_extended(const char* name, kx_method_fn forward, kx_method_fn inverse,
                                  kx_method_load_fn load, kx_unload_fn unload, kx_err* err) {
  return NewExtended<kx_method>(name, forward, inverse, load, unload, err);
}

kx_vtmethod* kx_vtmethod_new_extended(const char* name, kx_vtmethod_fn forward,
                                      kx_vtmethod_fn inverse, kx_vtmethod_load_fn load,
                                      kx_unload_fn unload, kx_err* err) {
  return NewExtended<kx_vtmethod>(name, forward, inverse, load, unload, err);
}

kx_htmethod* kx_htmethod_new_errext(const char* name, kx_htmethod_fn forward,
                                    kx_htmethod_fn inverse, kx_err* err) {
  return FromFunctions(Constructor<kx_htmethod>(name, err), forward, inverse);
}

kx_method* kx_method_new(const char* name, kx_method_fn forward, kx_method_fn inverse,
                         kx_err* err) {
  const Constructor<kx_method> constructor(name, err, "new");
  // Unlike the other constructors there is no fallback on the list: both functions are required.
  if (!forward || !inverse) return constructor.Refuse(KX_ERR_ARG_FUNCTION);
  kx_method* method = constructor.Allocate();
  if (!method) return nullptr;
  // Being below 1, this code lets Valid() accept any parameters when no row has it.
  method->code = 0;
  // `forward` and `inverse` stay unset, so kx_method_forward_function() goes on to the list and
  // only the two basic getters return these.
  method->basic_forward = forward;
  method->basic_inverse = inverse;
  return method;
}

kx_method_fn kx_method_basic_forward(const kx_object* method) {
  return OwnOr(method, &kx_method::basic_forward, nullptr);
}

kx_method_fn kx_method_basic_inverse(const kx_object* method) {
  return OwnOr(method, &kx_method::basic_inverse, nullptr);
}

// __func__ stands in the generated function, so errors name the public function and not the
// template. For method and methlist this gives kx_method_new_methlist(),
// kx_methlist_method_from_code() and kx_methlist_method_from_name().
#define KX_DEFINE_LIST_CONSTRUCTORS(kind, list)                                  \
  kx_##kind* kx_##kind##_new_##list(const kx_##list##_entry* row, kx_err* err) { \
    return FromRow<kx_##kind>(row, err);                                         \
  }                                                                              \
  kx_##kind* kx_##list##_##kind##_from_code(int code, kx_err* err) {             \
    return FromCode<kx_##kind>(code, __func__, err);                             \
  }                                                                              \
  kx_##kind* kx_##list##_##kind##_from_name(const char* name, kx_err* err) {     \
    return FromName<kx_##kind>(name, __func__, err);                             \
  }
KX_DEFINE_LIST_CONSTRUCTORS(method, methlist)
KX_DEFINE_LIST_CONSTRUCTORS(vtmethod, vtmethlist)
KX_DEFINE_LIST_CONSTRUCTORS(htmethod, htmethlist)

// What the geographic and the vertical methods have alike.
#define KX_DEFINE_METHOD_MEMBERS(kind, list)                                                      \
  void kx_##list##_##kind##_set_codes(kx_object* method) { SetCodesByName<kx_##kind>(method); }   \
  kx_##kind##_fn kx_##kind##_forward_function(const kx_object* method) {                          \
    return OwnOr(method, &kx_##kind::forward, kx_##list##_forward(method));                       \
  }                                                                                               \
  kx_##kind##_fn kx_##kind##_inverse_function(const kx_object* method) {                          \
    return OwnOr(method, &kx_##kind::inverse, kx_##list##_inverse(method));                       \
  }                                                                                               \
  kx_##kind##_load_fn kx_##kind##_load_function(const kx_object* method) {                        \
    return OwnOr(method, &kx_##kind::load, kx_##list##_load(method));                             \
  }                                                                                               \
  int kx_##kind##_parameter_defaults(const kx_object* method, kx_parameter** parameters) {        \
    return Defaults(method, kx_##list##_parameter_list(method), parameters);                      \
  }                                                                                               \
  bool kx_##kind##_valid(kx_parameter** parameters, const char* context, int code, kx_err* err) { \
    return Valid<kx_##kind>(parameters, context, code, __func__, err);                            \
  }                                                                                               \
  bool kx_parameter_##kind##_valid(kx_parameter** parameters, const char* context, int code,      \
                                   kx_err* err) {                                                 \
    return Valid<kx_##kind>(parameters, context, code, __func__, err);                            \
  }
KX_DEFINE_METHOD_MEMBERS(method, methlist)
KX_DEFINE_METHOD_MEMBERS(vtmethod, vtmethlist)

double kx_methlist_unit_factor(const kx_object* method) {
  const kx_methlist_entry* row = kx_methlist_entry_from_code(kx_method_code(method));
  // A factor of 1.0 leaves values as they are when no row has the method's code.
  return row ? row->unit_factor : 1.0;
}

kx_unload_fn kx_method_unload_function(const kx_object* object) {
  const auto* method = ObjectAs<kx_method>(object);
  // An own unload counts only beside an own load, since otherwise the data came from the row's
  // load and must go back to the row's unload. An own load without an unload gives null, not the
  // row's function.
  return method && method->load ? method->unload : kx_methlist_unload(method);
}

kx_unload_fn kx_vtmethod_unload_function(const kx_object* object) {
  // The row's function would take what a caller's load has stored for a grid, and free it.
  const auto* method = ObjectAs<kx_vtmethod>(object);
  // An own unload counts here even without an own load. With an own load alone the result is null.
  return method && (method->unload || method->load) ? method->unload : kx_vtmethlist_unload(method);
}

void kx_htmethlist_set_htmethod_codes(kx_object* method) { SetCodesByName<kx_htmethod>(method); }

kx_htmethod_fn kx_htmethod_forward(const kx_object* method) {
  return OwnOr(method, &kx_htmethod::forward, kx_htmethlist_htmethod_forward(method));
}

kx_htmethod_fn kx_htmethod_inverse(const kx_object* method) {
  return OwnOr(method, &kx_htmethod::inverse, kx_htmethlist_htmethod_inverse(method));
}

kx_array* kx_htmethlist_htmethod_defaults(const kx_object* method) {
  const kx_htmethlist_entry* row = kx_htmethlist_entry_from_code(kx_htmethod_code(method));
  // Only a listed method has defaults; the row is found by code, not by name.
  return row ? row->defaults() : nullptr;
}

}  // namespace tabrinx
