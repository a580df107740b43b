#include "platform/names/fences.h"

#include <fcntl.h>
#include <limits.h>
#include <sys/stat.h>
#include <sys/xattr.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <charconv>
#include <cstdlib>
#include <fstream>
#include <mutex>
#include <shared_mutex>

#include "platform/errors.h"
#include "platform/names/guarded_open.h"
#include "platform/volumes/mount_table.h"
#include "platform/volumes/mounts_of_users.h"
#include "platform/volumes/places_of_disks.h"

namespace zar {
namespace {

std::atomic<int> standing{0};
std::shared_mutex mutex;  // guards the next
std::vector<std::shared_ptr<const Fences::Folder>> all;

constexpr std::string_view opened = "/proc/self/fd/";  // the kernel alone knows what is behind it

std::atomic<int> othersLead{0};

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
    uid_t caller = 0;
    if (text) std::from_chars(text, text + std::string_view(text).size(), caller);
    return caller;
}

// Goes name by name, and looks at each link before it leads anywhere.
class Steps {
public:
    Steps(std::string_view path, LastName last) : rest_(path), last_(last) {}

    PlaceToChange go() {
        begin();
        while (at_.open()) {
            const std::string name = takeName();
            if (name.empty()) return {std::move(at_), "."};
            const bool isLast = rest_.find_first_not_of('/') == rest_.npos;
            Descriptor next = enter(name);
            if (next.open()) {
                if (isLast && name != "..") return {std::move(at_), name};
                at_ = std::move(next);
                continue;
            }
            const int reason = errno;
            const Descriptor other(openat(at_.number(), name.c_str(), O_PATH | O_NOFOLLOW | O_CLOEXEC));
            struct stat facts {};
            const bool isLink = other.open() && fstat(other.number(), &facts) == 0 && S_ISLNK(facts.st_mode);
            if (isLast && !(isLink && last_ == LastName::followed)) return {std::move(at_), name};
            if (!isLink) return fail(reason);
            if (!follow(other)) return fail(errno);
        }
        return {};
    }

private:
    static constexpr int mostLinks = 40;  // as the kernel has it

    static PlaceToChange fail(int reason) {
        errno = reason;
        return {};
    }
    void begin() {
        std::string top = rest_.starts_with('/') ? "/" : ".";
        if (rest_.starts_with(opened)) {
            top = rest_.substr(0, rest_.find('/', opened.size()));
            rest_.erase(0, top.size());
        }
        at_ = Descriptor(open(top.c_str(), O_PATH | O_DIRECTORY | O_CLOEXEC));
    }
    std::string takeName() {
        while (true) {
            rest_.erase(0, std::min(rest_.find_first_not_of('/'), rest_.size()));
            const std::string name = rest_.substr(0, rest_.find('/'));
            rest_.erase(0, name.size());
            if (name != ".") return name;
        }
    }
    Descriptor enter(const std::string& name) const {
        return Descriptor(openat(at_.number(), name.c_str(), O_PATH | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC));
    }
    bool follow(const Descriptor& link) {
        char target[PATH_MAX];
        const ssize_t length = readlinkat(link.number(), "", target, sizeof target);
        if (length < 0) return false;
        const bool mayLead = othersLead.load() > 0 || isTrustedLink(at_, link);
        if (!mayLead || ++links_ > mostLinks) {
            errno = mayLead ? ELOOP : EXDEV;
            return false;
        }
        rest_.insert(0, std::string(target, static_cast<std::size_t>(length)) + '/');
        if (rest_.starts_with('/')) begin();
        return true;
    }

