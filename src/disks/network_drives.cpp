// Network drives, and what stands behind them.
#include <algorithm>

#include "base/messages/messages.h"
#include "base/trace/trace.h"
#include "disks/codes.h"
#include "disks/disk_mapper.h"
#include "platform/errors.h"
#include "platform/network/network.h"
#include "platform/text/letters.h"
#include "platform/text/text.h"

namespace zar {
namespace {

constexpr std::int32_t filer = 45;

// "\\host\share" of a connected drive; empty when there is none with the letter.
std::u16string GetUniversalName(char16_t letter) {
    std::vector<Connection> connections;
    WNetEnumResources(ResourceScope::connected, connections);
    std::u16string found;
    for (const Connection& connection : connections)
        if (!connection.local.empty() && upperCase(connection.local[0]) == upperCase(letter))
            found = lowered(connection.remote);
    return found;
}

struct ShareName {
    std::u16string host, share;
};
ShareName parseUncName(std::u16string_view name) {
    if (name.starts_with(u"\\\\")) name.remove_prefix(2);
    const std::size_t end = std::min(name.find(u'\\'), name.size());
    const std::u16string_view rest = name.substr(std::min(end + 1, name.size()));
    return {lowered(name.substr(0, end)), lowered(rest.substr(0, rest.find(u'\\')))};
}

// The volume's path on the filer, from the path of the share there.
std::u16string volumeBehind(std::u16string_view path, const std::u16string& share) {
    constexpr std::u16string_view root = u"C:\\", volumes = u"C:\\vol\\";
    const std::size_t at = path.find(root);
    if (at == path.npos) return std::u16string(path);
    const std::size_t named = path.find(volumes);
    path = path.substr(named == path.npos ? at + root.size() : named + volumes.size());
    return path.empty() ? share : std::u16string(path);
}

}  // namespace

Rc PsDiskMapper::dmRemoteMount(std::u16string_view remoteName, std::u16string_view localName) {
    if (remoteName.empty() || localName.empty())
        return record(rc::diskRangeInvalid, nlMsgTextW(3411, u"dmRemoteMount"));
    const DWORD error = WNetAddConnection2W(lowered(localName), remoteName);
    return error ? record(rc::mapperCallFailed, nlMsgTextW(3402, remoteName, u"WNetAddConnection2", error))
                 : Rc();
}

Rc PsDiskMapper::dmRemoteUnmount(std::u16string_view localName) {
    if (localName.empty()) return record(rc::diskRangeInvalid, nlMsgTextW(3411, u"dmRemoteUnmount"));
    const DWORD error = WNetCancelConnection2W(lowered(localName));
    if (error == 0 || error == ERROR_NOT_CONNECTED) return {};
    return record(rc::mapperCallFailed, nlMsgTextW(3402, localName, u"WNetCancelConnection2", error));
}

Rc PsDiskMapper::dmMapNasVolume(dmVolConfig& volume) {
    volume = {};
    if (entity_.empty()) return record(rc::entityMissing, nlMsgTextW(3411, u"dmMapNasVolume"));
    const std::u16string name = entity_.starts_with(u"\\\\") ? entity_ : GetUniversalName(entity_[0]);
    const ShareName share = parseUncName(name);
    volume.fileSystemType = filer;
    volume.fileSystemName = entity_;
    volume.deviceName = share.share;
    volume.remoteHost = share.host;
    Share known;
    volume.shareResult = NetShareGetInfo(share.host, share.share, known);
    volume.remoteVolume = volume.shareResult ? share.share : volumeBehind(known.path, share.share);
    return {};
}

}  // namespace zar
