// Files that nobody may change, whatever their owner and mode say.
#pragma once

#include <optional>
#include <string>

namespace zar {

struct Unchangeable {
    std::string place;
    char flag = 0;  // as lsattr shows it
};
// The file itself, or the folder that it lies in.
std::optional<Unchangeable> unchangeableAt(const std::string& path);

}  // namespace zar
