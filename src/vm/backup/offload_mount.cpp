/*
 * Runs the vcbMounter command to mount a machine's volumes and to take them down again, and reads
 * what then lies in the mount folders. Mounting stores the backup type in the machine's entry, and
 * unmounting goes by that stored type. After a mount, vmGetVMAllLocal turns the one-letter folders
 * into a list in the entry's extras; vmGetVmFsAccess only searches that list and fails until it is
 * there. vmGetVmDetailInfo stands apart: it reads the folder of a machine exported whole and needs
 * no mount from here.
 */
#include "vm/backup/offload_mount.h"

#include <algorithm>

#include "base/codes.h"
#include "base/files/config_lines.h"
#include "base/messages/messages.h"
#include "base/text/format.h"
#include "base/text/strings.h"
#include "base/text/words.h"
#include "base/trace/trace.h"
#include "base/trace/trace_flags.h"
#include "filedata/codes.h"
#include "options/statements/domain_names.h"
#include "platform/names/path_map.h"
#include "platform/text/letters.h"
#include "platform/text/text.h"
#include "settings/client_options.h"
#include "system/codes.h"
#include "system/machine/commands.h"
#include "system/paths/directory_listing.h"
#include "vm/backup/codes.h"

namespace zar {
namespace {

constexpr std::u16string_view exported = u"\\BACKUP_CURRENT";

// What the guest says of its address ends in a command: only what host names and addresses consist of.
bool isAddress(std::u16string_view text) {
    // A blank or a slash anywhere refuses the whole text, as in "x -r /", and so does a dash in
    // front. The colon is let through for IPv6 addresses.
    return !text.empty() && text.front() != u'-' && std::ranges::all_of(text, [](char16_t c) {
        return isAsciiLetterOrDigit(c) || c == u'.' || c == u'-' || c == u':';
    });
}

// Empty for the other transports, retry among them: the command then goes without -m.
std::u16string_view wayOf(VmTransport transport) {
    switch (transport) {
        case VmTransport::lan:
        case VmTransport::nbd:
            return u"nbd";
        case VmTransport::hotAdd:
            return u"hotadd";
        case VmTransport::nbdSsl:
            return u"nbdssl";
        default:
            return {};
    }
}

// The tool takes the password among its arguments. It is shown nowhere else.
class Mounter {
public:
    // The order is fixed: run() hides the argument at index 6, which is the password when the
    // program's name counts as 0. Anything put in before it would shift it and show it in the
    // message.
    explicit Mounter(const clientOptions& options)
        : program_{.arguments = {u"vcbMounter", u"-h", options.vmcHost, u"-u", options.vmcUser, u"-p",
                                 toUtf16(options.vmcPw.reveal())}} {}

    Mounter& add(std::u16string_view option, std::u16string_view value) {
        program_.arguments.emplace_back(option);
        program_.arguments.emplace_back(value);
        return *this;
    }

