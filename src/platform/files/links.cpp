/*
 * Makes hard links, and tells where paths lead once symbolic links are followed. Windows paths
 * become Linux ones through LinuxPath, and results go back through pathMap(). For most questions a
 * folder is opened first and its path then read from the descriptor, so that the answer is about
 * the folder held and not about a name that may change. Whether one folder lies in another is told
 * by these paths, or else by device and inode on the way up.
 */
#include "platform/files/links.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <filesystem>
#include <string>
#include <utility>
#include <vector>

#include "platform/files/descriptor.h"
#include "platform/files/folder.h"
#include "platform/files/object_ref.h"
#include "platform/names/fences.h"
#include "platform/names/name_errors.h"
#include "platform/names/path_map.h"
#include "platform/text/parts.h"

using namespace zar;

BOOL CreateHardLinkW(const WCHAR* newName, const WCHAR* existing, const SECURITY_ATTRIBUTES*) {
    const LinuxPath made(newName, Folder::Links::refuse), old(existing, Folder::Links::refuse);
    if (made.error() || old.error()) return failWith(made.error() ? made.error() : old.error());
    // Without flags a symbolic link is not followed: the link itself gets the second name.
    if (linkat(AT_FDCWD, old.c_str(), AT_FDCWD, made.c_str(), 0) == 0) return TRUE;
    struct stat ignored;
    if (errno == EXDEV) return failWith(ERROR_ACCESS_DENIED);
    // ENOENT doesn't say which of the two is missing. When the old file is there, it must be the
    // way to the new name.
    if (errno == ENOENT) return failWith(nameError(lstat(old.c_str(), &ignored) == 0 ? made : old, ENOENT));
    return failWith(errorFromErrno(errno));
}

