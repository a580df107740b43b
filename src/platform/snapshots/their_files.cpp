/*
 * Finds what people own in each other's folders, moves or removes it, and reads where the links of
 * their programs lead. lookFor walks a path one name at a time and stops before a file system that
 * a user's program serves; the searches build on it and judge names by the facts that look gets.
 * bringOthersFiles moves things between an old folder and its replacement, while findOthersFiles
 * only compares a live folder with a copy. Failures stay in errno until a function turns them into
 * a Win32 code, so errno must be read before another call can change it.
 */
#include "platform/snapshots/their_files.h"

#include <fcntl.h>
#include <fnmatch.h>
#include <limits.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <filesystem>

#include "platform/errors.h"
#include "platform/files/names_in.h"
#include "platform/files/unfinished_files.h"
#include "platform/names/fences.h"
#include "platform/security/token.h"
#include "platform/volumes/mount_table.h"

namespace zar {
namespace {

constexpr int mostLinks = 40;  // as the kernel has it
constexpr std::size_t mostOfOthers = 1000;

// As the system knows them: no file system is asked.
bool look(const Descriptor& found, struct statx& facts) {
    constexpr unsigned what = STATX_TYPE | STATX_MODE | STATX_UID | STATX_MNT_ID;
    // An empty name with AT_EMPTY_PATH asks about the descriptor itself, so a link gives its own
    // facts. When the descriptor is not open, errno still has the reason of the failed open, and
    // callers test it.
    return found.open() && statx(found.number(), "", AT_EMPTY_PATH | AT_STATX_DONT_SYNC, what, &facts) == 0;
}

std::string targetOf(int folder, const char* name) {
    char path[PATH_MAX];
    const ssize_t length = readlinkat(folder, name, path, sizeof path);
    return length > 0 ? std::string(path, static_cast<std::size_t>(length)) : std::string();
}

Descriptor fail(int reason) {
    errno = reason;
    return {};
}

// Root's files never count as somebody else's here, so they are not moved for their own sake.
// findOthersFiles compares owners directly and does count them.
bool isOthers(const struct statx& facts, uid_t owner) {
    return facts.stx_uid != owner && facts.stx_uid != 0;
}

// Its owner may make folders in folders without end, in which nobody else has anything.
constexpr int deepest = 100;

// Whether somebody else has anything in a folder.
bool holdsOthers(const Descriptor& folder, uid_t owner, int depth = 0) {
    std::error_code error;
    return depth < deepest &&
           std::ranges::any_of(namesIn(folder.path(), error), [&](const std::string& name) {
               const Descriptor its = lookFor(name, &folder);
               struct statx facts {};
               return look(its, facts) && (isOthers(facts, owner) ||
                                           (S_ISDIR(facts.stx_mode) && holdsOthers(its, owner, depth + 1)));
           });
}

// What has come back under a name that somebody else has there. Nobody can tell whether it is that: who owns
// the folder may have moved something of others to it.
constexpr std::string_view replaced = ".replaced";

// Goes through both folders side by side. What is somebody else's moves whole, with one rename;
// another folder is entered when the new side has one too, and moves whole when it has none and
// others have something in it. A second run after a break goes on with what is still in the old
// folder.
DWORD bringOthers(const Descriptor& before, const Descriptor& now, uid_t owner, int depth = 0) {
    if (depth == deepest) return 0;
    std::error_code error;
    for (const std::string& name : namesIn(before.path(), error)) {
        // These came out of the new folder in an earlier round, and would otherwise be carried
        // back into it.
        if (name.starts_with(replaced)) continue;
        const Descriptor its = lookFor(name, &before);
        struct statx facts {};
        struct statx restored {};
        if (!look(its, facts)) {
            if (errno == ENOENT || errno == EHOSTDOWN) continue;
            return errorFromErrno(errno);  // what stays here is deleted next
        }
        // What was the folder owner's then is a part of it, whoever was given it since.
        const bool isThere = look(lookFor(name, &now), restored);
        if (!isThere && lacksFiles(errno)) return errorFromErrno(errno);
        const bool isPart = isThere && restored.stx_uid == owner;
        // With 12345 as the owner, a file of 12346 moves when its place in the new folder is free
        // or has something of 12346 or of root. It stays when 12345 owns what is there.
        bool moves = isOthers(facts, owner) && !isPart;
        if (!moves && S_ISDIR(facts.stx_mode)) {
            const Descriptor there(
                openat(now.number(), name.c_str(), O_PATH | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC));
            if (!there.open() && lacksFiles(errno)) return errorFromErrno(errno);
            if (there.open())
                if (const DWORD failed = bringOthers(its, there, owner, depth + 1)) return failed;
            moves = !there.open() && holdsOthers(its, owner);
        }
        if (!moves) continue;
        // The place is cleared first, as the second rename would replace a file there and fail on
        // a folder that is not empty. ENOENT means that it was free already. A stop between the
        // two leaves the old file where it was, for the next run to move.
        const std::string away = std::string(replaced) + unfinishedFileName();
        if (renameat(now.number(), name.c_str(), before.number(), away.c_str()) != 0 && errno != ENOENT)
            return errorFromErrno(errno);
        if (renameat(before.number(), name.c_str(), now.number(), name.c_str()) != 0)
            return errorFromErrno(errno);
    }
    return error ? errorFromErrno(error.value()) : 0;
}

}  // namespace

Descriptor lookFor(std::string_view path, const Descriptor* folder) {
    constexpr int how = O_PATH | O_NOFOLLOW | O_CLOEXEC;
    std::string rest(path);
    Descriptor at = folder && !path.starts_with('/') ? Descriptor(openat(folder->number(), ".", how))
                                                     : Descriptor(::open("/", how));
    struct statx here {};
    if (!look(at, here)) return fail(errno);
    for (int links = 0;;) {
        rest.erase(0, std::min(rest.find_first_not_of('/'), rest.size()));
        if (rest.empty()) return at;
        const std::string name = rest.substr(0, rest.find('/'));
        rest.erase(0, name.size());
        Descriptor next(openat(at.number(), name.c_str(), how));
        struct statx facts {};
        if (!look(next, facts)) return fail(errno);
        // Tested before next becomes at, so no name is looked up inside such a mount. Only a
        // change of mount needs the question.
        if (facts.stx_mnt_id != here.stx_mnt_id && isServedByUser(facts.stx_mnt_id)) return fail(EHOSTDOWN);
        // Slashes at the end are not more path: for "a/link/" the rest is "/" by now, and the link
        // itself is the answer.
        if (!S_ISLNK(facts.stx_mode) || rest.find_first_not_of('/') == rest.npos) {
            at = std::move(next);
            here = facts;
            continue;
        }
        if (!isTrustedLink(at, next)) return fail(EXDEV);
        if (++links > mostLinks) return fail(ELOOP);
        // at is still the folder that the link lies in, so a relative target goes on from there:
        // for "link/file" and a link to "real", rest grows from "/file" to "real/file". An
        // absolute target starts over at the root.
        rest.insert(0, targetOf(next.number(), ""));
        if (!rest.starts_with('/')) continue;
        at = Descriptor(::open("/", how));
        if (!look(at, here)) return fail(errno);
    }
}

static bool findLinks(ProgramsNow& programs, const std::string& process, const std::string& place,
                      std::vector<std::string>& found) {
    const std::size_t first = place.find('/'), last = place.rfind('/');
    const std::string start = "/proc/" + process + '/' + place.substr(0, first);
    const std::string path = targetOf(AT_FDCWD, start.c_str());
    const bool isOfDisk = !path.empty();  // or it is a folder of the system's, like "fd"
    // EINVAL says that it is there but is no link. After any other failure, as when the process
    // has ended, there is nothing to list.
    if (!isOfDisk && errno != EINVAL) return true;
    const std::vector<std::string> here =
        isOfDisk ? programs.placesHere(process, path) : std::vector<std::string>();
    if (first == place.npos) {
        found.insert(found.end(), here.begin(), here.end());
        return true;
    }
    if (isOfDisk && here.empty()) return true;
    if (isOfDisk && mayNotAnswer(here.front())) return false;
    const std::string within = place.substr(first + 1, last - first);
    const Descriptor folder = isOfDisk
                                  ? lookFor(here.front() + '/' + within)
                                  : Descriptor(::open(start.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
    if (!folder.open()) return errno == ENOENT || errno == ENOTDIR;
    struct statx facts {};
    // lookFor does not follow the last name, so a link here is one whose target nobody has looked
    // at, and the list can't be called complete. A plain file just has no links in it.
    if (!look(folder, facts) || !S_ISDIR(facts.stx_mode)) return !S_ISLNK(facts.stx_mode);
    std::error_code error;
    const std::vector<std::string> names = namesIn(folder.path(), error);
    if (isOfDisk && programs.haveTooManyLinks(process, names.size())) return false;
    for (const std::string& name : names)
        if (fnmatch(place.c_str() + last + 1, name.c_str(), FNM_PERIOD) == 0)
            if (const std::string link = targetOf(folder.number(), name.c_str()); !link.empty())
                std::ranges::move(programs.placesHere(process, link, isOfDisk), std::back_inserter(found));
    return !error;
}

// Paths end with a 0 in what is remembered of them.
bool linksOf(ProgramsNow& programs, const std::string& process, const std::string& place,
             std::vector<std::string>& found) {
    const ProgramsNow::Listed links = programs.listed("/proc/" + process + '/' + place, [&] {
        std::vector<std::string> paths;
        const bool areAll = findLinks(programs, process, place, paths);
        ProgramsNow::Listed listed{areAll ? 0U : ERROR_ACCESS_DENIED, {}};
        for (const std::string& path : paths) listed.output.append(path).push_back('\0');
        return listed;
    });
    // Each step is a path and its 0: "/a" and "/bc" take 7 characters, start at 0 and 3, and the
    // loop ends at 7.
    for (std::size_t at = 0; at < links.output.size(); at += found.back().size() + 1)
        found.emplace_back(links.output.c_str() + at);
    return links.error == 0;
}

DWORD removeTheirs(const Descriptor& folder, const std::string& name, std::optional<std::uint64_t> number) {
    const auto result = [](int answer) { return answer == 0 || errno == ENOENT ? 0 : errorFromErrno(errno); };
    const Descriptor inside(
        openat(folder.number(), name.c_str(), O_RDONLY | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC));
    struct stat facts {};
    struct stat around {};
    if (!inside.open()) return result(unlinkat(folder.number(), name.c_str(), 0));
    if (fstat(inside.number(), &facts) != 0 || fstat(folder.number(), &around) != 0)
        return errorFromErrno(errno);
    if (number ? facts.st_ino != *number : facts.st_uid != around.st_uid) return ERROR_ACCESS_DENIED;
    {
        // The contents go with the rights of the folder's owner, so that what he may not remove
        // ends the work with an error. The block closes before the last unlinkat, because the
        // folder's own name lies in the folder around it, where those rights need not be enough.
        const FilesOfUser owner(facts.st_uid, facts.st_gid);
        std::error_code error;
        for (const std::string& one : namesIn(inside.path(), error)) {
            std::filesystem::remove_all(inside.path() + '/' + one, error);
            if (error) return errorFromErrno(error.value());
        }
    }
    // AT_REMOVEDIR takes only an empty folder: when something has been put in since, the call
    // fails and that stays.
    return result(unlinkat(folder.number(), name.c_str(), AT_REMOVEDIR));
}

// What people have in a folder of the machine's is a part of it, as their crontabs are.
bool holdsOthersFiles(const std::string& folder) {
    const Descriptor found = lookFor(folder);
    struct statx own {};
    return look(found, own) && S_ISDIR(own.stx_mode) && own.stx_uid != 0 && holdsOthers(found, own.stx_uid);
}

DWORD bringOthersFiles(const Descriptor& before, const Descriptor& now) {
    struct statx own {};
    struct statx former {};
    if (!look(now, own) || !look(before, former)) return errorFromErrno(errno);
    // All of the old one would look like somebody else's when its owner was another one.
    const bool isSame = own.stx_uid == former.stx_uid;
    return own.stx_uid == 0 || !isSame ? 0 : bringOthers(before, now, own.stx_uid);
}

DWORD findOthersFiles(const Descriptor& live, const std::string& copy, std::vector<OthersFile>& found) {
    const Descriptor copied = lookFor(copy);
    struct statx own {};
    if (!look(live, own) || !copied.open()) return errorFromErrno(errno);
    if (!S_ISDIR(own.stx_mode)) return 0;
    struct Folder {
        std::string path;    // "" for all
        OthersFile missing;  // the outermost folder on the way that the copy lacks
    };
    std::vector<Folder> left = {{}};
    while (!left.empty()) {
        const Folder one = std::move(left.back());
        left.pop_back();
        const auto opened = std::make_shared<const Descriptor>(lookFor(one.path, &live));
        std::error_code error;
        if (opened->open())
            for (const std::string& name : namesIn(opened->path(), error)) {
                const std::string path = one.path.empty() ? name : one.path + '/' + name;
                struct statx facts {};
                const Descriptor its = lookFor(name, opened.get());
                if (!its.open() && errno == ENOENT) continue;
                if (!look(its, facts) || facts.stx_uid != own.stx_uid) {
                    // When the copy lacks "a" and somebody else has "a/b/x", it is "a" that is
                    // reported, with the folder around it.
                    const OthersFile stays =
                        one.missing.path.empty() ? OthersFile{path, opened} : one.missing;
                    // The list of folders is worked off from its end, so all finds below one
                    // missing folder come in a row and count once towards the limit.
                    if (found.empty() || found.back().path != stays.path) found.push_back(stays);
                    if (found.size() > mostOfOthers) return ERROR_NOT_SUPPORTED;
                } else if (S_ISDIR(facts.stx_mode)) {
                    struct statx there {};
                    const bool isCopied = one.missing.path.empty() && look(lookFor(path, &copied), there) &&
                                          S_ISDIR(there.stx_mode);
                    left.push_back({path, isCopied                   ? OthersFile()
                                          : one.missing.path.empty() ? OthersFile{path, opened}
                                                                     : one.missing});
                }
            }
        if (error) return errorFromErrno(error.value());
    }
    std::ranges::sort(found, {}, &OthersFile::path);
    found.erase(std::ranges::unique(found, {}, &OthersFile::path).begin(), found.end());
    return 0;
}

}  // namespace zar
