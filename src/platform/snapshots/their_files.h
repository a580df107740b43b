// People's folders are looked at without asking a file system that a program of theirs serves: it may never
// answer, and whoever has asked can't even be killed.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "platform/files/descriptor.h"
#include "platform/snapshots/programs_now.h"
#include "platform/types.h"

namespace zar {

// What has this path, from the folder on when it is a relative one: good for its facts, and to read it by its
// path(). Links lead there only when somebody trusted has made them; the last name may be a link. Not open,
// with errno set: EHOSTDOWN when such a file system is on the way.
Descriptor lookFor(std::string_view path, const Descriptor* folder = nullptr);

// Where the links lead here that are in a program's folder: "cwd", "fd/*" or "cwd/parts/*" below its own in
// /proc. False when only its owner can tell.
bool linksOf(ProgramsNow& programs, const std::string& process, const std::string& place,
             std::vector<std::string>& found);

// What a copy of a folder, made by the folder's owner, does not stand for: what belongs to somebody else, or
// folders that the copy lacks and that hold such. Answers 0 or a Win32 code.
struct OthersFile {
    std::string path;                          // in the folder
    std::shared_ptr<const Descriptor> around;  // where it lies, whatever that is called later
};
DWORD findOthersFiles(const Descriptor& live, const std::string& copy, std::vector<OthersFile>& found);

// Removes what has a name in a folder: a folder only when it has this number, or else belongs to whoever has
// the one that it lies in, and with all that its owner may remove. Who works there can have put something
// into it, or another one in its place, that he could not remove by himself. Answers 0 or a Win32 code.
DWORD removeTheirs(const Descriptor& folder, const std::string& name, std::optional<std::uint64_t> number);

// Whether people have anything in a folder of somebody else's, who is not root.
bool holdsOthersFiles(const std::string& folder);

// A folder was replaced by one out of a backup. What other people had in there goes from the old one into the
// new, as it is now. Answers 0 or a Win32 code.
DWORD bringOthersFiles(const Descriptor& before, const Descriptor& now);

}  // namespace zar
