#include "disks/vhdx/placed_file.h"

#include <algorithm>
#include <utility>

#include "base/codes.h"
#include "base/win32_rc.h"
#include "platform/errors.h"
#include "platform/files/disk_sync.h"
#include "platform/files/files.h"
#include "system/paths/unc_names.h"

namespace zar {
namespace {

constexpr std::size_t mostAtOnce = 1 << 30;

OVERLAPPED placeOf(std::uint64_t at) {
    return {static_cast<DWORD>(at), static_cast<DWORD>(at >> 32)};
}

}  // namespace

Rc PlacedFile::open(std::u16string_view path, Use use) {
    // Who asks for more than to read goes through no link of somebody else. What is in a disk comes back
    // where its owner may read it.
    const DWORD access = GENERIC_READ | (use == Use::read ? FILE_WRITE_ATTRIBUTES : GENERIC_WRITE);
    const DWORD disposition = use == Use::create ? CREATE_NEW : OPEN_EXISTING;
    const DWORD share = FILE_SHARE_READ | FILE_SHARE_WRITE | FILE_SHARE_DELETE;
    Rc rc = psFileOpen(file_, path, access, share, disposition);
    LocalName local;
    if (rc.failed() && psGetNonUncName(path, local).ok() && local.path != path)
        rc = psFileOpen(file_, local.path, access, share, disposition);
    return rc.ok() ? psFileSeekEx(file_, 0, SeekFrom::end, &size_) : rc;
}

Rc PlacedFile::resize(std::uint64_t size) {
    if (const Rc rc = psFileSeekEx(file_, static_cast<std::int64_t>(size)); rc.failed()) return rc;
    if (!SetEndOfFile(file_.get())) return TransWin32RC(GetLastError(), u"PlacedFile::resize() SetEndOfFile");
    size_ = size;
    return {};
}

Rc PlacedFile::reserve(std::uint64_t size) {
    const FILE_ALLOCATION_INFO room{{static_cast<LONGLONG>(size)}};
    if (SetFileInformationByHandle(file_.get(), FileAllocationInfo, &room, sizeof room) ||
        GetLastError() == ERROR_NOT_SUPPORTED)
        return {};
    return TransWin32RC(GetLastError(), u"PlacedFile::reserve() SetFileInformationByHandle");
}

Rc PlacedFile::read(std::uint64_t at, std::span<std::uint8_t> room) const {
    while (!room.empty()) {
        OVERLAPPED place = placeOf(at);
        DWORD done = 0;
        if (!ReadFile(file_.get(), room.data(), static_cast<DWORD>(std::min(room.size(), mostAtOnce)), &done,
                      &place))
            return TransWin32RC(GetLastError(), u"PlacedFile::read() ReadFile");
        if (done == 0) return rc::readFailed;
        at += done;
        room = room.subspan(done);
    }
    return {};
}

Rc PlacedFile::write(std::uint64_t at, std::span<const std::uint8_t> bytes) {
    const std::size_t count = bytes.size();
    while (!bytes.empty()) {
        OVERLAPPED place = placeOf(at);
        DWORD done = 0;
        if (!WriteFile(file_.get(), bytes.data(), static_cast<DWORD>(std::min(bytes.size(), mostAtOnce)),
                       &done, &place))
            return TransWin32RC(GetLastError(), u"PlacedFile::write() WriteFile");
        if (done == 0) return rc::writeFailed;
        at += done;
        size_ = std::max(size_, at);
        bytes = bytes.subspan(done);
    }
    // On its way to the disk while the next data comes: else all of that is left for the end.
    constexpr std::uint64_t portion = 32 << 20;
    const std::uint64_t before = std::exchange(written_, written_ + count);
    if (before / portion != written_ / portion) startWriteBack(file_.get(), 0, 0);
    return {};
}

std::vector<std::uint8_t> PlacedFile::part(std::uint64_t at, std::uint64_t count) const {
    constexpr std::uint64_t most = 1 << 20;
    if (count > most || at > size_ || count > size_ - at) return {};
    std::vector<std::uint8_t> bytes(count);
    if (read(at, bytes).failed()) return {};
    return bytes;
}

}  // namespace zar
