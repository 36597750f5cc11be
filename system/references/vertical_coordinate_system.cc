/*
 * Presents a vertical coordinate system of the library as an object that owns it. Getters read the
 * library object directly, and the factory code is looked up on demand and cached. Changing the
 * unit or a parameter alters the definition, so those setters also mark the code as not known.
 * Units are copied on the way out, and Clone and Assign copy the whole definition, so no two
 * objects share library data.
 */
#include "system/references/vertical_coordinate_system.h"

#include <new>

#include "coordsys/database/object_codes.h"
#include "coordsys/projections/frame/map.h"
#include "system/objects/answer.h"
#include "system/references/library_memory.h"
#include "system/references/named_parameters.h"
#include "system/result_codes.h"

namespace tabrinx {
namespace {

// The adjacent literals join into one definition. It holds both parameters that the getters look
// up, with shift 0 and direction 1, so a new object can answer them.
constexpr char kUnknownHeights[] =
    R"(VERTCS["Unknown VCS from Drumel Workstation",   VDATUM["Unknown"],)"
    R"(PARAMETER["Vertical_Shift",0.0],PARAMETER["Direction",1.0],UNIT["Meter",1.0]])";

// These must match the parameter names in the definition text, because lookup goes by name.
constexpr char kShift[] = "Vertical_Shift";
constexpr char kDirection[] = "Direction";

}  // namespace

VerticalCoordinateSystem::VerticalCoordinateSystem()
    : m_vertcs(kx_vertcs_from_string(kUnknownHeights)) {
  // The text is constant, so a null result is treated as a lack of memory. A constructed object
  // thus starts with a definition.
  if (!m_vertcs) throw std::bad_alloc();
}

HRESULT VerticalCoordinateSystem::GetName(BSTR* name) {
  char buffer[KX_NAME_MAX];
  return StoreText(name, FromUtf8(kx_vertcs_name(m_vertcs.get(), buffer)));
}

HRESULT VerticalCoordinateSystem::GetFactoryCode(int32_t* code) {
  // Kept until SetCoordinateUnit or SetParameter puts the marker back.
  if (m_factoryCode == kCodeNotKnownYet) {
    m_factoryCode = WithLibraryMemory([&] { return kx_unit_code(m_vertcs.get()); });
  }
  return StoreResult(code, m_factoryCode);
}

HRESULT VerticalCoordinateSystem::GetCoordinateUnit(ILinearUnit** unit) {
  // The new unit owns a copy, so it may outlive this system, and SetAuthority on it does not reach
  // the definition here.
  return MakeObject<LinearUnit>(CopyOfLibraryObject(m_vertcs->linunit)).CopyTo(unit);
}

HRESULT VerticalCoordinateSystem::SetCoordinateUnit(ILinearUnit* unit) {
  if (!unit) return E_POINTER;
  // The library's own unit is needed below, and only the LinearUnit class can hand it out; another
  // implementation of the interface is refused.
  const InterfacePtr<LinearUnit> linear = unit;
  if (!linear) return E_INVALIDARG;
  // The library returns a changed system, and the old one is replaced only after the null test, so
  // a failure leaves this object as it was.
  kx_vertcs* changed = kx_vertcs_change_unit(m_vertcs.get(), linear->GetLibraryUnit());
  if (!changed) return E_OUTOFMEMORY;
  m_vertcs.reset(changed);
  m_factoryCode = kCodeNotKnownYet;
  return S_OK;
}

HRESULT VerticalCoordinateSystem::get_VerticalShift(double* shift) {
  return GetNamedParameter(kx_vertcs_parameters(m_vertcs.get()), kShift, shift);
}

HRESULT VerticalCoordinateSystem::put_VerticalShift(double shift) {
  return SetParameter(kShift, shift);
}

HRESULT VerticalCoordinateSystem::get_ValueDirection(int32_t* direction) {
  double value;
  RETURN_IF_FAILED(GetNamedParameter(kx_vertcs_parameters(m_vertcs.get()), kDirection, &value));
  // The library keeps the direction as a double; 1.0 becomes 1 and -1.0 becomes -1.
  return StoreResult(direction, TruncateToInt(value));
}

HRESULT VerticalCoordinateSystem::put_ValueDirection(int32_t direction) {
  return SetParameter(kDirection, direction);
}

HRESULT VerticalCoordinateSystem::SetParameter(const char* name, double value) {
  int code;
  // Finds the library's code for the name and can refuse the change. It comes first so that a
  // failure leaves both the definition and the cached code alone.
  RETURN_IF_FAILED(
      PrepareParameterChange(kx_vertcs_parameters(m_vertcs.get()), name, value, &code));
  kx_vertcs_set_parameter_value(m_vertcs.get(), code, value);
  m_factoryCode = kCodeNotKnownYet;
  return S_OK;
}

HRESULT VerticalCoordinateSystem::GetAuthorityName(BSTR* name) {
  return StoreText(name, Authority().GetName());
}

HRESULT VerticalCoordinateSystem::GetAuthorityVersion(BSTR* version) {
  return StoreText(version, Authority().GetVersion());
}

HRESULT VerticalCoordinateSystem::GetAuthorityCode(int32_t* code) {
  return StoreResult(code, Authority().GetCode());
}

HRESULT VerticalCoordinateSystem::SetAuthority(const char16_t* name, int32_t code,
                                               const char16_t* version) {
  if (!m_vertcs) return kErrNoDefinition;
  // Starts from the present authority, so it must run before that is replaced.
  kx_authority* authority = Authority().MakeModified(name, code, version);
  if (!authority) return E_INVALIDARG;
  kx_vertcs_set_authority(m_vertcs.get(), authority);
  return S_OK;
}

HRESULT VerticalCoordinateSystem::GetSizeMax(uint64_t* size) {
  constexpr uint64_t kSizeWithoutText = 2;
  // A fixed upper bound taken from the library's buffer size, not the length of the present
  // definition.
  return StoreResult(size, kSizeWithoutText + KX_BUFFER_MAX);
}

HRESULT VerticalCoordinateSystem::Clone(IClone** copy) {
  // The cached code goes along, so the copy need not look it up again.
  return MakeObject<VerticalCoordinateSystem>(CopyOfLibraryObject(m_vertcs), m_factoryCode)
      .CopyTo(copy);
}

HRESULT VerticalCoordinateSystem::Assign(IClone* source) {
  if (!source) return E_POINTER;
  const InterfacePtr<VerticalCoordinateSystem> sibling = source;
  if (!sibling) return E_INVALIDARG;
  // Assigning an object to itself needs no copy of the definition.
  if (sibling.Get() == this) return S_OK;
  m_vertcs = CopyOfLibraryObject(sibling->m_vertcs);
  m_factoryCode = sibling->m_factoryCode;
  return S_OK;
}

HRESULT VerticalCoordinateSystem::IsEqual(IClone* other, VARIANT_BOOL* equal) {
  const InterfacePtr<VerticalCoordinateSystem> sibling = other;
  // Null or an object of another class leaves `sibling` null and counts as unequal, not as an
  // error. The test must come first, as the comparison reads through it.
  return VerdictAndOptionalFlag(equal,
                                sibling && kx_vertcs_eq(m_vertcs.get(), sibling->m_vertcs.get()));
}

}  // namespace tabrinx
