// Hears of each symbolic link that a walk meets. Without one nobody does (Present).
#pragma once

#include <string>

namespace zar {

class LinkWatcher {
public:
    virtual ~LinkWatcher() = default;
    virtual void met(const std::string& link) = 0;  // from any thread
};

}  // namespace zar
