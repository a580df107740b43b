/*
 * Finds the user and group behind a process or a folder and decides whether this program can act
 * as them. ofProcess() and ofFolder() pass what they find through whoCanBeAsked(), while whoRuns()
 * gives the bare identity, root's included. Shares keeps its counts by what personOf() returns,
 * and serviceOf() reads from a process's cgroup which system service it belongs to.
 */
#include "platform/snapshots/owner.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <filesystem>
#include <sstream>

#include "platform/machine.h"
#include "platform/security/accounts.h"
#include "platform/snapshots/their_files.h"
#include "platform/text/digits.h"
#include "platform/text/parts.h"

namespace zar {
namespace {

// Root can act as anybody but gets nothing for root itself; other users get only themselves.
std::optional<Owner> whoCanBeAsked(Owner owner) {
    const uid_t self = geteuid();
    const bool can = self == 0 ? owner.user != 0 : owner.user == self;
    return can ? std::optional(owner) : std::nullopt;
}

// Kind and owner are read from one descriptor, so both belong to the same object even if the path
// changes meanwhile.
bool findItself(const std::string& path, struct stat& facts) {
    const Descriptor found = lookFor(path);
    return found.open() && fstat(found.number(), &facts) == 0 &&
           (S_ISDIR(facts.st_mode) || S_ISREG(facts.st_mode));
}

}  // namespace

std::optional<Owner> Owner::whoRuns(const std::string& number) {
    std::string status;
    if (readWholeFile("/proc/" + number + "/status", status) != 0) return {};
    // As whom it was started, acts, may act again, and reaches files.
    const auto idOf = [&](std::string_view line) -> std::optional<unsigned> {
        // The newline in front ties the match to the start of a line, so the program's name in the
        // first line can't pass for it.
        const std::size_t at = status.find(line);
        std::array<unsigned, 4> ids{};
        if (at == status.npos) return {};
        std::istringstream numbers(status.substr(at + line.size()));
        for (unsigned& id : ids) numbers >> id;
        // "1000 1000 1000 1000" gives 1000, "1000 0 0 0" nothing, and so do fewer than four
        // numbers.
        const bool isOne = numbers && std::ranges::count(ids, ids[0]) == 4;
        return isOne ? std::optional(ids[0]) : std::nullopt;
    };
    const auto user = idOf("\nUid:"), group = idOf("\nGid:");
    return user && group ? std::optional<Owner>({*user, *group}) : std::nullopt;
}

std::optional<Owner> Owner::ofProcess(const std::string& number) {
    const std::optional<Owner> owner = whoRuns(number);
    return owner ? whoCanBeAsked(*owner) : std::nullopt;
}

std::optional<Owner> Owner::ofFolder(const Descriptor& folder) {
    struct stat facts;
    const bool isFolder = fstat(folder.number(), &facts) == 0 && S_ISDIR(facts.st_mode);
    return isFolder ? whoCanBeAsked({facts.st_uid, facts.st_gid}) : std::nullopt;
}

bool Owner::has(const std::string& path) const {
    struct stat facts;
    // The added slash also catches dots at the end: "/srv/.." becomes "/srv/../". A name such as
    // "a..b" passes.
    const bool isWhole = path.starts_with('/') && (path + '/').find("/../") == path.npos;
    return isWhole && findItself(path, facts) && facts.st_uid == user;
}

std::optional<Owner> Owner::fromText(std::string_view text) {
    Owner owner;
    // The order matters: takePart() takes the user off the text, and the group is what remains.
    const bool good = readNumber(takePart(text, ':'), owner.user) && readNumber(text, owner.group);
    return good ? std::optional(owner) : std::nullopt;
}

uid_t personOf(uid_t user) {
    constexpr uid_t withoutAccount = 65534;
    return accountBySid(sidOfUser(user)) ? user : withoutAccount;
}

// The amount is added even when the share is gone, and 0 only asks. With a share of 100, 60 is
// fine, 60 more makes 120 and is too much, and so is every later call. Exactly 100 still passes.
// The account is looked up once for each user.
bool Shares::areUsedUp(uid_t user, std::size_t more) {
    if (user == 0) return false;
    const std::lock_guard lock(mutex_);
    const auto [known, isNew] = people_.try_emplace(user);
    if (isNew) known->second = personOf(user);
    return (taken_[known->second] += more) > most_;
}

std::string serviceOf(const std::string& process, std::string_view begins) {
    std::string groups;
    if (begins.empty() || readWholeFile("/proc/" + process + "/cgroup", groups) != 0) return {};
    std::istringstream lines(groups);
    // "0::/system.slice/system-shop.slice/shop@1.service"
    for (std::string line; std::getline(lines, line);) {
        // The path begins behind the second colon, at 3 in the example. With fewer colons npos + 1
        // gives 0, and the whole line is tested.
        const std::size_t path = line.find(':', line.find(':') + 1) + 1;
        if (!std::string_view(line).substr(path).starts_with("/system.slice/")) continue;
        for (const std::string name : std::filesystem::path(line.substr(path)))
            if (name.ends_with(".service")) return name.starts_with(begins) ? name : std::string();
    }
    return {};
}

}  // namespace zar
