#include "platform/files/exchange.h"

#include <fcntl.h>
#include <stdio.h>

#include <cerrno>

#include "platform/errors.h"
#include "platform/names/path_map.h"

namespace zar {

DWORD exchangeNames(std::u16string_view one, std::u16string_view other) {
    const LinuxPath first(one, LinuxPath::For::changing), second(other, LinuxPath::For::changing);
    if (first.error() || second.error()) return first.error() ? first.error() : second.error();
    if (renameat2(AT_FDCWD, first.c_str(), AT_FDCWD, second.c_str(), RENAME_EXCHANGE) == 0) return 0;
    return errno == EINVAL || errno == ENOSYS ? ERROR_NOT_SUPPORTED : errorFromErrno(errno);
}

}  // namespace zar
