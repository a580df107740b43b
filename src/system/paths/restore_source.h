// What a restore is asked for names objects on the server: "C:\dir\*", "{\\pc1\c$}\dir",
// a label in braces, or the system state. Here such a name finds its file space among
// those that the server keeps for the node.
#pragma once

#include <string>
#include <string_view>

#include "base/codes.h"
#include "object/file_names.h"
#include "system/paths/known_file_spaces.h"

namespace zar {

struct RestoreSource {
    std::u16string fsName;     // as the server knows it
    std::u16string localName;  // the file space's local form
    std::u16string remainder;  // path below it
    fmFsNameRec record;        // left as it is when the server's list decided alone
};
// rc::refused for a brace without its partner, or the failure of load().
Rc psParseFileSpecPattern(std::u16string_view specification, KnownFileSpaces& server, RestoreSource& source);

}  // namespace zar
