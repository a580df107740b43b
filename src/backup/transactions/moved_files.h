// Files that the server has by a name which they got while the request was carried out. One that is back at
// an old place since does not keep that name as well.
#pragma once

#include <cstdint>
#include <unordered_set>

namespace zar {

// One of the request's extras, from before its walk on. Current while what is gone is taken.
struct MovedFiles {
    // Volumes in one folder may give the same numbers. 0 where its disk has none.
    static std::uint64_t numberOf(std::uint64_t volume, std::uint64_t fileIndex) {
        return fileIndex == 0 ? 0 : fileIndex ^ volume * 0x9E37'79B9'7F4A'7C15;
    }

    std::unordered_set<std::uint64_t> numbers;
};

}  // namespace zar
