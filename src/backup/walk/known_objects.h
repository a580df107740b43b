// Among the extras of an incremental request: what an image of the volume holds. The server need not get that
// as files, unless it was changed since.
#pragma once

#include <cstdint>
#include <functional>
#include <string_view>

namespace zar {

struct KnownObjects {
    std::function<bool(std::u16string_view path, std::uint64_t fileIndex)> holds;
    std::uint64_t taken = 0;  // a FILETIME value
};

}  // namespace zar
