// Writers know which files belong together and how to keep them still for a moment.
#pragma once

#include <chrono>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "platform/snapshots/snapshot_maker.h"

namespace zar {

struct Component {
    std::string name;
    std::vector<std::string> files;  // live files and directories; the first one names it
    bool momentIsEnough = false;     // it is sound as it was at any moment, nobody need keep it still
};

// Files of a component that a snapshot shows in the place of the live ones.
struct Copied {
    std::string at;
    std::string copy;  // none: there is nothing at that place
};

class Writer {
public:
    using Deadline = std::chrono::steady_clock::time_point;

    virtual ~Writer() = default;
    virtual std::string_view name() const = 0;
    // Those with something in what will be read.
    virtual std::vector<Component> components(const Wanted& wanted) = 0;

    // The component is still while this lives. Null when it could not be had in time.
    struct Hold {
        virtual ~Hold() = default;
    };
    virtual std::unique_ptr<Hold> hold(const Component& component, Deadline until) = 0;

    // Copies it into a directory, whole and sound, and says what stands for what. Answers 0 or a Win32
    // code: 170 when it could not be had in time.
    virtual DWORD copy(const Component& component, const std::string& directory, Deadline until,
                       std::vector<Copied>& copies) = 0;
};

}  // namespace zar
