// Security descriptors of objects: reading them for a backup, telling whether one
// changed, and giving them back.
//
// They travel whole. Old backups hold them in four parts, each a descriptor with owner,
// group, DACL or SACL alone; the test flag LEGACYNTSECURITY still writes them so.
#pragma once

#include <array>
#include <cstdint>
#include <string_view>
#include <vector>

#include "base/text/bytes.h"
#include "filedata/codes.h"
#include "platform/security/security.h"

namespace zar {

// --- Of an open object; these answer a Win32 code ---

// Owner, group, DACL and, where the process may see it, the SACL.
DWORD readFileSecurity(HANDLE object, std::vector<std::uint8_t>& descriptor);
// One part alone: OWNER_SECURITY_INFORMATION or another.
DWORD readFileSecurity(HANDLE object, DWORD parts, std::vector<std::uint8_t>& descriptor);
DWORD SetFileSecurityInfo(HANDLE object, SecurityBytes descriptor);

// The engine's code for such an error, with the caller for the trace.
Rc securityError(DWORD error, std::u16string_view caller);

// --- Old backups: sizes of the four parts (32 bits each, little-endian), then the parts ---

struct LegacySecurity {
    std::array<std::vector<std::uint8_t>, 4> parts;  // owner, group, DACL, SACL
};
Rc readLegacySecurity(HANDLE object, LegacySecurity& security);
std::vector<std::uint8_t> packSecuritySDB(const LegacySecurity& security);
// The parts as one descriptor. rc::attributesUnreadable for a damaged block.
Rc unpackSecuritySDB(ByteView block, std::vector<std::uint8_t>& descriptor);

// --- By name, for the attribute record ---

// What the attribute record keeps of a descriptor.
struct SecurityFacts {
    std::uint32_t size = 0;
    std::uint32_t crc = 0;  // 0 with SKIPNTSECURITYCRC
};
// Of a descriptor at hand: securityOf(entry.posix) for an entry that is `plain`.
SecurityFacts securityFactsOf(SecurityBytes descriptor);

// A link has a descriptor of its own. SKIPNTSECURITYCHANGES leaves the facts alone.
Rc GetFileSecurityInfo(std::u16string_view name, SecurityFacts& facts);

struct LegacySecurityFacts {
    std::array<std::uint32_t, 4> sizes{};  // owner, group, DACL, SACL
    std::uint32_t crc = 0;
};
Rc GetFileSecurityInfo(std::u16string_view name, LegacySecurityFacts& facts);

}  // namespace zar
