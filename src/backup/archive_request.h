// What a request says that archives files (RequestType::archive), among its extras.
#pragma once

#include <string>

namespace zar {

struct ArchiveRequest {
    std::u16string description;
    // A file goes once the server has committed it, unless it has changed meanwhile. Directories stay.
    bool deleteFiles = false;
    bool withoutDirectories = false;  // for servers that can (V2ARCHIVE)
};

}  // namespace zar
