/*
 * Translates names between the spelling of a text and that of the library, and gathers the inner
 * objects of a definition until its constructor has run. On reading, CanonicalName settles the
 * name, ObjectParts owns what is found, and HandOver() comes last, once the object exists. On
 * writing, WrittenName() picks the name and WrittenDescriptions picks the descriptions, together
 * with the options for the level below.
 */
#include "coordsys/text/object_text.h"

#include <cstring>

#include "coordsys/database/synonyms.h"
#include "coordsys/objects/authority.h"
#include "coordsys/objects/dispname.h"
#include "coordsys/objects/metadata.h"
#include "coordsys/runtime/errors.h"
#include "coordsys/runtime/text_util.h"

namespace tabrinx {
namespace {

constexpr uint32_t kKindsWithSynonyms = kx_definition::kKind & ~KX_TYPES_WITHOUT_AUTHORITY;

}  // namespace

CanonicalName::CanonicalName(uint32_t kind, const char* name, const char* auth) : m_name(name) {
  if (kind == KX_TYPE_UNIT) {
    // A unit of open dimension is tried as an angular unit first. An empty m_spelling afterwards
    // means that no synonym matched, and only then do the linear units get their turn.
    m_name = kx_name_from_synonym(KX_TYPE_ANGUNIT, name, auth, m_buffers[0], m_spelling);
    if (*m_spelling) return;
    m_name = kx_name_from_synonym(KX_TYPE_LINUNIT, m_name, auth, m_buffers[1], m_spelling);
  } else if (kind & kKindsWithSynonyms) {
    m_name = kx_name_from_synonym(kind, name, auth, m_buffers[0], m_spelling);
    if (kind == KX_TYPE_PARAMETER && !*m_spelling) TakeListedParameter();
  }
}

// Runs only when the synonym search has left m_spelling empty. An inexact match replaces m_name
// even if the old spelling is too long to be kept.
void CanonicalName::TakeListedParameter() {
  const kx_parmlist_entry* row = kx_parmlist_entry_from_name(m_name);
  // The name of a dataset is that of a file.
  if (!row || row->code == KX_PAR_DATASET || strcmp(row->name, m_name) == 0) return;
  // A spelling that had to be cut might not be understood again.
  if (strlen(m_name) < KX_NAME_MAX) kx_str_copy(m_spelling, m_name);
  m_name = row->name;
}

// The result may point into `object` or into `buffer`, so it is valid only while both are. If
// `auth` is given but has no name of its own for the object, the library's name is used and not
// synonym_name.
const char* WrittenName(const kx_object& object, const char* auth, char* buffer) {
  if (kx_str_is_empty(auth) || !(object.kind & kKindsWithSynonyms)) {
    return *object.synonym_name ? object.synonym_name : object.name;
  }
  const bool genericUnit = object.kind == KX_TYPE_UNIT;
  char scratch[KX_NAME_MAX];
  kx_name_to_synonym(genericUnit ? KX_TYPE_LINUNIT : object.kind, object.name, auth, scratch,
                     buffer);
  if (genericUnit && !*buffer) {
    kx_name_to_synonym(KX_TYPE_ANGUNIT, object.name, auth, scratch, buffer);
  }
  return *buffer ? buffer : object.name;
}

// The order must match m_descriptions: Find() uses one index for both, and HandOver() unpacks them
// as authority, display name, metadata. The 0 in each rule stands where a part rule has its
// missingError, so none of the three is required.
const std::array<ObjectParts::Description, 3> ObjectParts::kDescriptions = {{
    {kx_coded::kKind & ~KX_TYPES_WITHOUT_AUTHORITY,
     {KX_TYPE_AUTHORITY, KX_ERR_WKT_DUPLICATE_AUTHORITY, 0}},
    {kx_definition::kKind, {KX_TYPE_DISPNAME, KX_ERR_WKT_DUPLICATE_DISPNAME, 0}},
    {kx_system::kKind, {KX_TYPE_METADATA, KX_ERR_WKT_DUPLICATE_METADATA, 0}},
}};

int ObjectParts::AddParameter(uint32_t ownerKind, OwnedObject<kx_parameter>& parameter) {
  // The code takes precedence; the name is looked up only when no row has that code.
  const kx_parmlist_entry* row = kx_parmlist_entry_from_code(parameter->code);
  if (!row) row = kx_parmlist_entry_from_name(parameter->name);
  if (!row) return KX_ERR_WKT_PARAMETER_NAME;
  if (!(row->kinds & ownerKind)) return KX_ERR_WKT_PARAMETER_NOT_VALID;
  if (parameters[row->slot]) return KX_ERR_WKT_DUPLICATE_PARAMETER;
  // Ownership moves only here, after every test has passed, so a refused parameter still belongs
  // to the caller.
  parameters.slots()[row->slot] = parameter.release();
  return 0;
}

kx_object* ObjectParts::HandOver(kx_object* object, const char* synonymName) {
  if (!object) return nullptr;
  // The new object already owns these parts. They are released without being destroyed, as they
  // would otherwise be deleted twice; after a failed constructor the early return leaves them here
  // to be cleaned up.
  for (auto& part : parts) part.release();
  parameters.Release();

  kx_str_copy(object->synonym_name, synonymName);
  auto& [authority, dispname, metadata] = m_descriptions;
  Family<kx_coded>::SetAuthority(object, ObjectAs<kx_authority>(authority.release()));
  Family<kx_definition>::SetDispname(object, ObjectAs<kx_dispname>(dispname.release()));
  Family<kx_system>::SetMetadata(object, ObjectAs<kx_metadata>(metadata.release()));
  return object;
}

WrittenDescriptions::WrittenDescriptions(const kx_object& object, uint32_t options)
    : innerOptions(options) {
  const auto wanted = [&](uint32_t top, uint32_t all) {
    const uint32_t choice = options & (top | all);
    // An option for the top object only is used up here, so inner objects do not see it. The
    // option for all objects stays set in innerOptions and reaches every level.
    if (choice == top) innerOptions &= ~top;
    return choice == top || choice == all;
  };
  auto& [metadata, dispname, authority] = objects;
  if (!(options & KX_OPT_NO_METADATA)) metadata = Family<kx_system>::Metadata(&object);
  if (wanted(KX_OPT_DISPNAME_TOP, KX_OPT_DISPNAME_ALL)) {
    dispname = Family<kx_definition>::Dispname(&object);
  }
  if (wanted(KX_OPT_AUTHORITY_TOP, KX_OPT_AUTHORITY_ALL)) {
    authority = Family<kx_coded>::Authority(&object);
  }
  // The parts of an adjusted system are the outermost objects that have an authority.
  if (object.kind == KX_TYPE_ADJHCS) innerOptions |= options & KX_OPT_AUTHORITY_TOP;
}

}  // namespace tabrinx
