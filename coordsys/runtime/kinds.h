// The vocabulary of the coordinate-system library: object kinds, statuses and text limits.

#pragma once

#include <cstdint>

namespace tabrinx {

// Sizes of the library's text fields and standard buffers. All count the terminator.
inline constexpr int KX_NAME_MAX = 80;
inline constexpr int KX_VERSION_MAX = 24;
inline constexpr int KX_ABBREVIATION_MAX = 16;
inline constexpr int KX_MESSAGE_MAX = 256;
inline constexpr int KX_PATH_MAX = 768;
inline constexpr int KX_BUFFER_MAX = 3072;

// Number of slots in the parameter array of a coordinate system or transformation.
inline constexpr int KX_PARAMETER_SLOTS = 16;

// Kind bits. COORDSYS, HVDATUM and UNIT are unions that stand for either of two kinds.
inline constexpr uint32_t KX_TYPE_NONE = 0;
inline constexpr uint32_t KX_TYPE_GEOGCS = 0x1;
inline constexpr uint32_t KX_TYPE_PROJCS = 0x2;
inline constexpr uint32_t KX_TYPE_COORDSYS = KX_TYPE_GEOGCS | KX_TYPE_PROJCS;
inline constexpr uint32_t KX_TYPE_GEOXYZCS = 0x4;
inline constexpr uint32_t KX_TYPE_VERTCS = 0x8;
inline constexpr uint32_t KX_TYPE_HVCOORDSYS = 0x10;
inline constexpr uint32_t KX_TYPE_DATUM = 0x20;
inline constexpr uint32_t KX_TYPE_VDATUM = 0x40;
inline constexpr uint32_t KX_TYPE_HVDATUM = KX_TYPE_DATUM | KX_TYPE_VDATUM;
inline constexpr uint32_t KX_TYPE_GEOGTRAN = 0x80;
inline constexpr uint32_t KX_TYPE_LINUNIT = 0x100;
inline constexpr uint32_t KX_TYPE_ANGUNIT = 0x200;
inline constexpr uint32_t KX_TYPE_UNIT = KX_TYPE_LINUNIT | KX_TYPE_ANGUNIT;
inline constexpr uint32_t KX_TYPE_PRIMEM = 0x400;
inline constexpr uint32_t KX_TYPE_SPHEROID = 0x800;
inline constexpr uint32_t KX_TYPE_METHOD = 0x1000;
inline constexpr uint32_t KX_TYPE_HTMETHOD = 0x2000;
inline constexpr uint32_t KX_TYPE_PROJECTION = 0x4000;
inline constexpr uint32_t KX_TYPE_PARAMETER = 0x8000;
inline constexpr uint32_t KX_TYPE_AUTHORITY = 0x10000;
inline constexpr uint32_t KX_TYPE_ADJHCS = 0x20000;
inline constexpr uint32_t KX_TYPE_ARRAY = 0x40000;
inline constexpr uint32_t KX_TYPE_VERTTRAN = 0x80000;
inline constexpr uint32_t KX_TYPE_VTMETHOD = 0x100000;
inline constexpr uint32_t KX_TYPE_AREAINFO = 0x200000;
inline constexpr uint32_t KX_TYPE_DESCRIPTION = 0x400000;
inline constexpr uint32_t KX_TYPE_DISPNAME = 0x800000;
inline constexpr uint32_t KX_TYPE_METADATA = 0x1000000;
inline constexpr uint32_t KX_TYPE_DEFSTRING = 0x2000000;
inline constexpr uint32_t KX_TYPE_AREAUNIT = 0x4000000;
inline constexpr uint32_t KX_TYPE_TIMEUNIT = 0x8000000;
inline constexpr uint32_t KX_TYPE_ALL = 0xfffffff;

// The two members of a union kind, the lower bit first, or any other kind alone. For range-for.
class KindMembers {
 public:
  explicit constexpr KindMembers(uint32_t kind) : m_kinds{kind, KX_TYPE_NONE} {
    if (kind == KX_TYPE_COORDSYS || kind == KX_TYPE_HVDATUM || kind == KX_TYPE_UNIT) {
      m_kinds[0] = kind & -kind;
      m_kinds[1] = kind - m_kinds[0];
    }
  }
  constexpr const uint32_t* begin() const { return m_kinds; }
  constexpr const uint32_t* end() const { return m_kinds + (m_kinds[1] != KX_TYPE_NONE ? 2 : 1); }

 private:
  uint32_t m_kinds[2];
};

// Where a definition came from. DONOTUSE is a flag that may stand beside one of the others.
inline constexpr uint32_t KX_STATUS_NONE = 0;
inline constexpr uint32_t KX_STATUS_NEW = 1;
inline constexpr uint32_t KX_STATUS_STRING = 2;
inline constexpr uint32_t KX_STATUS_CODE = 4;
inline constexpr uint32_t KX_STATUS_USER = 8;
inline constexpr uint32_t KX_STATUS_CODECHANGE = 16;
inline constexpr uint32_t KX_STATUS_DISCONTINUED = 32;
inline constexpr uint32_t KX_STATUS_DEAD = 64;
inline constexpr uint32_t KX_STATUS_DONOTUSE = 128;

// The word ("geogcs") or abbreviation ("gcs") of exactly that kind; "" when it has none.
const char* kx_type_to_name(uint32_t kind);
const char* kx_type_to_abbr(uint32_t kind);
// The kind of a word, compared as a keyword; 0 when unknown.
uint32_t kx_type_from_name(const char* word);
uint32_t kx_type_from_name_or_abbr(const char* text);

// The keyword ("code") or macro name ("KX_STATUS_CODE"); "" for 0 and for unknown values. The
// do-not-use flag is named only when it stands alone.
const char* kx_status_to_keyword(uint32_t status);
const char* kx_status_to_macro(uint32_t status);
// Reads a keyword, a macro name or a decimal number (masked to 8 bits); 0 for anything else.
uint32_t kx_status_from_string(const char* text);

}  // namespace tabrinx
