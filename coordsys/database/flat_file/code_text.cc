/*
 * Converts between codes and the text that stands for them in a file. Reading tells a number from
 * a macro name by the first character; writing asks for a name and falls back to the number. Both
 * directions look names up through FindMacro, which initializes the databases before its query.
 */
#include "coordsys/database/flat_file/code_text.h"

#include "coordsys/database/query.h"
#include "coordsys/runtime/code_ranges.h"
#include "coordsys/runtime/number_text.h"
#include "coordsys/runtime/text_util.h"

namespace tabrinx {
namespace {

bool FindMacro(const void* key, kx_key_type keyType, kx_dbrec* record) {
  kx_database_init(nullptr, /*cleanUpAtExit=*/true);
  // A restricted record counts as not found, so its name is neither read nor written.
  return kx_database_query(KX_ALL_DATABASES, nullptr, KX_TYPE_DEFSTRING, KX_RECORD_OBJECT, key,
                           keyType, record) == 0 &&
         !kx_dbrec_is_restricted(*record);
}

}  // namespace

int kx_db_ff_code_from_text(uint32_t* kinds, const char* text) {
  *kinds = KX_TYPE_NONE;
  text = kx_str_skip_space(text);
  if (kx_str_is_empty(text)) return 0;
  if (kx_isdigit(*text)) {
    const int code = kx_atoi(text);
    *kinds = kx_code_kinds(KX_TYPES_WITH_CODES, code);
    return code;
  }
  // A module may read the whole of a key.
  char name[KX_NAME_MAX] = {};
  // A name that does not fit counts as unknown; its cut form could match another macro.
  const bool fits = text[kx_str_copy_n(name, text, sizeof name)] == '\0';
  kx_dbrec record;
  if (!fits || !FindMacro(name, KX_KEY_NAME, &record)) return 0;
  *kinds = record.values.described.kind;
  return record.values.code;
}

// The result is the code, not a name. A text of "0" is reported like an unknown macro unless
// `quiet` is set.
int kx_db_ff_mname_to_macro(uint32_t allowed, bool quiet, const char* text, kx_err* err) {
  uint32_t kinds;
  const int code = kx_db_ff_code_from_text(&kinds, text);
  if (code != 0 && !(kinds & allowed)) {
    kx_err_set_arg(err, KX_SEVERITY_ERROR, KX_CATEGORY_ENTRY, KX_ERR_ENTRY_CODE_OUT_OF_RANGE,
                   __func__, 'd', code);
    return -1;
  }
  if (code == 0 && !quiet) {
    kx_err_set_text(err, KX_SEVERITY_ERROR, KX_CATEGORY_ENTRY, KX_ERR_ENTRY_CODE_NOT_FOUND,
                    __func__, text);
  }
  return code;
}

int kx_db_ff_code_to_macro(uint32_t kind, int code, char* buffer) {
  const kx_kind_key key = {kind, code};
  kx_dbrec record;
  if (!FindMacro(&key, KX_KEY_KIND_CODE, &record)) {
    kx_int_to_string(code, buffer);
    return -1;
  }
  kx_str_copy_n(buffer, record.name, KX_NAME_MAX);
  return 0;
}

char* kx_db_ff_code_text(uint32_t kind, int code, char* buffer, bool macro) {
  if (!macro) return kx_int_to_string(code, buffer);
  // The result can be ignored: on failure the buffer already holds the decimal number.
  kx_db_ff_code_to_macro(kind, code, buffer);
  return buffer;
}

}  // namespace tabrinx
