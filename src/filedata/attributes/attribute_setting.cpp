/*
 * Puts a record's attributes, times and short name back onto objects, and undoes what a backup
 * leaves on them, by way of the last-access date and the archive attribute. The restoring
 * functions hand an error up as an Rc, while the resets and the short name report it on the spot
 * and return at most a bool. WriteEnabled lends two of them a read-only file for writing and gives
 * it its attributes back at the end. The last function changes no object and adds a line to a log.
 */
#include "filedata/attributes/attribute_setting.h"

#include <string>

#include "base/files/files.h"
#include "base/files/log_file.h"
#include "base/files/long_path.h"
#include "base/messages/messages.h"
#include "base/trace/trace_diagnostics.h"
#include "base/win32_rc.h"
#include "object/file_names.h"
#include "platform/files/archive_bit.h"
#include "platform/files/files.h"
#include "platform/files/folder.h"
#include "platform/text/text.h"
#include "platform/time.h"
#include "system/paths/path_parsing.h"

namespace zar {
namespace {

// Makes a read-only file writable for as long as it lives.
class WriteEnabled {
public:
    // Nothing changes before enable(). The name is held by reference, so the caller's string must
    // outlive this object.
    WriteEnabled(const std::u16string& name, DWORD attributes) : name_(name), attributes_(attributes) {}
    // Only what enable() has changed is put back, with the attributes that were handed in. A
    // destructor can return nothing, so a failure is just traced.
    ~WriteEnabled() {
        DWORD error = 0;
        if (changed_ && !uc_SetFileAttributes(name_, attributes_, error))
            traceErrorMsg(TR_FILEOPS, "%s stays writable: error %u\n", name_, error);
    }
    // A copy would put the attributes back twice, the first time while the file is still in use.
    WriteEnabled(const WriteEnabled&) = delete;
    WriteEnabled& operator=(const WriteEnabled&) = delete;

