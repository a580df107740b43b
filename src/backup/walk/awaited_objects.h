// What is missing here though nobody has deleted it.
#pragma once

#include <algorithm>
#include <atomic>
#include <cstdint>
#include <string>
#include <utility>
#include <vector>

#include "object/file_names.h"
#include "platform/current.h"

namespace zar {

// What restores have yet to bring, those on their way and interrupted ones. In place while a backup runs.
class AwaitedObjects {
public:
    explicit AwaitedObjects(std::vector<std::u16string> folders)  // "C:\\home\\anna\\Pictures\\"
        : folders_(std::move(folders)) {}

    // Asked of each object that is missing.
    bool include(const fileSpec_t& object) {
        if (folders_.empty()) return false;
        const std::u16string name = fmGetRealFullName(object) + u'\\';
        const bool isAwaited = std::ranges::any_of(
            folders_, [&](const std::u16string& folder) { return name.starts_with(folder); });
        count_ += isAwaited;
        return isAwaited;
    }
    std::uint32_t count() const { return count_; }

private:
    const std::vector<std::u16string> folders_;
    std::atomic<std::uint32_t> count_ = 0;
    const Present<AwaitedObjects> present_{*this};
};

// In place while a computer backs up for the first time under a name that another one has: what is missing
// here may be there.
class NewcomersBackup {
    const Present<NewcomersBackup> present_{*this};
};

}  // namespace zar
