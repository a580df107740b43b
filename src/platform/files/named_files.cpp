// The functions of files.h that take a file by its name.
#include <fcntl.h>
#include <sys/stat.h>
#include <sys/time.h>
#include <unistd.h>

#include <cerrno>
#include <cstdio>

#include "platform/files/file_facts.h"
#include "platform/files/files.h"
#include "platform/files/new_folder.h"
#include "platform/files/share_rules.h"
#include "platform/names/name_errors.h"
#include "platform/streams/named_streams.h"
#include "platform/text/text.h"
#include "platform/time.h"

using namespace zar;

namespace {

// Attributes alone need no list of all extended attributes.
bool look(const LinuxPath& path, DirectoryEntry& entry) {
    if (path.error()) return failWith(path.error());
    struct statx facts;
    const ObjectRef object(path.c_str());
    if (object.status(facts) != 0) return failWith(nameError(path, errno));
    // A symbolic link is told apart by the mode just read, since readExtras needs to know it.
    describe(facts, readExtras(object, S_ISLNK(facts.stx_mode)), entry);
    return true;
}

}  // namespace

DWORD GetFileAttributesW(const WCHAR* name) {
    DirectoryEntry entry;
    return look(LinuxPath(name), entry) ? entry.attributes : INVALID_FILE_ATTRIBUTES;
}

// The level isn't looked at: the same structure is filled for any value, and it stays untouched on
// failure.
BOOL GetFileAttributesExW(const WCHAR* name, GET_FILEEX_INFO_LEVELS, WIN32_FILE_ATTRIBUTE_DATA* data) {
    DirectoryEntry entry;
    if (!look(LinuxPath(name), entry)) return FALSE;
    giveFacts(entry, *data);
    return TRUE;
}

BOOL SetFileAttributesW(const WCHAR* name, DWORD attributes) {
    const LinuxPath path(name, Folder::Links::refuse);
    if (path.error()) return failWith(path.error());
    // O_PATH needs no right to read the file, and the attributes go to the object that was opened
    // even if its name is exchanged meanwhile.
    const Descriptor opened(path.open(O_PATH));
    if (!opened.open()) return failWith(nameError(path, errno));
    const int failed = writeAttributes(ObjectRef(opened.number(), true), attributes);
    return failed == 0 || failWith(errorFromErrno(failed));
}

// Gives the allocated size in two halves: 0x100001000 bytes return 0x1000 and put 1 into high.
// Without high the upper half is lost.
DWORD GetCompressedFileSizeW(const WCHAR* name, DWORD* high) {
    DirectoryEntry entry;
    if (!look(LinuxPath(name), entry)) return INVALID_FILE_SIZE;
    if (high) *high = static_cast<DWORD>(entry.allocated >> 32);
    // The low half alone may equal INVALID_FILE_SIZE, so a caller needs a cleared last error to
    // tell that from a failure.
    SetLastError(ERROR_SUCCESS);
    return static_cast<DWORD>(entry.allocated);
}

BOOL CreateDirectoryW(const WCHAR* name, const SECURITY_ATTRIBUTES* security) {
    const LinuxPath path(name, Folder::Links::refuse);
    if (path.error()) return failWith(path.error());
    DWORD error = 0;
    makeFolder(path.folder(), path.name(),
               security ? SecurityBytes(security->securityDescriptor) : SecurityBytes(), error);
    return error == 0 || failWith(error == ERROR_FILE_NOT_FOUND ? nameError(path, ENOENT) : error);
}

BOOL RemoveDirectoryW(const WCHAR* name) {
    const LinuxPath path(name, Folder::Links::refuse);
    if (path.error()) return failWith(path.error());
    if (rmdir(path.c_str()) == 0) return TRUE;
    // POSIX lets rmdir report a folder that isn't empty by either code; from here on there is one.
    if (errno == EEXIST) errno = ENOTEMPTY;
    struct stat ignored;
    // ENOTDIR may mean the last name or one before it. If lstat finds the whole path, the last
    // name itself is something other than a folder.
    const bool otherKind = errno == ENOTDIR && lstat(path.c_str(), &ignored) == 0;
    return failWith(otherKind ? ERROR_DIRECTORY : nameError(path, errno));
}

