/*
 * Works out which disks of a machine are left out of its backup, as bits in each disk's status.
 * DiskWords::cutOff first splits the disk words from the machine's name; setVirtualDiskInclExcl
 * then applies the option statements and after them the words, so that the words have the last
 * say. reconcileDisks later merges these choices with the states that the devices carry, and
 * writes the result to both sides.
 */
#include "vm/machine/disk_selection.h"

#include "base/codes.h"
#include "base/messages/messages.h"
#include "base/text/strings.h"
#include "options/statements/statement_matching.h"
#include "platform/text/text.h"
#include "session/conversation/server_events.h"
#include "settings/client_options.h"
#include "vm/machine/codes.h"
#include "vm/machine/device_options.h"
#include "vm/machine/lookups.h"

namespace zar {
namespace {

bool isCalled(const VmDisk& disk, std::u16string_view label) {
    return StriCmp(disk.normalizedLabel, label) == 0 || StriCmp(disk.wideLabel, label) == 0;
}

// Only adds its own bit; other reasons for leaving a disk out survive.
void excludeAll(VmDisks& disks) {
    for (VmDisk& disk : disks) disk.status |= VmDisk::excludedByUser;
}

void mark(SessionObject* session, vmEntry& entry, std::u16string_view label, bool include) {
    const std::u16string_view machine = entry.vi.vmName.view();
    // An empty label finds no disk either, but is passed over without a message.
    if (updateVirtualDiskIncludeExclude(machine, entry.disks(), label, include).ok() || label.empty()) return;
    constexpr std::uint8_t everybody = eventTo::output | eventTo::machineLog | eventTo::server;
    (void)cuLogEvent(everybody, session, include ? MessageNumber(14947) : MessageNumber(14946), machine,
                     label);
    // Only a missing disk that was to be included fails the machine; one that was to be excluded
    // is merely reported.
    if (include) entry.vmFinalRCInternal = rc::vmDiskNotFound;
}

}  // namespace

// Shortens the name in place. The words remain a view into the same characters, so that text has
// to outlive them.
DiskWords DiskWords::cutOff(std::u16string_view& name) {
    DiskWords words;
    std::u16string lower(name);
    for (char16_t& unit : lower) unit = CharToLower(unit);
    // Searching from index 1 leaves at least one character for the name. The lower-case copy
    // changes unit by unit, so its positions hold for the original as well.
    const std::size_t include = lower.find(u":vmdk=", 1), exclude = lower.find(u":-vmdk=", 1);
    // npos is the largest value, so the minimum is whichever comes first. "web:-vmdk=Hard Disk 1"
    // gives 3: the name becomes "web" and the text ":-vmdk=Hard Disk 1".
    const std::size_t start = std::min(include, exclude);
    if (start == npos) return words;
    // Looks at the whole text: one including word behind an excluding one is enough.
    words.includes_ = include != npos;
    words.text_ = name.substr(start);
    name = name.substr(0, start);
    return words;
}

Rc updateVirtualDiskIncludeExclude(std::u16string_view machine, VmDisks& disks, std::u16string_view label,
                                   bool include) {
    for (VmDisk& disk : disks) {
        if (label.empty() || !isCalled(disk, label)) continue;
        // Clears just the user's bit and sets it again when excluding; the first disk that bears
        // the label is the only one changed.
        const auto others = static_cast<std::uint8_t>(disk.status & ~VmDisk::excludedByUser);
        disk.status = include ? others : static_cast<std::uint8_t>(others | VmDisk::excludedByUser);
        nlPrintf(include ? MessageNumber(14945) : MessageNumber(14944), machine, label);
        return rc::success;
    }
    return rc::vmDiskNotFound;
}

void processOptFileDiskInclExcl(const clientOptions& options, SessionObject* session, vmEntry& entry,
                                const DiskWords& words) {
    if (!options.inclExcl) return;
    // The key, four backslashes and the machine's name, is built once and serves both modes.
    const auto statements = [&,
                             key = std::u16string(u"\\\\\\\\").append(entry.vi.vmName.view())](IeMode mode) {
        return mxFindOptionEntries(*options.inclExcl, key, IeKind::vmDisk, MatchCase::ignore, mode);
    };
    const std::vector<const ieEntry*> included = statements(IeMode::include);
    if (session && entry.vmBackupType == VmBackupType::hyperVFull &&
        (!included.empty() || !statements(IeMode::exclude).empty()))
        nlPrintf(26501, entry.vi.vmName.view());
    if (entry.disks().empty()) return;
    // Naming disks to include leaves out all the others. If the words include some,
    // setVirtualDiskInclExcl has done this already.
    if (!included.empty() && !words.includes()) excludeAll(entry.disks());
    // Exclusions go first, so a disk named by both kinds of statement ends up included.
    for (const ieEntry* one : statements(IeMode::exclude)) mark(session, entry, one->details().name, false);
    for (const ieEntry* one : included) mark(session, entry, one->details().name, true);
}

void setVirtualDiskInclExcl(const clientOptions& options, SessionObject* session, vmEntry& entry,
                            const DiskWords& words) {
    if (entry.disks().empty()) return;
    // Has to come before the statements and the words, which put single disks back in.
    if (words.includes()) excludeAll(entry.disks());
    processOptFileDiskInclExcl(options, session, entry, words);
    std::u16string_view rest = words.text();
    // ":vmdk=Hard Disk 1" yields the word "vmdk=Hard Disk 1", which splits at the equals sign into
    // the verb "vmdk" and the label "Hard Disk 1". Words without an equals sign or with another
    // verb are skipped.
    while (const auto word = StrTok(rest, u":'\"")) {
        const std::size_t equals = word->find(u'=');
        const std::u16string_view verb = word->substr(0, equals);
        const bool include = StriCmp(verb, u"vmdk") == 0;
        if (equals == npos || (!include && StriCmp(verb, u"-vmdk") != 0)) continue;
        mark(session, entry, word->substr(equals + 1), include);
    }
}

Rc reconcileDisks(visdkVmDeviceOptions& options, std::u16string_view machine, VmDisks& choices,
                  const IsDiskBackupExists& isThere) {
    constexpr std::uint8_t snapshotManagerDisk = 8;
    FirstFailure failure;
    options.devices.eachDisk([&](visdkVirtualDevice& disk) {
        // A device without a label cannot be matched to a choice and keeps its state.
        const std::u16string label = toUtf16(disk.label());
        if (label.empty()) return;
        auto choice = std::ranges::find_if(choices, [&](const VmDisk& one) { return isCalled(one, label); });
        const bool isKnown = choice != choices.end();
        if (!isKnown) {
            choices.emplace_back();
            // Taken anew, because growing the container may have moved its elements.
            choice = choices.end() - 1;
            choice->label = disk.label();
            choice->wideLabel = choice->normalizedLabel = label;
        }
        // This message and the next one are about one side each, so both tests must come before
        // the two states are merged.
        if (disk.diskStatus) nlPrintf(14949, machine, label);
        if (disk.kind == DeviceKind::rawDisk && !disk.diskStatus && options.jqtVm)
            disk.diskStatus = snapshotManagerDisk;
        if (choice->status == VmDisk::excludedByUser) nlPrintf(14950, machine, label);
        // Both sides end up with the union of their bits: a choice of 0 and a device state of 8
        // become 8 in both.
        choice->status = static_cast<std::uint8_t>(choice->status | disk.diskStatus);
        disk.diskStatus = choice->status;
        disk.backupExists = false;
        // Without a callback no disk counts as backed up. A failed query is noted and the
        // remaining disks are still asked about.
        if (isThere) failure.note(isThere(diskNumberOf(disk.label()), disk.backupExists));
    });
    return failure.result();
}

}  // namespace zar
