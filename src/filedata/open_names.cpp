/*
 * Turns the name in a record into one that goes through the folder the record holds open, and
 * opens folders in the same way. Both functions compare the path in its long form with that of the
 * held folder: it must be this folder or an entry directly in it. Anything else falls back to the
 * full name, or to no folder at all.
 */
#include "filedata/open_names.h"

#include "base/files/long_path.h"
#include "base/win32_rc.h"
#include "localdb/codes.h"
#include "object/file_names.h"
#include "platform/errors.h"
#include "system/codes.h"
#include "system/paths/path_parsing.h"

namespace zar {
namespace {

// As Folder::path() has it.
std::u16string pathOf(const fileSpec_t& spec) {
    std::u16string path = w32AddLongPathPrefix(fmGetPathName(spec) + spec.space->dirDelimiter);
    // A root would otherwise keep its backslash and not match the path of the held folder.
    path.resize(path.find_last_not_of(u'\\') + 1);
    return path;
}

}  // namespace

std::u16string fioOpenName(fileSpec_t& spec) {
    std::u16string name = fmGetFullName(spec);
    if (!spec.folder) return name;
    const std::u16string whole = w32AddLongPathPrefix(name), &folder = spec.folder->path();
    const std::size_t end = whole.rfind(u'\\');
    // The last backslash must stand just where the folder's path ends. For a folder "C:\data" that
    // takes "C:\data\a" and leaves out both "C:\data\sub\a" and "C:\database\a".
    const bool isIn = end == folder.size() && whole.starts_with(folder);
    if (!isIn && whole != folder) return name;
    const std::u16string own = isIn ? whole.substr(end + 1) : std::u16string();
    // The record takes over the opened folder, because the returned name depends on it. If it
    // cannot be had, the name comes from the folder already there.
    if (FolderPtr open = Folder::opened(spec.folder)) spec.folder = std::move(open);
    return spec.folder->nameOf(own);
}

FolderPtr fioOpenFolder(fileSpec_t spec, const Folder::Identity& seen, DWORD& error) {
    error = 0;
    fmResolveVolume(spec);
    if (!spec.folder) return nullptr;
    const std::u16string path = pathOf(spec), &above = spec.folder->path();
    const std::size_t end = path.rfind(u'\\');
    const bool isIn = end == above.size() && path.starts_with(above);
    // Null while error is still 0: the caller can tell that nothing open leads there from an
    // attempt that failed.
    if (!isIn && path != above) return nullptr;
    const FolderPtr open = Folder::opened(spec.folder);
    if (!open) error = ERROR_FILE_INVALID;
    // The identity in seen matters for the step into an entry; the held folder itself is returned
    // as it is.
    return open && isIn ? open->enter(std::u16string_view(path).substr(end + 1), seen, error) : open;
}

Rc fioWhyNotOpened(DWORD error) {
    switch (error) {
        case ERROR_PATH_NOT_FOUND:
        case ERROR_FILE_NOT_FOUND:
            return rc::pathNotFound;
        case ERROR_DIRECTORY:
            return rc::accessDenied;
        case ERROR_DECRYPTION_FAILED:
            return rc::folderLocked;
        case ERROR_NOT_READY:
            return rc::notMounted;
        case ERROR_FILE_INVALID:
            return rc::folderReplaced;
        default:
            break;
    }
    const Rc rc = TransWin32Err(error);
    // Other codes become readFailed, so callers have a short list of results to handle.
    for (const Rc known : {rc::accessDenied, rc::nameTooLong, rc::nameInvalid, rc::fileSystemUnusable,
                           rc::noMemory, rc::fileInUse})
        if (rc == known) return rc;
    return rc::readFailed;
}

}  // namespace zar
