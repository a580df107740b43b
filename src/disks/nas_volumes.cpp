#include "disks/nas_volumes.h"

#include "base/codes.h"
#include "base/trace/trace_flags.h"
#include "disks/disk_mapper.h"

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

}  // namespace zar
