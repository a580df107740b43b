/*
 * Converts SIDs between their binary form, their text and the class Sid, and maps Linux user and
 * group numbers to SIDs and back. Both readers, parse and fromText, give nothing for malformed
 * input rather than a partial SID, and hold to the same limit of 15 parts. The Linux numbers live
 * under authority 22, where the first part tells users (1) from groups (2).
 */
#include <cstring>

#include "platform/little_endian.h"
#include "platform/security/accounts.h"
#include "platform/text/unicode.h"

namespace zar {
namespace {

constexpr std::uint64_t unixUsers = 22;
constexpr std::size_t mostParts = 15;

std::optional<std::uint64_t> number(std::string_view text) {
    // 19 digits stay below 2 to the power of 64, so the sum below can't overflow.
    if (text.empty() || text.size() > 19) return std::nullopt;
    std::uint64_t value = 0;
    for (const char digit : text) {
        if (digit < '0' || digit > '9') return std::nullopt;
        value = value * 10 + static_cast<std::uint64_t>(digit - '0');
    }
    return value;
}

}  // namespace

// Revision, number of parts, authority in 6 bytes from the highest, parts from the
// lowest byte.
std::optional<Sid> Sid::parse(std::span<const BYTE> bytes) {
    // The length is tested before any byte is read, then again with the number of parts: two parts
    // need 16 bytes. Bytes behind the SID are allowed and ignored.
    if (bytes.size() < 8 || bytes[0] != 1 || bytes[1] == 0 || bytes[1] > mostParts ||
        bytes.size() < 8 + 4u * bytes[1])
        return std::nullopt;
    Sid sid;
    for (std::size_t i = 2; i < 8; ++i) sid.authority_ = sid.authority_ << 8 | bytes[i];
    for (std::size_t i = 0; i < bytes[1]; ++i) sid.parts_.push_back(littleEndian(&bytes[8 + 4 * i]));
    return sid;
}

std::vector<BYTE> Sid::bytes() const {
    std::vector<BYTE> result;
    result.reserve(size());
    result.push_back(1);
    result.push_back(static_cast<BYTE>(parts_.size()));
    for (int shift = 40; shift >= 0; shift -= 8) result.push_back(static_cast<BYTE>(authority_ >> shift));
    for (const std::uint32_t part : parts_)
        for (int shift = 0; shift < 32; shift += 8) result.push_back(static_cast<BYTE>(part >> shift));
    return result;
}

std::u16string Sid::text() const {
    if (!valid()) return {};
    std::string result = "S-1-";
    // An authority that needs more than 32 bits is written as 12 hexadecimal digits, a smaller one
    // in decimal.
    if (authority_ >> 32) {
        result += "0x";
        for (int shift = 44; shift >= 0; shift -= 4) result += "0123456789abcdef"[authority_ >> shift & 15];
    } else {
        result += std::to_string(authority_);
    }
    for (const std::uint32_t part : parts_) result += "-" + std::to_string(part);
    return toUtf16(result);
}

std::optional<Sid> Sid::fromText(std::u16string_view text) {
    const std::string narrow = toUtf8(text);
    if (!narrow.starts_with("S-1-")) return std::nullopt;
    Sid sid;
    bool first = true;
    // The bound includes the end of the text, so "S-1-5-" makes one more round with an empty
    // number and is refused. After the last number, at is one past the end and the loop stops.
    for (std::size_t at = 4; at <= narrow.size(); first = false) {
        const std::size_t end = std::min(narrow.find('-', at), narrow.size());
        const auto value = number(std::string_view(narrow).substr(at, end - at));
        // The authority has 48 bits, each part 32; a greater value is refused, not cut.
        if (!value || *value >> (first ? 48 : 32)) return std::nullopt;
        if (first)
            sid.authority_ = *value;
        else
            sid.parts_.push_back(static_cast<std::uint32_t>(*value));
        at = end + 1;
    }
    return sid.valid() && sid.parts_.size() <= mostParts ? std::optional(sid) : std::nullopt;
}

const Sid& everyone() {
    // Made at the first call and kept until the program ends, so callers may hold on to the
    // reference.
    static const Sid sid(1, {0});
    return sid;
}
const Sid& localSystem() {
    static const Sid sid(5, {18});
    return sid;
}
const Sid& administrators() {
    static const Sid sid(5, {32, 544});
    return sid;
}

Sid sidOfUser(std::uint32_t uid) {
    return {unixUsers, {1, uid}};
}
Sid sidOfGroup(std::uint32_t gid) {
    return {unixUsers, {2, gid}};
}
std::optional<std::uint32_t> linuxNumber(const Sid& sid, std::uint32_t kind) {
    // User 1000 is S-1-22-1-1000. Asked for kind 2, that SID gives nothing, so a user is not taken
    // for a group.
    const bool matches = sid.authority() == unixUsers && sid.parts().size() == 2 && sid.parts()[0] == kind;
    return matches ? std::optional(sid.parts()[1]) : std::nullopt;
}
std::optional<std::uint32_t> uidOf(const Sid& sid) {
    return linuxNumber(sid, 1);
}
std::optional<std::uint32_t> gidOf(const Sid& sid) {
    return linuxNumber(sid, 2);
}

}  // namespace zar
