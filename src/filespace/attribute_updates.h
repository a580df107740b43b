// Changes of single facts that the server keeps of a file space.
#pragma once

#include <cstdint>
#include <string_view>

#include "base/text/ds_date.h"
#include "filespace/codes.h"
#include "system/codes.h"
#include "verbs/file_space_verbs.h"

namespace zar {

class SessionObject;

// Asks for the file space of exactly this name: names may hold "*" and "?", which the
// server takes for wildcards. Names of Unicode file spaces are tried after plain ones.
// abortReason::noMatch (2) when there is none.
Rc fsQueryByName(SessionObject& session, std::u16string_view fsName, FileSpaceRecord& record);
// Its questions alone, for who asks ahead.
void fsAskByName(SessionObject& session, std::u16string_view fsName);

// Tells the server that a backup of the file space begins (fsUpdate::backupStarts), was completed
// (backupCompleted) or was an incremental image (incrementalImage). `date`, when wanted, gets the server's
// time of it; rc::unexpected for an action that has none.
Rc fsUpdateAndQuery(SessionObject& session, std::uint32_t fsID, std::u16string_view fsName,
                    std::uint64_t action, dsDate* date = nullptr);

// These answer rc::unknownFileSpace when the server has none of this name.
Rc fsTypeUpdate(SessionObject& session, std::u16string_view fsName, std::u16string_view fsType);
Rc fsUpdDriveNumber(SessionObject& session, std::u16string_view fsName, std::uint8_t driveNumber);
Rc fsUpdDelimiter(SessionObject& session, std::u16string_view fsName, char16_t delimiter);

// Gives the file space its name once more, as Unicode. rc::invalidFileSystem when the name
// belongs to another number, or to none.
Rc fsUpdUnicodeName(SessionObject& session, std::uint32_t fsID, std::u16string_view fsName);

// What a virtual machine, or another protected thing, is to the server.
struct FsEntity {
    std::u16string_view name, type, parentName;
    std::uint32_t infoBitMap = 0;
    std::uint64_t protectSize = 0;
};
Rc zarUpdateFS(SessionObject& session, std::u16string_view fsName, const FsEntity& entity);

}  // namespace zar