    // The message gets **** for the password, the program the real one. A program that can't be
    // started gives the code of psCmdExecute; one that ran gives its exit status, so a 3 comes
    // back as Rc(3).
    Rc run() const {
        constexpr std::size_t password = 6;
        std::u16string shown;
        for (std::size_t i = 0; i < program_.arguments.size(); ++i)
            (shown += i == 0 ? u"" : u" ") += i == password ? u"****" : program_.arguments[i];
        nlPrintf(11282, shown);
        ProgramResult result;
        if (const Rc rc = psCmdExecute(program_, result); rc.failed()) return rc;
        nlPrintf(11283, result.status);
        return Rc(result.status);
    }

private:
    Program program_;
};

bool isForTool(VmBackupType type) {
    return type == VmBackupType::file && testFlag(TEST_VMBACKUSEVCB);
}

}  // namespace

Rc vmStartOffloadMount(const clientOptions& options, vmEntry& entry, VmBackupType type) {
    if (type == VmBackupType::fullVm) return {};  // its disks are read without
    if (!isForTool(type)) return rc::otherPlatform;
    const std::u16string_view address = entry.vi.hostAddress.view();
    if (!isAddress(address)) return rc::invalidParameter;
    // Stored before the tool runs, because vmEndOffloadMount looks at this field, also when it is
    // called below to clear up after a failed mount.
    entry.vmBackupType = VmBackupType::file;
    const std::u16string place = toUtf16(typedPathOf(entry.vmMountpointDirString));
    const auto mount = [&](std::u16string_view way) {
        nlPrintf(12087, entry.vi.vmName.view());
        Mounter mounter(options);
        mounter.add(u"-a", formatText(u"ipaddr:%s", address));
        mounter.add(u"-r", place).add(u"-t", u"file");
        if (!way.empty()) mounter.add(u"-m", way);
        return mounter.run();
    };
    Rc rc = mount(wayOf(options.vmBackVcbTransport));
    // Only retry gets a second attempt. The first went without -m; what it left is unmounted
    // before nbd is tried at the same place, and the result of that unmounting does not count.
    if (rc.failed() && options.vmBackVcbTransport == VmTransport::retry) {
        nlPrintf(24608);
        static_cast<void>(vmEndOffloadMount(options, entry));
        rc = mount(u"nbd");
    }
    // The caller gets the code of the last mount, while the entry records mountFailed.
    if (rc.failed()) {
        static_cast<void>(vmEndOffloadMount(options, entry));
        entry.vmFinalRCInternal = rc::mountFailed;
    }
    return rc;
}

Rc vmEndOffloadMount(const clientOptions& options, const vmEntry& entry) {
    if (entry.vmBackupType == VmBackupType::fullVm) return {};
    if (!isForTool(entry.vmBackupType)) return rc::otherPlatform;
    nlPrintf(12091, entry.vi.vmName.view());
    return Mounter(options).add(u"-U", toUtf16(typedPathOf(entry.vmMountpointDirString))).run();
}

Rc vmGetVMAllLocal(vmEntry& entry) {
    // The extra is made before the folder is read, so a second call changes nothing, even if the
    // first found no volumes.
    if (entry.extras.find<MountedVolumes>()) return {};
    MountedVolumes& mounted = entry.extras.get<MountedVolumes>();
    const std::u16string& folder = entry.vmMountpointDirStringfilelevel;
    nlPrintf(12090, entry.vi.vmName.view(), folder);
    std::vector<FoundEntry> found;
    if (psFileEnumEntries(found, folder, u"*", Subdirectories::no, EntryKinds::all).failed())
        ZAR_TRACE(TR_VMBACK, "Directory %s can't be read: '%s' has no volumes\n", folder,
                  entry.vi.vmName.view());
    // With the flag the name ends before its first dot: nodeA.x gives nodeA. A name without a dot
    // stays whole.
    const std::u16string node = testFlag(TEST_VMBACKUPTEST1)
                                    ? entry.krvNodeName.substr(0, entry.krvNodeName.find(u'.'))
                                    : entry.krvNodeName;
    for (const FoundEntry& each : found) {
        const std::u16string letter = each.path.substr(each.path.rfind(u'\\') + 1);
        // Only a single capital letter counts as a volume: of C, D, cd and e the first two. C on
        // nodeA.x is then listed as \\nodea.x\c$.
        if (letter.size() != 1 || letter[0] < u'A' || letter[0] > u'Z') continue;
        std::u16string name = formatText(u"\\\\%s\\%s$", node, letter);
        StrLwr(name);
        optAddUniqueName(mounted.vmDomainList, name);
        mounted.vmFSListP.push_back({letter, folder + u'\\' + letter, std::move(name)});
    }
    return {};
}

Rc vmGetVmFsAccess(const vmEntry& entry, std::u16string_view fsName, std::u16string& access) {
    access.clear();
    const MountedVolumes* const mounted = entry.extras.find<MountedVolumes>();
    // Without the list the code is invalidParameter, which tells "nobody has looked yet" from "no
    // such volume" at the end.
    if (!mounted) return rc::invalidParameter;
    for (const vmFSEntry& each : mounted->vmFSListP)
        if (StriCmp(each.fsKrvFS, fsName) == 0) access = each.fsAccess;
    return access.empty() ? rc::invalidFileSystem : Rc();
}

std::u16string vmGetVmDetailInfo(const vmEntry& entry) {
    std::u16string host = u"HOSTSERVER", uuid = u"VMID", name = u"VMNAME", time = u"TIMESTAMP";
    const std::u16string folder = entry.vmMountpointDirStringFullVm + std::u16string(exported);
    ConfigFile catalog;
    if (catalog.open(folder + u"\\catalog").ok())
        while (const auto line = catalog.nextLine()) {
            std::u16string_view rest = *line, key, value;
            if (StrGetQuotedToken(rest, key).failed() || StrGetQuotedToken(rest, value).failed() ||
                value.empty())
                continue;
            // A key need only contain the word, so hostname sets host. The first word that fits
            // wins, and a later line for the same field replaces the earlier value.
            const std::pair<std::u16string_view, std::u16string*> fields[] = {
                {u"host", &host}, {u"uuid", &uuid}, {u"display_name", &name}, {u"timestamp", &time}};
            for (const auto& [word, field] : fields)
                if (key.find(word) != key.npos) {
                    *field = value;
                    break;
                }
        }
    // The size takes in the catalog itself and all subfolders.
    DirectorySize size;
    const std::u16string bytes = psFileGetDirSize(folder, Subdirectories::yes, size).ok()
                                     ? formatText(u"%llu", size.bytes)
                                     : std::u16string(u"0000");
    return formatText(u"\\1\\1\\KRV\\FULL\\%s\\%s\\%s\\%s\\%s\\%s\\", name, entry.vi.hostAddress.view(), host,
                      bytes, uuid, time);
}

}  // namespace zar
