/*
 * Lets a link be read as the file it leads to while it keeps its own name. volumeWith maps a new
 * volume name to a view of the live volume in which the link's path is replaced by the file, and
 * both public functions make that name the alias of the link. They touch the caller's objects only
 * after the mapping stands.
 */
#include "filedata/followed_links.h"

#include <atomic>
#include <memory>
#include <optional>
#include <string>

#include "base/current.h"
#include "base/text/format.h"
#include "filedata/attributes/attribute_reading.h"
#include "object/file_names.h"
#include "platform/files/links.h"
#include "platform/machine.h"
#include "platform/names/path_map.h"
#include "platform/snapshots/snapshot_view.h"
#include "system/paths/path_parsing.h"

namespace zar {
namespace {

// A volume that is the live one but for the link, which is its file there.
std::u16string volumeWith(const std::u16string& link, const std::u16string& file) {
    // Counts up across threads, so that no two calls map the same name: FollowedLink1,
    // FollowedLink2 and so on.
    static std::atomic<unsigned> last{0};
    Machine* const machine = current<Machine>();
    const LinuxPath from(link), to(file);
    if (!machine || from.error() || to.error() || !from.volume() || from.isShortened() || to.isShortened())
        return {};
    const std::string& live = from.volume()->directory;
    auto view = std::make_shared<SnapshotView>(live);
    // The view wants the path within the volume: for a volume at /mnt, /mnt/a/b becomes /a/b.
    view->replace(from.view().substr(live.size()), std::string(to.view()));
    std::u16string name = formatText(u"\\\\?\\GLOBALROOT\\Device\\FollowedLink%u", ++last);
    machine->paths().mapVolume(name, live.empty() ? "/" : live, std::move(view));
    return name;
}

}  // namespace

bool leadLinkTo(fileSpec_t& link, const fileSpec_t& place) {
    const std::u16string volume = volumeWith(fmGetRealFullName(link), fmGetFullName(place));
    if (volume.empty()) return false;
    fmSetSpecUseVolAlias(link, false);
    fmUseVolAlias(link, volume);
    return true;
}

bool followLink(fileSpec_t& link, attrib_t& attrib) {
    const std::u16string name = fmGetRealFullName(link);
    const std::optional<std::u16string> file = realPathOf(name);
    const std::u16string volume = file ? volumeWith(name, *file) : std::u16string();
    if (volume.empty()) return false;
    // Tried on a copy, since the attributes may still show something other than a plain file.
    fileSpec_t led = link;
    fmSetSpecUseVolAlias(led, false);
    fmUseVolAlias(led, volume);
    attrib_t its;
    if (fioGetAttrib(led, its).failed() || !objectType::isFile(its.type) || its.dep.bVolMountPoint)
        return false;
    // What was decided for the link stays: these flags, the management class and its numbers.
    // Everything else now describes the file.
    constexpr std::uint32_t binding = attribFlag::decision | attribFlag::decisionSource;
    its.flags = (its.flags & ~binding) | (attrib.flags & binding);
    its.mgmtClass = attrib.mgmtClass;
    its.mcNum = attrib.mcNum;
    its.cgNum = attrib.cgNum;
    attrib = std::move(its);
    link = std::move(led);
    return true;
}

}  // namespace zar