// A name with a stream removes that stream and leaves the file. Otherwise the refusals come first,
// then the list of stream files, then the unlink, and the stream files go last, so a failed unlink
// leaves the file with its streams whole.
BOOL DeleteFileW(const WCHAR* name) {
    const LinuxPath path(name, Folder::Links::refuse);
    if (path.error()) return failWith(path.error());
    const Descriptor opened(path.open(O_PATH));
    if (!opened.open()) return failWith(nameError(path, errno));
    const ObjectRef object(opened.number(), true);
    if (!path.stream().empty()) {
        const DWORD failed = removeNamedStream(object, path.stream());
        return failed == 0 || failWith(failed);
    }
    if (const DWORD refused = refuseRename(path.c_str())) return failWith(refused);
    std::string names;
    readAttributeNames(object, names);
    const AttributeSummary summary = summarizeAttributes(names);
    // The attributes are read only if the list of names shows that there are extras.
    if (summary.extras && readExtras(object, false).attributes & FILE_ATTRIBUTE_READONLY)
        return failWith(ERROR_ACCESS_DENIED);
    std::vector<std::string> streamFiles;
    struct stat facts;
    // With a second hard link the file lives on and still needs its streams, so the list stays
    // empty unless this is the last name.
    if (summary.largeStreams && fstat(opened.number(), &facts) == 0 && facts.st_nlink == 1)
        streamFiles = ownedStreamFiles(object, names);
    if (unlink(path.c_str()) != 0) return failWith(nameError(path, errno));
    removeStreamFiles(streamFiles);
    return TRUE;
}

UINT GetTempFileNameW(const WCHAR* directory, const WCHAR* prefix, UINT unique, WCHAR* name) {
    std::u16string start(directory);
    if (start.empty() || start.back() != u'\\') start += u'\\';
    start += std::u16string_view(prefix).substr(0, 3);
    timeval now;
    gettimeofday(&now, nullptr);
    // Without a number from the caller the clock picks where the search begins.
    UINT number = unique ? unique : static_cast<UINT>(now.tv_usec + now.tv_sec) & 0xFFFF;
    // 0x10000 steps go through all 16-bit values once, wrapping by the mask. 0 is left out because
    // returning it means failure. With prefix "abcd" and number 0x1A2B the name ends in
    // abc1a2b.tmp.
    for (int attempt = 0; attempt < 0x10000; ++attempt, ++number) {
        if (!unique && (number & 0xFFFF) == 0) continue;
        char digits[16];
        std::snprintf(digits, sizeof digits, "%x.tmp", number & 0xFFFF);
        const std::u16string made = start + toUtf16(digits);
        // The closing zero must fit too: 259 characters pass, 260 don't. The comparison turns the
        // failure into 0.
        if (made.size() >= MAX_PATH) return failWith(ERROR_FILENAME_EXCED_RANGE) != 0;
        made.copy(name, made.size());
        name[made.size()] = 0;
        // A caller's own number creates and checks nothing. It comes back whole though the name
        // has its low 16 bits: 0x12345 gives 2345.tmp.
        if (unique) return unique;
        // CREATE_NEW tests and takes the name in one step, so two programs can't get the same one.
        const HANDLE file = CreateFileW(name, GENERIC_WRITE, 0, nullptr, CREATE_NEW, 0, nullptr);
        if (file != INVALID_HANDLE_VALUE) {
            CloseHandle(file);
            return number & 0xFFFF;
        }
        // Only a taken name is worth another number; a missing folder, say, would fail 65535 times
        // over.
        if (GetLastError() != ERROR_FILE_EXISTS) return 0;
    }
    return 0;
}

BOOL EncryptFileW(const WCHAR*) {
    return failWith(ERROR_NOT_SUPPORTED);
}
