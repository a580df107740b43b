#include "disks/nas_volumes.h"

#include <algorithm>

#include "base/codes.h"
#include "base/messages/messages.h"
#include "base/trace/trace.h"
#include "base/trace/trace_flags.h"
#include "disks/codes.h"
#include "disks/disk_mapper.h"
#include "platform/errors.h"
#include "platform/network/network.h"
#include "platform/text/letters.h"
#include "platform/text/text.h"

namespace zar {
namespace {

// "vol0" of "/vol/vol0/tree"; a path of another form without its slash.
std::u16string volumeOf(std::u16string_view exported) {
    constexpr std::u16string_view prefix = u"/vol/";
    if (testFlag(TEST_SNAPDIFFCMODEVOLPREFIX)) return std::u16string(exported);
    if (exported.find(prefix) == exported.npos) return std::u16string(exported.substr(1));
    exported.remove_prefix(prefix.size());
    return std::u16string(exported.substr(0, exported.find(u'/')));
}

// --- Network drives ---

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

Rc nsGetNasVolumeInfo(bool nfs, std::u16string_view path, NasVolume& found) {
    found = {};
    PsDiskMapper mapper;
    dmVolConfig volume;
    if (path.empty()) return rc::invalidParameter;
    if (const Rc rc = mapper.dmSetEntityName(path); rc.failed()) return rc;
    if (mapper.dmMapNasVolume(volume).failed()) return rc::refused;
    if (volume.remoteHost.empty() || volume.deviceName.empty()) return {};
    found.filer = volume.remoteHost;
    found.exportedPath = volume.deviceName;
    found.mountOptions = volume.mountOptions;
    found.shareError = volume.shareResult;
    found.volume =
        nfs && volume.deviceName.starts_with(u'/') ? volumeOf(volume.deviceName) : volume.remoteVolume;
    return found.volume.empty() ? rc::refused : Rc();
}

FilerVolume scIsNasQtree(bool nfs, std::u16string& volume, std::u16string_view exportPath) {
    constexpr std::u16string_view unixPrefix = u"/vol/", sharePrefix = u"C:\\vol\\";
    constexpr auto npos = std::u16string_view::npos;
    if (volume.empty() || exportPath.empty()) return FilerVolume::invalid;
    const auto skip = [&](std::u16string_view path) {
        return path.substr(path.find(unixPrefix) != npos ? unixPrefix.size() : 1);
    };
    if (nfs) {
        if (exportPath.find(volume) == npos) return FilerVolume::whole;
        std::u16string_view rest = skip(exportPath);
        if (rest.size() > 1 && rest.ends_with(u'\\')) rest.remove_suffix(1);
        return rest.find(u'/') == npos ? FilerVolume::whole : FilerVolume::part;
    }
    const bool share = volume.find(sharePrefix) != npos;
    const std::u16string_view all = volume;
    const std::u16string_view rest = share                   ? all.substr(sharePrefix.size())
                                     : all.starts_with(u'/') ? skip(all)
                                                             : all;
    if (rest.find(share ? u'\\' : u'/') != npos) return FilerVolume::part;
    volume = std::u16string(rest);
    return FilerVolume::whole;
}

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
