/*
 * Removes single files, the matching files of a directory, empty directories and whole trees.
 * Every function first checks whether there is anything to remove and answers success if not; an
 * object that vanishes in between counts as removed too. psFileRemove() and psFileRemoveDir() do
 * the work, and psFileRemoveDirEx() applies them to each entry of a tree walk, contents before
 * their directory.
 */
#include "system/paths/file_removal.h"

#include <chrono>

#include "base/files/files.h"
#include "base/files/long_path.h"
#include "base/threads/threads.h"
#include "base/trace/trace.h"
#include "base/win32_rc.h"
#include "platform/errors.h"
#include "platform/files/links.h"
#include "system/codes.h"
#include "system/paths/directory_listing.h"
#include "system/paths/tree_walk.h"

namespace zar {
namespace {

using namespace std::chrono_literals;

constexpr auto patience = 1s;
constexpr auto pause = 50ms;

// Attributes are cleared only after access was denied, and then deletion is tried once more. If
// clearing them fails, its own error goes to `ignored`, and the caller still sees the denial.
bool removeObject(std::u16string_view file, DWORD& error) {
    if (uc_DeleteFile(file, error)) return true;
    if (error != ERROR_ACCESS_DENIED) return false;
    DWORD ignored = 0;
    return uc_SetFileAttributes(file, FILE_ATTRIBUTE_NORMAL, ignored) && uc_DeleteFile(file, error);
}

}  // namespace

Rc psFileRemove(std::u16string_view file, std::uint64_t* size) {
    if (size) *size = 0;
    if (file.empty() || !psFileExists(file)) return {};
    WIN32_FILE_ATTRIBUTE_DATA facts;
    // Read before the deletion, because afterwards there is no size to ask for.
    DWORD error = uc_GetFileAttributesEx(file, facts);
    if (error == ERROR_SUCCESS && removeObject(file, error)) {
        // Widened before the shift, since shifting a 32-bit value by 32 is undefined. A high part
        // of 1 and a low part of 5 make 4294967301.
        if (size) *size = std::uint64_t{facts.nFileSizeHigh} << 32 | facts.nFileSizeLow;
        return {};
    }
    if (error == ERROR_FILE_NOT_FOUND || error == ERROR_PATH_NOT_FOUND) return {};
    return TransWin32RC(error, formatText(u"psFileRemove: %s", file));
}

Rc psFileRemoveEx(std::u16string_view directory, std::u16string_view pattern) {
    if (!psFileExists(directory)) return {};
    std::vector<FoundEntry> files;
    // The listing doesn't enter a directory that is itself a link, so the link is resolved first.
    const Rc rc = psFileEnumEntries(files, followTrustedLinks(directory), pattern, Subdirectories::no,
                                    EntryKinds::files);
    // An empty listing fails like an unreadable one; only the user's abort keeps its own code.
    if (rc.failed() || files.empty()) return rc == rc::abortedByUser ? rc : rc::ioFailure;
    for (const FoundEntry& file : files) (void)psFileRemove(file.path);  // what stays is no failure
    return {};
}

Rc psFileRemoveDir(std::u16string_view directory) {
    if (!psFileExists(directory)) return {};
    // The deadline is set once for all tries. It is looked at after a failed try, so there is at
    // least one, and with pauses of 50 ms about twenty fit in. A delay that fails ends the waiting
    // early.
    const auto end = std::chrono::steady_clock::now() + patience;
    DWORD error = 0;
    while (!uc_RemoveDirectory(directory, error)) {
        if (error == ERROR_FILE_NOT_FOUND || error == ERROR_PATH_NOT_FOUND) return {};
        if (std::chrono::steady_clock::now() < end && psThreadDelay(pause).ok()) continue;
        ZAR_TRACE(TR_ERROR, "psFileRemoveDir: '%s', error %u\n", directory, error);
        return error == ERROR_ACCESS_DENIED ? rc::accessDenied : rc::ioFailure;
    }
    return {};
}

Rc psFileRemoveDirEx(std::u16string_view directory) {
    // Asked before the walk, so that a link given as the root is removed itself and nothing behind
    // it is touched.
    if (psFileIsLink(directory)) return psFileRemove(directory);
    if (!psFileExists(directory)) return {};
    // RemoveDirectory takes only empty directories, hence the contents first; the root follows
    // after the walk.
    constexpr TreePolicy inside{.links = TreePolicy::Links::never, .order = TreePolicy::Order::contentsFirst};
    const Rc rc = walkTree(directory, inside, [](const TreeEntry& entry) {
        return entry.isDirectory ? psFileRemoveDir(entry.path) : psFileRemove(entry.path);
    });
    if (rc.failed()) return rc == rc::notOpened ? rc::ioFailure : rc;
    return psFileRemoveDir(directory);
}

}  // namespace zar
