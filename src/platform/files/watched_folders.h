// The folders that a restore puts files into. Whoever may change names around one could put a folder of his
// own in its place meanwhile, and would find there what was closed to him.
//
//     folders.know(name, folder);                    as the restore has left it
//     if (!folders.isRightFor(name, file)) ...       a new object, made where its folder seems to be
//
// Any thread of the restore may use them.
#pragma once

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <mutex>
#include <string_view>
#include <unordered_map>

#include "platform/types.h"

namespace zar {

class WatchedFolders {
public:
    void know(std::u16string_view name, HANDLE folder);

    // False in another folder than that of the files before, if it is somebody else's or open to more people.
    bool isRightFor(std::u16string_view name, HANDLE object);

private:
    static std::uint64_t nextMoment();

    struct Facts {
        std::uint64_t device, number;
        std::uint32_t owner, group, mode;
    };
    std::atomic<std::uint64_t> moment_ = nextMoment();  // until another folder gets one of the names
    std::mutex mutex_;
    std::unordered_map<std::size_t, Facts> folders_;  // by hashes of their names
};

// False also when nobody can look.
bool isEmptyFolder(HANDLE folder);

}  // namespace zar
