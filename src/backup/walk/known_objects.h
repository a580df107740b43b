// Among the extras of a request by date: what was there at that date, where somebody knows it. Other objects
// are new, whatever their dates say.
#pragma once

#include <cstdint>
#include <functional>
#include <string_view>

namespace zar {

struct KnownObjects {
    std::function<bool(std::u16string_view path, std::uint64_t fileIndex)> holds;
};

}  // namespace zar
