/*
 * Classifies a guest's operating system from the strings that its host reports. guestFamilyOf
 * looks the id up in two lists and falls back on words in the full name, while cimOsType turns the
 * full name into a number, which is its position in the first table. That table's order and length
 * are therefore part of the result, whereas the two id lists are only searched for membership and
 * may be kept in whatever order reads best. Neither function keeps state or reports an error of
 * its own.
 */
#include "vm/machine/guest_systems.h"

#include <algorithm>
#include <iterator>

namespace zar {
namespace {

// OSType of the class CIM_OperatingSystem, in its order.
// clang-format off
constexpr std::string_view cimOSTypeNames[] = {
    "Unknown", "Other", "MACOS", "ATTUNIX", "DGUX", "DECNT", "Tru64 UNIX", "OpenVMS", "HPUX", "AIX", "MVS",
    "OS400", "OS/2", "JavaVM", "MSDOS", "WIN3x", "WIN95", "WIN98", "WINNT", "WINCE", "NCR3000", "NetWare", "OSF",
    "DC/OS", "Reliant UNIX", "SCO UnixWare", "SCO OpenServer", "Sequent", "IRIX", "Solaris", "SunOS", "U6000",
    "ASERIES", "HP NonStop OS", "HP NonStop OSS", "BS2000", "LINUX", "Lynx", "XENIX", "VM", "Interactive UNIX",
    "BSDUNIX", "FreeBSD", "NetBSD", "GNU Hurd", "OS9", "MACH Kernel", "Inferno", "QNX", "EPOC", "IxWorks",
    "VxWorks", "MiNT", "BeOS", "HP MPE", "NextStep", "PalmPilot", "Rhapsody", "Windows 2000", "Dedicated",
    "OS/390", "VSE", "TPF", "Windows (R) Me", "Caldera Open UNIX", "OpenBSD", "Not Applicable", "Windows XP",
    "z/OS", "Microsoft Windows Server 2003", "Microsoft Windows Server 2003 64-Bit", "Windows XP 64-Bit",
    "Windows XP Embedded", "Windows Vista", "Windows Vista 64-Bit", "Windows Embedded for Point of Service",
    "Microsoft Windows Server 2008", "Microsoft Windows Server 2008 64-Bit", "FreeBSD 64-Bit",
    "RedHat Enterprise Linux", "RedHat Enterprise Linux 64-Bit", "Solaris 64-Bit", "SUSE", "SUSE 64-Bit", "SLES",
    "SLES 64-Bit", "Novell OES", "Novell Linux Desktop", "Sun Java Desktop System", "Mandriva",
    "Mandriva 64-Bit", "TurboLinux", "TurboLinux 64-Bit", "Ubuntu", "Ubuntu 64-Bit", "Debian", "Debian 64-Bit",
    "Linux 2.4.x", "Linux 2.4.x 64-Bit", "Linux 2.6.x", "Linux 2.6.x 64-Bit", "Linux 64-Bit", "Other 64-Bit",
    "Microsoft Windows Server 2008 R2"};
// clang-format on
static_assert(std::size(cimOSTypeNames) == 104);

// Names that hosts give their guests' systems, each host its own. Relatives of Linux count as it: their file
// systems are read by it.
constexpr std::string_view linuxIds[] = {
    "asianux3_64Guest", "asianux3Guest", "asianux4_64Guest", "asianux4Guest", "centos64Guest", "centosGuest",
    "darwin10_64Guest", "darwin10Guest", "darwin11_64Guest", "darwin11Guest", "darwin12_64Guest",
    "darwin13_64Guest", "darwin64Guest", "darwinGuest", "debian4_64Guest", "debian4Guest", "debian5_64Guest",
    "debian5Guest", "debian6_64Guest", "debian6Guest", "debian7_64Guest", "debian7Guest", "fedora64Guest",
    "fedoraGuest", "freebsd64Guest", "freebsdGuest", "genericLinuxGuest", "mandrakeGuest", "mandriva64Guest",
    "mandrivaGuest", "nld9Guest", "opensuse64Guest", "opensuseGuest", "oracleLinux64Guest",
    "oracleLinuxGuest", "other24xLinux64Guest", "other24xLinuxGuest", "other26xLinux64Guest",
    "other26xLinuxGuest", "other3xLinux64Guest", "other3xLinuxGuest", "otherLinux64Guest", "otherLinuxGuest",
    "redhatGuest", "rhel2Guest", "rhel3_64Guest", "rhel3Guest", "rhel4_64Guest", "rhel4Guest",
    "rhel5_64Guest", "rhel5Guest", "rhel6_64Guest", "rhel6Guest", "rhel7_64Guest", "rhel7Guest", "sjdsGuest",
    "sles10_64Guest", "sles10Guest", "sles11_64Guest", "sles11Guest", "sles12_64Guest", "sles12Guest",
    "sles64Guest", "slesGuest", "suse64Guest", "suseGuest", "turboLinux64Guest", "turboLinuxGuest",
    "ubuntu64Guest", "ubuntuGuest",
    // libvirt's
    "almalinux", "alpinelinux", "altlinux", "archlinux", "centos", "centos-stream", "circle", "debian",
    "dragonflybsd", "endless", "fedora", "freebsd", "gentoo", "guix", "macosx", "mageia", "manjaro", "netbsd",
    "nixos", "openbsd", "opensuse", "oraclelinux", "rhel", "rocky", "scientificlinux", "silverblue",
    "slackware", "sled", "sles", "ubuntu", "voidlinux"};
// Ids are compared whole and with their case, so each variant needs an entry of its own:
// "windows8Guest" does not cover "windows8_64Guest". An id that is absent here can still be
// recognised by its full name.
constexpr std::string_view windowsIds[] = {
    "win2000AdvServGuest", "win2000ProGuest", "win2000ServGuest", "win31Guest", "win95Guest", "win98Guest",
    "windows7_64Guest", "windows7Guest", "windows7Server64Guest", "windows8_64Guest", "windows8Guest",
    "windows8Server64Guest", "windowsHyperVGuest", "winLonghorn64Guest", "winLonghornGuest", "winMeGuest",
    "winNetBusinessGuest", "winNetDatacenter64Guest", "winNetDatacenterGuest", "winNetEnterprise64Guest",
    "winNetEnterpriseGuest", "winNetStandard64Guest", "winNetStandardGuest", "winNetWebGuest", "winNTGuest",
    "winVista64Guest", "winVistaGuest", "winXPHomeGuest", "winXPPro64Guest", "winXPProGuest",
    // libvirt's
    "mswindows", "windows"};

}  // namespace

// The id decides whenever one of the lists has it, and the full name is then not looked at. An
// empty or new id leads on to the name.
GuestFamily guestFamilyOf(std::string_view id, std::string_view fullName) {
    if (std::ranges::find(windowsIds, id) != std::end(windowsIds)) return GuestFamily::windows;
    // Systems whose name lacks the word "Linux", such as FreeBSD or Darwin, get into this family
    // only through the list.
    if (std::ranges::find(linuxIds, id) != std::end(linuxIds)) return GuestFamily::linuxOnes;
    // This catches ids that are newer than the list: "rhel8_64Guest" is not in it, but "Red Hat
    // Enterprise Linux 8 (64-bit)" contains the word. The search minds case, so "LINUX" would not
    // do.
    if (fullName.find("Linux") != fullName.npos) return GuestFamily::linuxOnes;
    // The last resort; a name with neither word leaves the family unknown.
    return fullName.find("Windows") == fullName.npos ? GuestFamily::unknown : GuestFamily::windows;
}

// Returns the zero-based position in the table, so an entry that is inserted, removed or moved
// changes the numbers of those behind it.
int cimOsType(std::string_view fullName) {
    // The table entry has to be the beginning of the full name, not the other way round, and the
    // first such entry in table order counts. "Ubuntu Linux (64-bit)" starts with "Ubuntu" and
    // gives 93. Case matters here too.
    const auto* const found = std::ranges::find_if(
        cimOSTypeNames, [fullName](std::string_view name) { return fullName.starts_with(name); });
    // If nothing fits, found is the end of the table and the result is its length, 104. The header
    // promises rc::notFound for this case, which is why the length is asserted above: an
    // additional entry would shift the value.
    return static_cast<int>(found - std::begin(cimOSTypeNames));
}

}  // namespace zar
