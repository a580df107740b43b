/*
 * Keeps a file of 64 KiB in the home folder, whose space can be given back piece by piece.
 */
#include "programs/home_reserve.h"

#include <cstdint>

#include "base/files/file_replacement.h"
#include "base/files/files.h"
#include "platform/files/files.h"
#include "platform/names/path_map.h"

namespace zar {

static std::u16string reserveOf(const std::string& home) {
    return windowsPathOf(home + "/machine/reserve");
}

void keepHomeReserve(const std::string& home) {
    constexpr std::size_t enough = 64 << 10;
    const std::u16string file = reserveOf(home);
    std::uint64_t size = 0;
    // A missing file and one that has been cut are both written anew at full size.
    if (psFileGetFileSize(file, size).failed() || size < enough)
        (void)replaceFile(file, std::string(enough, ' '));
}

bool giveHomeReserve(const std::string& home) {
    // Each call cuts 8 KiB off the end, so a full reserve lasts for eight; then the seek would go
    // before the start, and the answer is false.
    constexpr std::int64_t once = 8 << 10;
    FileHandle file;
    return psFileOpen(file, reserveOf(home), GENERIC_WRITE, FILE_SHARE_READ | FILE_SHARE_WRITE, OPEN_EXISTING)
               .ok() &&
           psFileSeekEx(file, -once, SeekFrom::end).ok() && SetEndOfFile(file.get());
}

}  // namespace zar
