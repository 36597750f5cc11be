// How a definition database is asked for: name[@location][(option,option...)].

#pragma once

#include "coordsys/database/backend.h"

namespace tabrinx {

struct kx_database {
  char name[KX_PATH_MAX];      // of the driver
  char location[KX_PATH_MAX];  // for the backend to interpret
  char language[KX_LANGUAGE_MAX];
  char user_options[KX_PATH_MAX];
  uint32_t flags;
  uint32_t kinds;
  uint32_t record_types;
  // Defaults for records that have none.
  uint32_t status;
  char authority_name[KX_NAME_MAX];
  char authority_version[KX_VERSION_MAX];
};

// Options: loaddata, loadlazy, restrict, useronly, nounload, language=, useropts=, status=,
// authname=, authver=, and the lists objtypes= and rectypes= ("gcs+pcs", "all-syn", "-datum").
// Unknown options are ignored. `defaultKinds` (0: all) holds when no kind is named. 0, or -1 for
// an empty text or one too long.
int kx_database_parse_spec(kx_database* descriptor, const char* text, uint32_t defaultKinds,
                           uint32_t flags);

}  // namespace tabrinx
