#include "platform/names/others_around.h"

#include <fcntl.h>
#include <sys/xattr.h>

#include <algorithm>
#include <cerrno>
#include <fstream>
#include <functional>
#include <set>
#include <string>
#include <string_view>
#include <utility>

#include "platform/names/fences.h"
#include "platform/security/posix_dacl.h"
#include "platform/text/digits.h"
#include "platform/text/parts.h"
#include "platform/volumes/mount_options.h"

namespace zar {

// Whether this computer's own files tell that nobody is in a group but who is trusted and the owner of what
// it may change. Debian has one for /usr/local. One with the owner's number need not stand there: directories
// of networks give everybody his own.
static bool isOfOwnerAlone(gid_t group, uid_t owner) {
    std::ifstream users("/etc/passwd"), groups("/etc/group");
    std::string name, word, user, number, rest;
    std::set<std::string, std::less<>> insiders;
    const auto next = [](std::ifstream& file, std::string& field) -> bool {
        return static_cast<bool>(std::getline(file, field, ':'));
    };
    while (next(users, name) && next(users, word) && next(users, user) && next(users, number) &&
           std::getline(users, rest)) {
        const uid_t who = leadingNumber<uid_t>(user);
        if (who == owner || isTrusted(who))
            insiders.insert(name);
        else if (number == std::to_string(group))
            return false;
    }
    bool isKnown = group == owner;
    while (next(groups, name) && next(groups, word) && next(groups, number) && std::getline(groups, rest)) {
        if (number != std::to_string(group)) continue;
        for (std::string_view members = rest; !members.empty();)
            if (!insiders.contains(takePart(members, ','))) return false;
        isKnown = true;
    }
    return isKnown;
}

static bool othersMay(int folder, const struct stat& facts, mode_t right) {
    if (facts.st_mode & right & S_IRWXO) return true;
    if (!(facts.st_mode & right & S_IRWXG)) return false;
    // With an access list these are the rights of all whom it names.
    const std::string itself = "/proc/self/fd/" + std::to_string(folder);
    if (getxattr(itself.c_str(), "system.posix_acl_access", nullptr, 0) > 0) return true;
    return facts.st_gid != 0 && !isOfOwnerAlone(facts.st_gid, facts.st_uid);
}

bool othersMayWrite(int folder, const struct stat& facts) {
    return othersMay(folder, facts, S_IWGRP | S_IWOTH);
}

int statOwned(int object, struct stat& facts) {
    // Who serves it may answer this question with an error, and the next one well.
    const std::optional<uid_t> server = userServing(object);
    if (const int failed = fstat(object, &facts); failed != 0) {
        if (!server) return failed;
        facts = {};
    }
    facts.st_uid = server.value_or(facts.st_uid);
    return 0;
}

bool goUp(int folder, const std::function<bool(int folder, const struct stat& facts)>& visit) {
    constexpr int flags = O_PATH | O_DIRECTORY | O_CLOEXEC;
    Descriptor here(openat(folder, ".", flags));
    struct stat facts {};
    struct stat above {};
    if (!here.open() || statOwned(here.number(), facts) != 0) return false;
    while (visit(here.number(), facts)) {
        Descriptor up(openat(here.number(), "..", flags));
        if (!up.open()) return errno == EACCES;  // closed to whom this process works for
        if (statOwned(up.number(), above) != 0) return false;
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
        if (isClosed && !othersMay(directory, facts, S_IXGRP)) others.keepers.push_back(facts.st_uid);
        if (isClosed && isTrusted(facts.st_uid)) others.mayEnter = false;
        isAbove = true;
        return true;
    });
    others.mayWrite |= !isWhole;
    return others;
}

bool areSomeKeptOut(int folder) {
    bool isOpen = true;
    const bool isWhole = goUp(folder, [&](int directory, const struct stat& facts) {
        PosixAcl access;
        return isOpen = readAcl(ObjectRef(directory, true), AclUse::access, access) == 0 &&
                        !keepsSomeOut(access, facts.st_mode);
    });
    return !isOpen || !isWhole;
}

bool othersMayHaveMade(int folder) {
    bool isAbove = false, makeSome = false;
    const bool isWhole = goUp(folder, [&](int directory, const struct stat& facts) {
        makeSome = std::exchange(isAbove, true) && othersMayWrite(directory, facts);
        return !makeSome;
    });
    return makeSome || !isWhole;
}

bool OthersAround::mayExchange(uid_t owner, uid_t other) const {
    return mayWrite || std::ranges::any_of(owners, [=](uid_t who) {
               return who != owner && who != other && !isTrusted(who);
           });
}

}  // namespace zar
