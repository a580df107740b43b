// What a directory holds, by the names. A disk that fails half way is an error here; the loop over
// std::filesystem::directory_iterator would throw.
#pragma once

#include <filesystem>
#include <string>
#include <system_error>
#include <vector>

namespace zar {

inline std::vector<std::string> namesIn(const std::filesystem::path& directory, std::error_code& error) {
    std::vector<std::string> names;
    std::filesystem::directory_iterator entry(directory, error);
    for (; !error && entry != std::filesystem::directory_iterator(); entry.increment(error))
        names.push_back(entry->path().filename());
    return names;
}

}  // namespace zar
