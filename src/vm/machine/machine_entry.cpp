/*
 * Keeps what is known of one machine and derives names from it: the guest's family and year, the
 * folders for a run, and the node name for its files. The guest's full name is asked first and its
 * id only when that says nothing. nodeOfGuest and isNodeOfGuest must agree on the form, a name, a
 * hyphen and a UUID.
 */
#include "vm/machine/machine_entry.h"

#include <algorithm>

#include "base/text/name_tests.h"
#include "base/text/strings.h"
#include "platform/text/digits.h"
#include "platform/text/text.h"
#include "vm/model/machine_folder.h"

namespace zar {
namespace {

// Case counts here, unlike in familyOfId, and Windows is tested before Linux.
GuestFamily familyOfName(std::u16string_view name) {
    const auto has = [name](std::u16string_view word) { return name.find(word) != npos; };
    if (has(u"Windows") || has(u"windows")) return GuestFamily::windows;
    return has(u"Linux") ? GuestFamily::linuxOnes : GuestFamily::unknown;
}

// Only the beginning has to match, so "rhel7_64Guest" is Linux by "rhel" and "windows9Guest" is
// Windows by "win".
GuestFamily familyOfId(std::u16string_view id) {
    constexpr std::u16string_view linuxIds[] = {
        u"asianux", u"centos",   u"debian",      u"fedora",   u"genericLinux", u"mandrake",   u"mandriva",
        u"nld9",    u"opensuse", u"oracleLinux", u"other24x", u"other26x",     u"other3x",    u"otherLinux",
        u"redhat",  u"rhel",     u"sjds",        u"sles",     u"suse",         u"turboLinux", u"ubuntu"};
    const auto begins = [id](std::u16string_view start) {
        return id.size() >= start.size() && StriCmp(id.substr(0, start.size()), start) == 0;
    };
    if (begins(u"win")) return GuestFamily::windows;
    return std::ranges::any_of(linuxIds, begins) ? GuestFamily::linuxOnes : GuestFamily::unknown;
}

}  // namespace

vmEntry::vmEntry() : vi{} {
    vi.changeTrackingEnabled = 2;
    vi.vmPowerState = host::powerState::unknown;
    (void)vi.connectionState.put(u"connected");
    (void)vi.snapshotDescription.put(u"KRV-VM Snapshot");
    (void)vi.toolsRunningState.put(u"guestToolsNotRunning");
}

// Made at the first call and owned by the entry, so the reference lasts no longer than the entry
// does.
VmDisks& vmEntry::disks() {
    if (!vi.vmDiskListP) vi.vmDiskListP = std::make_unique<VmDisks>();
    return *vi.vmDiskListP;
}

std::u16string vmGetVMEntryName(const vmEntry& entry) {
    return entry.displayName.empty() ? std::u16string(entry.vi.vmName.view()) : entry.displayName;
}

// With the base "C:\back" and the file name "web", this gives "C:\back\filelevel\web", the
// "letters" folder below it, and "C:\back\fullvm\web".
void vmSetMountPaths(vmEntry& entry, std::u16string_view base, std::u16string_view name) {
    const std::u16string folder(base), file = u'\\' + machineFileName(name);
    entry.vmMountpointDirString = folder + u"\\filelevel" + file;
    entry.vmMountpointDirStringfilelevel = entry.vmMountpointDirString + u"\\letters";
    entry.vmMountpointDirStringFullVmBase = folder + u"\\fullvm";
    entry.vmMountpointDirStringFullVm = entry.vmMountpointDirStringFullVmBase + file;
}

GuestFamily vmGetGuestOsFamily(const viEntry& machine) {
    const GuestFamily family = familyOfName(machine.guestFullName.view());
    return family == GuestFamily::unknown ? familyOfId(machine.guestId.view()) : family;
}

int vmGetGuestYear(const viEntry& machine) {
    const std::string name = toUtf8(machine.guestFullName.view());
    // The first "20" starts the number, so "Windows 7" gives 0.
    const std::size_t at = name.find("20");
    return at == name.npos ? 0 : leadingNumber<int>(name.substr(at));
}

std::u16string nodeOfGuest(const viEntry& machine) {
    constexpr std::size_t longest = 64;
    std::u16string name(wholeCharacters(machine.vmName.view(), longest));
    // Dots and blanks become underscores: "web.01" starts the node as "web_01-".
    for (char16_t& c : name)
        if (!CharIsAlnum(c) && c != u'-') c = u'_';
    return name + u'-' + std::u16string(machine.uuid.view());
}

bool isNodeOfGuest(std::u16string_view node) {
    constexpr std::size_t uuid = 36;
    // The length is tested first, so that the hyphen's place, 37 from the end, lies inside the
    // text.
    return node.size() > uuid && node[node.size() - uuid - 1] == u'-' &&
           utIsGuidString(node.substr(node.size() - uuid));
}

}  // namespace zar
