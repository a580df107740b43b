/*
 * Lists the streams of a file by reading each header and name from the system's backup interface
 * and seeking past the data. A find-first call makes the context and gets its first record from
 * FindNextBackupStream; each later call first skips the data of the stream told before. The
 * position lives in the context, so its calls must follow one another and end with the close,
 * which releases the backup context, the handle and the memory. A second, separate pair of
 * functions walks a linked list of names and frees it.
 */
#include "filedata/stream_finder.h"

#include <cstdlib>
#include <cstring>
#include <new>
#include <string>
#include <string_view>

#include "platform/errors.h"
#include "platform/files/files.h"
#include "platform/streams/streams.h"

#define EXPORTED [[gnu::visibility("default")]]

namespace {

constexpr std::u16string_view dataSuffix = u":$DATA";

BOOL fail(DWORD error) {
    SetLastError(error);
    return FALSE;
}

BOOL skipData(BackupStreamFind& find) {
    DWORD low = 0, high = 0;
    // Cleared first, so that a failed seek that sets no error can be told from one that does. No
    // error and nothing skipped is taken as the end of the streams, all else as a read fault.
    SetLastError(ERROR_SUCCESS);
    if (BackupSeek(find.file, find.skipLow, find.skipHigh, &low, &high, &find.backupContext)) return TRUE;
    return fail(GetLastError() == ERROR_SUCCESS && low == 0 && high == 0 ? ERROR_NO_MORE_FILES
                                                                         : ERROR_READ_FAULT);
}

BOOL readName(BackupStreamFind& find, DWORD size) {
    // Emptied before the early return, so a stream without a name doesn't show the name of the one
    // before.
    find.name[0] = 0;
    find.nameLength = 0;
    if (size == 0) return TRUE;
    // With both of the parts that are taken off.
    constexpr std::size_t most = backupStreamNameRoom + dataSuffix.size();
    WCHAR whole[most];
    // The size comes from the stream header and is in bytes, so it is checked before the read
    // fills the array on the stack: 2056 units, or 4112 bytes.
    if (size > sizeof whole) return fail(ERROR_MORE_DATA);
    DWORD done = 0;
    if (!BackupRead(find.file, reinterpret_cast<BYTE*>(whole), size, &done, FALSE, TRUE, &find.backupContext))
        return FALSE;
    std::u16string_view name(whole, done / sizeof(WCHAR));
    // ":note:$DATA" becomes "note", with a nameLength of 8. The suffix has to go first: a bare
    // ":$DATA" without its colon would no longer match, and "$DATA" would be left as the name.
    if (name.ends_with(dataSuffix)) name.remove_suffix(dataSuffix.size());
    if (name.starts_with(u':')) name.remove_prefix(1);
    // With >= one unit stays free for the closing zero, so 2049 units are the longest name.
    if (name.size() >= backupStreamNameRoom) return fail(ERROR_MORE_DATA);
    name.copy(find.name, name.size());
    find.name[name.size()] = 0;
    find.nameLength = static_cast<DWORD>(name.size() * sizeof(WCHAR));
    return TRUE;
}

}  // namespace

