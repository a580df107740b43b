// An object of a Linux file system, named by an open descriptor or by its path, and
// the few things that one reads and sets on it. A link is never followed. Calls
// answer as system calls do, with errno. What is named by its path is only read:
// another object may have that by now.
#pragma once

#include <sys/stat.h>
#include <sys/types.h>

#include <cstddef>
#include <string>

#include "platform/current.h"
#include "platform/files/descriptor.h"

namespace zar {

class ObjectRef {
public:
    // `pathOnly`: the descriptor was opened with O_PATH.
    ObjectRef(int descriptor, bool pathOnly) : descriptor_(descriptor), pathOnly_(pathOnly) {}
    explicit ObjectRef(const char* path) : path_(path) {}

    // `more`: what it is asked for beside the usual.
    int status(struct statx& facts, unsigned more = 0) const;
    // A mount's number that no later one gets before the computer stops, where the kernel has such.
    static constexpr unsigned uniqueMount = 0x4000;

    ssize_t attribute(const char* name, void* value, std::size_t size) const;
    ssize_t attributeNames(char* names, std::size_t size) const;
    // A file's owner may do both, whatever its mode says about writing.
    int setAttribute(const char* name, const void* value, std::size_t size) const;
    int removeAttribute(const char* name) const;

    int setOwner(uid_t owner, gid_t group) const;
    int setMode(mode_t mode) const;
    int setTimes(const timespec* accessAndWrite) const;

    // The path to it as the kernel knows it now; empty when it has none any more.
    std::string currentPath() const;
    // Itself, for questions about where it lies.
    Descriptor open() const;

private:
    // A path that leads to the object behind an O_PATH descriptor, links included.
    struct Door {
        char path[32];
    };
    Door door() const;

    int asOwner(auto&& change) const;

    int descriptor_ = -1;
    bool pathOnly_ = false;
    const char* path_ = nullptr;
};

// As long as one stands, no program gets rights of its own (setuid, setgid, capabilities): whoever could
// write what files are made from would have them.
class WithoutSpecialRights : public StandingRule<WithoutSpecialRights> {
public:
    // What would have had some, for who tells of it.
    struct Lost {
        std::u16string first;
        std::size_t count = 0;
    };
    static void lose(std::u16string_view program);
    static Lost takeLost();
};

}  // namespace zar
