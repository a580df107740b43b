/*
 * Judges by names alone, without asking the filer, whether an export is a whole volume or only a
 * part of one. A separator left after the prefix means a part.
 */
#include "snapshot/nas_volumes.h"

namespace zar {

FilerVolume scIsNasQtree(bool nfs, std::u16string& volume, std::u16string_view exportPath) {
    constexpr std::u16string_view unixPrefix = u"/vol/", sharePrefix = u"C:\\vol\\";
    constexpr auto npos = std::u16string_view::npos;
    if (volume.empty() || exportPath.empty()) return FilerVolume::invalid;
    const auto skip = [&](std::u16string_view path) {
        // /vol/home/x gives home/x, while /home/x loses only its slash.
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
    // C:\vol\home is changed to home. With C:\vol\home\sub the return above leaves the caller's
    // name as it was.
    volume = std::u16string(rest);
    return FilerVolume::whole;
}

}  // namespace zar
