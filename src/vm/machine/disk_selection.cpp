#include "vm/machine/disk_selection.h"

#include "base/codes.h"
#include "base/text/strings.h"
#include "options/statements/statement_matching.h"
#include "session/codes.h"
#include "session/conversation/server_events.h"
#include "settings/client_options.h"
#include "vm/machine/codes.h"
#include "wire/codes.h"

namespace zar {
namespace {

void excludeAll(VmDisks& disks) {
    for (VmDisk& disk : disks) disk.status |= VmDisk::excludedByUser;
}

void mark(SessionObject* session, vmEntry& entry, std::u16string_view label, bool include) {
    const std::u16string_view machine = entry.vi.vmName.view();
    if (updateVirtualDiskIncludeExclude(machine, entry.disks(), label, include).ok() || label.empty()) return;
    constexpr std::uint8_t to = eventTo::machineLog | eventTo::server | 3;
    (void)cuLogEvent(to, session, include ? MessageNumber(14947) : MessageNumber(14946), machine, label);
    if (include)
        entry.vmFinalRCInternal = rc::vmDiskNotFound;
    else
        nlPrintf(14946, machine, label);  // the first is told with the machine
}

}  // namespace

DiskWords DiskWords::cutOff(std::u16string_view& name) {
    DiskWords words;
    std::u16string lower(name);
    for (char16_t& unit : lower) unit = CharToLower(unit);
    const std::size_t include = lower.find(u":vmdk=", 1), exclude = lower.find(u":-vmdk=", 1);
    const std::size_t start = std::min(include, exclude);
    if (start == npos) return words;
    words.includes_ = include != npos;
    words.text_ = name.substr(start);
    name = name.substr(0, start);
    return words;
}

Rc updateVirtualDiskIncludeExclude(std::u16string_view machine, VmDisks& disks, std::u16string_view label,
                                   bool include) {
    for (VmDisk& disk : disks) {
        const bool isIt = StriCmp(disk.normalizedLabel, label) == 0 || StriCmp(disk.wideLabel, label) == 0;
        if (label.empty() || !isIt) continue;
        const auto others = static_cast<std::uint8_t>(disk.status & ~VmDisk::excludedByUser);
        disk.status = include ? others : static_cast<std::uint8_t>(others | VmDisk::excludedByUser);
        nlPrintf(include ? MessageNumber(14945) : MessageNumber(14944), machine, label);
        return rc::success;
    }
    return rc::vmDiskNotFound;
}

void processOptFileDiskInclExcl(const clientOptions& options, SessionObject* session, vmEntry& entry,
                                const DiskWords& words) {
    if (!options.inclExcl || entry.disks().empty()) return;
    const auto statements = [&,
                             key = std::u16string(u"\\\\\\\\").append(entry.vi.vmName.view())](IeMode mode) {
        return mxFindOptionEntries(*options.inclExcl, key, IeKind::vmDisk, MatchCase::ignore, mode);
    };
    const std::vector<const ieEntry*> included = statements(IeMode::include);
    if (!included.empty() && !words.includes()) excludeAll(entry.disks());
    for (const ieEntry* one : statements(IeMode::exclude)) mark(session, entry, one->details().name, false);
    for (const ieEntry* one : included) mark(session, entry, one->details().name, true);
}

void setVirtualDiskInclExcl(const clientOptions& options, SessionObject* session, vmEntry& entry,
                            const DiskWords& words) {
    if (entry.disks().empty()) return;
    if (words.includes()) excludeAll(entry.disks());
    processOptFileDiskInclExcl(options, session, entry, words);
    std::u16string_view rest = words.text();
    while (const auto word = StrTok(rest, u":'\"")) {
        const std::size_t equals = word->find(u'=');
        const std::u16string_view verb = word->substr(0, equals);
        const bool include = StriCmp(verb, u"vmdk") == 0;
        if (equals == npos || (!include && StriCmp(verb, u"-vmdk") != 0)) continue;
        mark(session, entry, word->substr(equals + 1), include);
    }
}

}  // namespace zar
