/*
 * Lists what the volume shadow copy writers of this machine report, as an indented text tree.
 * listComponents asks the requestor for all entries, drops those that don't fit the wanted name,
 * turns each of the others into a FoundComponent and hands it to a callback. queryWriters gives it
 * a callback that prints through showComponent. Only after the entries are writers in trouble
 * looked at, and they decide the result even when components were shown.
 */
#include <algorithm>

#include "base/codes.h"
#include "base/text/display_numbers.h"
#include "base/text/format.h"
#include "base/text/strings.h"
#include "platform/files/links.h"
#include "platform/names/path_map.h"
#include "platform/text/text.h"
#include "platform/volumes/mount_table.h"
#include "platform/volumes/volumes.h"
#include "programs/client.h"
#include "programs/commands/commands.h"
#include "programs/commands/found_lists.h"
#include "vss/requestor.h"

namespace zar {
namespace {

// An empty name asks for all entries. The writer of the file system also answers to "drives",
// since showComponent puts that title above it.
bool isShown(const vssQueryEntry& entry, std::u16string_view wanted) {
    const bool isDrive = entry.writerName == writerName::fileSystem && StriCmp(wanted, u"drives") == 0;
    return wanted.empty() || isDrive || StriCmp(entry.writerName, wanted) == 0 ||
           StriCmp(entry.sysObjName, wanted) == 0;
}

std::string shownFile(const VssFiledesc& file) {
    const bool everything = file.recursive && file.filespec == u"*";
    const std::u16string separator = file.path.ends_with(u'\\') ? u"" : u"\\";
    return typedPathOf(everything ? file.path : file.path + separator + file.filespec);
}

// Those that hold the files of a database; others lie all over the machine.
std::vector<FoundFileSystem> fileSystemsOf(const vssQueryEntry& entry) {
    std::vector<FoundFileSystem> found;
    if (entry.usageType != VSS_UT_USERDATA || entry.writerName == writerName::fileSystem) return found;
    for (const VssFiledesc& file : entry.files) {
        // Links are followed first, so that the mount is that of the place where the files really
        // lie.
        const std::vector<MountedFileSystem> mounts = mountsOf(typedPathOf(followLinks(file.path)));
        if (mounts.empty()) continue;
        const std::string place = mounts.front().directory.empty() ? "/" : mounts.front().directory;
        ULARGE_INTEGER size{};
        // Many files mostly share one file system, so a place is looked up before its size is
        // asked for. One whose size can't be read is left out.
        if (std::ranges::find(found, place, &FoundFileSystem::path) == found.end() &&
            GetDiskFreeSpaceExW(file.path.c_str(), nullptr, &size, nullptr))
            found.push_back({place, size.QuadPart});
    }
    return found;
}

FoundComponent foundAs(const vssQueryEntry& entry) {
    FoundComponent found{entry.usageType,     entry.displayLevel,     entry.writerName,
                         entry.componentName, entry.componentCaption, entry.wholeWriter};
    for (const VssFiledesc& file : entry.files) found.files.push_back(shownFile(file));
    found.fileSystems = fileSystemsOf(entry);
    // showComponent prints none of these three; they are there for a callback that needs more than
    // the text.
    found.logicalPath = entry.logicalPath;
    found.request = entry.requestString;
    found.selectable = entry.selectable;
    return found;
}

}  // namespace

void showComponent(Console& console, const FoundComponent& component) {
    const std::string indent(2 * std::size_t{component.level}, ' ');
    const bool ofSystem = component.usage == VSS_UT_BOOTABLESYSTEMSTATE;
    const bool goesByCaption = ofSystem && component.writer == component.name;  // the groups of them
    // The title is the writer's name for a whole writer and for a single part of the system state,
    // the caption for a group of such parts, and the component's own name for the rest.
    std::u16string title = component.wholeWriter || (ofSystem && !goesByCaption) ? component.writer
                           : goesByCaption                                       ? component.caption
                                                                                 : component.name;
    if (component.writer == writerName::fileSystem)
        title = component.wholeWriter              ? u"Drives"
                : component.name.starts_with(u'/') ? component.name
                                                   : toUtf16(typedPathOf(component.name + u'\\'));
    const bool hasCaption = !component.wholeWriter && !goesByCaption && !component.caption.empty();
    console.say(indent + toUtf8(title) + (hasCaption ? ": " + toUtf8(component.caption) : ""));
    // A component whose only file is what its title says, such as a drive, would otherwise appear
    // twice.
    for (const std::string& file : component.files)
        if (toUtf16(file) != title) console.say(indent + "    " + file);
    for (const FoundFileSystem& place : component.fileSystems)
        console.say(formatNarrow("%s    on the file system %s, %s", indent, place.path,
                                 utFormatByteCount(place.size)));
}

Rc listComponents(Console& console, std::u16string_view wanted,
                  const std::function<Rc(const FoundComponent&)>& take) {
    VssRequestor requestor;
    std::vector<vssQueryEntry> entries;
    Rc rc = requestor.initializeForQuery();
    if (rc.ok()) rc = requestor.queryWriters(entries);
    if (rc.failed())
        return console.refuse(rc, "The writers of this machine can't be asked; the error log says more.");
    std::size_t shown = 0;
    for (const vssQueryEntry& entry : entries) {
        if (!isShown(entry, wanted)) continue;
        // The first failure of the callback ends the listing at once, and the writers in trouble
        // are then not asked for.
        if (const Rc taken = take(foundAs(entry)); taken.failed()) return taken;
        ++shown;
    }
    std::vector<VssWriterStatus> troubled;
    (void)requestor.writersInTrouble(troubled);
    // Without a name all trouble counts. With one, the trouble of writers called otherwise must
    // not spoil the result.
    std::erase_if(troubled, [&](const VssWriterStatus& one) {
        return !wanted.empty() && StriCmp(one.writerName, wanted) != 0;
    });
    for (const VssWriterStatus& one : troubled)
        console.fail(formatNarrow(one.failure == VSS_E_WRITERERROR_TIMEOUT
                                      ? "%s does not answer."
                                      : "%s could not list what it has: its command failed.",
                                  one.writerName));
    // This comes before the count: a list that may lack a writer's components is a failure, though
    // the others are printed already.
    if (!troubled.empty()) return rc::systemError;
    if (shown > 0) return {};
    return console.refuseMissing("No writer of that name has anything here: " + toUtf8(wanted));
}

Rc queryWriters(Client&, Console& console, const CommandLine& line) {
    const std::u16string wanted = line.operands.empty() ? u"" : toUtf16(line.operands.front());
    return listComponents(console, wanted, [&](const FoundComponent& component) {
        showComponent(console, component);
        return Rc();
    });
}

}  // namespace zar
