// Which homes have written backups of a drive. Two computers that go by one name take each other's files for
// deleted, and bring them back for their own. So the drive's record at the server has a mark of each home,
// the last one at the end; one with "!" does not know yet whose the backups are (platform/this_computer.h).
#pragma once

#include <string_view>

#include "base/rc.h"
#include "verbs/file_space_verbs.h"

namespace zar {

class SessionObject;

// By the name that it has for the server.
bool fsIsOwnDrive(std::u16string_view fsName);

struct FsWriters {
    explicit FsWriters(const FileSpaceRecord& drive);

    bool areOthers = false;  // beside this home
    bool isOtherUnsure = false;
    bool isKnown = false;  // this home is among them
    bool isLast = false;   // ... and nobody has written since
};

// This home writes there from now on. Only its drives have such marks.
Rc fsNoteWriter(SessionObject& session, const FileSpaceRecord& drive);

}  // namespace zar
