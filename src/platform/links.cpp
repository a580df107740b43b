/*
 * Makes hard links, lists the names of a file, and finds out where paths lead through symbolic
 * links. FindFirstFileNameW collects and checks the whole list at once and puts it into a
 * LinkNames object; FindNextFileNameW takes one name after the other from it by its handle.
 * staysBelow opens the deepest directory of a path that exists and climbs from there towards the
 * base, while followLinks resolves the path and turns it back into a Windows name.
 */
#include "platform/links.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <climits>
#include <cstdlib>
#include <filesystem>
#include <vector>

#include "platform/descriptor.h"
#include "platform/link_index.h"
#include "platform/machine.h"
#include "platform/name_errors.h"

using namespace zar;

namespace {

class LinkNames : public KernelObject {
public:
    explicit LinkNames(std::vector<std::u16string> names) : names_(std::move(names)) {}

    bool next(DWORD* length, WCHAR* out) {
        if (taken_ == names_.size()) return failWith(ERROR_HANDLE_EOF);
        const std::u16string& name = names_[taken_];
        const DWORD room = *length;
        *length = static_cast<DWORD>(name.size() + 1);
        // The need is told but the name isn't taken, so another call with more room gets the same
        // one. "\a\b" needs 5 with its terminator.
        if (room < *length) return failWith(ERROR_MORE_DATA);
        name.copy(out, name.size());
        out[name.size()] = 0;
        ++taken_;
        return true;
    }

private:
    std::vector<std::u16string> names_;
    std::size_t taken_ = 0;
};

// "\a\b" for a file below the volume's directory; empty for one elsewhere.
std::u16string belowVolume(const Volume* volume, std::string_view path) {
    const std::string_view directory = volume ? volume->directory : std::string_view();
    // The slash must follow at once: below /mnt/c, /mnt/c/a becomes \a, but /mnt/cd/a is
    // elsewhere.
    if (!path.starts_with(directory) || path.size() <= directory.size() || path[directory.size()] != '/')
        return {};
    std::u16string out;
    for (path.remove_prefix(directory.size() + 1); !path.empty();) {
        const std::size_t end = std::min(path.find('/'), path.size());
        out += u'\\';
        appendWindowsName(out, path.substr(0, end));
        path.remove_prefix(std::min(end + 1, path.size()));
    }
    return out;
}

}  // namespace

BOOL CreateHardLinkW(const WCHAR* newName, const WCHAR* existing, const SECURITY_ATTRIBUTES*) {
    const LinuxPath made(newName), old(existing);
    if (made.error() || old.error()) return failWith(made.error() ? made.error() : old.error());
    // Without AT_SYMLINK_FOLLOW a symbolic link gets the second name itself, not its target.
    if (linkat(AT_FDCWD, old.c_str(), AT_FDCWD, made.c_str(), 0) == 0) return TRUE;
    struct stat ignored;
    if (errno == EXDEV) return failWith(ERROR_ACCESS_DENIED);
    // ENOENT does not tell which name it means. When the old one is there, the trouble lies with
    // the new one. lstat may change errno, so the number is given anew.
    if (errno == ENOENT) return failWith(nameError(lstat(old.c_str(), &ignored) == 0 ? made : old, ENOENT));
    return failWith(errorFromErrno(errno));
}

HANDLE FindFirstFileNameW(const WCHAR* name, DWORD, DWORD* length, WCHAR* linkName) {
    const LinuxPath path(name);
    struct stat facts;
    const DWORD error = path.error()                  ? path.error()
                        : lstat(path.c_str(), &facts) ? nameError(path, errno)
                                                      : 0;
    if (error) {
        SetLastError(error);
        return INVALID_HANDLE_VALUE;
    }
    std::vector<std::string> found;
    Machine* machine = current<Machine>();
    if (machine && facts.st_nlink > 1) found = machine->links().namesOf(facts.st_dev, facts.st_ino);
    // The given name goes to the end, once. There it needs no check, since lstat has just read its
    // facts.
    std::erase(found, path.view());
    found.emplace_back(path.view());

    std::vector<std::u16string> names;
    for (const std::string& other : found) {
        struct stat now;
        // What the index knows may be out of date, so another name counts if it still leads to the
        // same device and inode.
        const bool same =
            &other == &found.back() ||
            (lstat(other.c_str(), &now) == 0 && now.st_dev == facts.st_dev && now.st_ino == facts.st_ino);
        std::u16string below = same ? belowVolume(path.volume(), other) : std::u16string();
        if (!below.empty()) names.push_back(std::move(below));
    }
    std::sort(names.begin(), names.end());
    names.erase(std::unique(names.begin(), names.end()), names.end());
    auto search = std::make_shared<LinkNames>(std::move(names));
    // No handle is opened when the first name does not fit, so a caller with too little room
    // starts over with this function.
    if (!search->next(length, linkName)) return INVALID_HANDLE_VALUE;
    const HANDLE handle = openHandle(std::move(search));
    return handle ? handle : INVALID_HANDLE_VALUE;
}

