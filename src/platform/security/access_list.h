// The entries of an access control list.
#pragma once

#include <optional>
#include <span>
#include <vector>

#include "platform/security/security.h"

namespace zar {

struct AccessEntry {
    static constexpr BYTE allow = 0;
    static constexpr BYTE deny = 1;
    static constexpr BYTE audit = 2;

    static constexpr BYTE inheritOnly = 0x08;
    static constexpr BYTE forChildrenOnly = 0x0B;  // objects, directories, not the directory itself

    BYTE type = allow;
    BYTE flags = 0;
    DWORD mask = 0;
    Sid sid;
    std::vector<BYTE> rest;  // in place of the SID, for kinds that this layer does not know

    friend bool operator==(const AccessEntry&, const AccessEntry&) = default;
};

// Nothing when the bytes are damaged anywhere.
std::optional<std::vector<AccessEntry>> readAccessList(SecurityBytes list);
std::vector<BYTE> makeAccessList(std::span<const AccessEntry> entries);

}  // namespace zar
