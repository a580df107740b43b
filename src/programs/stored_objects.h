// What the server has under a name that a person typed.
#pragma once

#include <string>
#include <string_view>

#include "filespace/server_corr_table.h"
#include "object/file_spec.h"
#include "session/session.h"
#include "wire/codes.h"

namespace zar {

enum class Stored { nothing, file, folder };

// By its newest version, deleted ones too. A pattern is a file.
struct StoredQuestion {
    Repository repository = Repository::backup;
    std::u16string_view node = {};  // whose objects; empty: the session's
};
Stored storedAs(SessionObject& session, const fileSpec_t& spec, const StoredQuestion& question = {});

// File spaces of another node are named after its machine: "C:\\home" is "{\\\\ITSNAME\\c$}\\home" there.
std::u16string pathAtNode(const ServerCorrTable& fileSpaces, std::u16string path, std::u16string_view node);

}  // namespace zar
