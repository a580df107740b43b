// What holds for all objects of a restore run, such as the answers of its user; its consumers share it.
#pragma once

#include <atomic>
#include <cstdint>
#include <string>
#include <vector>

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

    // Backups that are on this computer, and the keys to them, as Linux paths: who restores a folder above
    // does not mean to lose what came since. Set before the first request.
    std::vector<std::string> placesInUse;
    std::atomic<bool> isToldOfPlaces{false};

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
