// Among the extras of a request for what an image of the volume has not got. What it holds the server need
// not get as files, unless it was changed since.
#pragma once

#include <cstdint>
#include <functional>
#include <string_view>

namespace zar {

struct KnownObjects {
    std::function<bool(std::u16string_view path, std::uint64_t fileIndex)> holds;  // null: unknown
    std::uint64_t taken = 0;                                                       // a FILETIME value
};

}  // namespace zar
