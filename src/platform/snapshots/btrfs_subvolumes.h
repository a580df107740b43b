// Subvolumes of a btrfs by their paths from its top: "/home", "" for the top itself. `top` is a
// descriptor of that directory. Only root may ask.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "platform/files/descriptor.h"
#include "platform/types.h"

namespace zar {

struct Subvolume {
    std::string path;
    bool readOnly = false;
};

// All of them, each behind those that hold it: the top is the first. False when the file system does not
// tell.
bool listSubvolumes(const Descriptor& top, std::vector<Subvolume>& found);

// The directory or subvolume; not through symbolic links.
Descriptor openIn(const Descriptor& top, std::string_view path);

// Answer 0 or a Win32 code. A source that is not open fails with the errno that it left.
DWORD snapshotSubvolume(const Descriptor& source, const Descriptor& top, std::string_view to, bool readOnly);
DWORD removeSubvolume(const Descriptor& folder, std::string_view name);  // 0 also when it is gone

}  // namespace zar