    std::string rest_;
    const LastName last_;
    Descriptor at_;
    int links_ = 0;
};

// It leads to something in its own folder, or further down.
bool staysBelow(const Descriptor& link) {
    char target[PATH_MAX];
    const ssize_t length = readlinkat(link.number(), "", target, sizeof target);
    const std::string_view text(target, static_cast<std::size_t>(std::max<ssize_t>(length, 0)));
    return !text.empty() && text.front() != '/' && text.find("..") == text.npos;
}

bool isLink(const PlaceToChange& place) {
    struct stat facts {};
    return fstatat(place.directory.number(), place.name.c_str(), &facts, AT_SYMLINK_NOFOLLOW) == 0 &&
           S_ISLNK(facts.st_mode);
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
    struct stat facts {
    }, here{}, above{};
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

OthersLinksLead::OthersLinksLead() {
    ++othersLead;
}

OthersLinksLead::~OthersLinksLead() {
    --othersLead;
}

std::string PlaceToChange::path() const {
    return directory.path() + '/' + name;
}

PlaceToChange placeToChange(std::string_view path, LastName last) {
    // Nearly always there is no link, and the kernel finds that out at once.
    const std::size_t slash = path.rfind('/');
    PlaceToChange place{{}, std::string(path.substr(slash + 1))};
    if (!place.name.empty() && place.name != "..") {
        place.directory = openWithoutLinks(slash == path.npos ? "." : std::string(path.substr(0, slash + 1)));
        if (!place.directory.open() && (errno == ENOENT || errno == EACCES)) return place;
        if (place.directory.open() && (last == LastName::asItIs || !isLink(place))) return place;
    }
    PlaceToChange found = Steps(path, last).go();
    struct stat ignored;
    const bool leadsNowhere =
        last == LastName::followed && found.directory.open() &&
        fstatat(found.directory.number(), found.name.c_str(), &ignored, AT_SYMLINK_NOFOLLOW) != 0;
    return leadsNowhere ? Steps(path, LastName::asItIs).go() : std::move(found);
}

Descriptor directoryToChange(std::string_view path, LastName last) {
    const PlaceToChange place = placeToChange(path, last);
    return place.directory.open() ? Descriptor(openat(place.directory.number(), place.name.c_str(),
                                                      O_PATH | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC))
                                  : Descriptor();
}

int openToCopy(const char* path, int flags) {
    int top = AT_FDCWD;
    const char* name = path;
    if (std::string_view(path).starts_with(opened)) {
        const std::string_view rest = path + opened.size();
        name = std::from_chars(rest.data(), rest.data() + rest.size(), top).ptr;
        while (*name == '/') ++name;
        if (*name == 0) name = ".";
    }
    flags |= O_NOFOLLOW;
    // Where no mount is on the way, no program of a user is asked.
    Descriptor file;
    if (top != AT_FDCWD) file = openGuarded(top, name, flags, RESOLVE_NO_SYMLINKS | RESOLVE_NO_XDEV);
    if (file.open() || (top != AT_FDCWD && errno != EXDEV && errno != ELOOP)) return file.release();
    if (!(flags & O_DIRECTORY) && areSomeLeftToUsers() && isLeftToUser(AT_FDCWD, path)) {
        const PlaceToChange place = placeToChange(path, LastName::asItIs);
        const Descriptor folder = withoutMounts(place.directory.number());
        return openat(folder.number(), place.name.c_str(), flags);
    }
    file = openGuarded(top, name, flags, RESOLVE_NO_SYMLINKS);
    if (file.open() || errno != ELOOP) return file.release();
    // The name itself may be a link, or a trusted one is on the way.
    const PlaceToChange place = placeToChange(path, LastName::asItIs);
    return place.directory.open() ? openat(place.directory.number(), place.name.c_str(), flags) : -1;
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
        const PlaceToChange place = placeToChange(*one, LastName::asItIs);
        if (!place.directory.open()) return whyNotReached();
        if (mkdirat(place.directory.number(), place.name.c_str(), 0777) != 0 && errno != EEXIST)
            return errorFromErrno(errno);
    }
    if (!missing.empty()) outermost = missing.back();
    return 0;
}

Descriptor openWithoutLinks(const std::string& directory) {
    return openGuarded(AT_FDCWD, directory, O_PATH | O_DIRECTORY, RESOLVE_NO_SYMLINKS);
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

std::optional<PlaceToChange> placeInFence(std::string_view path) {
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
        return PlaceToChange{};
    }
    path.remove_prefix(std::min(fence->path.size() + 1, path.size()));
    const std::size_t slash = path.rfind('/');
    const std::string folder(slash == path.npos ? "." : path.substr(0, slash));
    return PlaceToChange{openGuarded(fence->top.number(), folder, O_PATH | O_DIRECTORY, RESOLVE_BENEATH),
                         path.empty() ? "." : std::string(path.substr(slash + 1))};
}

}  // namespace zar
