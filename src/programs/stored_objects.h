// What the server has under a name that a person typed.
#pragma once

#include "object/file_spec.h"
#include "session/session.h"

namespace zar {

enum class Stored { nothing, file, folder };

// By its newest version, deleted ones too. A pattern is a file.
Stored storedAs(SessionObject& session, const fileSpec_t& spec);

}  // namespace zar
