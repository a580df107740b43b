// What holds for all objects of a restore run, such as the answers of its user; its consumers share it.
#pragma once

#include <atomic>
#include <cstdint>
#include <map>
#include <memory>
#include <mutex>
#include <string>

#include "filedata/written_names.h"
#include "restore/receiving/readable_files.h"
#include "restore/writing/places_in_use.h"
#include "settings/option_values.h"

namespace zar {

// What to do with a local object that is in the way of the current one.
enum class ReplaceAnswer : std::uint8_t {
    ask = 0,
    compare = 1,  // what looks unchanged: ask when it holds something else
    replace = 2,
    replaceForced = 3,  // read-only ones and those in use as well
    leave = 4,
};

struct QzcRestoreGlobalData {
    std::atomic<Replace> replaceMode{Replace::prompt};
    std::atomic<bool> tapePrompt{true};

    std::atomic<bool> toldOfReadable{false};  // of a file that should have been enciphered

    // Of what is named one by one and comes into one folder, or to its old places.
    std::shared_ptr<WrittenNames> writtenInto(const std::u16string& destination) {
        const std::lock_guard guard(mutex_);
        std::shared_ptr<WrittenNames>& names = written_[destination];
        if (!names) names = std::make_shared<WrittenNames>();
        return names;
    }

    PlacesInUse placesInUse;
    ReadableFiles readable;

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

private:
    std::mutex mutex_;
    std::map<std::u16string, std::shared_ptr<WrittenNames>> written_;
};

}  // namespace zar
