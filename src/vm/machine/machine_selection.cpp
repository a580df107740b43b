#include <algorithm>
#include <array>
#include <map>
#include <span>

#include "base/codes.h"
#include "base/files/log_file.h"
#include "base/messages/messages.h"
#include "base/text/format.h"
#include "base/text/strings.h"
#include "base/trace/trace_flags.h"
#include "filedata/codes.h"
#include "platform/system_info.h"
#include "platform/text/text.h"
#include "settings/client_options.h"
#include "settings/option_ids.h"
#include "system/codes.h"
#include "vm/machine/codes.h"
#include "vm/machine/disk_selection.h"
#include "vm/machine/machine_entry.h"
#include "vm/machine/machine_selection.h"
#include "vm/model/codes.h"
#include "vm/model/host_functions.h"

namespace zar {
namespace {

using Field = std::u16string_view (*)(const vmEntry&);

std::u16string_view shortAddress(const vmEntry& entry) {
    const std::u16string_view address = entry.vi.hostAddress.view();
    return address.substr(0, address.find(u'.'));
}

// By what a name without wildcards is looked for, one after the other.
constexpr Field searched[] = {
    [](const vmEntry& entry) { return entry.vi.vmName.view(); },
    [](const vmEntry& entry) { return entry.vi.hostAddress.view(); },
    [](const vmEntry& entry) { return entry.vi.ipAddress.view(); },
    shortAddress,
    [](const vmEntry& entry) { return entry.vi.DisplayName.view(); },
    [](const vmEntry& entry) { return entry.vi.instanceUuid.view(); },
    [](const vmEntry& entry) { return entry.vi.uuid.view(); },
};
constexpr std::size_t byIpAddress = 2;

// Words that mean all machines of a place.
struct Place {
    std::u16string_view word;
    Field of;
    std::vector<std::u16string_view> names = {};
    bool matched = false;
};

bool equals(std::u16string_view a, std::u16string_view b) {
    return StriCmp(a, b) == 0;
}
bool begins(std::u16string_view text, std::u16string_view word) {
    return text.size() >= word.size() && StrniCmp(text, word, word.size()) == 0;
}

std::u16string separators(std::u16string_view usual, TestFlag other) {
    return (testFlag(other) ? toUtf16(testFlagText(other)) : std::u16string(usual)) + u"'\"";
}

class Selection {
public:
    Selection(const clientOptions& options, const VmSelection& selection, VmList& list)
        : options_(options), selection_(selection), list_(list) {}

    Rc apply();

private:
    void readPlaces();
    void selectByPlaces();
    void complete(vmEntry& entry);
    void nameGuest(vmEntry& entry);
    Rc selectByNames();
    Rc selectName(std::u16string_view name, bool excluded);
    void choose(vmEntry& entry, std::u16string_view name, bool excluded, const DiskWords& disks);
    void addMissing(std::u16string_view name);
    void chooseDisks();
    void judge();
    Rc problemOf(vmEntry& entry) const;
    void findDoubles(std::size_t at);
    void findNamesakes();
    void tellUnmatched() const;

    bool isPlace(std::u16string_view word) const {
        return std::ranges::any_of(everything,
                                   [word](std::u16string_view one) { return begins(word, one); }) ||
               std::ranges::any_of(places_, [word](const Place& place) { return begins(word, place.word); });
    }
    void eachWord(std::u16string_view text, const std::u16string& between, auto&& take) const {
        for (std::size_t i = 0, begin = 0; i <= text.size(); ++i) {
            if (i < text.size() && (between.find(text[i]) == npos || isApostrophe(text, i))) continue;
            if (const std::u16string_view name = trimmed(text.substr(begin, i - begin)); !name.empty())
                take(name);
            begin = i + 1;
        }
    }
    // "Anna's PC" is one name.
    static bool isApostrophe(std::u16string_view text, std::size_t at) {
        return text[at] == u'\'' && at > 0 && at + 1 < text.size() && CharIsAlnum(text[at - 1]) &&
               CharIsAlnum(text[at + 1]);
    }
    static std::u16string_view trimmed(std::u16string_view text) {
        while (!text.empty() && CharIsSpace(text.front())) text.remove_prefix(1);
        while (!text.empty() && CharIsSpace(text.back())) text.remove_suffix(1);
        return text;
    }

    static constexpr std::u16string_view everything[] = {u"all-vm", u"all-windows", u"all-linux"};

