// Which folders of a machine another client may reach: its owner opens them.
#pragma once

#include <string>
#include <vector>

namespace zar {

struct OpenFolders {
    std::vector<std::u16string> open;
    std::vector<std::u16string> closed = {};  // within those, what is there for others than this client
};

}  // namespace zar
