// A name typed without a pattern means a folder with all that it holds, when it is one.
// For a backup the disk tells; for what was backed up, the server.
#pragma once

#include "object/file_spec.h"
#include "session/session.h"

namespace zar {

// The folder as it is now or, when it was deleted, as it was last.
bool isStoredFolder(SessionObject& session, const fileSpec_t& spec);

}  // namespace zar
