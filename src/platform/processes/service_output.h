// Standard output of a service that serves others while nobody reads it: its terminal was stopped by Ctrl-S,
// or a pager waits for a key. For any thread.
#pragma once

#include <mutex>
#include <string>
#include <string_view>

#include "platform/files/descriptor.h"

namespace zar {

class ServiceOutput {
public:
    ServiceOutput();

    // False when there is no room for it now. It never waits.
    bool write(std::string_view text);

private:
    std::size_t put(std::string_view text) const;  // how much was taken

    std::mutex mutex_;
    Descriptor own_;  // the same pipe or terminal, but this program's alone does not wait
    std::string rest_;
};

}  // namespace zar
