// Which files an image of a mounted volume holds, by their names and inodes, and when each was changed last.
// Later backups of what has changed since then find what a date doesn't tell: what came with an old one, also
// in a folder that was moved, what changed while a clock was wrong, and what is gone.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "base/text/ds_date.h"
#include "object/file_spec.h"
#include "restore/image_record.h"
#include "restore/reconcile.h"

namespace zar {

class HeldFiles {
public:
    // Lists all below the folder where the volume is mounted.
    static void keep(const fileSpec_t& volume, const ImageMoment& moment, const std::string& folder);

    // False when there is no list of that image. What an older one names was changed before `taken`, by this
    // machine's clock.
    bool read(const fileSpec_t& volume, const ImageMoment& moment, std::uint64_t taken);
    // `path` begins below the folder.
    bool holds(std::u16string_view path, std::uint64_t fileIndex, std::uint64_t changeTime) const;

    // What of it is no longer in the folder: the content of a file that goes to the server for restores.
    std::string goneFrom(const std::string& folder) const;

private:
    struct Entry {
        std::uint64_t fileIndex = 0;
        std::uint32_t directory = 0;  // its place in the list, from 1; 0: the folder itself
        bool isDirectory = false;
        std::u16string name;
    };
    struct Look {
        std::uint64_t fileIndex = 0, changeTime = 0;
    };
    std::u16string pathOf(const Entry& entry) const;

    dsDate taken_;
    std::vector<Entry> entries_;                   // directories before what they hold
    std::unordered_map<std::size_t, Look> looks_;  // by the path's hash
    std::uint64_t changedBefore_ = 0;              // of an older list, which doesn't tell of each; else 0
};

// The file that tells of deletions, here and by its name at the server.
std::string goneListFile(const fileSpec_t& volume);
// Objects that it names, below `folder`. None when it is about another image than that of `taken`: what was
// gone then may be in this one.
std::vector<GoneObject> goneObjects(std::string_view content, const dsDate& taken,
                                    std::u16string_view folder);

}  // namespace zar
