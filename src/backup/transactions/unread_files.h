// Files and folders of a run that could not be read. One of them may be what had another name: of what is
// gone, and looks like it, the server has the last good version.
#pragma once

#include <cstdint>
#include <mutex>
#include <set>
#include <string>
#include <utility>
#include <vector>

#include "object/attributes.h"
#include "object/file_spec.h"

namespace zar {

class UnreadFiles {
public:
    // Any thread.
    void add(const attrib_t& object);
    // A folder is gone with all that was in it.
    void goes(const fileSpec_t& folder, const attrib_t& attrib);
    // Whether something that is gone stays, in the order of GoneObjects: a folder comes behind what is in it,
    // and stays with it.
    bool keep(const fileSpec_t& gone, const attrib_t& attrib);

private:
    struct Folder {
        std::uint32_t fsID = 0;
        std::u16string path;
        std::uint64_t written = 0;
    };

    std::mutex mutex_;
    std::set<std::pair<std::uint64_t, std::uint64_t>> seen_;  // size, and when it was written to last
    std::set<std::uint64_t> folders_;                         // when names last came to them or went
    std::vector<Folder> gone_;
    fileSpec_t kept_;  // the last one that stayed
};

}  // namespace zar
