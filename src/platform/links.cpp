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
    if (linkat(AT_FDCWD, old.c_str(), AT_FDCWD, made.c_str(), 0) == 0) return TRUE;
    struct stat ignored;
    if (errno == EXDEV) return failWith(ERROR_ACCESS_DENIED);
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
    std::erase(found, path.view());
    found.emplace_back(path.view());

    std::vector<std::u16string> names;
    for (const std::string& other : found) {
        struct stat now;
        const bool same =
            &other == &found.back() ||
            (lstat(other.c_str(), &now) == 0 && now.st_dev == facts.st_dev && now.st_ino == facts.st_ino);
        std::u16string below = same ? belowVolume(path.volume(), other) : std::u16string();
        if (!below.empty()) names.push_back(std::move(below));
    }
    std::sort(names.begin(), names.end());
    names.erase(std::unique(names.begin(), names.end()), names.end());
    auto search = std::make_shared<LinkNames>(std::move(names));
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

// Whether a path is the directory or lies in it; both without links.
bool isWithin(std::string_view path, std::string_view directory) {
    if (directory == "/") return true;
    return path.starts_with(directory) && (path.size() == directory.size() || path[directory.size()] == '/');
}

}  // namespace

bool staysBelow(std::u16string_view base, std::u16string_view path) {
    const LinuxPath top(base), below(path);
    if (top.error() || below.error()) return false;
    const std::string_view directory = top.view() == "/" ? std::string_view() : top.view();
    if (!below.view().starts_with(directory) || below.view().size() <= directory.size() ||
        below.view()[directory.size()] != '/')
        return false;
    if (directory.empty()) return true;  // nothing leads out of the root

    char real[PATH_MAX], found[PATH_MAX];
    if (!realpath(top.c_str(), real)) return errno == ENOENT;  // nothing is there yet that could lead away
    // Directories that are missing will be made; the deepest one that exists decides.
    std::string parent(below.view());
    while (true) {
        parent.resize(parent.rfind('/'));
        if (parent.size() <= directory.size()) return true;
        if (realpath(parent.c_str(), found)) return isWithin(found, real);
        struct stat link;
        if (errno != ENOENT || lstat(parent.c_str(), &link) == 0) return false;
    }
}

std::u16string followLinks(std::u16string_view path) {
    const LinuxPath typed(path);
    if (typed.error() || typed.isShortened()) return std::u16string(path);
    std::error_code failed;
    const std::filesystem::path real = std::filesystem::weakly_canonical(typed.view(), failed);
    std::u16string found = failed ? std::u16string() : pathMap().toWindows(real.native());
    return found.empty() ? std::u16string(path) : found;
}

}  // namespace zar
