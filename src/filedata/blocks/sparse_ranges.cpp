#include "filedata/blocks/sparse_ranges.h"

#include <algorithm>

#include "base/codes.h"
#include "base/files/files.h"
#include "base/files/long_path.h"
#include "base/win32_rc.h"
#include "platform/files/files.h"
#include "platform/volumes/device_control.h"

namespace zar {

Rc QueryAllocatedRanges(HANDLE file, std::uint64_t fileSize, std::vector<SparseRange>& ranges) {
    constexpr std::size_t atOnce = 2048;
    ranges.clear();
    std::vector<FILE_ALLOCATED_RANGE_BUFFER> found(atOnce);
    FILE_ALLOCATED_RANGE_BUFFER rest{{0}, {static_cast<LONGLONG>(fileSize)}};
    for (bool more = true; more;) {
        DWORD size = 0;
        more = !DeviceIoControl(file, FSCTL_QUERY_ALLOCATED_RANGES, &rest, sizeof rest, found.data(),
                                static_cast<DWORD>(found.size() * sizeof rest), &size, nullptr);
        const DWORD error = more ? GetLastError() : ERROR_SUCCESS;
        if (error && error != ERROR_MORE_DATA)
            return TransWin32RC(error, u"QueryAllocatedRanges(): DeviceIoControl");
        const std::size_t count = size / sizeof rest;
        if (more && count == 0) return rc::systemError;
        for (std::size_t i = 0; i < count; ++i)
            ranges.push_back({static_cast<std::uint64_t>(found[i].FileOffset.QuadPart),
                              static_cast<std::uint64_t>(found[i].Length.QuadPart)});
        if (!more) break;
        rest.FileOffset.QuadPart = static_cast<LONGLONG>(ranges.back().end());
        rest.Length.QuadPart = static_cast<LONGLONG>(fileSize - ranges.back().end());
    }
    return {};
}

Rc QueryAllocatedRanges(std::u16string_view name, std::vector<SparseRange>& ranges) {
    ranges.clear();
    DWORD error = 0;
    const FileHandle file(uc_OpenObject(name, GENERIC_READ, error));
    if (error == ERROR_FILE_NOT_FOUND || error == ERROR_PATH_NOT_FOUND) return {};
    if (error) return TransWin32RC(error, u"QueryAllocatedRanges(): CreateFile");
    LARGE_INTEGER size;
    if (!GetFileSizeEx(file.get(), &size))
        return TransWin32RC(GetLastError(), u"QueryAllocatedRanges(): GetFileSize");
    return QueryAllocatedRanges(file.get(), static_cast<std::uint64_t>(size.QuadPart), ranges);
}

void joinRanges(std::vector<SparseRange>& ranges, std::size_t most) {
    if (ranges.size() <= most) return;
    std::vector<std::uint64_t> holes;
    for (std::size_t i = 1; i < ranges.size(); ++i) holes.push_back(ranges[i].offset - ranges[i - 1].end());
    // Holes that are larger than this one stay.
    const auto smallest = holes.begin() + static_cast<std::ptrdiff_t>(ranges.size() - most - 1);
    std::nth_element(holes.begin(), smallest, holes.end());
    const std::uint64_t closed = *smallest;
    std::size_t kept = 0;
    for (std::size_t i = 1; i < ranges.size(); ++i) {
        if (ranges[i].offset - ranges[kept].end() <= closed)
            ranges[kept].length = ranges[i].end() - ranges[kept].offset;
        else
            ranges[++kept] = ranges[i];
    }
    ranges.resize(kept + 1);
}

}  // namespace zar
