#include "filedata/object_access.h"

#include "base/codes.h"
#include "base/files/files.h"
#include "base/files/long_path.h"
#include "base/trace/trace.h"
#include "base/win32_rc.h"
#include "filedata/codes.h"
#include "filedata/object_names.h"
#include "object/file_names.h"
#include "platform/files/directory_reader.h"
#include "platform/files/files.h"
#include "platform/volumes/volumes.h"
#include "system/codes.h"
#include "system/paths/path_parsing.h"

namespace zar {
namespace {

constexpr DWORD shareAll = FILE_SHARE_READ | FILE_SHARE_WRITE | FILE_SHARE_DELETE;

bool isMissing(DWORD error) {
    return error == ERROR_FILE_NOT_FOUND || error == ERROR_PATH_NOT_FOUND;
}

Rc translate(DWORD error, std::u16string_view caller) {
    if (error == ERROR_USER_MAPPED_FILE) error = ERROR_SHARING_VIOLATION;
    return error == ERROR_NOT_READY ? rc::notMounted : TransWin32RC(error, caller);
}

// Opens it as somebody who writes would; its content stays.
Rc tryToWrite(const std::u16string& name) {
    DWORD error = 0;
    const FileHandle file(uc_OpenObject(name, GENERIC_READ | GENERIC_WRITE, error, 0));
    return error ? translate(error, u"fioCheckObjAccess(): CreateFile") : Rc();
}

}  // namespace

bool fioFileExists(std::u16string_view name, DWORD* error) {
    DWORD reason = 0;
    uc_GetFileAttributes(name, reason);
    const bool exists =
        reason == ERROR_SUCCESS || reason == ERROR_ACCESS_DENIED || reason == ERROR_SHARING_VIOLATION;
    if (error) *error = isMissing(reason) ? ERROR_SUCCESS : reason;
    return exists;
}

bool leadsToDirectory(std::u16string_view name, std::uint32_t fileAttributes) {
    if (!(fileAttributes & FILE_ATTRIBUTE_REPARSE_POINT)) return fileAttributes & FILE_ATTRIBUTE_DIRECTORY;
    DWORD error = 0;
    const FileHandle target(uc_CreateFile(name, FILE_READ_ATTRIBUTES, shareAll, OPEN_EXISTING,
                                          FILE_FLAG_BACKUP_SEMANTICS, error));
    BY_HANDLE_FILE_INFORMATION facts;
    return !error && GetFileInformationByHandle(target.get(), &facts) &&
           (facts.dwFileAttributes & FILE_ATTRIBUTE_DIRECTORY);
}

Rc fioCheckObjAccess(std::u16string_view name, FileAccess access) {
    if (access == FileAccess::exist || access == FileAccess::execute) {
        DWORD error = 0;
        if (fioFileExists(name, &error)) return {};
        return error ? translate(error, u"fioCheckObjAccess(): GetFileAttributes") : rc::notFound;
    }
    DirectoryEntry entry;
    if (const DWORD error = readEntry(w32AddLongPathPrefix(name), entry))
        return isMissing(error) ? rc::notFound : translate(error, u"fioCheckObjAccess(): FindFirstFile");

    switch (access) {
        case FileAccess::isDirectory:
        case FileAccess::directoryAccess:
            return leadsToDirectory(name, entry.attributes) ? rc::success : rc::notDirectory;
        case FileAccess::read:
        case FileAccess::readWrite:
            if (const Rc rc = checkSpelling(name, entry.name); rc.failed()) return rc;
            break;
        default:
            break;
    }
    if (access == FileAccess::read) return {};
    if (entry.attributes & FILE_ATTRIBUTE_READONLY) return rc::accessDenied;
    return entry.attributes & FILE_ATTRIBUTE_DIRECTORY ? Rc() : tryToWrite(std::u16string(name));
}

Rc fioCheckFileAccess(const fileSpec_t& spec, FileAccess access) {
    const std::u16string name = fmGetFullName(fmResolved(spec));
    const Rc rc = fioCheckObjAccess(name, access);
    ZAR_TRACE(TR_FILEOPS, "fioCheckFileAccess(%s): access %d, returning %d.\n", name,
              static_cast<int>(access), rc);
    return rc;
}

bool fioTapeDevExists(std::u16string_view device) {
    DWORD error = 0;
    const FileHandle tape(
        uc_CreateFile(device, GENERIC_READ, FILE_SHARE_READ, OPEN_EXISTING, FILE_FLAG_WRITE_THROUGH, error));
    return error == ERROR_SUCCESS;
}

Rc fioFSChkValid(std::u16string_view name) {
    const bool shared = name.starts_with(u"\\\\");
    const std::u16string root = std::u16string(shared ? name : name.substr(0, 1)) + (shared ? u"\\" : u":\\");
    const bool valid = GetVolumeInformationW(root.c_str(), nullptr, 0, nullptr, nullptr, nullptr, nullptr, 0);
    return valid ? rc::success : rc::invalidFileSystem;
}

Rc getVolumeNameForMountPoint(std::u16string_view path, std::u16string& volumePath) {
    const std::u16string given(path);
    std::u16string mountedAt(6001, u'\0'), volume(129, u'\0'), paths(513, u'\0');
    const auto length = [](const std::u16string& buffer) { return static_cast<DWORD>(buffer.size()); };
    std::u16string_view failed;
    if (!GetVolumePathNameW(given.c_str(), mountedAt.data(), length(mountedAt)))
        failed = u"getVolumeNameForMountPoint(): GetVolumePathName";
    else if (!GetVolumeNameForVolumeMountPointW(mountedAt.c_str(), volume.data(), length(volume)))
        failed = u"getVolumeNameForMountPoint(): GetVolumeNameForVolumeMountPoint";
    else if (!GetVolumePathNamesForVolumeNameW(volume.c_str(), paths.data(), length(paths), nullptr))
        failed = u"getVolumeNameForMountPoint(): GetVolumePathNamesForVolumeName";
    if (!failed.empty()) return TransWin32RC(GetLastError(), failed);
    volumePath = paths.c_str();  // the first of several
    if (volumePath.ends_with(u'\\')) volumePath.pop_back();
    return {};
}

Rc fioDelete(const fileSpec_t& file) {
    const std::u16string name = fmGetRealFullName(fmResolved(file));
    DWORD error = 0;
    const DWORD attributes = uc_GetFileAttributes(name, error);
    if (error) return TransWin32RC(error, u"fioDelete(): DeleteFile");
    if (attributes & FILE_ATTRIBUTE_DIRECTORY) {
        ZAR_TRACE(TR_FILEOPS, "fioDelete(): '%s' is a directory.  Can't delete.\n", name);
        return {};
    }
    const bool readOnly = attributes & FILE_ATTRIBUTE_READONLY;
    if (readOnly && !uc_SetFileAttributes(name, FILE_ATTRIBUTE_NORMAL, error))
        return TransWin32RC(error, u"fioDelete(): SetFileAttributes");
    if (uc_DeleteFile(name, error)) return {};
    const Rc rc = TransWin32RC(error, u"fioDelete(): DeleteFile");
    if (readOnly) uc_SetFileAttributes(name, attributes, error);
    return rc;
}

Rc fioDirDelete(const fileSpec_t& directory) {
    const std::u16string name = fmGetRealFullName(fmResolved(directory));
    DWORD error = 0;
    const DWORD attributes = uc_GetFileAttributes(name, error);
    if (error) return TransWin32RC(error, u"fioDirDelete(): DeleteDirectory");
    if (!(attributes & FILE_ATTRIBUTE_DIRECTORY)) {
        ZAR_TRACE(TR_FILEOPS, "fioDirDelete(): '%s' is a file.  Can't delete.\n", name);
        return {};
    }
    return uc_RemoveDirectory(name, error) ? Rc() : TransWin32RC(error, u"fioDirDelete(): RemoveDirectory");
}

}  // namespace zar
