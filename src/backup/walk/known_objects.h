// Among the extras of a request for what an image of the volume has not got. What it holds the server need
// not get as files, unless it was changed since.
#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <string_view>

namespace zar {

struct KnownObjects {
    // What was changed last at `changeTime`, a FILETIME value. Null: unknown
    std::function<bool(std::u16string_view path, std::uint64_t fileIndex, std::uint64_t changeTime)> holds;
    std::uint64_t taken = 0;       // a FILETIME value
    std::uint64_t firstLater = 0;  // the number of the first version that came afterwards; 0: unknown
};

// The lists of what images hold are files of the machine: this, then of which volume and image.
inline constexpr std::string_view imageListName = "image-files.";
// Of the last image that was made from here, `firstLater`; 0: there is none. Restores bring an image to what
// backups have found since: they say so also of what is as it was before it.
std::uint64_t numberOfLastImage();

}  // namespace zar
