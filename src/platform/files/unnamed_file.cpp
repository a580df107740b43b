#include "platform/files/unnamed_file.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <cstdio>

#include "platform/files/files.h"
#include "platform/files/open_file.h"
#include "platform/names/fences.h"
#include "platform/names/name_errors.h"
#include "platform/names/path_map.h"

namespace zar {
namespace {

// The directory of the name is still open from when the file was made.
bool isBornIn(const DiskFile& file, std::u16string_view name) {
    const DiskFile::Birthplace& born = file.birthplace();
    return born.directory.open() && name.substr(0, name.rfind(u'\\') + 1) == born.name;
}

const char* lastNameOf(const LinuxPath& path) {
    return path.c_str() + path.view().rfind('/') + 1;
}

}  // namespace

HANDLE createUnnamedFile(std::u16string_view directory, DWORD access) {
    const auto fail = [](DWORD code) {
        SetLastError(code);
        return INVALID_HANDLE_VALUE;
    };
    const LinuxPath path(directory);
    if (path.error()) return fail(path.error());
    Descriptor place = path.isHeld()
                           ? Descriptor(::open(path.c_str(), O_PATH | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC))
                           : placeToChange(std::string(path.view()) + "/.", LastName::asItIs).directory;
    const mode_t mode = access & WRITE_DAC ? 0600 : 0666;
    Descriptor file(place.open() ? openat(place.number(), ".", O_TMPFILE | O_RDWR | O_CLOEXEC, mode) : -1);
    if (!file.open()) {
        if (errno == EXDEV) return fail(ERROR_UNTRUSTED_MOUNT_POINT);
        const bool unknown = errno == EOPNOTSUPP || errno == EISDIR || errno == EINVAL;
        if (unknown) return fail(ERROR_NOT_SUPPORTED);
        return fail(errno == ENOENT || errno == ENOTDIR ? ERROR_PATH_NOT_FOUND : errorFromErrno(errno));
    }
    auto object = std::make_shared<DiskFile>(std::move(file), false, S_IFREG);
    object->madeIn({std::u16string(directory), std::move(place)});
    const HANDLE handle = openHandle(std::move(object));
    return handle ? handle : INVALID_HANDLE_VALUE;
}

bool mayStandBeside(HANDLE file, std::u16string_view name) {
    const DiskFile* object = objectOf<DiskFile>(file);
    if (!object || !isBornIn(*object, name)) return true;
    const LinuxPath path(name);
    struct stat facts;
    return path.error() ||
           fstatat(object->birthplace().directory.number(), lastNameOf(path), &facts, AT_SYMLINK_NOFOLLOW) ==
               0 ||
           errno != ENOENT;
}

DWORD giveName(HANDLE file, std::u16string_view name) {
    const DiskFile* object = objectOf<DiskFile>(file);
    if (!object) return GetLastError();
    const DiskFile::Birthplace& born = object->birthplace();
    const bool isThere = isBornIn(*object, name);
    const LinuxPath path(name, isThere ? LinuxPath::For::looking : LinuxPath::For::changing);
    if (path.error()) return path.error();
    const int directory = isThere ? born.directory.number() : AT_FDCWD;
    const char* const given = isThere ? lastNameOf(path) : path.c_str();
    // Not every kernel lets everybody do it the short way.
    if (linkat(object->descriptor(), "", directory, given, AT_EMPTY_PATH) == 0) return 0;
    if (errno == EEXIST) return ERROR_ALREADY_EXISTS;
    char opened[32];
    std::snprintf(opened, sizeof opened, "/proc/self/fd/%d", object->descriptor());
    if (linkat(AT_FDCWD, opened, directory, given, AT_SYMLINK_FOLLOW) == 0) return 0;
    return errno == ENOENT ? nameError(path, errno) : errorFromErrno(errno);
}

}  // namespace zar