namespace zar {
namespace {

Descriptor openDirectory(const char* path, int from = AT_FDCWD) {
    // O_PATH asks for no right to read the folder, and is enough for fstat and for opening ".."
    // from it.
    Descriptor opened(openat(from, path, O_PATH | O_DIRECTORY | O_CLOEXEC));
    if (!opened.open()) SetLastError(errorFromErrno(errno));
    return opened;
}

// Whether a directory is the other one or lies in it, whatever names lead there.
bool isWithin(Descriptor directory, const Descriptor& top) {
    // The kernel's names tell at once what going up folder by folder would find out.
    const std::string real = ObjectRef(directory.number(), true).currentPath(),
                      folder = ObjectRef(top.number(), true).currentPath();
    // The slash keeps "/data/store2" from counting as part of "/data/store". No match proves
    // nothing yet: the same folder, the root as top, or one mounted in two places is left to the
    // comparison below.
    if (!folder.empty() && real.starts_with(folder + '/')) return true;
    struct stat wanted, here, above;
    if (fstat(top.number(), &wanted) != 0 || fstat(directory.number(), &here) != 0) return false;
    const auto same = [](const struct stat& a, const struct stat& b) {
        // Inode numbers are unique only on one disk, so the device has to match too.
        return a.st_dev == b.st_dev && a.st_ino == b.st_ino;
    };
    while (!same(here, wanted)) {
        directory = openDirectory("..", directory.number());
        // The root is its own parent. Getting the same folder again means that the top was not on
        // the way.
        if (!directory.open() || fstat(directory.number(), &above) != 0 || same(above, here)) return false;
        here = above;
    }
    return true;
}

// What a link names isn't there as yet, and its text tells whether that will be in the directory. Behind a
// name ".." may lead anywhere.
bool saysWithin(const std::filesystem::path& link, const Descriptor& top) {
    std::error_code failed;
    const std::filesystem::path text = std::filesystem::read_symlink(link, failed);
    const Descriptor holder = openDirectory(link.parent_path().c_str());
    if (failed || !holder.open()) return false;
    bool isBehindName = false;
    for (const std::filesystem::path& part : text) {
        // "../new/data" can be worked out from the text, but "new/../data" cannot, since "new" may
        // itself be a link.
        if (part == ".." && isBehindName) return false;
        isBehindName |= part != ".." && part != ".";
    }
    const std::filesystem::path from = ObjectRef(holder.number(), true).currentPath();
    std::string folder = ObjectRef(top.number(), true).currentPath();
    if (from.empty() || folder.empty()) return false;
    if (folder != "/") folder += '/';
    // A relative text starts at the folder that holds the link, an absolute one replaces it. In
    // "/data/store/links" the text "../new" gives "/data/store/new", which lies in "/data/store".
    return (from / text).lexically_normal().native().starts_with(folder);
}

}  // namespace

bool liesIn(const Folder& folder, const Folder& top) {
    // isWithin uses up its first descriptor while it climbs, so both folders are opened anew and
    // the callers' own stay as they are.
    return isWithin(openDirectory(".", folder.number()), openDirectory(".", top.number()));
}

bool leadsOut(std::u16string_view base, std::u16string_view link) {
    const LinuxPath path(link), top(base);
    struct stat facts;
    // Looks at the link itself, for its owner counts here, not that of its target.
    if (!path.error() && lstat(path.c_str(), &facts) == 0 && !isTrusted(facts.st_uid)) return false;
    Descriptor folder = path.error() ? Descriptor() : openDirectory(path.c_str());
    const int reason = folder.open() ? 0 : errno;
    // A link to something that is no folder doesn't lead out, but a path that can't be used at all
    // counts as if it did.
    if (path.error() || reason == ENOTDIR) return path.error() != 0;
    const Descriptor around = top.error() ? Descriptor() : openDirectory(top.c_str());
    if (!around.open()) return true;
    // A folder that opens is compared directly. If it is missing, the text of the link decides;
    // for other reasons, such as no right to go there, the answer is the cautious one, that it
    // leads out.
    return folder.open() ? !isWithin(std::move(folder), around)
                         : reason != ENOENT || !saysWithin(path.view(), around);
}

std::optional<std::u16string> realPathOf(std::u16string_view path) {
    const LinuxPath typed(path);
    if (typed.error() || typed.isShortened()) return std::nullopt;
    std::error_code failed;
    // Works for a path whose end is missing: links are resolved in the part that exists, and the
    // rest is added in normal form.
    const std::filesystem::path real = std::filesystem::weakly_canonical(typed.view(), failed);
    std::u16string found = failed ? std::u16string() : pathMap().toWindows(real.native());
    return found.empty() ? std::nullopt : std::optional(std::move(found));
}

std::u16string followLinks(std::u16string_view path) {
    return realPathOf(path).value_or(std::u16string(path));
}

// Fences of others who are at work don't matter: it is only looked.
std::optional<std::u16string> trustedPathOf(std::u16string_view path) {
    // Only paths with a drive, such as "C:\a\b", are handled; the names are what follows the
    // colon.
    const Volume* const volume = path.size() > 1 && path[1] == u':' ? pathMap().drive(path[0]) : nullptr;
    if (!volume) return std::nullopt;
    std::vector<std::string> names;
    for (const std::u16string_view name : namesOfPath(path.substr(2), u'\\'))
        if (!appendLinuxName(names.emplace_back(), name)) return std::nullopt;
    std::string missing;
    // Tries the whole path, then goes up by one name as long as something is missing. If of
    // "C:\a\b\c" only "a" is there, `missing` grows from "/c" to "/b/c" and is put behind the real
    // path of "a".
    for (;; names.pop_back()) {
        std::string way = volume->directory;
        for (const std::string& name : names) way += '/' + name;
        const LinuxPath there(way.empty() ? "/" : way, Folder::Links::trusted);
        if (!there.error()) {
            const std::string folder = ObjectRef(there.folder(), true).currentPath(), name = there.name();
            std::u16string found =
                folder.empty() ? u""
                               : pathMap().toWindows(folder + (name == "." ? "" : '/' + name) + missing);
            return found.empty() ? std::nullopt : std::optional(std::move(found));
        }
        // Other errors end the search. Going on above them would hide that the way is barred, and
        // return a path as if it had been followed.
        const bool isMissing = there.error() == ERROR_FILE_NOT_FOUND || there.error() == ERROR_PATH_NOT_FOUND;
        if (!isMissing || names.empty()) return std::nullopt;
        // Must come before the loop's pop_back, which drops this name. Putting it in front keeps
        // the order.
        missing.insert(0, '/' + names.back());
    }
}

// Inside a fence none does, whoever has made it.
static bool mayLinksLeadOn(std::u16string_view path) {
    return !LinuxPath(path).isShortened();
}

std::u16string followTrustedLinks(std::u16string_view path) {
    // A descriptor that is not open stands for every reason not to follow, and the path then comes
    // back as it was given.
    const Descriptor folder =
        mayLinksLeadOn(path) ? LinuxPath(path, Folder::Links::trusted).openFolder() : Descriptor();
    // What was looked at is what counts, whatever the names lead to by now.
    const std::string real = folder.open() ? ObjectRef(folder.number(), true).currentPath() : "";
    std::u16string found = real.empty() ? std::u16string() : pathMap().toWindows(real);
    return found.empty() ? std::u16string(path) : found;
}

std::u16string fileToReplace(std::u16string_view path) {
    const LinuxPath place(path, Folder::Links::trusted);
    // Only the folder is looked up by its descriptor. The name is put behind it as LinuxPath gives
    // it, without opening the file.
    const std::string folder =
        place.isHeld() && mayLinksLeadOn(path) ? ObjectRef(place.folder(), true).currentPath() : "";
    std::u16string found =
        folder.empty() ? std::u16string() : pathMap().toWindows(folder + '/' + place.name());
    return found.empty() ? std::u16string(path) : found;
}

}  // namespace zar
