/*
 * Turns the places in a snapshot's record, one a line, into Linux paths, and these into the
 * directories of the mounts that hold them, for people to read.
 */
#include "snapshot/read_places.h"

#include <algorithm>

#include "base/text/strings.h"
#include "platform/names/path_map.h"
#include "platform/volumes/mount_table.h"

namespace zar {

std::vector<std::string> linuxPathsOf(std::u16string_view places) {
    std::vector<std::string> paths;
    while (auto place = StrTok(places, u"\n")) {
        // "C:\*" has four characters and loses only the star; "C:\a\*" has six and loses the
        // backslash too, which leaves "C:\a".
        if (place->ends_with(ofFolderAlone)) place->remove_suffix(place->size() > 4 ? 2 : 1);  // "C:\" stays
        const LinuxPath path(*place);
        if (path.error()) return {};
        paths.emplace_back(path.view() == "/" ? "" : path.view());
    }
    return paths;
}

std::string shownVolumes(std::u16string_view places) {
    const std::vector<MountedFileSystem> mounts = mountsOf("");
    std::vector<std::string> names;
    for (const std::string& path : linuxPathsOf(places)) {
        const MountedFileSystem* const mount = holderOf(path, mounts);
        std::string name = !mount || mount->directory.empty() ? "/" : mount->directory;
        // Several places on one mount name it once, in the order in which they first come.
        if (std::ranges::find(names, name) == names.end()) names.push_back(std::move(name));
    }
    std::string text;
    for (const std::string& name : names) text += (text.empty() ? "" : ", ") + name;
    return text;
}

std::string shownVolume(const krvSnapVolumeList_t& volume) {
    // There are no names when auxName is empty or one of its places has no Linux path.
    const std::string names = shownVolumes(volume.auxName);
    return names.empty() ? typedPathOf(volume.sourceName + u'\\') : names;
}

}  // namespace zar
