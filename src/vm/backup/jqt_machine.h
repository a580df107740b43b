// A machine that the snapshot management product (JQT) hands over: what it says of it.
#pragma once

#include <string>

namespace zar {

struct JqtMachine {
    std::u16string snapshot = {};  // that the host has of it, and keeps; empty: one is taken
    // Where the machine belongs, for it may be a copy elsewhere.
    std::u16string datacenter = {}, host = {};
    std::u16string resourcePoolPath = {}, vAppPath = {}, folderPath = {};
};

}  // namespace zar
