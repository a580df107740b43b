#include "programs/home_reserve.h"

#include "base/files/file_replacement.h"
#include "platform/files/files.h"
#include "platform/names/path_map.h"

namespace zar {

static std::u16string reserveOf(const std::string& home) {
    return windowsPathOf(home + "/machine/reserve");
}

void keepHomeReserve(const std::string& home) {
    constexpr std::size_t enough = 64 << 10;
    const std::u16string file = reserveOf(home);
    if (GetFileAttributesW(file.c_str()) == INVALID_FILE_ATTRIBUTES)
        (void)replaceFile(file, std::string(enough, ' '));
}

bool giveHomeReserve(const std::string& home) {
    return DeleteFileW(reserveOf(home).c_str());
}

}  // namespace zar
