// Which folder lay under each name when backups looked last. A folder that is moved over another one's name
// changes none of the files in it: by size, date and time of change they may look like those that were there.
// Noted is what lies here, whichever server got it, and before it gets anything: a killed run has noted all
// that it sent from. The book may be lost: then only a folder's dates tell that it was moved. Asked about
// versions alone that have no mark of their file (depAttrib_t::changeMark).
#pragma once

#include <cstddef>
#include <cstdint>
#include <string>
#include <unordered_map>
#include <vector>

#include "object/file_spec.h"
#include "platform/current.h"
#include "platform/files/shared_lines.h"

namespace zar {

// In place while a computer backs up for the first time under a name that another one has: what is missing
// here may be there.
class NewcomersBackup {
    const Present<NewcomersBackup> present_{*this};
};

class KnownFolders {
public:
    struct Folder {
        std::uint64_t number = 0;  // 0: there is none by now
        std::uint64_t came = 0;
    };

    KnownFolders() = default;
    ~KnownFolders();
    KnownFolders(const KnownFolders&) = delete;
    KnownFolders& operator=(const KnownFolders&) = delete;

    // When the folder `place.hl`, or one above it, was first seen under its name: a FILETIME value, 0 when it
    // was there before anybody looked. Versions from before that may be of other files. Asked of every
    // object.
    std::uint64_t cameAt(const fileSpec_t& place);
    // The folder `place` itself is gone.
    void forget(const fileSpec_t& place);

    // Somebody else has sent versions of these folders, from what was there then.
    static void doubtAll();

private:
    std::uint64_t lookAt(const fileSpec_t& folder);
    void note(std::uint64_t key, const Folder& folder);
    void open();
    void beginAnew();

    struct Level {
        std::size_t end = 0;  // in `path_`
        std::uint64_t came = 0;
    };
    std::u16string path_;
    std::vector<Level> levels_;  // the folders on the way to `path_`

    SharedLines file_;  // the last line of a folder holds
    bool isOpen_ = false;
    std::size_t lines_ = 0;
    std::unordered_map<std::uint64_t, Folder> known_;
};

}  // namespace zar
