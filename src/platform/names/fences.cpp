#include "platform/names/fences.h"

#include <fcntl.h>
#include <limits.h>
#include <sys/xattr.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <cstdlib>
#include <fstream>
#include <mutex>
#include <shared_mutex>

#include "platform/errors.h"
#include "platform/names/guarded_open.h"
#include "platform/names/path_map.h"
#include "platform/text/digits.h"
#include "platform/volumes/mount_table.h"
#include "platform/volumes/places_of_disks.h"

namespace zar {
namespace {

std::atomic<int> standing{0};
std::shared_mutex mutex;  // guards the next
std::vector<std::shared_ptr<const Fences::Folder>> all;

constexpr std::string_view opened = "/proc/self/fd/";  // the kernel alone knows what is behind it

constexpr int mostLinks = 40;  // as the kernel has it

// Whether this computer's own files tell that nobody else is in a group. Debian has one for /usr/local.
bool isOfTrustedAlone(gid_t group) {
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

uid_t ownerOfRoot() {
    struct stat root {};
    return stat("/", &root) == 0 ? root.st_uid : 0;
}

// Who called root by "sudo"; root himself when nobody did.
uid_t callerOfRoot() {
    const char* const text = std::getenv("SUDO_UID");
    return text ? leadingNumber<uid_t>(text) : 0;
}

// It leads to something in its own folder, or further down.
bool staysBelow(const Descriptor& link) {
    char target[PATH_MAX];
    const ssize_t length = readlinkat(link.number(), "", target, sizeof target);
    const std::string_view text(target, static_cast<std::size_t>(std::max<ssize_t>(length, 0)));
    return !text.empty() && text.front() != '/' && text.find("..") == text.npos;
}

}  // namespace

bool isTrusted(uid_t user) {
    static const uid_t ofMachine = ownerOfRoot();  // who has no number in a namespace of its own
    const uid_t self = geteuid();
    return user == 0 || user == self || user == ofMachine || (self == 0 && user == callerOfRoot());
}

bool othersMayWrite(int folder, const struct stat& facts) {
    if (facts.st_mode & S_IWOTH) return true;
    if (!(facts.st_mode & S_IWGRP)) return false;
    // With an access list these are the rights of all whom it names.
    const std::string itself = std::string(opened) + std::to_string(folder);
    if (getxattr(itself.c_str(), "system.posix_acl_access", nullptr, 0) > 0) return true;
    return facts.st_gid != 0 && facts.st_gid != facts.st_uid && !isOfTrustedAlone(facts.st_gid);
}

bool isTrustedLink(const Descriptor& folder, const Descriptor& link) {
    struct stat facts = {}, here = {}, above = {};
    if (fstat(link.number(), &facts) != 0 || !isTrusted(facts.st_uid)) return false;
    // People share folders, and have links of their own in them: those lead them, and nobody else.
    if (geteuid() != 0) return fstat(folder.number(), &here) == 0 && isTrusted(here.st_uid);
    // On a stick it is root's because somebody has made it so, on his own computer.
    if (!staysBelow(link) && isOnPassingDisk(folder)) return false;
    // Where all may write, some may give a link of root's another name of theirs.
    const bool hasOneName = facts.st_nlink == 1;
    Descriptor at(openat(folder.number(), ".", O_PATH | O_DIRECTORY | O_CLOEXEC));
    for (bool isAbove = false; at.open() && fstat(at.number(), &here) == 0; isAbove = true) {
        // In a folder like /tmp nobody moves what is somebody else's.
        const bool keepsPlaces = here.st_mode & S_ISVTX && (isAbove || hasOneName);
        if (!isTrusted(here.st_uid) || (othersMayWrite(at.number(), here) && !keepsPlaces)) return false;
        at = Descriptor(openat(at.number(), "..", O_PATH | O_DIRECTORY | O_CLOEXEC));
        if (!at.open()) return errno == EACCES;  // closed to whom this process works for
        if (fstat(at.number(), &above) != 0) return false;
        if (above.st_dev == here.st_dev && above.st_ino == here.st_ino) return true;  // the root
    }
    return false;
}

static bool mayLead(const Descriptor& folder, const Descriptor& link) {
    return OthersLinksLead::stands() || isTrustedLink(folder, link);
}

Descriptor folderAround(std::string_view path, Folder::Links links, std::string& name) {
    std::string rest(path);
    Descriptor at;  // where the rest begins; the current one when it is not open
    if (const std::size_t end = rest.find('/', opened.size()); rest.starts_with(opened)) {
        at = Descriptor(open(rest.substr(0, end).c_str(), O_PATH | O_DIRECTORY | O_CLOEXEC));
        if (!at.open()) return at;
        rest.erase(0, rest.find_first_not_of('/', end));
    }
    for (int followed = 0;; ++followed) {
        const std::size_t end = rest.find_last_not_of('/') + 1,
                          begin = end ? rest.rfind('/', end - 1) + 1 : 0;
        name = rest.substr(begin, end - begin);
        const bool isItself = name.empty() || name == "." || name == "..";
        if (isItself) name = ".";
        std::string above = isItself ? rest : rest.substr(0, begin);
        if (above.empty()) above = ".";
        const int from = at.open() ? at.number() : AT_FDCWD;
        // Nearly always there is no link, and the kernel finds that out at once.
        Descriptor folder = openGuarded(from, above, O_PATH | O_DIRECTORY, RESOLVE_NO_SYMLINKS);
        if (!folder.open() && errno != ENOENT && errno != EACCES)
            folder = openFolderByLinks(from, above, mayLead);
        if (!folder.open() || links == Folder::Links::refuse) return folder;

        const Descriptor last(openat(folder.number(), name.c_str(), O_PATH | O_NOFOLLOW | O_CLOEXEC));
        const bool leadsNowhere = !last.open() && errno == ENOENT && followed > 0;
        if (leadsNowhere) return folderAround(path, Folder::Links::refuse, name);
        char target[PATH_MAX];
        const ssize_t length = readlinkat(last.number(), "", target, sizeof target);
        if (length < 0) return folder;
        if (followed == mostLinks || !mayLead(folder, last)) {
            errno = followed == mostLinks ? ELOOP : EXDEV;
            return {};
        }
        rest.assign(target, static_cast<std::size_t>(length));
        at = std::move(folder);
    }
}

DWORD whyNotReached() {
    return errno == EXDEV ? ERROR_UNTRUSTED_MOUNT_POINT : errorFromErrno(errno);
}

DWORD makeFolders(const std::string& folder, std::string& outermost) {
    std::vector<std::string> missing;
    struct stat facts {};
    for (std::string one = folder; lstat(one.c_str(), &facts) != 0 && one.rfind('/') != one.npos;
         one.resize(one.rfind('/')))
        missing.push_back(one);
    for (auto one = missing.rbegin(); one != missing.rend(); ++one) {
        const LinuxPath place(*one, Folder::Links::refuse);
        if (place.error()) return place.error();
        if (mkdir(place.c_str(), 0777) != 0 && errno != EEXIST) return errorFromErrno(errno);
    }
    if (!missing.empty()) outermost = missing.back();
    return 0;
}

Fences::Fences(const std::vector<std::string>& folders) {
    for (std::string path : folders) {
        Descriptor top = openWithoutLinks(path);
        while (path.ends_with('/')) path.pop_back();
        folders_.push_back(std::make_shared<const Folder>(Folder{std::move(path), std::move(top)}));
    }
    const std::unique_lock lock(mutex);
    all.insert(all.end(), folders_.begin(), folders_.end());
    ++standing;
}

Fences::~Fences() {
    const std::unique_lock lock(mutex);
    std::erase_if(all,
                  [&](const auto& folder) { return std::ranges::find(folders_, folder) != folders_.end(); });
    --standing;
}

std::optional<Descriptor> folderInFence(std::string_view path, std::string& name) {
    if (standing.load(std::memory_order_acquire) == 0) return std::nullopt;
    std::shared_ptr<const Fences::Folder> fence;
    {
        const std::shared_lock lock(mutex);
        for (const auto& folder : all)
            if (isBelow(path, folder->path) && (!fence || folder->path.size() > fence->path.size()))
                fence = folder;
    }
    if (!fence) return std::nullopt;
    if (!fence->top.open()) {
        errno = EACCES;
        return Descriptor();
    }
    path.remove_prefix(std::min(fence->path.size() + 1, path.size()));
    const std::size_t slash = path.rfind('/');
    const std::string folder(slash == path.npos ? "." : path.substr(0, slash));
    name = path.empty() ? "." : path.substr(slash + 1);
    return openGuarded(fence->top.number(), folder, O_PATH | O_DIRECTORY, RESOLVE_BENEATH);
}

}  // namespace zar