    const clientOptions& options_;
    const VmSelection& selection_;
    VmList& list_;
    const std::u16string betweenWords_ = separators(u";", TEST_VMBACKUP_KEYWORD_SEPARATOR);
    const std::u16string betweenNames_ = separators(u",", TEST_VMBACKUP_NAME_SEPARATOR);

    std::array<bool, std::size(everything)> all_{};
    std::array<Place, 5> places_{{
        {u"vmhost=", [](const vmEntry& entry) { return entry.vi.hostSystem.view(); }},
        {u"vmhostcluster=", [](const vmEntry& entry) { return entry.vi.hostCluster.view(); }},
        {u"vmfolder=", [](const vmEntry& entry) { return entry.vi.guestFolder.view(); }},
        {u"vmdatastore=", [](const vmEntry& entry) { return entry.vi.datastore.view(); }},
        {u"vmdatacenter=", [](const vmEntry& entry) { return entry.vi.datacenter.view(); }},
    }};
};

Rc Selection::apply() {
    constexpr std::size_t longest = 6000;
    if (selection_.text.size() > longest) return rc::invalidParameter;
    if (!selection_.isInstanceUuid) readPlaces();
    selectByPlaces();
    if (!selection_.isInstanceUuid)
        if (const Rc rc = selectByNames(); rc.failed()) return rc;
    if (selection_.isForBackup) chooseDisks();
    judge();
    tellUnmatched();
    return rc::success;
}

void Selection::readPlaces() {
    eachWord(selection_.text, betweenWords_, [this](std::u16string_view word) {
        for (std::size_t i = 0; i < all_.size(); ++i)
            if (begins(word, everything[i])) {
                all_[i] = true;
                return;
            }
        for (Place& place : places_)
            if (begins(word, place.word)) {
                eachWord(word.substr(place.word.size()), betweenNames_,
                         [&place](std::u16string_view name) { place.names.push_back(name); });
                return;
            }
    });
}

void Selection::selectByPlaces() {
    for (const std::unique_ptr<vmEntry>& one : list_) {
        vmEntry& entry = *one;
        const auto select = [&entry](std::u16string key) {
            entry.selected = true;
            entry.selectedDomainKey = std::move(key);
        };
        const GuestFamily family = vmGetGuestOsFamily(entry);
        if (selection_.isInstanceUuid) {
            if (equals(selection_.text, entry.vi.instanceUuid.view())) select({});
        } else if (all_[0]) {
            select(std::u16string(everything[0]));
        } else {
            if (all_[1] && family == GuestFamily::windows) select(std::u16string(everything[1]));
            if (all_[2] && family == GuestFamily::linuxOnes) select(std::u16string(everything[2]));
            for (Place& place : places_) {
                const std::u16string_view here = place.of(entry);
                if (std::ranges::none_of(place.names,
                                         [here](std::u16string_view name) { return equals(name, here); }))
                    continue;
                place.matched = true;
                select(std::u16string(place.word).append(here));
            }
        }
        complete(entry);
    }
}

void Selection::complete(vmEntry& entry) {
    const bool isInFolder = entry.vmBackupType == VmBackupType::hyperVFull;
    if (!isInFolder) entry.vmBackupType = options_.vmBackupType;
    entry.krvNodeName = entry.vmBackupType == VmBackupType::file ? nodeOfGuest(entry.vi)
                                                                 : std::u16string(shortAddress(entry));
    if (!isInFolder) nameGuest(entry);
    vmSetMountPaths(entry, options_.vmBackDir, entry.vi.vmName.view());
}

// The tool of some sites finds a machine by the name that the guest has in its network.
void Selection::nameGuest(vmEntry& entry) {
    const bool isFile = options_.vmBackupType == VmBackupType::file;
    if (!testFlag(isFile ? TEST_VMBACKUSEVCB : TEST_VMBACKUP_VMFULL_NAME)) return;
    if (const std::u16string_view name = shortAddress(entry); !name.empty()) {
        (void)entry.vi.vmName.put(name);
        return;
    }
    entry.vmFinalRCInternal = rc::hostMissing;
    if (entry.vi.vmName.empty())
        (void)entry.vi.vmName.put(std::u16string(u"vm id=").append(entry.vi.uuid.view()));
}

Rc Selection::selectByNames() {
    Rc result;
    eachWord(selection_.text, betweenWords_, [&](std::u16string_view word) {
        if (isPlace(word)) return;
        const bool excluded = begins(word, u"-vm=");
        if (excluded || begins(word, u"vm=")) word.remove_prefix(excluded ? 4 : 3);
        eachWord(word, betweenNames_, [&](std::u16string_view name) {
            if (result.failed()) return;
            const bool isMinus = name.front() == u'-';
            if (isMinus) name = trimmed(name.substr(1));
            // Without a name it would be all that have no address.
            if (!name.empty()) result = selectName(name, excluded || isMinus);
        });
    });
    return result;
}

Rc Selection::selectName(std::u16string_view name, bool excluded) {
    const DiskWords disks = excluded ? DiskWords() : DiskWords::cutOff(name);
    std::u16string_view node;
    if (!excluded && options_.vmBackupType == VmBackupType::file)
        if (const std::size_t bracket = name.find(u'[', 1); bracket != npos) {
            node = name.substr(bracket + 1);
            node = node.substr(0, node.find(u']'));
            name = name.substr(0, bracket);
        }
    constexpr std::size_t longest = sizeof(viEntry::vmName) / sizeof(char16_t) - 1;
    if (name.size() > longest || node.size() > longest) return rc::invalidParameter;
    if (name.find_first_of(u"*?\x18\x19") != npos) {
        bool fits = excluded;
        for (const std::unique_ptr<vmEntry>& entry : list_) {
            if (!StrWildMatch(entry->vi.vmName.view(), name, u'*', u'?', true)) continue;
            choose(*entry, name, excluded, disks);
            fits = true;
        }
        if (!fits) addMissing(name);
        return rc::success;
    }
    for (std::size_t i = 0; i < std::size(searched); ++i) {
        const auto isNamedSo = [&](const auto& entry) { return searched[i](*entry) == name; };
        const bool exactly = std::ranges::any_of(list_, isNamedSo);  // "Web" and "web" are two machines
        bool found = false;
        for (const std::unique_ptr<vmEntry>& entry : list_) {
            if (exactly ? !isNamedSo(entry) : !equals(searched[i](*entry), name)) continue;
            if (i == byIpAddress && !found) (void)entry->vi.hostAddress.put(entry->vi.ipAddress.view());
            found = true;
            if (!node.empty()) entry->krvNodeName = node;
            choose(*entry, name, excluded, disks);
        }
        if (found) return rc::success;
    }
    if (!excluded) addMissing(name);
    return rc::success;
}

void Selection::choose(vmEntry& entry, std::u16string_view name, bool excluded, const DiskWords& disks) {
    entry.selected = !excluded;
    entry.selectedDomainKey = std::u16string(excluded ? u"-vm=" : u"vm=").append(name);
    if (excluded || !selection_.isForBackup) return;
    if (entry.vmBackupType == VmBackupType::fullVm) {
        setVirtualDiskInclExcl(options_, selection_.session, entry, disks);
    } else if (entry.vmBackupType == VmBackupType::hyperVFull && !disks.text().empty()) {
        nlPrintf(26500, entry.vi.vmName.view());
        entry.vmFinalRCInternal = rc::vmBackupFailed;
    }
}

void Selection::addMissing(std::u16string_view name) {
    auto entry = std::make_unique<vmEntry>();
    (void)entry->vi.vmName.put(name);
    entry->vmFinalRCInternal = rc::vmNotFound;
    entry->selected = true;
    entry->selectedDomainKey = std::u16string(u"vm=").append(name);
    entry->vmBackupType = options_.vmBackupType;
    list_.push_back(std::move(entry));
}

// Of those that no name has chosen, with its words for them. Others may have been left out again.
void Selection::chooseDisks() {
    for (const std::unique_ptr<vmEntry>& entry : list_) {
        const bool isInFolder = entry->vmBackupType == VmBackupType::hyperVFull;
        if (entry->selected && entry->vmFinalRCInternal.ok() &&
            (isInFolder || !begins(entry->selectedDomainKey, u"vm=")))
            processOptFileDiskInclExcl(options_, selection_.session, *entry, DiskWords());
    }
}

void Selection::judge() {
    const bool leavesTemplates =
        !options_.vmEnableTemplateBackups &&
        options_.setBy[static_cast<std::size_t>(OptionId::vmEnableTemplateBackups)] != 0;
    std::erase_if(list_, [&](const std::unique_ptr<vmEntry>& entry) {
        return entry->selected ? leavesTemplates && entry->vi.isTemplate != 0 : !selection_.keepsAll;
    });
    for (const std::unique_ptr<vmEntry>& entry : list_)
        if (entry->selected && entry->vmFinalRCInternal.ok()) entry->vmFinalRCInternal = problemOf(*entry);
    std::erase_if(
        list_, [](const std::unique_ptr<vmEntry>& entry) { return entry->vmFinalRCInternal == rc::leftOut; });
    if (options_.vmBackupType == VmBackupType::file)
        for (std::size_t i = 0; i < list_.size(); ++i) findDoubles(i);
    else
        findNamesakes();
}

Rc Selection::problemOf(vmEntry& entry) const {
    viEntry& vi = entry.vi;
    if (vi.vmName.empty() && vi.uuid.empty()) {
        if (!vi.moref.empty()) (void)vi.vmName.put(std::u16string(u"VM moref=").append(vi.moref.view()));
        return rc::vmNotConnected;
    }
    if (vi.faultTolerant && !testFlag(TEST_VMBACKUP_ALLOW_FT)) return rc::vmFaultTolerant;
    if (vi.placeholder) return rc::vmPlaceholder;
    if (vi.connectionStateInvalid) return rc::vmNotConnected;
    if (vi.snapshotDisabled && !vi.isTemplate) return rc::vmSnapshotsDisabled;
    if (entry.vmBackupType != VmBackupType::file || !testFlag(TEST_VMBACKUSEVCB) ||
        vmGetGuestOsFamily(entry) == GuestFamily::windows)
        return rc::success;
    // The tool of those sites can't mount what other guests have. Who has named a whole place did not mean
    // them.
    if (std::ranges::none_of(places_,
                             [&](const Place& place) { return begins(entry.selectedDomainKey, place.word); }))
        return rc::otherPlatform;
    (void)errorLogWrite(
        formatText(u"KMQ1111I Virtual machine '%s' found in domain option '%s' excluded from File level "
                   u"backup because of unsupported platform type '%s'.\n",
                   vi.vmName.view(), entry.selectedDomainKey, vi.guestFullName.view()));
    return rc::leftOut;
}

// Two machines whose files would mix, or one and this computer: people may have typed such a name.
void Selection::findDoubles(std::size_t at) {
    vmEntry& entry = *list_[at];
    if (entry.vmFinalRCInternal.failed()) return;
    if (equals(entry.krvNodeName, computerName())) {
        entry.vmFinalRCInternal = rc::vmDupShortHostname;
        return;
    }
    const auto runs = [](const vmEntry& one) { return one.vi.guestState.view() == u"running"; };
    for (std::size_t i = at + 1; i < list_.size(); ++i) {
        vmEntry& other = *list_[i];
        if (!equals(other.krvNodeName, entry.krvNodeName) || !other.selected) continue;
        const bool otherWins = entry.selected && runs(other) && !runs(entry);
        (otherWins ? entry : other).vmFinalRCInternal = rc::vmDupShortHostname;
    }
}

// At the server a machine is its name, whichever host or folder has it.
void Selection::findNamesakes() {
    std::map<std::u16string_view, int> machines;
    const auto isMeant = [](const vmEntry& entry) {
        return entry.selected && entry.vmFinalRCInternal != rc::vmNotFound;
    };
    for (const std::unique_ptr<vmEntry>& entry : list_)
        if (isMeant(*entry)) ++machines[entry->vi.vmName.view()];
    for (const std::unique_ptr<vmEntry>& entry : list_)
        if (isMeant(*entry) && entry->vmFinalRCInternal.ok() && machines[entry->vi.vmName.view()] > 1)
            entry->vmFinalRCInternal = rc::nameTwice;
}

void Selection::tellUnmatched() const {
    if (!all_[0])
        for (const std::size_t i : {2, 0, 1, 3, 4}) {
            const Place& place = places_[i];
            if (!place.names.empty() && !place.matched)
                nlPrintf(9376, place.word.substr(0, place.word.size() - 1));
        }
    const bool byHost = !places_[0].names.empty(), byCluster = !places_[1].names.empty();
    const host::ServiceContent* const service = vimP() ? vimP()->serviceContent : nullptr;
    if ((byHost || byCluster) && service && service->about->apiType != "VirtualCenter")
        nlPrintf(9347, byCluster ? "VMHostcluster" : "VMHost");
}

}  // namespace

Rc selectMachines(const clientOptions& options, const VmSelection& selection, VmList& list) {
    return Selection(options, selection, list).apply();
}

}  // namespace zar
