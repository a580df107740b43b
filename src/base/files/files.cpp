/*
 * Carries out file, directory and volume operations through Win32 calls and turns their failures
 * into return codes. FileHandle and FileView own what is opened or mapped; the functions that open
 * build the result in a local object and move it to the caller's only on success. psFileCreateDir
 * gets absolute paths from psFileLocalName, and psCreateTempFile gets candidate names from
 * psGetAccessibleTempName and settles by exclusive creation who owns one. Between calls, only the
 * counter for those names and the allocation granularity are kept.
 */
#include "base/files/files.h"

#include <algorithm>
#include <atomic>
#include <cstring>
#include <limits>

#include "base/files/log_file.h"
#include "base/files/long_path.h"
#include "base/messages/messages.h"
#include "base/text/format.h"
#include "base/text/strings.h"
#include "base/threads/threads.h"
#include "base/trace/trace.h"
#include "base/win32_rc.h"
#include "platform/files/files.h"
#include "platform/files/mappings.h"
#include "platform/names/path_map.h"
#include "platform/security/security.h"
#include "platform/system_info.h"
#include "platform/text/unicode.h"
#include "platform/time.h"
#include "platform/volumes/device_control.h"

namespace zar {

namespace {

// Call it directly after the failed call, before anything else can change the last error. In a
// return statement it runs before the local handles are closed, so their closing can't disturb the
// code.
Rc lastFailure(std::u16string_view caller) {
    return TransWin32RC(GetLastError(), caller);
}

// Win32 takes a 32-bit length. A buffer of 5 GiB is cut to 2^31 - 1 bytes here and needs three
// calls, so callers must expect a part of what they asked for.
DWORD oneCall(std::size_t size) {
    return static_cast<DWORD>(std::min<std::size_t>(size, std::numeric_limits<LONG>::max()));
}

// The high half is widened before the shift, which would be undefined on 32 bits: high 1 and low 5
// give 4294967301.
std::uint64_t joined(DWORD high, DWORD low) {
    return std::uint64_t{high} << 32 | low;
}

}  // namespace

// --- Handles ---

FileHandle& FileHandle::operator=(FileHandle&& other) noexcept {
    // Without this test a move to itself would close the file and keep nothing. A failure to close
    // the old file is dropped here; call close() first where it matters.
    if (this != &other) {
        static_cast<void>(close());
        handle_ = other.release();
    }
    return *this;
}

Rc FileHandle::close() {
    // release() empties the object before the result is known, so a failed close is not tried
    // again by the destructor. Closing an object that holds nothing succeeds.
    if (!isOpen() || CloseHandle(release())) return {};
    return lastFailure(u"psFileClose");
}

Rc psFileOpen(FileHandle& file, std::u16string_view path, DWORD access, DWORD share, DWORD disposition,
              DWORD flags) {
    DWORD error = 0;
    FileHandle opened(uc_CreateFile(path, access, share, disposition, flags, error));
    if (!opened.isOpen()) return TransWin32RC(error, u"psFileOpen");
    // Only now is a file that the caller's handle held before closed.
    file = std::move(opened);
    return {};
}

Rc psFileRead(const FileHandle& file, std::span<std::uint8_t> buffer, std::size_t& bytesRead) {
    DWORD done = 0;
    const bool read = ReadFile(file.get(), buffer.data(), oneCall(buffer.size()), &done, nullptr);
    bytesRead = read ? done : 0;
    return read ? Rc() : lastFailure(u"psFileRead");
}

// A file that ends early is a success, so the caller must compare bytesRead with the size of the
// buffer. After a failure bytesRead still counts what came before it.
Rc psFileReadFull(const FileHandle& file, std::span<std::uint8_t> buffer, std::size_t& bytesRead) {
    bytesRead = 0;
    while (bytesRead < buffer.size()) {
        std::size_t done = 0;
        if (const Rc rc = psFileRead(file, buffer.subspan(bytesRead), done); rc.failed()) return rc;
        if (done == 0) break;
        bytesRead += done;
    }
    return {};
}

Rc psFileWrite(const FileHandle& file, std::span<const std::uint8_t> bytes) {
    while (!bytes.empty()) {
        DWORD done = 0;
        if (!WriteFile(file.get(), bytes.data(), oneCall(bytes.size()), &done, nullptr))
            return lastFailure(u"psFileWrite");
        // A write that succeeds without taking a byte would repeat forever; it counts as a full
        // disk. After any failure, the earlier rounds may have left part of the bytes in the file.
        if (done == 0) return rc::diskFull;
        bytes = bytes.subspan(done);
    }
    return {};
}

Rc psFileSync(const FileHandle& file) {
    return FlushFileBuffers(file.get()) ? Rc() : lastFailure(u"psFileSync");
}

Rc psFileSeekEx(const FileHandle& file, std::int64_t offset, SeekFrom from, std::uint64_t* position) {
    LARGE_INTEGER reached;
    // The values of SeekFrom equal FILE_BEGIN, FILE_CURRENT and FILE_END, which is what makes the
    // cast valid.
    if (!SetFilePointerEx(file.get(), {offset}, &reached, static_cast<DWORD>(from)))
        return lastFailure(u"psFileSeekEx");
    if (position) *position = static_cast<std::uint64_t>(reached.QuadPart);
    return {};
}

Rc psFileGetTime(const FileHandle& file, FileTimes& times) {
    const bool known = GetFileTime(file.get(), &times.creation, &times.lastAccess, &times.lastWrite);
    return known ? Rc() : lastFailure(u"psFileGetTime");
}

Rc psFileSetTime(const FileHandle& file, const FileTimes& times) {
    const bool set = SetFileTime(file.get(), &times.creation, &times.lastAccess, &times.lastWrite);
    return set ? Rc() : lastFailure(u"psFileSetTime");
}

// --- By name ---

bool psFileExists(std::u16string_view path) {
    DWORD error = 0;
    // Any failure to get the attributes counts as absence, a denied access included.
    return !path.empty() && uc_GetFileAttributes(path, error) != INVALID_FILE_ATTRIBUTES;
}

bool psFileExistsA(std::string_view path) {
    return psFileExists(toUtf16(path));
}

Rc psFileRename(std::u16string_view from, std::u16string_view to) {
    DWORD error = 0;
    return uc_MoveFile(from, to, error) ? Rc() : TransWin32RC(error, u"psFileRename");
}

Rc psFileGetFileSize(std::u16string_view path, std::uint64_t& size) {
    WIN32_FILE_ATTRIBUTE_DATA data;
    if (const DWORD error = uc_GetFileAttributesEx(path, data))
        return TransWin32RC(error, u"psFileGetFileSize");
    size = joined(data.nFileSizeHigh, data.nFileSizeLow);
    return {};
}

Rc psFileGetCompressedFileSize(std::u16string_view path, std::uint64_t& size) {
    size = 0;
    if (path.empty()) return rc::notFound;
    DWORD high = 0;
    // 0xFFFFFFFF is both the failure value and a possible low half, as for a size of 4294967295.
    // Only the last error tells them apart, and a success need not reset it, so it is cleared
    // first.
    SetLastError(ERROR_SUCCESS);
    const DWORD low = GetCompressedFileSizeW(w32AddLongPathPrefix(path).c_str(), &high);
    if (low == INVALID_FILE_SIZE && GetLastError() != ERROR_SUCCESS)
        return lastFailure(u"psFileGetCompressedFileSize");
    size = joined(high, low);
    return {};
}

// --- Views ---

FileView::FileView(FileView&& other) noexcept
    : view_(std::exchange(other.view_, nullptr)), bytes_(std::exchange(other.bytes_, {})) {}

// The old view goes to the other object and is unmapped when that one ends. In psFileMap that is
// the local one, so the caller's former bytes are gone on return.
FileView& FileView::operator=(FileView&& other) noexcept {
    std::swap(view_, other.view_);
    std::swap(bytes_, other.bytes_);
    return *this;
}

FileView::~FileView() {
    if (view_) UnmapViewOfFile(view_);
}

Rc psFileMap(FileView& view, std::u16string_view path, std::uint64_t offset,
             std::optional<std::size_t> length) {
    FileHandle file;
    if (const Rc rc =
            psFileOpen(file, path, GENERIC_READ, FILE_SHARE_READ, OPEN_EXISTING, FILE_FLAG_BACKUP_SEMANTICS);
        rc.failed())
        return rc;
    LARGE_INTEGER end;
    if (!GetFileSizeEx(file.get(), &end)) return lastFailure(u"psFileMap(): GetFileSizeEx");
    const auto fileSize = static_cast<std::uint64_t>(end.QuadPart);
    // An offset at or past the end leaves 0 instead of wrapping around to a huge unsigned number.
    const std::uint64_t left = offset < fileSize ? fileSize - offset : 0;
    const std::size_t wanted =
        length ? static_cast<std::size_t>(std::min<std::uint64_t>(*length, left)) : left;
    FileView mapped;
    // Windows refuses to map an empty file and reads a length of 0 as "up to the end", so nothing
    // is mapped for an empty part. The caller's view is still replaced, by an empty one.
    if (wanted > 0) {
        // Views begin at multiples of the granularity.
        static const DWORD granularity = [] {
            SYSTEM_INFO info;
            GetSystemInfo(&info);
            return info.dwAllocationGranularity;
        }();
        // With a granularity of 65536, offset 65537 gives begin 65536 and before 1. For 70000
        // wanted bytes, 70001 are mapped and bytes_ starts one byte in, while view_ keeps the
        // address that unmapping needs.
        const std::uint64_t begin = offset / granularity * granularity;
        const auto before = static_cast<std::size_t>(offset - begin);
        // The view keeps the mapping alive, so both handles may close when this function ends.
        // CreateFileMappingW reports failure as null, not as INVALID_HANDLE_VALUE, hence the test
        // of get() below.
        const FileHandle mapping(CreateFileMappingW(file.get(), nullptr, PAGE_READONLY, 0, 0, nullptr));
        if (!mapping.get()) return lastFailure(u"psFileMap(): CreateFileMapping");
        mapped.view_ = MapViewOfFile(mapping.get(), FILE_MAP_READ, static_cast<DWORD>(begin >> 32),
                                     static_cast<DWORD>(begin), before + wanted);
        if (!mapped.view_) return lastFailure(u"psFileMap(): MapViewOfFile");
        mapped.bytes_ = {static_cast<const std::uint8_t*>(mapped.view_) + before, wanted};
    }
    view = std::move(mapped);
    return {};
}

// --- Directories and names ---

std::optional<std::u16string> psFileLocalName(std::u16string_view path) {
    // Anything with a colon in second place is returned unchanged, "C:name" included;
    // psFileCreateDir sorts that out itself.
    if (path.size() >= 2 && path[1] == u':') return std::u16string(path);
    if (path.starts_with(u"\\\\")) {
        // \\COMPUTER\X$\REST; the share is exactly one letter and '$'.
        path.remove_prefix(2);
        const std::size_t server = path.find(u'\\');
        if (server == path.npos || StriCmp(path.substr(0, server), computerName()) != 0) return std::nullopt;
        const std::u16string_view share = path.substr(server + 1);
        if (share.size() < 2 || share[1] != u'$' || (share.size() > 2 && share[2] != u'\\'))
            return std::nullopt;
        // The letter replaces the share: "\\HOST\c$\a" becomes "c:\a", and without a rest just
        // "c:".
        return std::u16string{share[0], u':'}.append(share.substr(2));
    }
    if (path.empty() || (path[0] != u'\\' && path[0] != u'.')) return std::nullopt;

    // With "C:\a\b" as the current directory, "\x" becomes "C:\x", ".\x" becomes "C:\a\b\x" and
    // "..\x" becomes "C:\a\x". Only the leading dots are resolved; later ones stay in the rest.
    std::u16string current = windowsPathOf(".");
    if (path[0] == u'\\') return current.substr(0, 2).append(path);
    const std::size_t dots = path.starts_with(u"..") ? 2 : 1;
    const std::u16string_view rest = path.substr(dots);
    // A name that merely begins with a dot, such as ".name", is no reference to a directory.
    if (!rest.empty() && rest[0] != u'\\') return std::nullopt;
    if (dots == 2) current.erase(current.rfind(u'\\'));
    // In a root directory "C:\" still ends in a backslash, which would double the one that begins
    // the rest.
    if (current.ends_with(u'\\')) current.pop_back();
    return current.append(rest);
}

Rc psFileCreateDir(std::u16string_view path) {
    if (path.starts_with(folderByNumber)) {  // that is open
        DWORD error = 0;
        // The component that ends at the first backslash after the prefix is taken as existing;
        // creation starts with the one behind it. With no such backslash there is nothing to
        // create.
        for (std::size_t end = path.find(u'\\', folderByNumber.size()); end != path.npos;) {
            end = path.find(u'\\', end + 1);
            if (!uc_CreateDirectory(path.substr(0, end), error) && error != ERROR_ALREADY_EXISTS)
                return TransWin32RC(error, u"psFileCreateDir");
        }
        return {};
    }
    const std::optional<std::u16string> local = psFileLocalName(path);
    if (!local) return rc::invalidParameter;
    if (local->size() == 2) return {};
    // "C:name" depends on the current directory of that drive and is refused.
    if ((*local)[2] != u'\\') return rc::invalidParameter;
    // Each round reaches one component further: "C:\a\b" gives "C:\a", then "C:\a\b". Parents must
    // come first, as a directory can't be made in a missing one.
    for (std::size_t end = 2; end != local->npos;) {
        end = local->find(u'\\', end + 1);
        const std::u16string_view directory = std::u16string_view(*local).substr(0, end);
        DWORD error = 0;
        // A prefix ends in a backslash for the bare root, after a doubled backslash and for a
        // trailing one; none of these names a new directory.
        if (directory.ends_with(u'\\') || uc_CreateDirectory(directory, error)) continue;
        if (error == ERROR_ALREADY_EXISTS) continue;
        ZAR_TRACE(TR_ERROR, "psFileCreateDir(): error %d for %s\n", error, directory);
        // Tracing may have changed the last error, which callers are promised.
        SetLastError(error);
        return error == ERROR_TOO_MANY_OPEN_FILES ? TransWin32Err(error) : Rc(rc::systemError);
    }
    return {};
}

Rc psFileCheckPathCase(std::u16string_view base, std::u16string_view path, std::u16string& spelled) {
    spelled.clear();
    std::u16string known(base);
    while (!path.empty()) {
        if (path[0] != u'\\') return rc::spelledOtherwise;
        const std::u16string_view component = path.substr(1, path.find(u'\\', 1) - 1);
        known.append(1, u'\\').append(component);
        WIN32_FIND_DATAW found;
        // A '*' would match some other entry, so the lookup stops there as it does at a missing
        // component, and the rest is taken over unchanged with success.
        const HANDLE search =
            known.find(u'*') == known.npos ? FindFirstFileW(known.c_str(), &found) : INVALID_HANDLE_VALUE;
        if (search == INVALID_HANDLE_VALUE) break;  // from here on as given
        FindClose(search);
        const std::u16string_view name(found.cFileName);
        // Only the lengths are compared. A name of equal length replaces the given spelling and
        // the walk goes on; another length means that the entry was found by a different name,
        // such as a short one.
        if (name.size() != component.size()) {
            spelled.append(path);
            return rc::spelledOtherwise;
        }
        spelled.append(1, u'\\').append(name);
        path.remove_prefix(1 + component.size());
    }
    spelled.append(path);
    return {};
}

std::u16string psGetAccessibleTempName(std::u16string_view directory, std::u16string_view fileName,
                                       bool inUse) {
    constexpr std::size_t longestName = 255;  // bytes
    // Room for a dot, ten digits of seconds, a dot, three of milliseconds, a dot and two of the
    // call number.
    constexpr std::size_t numbersLength = 18;
    static std::atomic<std::uint32_t> calls{0};

    const std::u16string_view marker = inUse ? u"\\$KRVInUse" : u"\\$KRV";
    // Taken once per call, so threads that arrive in the same millisecond get different names. A
    // retry keeps the number and depends on the clock moving on.
    const std::uint32_t call = ++calls;
    while (true) {
        const std::uint64_t milliseconds = (theClock().wall() - unixEpoch) / (stepsPerSecond / 1000);
        std::u16string name =
            formatText(u"%s.%lu.%lu.%.2x", marker, milliseconds / 1000, milliseconds % 1000, call);
        // A disk mounted for Windows takes no name that ends in a dot.
        if (!fileName.empty() && toUtf8(fileName).size() + numbersLength + marker.size() < longestName)
            name.append(1, u'.').append(fileName);
        if (!psFileExists(std::u16string(directory).append(name))) return name;
        ZAR_TRACE(TR_GENERAL, "psGetAccessibleTempName(): File %s exists\n", name);
    }
}

Rc psCreateTempFile(FileHandle& file, std::u16string& path, std::u16string_view directory,
                    TempFileFor readers) {
    std::u16string place(directory.empty() ? temporaryDirectory() : std::u16string(directory));
    // The generated name brings its own backslash: "C:\" becomes "C:" and then "C:\$KRV...".
    if (place.ends_with(u'\\')) place.pop_back();
    const std::vector<BYTE> security =
        readers == TempFileFor::owner ? ownerOnlySecurity() : std::vector<BYTE>();
    const SECURITY_ATTRIBUTES attributes{security};
    while (true) {
        std::u16string name = place + psGetAccessibleTempName(place, {});
        DWORD error = 0;
        // CREATE_NEW makes the check for an existing file and the creation one step. While the
        // file is open, others may read, rename or delete it but not write to it.
        FileHandle made(uc_CreateFile(name, GENERIC_READ | GENERIC_WRITE | DELETE,
                                      FILE_SHARE_READ | FILE_SHARE_DELETE, CREATE_NEW, FILE_ATTRIBUTE_NORMAL,
                                      error, &attributes));
        if (made.isOpen()) {
            file = std::move(made);
            path = std::move(name);
            return {};
        }
        // Only a taken name is worth another round; anything else, such as a missing directory,
        // would fail forever.
        if (error != ERROR_FILE_EXISTS && error != ERROR_ALREADY_EXISTS)
            return TransWin32RC(error, u"psCreateTempFile");
    }
}

// --- Volumes ---

namespace {

// Tries ten times with a second between tries, so a lasting failure takes about nine seconds. The
// verb must take "ing" for the trace: "lock" becomes "locking".
Rc controlVolume(const FileHandle& volume, DWORD request, const char* operation, const char* verb) {
    constexpr int attempts = 10;
    if (!volume.isOpen()) return rc::ioFailure;
    for (int attempt = 1;; ++attempt) {
        DWORD returned = 0;
        if (DeviceIoControl(volume.get(), request, nullptr, 0, nullptr, 0, &returned, nullptr)) return {};
        // Fetched before the trace, which could overwrite it.
        const DWORD error = GetLastError();
        ZAR_TRACE(TR_GENERAL, "%s(): Error %sing volume: '%d', try = '%d', error = '%d'", operation, verb,
                  volume.get(), attempt, error);
        // A sleep that fails ends the attempts early. Only the final failure reaches the error
        // log; the earlier ones are just traced.
        if (attempt < attempts && psSleepSeconds(1).ok()) continue;
        const std::u16string text = formatText(u"%s(): Unable to %s volume: '%d', try = '%d', error = '%d'",
                                               operation, verb, volume.get(), attempt, error);
        const std::u16string message = nlMsgTextW(5250, operation, text, rc::ioFailure, __FILE__, __LINE__);
        static_cast<void>(errorLogWrite(message));
        ZAR_TRACE(TR_GENERAL, "%s", message);
        return rc::ioFailure;
    }
}

}  // namespace

Rc psFileLock(const FileHandle& volume) {
    return controlVolume(volume, FSCTL_LOCK_VOLUME, "psFileLock", "lock");
}

Rc psFileUnlock(const FileHandle& volume) {
    return controlVolume(volume, FSCTL_UNLOCK_VOLUME, "psFileUnlock", "unlock");
}

}  // namespace zar
