#include "platform/files/unnamed_file.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <cstdlib>
#include <memory>
#include <string>
#include <utility>

#include "platform/files/files.h"
#include "platform/files/open_file.h"
#include "platform/names/fences.h"
#include "platform/names/name_errors.h"
#include "platform/names/path_map.h"

namespace zar {
namespace {

// The directory of the name, if it is still open from when the file was made.
const Descriptor* birthplaceOf(const DiskFile& file, std::u16string_view name) {
    const DiskFile::Birthplace* const born = file.birthplace();
    return born && name.substr(0, name.rfind(u'\\') + 1) == born->name ? &born->directory : nullptr;
}

const char* lastNameOf(const LinuxPath& path) {
    return path.c_str() + path.view().rfind('/') + 1;
}

thread_local bool staysOpen = false;
thread_local std::shared_ptr<const DiskFile::Birthplace> lastPlace;

int makeIn(const Descriptor& directory, DWORD access) {
    const mode_t mode = access & WRITE_DAC ? 0600 : 0666;
    return directory.open() ? openat(directory.number(), ".", O_TMPFILE | O_RDWR | O_CLOEXEC, mode) : -1;
}

}  // namespace

DirectoryStaysOpen::DirectoryStaysOpen() {
    staysOpen = true;
}

DirectoryStaysOpen::~DirectoryStaysOpen() {
    staysOpen = false;
    lastPlace = nullptr;
}

HANDLE createUnnamedFile(std::u16string_view directory, DWORD access) {
    const auto fail = [](DWORD code) {
        SetLastError(code);
        return INVALID_HANDLE_VALUE;
    };
    std::shared_ptr<const DiskFile::Birthplace> born = lastPlace;
    Descriptor file(born && born->name == directory ? makeIn(born->directory, access) : -1);
    if (!file.open()) {
        const LinuxPath path(directory);
        if (path.error()) return fail(path.error());
        born = std::make_shared<DiskFile::Birthplace>(
            std::u16string(directory),
            path.isHeld() ? Descriptor(::open(path.c_str(), O_PATH | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC))
                          : placeToChange(std::string(path.view()) + "/.", LastName::asItIs).directory);
        file = Descriptor(makeIn(born->directory, access));
        lastPlace = file.open() && staysOpen && !path.isHeld() ? born : nullptr;
    }
    if (!file.open()) {
        if (errno == EXDEV) return fail(ERROR_UNTRUSTED_MOUNT_POINT);
        const bool unknown = errno == EOPNOTSUPP || errno == EISDIR || errno == EINVAL;
        if (unknown) return fail(ERROR_NOT_SUPPORTED);
        return fail(errno == ENOENT || errno == ENOTDIR ? ERROR_PATH_NOT_FOUND : errorFromErrno(errno));
    }
    auto object = std::make_shared<DiskFile>(std::move(file), false, S_IFREG);
    object->madeIn(std::move(born));
    const HANDLE handle = openHandle(std::move(object));
    return handle ? handle : INVALID_HANDLE_VALUE;
}

Descriptor scratchFileIn(const std::string& folder) {
    Descriptor file(::open(folder.c_str(), O_TMPFILE | O_RDWR | O_CLOEXEC, 0600));
    if (file.open() || (errno != EOPNOTSUPP && errno != EISDIR)) return file;
    std::string name = folder + "/.XXXXXX";  // sticks and shares
    file = Descriptor(mkostemp(name.data(), O_CLOEXEC));
    if (file.open()) (void)unlink(name.c_str());
    return file;
}

bool mayStandBeside(HANDLE file, std::u16string_view name, std::initializer_list<const char*> ends) {
    const DiskFile* object = objectOf<DiskFile>(file);
    const Descriptor* const directory = object ? birthplaceOf(*object, name) : nullptr;
    const LinuxPath path(name);
    if (!directory || path.error()) return true;
    return std::ranges::any_of(ends, [&, last = std::string(lastNameOf(path))](const char* end) {
        struct stat facts;
        return fstatat(directory->number(), (last + end).c_str(), &facts, AT_SYMLINK_NOFOLLOW) == 0 ||
               errno != ENOENT;
    });
}

DWORD giveName(HANDLE file, std::u16string_view name) {
    const DiskFile* object = objectOf<DiskFile>(file);
    if (!object) return GetLastError();
    const Descriptor* const born = birthplaceOf(*object, name);
    const LinuxPath path(name, born ? LinuxPath::For::looking : LinuxPath::For::changing);
    if (path.error()) return path.error();
    const int directory = born ? born->number() : AT_FDCWD;
    const char* const given = born ? lastNameOf(path) : path.c_str();
    // Not every kernel lets everybody do it the short way.
    if (linkat(object->descriptor(), "", directory, given, AT_EMPTY_PATH) == 0) return 0;
    if (errno == EEXIST) return ERROR_ALREADY_EXISTS;
    char opened[32];
    std::snprintf(opened, sizeof opened, "/proc/self/fd/%d", object->descriptor());
    if (linkat(AT_FDCWD, opened, directory, given, AT_SYMLINK_FOLLOW) == 0) return 0;
    return errno == ENOENT ? nameError(path, errno) : errorFromErrno(errno);
}

}  // namespace zar
