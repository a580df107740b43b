// What the user has answered for all objects of a restore run; its consumers share it.
#pragma once

#include <atomic>
#include <cstdint>

#include "settings/option_values.h"

namespace zar {

// What to do with a local object that is in the way of the current one.
enum class ReplaceAnswer : std::uint8_t {
    ask = 0,
    replace = 1,
    replaceForced = 2,  // read-only ones and those in use as well
    leave = 3,
};

struct QzcRestoreGlobalData {
    std::atomic<Replace> replaceMode{Replace::prompt};
    std::atomic<bool> tapePrompt{true};

    // The answer that holds when an object begins.
    ReplaceAnswer answerAtStart() const {
        switch (replaceMode.load()) {
            case Replace::yes:
                return ReplaceAnswer::replace;
            case Replace::all:
                return ReplaceAnswer::replaceForced;
            default:
                return ReplaceAnswer::ask;
        }
    }
};

}  // namespace zar
