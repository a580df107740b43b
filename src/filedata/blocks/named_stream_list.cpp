/*
 * Lists the streams of an object and adds up their sizes. GetNamedStreamInfo passes a ready list
 * to infoOf, which also computes the checksum; GetBackupStreamInfo gets a handle of its own and
 * lets readInfo walk through the records, which also gives totalBytes. Both ways count a named
 * stream as the bytes of its name and its data.
 */
#include "filedata/blocks/named_stream_list.h"

#include "base/crc32.h"
#include "base/files/long_path.h"
#include "base/trace/trace.h"
#include "base/win32_rc.h"
#include "filedata/codes.h"
#include "filedata/stream_finder.h"
#include "platform/files/files.h"
#include "platform/streams/streams.h"

namespace zar {
namespace {

// The system's own record of what is mounted where, on the top of a volume.
constexpr std::u16string_view mountDatabase = u"$MountMgrRemoteDataBase";

// Owns the enumeration and ends it in the destructor; a copy would end it a second time.
class Find {
public:
    Find(HANDLE file, BackupStreamHeader& header) : find_(FindFirstBackupStreamByHandle(file, &header)) {}
    ~Find() { FindCloseBackupStream(find_); }
    Find(const Find&) = delete;
    Find& operator=(const Find&) = delete;

    explicit operator bool() const { return find_ != nullptr; }
    const BackupStreamFind* operator->() const { return find_; }
    bool next(BackupStreamHeader& header) { return FindNextBackupStream(find_, &header); }

private:
    BackupStreamFind* find_;
};

Rc infoOf(DWORD error, std::vector<NamedStream> streams, BackupStreamInfo& info) {
    info = {};
    if (error) return TransWin32RC(error, u"GetNamedStreamInfo(): FindFirstStream");
    for (NamedStream& stream : streams) {
        info.namedStreamBytes += stream.size + stream.name.size() * sizeof(char16_t);
        // The sum so far goes into the next call, so the order of the streams matters.
        info.checksum = clmCalcCRC32(stream.value, info.checksum);
        // Moves the name away, so its length had to be counted before.
        info.streams.push_back({std::move(stream.name), stream.size});
    }
    return {};
}

// Closes the handle.
Rc readInfo(HANDLE file, bool isRoot, BackupStreamInfo& info) {
    info = {};
    if (GetFileType(file) != FILE_TYPE_DISK) {
        CloseHandle(file);
        return rc::notDiskFile;
    }
    BackupStreamHeader header;
    Find find(file, header);
    bool more = static_cast<bool>(find);
    while (more) {
        const std::u16string_view stream(find->name, find->nameLength / sizeof(char16_t));
        const bool named = header.id == BACKUP_ALTERNATE_DATA;
        if (!named || isRoot || stream != mountDatabase) {
            // Widened before the shift, or the high half would be lost: high 1 and low 5 give
            // 4294967301.
            info.totalBytes += std::uint64_t{find->recordHigh} << 32 | find->recordLow;
            if (named) {
                const std::uint64_t size = std::uint64_t{header.sizeHigh} << 32 | header.sizeLow;
                info.streams.push_back({std::u16string(stream), size});
                info.namedStreamBytes += size + find->nameLength;
            }
        }
        more = find.next(header);
    }
    // The loop ends in the same way at the last stream and on a failure; the error code tells
    // which. It is read before the destructor of find runs, which could change it.
    const DWORD error = GetLastError();
    return error == ERROR_NO_MORE_FILES ? Rc() : TransWin32RC(error, u"GetBackupStreamInfo()");
}

}  // namespace

Rc GetNamedStreamInfo(std::u16string_view name, BackupStreamInfo& info) {
    std::vector<NamedStream> streams;
    const DWORD error = listNamedStreams(name, streams);
    return infoOf(error, std::move(streams), info);
}
Rc GetNamedStreamInfo(HANDLE file, BackupStreamInfo& info) {
    std::vector<NamedStream> streams;
    const DWORD error = listStreamsOf(file, streams);
    return infoOf(error, std::move(streams), info);
}

Rc GetBackupStreamInfo(std::u16string_view name, bool isRoot, BackupStreamInfo& info) {
    // With this flag totalBytes stays 0, for infoOf does not fill it.
    if (testFlag(TEST_FINDEFSFILES)) return GetNamedStreamInfo(name, info);
    DWORD error = 0;
    const HANDLE file = uc_OpenObject(name, READ_CONTROL, error);
    return error ? TransWin32RC(error, u"GetBackupStreamInfo(): CreateFile") : readInfo(file, isRoot, info);
}
Rc GetBackupStreamInfo(HANDLE file, bool isRoot, BackupStreamInfo& info) {
    if (testFlag(TEST_FINDEFSFILES)) return GetNamedStreamInfo(file, info);
    // readInfo closes the handle it gets, so the caller's own must not go there.
    const HANDLE own = openHandle(shareObject(file));
    return own ? readInfo(own, isRoot, info) : TransWin32RC(GetLastError(), u"GetBackupStreamInfo()");
}

}  // namespace zar
