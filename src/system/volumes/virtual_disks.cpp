#include "system/volumes/virtual_disks.h"

#include <algorithm>

#include "base/codes.h"
#include "base/text/strings.h"
#include "base/trace/trace.h"
#include "platform/files/files.h"
#include "system/machine/cluster.h"
#include "system/paths/unc_names.h"
#include "system/volumes/virtual_disk_headers.h"

namespace zar {
namespace {

constexpr std::size_t longestChain = 256;

// The path that a text means in the directory of another file, without "." and "..".
std::u16string resolve(std::u16string_view file, std::u16string_view text) {
    if (text.starts_with(u"\\\\")) return std::u16string(text);
    const bool isAbsolute = text.size() > 1 && text[1] == u':';
    std::u16string path = isAbsolute ? std::u16string() : std::u16string(file.substr(0, file.rfind(u'\\')));
    while (const auto name = StrTok(text, u"\\")) {
        if (*name == u".") continue;
        const std::size_t last = path.rfind(u'\\');
        if (*name == u".." && last != npos)
            path.resize(last);
        else if (*name != u"..")
            path.append(path.empty() ? u"" : u"\\").append(*name);
    }
    return path;
}

bool findParent(const ParentPaths& candidates, VirtualDiskDetails& details) {
    for (const std::u16string& candidate : candidates) {
        if (candidate.empty()) continue;
        const std::u16string path = resolve(details.path, candidate);
        if (!psFileExists(path)) continue;
        details.parent = path;
        return true;
    }
    return false;
}

Rc openDisk(std::u16string_view path, DiskFile& file) {
    const Rc rc = file.open(path);
    LocalName local;
    if (rc.ok() || psGetNonUncName(path, local).failed() || local.path == path) return rc;
    return file.open(local.path);
}

}  // namespace

Rc DiskFile::open(std::u16string_view path) {
    const Rc rc = psFileOpen(file_, path, GENERIC_READ,
                             FILE_SHARE_READ | FILE_SHARE_WRITE | FILE_SHARE_DELETE, OPEN_EXISTING);
    return rc.ok() ? psFileSeekEx(file_, 0, SeekFrom::end, &size_) : rc;
}

std::vector<std::uint8_t> DiskFile::read(std::uint64_t offset, std::uint64_t count) const {
    constexpr std::uint64_t most = 1 << 20;
    if (count > most || offset > size_ || count > size_ - offset) return {};
    std::vector<std::uint8_t> bytes(count);
    std::size_t done = 0;
    if (psFileSeekEx(file_, static_cast<std::int64_t>(offset)).failed() ||
        psFileReadFull(file_, bytes, done).failed() || done != count)
        return {};
    return bytes;
}

std::u16string textIn(std::span<const std::uint8_t> bytes, ByteOrder order) {
    ByteReader reader(bytes, order);
    std::u16string text;
    while (reader.left() > 1) text += static_cast<char16_t>(reader.u16());
    return text.substr(0, text.find(u'\0'));
}

Rc readIsoHeader(const DiskFile& file, VirtualDiskDetails& details) {
    // The first volume descriptor: "CD001" at 1, the number of sectors at 80.
    constexpr std::uint32_t sector = 2048;
    const std::vector<std::uint8_t> descriptor = file.read(16 * sector, sector);
    constexpr std::string_view signature = "CD001";
    if (descriptor.empty() || !std::equal(signature.begin(), signature.end(), descriptor.begin() + 1))
        return rc::ioFailure;
    ByteReader reader(descriptor, ByteOrder::little);
    reader.moveTo(80);
    details.format = VirtualDiskFormat::iso;
    details.virtualSize = std::uint64_t{reader.u32()} * sector;
    details.logicalSectorSize = sector;
    return {};
}

Rc GetVirtualDiskDetails(std::u16string_view path, VirtualDiskDetails& details) {
    details = {};
    if (path.empty()) return rc::invalidParameter;
    details.path = path;
    DiskFile file;
    if (const Rc rc = openDisk(path, file); rc.failed()) return rc;
    details.physicalSize = file.size();
    details.isOnClusterVolume = clusterSharedVolume(path).has_value();

    ParentPaths parents;
    Rc rc = readVhdxHeader(file, details, parents);
    if (details.format == VirtualDiskFormat::unknown) rc = readVhdHeader(file, details, parents);
    if (details.format == VirtualDiskFormat::unknown) rc = readIsoHeader(file, details);
    if (details.isDifferencing) details.parentFound = findParent(parents, details);
    ZAR_TRACE(TR_HYPERV_GEN, "virtual disk %s: format %d, kind %d, %llu bytes, parent '%s', rc = %d\n", path,
              static_cast<std::uint32_t>(details.format), static_cast<std::uint32_t>(details.kind),
              details.virtualSize, details.parent, rc);
    return rc;
}

Rc fsGetVirtualDiskChain(std::u16string_view path, std::vector<VirtualDiskDetails>& chain) {
    chain.clear();
    FirstFailure unreadableItem;
    for (std::u16string next = resolve(path, path); !next.empty();) {
        const auto isNext = [&](const VirtualDiskDetails& disk) { return disk.path == next; };
        if (chain.size() == longestChain || std::ranges::any_of(chain, isNext)) {
            ZAR_TRACE(TR_HYPERV_GEN, "the chain of virtual disk %s comes back to %s\n", path, next);
            return rc::ioFailure;
        }
        VirtualDiskDetails details;
        const Rc rc = GetVirtualDiskDetails(next, details);
        if (rc.failed() && rc != rc::readFailed) return rc;
        unreadableItem.note(rc);
        next = details.parent;
        chain.push_back(std::move(details));
    }
    return unreadableItem.result();
}

}  // namespace zar
