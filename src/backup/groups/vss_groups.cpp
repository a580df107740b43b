#include "backup/groups/vss_groups.h"

#include <algorithm>
#include <cstddef>
#include <memory>
#include <utility>
#include <vector>

#include "base/text/bytes.h"
#include "base/trace/trace.h"

namespace zar {

// The first byte says that a leader's attributes are these, and not those of a file.
static constexpr std::uint8_t groupRecord = 202;
static constexpr std::size_t recordSize = 32, destAt = 17, resultAt = 24;

void vssGroupInitializeAttribs(attrib_t& attrib, const VssGroupInformation& information) {
    std::vector<std::uint8_t> bytes(recordSize);
    ByteWriter record(bytes);
    record.u8(groupRecord);
    record.put(information.backupTime.bytes());
    record.moveTo(destAt);
    record.u8(static_cast<std::uint8_t>(information.dest));
    record.u16(information.state);
    record.moveTo(resultAt);
    record.u32(information.result);
    attrib.dep.attribVersion = groupRecord;
    attrib.dep.special = std::make_shared<const std::vector<std::uint8_t>>(std::move(bytes));
}

std::optional<VssGroupInformation> vssGroupInformationOf(const attrib_t& attrib) {
    const auto& bytes = attrib.dep.special;
    if (attrib.dep.attribVersion != groupRecord || !bytes) return std::nullopt;
    ByteReader record(*bytes);
    record.skip(1);
    dsDate::Bytes date{};
    std::ranges::copy(record.take(date.size()), date.begin());
    VssGroupInformation information{.backupTime = dsDate::fromBytes(date)};
    record.moveTo(destAt);
    information.dest = static_cast<BackupDest>(record.u8());
    information.state = record.u16();
    record.moveTo(resultAt);
    information.result = record.u32();
    return record.ok() ? std::optional(information) : std::nullopt;
}

std::uint32_t vssResultOf(const attrib_t& sent) {
    using Group = VssGroupInformation;
    std::uint32_t result = 0;
    if (sent.flags & attribFlag::compressed) result |= Group::compressed;
    if (sent.flags2 & attribFlag2::clientDedup) result |= Group::deduplicated;
    if (!(sent.flags & attribFlag::encrypted)) return result | Group::notEnciphered;
    return result | (sent.encrAlg == EncrAlg::aes256   ? Group::aes256
                     : sent.encrAlg == EncrAlg::aes128 ? Group::aes128
                                                       : Group::des56);
}

bool snapIsPersistentProviderType(std::uint32_t type) {
    constexpr std::uint32_t system = 3, vlq = 7, enterprise = 10, zyl = 12;
    if (type == system) return testFlag(TEST_IR_SIM_ON_MSVSS);
    return type == vlq || type == enterprise || type == zyl;
}

}  // namespace zar
