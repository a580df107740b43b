/*
 * Keeps the names met for each file, spread over parts with a mutex each, so that threads whose
 * files fall into different parts don't wait for each other.
 */
#include "platform/link_index.h"

#include <algorithm>

namespace zar {

void LinkIndex::add(std::uint64_t volume, std::uint64_t file, std::string_view directory,
                    std::string_view name) {
    // Joined as they are, so the directory has to bring its own slash at the end.
    std::string path(directory);
    path += name;
    Part& part = parts_[file % parts_.size()];
    const std::lock_guard lock(part.mutex);
    std::vector<std::string>& names = part.files[{volume, file}];
    if (std::find(names.begin(), names.end(), path) == names.end()) names.push_back(std::move(path));
}

std::vector<std::string> LinkIndex::namesOf(std::uint64_t volume, std::uint64_t file) const {
    const Part& part = parts_[file % parts_.size()];
    const std::lock_guard lock(part.mutex);
    // find adds no empty entry for an unknown file, and the names are copied before the lock goes.
    const auto found = part.files.find({volume, file});
    return found == part.files.end() ? std::vector<std::string>{} : found->second;
}

}  // namespace zar
