// Which homes have written backups of a drive. Two computers that go by one name take each other's files for
// deleted, and bring them back for their own. So the drive's record at the server has a mark of each home,
// the last one at the end: "0123456789abcdef=anna-pc", with what its system calls itself, and "!" while
// nobody has said there whose the backups are (platform/this_computer.h).
#pragma once

#include <cstddef>
#include <string>
#include <string_view>

#include "base/rc.h"
#include "verbs/file_space_verbs.h"

namespace zar {

class SessionObject;

// By the name that it has for the server.
bool fsIsOwnDrive(std::u16string_view fsName);

struct FsWriters {
    explicit FsWriters(const FileSpaceRecord& drive);

    // Two write by turns: this home was among them, and another one came back.
    bool areBoth() const { return isKnown && !isLast && !isFormer; }

    std::size_t others = 0;  // beside this home
    std::u16string other;    // what the last one of them calls itself; empty when it has not said so
    bool isKnown = false;    // this home is among them
    bool isLast = false;     // ... and nobody has written since
    // The last one of the others had a network card and a system that this home knows: a dock's, say, or one
    // before it was installed anew. Or the home is a copy: then the other one doesn't know this, and asks
    // first.
    bool isFormer = false;
    bool isUnsure = false;  // any of all
};

// This home writes there from now on. Only its drives have such marks.
Rc fsNoteWriter(SessionObject& session, const FileSpaceRecord& drive, bool isUnsure);

}  // namespace zar
