// What a directory holds, by the names. A disk that fails half way is an error here; the loop over
// std::filesystem::directory_iterator would throw, and without memory end the program.
#pragma once

#include <dirent.h>

#include <cerrno>
#include <filesystem>
#include <memory>
#include <string>
#include <system_error>
#include <vector>

namespace zar {

inline std::vector<std::string> namesIn(const std::filesystem::path& directory, std::error_code& error) {
    std::vector<std::string> names;
    const auto close = [](DIR* open) { ::closedir(open); };
    const std::unique_ptr<DIR, decltype(close)> open(::opendir(directory.c_str()));
    errno = open ? 0 : errno;
    while (const dirent* const entry = open ? ::readdir(open.get()) : nullptr) {
        const std::string name = entry->d_name;
        if (name != "." && name != "..") names.push_back(name);
        errno = 0;
    }
    error.assign(errno, std::generic_category());
    return names;
}

}  // namespace zar
