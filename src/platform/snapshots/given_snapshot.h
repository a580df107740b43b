// A snapshot that somebody else made of a folder: its files are read under the names that they have in
// the folder itself.
#pragma once

#include <string>

#include "platform/types.h"

namespace zar {

class GivenSnapshot {
public:
    GivenSnapshot() = default;
    ~GivenSnapshot();
    GivenSnapshot(const GivenSnapshot&) = delete;
    GivenSnapshot& operator=(const GivenSnapshot&) = delete;

    // `copy` holds what `folder` held.
    DWORD open(const std::u16string& folder, const std::u16string& copy);
    // A volume of the path map while this object lives: that of the folder, with the copy in its place.
    const std::u16string& device() const { return device_; }

private:
    std::u16string device_;
};

}  // namespace zar
