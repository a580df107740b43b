// A directory that is put together from mounts which nobody else sees: they stand in a mount table
// of their own, which is gone with the last descriptor that leads there, whatever ends the process.
//
//     FrozenTree tree;
//     DWORD error = tree.make(spot, [&] { return mountLive("/srv/data", spot); });
//     readWith(tree.directory());
//
// A path into the tree must not be made canonical: the answer would name the live file.
#pragma once

#include <functional>
#include <string>
#include <utility>
#include <vector>

#include "platform/files/descriptor.h"

namespace zar {

class FrozenTree {
public:
    // `build` mounts what belongs into the tree on the directory `spot` and below it. It runs on a
    // thread that has the new mount table, and so do the programs that it starts. Answers 0, its
    // code, or a Win32 code: ERROR_PRIVILEGE_NOT_HELD where mounts need a right that is not there.
    DWORD make(const std::string& spot, const std::function<DWORD()>& build);

    bool open() const { return root_.open(); }
    std::string directory() const;  // "/proc/self/fd/N"

private:
    Descriptor table_;  // without it the mounts below the root go
    Descriptor root_;
};

// For `build`. Answer 0 or a Win32 code. Everything is mounted read-only.

// What is at `from` now, without what is mounted below it: a directory or a file.
DWORD mountLive(const std::string& from, const std::string& at);

struct NewMount {
    std::string type;
    std::string source;
    std::vector<std::pair<std::string, std::string>> options = {};
    bool readOnly = true;
    bool isQuiet = false;  // the system writes nothing to the device, either
};
DWORD mountNew(const NewMount& mount, const std::string& at);
// The same without a place: its files are reached from the descriptor.
Descriptor openNewMount(const NewMount& mount);
// Good for being mounted somewhere. Not open, with errno set, when it can't be had: ENODEV for a kind of file
// system that this computer does not know.
Descriptor newMount(const NewMount& mount);

// Whatever is mounted there and below, by commands of others, is good for nothing but reading from now on.
DWORD showOnly(const std::string& at);

// What is mounted there, to be moved elsewhere; with AT_RECURSIVE also what is mounted below.
Descriptor copyOfTree(const std::string& at, unsigned how = 0);

// Lets nobody but root into what is mounted there, whatever its owners have allowed: they may have closed it
// since. What lies below is mounted afterwards.
DWORD closeToOthers(const std::string& at);

DWORD unmount(const std::string& at);
// What makers have placed there: some need one mount below the other. ERROR_INVALID_PARAMETER for none.
DWORD unmountAll(const std::string& at);

// Whether a folder, "/srv/data", lies below a directory, with no link on the way that could lead out.
bool isReachedDirectly(const Descriptor& top, const std::string& folder);

}  // namespace zar