BOOL FindNextFileNameW(HANDLE handle, DWORD* length, WCHAR* linkName) {
    auto* search = objectOf<LinkNames>(handle);
    return search && search->next(length, linkName);
}

namespace zar {
namespace {

Descriptor openDirectory(const char* path, int from = AT_FDCWD) {
    return Descriptor(openat(from, path, O_PATH | O_DIRECTORY | O_CLOEXEC));
}

// Whether a directory is the other one or lies in it, whatever names lead there.
bool isWithin(Descriptor directory, const Descriptor& top) {
    struct stat wanted, here, above;
    if (fstat(top.number(), &wanted) != 0 || fstat(directory.number(), &here) != 0) return false;
    const auto same = [](const struct stat& a, const struct stat& b) {
        return a.st_dev == b.st_dev && a.st_ino == b.st_ino;
    };
    // Climbs by ".." from the real directory. At the root, ".." is the root itself, which ends the
    // walk without the wanted directory having been met.
    while (!same(here, wanted)) {
        directory = openDirectory("..", directory.number());
        if (!directory.open() || fstat(directory.number(), &above) != 0 || same(above, here)) return false;
        here = above;
    }
    return true;
}

// The name of a path that lies below the directory; nothing for another one.
std::u16string_view nameBelow(std::u16string_view base, std::u16string_view path) {
    while (base.ends_with(u'\\')) base.remove_suffix(1);
    const bool below = path.size() > base.size() + 1 && path.starts_with(base) && path[base.size()] == u'\\';
    return below ? path.substr(base.size() + 1) : std::u16string_view();
}

}  // namespace

bool staysBelow(std::u16string_view base, std::u16string_view path) {
    const LinuxPath top(base);
    if (top.error()) return false;
    const std::u16string_view name = nameBelow(base, path);
    if (name.empty()) return false;
    if (top.view() == "/") return true;  // nothing leads out of the root
    const Descriptor directory = openDirectory(top.c_str());
    if (!directory.open()) return errno == ENOENT;  // nothing is there yet that could lead away
    // Directories that are missing will be made; the deepest one that exists decides.
    const std::size_t baseEnd = path.size() - name.size();
    // For C:\d\a\b\f with base C:\d this tries C:\d\a\b and then C:\d\a; baseEnd is 5, so the
    // backslash at 4 ends it.
    for (std::size_t end = path.rfind(u'\\'); end >= baseEnd; end = path.rfind(u'\\', end - 1)) {
        const LinuxPath parent(path.substr(0, end));
        if (parent.error() == ERROR_PATH_NOT_FOUND) continue;
        if (parent.error()) return false;
        // Links are followed here, so isWithin judges the place where files would really land.
        if (Descriptor found = openDirectory(parent.c_str()); found.open())
            return isWithin(std::move(found), directory);
        struct stat link;
        // A name that exists but can't be opened as a directory, such as a link to nothing, is
        // refused, since it could lead elsewhere later.
        if (errno != ENOENT || lstat(parent.c_str(), &link) == 0) return false;
    }
    return true;
}

std::u16string followLinks(std::u16string_view path) {
    const LinuxPath typed(path);
    if (typed.error() || typed.isShortened()) return std::u16string(path);
    std::error_code failed;
    // The part that exists is resolved and the rest is appended to it. If that fails, or the
    // result has no Windows name, the path comes back unchanged.
    const std::filesystem::path real = std::filesystem::weakly_canonical(typed.view(), failed);
    std::u16string found = failed ? std::u16string() : pathMap().toWindows(real.native());
    return found.empty() ? std::u16string(path) : found;
}

}  // namespace zar
