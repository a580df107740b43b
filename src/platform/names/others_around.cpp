#include "platform/names/others_around.h"

#include <fcntl.h>
#include <sys/xattr.h>

#include <algorithm>
#include <cerrno>
#include <cstdlib>
#include <fstream>
#include <string>
#include <utility>

#include "platform/names/fences.h"

namespace zar {

// Whether this computer's own files tell that nobody else is in a group. Debian has one for /usr/local.
static bool isOfTrustedAlone(gid_t group) {
    const std::string id = std::to_string(group);
    std::ifstream groups("/etc/group"), users("/etc/passwd");
    std::string name, word, user, number, rest;
    const auto next = [](std::ifstream& file, std::string& field) -> bool {
        return static_cast<bool>(std::getline(file, field, ':'));
    };
    bool isKnown = false;
    while (next(groups, name) && next(groups, word) && next(groups, number) && std::getline(groups, rest)) {
        if (number != id) continue;
        if (!rest.empty()) return false;
        isKnown = true;
    }
    while (next(users, name) && next(users, word) && next(users, user) && next(users, number) &&
           std::getline(users, rest))
        if (number == id && !isTrusted(static_cast<uid_t>(std::strtoul(user.c_str(), nullptr, 10))))
            return false;
    return isKnown;
}

bool othersMayWrite(int folder, const struct stat& facts) {
    if (facts.st_mode & S_IWOTH) return true;
    if (!(facts.st_mode & S_IWGRP)) return false;
    // With an access list these are the rights of all whom it names.
    const std::string itself = "/proc/self/fd/" + std::to_string(folder);
    if (getxattr(itself.c_str(), "system.posix_acl_access", nullptr, 0) > 0) return true;
    return facts.st_gid != 0 && facts.st_gid != facts.st_uid && !isOfTrustedAlone(facts.st_gid);
}

bool goUp(int folder, const std::function<bool(int folder, const struct stat& facts)>& visit) {
    constexpr int flags = O_PATH | O_DIRECTORY | O_CLOEXEC;
    Descriptor here(openat(folder, ".", flags));
    struct stat facts {};
    struct stat above {};
    if (!here.open() || fstat(here.number(), &facts) != 0) return false;
    while (visit(here.number(), facts)) {
        Descriptor up(openat(here.number(), "..", flags));
        if (!up.open()) return errno == EACCES;  // closed to whom this process works for
        if (fstat(up.number(), &above) != 0) return false;
        if (above.st_ino == facts.st_ino && above.st_dev == facts.st_dev) return true;  // the root
        here = std::move(up);
        facts = above;
    }
    return true;
}

OthersAround othersAround(int folder) {
    OthersAround others;
    bool isAbove = false;
    const bool isWhole = goUp(folder, [&](int directory, const struct stat& facts) {
        if (facts.st_uid != 0) others.owners.push_back(facts.st_uid);
        // In a folder like /tmp nobody moves what is somebody else's, but anybody moves something into it.
        const bool keepsOthers = isAbove && facts.st_mode & S_ISVTX;
        others.mayWrite |= !keepsOthers && othersMayWrite(directory, facts);
        const bool isClosed = !(facts.st_mode & S_IXOTH);
        others.areKeptOut |= isClosed;
        if (isClosed && isTrusted(facts.st_uid)) others.mayEnter = false;
        isAbove = true;
        return true;
    });
    others.mayWrite |= !isWhole;
    return others;
}

bool OthersAround::mayExchange() const {
    return mayWrite || !std::ranges::all_of(owners, isTrusted);
}

}  // namespace zar
