#include "backup/walk/known_objects.h"

#include <algorithm>
#include <filesystem>
#include <limits>
#include <system_error>

#include "base/current.h"
#include "platform/files/names_in.h"
#include "platform/machine.h"
#include "platform/text/digits.h"

namespace zar {

std::uint64_t numberOfLastImage() {
    const Machine* const machine = current<Machine>();
    std::uint64_t last = 0;
    std::error_code error;
    if (!machine) return last;
    const std::filesystem::path start = machine->file(std::string(imageListName));
    for (const std::string& name : namesIn(start.parent_path(), error)) {
        if (!name.starts_with(imageListName) || std::ranges::count(name, '.') != 3) continue;  // an older one
        last = std::max(last, leadingNumber<std::uint64_t>(name.substr(name.rfind('.') + 1)));
    }
    // What can't be looked at may be of one that was made just now.
    if (error && error != std::errc::no_such_file_or_directory)
        return std::numeric_limits<std::uint64_t>::max();
    return last;
}

}  // namespace zar
