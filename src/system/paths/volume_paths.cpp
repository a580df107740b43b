#include "system/paths/volume_paths.h"

#include "base/text/strings.h"
#include "platform/types.h"
#include "platform/volumes/volumes.h"
#include "system/machine/cluster.h"
#include "system/machine/dfs_names.h"
#include "system/paths/unc_names.h"

namespace zar {
namespace {

constexpr std::u16string_view verbatim = u"\\\\?\\";

bool beginsWith(std::u16string_view path, std::u16string_view start) {
    return path.size() >= start.size() && StriCmp(path.substr(0, start.size()), start) == 0;
}

}  // namespace

std::u16string withoutLongPathPrefix(std::u16string_view path) {
    if (!path.starts_with(verbatim)) return std::u16string(path);
    const std::u16string_view plain = path.substr(verbatim.size());
    if (plain.size() >= 2 && plain[1] == u':') return std::u16string(plain);
    if (beginsWith(plain, u"UNC\\")) return u'\\' + std::u16string(plain.substr(3));
    return std::u16string(path);
}

std::size_t deviceNameLength(std::u16string_view path) {
    if (!path.starts_with(verbatim)) return 0;
    if (beginsWith(path, u"\\\\?\\Volume")) return std::min(path.find(u'\\', verbatim.size()), path.size());
    if (!beginsWith(path, u"\\\\?\\GLOBALROOT")) return 0;
    // What is mapped tells its own length; any other device is "\Device\X".
    WCHAR volume[512];
    if (GetVolumePathNameW(std::u16string(path).c_str(), volume, 512))
        return std::u16string_view(volume).size() - 1;
    std::size_t end = verbatim.size();
    for (int component = 0; component < 3 && end < path.size(); ++component)
        end = std::min(path.find(u'\\', end + 1), path.size());
    return end;
}

DfsPrefix psResolveDfsPath(std::u16string_view path) {
    const auto parts = splitUncName(path);
    if (!parts || !IsMSDfsRoot(parts->server, parts->share)) return {};
    const std::size_t root = path.size() - parts->rest.size();
    if (parts->rest.size() <= 1) return {root, DfsForm::root};
    for (std::size_t end = path.size(); end > root; end = path.rfind(u'\\', end - 1))
        if (isDfsEntry(path.substr(0, end))) return {end, DfsForm::link};
    return {};
}

std::optional<VolumeMount> mountedVolumeOf(std::u16string_view drivePath) {
    std::optional<std::u16string> volume = clusterSharedVolume(drivePath);
    const bool moves = !volume;
    if (moves) volume = clusterFolder(drivePath);
    if (!volume) return std::nullopt;
    if (volume->ends_with(u'\\')) volume->pop_back();
    if (volume->size() < 4 || drivePath.size() < volume->size()) return std::nullopt;
    VolumeMount mounted;
    mounted.moves = moves;
    mounted.length = volume->size();
    mounted.share =
        std::u16string{CharToLower(drivePath[0]), u'$'}.append(drivePath.substr(2, volume->size() - 2));
    return mounted;
}

}  // namespace zar
