// A file of lines to which several processes add at the same time. After a kill it has what was added; a full
// disk may leave part of a line, with the next one right behind it.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "platform/files/descriptor.h"

namespace zar {

class SharedLines {
public:
    // Makes the file where there is none. `lines` are those that it has.
    bool open(const std::string& linuxPath, std::string& lines);
    bool add(std::string_view line);
    // With this line alone, also on a full disk and while others use it.
    void beginAnew(std::string_view line);
    // Ends the use of it, with other lines: unless others use it or have added some.
    bool replace(std::string_view lines);

private:
    std::string path_;
    Descriptor file_;  // shared with those who add; who replaces it is alone
    std::uint64_t size_ = 0;
};

}  // namespace zar
