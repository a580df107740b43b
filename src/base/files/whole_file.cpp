#include "base/files/whole_file.h"

#include <algorithm>
#include <cstdint>
#include <limits>
#include <span>
#include <string>

#include "base/codes.h"
#include "base/files/files.h"
#include "platform/files/files.h"
#include "platform/names/path_map.h"
#include "platform/processes/process.h"
#include "platform/security/accounts.h"

namespace zar {
namespace {

Rc readWhole(std::u16string_view path, auto& bytes, std::uint64_t most, DWORD access = GENERIC_READ) {
    constexpr DWORD anybody = FILE_SHARE_READ | FILE_SHARE_WRITE | FILE_SHARE_DELETE;
    bytes.clear();
    FileHandle file;
    if (const Rc rc = psFileOpen(file, path, access, anybody, OPEN_EXISTING); rc.failed()) return rc;
    std::uint64_t size = 0;
    if (psFileSeekEx(file, 0, SeekFrom::end, &size).failed() || psFileSeekEx(file, 0).failed()) size = 0;
    // A pipe has no end that anybody knows.
    constexpr std::uint64_t unlimited = std::numeric_limits<std::uint64_t>::max();
    if (size > most || (most != unlimited && GetFileType(file.get()) != FILE_TYPE_DISK))
        return rc::limitReached;
    std::size_t read = 0, done = 0;
    for (std::size_t room = static_cast<std::size_t>(size) + 1;; room = 65536) {
        bytes.resize(read + room);
        Rc rc = psFileReadFull(file, {reinterpret_cast<std::uint8_t*>(bytes.data()) + read, room}, done);
        read += done;
        if (rc.ok() && read > most) rc = rc::limitReached;
        if (rc.ok() && done == room) continue;
        bytes.resize(rc.ok() ? read : 0);
        return rc;
    }
}

}  // namespace

Rc psReadWholeFile(std::u16string_view path, std::string& bytes, std::uint64_t most) {
    return readWhole(path, bytes, most);
}

Rc psReadWholeFile(std::u16string_view path, std::vector<std::uint8_t>& bytes, std::uint64_t most) {
    return readWhole(path, bytes, most);
}

// By links of the system's own.
static bool isOpenAlready(std::u16string_view path) {
    const LinuxPath place(path);
    const std::string own = "/proc/" + std::to_string(GetCurrentProcessId()) + "/fd/";
    const std::string_view begins[] = {"/dev/stdin", "/dev/fd/", "/proc/self/fd/", own};
    return std::ranges::any_of(begins, [&](auto begin) { return place.view().starts_with(begin); });
}

// Only who looks, and would change nothing, goes through anybody's links.
Rc psReadTextOfPeople(std::u16string_view path, std::string& bytes, std::uint64_t most) {
    const bool isToldToOthers = RunningAsAdministrator() && !isOpenAlready(path);
    return readWhole(path, bytes, most, isToldToOthers ? GENERIC_READ | FILE_WRITE_ATTRIBUTES : GENERIC_READ);
}

}  // namespace zar