    // Clears one bit: 0x21, archive and read-only, becomes 0x20. Callers take any result but 0 for
    // a failure.
    DWORD enable() {
        DWORD error = 0;
        changed_ = uc_SetFileAttributes(name_, attributes_ & ~FILE_ATTRIBUTE_READONLY, error);
        return error;
    }

private:
    const std::u16string& name_;
    DWORD attributes_;
    bool changed_ = false;
};

Rc setAttributes(const std::u16string& name, std::uint32_t fileAttributes) {
    DWORD error = 0;
    if (uc_SetFileAttributes(name, fileAttributes, error)) return {};
    ZAR_TRACE(TR_FILEOPS, "fioSetAttrib(%s): SetFileAttributes: RC=%d\n", name, error);
    return TransWin32RC(error, u"fioSetAttrib(): SetFileAttributes");
}

// The result is false in every case, so a caller can log and give up in one return, also as the
// last term of a chain of ||.
bool dateNotReset(const std::u16string& name, std::u16string_view call, DWORD error) {
    static_cast<void>(nlMsgTextLog(1800, name, call, error));
    return false;
}

bool shortNameNotSet(const std::u16string& name, std::u16string_view wanted, std::u16string_view call,
                     DWORD error) {
    static_cast<void>(errorLogWrite(nlMsgText(1796, name, wanted, call, error, psGetErrorText(error))));
    return false;
}

}  // namespace

// `time` begins as the record's FILETIME and stays so for exact records and for those without a
// DOS date. Otherwise the DOS fields replace it, first as local time and then converted: a seconds
// field of 3 comes out as 6 seconds. After a failure `time` is not to be used.
Rc lastWriteOf(const attrib_t& attrib, FILETIME& time) {
    constexpr std::uint8_t programmingInterface = 2;
    time = fileTime(attrib.dep.ftLastWriteTime);
    const bool exact = isNtfsLike(attrib.fs) || attrib.client == programmingInterface;
    if (exact || attrib.dep.DOW_wr_date == 0) return {};
    FILETIME local;
    if (!DosDateTimeToFileTime(attrib.dep.DOW_wr_date, attrib.dep.DOW_wr_time, &local))
        return TransWin32RC(GetLastError(), u"lastWriteOf(): DosDateTimeToFileTime");
    if (!LocalFileTimeToFileTime(&local, &time))
        return TransWin32RC(GetLastError(), u"lastWriteOf(): LocalFileTimeToFileTime");
    return {};
}

Rc fioSetAttrib(const fileSpec_t& spec, std::uint32_t fileAttributes) {
    return fmIsRootName(spec) ? Rc() : setAttributes(fmGetFullName(fmResolved(spec)), fileAttributes);
}

Rc fioSetNormalAttrib(const fileSpec_t& spec) {
    return fioSetAttrib(spec, FILE_ATTRIBUTE_NORMAL);
}

Rc fioSetDirAttrib(const fileSpec_t& spec, const attrib_t& attrib) {
    if (fmIsRootName(spec)) return {};
    FILETIME lastWrite;
    // Worked out first, so that a date that can't be converted fails before the directory is
    // touched.
    if (const Rc rc = lastWriteOf(attrib, lastWrite); rc.failed()) return rc;
    const std::u16string name = spec.folder ? spec.folder->nameOf() : fmGetFullName(fmResolved(spec));
    {
        // This scope closes the handle before the attributes are set by name. When the times can't
        // be set, the attributes stay as they are.
        HANDLE opened = INVALID_HANDLE_VALUE;
        if (const DWORD error = getDirectoryHandle(name, opened))
            return TransWin32RC(error, u"fioSetDirAttrib(): getDirectoryHandle()");
        const FileHandle directory(opened);
        const FILETIME creation = fileTime(attrib.dep.ftCreationTime),
                       lastAccess = fileTime(attrib.dep.ftLastAccessTime);
        if (!SetFileTime(directory.get(), &creation, &lastAccess, &lastWrite))
            return TransWin32RC(GetLastError(), u"fioSetDirAttrib(): SetFileTime");
    }
    return setAttributes(name, attrib.dep.dwFileAttributes);
}

// Whatever is not a file goes the directory's way, times included. A file gets only its attributes
// here.
Rc FIOChgAttrib(const fileSpec_t& spec, const attrib_t& attrib) {
    const bool file = objectType::isFile(attrib.type);
    const Rc rc = file ? fioSetAttrib(spec, attrib.dep.dwFileAttributes) : fioSetDirAttrib(spec, attrib);
    if (rc.failed()) ZAR_TRACE(TR_FILEOPS, "FIOChgAttrib(): rc = %d\n", rc);
    return rc;
}

bool fioResetBackupDate(const fileSpec_t& spec, const attrib_t& attrib) {
    if (spec.volAliasInUse || spec.bSnapshotRoot) return true;
    const std::u16string name = fmGetFullName(fmResolved(spec));
    DWORD error = 0;
    const DWORD attributes = uc_GetFileAttributes(name, error);
    if (error) return dateNotReset(name, u"FindFirstFile", error);

    // Declared before the handle below and so destroyed after it: the file is closed by the time
    // it gets its attributes back. For a file that was writable it does nothing.
    WriteEnabled writable(name, attributes);
    if (attributes & FILE_ATTRIBUTE_READONLY) {
        // Without the test flag a read-only file keeps its new date, which is logged and counts as
        // not reset.
        if (!testFlag(TEST_FORCEDATERESET)) {
            static_cast<void>(errorLogWrite(nlMsgText(1799, name)));
            return false;
        }
        if ((error = writable.enable())) return dateNotReset(name, u"SetFileAttributes", error);
    }
    const FileHandle file(uc_OpenObject(name, FILE_WRITE_ATTRIBUTES, error));
    if (error) return dateNotReset(name, u"CreateFile", error);
    const FILETIME lastAccess = fileTime(attrib.dep.ftLastAccessTime);
    FILETIME now;  // putting back what is there would be a change of the file
    // Equal dates end the chain at once. A date that can't be read leads to setting it all the
    // same, and only a failed setting is logged.
    return (GetFileTime(file.get(), nullptr, &now, nullptr) && now == lastAccess) ||
           SetFileTime(file.get(), nullptr, &lastAccess, nullptr) ||
           dateNotReset(name, u"SetFileTime", GetLastError());
}

void fioResetArchiveAttribute(const fileSpec_t& spec, const attrib_t& attrib) {
    const bool directory = objectType::isDirectory(attrib.type);
    if ((spec.objType & systemObjectBits) || directory) return;
    const std::u16string name = fmGetRealFullName(fmResolved(spec));
    bool isOnNtfs = false;
    // Where isOnNtfs comes back true, the error of this call is the result. Otherwise the
    // attribute is cleared through the file's whole attributes, and only if the record had it.
    DWORD error = resetArchiveBit(name, isOnNtfs);
    if (!isOnNtfs) {
        if (!(attrib.dep.dwFileAttributes & FILE_ATTRIBUTE_ARCHIVE)) return;
        // Others may have changed the file's other attributes while it was backed up.
        const DWORD now = uc_GetFileAttributes(name, error);
        // Starts from the present attributes, not the record's: 0x21 becomes 0x01.
        if (!error && (now & FILE_ATTRIBUTE_ARCHIVE))
            uc_SetFileAttributes(name, now & ~FILE_ATTRIBUTE_ARCHIVE, error);
    }
    // A file that has gone in the meantime has nothing left to reset, so that is not reported.
    if (!error || error == ERROR_FILE_NOT_FOUND || error == ERROR_PATH_NOT_FOUND) return;
    nlPrintf(7421, name, error);
}

// A null `attrib` leaves `wanted` empty, which asks for the short name to be removed. A record
// with an empty name, or from a file system that is not like NTFS, asks for nothing.
bool fioSetFileShortName(const fileSpec_t& spec, const attrib_t* attrib) {
    const std::u16string wanted = attrib ? toUtf16(attrib->dep.cAlternateFileName.data()) : std::u16string();
    if (attrib && (wanted.empty() || !isNtfsLike(attrib->fs))) return false;
    const std::u16string name = fmGetFullName(fmResolved(spec));
    DWORD error = 0;
    WIN32_FIND_DATAW found;
    const HANDLE search = uc_FindFirstFile(name, found, error);
    if (error) return shortNameNotSet(name, wanted, u"FindFirstFile", error);
    FindClose(search);
    // The name is right already. This gives false without a message, so false alone does not mean
    // a failure.
    if (wanted == found.cAlternateFileName) return false;

    WriteEnabled writable(name, found.dwFileAttributes);
    // Both bits are compared at once, so that only read-only files pass: 0x01 does, a read-only
    // directory with 0x11 does not. Without the test flag the file is opened as it is.
    constexpr DWORD kind = FILE_ATTRIBUTE_READONLY | FILE_ATTRIBUTE_DIRECTORY;
    if (testFlag(TEST_REPLACEROSHORTNAME) && (found.dwFileAttributes & kind) == FILE_ATTRIBUTE_READONLY &&
        (error = writable.enable()))
        return shortNameNotSet(name, wanted, u"SetFileAttributes", error);
    const FileHandle file(uc_OpenObject(name, GENERIC_ALL, error));
    if (error) return shortNameNotSet(name, wanted, u"CreateFile", error);
    return SetFileShortNameW(file.get(), wanted.c_str()) ||
           shortNameNotSet(name, wanted, u"SetFileShortName", GetLastError());
}

void fioCheckEFSFile(const fileSpec_t& spec, const attrib_t& attrib) {
    constexpr std::uint64_t limit = 65536;
    const std::uint64_t size = attrib.fileSize + attrib.fileSize / 5;  // with what encryption adds
    // A file of 50000 bytes counts as 60000, below the limit. With 6000 bytes of named streams it
    // comes to 66000 and is logged; with 5000 it stays at 65000 and is skipped.
    const bool logged =
        fioAttribIsEncrypted(attrib) && size < limit && size + attrib.dep.totalNamedStreamSize > limit;
    ZAR_TRACE(TR_FILEOPS, "fioCheckEFSFile(): object %s%s%s %s\n", spec.fs, spec.hl, spec.ll,
              logged ? "was added to log file." : "skipped.");
    if (!logged) return;
    const std::u16string line = spec.fs.str().append(spec.hl).append(spec.ll) + u'\n';
    FileHandle log;
    // The log is made when it is missing, and lines go to its end as plain UTF-16 units. A failure
    // to open or write is traced and does not reach the caller.
    Rc rc = psFileOpen(log, u"EFS.log", FILE_APPEND_DATA, FILE_SHARE_READ, OPEN_ALWAYS);
    const auto* bytes = reinterpret_cast<const std::uint8_t*>(line.data());
    if (rc.ok()) rc = psFileWrite(log, {bytes, line.size() * sizeof(char16_t)});
    if (rc.failed()) traceErrorMsg(TR_FILEOPS, "LogEFSMessage() failed.\n");
}

}  // namespace zar
