/*
 * Lists the named streams of an object with their sizes, in two ways. GetBackupStreamInfo walks
 * the backup streams of an open handle and adds up the size of their records too; under
 * TEST_FINDEFSFILES it hands over to GetNamedStreamInfo, which searches by name and counts named
 * streams only. Both empty the result first, so nothing from an earlier object stays in it.
 */
#include "filedata/named_stream_list.h"

#include "base/long_path.h"
#include "base/trace.h"
#include "base/win32_rc.h"
#include "filedata/stream_finder.h"
#include "platform/files.h"
#include "platform/streams.h"

namespace zar {
namespace {

// The system's own record of what is mounted where, on the top of a volume.
constexpr std::u16string_view mountDatabase = u"$MountMgrRemoteDataBase";

// Ends the search on whichever way the function is left. A copy would end it a second time, so
// there is none.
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

}  // namespace

Rc GetNamedStreamInfo(std::u16string_view name, BackupStreamInfo& info) {
    info = {};
    WIN32_FIND_STREAM_DATA found;
    const HANDLE search =
        FindFirstStreamW(w32AddLongPathPrefix(name).c_str(), FindStreamInfoStandard, &found, 0);
    // The end of the list at the very first step means an object without streams, which is a
    // success with an empty list.
    if (search == INVALID_HANDLE_VALUE)
        return GetLastError() == ERROR_HANDLE_EOF
                   ? Rc()
                   : TransWin32RC(GetLastError(), u"GetNamedStreamInfo(): FindFirstStream");
    do {
        std::u16string_view stream(found.cStreamName);  // ":name:$DATA"
        // ":notes:$DATA" becomes "notes", while "::$DATA" leaves nothing.
        stream.remove_prefix(1);
        stream = stream.substr(0, stream.find(u':'));
        if (stream.empty()) continue;  // the file's data
        const auto size = static_cast<std::uint64_t>(found.StreamSize.QuadPart);
        info.streams.push_back({std::u16string(stream), size});
        // A name counts two bytes for each character: "notes" with 100 bytes of content adds 110.
        info.namedStreamBytes += size + stream.size() * sizeof(char16_t);
    } while (FindNextStreamW(search, &found));
    FindClose(search);
    return {};
}

Rc GetBackupStreamInfo(std::u16string_view name, bool isRoot, BackupStreamInfo& info) {
    info = {};
    if (testFlag(TEST_FINDEFSFILES)) return GetNamedStreamInfo(name, info);

    DWORD error = 0;
    // Backup semantics allow a directory to be opened, and the reparse flag opens a link itself
    // and not its target.
    const HANDLE file = uc_CreateFile(name, READ_CONTROL, FILE_SHARE_READ | FILE_SHARE_WRITE, OPEN_EXISTING,
                                      FILE_FLAG_BACKUP_SEMANTICS | FILE_FLAG_OPEN_REPARSE_POINT, error);
    if (error) return TransWin32RC(error, u"GetBackupStreamInfo(): CreateFile");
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
        // Away from the top of a volume a stream with the mount database's name is left out of the
        // list and of both sums.
        if (!named || isRoot || stream != mountDatabase) {
            // Widened before the shift, which would push the upper half out of 32 bits: high 1 and
            // low 5 make 4294967301.
            info.totalBytes += std::uint64_t{find->recordHigh} << 32 | find->recordLow;
            if (named) {
                const std::uint64_t size = std::uint64_t{header.sizeHigh} << 32 | header.sizeLow;
                info.streams.push_back({std::u16string(stream), size});
                info.namedStreamBytes += size + find->nameLength;
            }
        }
        more = find.next(header);
    }
    // Taken before the search is closed, which may set another error. Running out of streams is
    // the regular end.
    error = GetLastError();
    return error == ERROR_NO_MORE_FILES ? Rc() : TransWin32RC(error, u"GetBackupStreamInfo()");
}

}  // namespace zar