extern "C" {

EXPORTED BackupStreamFind* FindFirstBackupStream(const WCHAR* fileName, BackupStreamHeader* header) {
    const HANDLE file = CreateFileW(fileName, GENERIC_READ, FILE_SHARE_READ | FILE_SHARE_WRITE, nullptr,
                                    OPEN_EXISTING, FILE_FLAG_BACKUP_SEMANTICS, nullptr);
    return file == INVALID_HANDLE_VALUE ? nullptr : FindFirstBackupStreamByHandle(file, header);
}

EXPORTED BackupStreamFind* FindFirstBackupStreamByHandle(HANDLE file, BackupStreamHeader* header) {
    auto* find = new (std::nothrow) BackupStreamFind{};
    if (!find) {
        // The handle was given away with the call, so it is closed even when there is no context
        // to own it. The error is set afterwards, because closing may change it.
        CloseHandle(file);
        SetLastError(ERROR_OUTOFMEMORY);
        return nullptr;
    }
    find->file = file;
    find->headerLength = sizeof *header;
    if (FindNextBackupStream(find, header)) return find;
    // Kept across the close, which may overwrite the thread's last error.
    const DWORD error = GetLastError();
    FindCloseBackupStream(find);
    SetLastError(error);
    return nullptr;
}

EXPORTED BOOL FindNextBackupStream(BackupStreamFind* find, BackupStreamHeader* header) {
    if (find->streamCount > 0 && !skipData(*find)) return FALSE;
    DWORD done = 0;
    // A denied read that brought no bytes is told as the end of the streams; other failures keep
    // the error that BackupRead set.
    if (!BackupRead(find->file, reinterpret_cast<BYTE*>(header), find->headerLength, &done, FALSE, TRUE,
                    &find->backupContext))
        return GetLastError() == ERROR_ACCESS_DENIED && done == 0 ? fail(ERROR_NO_MORE_FILES) : FALSE;
    if (done == 0) return fail(ERROR_NO_MORE_FILES);
    if (!readName(*find, header->nameSize)) return FALSE;
    ++find->streamCount;
    find->skipLow = header->sizeLow;
    find->skipHigh = header->sizeHigh;
    // A name of 22 bytes and 100 bytes of data make a record of 20 + 22 + 100 = 142. The sum is
    // done in 64 bits, since the data alone may pass 4 GiB.
    const std::uint64_t record =
        sizeof *header + header->nameSize + (std::uint64_t{header->sizeHigh} << 32 | header->sizeLow);
    find->recordLow = static_cast<DWORD>(record);
    find->recordHigh = static_cast<DWORD>(record >> 32);
    return TRUE;
}

EXPORTED BOOL FindCloseBackupStream(BackupStreamFind* find) {
    if (!find) return TRUE;
    // The call with abort set frees what BackupRead keeps in backupContext. It needs the file, so
    // it comes before CloseHandle.
    BackupRead(find->file, nullptr, 0, nullptr, TRUE, FALSE, &find->backupContext);
    CloseHandle(find->file);
    delete find;
    return TRUE;
}

EXPORTED BOOL FindNextNamedStream(NamedStreamFind* find, NamedStreamRecord* record, DWORD* error) {
    const auto answer = [error](DWORD code) {
        *error = code;
        return code == ERROR_SUCCESS ? TRUE : FALSE;
    };
    if (!find) return answer(ERROR_INVALID_PARAMETER);
    NamedStreamNode* node = find->current ? find->current->next : nullptr;
    if (!node) return answer(ERROR_NO_MORE_FILES);
    // The size counts the first ':', so 10 bytes give 4 units of name. Sizes below one unit are
    // caught first, because 0 - 1 would wrap to a huge number.
    const std::size_t units = node->nameSize < sizeof(WCHAR) ? 0 : node->nameSize / sizeof(WCHAR) - 1;
    if (units >= std::size(record->name)) return answer(ERROR_MORE_DATA);
    std::u16string_view name(node->name + 1, units);
    // Without the suffix find() gives npos and substr() keeps the whole name. The record is zeroed
    // before the copy and `units` is below 1024, so the name ends with a zero.
    name = name.substr(0, name.find(dataSuffix));
    *record = {node->value, node->nameSize, {}};
    name.copy(record->name, name.size());
    find->current = node;
    return answer(ERROR_SUCCESS);
}

EXPORTED BOOL FindCloseNamedStream(NamedStreamFind* find, DWORD* error) {
    *error = find ? ERROR_SUCCESS : ERROR_INVALID_PARAMETER;
    if (!find) return FALSE;
    // The block's address is stored in the context, so the block must go first.
    std::free(find->block);
    std::free(find);
    return TRUE;
}
}
