// Folders whose all comes out of a backup while one of these stands, such as a database's: their rights come,
// too.
#pragma once

#include <string>
#include <vector>

#include "platform/types.h"

namespace zar {

class ReplacedFolders {
public:
    explicit ReplacedFolders(const std::vector<std::string>& folders);
    ~ReplacedFolders();
    ReplacedFolders(const ReplacedFolders&) = delete;
    ReplacedFolders& operator=(const ReplacedFolders&) = delete;

    static bool contain(HANDLE folder);
};

}  // namespace zar
