/*
 * Packs attribute bits and a set creation time into one small extended attribute, and sorts an
 * object's attribute names by what they mean to this layer. Changing the bits goes through a read
 * first, so that the stored creation time survives; extras that are empty remove the attribute
 * instead of storing zeros.
 */
#include "platform/files/extras.h"

#include <cerrno>
#include <cstring>

#include "platform/little_endian.h"
#include "platform/machine.h"
#include "platform/text/parts.h"

namespace zar {
namespace {

constexpr std::uint8_t formatVersion = 1;
constexpr std::size_t recordSize = 13;  // version, attributes, creation time; little-endian

const char* nameFor(bool link) {
    return link ? extrasAttributeOfLink : extrasAttribute;
}

}  // namespace

FileExtras readExtras(const ObjectRef& object, bool link) {
    std::uint8_t record[recordSize];
    const ssize_t size = object.attribute(nameFor(link), record, sizeof record);
    // A record of another size or version counts as none at all. The 13 bytes are version at 0,
    // attributes at 1 to 4, creation time at 5 to 12.
    if (size != recordSize || record[0] != formatVersion) return {};
    return {littleEndian(record + 1) & keptAttributes, littleEndian<std::uint64_t>(record + 5)};
}

int writeExtras(const ObjectRef& object, bool link, const FileExtras& extras) {
    int failed = 0;
    if (extras.empty()) {
        failed = object.removeAttribute(nameFor(link));
        // Nothing to remove is success. For a link every failure is passed over, here and below,
        // without a notice.
        if (failed && (errno == ENODATA || errno == ENOTSUP || link)) return 0;
    } else {
        std::uint8_t record[recordSize] = {formatVersion};
        setLittleEndian(record + 1, extras.attributes);
        setLittleEndian<std::uint64_t>(record + 5, extras.creationTime);
        failed = object.setAttribute(nameFor(link), record, sizeof record);
        if (failed && (errno == ENOTSUP || errno == ENOSPC || link)) {
            if (!link) noticeNoAttributes();
            return 0;
        }
    }
    return failed ? errno : 0;
}

int writeAttributes(const ObjectRef& object, DWORD attributes) {
    struct statx facts;
    if (object.status(facts) != 0) return errno;
    const bool link = S_ISLNK(facts.stx_mode);
    FileExtras extras = readExtras(object, link);
    // Bits outside the mask are dropped before the comparison: 0x31 becomes 0x21, and if that is
    // stored already, nothing is written.
    const DWORD wanted = attributes & keptAttributes;
    if (extras.attributes == wanted) return 0;
    extras.attributes = wanted;
    return writeExtras(object, link, extras);
}

void noticeNoAttributes() {
    if (Machine* machine = current<Machine>())
        machine->noticeOnce(
            u"A file system keeps no extended attributes: Windows attributes, creation times, "
            u"foreign security descriptors and named streams are lost there.");
}

AttributeSummary summarizeAttributes(std::string_view names) {
    AttributeSummary summary;
    while (!names.empty()) {
        const std::string_view name = takePart(names, '\0');
        if (name.empty()) continue;
        summary.any = true;
        if (name == extrasAttribute || name == extrasAttributeOfLink) {
            summary.extras = true;
        } else if (name == securityAttribute || name.starts_with("system.posix_acl_")) {
            // This must come before the last branch, which takes every remaining name outside
            // "system." for a stream, "user.note" for example.
            summary.protection = true;
        } else if (name.starts_with(largeStreamAttribute)) {
            summary.streams = summary.largeStreams = true;
        } else if (!name.starts_with("system.")) {
            summary.streams = true;
        }
    }
    return summary;
}

}  // namespace zar
