#include "platform/files/extras.h"

#include <cerrno>
#include <cstring>

#include "platform/machine.h"

namespace zar {
namespace {

constexpr std::uint8_t formatVersion = 1;
constexpr std::size_t recordSize = 13;  // version, attributes, creation time; little-endian

template <class T>
T load(const std::uint8_t* from) {
    T value = 0;
    for (std::size_t i = sizeof(T); i-- > 0;) value = static_cast<T>(std::uint64_t{value} << 8 | from[i]);
    return value;
}

template <class T>
void store(std::uint8_t* to, T value) {
    for (std::size_t i = 0; i < sizeof(T); ++i)
        to[i] = static_cast<std::uint8_t>(std::uint64_t{value} >> 8 * i);
}

const char* nameFor(bool link) {
    return link ? extrasAttributeOfLink : extrasAttribute;
}

}  // namespace

FileExtras readExtras(const ObjectRef& object, bool link) {
    std::uint8_t record[recordSize];
    const ssize_t size = object.attribute(nameFor(link), record, sizeof record);
    if (size != recordSize || record[0] != formatVersion) return {};
    return {load<DWORD>(record + 1) & keptAttributes, load<std::uint64_t>(record + 5)};
}

int writeExtras(const ObjectRef& object, bool link, const FileExtras& extras) {
    int failed = 0;
    if (extras.empty()) {
        failed = object.removeAttribute(nameFor(link));
        if (failed && (errno == ENODATA || errno == ENOTSUP || link)) return 0;
    } else {
        std::uint8_t record[recordSize] = {formatVersion};
        store(record + 1, extras.attributes);
        store(record + 5, extras.creationTime);
        failed = object.setAttribute(nameFor(link), record, sizeof record);
        if (failed && (errno == ENOTSUP || errno == ENOSPC || link)) {
            if (!link) noticeNoAttributes();
            return 0;
        }
    }
    return failed ? errno : 0;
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
        const std::size_t end = std::min(names.find('\0'), names.size());
        const std::string_view name = names.substr(0, end);
        names.remove_prefix(std::min(end + 1, names.size()));
        if (name.empty()) continue;
        summary.any = true;
        if (name == extrasAttribute || name == extrasAttributeOfLink) {
            summary.extras = true;
        } else if (name == securityAttribute || name.starts_with("system.posix_acl_")) {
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
