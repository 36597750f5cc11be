#pragma once

#include "api/session.h"

namespace tabrinx {

// Whether rows of the table can be written without breaking something that this library does not
// keep up: a special kind of feature, a class extension, editor tracking, or a relationship other
// than to its folder, feature dataset and domains. Needs the folder's mutex.
HRESULT TestEditability(const std::shared_ptr<Session>& session, TextView table, bool* isEditable);

}  // namespace tabrinx
