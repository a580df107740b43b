/*
 * Turns the outcome of a snapshot into lines for people, and takes a set of snapshots in a way
 * that a shutdown can stop. The text comes from what the Snapshot has recorded: restless files,
 * those too large to copy, and live mounts. Nothing is printed here. Each remark ends with a
 * newline, so a caller whose own output adds one must take it off.
 */
#include "snapshot/taken_set.h"

#include <filesystem>
#include <optional>
#include <set>
#include <stop_token>

#include "base/current.h"
#include "base/messages/messages.h"
#include "base/text/display_numbers.h"
#include "base/text/format.h"
#include "base/threads/shutdown.h"
#include "platform/errors.h"
#include "platform/text/text.h"

namespace zar {

std::u16string remarkOn(const Snapshot& snapshot, bool ofWriters) {
    std::u16string text;
    std::error_code failed;
    for (const std::string& file : snapshot.restless) {
        const std::u16string name = toUtf16(file);
        if (const auto size = snapshot.tooLarge.find(file); size != snapshot.tooLarge.end())
            text += formatText(u"%s was not copied: that takes %s in %s, where there is less room.\n", name,
                               utFormatByteCount(size->second), toUtf16(snapshot.home));
        // The order of the cases counts: a file in tooLarge already has its line with the size and
        // gets only the short ending. When file_size fails it gives the largest number, not 0, so
        // a missing file isn't taken for an empty one.
        if (SnapshotSet::whyRestless(file) == ERROR_NOT_SUPPORTED)
            text += nlMsgTextW(24606, name);
        else if (ofWriters)
            text += formatText(u"%s could not be kept still or copied by its program.\n", name);
        else if (std::filesystem::file_size(file, failed) == 0)
            text += formatText(u"%s could not be copied by its program: its last backup stays the newest.\n",
                               name);
        else if (snapshot.tooLarge.contains(file))
            text += u"It is read as it is.\n";
        else
            text += formatText(
                u"%s is in use all the time and could not be kept still; it is read as it is.\n", name);
    }
    // The set names each type once: two vfat mounts and one nfs give "nfs and vfat have", a single
    // type "has".
    std::set<std::string> types;
    for (const MountedFileSystem& mount : snapshot.live) types.insert(mount.type);
    std::string live;
    for (const std::string& type : types) live += (live.empty() ? "" : " and ") + type;
    if (!live.empty() && !ofWriters)
        text += formatText(u"%sOther files are read one after another: %s %s no snapshots.\n",
                           snapshot.copied > 0 ? u"Databases in use are backed up whole. " : u"", live,
                           types.size() == 1 ? u"has" : u"have");
    return text;
}

DWORD takeUnlessStopped(SnapshotSet& set) {
    std::stop_source stop;
    std::optional<StopAtInterrupt> atInterrupt;
    if (current<Shutdown>()) atInterrupt.emplace([&] { stop.request_stop(); });
    // Asked after the callback is in place, so that a wish from before it isn't missed.
    return shutdownIsWished() ? ERROR_OPERATION_ABORTED : set.take(stop.get_token());
}

}  // namespace zar
