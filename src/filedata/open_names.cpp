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
    path.resize(path.find_last_not_of(u'\\') + 1);
    return path;
}

}  // namespace

std::u16string fioOpenName(const fileSpec_t& spec) {
    std::u16string name = fmGetFullName(spec);
    if (!spec.folder) return name;
    const std::u16string whole = w32AddLongPathPrefix(name), &folder = spec.folder->path();
    if (whole == folder) return spec.folder->nameOf();
    const std::size_t end = whole.rfind(u'\\');
    const bool isIn = end == folder.size() && whole.starts_with(folder);
    return isIn ? spec.folder->nameOf(std::u16string_view(whole).substr(end + 1)) : name;
}

const Folder* fioHeldFolder(const fileSpec_t& spec) {
    return spec.folder && pathOf(spec) == spec.folder->path() ? spec.folder.get() : nullptr;
}

FolderPtr fioOpenFolder(fileSpec_t spec, const Folder::Identity& seen, DWORD& error) {
    error = 0;
    fmResolveVolume(spec);
    const std::u16string path = pathOf(spec);
    if (spec.folder && path == spec.folder->path()) return spec.folder;
    const std::size_t end = path.rfind(u'\\');
    if (spec.folder && end == spec.folder->path().size() && path.starts_with(spec.folder->path()))
        return spec.folder->enter(std::u16string_view(path).substr(end + 1), seen, error);
    return nullptr;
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
    for (const Rc known : {rc::accessDenied, rc::nameTooLong, rc::nameInvalid, rc::fileSystemUnusable,
                           rc::noMemory, rc::fileInUse})
        if (rc == known) return rc;
    return rc::readFailed;
}

}  // namespace zar
