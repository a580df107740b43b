// Tables as whole files of the local disk. They can be made again, so they are not brought to the disk before
// they count; but one that could not be written whole is a failure at once.
#pragma once

#include <cstddef>
#include <cstdint>
#include <initializer_list>
#include <span>
#include <string_view>
#include <vector>

#include "base/rc.h"

namespace zar {

// rc::tablesDamaged for a file that is missing or longer than the limit.
Rc readWholeFile(std::u16string_view path, std::size_t limit, std::vector<std::uint8_t>& bytes);

Rc writeWholeFile(std::u16string_view path, std::initializer_list<std::span<const std::uint8_t>> parts);

}  // namespace zar
