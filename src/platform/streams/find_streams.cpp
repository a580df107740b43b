// FindFirstStreamW and its next call.
#include <algorithm>

#include "platform/files/file_facts.h"
#include "platform/files/files.h"
#include "platform/names/name_errors.h"
#include "platform/names/path_map.h"
#include "platform/streams/named_streams.h"
#include "platform/streams/streams.h"

using namespace zar;

namespace {

// Holds the list as it was when begin ran; next hands it out one by one, with taken_ as the place.
// Streams made or removed later don't show.
class StreamSearch : public KernelObject {
public:
    DWORD begin(const LinuxPath& path) {
        if (path.error()) return path.error();
        const ObjectRef object(path.c_str());
        DirectoryEntry entry;
        if (const DWORD error = describe(object, entry))
            return error == ERROR_FILE_NOT_FOUND ? nameError(path, ENOENT) : error;
        if (const DWORD error = listNamedStreams(object, streams_)) return error;
        constexpr DWORD withoutData =
            FILE_ATTRIBUTE_DIRECTORY | FILE_ATTRIBUTE_REPARSE_POINT | FILE_ATTRIBUTE_DEVICE;
        // listNamedStreams doesn't give the unnamed data, so it is put in front. Its empty name
        // becomes "::$DATA" in next.
        if (!(entry.attributes & withoutData)) streams_.insert(streams_.begin(), {u"", entry.size, {}});
        return 0;
    }

    bool next(WIN32_FIND_STREAM_DATA& found) {
        if (taken_ == streams_.size()) return failWith(ERROR_HANDLE_EOF);
        const NamedStream& stream = streams_[taken_++];
        const std::u16string name = u":" + stream.name + u":$DATA";
        // Cuts a name that is too long and leaves room for the closing zero.
        const std::size_t length = std::min(name.size(), std::size(found.cStreamName) - 1);
        name.copy(found.cStreamName, length);
        found.cStreamName[length] = 0;
        found.StreamSize.QuadPart = static_cast<LONGLONG>(stream.size);
        return true;
    }

private:
    std::vector<NamedStream> streams_;
    std::size_t taken_ = 0;
};

}  // namespace

// Takes the first stream before a handle exists, so a search without results needs no closing. A
// directory without named streams fails here with ERROR_HANDLE_EOF, which next has set.
HANDLE FindFirstStreamW(const WCHAR* name, STREAM_INFO_LEVELS, WIN32_FIND_STREAM_DATA* found, DWORD) {
    auto search = std::make_shared<StreamSearch>();
    if (const DWORD error = search->begin(LinuxPath(name))) {
        SetLastError(error);
        return INVALID_HANDLE_VALUE;
    }
    if (!search->next(*found)) return INVALID_HANDLE_VALUE;
    const HANDLE handle = openHandle(std::move(search));
    // openHandle answers null on failure, but callers of this function compare with
    // INVALID_HANDLE_VALUE.
    return handle ? handle : INVALID_HANDLE_VALUE;
}

BOOL FindNextStreamW(HANDLE handle, WIN32_FIND_STREAM_DATA* found) {
    auto* search = objectOf<StreamSearch>(handle);
    return search && search->next(*found);
}
