#include "disks/scsi_identity.h"

#include <algorithm>
#include <string_view>

#include "base/text/format.h"
#include "platform/text/letters.h"

namespace zar {
namespace {

constexpr BYTE serialNumberPage = 0x80, identificationPage = 0x83;
constexpr std::string_view identifiedByName = "K4D4";

struct Family {
    std::string_view product;
    std::uint16_t kind;
};
constexpr Family families[] = {{"K4A1", 2}, {"K4B2", 5}, {"K4C3", 6}, {identifiedByName, 3}, {"K4E5", 9}};

bool isSpace(BYTE c) {
    return c == ' ' || (c >= 9 && c <= 13);
}

std::string productOf(const InquiryData& data) {
    std::string product;
    for (std::size_t i = 16; i < 32 && isAsciiLetterOrDigit(data[i]); ++i)
        product += static_cast<char>(data[i]);
    return product;
}

}  // namespace

std::string serialOfPage80(const InquiryData& page) {
    std::string serial;
    const std::size_t end = std::min<std::size_t>(4 + page[3], page.size());
    for (std::size_t i = 4; i < end && page[i] != 0; ++i) {
        if (isSpace(page[i]) && serial.empty()) continue;
        if (!isSpace(page[i]) && (page[i] < 0x21 || page[i] > 0x7E)) return {};
        serial += static_cast<char>(page[i]);
    }
    while (!serial.empty() && isSpace(static_cast<BYTE>(serial.back()))) serial.pop_back();
    return serial;
}

std::string getVLQSerial(const InquiryData& page) {
    constexpr BYTE ofLogicalUnit = 0, naa = 3;
    const std::size_t end = std::min<std::size_t>(4 + page[3], page.size());
    for (std::size_t at = 4; at + 4 <= end;) {
        const std::size_t length = page[at + 3], next = at + 4 + length;
        if (next > end) return {};
        if ((page[at + 1] >> 4 & 3) == ofLogicalUnit && (page[at + 1] & 15) == naa) {
            std::string serial;
            for (std::size_t i = at + 4; i < next; ++i) serial += formatNarrow("%02X", page[i]);
            return serial;
        }
        at = next;
    }
    return {};
}

ScsiIdentity GetSerialAndLun(std::uint32_t disk) {
    ScsiIdentity identity;
    DiskTable& disks = theDisks();
    InquiryData data;
    if (disks.logicalUnit(disk, identity.lun) != 0 || disks.inquiry(disk, std::nullopt, data) != 0)
        return identity;
    const std::string product = productOf(data);
    for (const Family& family : families)
        if (identity.storageKind == 0 && product.starts_with(family.product))
            identity.storageKind = family.kind;
    const bool byName = product == identifiedByName;
    if (disks.inquiry(disk, byName ? identificationPage : serialNumberPage, data) == 0)
        identity.serial = byName ? getVLQSerial(data) : serialOfPage80(data);
    return identity;
}

}  // namespace zar
