#include "base/files/whole_file.h"

#include <span>

#include "base/codes.h"
#include "base/files/files.h"
#include "platform/files/files.h"

namespace zar {
namespace {

Rc readWhole(std::u16string_view path, auto& bytes, std::uint64_t most) {
    constexpr DWORD anybody = FILE_SHARE_READ | FILE_SHARE_WRITE | FILE_SHARE_DELETE;
    bytes.clear();
    FileHandle file;
    if (const Rc rc = psFileOpen(file, path, GENERIC_READ, anybody, OPEN_EXISTING); rc.failed()) return rc;
    std::uint64_t size = 0;
    if (psFileSeekEx(file, 0, SeekFrom::end, &size).failed() || psFileSeekEx(file, 0).failed()) size = 0;
    if (size > most) return rc::limitReached;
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

}  // namespace zar
