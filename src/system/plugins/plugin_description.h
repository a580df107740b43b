// How a plug-in describes itself, in its entry point "piQueryApp". The layouts are those of separately
// built libraries.
#pragma once

#include <cstddef>
#include <cstdint>

namespace zar {

// Of a snapshot provider; plug-ins hand it out in this form.
struct PiSnapProviderInfo {
    std::uint32_t stVersion = 1;
    std::uint32_t stackPos = 0;      // 1 file system, 2 volume manager, 3 hardware
    std::uint32_t snapProvider = 0;  // see piSnapProviderName
    std::uint32_t funcMap = 0;       // what it can do; 0x2000: sets of volumes
    std::uint32_t fsMap = 0;         // file systems
};
static_assert(sizeof(PiSnapProviderInfo) == 20);

struct PiQueryAppIn {
    std::uint16_t version = 1;
    const void* services = nullptr;
};
struct PiQueryAppOut {
    std::uint16_t reserved;
    char16_t name[17];
    char16_t libraryName[256];
    char16_t description[1025];
    std::uint16_t version, release, level;
    std::uint32_t functionMap;
    std::uint8_t type;
    PiSnapProviderInfo* provider;
    std::uint16_t subLevel;
    char16_t versionSuffix[19];
};
static_assert(offsetof(PiQueryAppOut, description) == 548 && offsetof(PiQueryAppOut, version) == 2598 &&
              offsetof(PiQueryAppOut, functionMap) == 2604 && offsetof(PiQueryAppOut, provider) == 2616 &&
              offsetof(PiQueryAppOut, versionSuffix) == 2626 && sizeof(PiQueryAppOut) == 2664);

}  // namespace zar
