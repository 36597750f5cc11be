/*
 * Implements the object that says who defines something and under which number. Text and direct
 * callers meet in one constructor, which checks name and code and fills in a missing version, so
 * both follow the same rules. The getters test the kind first and answer 0 or an empty text for
 * anything else.
 */
#include "coordsys/objects/authority.h"

#include "coordsys/objects/object_kind.h"
#include "coordsys/runtime/code_ranges.h"

namespace tabrinx {
namespace {

// Other authorities get an empty version, which WriteValues() then leaves out.
const char* DefaultVersion(const char* authority) {
  if (SameName(authority, KX_AUTHORITY_OWN)) return KX_AUTHORITY_OWN_VERSION;
  return SameName(authority, KX_AUTHORITY_EPSG) ? KX_AUTHORITY_EPSG_VERSION : "";
}

struct AuthorityKind : KindOf<kx_authority> {
  static constexpr const char* kKeyword = "authority";
  // Keyword, name and number; the version is an optional fourth.
  static constexpr int kMinimumTokens = 3;

  static bool Equal(const kx_authority& a, const kx_authority& b) {
    return a.number == b.number && SameName(a.name, b.name);
  }

  static void WriteValues(const kx_authority& authority, WktWriter& out) {
    out.Integer(authority.number);
    if (out.HasOption(KX_OPT_AUTHORITY_VERSION) && *authority.version) out.Text(authority.version);
  }

  static kx_object* Read(WktClause& clause) {
    // Each OptionalValue() call moves on to the next value, so the number must be read in a
    // statement of its own. As arguments of one call the two reads would have no fixed order.
    const int code = kx_atoi(clause.OptionalValue());
    return kx_authority_new_errext(clause.name(), code, clause.OptionalValue(), clause.err());
  }
};

}  // namespace

constexpr kx_class_entry kAuthorityClass = ClassOf<AuthorityKind>();

kx_authority* kx_authority_new_errext(const char* name, int code, const char* version,
                                      kx_err* err) {
  const Constructor<kx_authority> constructor(name, err);
  if (kx_str_is_empty(name)) return constructor.Refuse(KX_ERR_ARG_AUTHORITY_NAME);
  // 0 has to be refused because kx_authority_code() returns it for "no authority".
  if (code < 1) {
    char number[KX_NUMBER_MAX];
    return constructor.Error(KX_ERR_ARG_AUTHORITY_CODE, name, kx_int_to_string(code, number));
  }
  kx_authority* authority = constructor.Allocate();
  if (!authority) return nullptr;
  authority->number = code;
  kx_str_copy_n(authority->version, kx_str_is_empty(version) ? DefaultVersion(name) : version,
                KX_VERSION_MAX);
  return authority;
}

int kx_authority_code(const kx_object* object) {
  const auto* authority = ObjectAs<kx_authority>(object);
  return authority ? authority->number : 0;
}

char* kx_authority_version(const kx_object* object, char* buffer) {
  const auto* authority = ObjectAs<kx_authority>(object);
  return family::CopyName(authority ? authority->version : "", buffer);
}

}  // namespace tabrinx
