// What the objects of one restore have to do with each other: the directory that
// all of them stay below, and the hard-linked files that it has written.
// Any thread of the restore may use it.
#pragma once

#include <mutex>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <unordered_set>

namespace zar {

class RestoreRun {
public:
    // Without a destination objects go back to their places, anywhere in their file spaces.
    explicit RestoreRun(std::u16string destination = {}) : destination_(std::move(destination)) {}

    // True when nothing on the way to the object leads out of the destination, be it by
    // its name or through a symbolic link.
    bool mayWrite(std::u16string_view name);

    // The object's directory may have become a link: look again next time.
    void linkMade();

    // For a complete file that has more names than one: the name under which this restore
    // wrote it first; nothing when that is this name.
    std::optional<std::u16string> noteLinked(const std::u16string& name,
                                             std::span<const std::u16string> otherNames);

private:
    const std::u16string destination_;
    std::mutex mutex_;
    std::u16string safeDirectory_;                   // the last one that was looked at
    std::unordered_set<std::u16string> firstNames_;  // one for each file
};

}  // namespace zar
