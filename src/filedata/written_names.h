// Under which names a restore has written files, of which several may be one file. All restores of a command
// that bring something into one folder share them.
#pragma once

#include <cstdint>
#include <map>
#include <mutex>
#include <string>
#include <tuple>
#include <unordered_map>

namespace zar {

struct WrittenNames {
    // Held while a name joins the file of another one: else a third could join the file that it leaves.
    std::mutex joining;

    std::mutex mutex;                                               // of the rest
    std::unordered_map<std::u16string, std::u16string> firstNames;  // by every name that was heard of
    // Names of one file may have been backed up at different times, with other content.
    using Content = std::tuple<std::uint64_t, std::uint64_t, std::uint64_t>;  // mark of names, size, time
    struct First {
        std::uint64_t change;  // its mark
        std::u16string name;
    };
    std::multimap<Content, First> firstOfContent;
};

}  // namespace zar
