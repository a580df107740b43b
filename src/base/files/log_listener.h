// Who else wants to hear what goes into the error log, while it is Present.
#pragma once

#include <string_view>

namespace zar {

class LogListener {
public:
    virtual ~LogListener() = default;
    // From any thread. It writes nothing to the log itself.
    virtual void wrote(std::string_view text) = 0;
};

}  // namespace zar
