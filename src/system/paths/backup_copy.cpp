#include "system/paths/backup_copy.h"

#include <memory>
#include <string>

#include "base/files/files.h"
#include "base/files/long_path.h"
#include "base/messages/messages.h"
#include "base/trace/trace.h"
#include "base/win32_rc.h"
#include "platform/errors.h"
#include "platform/streams/streams.h"

namespace zar {
namespace {

constexpr DWORD blockSize = 524288;
constexpr DWORD shareAll = FILE_SHARE_READ | FILE_SHARE_WRITE | FILE_SHARE_DELETE;

using StreamCall = BOOL (*)(HANDLE, BYTE*, DWORD, DWORD*, BOOL, BOOL, void**);

BOOL writeBlock(HANDLE file, BYTE* buffer, DWORD count, DWORD* done, BOOL abort, BOOL security,
                void** context) {
    return BackupWrite(file, buffer, count, done, abort, security, context);
}

// One file and the place that BackupRead or BackupWrite has reached in it.
class BackupStream : NoCopy {
public:
    BackupStream(const FileHandle& file, StreamCall call) : file_(file), call_(call) {}
    ~BackupStream() {
        DWORD done = 0;
        if (context_) call_(file_.get(), nullptr, 0, &done, true, true, &context_);
    }

    bool move(BYTE* buffer, DWORD count, DWORD& done) {
        return call_(file_.get(), buffer, count, &done, false, true, &context_);
    }

private:
    const FileHandle& file_;
    StreamCall call_;
    void* context_ = nullptr;
};

Rc openSource(std::u16string_view name, FileHandle& file) {
    DWORD error = 0;
    file = FileHandle(
        uc_CreateFile(name, GENERIC_READ, FILE_SHARE_READ, OPEN_EXISTING, FILE_FLAG_BACKUP_SEMANTICS, error));
    return file.isOpen() ? Rc() : TransWin32RC(error, u"psFileBackupCopy(): CreateFile");
}

// This computer may not reach itself through the network: then the name's local form does.
// A file loses what it had, named streams included.
Rc openDestination(std::u16string& name, bool directory, FileHandle& file) {
    const auto open = [&](DWORD& error) {
        file = FileHandle(uc_CreateFile(name, GENERIC_WRITE | WRITE_OWNER | WRITE_DAC, shareAll,
                                        directory ? OPEN_ALWAYS : CREATE_ALWAYS, FILE_FLAG_BACKUP_SEMANTICS,
                                        error));
        return file.isOpen();
    };
    DWORD error = 0;
    if (open(error)) return {};
    if (error == ERROR_BAD_NETPATH || error == ERROR_BAD_NET_NAME) {
        if (const auto local = psFileLocalName(name)) {
            ZAR_TRACE(TR_FILEOPS, "can't access unc path '%s', retry with '%s'\n", name, *local);
            name = *local;
            if (open(error)) return {};
        }
    }
    return TransWin32RC(error, u"psFileBackupCopy(): CreateFile");
}

void copyTimes(std::u16string_view source, const FileHandle& destination) {
    WIN32_FILE_ATTRIBUTE_DATA facts;
    const char* step = "FindFirstFile";
    DWORD error = uc_GetFileAttributesEx(source, facts);
    if (error == ERROR_SUCCESS) {
        step = "SetFileTime";
        if (!SetFileTime(destination.get(), &facts.ftCreationTime, &facts.ftLastAccessTime,
                         &facts.ftLastWriteTime))
            error = GetLastError();
    }
    if (error != ERROR_SUCCESS) nlMsgTextLogW(1800, source, step, error);
}

Rc copyStreams(const FileHandle& from, const FileHandle& to, const std::function<Rc(DWORD)>& written) {
    const auto buffer = std::make_unique_for_overwrite<BYTE[]>(blockSize);
    BackupStream source(from, BackupRead);
    BackupStream target(to, writeBlock);
    while (true) {
        DWORD count = 0;
        if (!source.move(buffer.get(), blockSize, count))
            return TransWin32RC(GetLastError(), u"psFileBackupCopy(): BackupRead");
        if (count == 0) return {};
        DWORD done = 0;
        if (!target.move(buffer.get(), count, done))
            return TransWin32RC(GetLastError(), u"psFileBackupCopy(): BackupWrite");
        if (done != count) return rc::writeFailed;
        if (written(count) == rc::abortedByUser) return rc::abortedByUser;
    }
}

DWORD attributesOf(std::u16string_view name) {
    DWORD error = 0;
    return uc_GetFileAttributes(name, error);
}

Rc copy(std::u16string_view source, std::u16string_view destination, DWORD attributes, CopyTimes times,
        const std::function<Rc(DWORD)>& written) {
    ZAR_TRACE(TR_FILEOPS, "psFileBackupCopy: copy file '%s' to '%s'\n", source, destination);
    FileHandle from, to;
    if (const Rc rc = openSource(source, from); rc.failed()) return rc;
    std::u16string name(destination);
    if (const Rc rc = openDestination(name, attributes & FILE_ATTRIBUTE_DIRECTORY, to); rc.failed())
        return rc;
    Rc rc = copyStreams(from, to, written);
    if (rc.ok() && times == CopyTimes::yes) copyTimes(source, to);
    // A file server may refuse what was written only now.
    if (const Rc closed = to.close(); rc.ok()) rc = closed;
    DWORD ignored = 0;
    if (rc == rc::abortedByUser) uc_DeleteFile(name, ignored);
    return rc;
}

}  // namespace

Rc psFileBackupCopy(std::u16string_view source, std::u16string_view destination, CopyTimes times) {
    return copy(source, destination, attributesOf(source), times, [](DWORD) { return Rc(); });
}

Rc psFileBackupCopy(std::u16string_view source, std::u16string_view destination, CopyTimes times,
                    const CopyProgress& progress) {
    const DWORD attributes = attributesOf(source);
    const Rc rc = copy(source, destination, attributes, times,
                       [&](DWORD bytes) { return progress(source, destination, bytes); });
    DWORD error = 0;
    if (rc.ok() && attributes != INVALID_FILE_ATTRIBUTES &&
        !uc_SetFileAttributes(destination, attributes, error))
        ZAR_TRACE(TR_FILEOPS, "psFileBackupCopy: the attributes of '%s' can't be set: %u\n", destination,
                  error);
    return rc;
}

}  // namespace zar
