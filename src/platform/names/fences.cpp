#include "platform/names/fences.h"

#include <fcntl.h>
#include <limits.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <cstdlib>
#include <mutex>
#include <shared_mutex>

#include "platform/errors.h"
#include "platform/names/guarded_open.h"
#include "platform/names/others_around.h"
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

uid_t ownerOfRoot() {
    struct stat root {};
    return stat("/", &root) == 0 ? root.st_uid : 0;
}

// Who called root by "sudo"; root himself when nobody did.
uid_t callerOfRoot() {
    const char* const text = std::getenv("SUDO_UID");
    return text ? leadingNumber<uid_t>(text) : 0;
}

std::string targetOf(const Descriptor& link) {
    char target[PATH_MAX];
    const ssize_t length = readlinkat(link.number(), "", target, sizeof target);
    return {target, static_cast<std::size_t>(std::max<ssize_t>(length, 0))};
}

// It leads to something in its own folder, or further down.
bool staysBelow(const Descriptor& link) {
    const std::string text = targetOf(link);
    return !text.empty() && text.front() != '/' && text.find("..") == text.npos;
}

bool leadsToFileOf(uid_t user, const Descriptor& folder, const Descriptor& link) {
    struct stat facts {};
    return fstatat(folder.number(), targetOf(link).c_str(), &facts, 0) == 0 && facts.st_uid == user;
}

}  // namespace

bool isTrusted(uid_t user) {
    static const uid_t ofMachine = ownerOfRoot();  // who has no number in a namespace of its own
    const uid_t self = geteuid();
    return user == 0 || user == self || user == ofMachine || (self == 0 && user == callerOfRoot());
}

bool isTrustedLink(const Descriptor& folder, const Descriptor& link) {
    struct stat facts = {}, here = {};
    if (statOwned(link.number(), facts) != 0 || !isTrusted(facts.st_uid)) return false;
    // Where others may write they also move links to, whoever has made those.
    if (geteuid() != 0)
        return statOwned(folder.number(), here) == 0 && isTrusted(here.st_uid) &&
               !othersMayWrite(folder.number(), here);
    // On a stick it is root's because somebody has made it so, on his own computer.
    if (!staysBelow(link) && isOnPassingDisk(folder)) return false;
    const OthersAround others = othersAround(folder.number());
    if (others.mayExchange()) return false;
    // Who may have root run this program need not be allowed to do more.
    const uid_t caller = callerOfRoot();
    const bool isCallers =
        facts.st_uid == caller || std::ranges::find(others.owners, caller) != others.owners.end();
    return caller == 0 || !isCallers || leadsToFileOf(caller, folder, link);
}

static bool mayLead(const Descriptor& folder, const Descriptor& link) {
    return OthersLinksLead::stands() || isTrustedLink(folder, link);
}

// Nearly always there is no link, and the kernel finds that out at once.
static Descriptor openByTrustedLinks(int from, const std::string& path, std::uint64_t resolve) {
    Descriptor folder = openGuarded(from, path, O_PATH | O_DIRECTORY, RESOLVE_NO_SYMLINKS | resolve);
    if (folder.open() || errno == ENOENT || errno == EACCES) return folder;
    return openFolderByLinks(from, path, mayLead, resolve);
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
        Descriptor folder = openByTrustedLinks(from, above, 0);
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
    if (path.starts_with(opened)) return std::nullopt;  // no fence has it, also where "/" is one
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
    return openByTrustedLinks(fence->top.number(), folder, RESOLVE_BENEATH);
}

}  // namespace zar
