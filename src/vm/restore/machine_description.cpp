/*
 * Turns the configuration stored in a backup into the devices of the machine to be made.
 * readDescription() reads and parses the text, marks each disk with the status that the backup
 * noted, and lets chooseDisks() turn the words of the request into choices. reconcileDisks()
 * brings the two together, and disks that end with a status other than zero are taken out. Test
 * flags can keep the text in the working folder or put another in its place.
 */
#include "vm/restore/machine_description.h"

#include "base/files/log_file.h"
#include "base/files/whole_file.h"
#include "base/messages/global_rc.h"
#include "base/messages/messages.h"
#include "base/text/format.h"
#include "base/text/strings.h"
#include "base/trace/trace.h"
#include "settings/current_options.h"
#include "vm/machine/codes.h"
#include "vm/machine/descriptor.h"
#include "vm/machine/disk_selection.h"
#include "vm/machine/lookups.h"
#include "vm/machine/work_folders.h"
#include "vm/model/machine_folder.h"
#include "vm/tables/whole_files.h"

namespace zar {

namespace {

// The disks that a person names, before anybody looks at what the backup has of them.
Rc chooseDisks(std::u16string_view machine, std::u16string_view words, visdkVmDeviceOptions& description,
               VmDisks& choices) {
    // Without words there are no choices, and the list stays empty.
    if (words.empty()) return {};
    std::u16string_view name = words;
    // cutOff() gets a copy of the view, so the loop below still sees the words from their
    // beginning. If they name disks to include, each disk starts as excluded and is let in by its
    // name; otherwise the words take disks away.
    const bool includes = DiskWords::cutOff(name).includes();
    description.devices.eachDisk([&](visdkVirtualDevice& disk) {
        VmDisk& choice = choices.emplace_back();
        choice.label = disk.label();
        choice.wideLabel = choice.normalizedLabel = toUtf16(disk.label());
        if (includes) choice.status = VmDisk::excludedByUser;
    });
    // From ":-vmdk=Hard Disk 2" comes the word "-vmdk=Hard Disk 2": its label is what follows the
    // equals sign, and the minus in front excludes it. Words without an equals sign name no disk
    // and are passed over.
    while (const auto word = StrTok(words, u":'\"")) {
        const std::size_t equals = word->find(u'=');
        if (equals == npos) continue;
        const std::u16string_view label = word->substr(equals + 1);
        const bool include = !word->starts_with(u'-');
        if (updateVirtualDiskIncludeExclude(machine, choices, label, include).ok()) continue;
        nlPrintf(include ? MessageNumber(14947) : MessageNumber(14946), machine, label);
        return rc::vmDiskNotFound;
    }
    return {};
}

// For who looks for the reason of a failure: the description stays here, and another one may lie beside it.
std::u16string fileForTest(std::u16string_view machine, std::u16string_view ending) {
    return vmWorkingFolder(*optGetCurrentOptions()) + u'\\' + machineFileName(machine) +
           std::u16string(ending);
}
void keepDescription(std::u16string_view machine, std::span<const std::uint8_t> bytes) {
    const std::u16string path = fileForTest(machine, u"_rest.ovf");
    // A failure to write is ignored, since this copy is an aid for tests and the restore doesn't
    // depend on it.
    if (psFileCreateDirOK(vmWorkingFolder(*optGetCurrentOptions()))) (void)writeWholeFile(path, {bytes});
}
void overrideDescription(std::u16string_view machine, std::string& text) {
    const std::u16string path = fileForTest(machine, u"_rest_test.ovf");
    std::string other;
    if (psReadWholeFile(path, other).failed()) {
        ZAR_TRACE(TR_VMREST, "vmCreateNewVmMachine(): Couldn't open overide ovf file at path '%s'\n", path);
        return;
    }
    (void)errorLogWrite(
        formatText(u"WARNING: using a testflag to override VM Configuration file at path '%s' !!!\n", path));
    // Reached only when the other file could be read; otherwise the text from the backup stays in
    // force.
    text = std::move(other);
}

}  // namespace

Rc readDescription(vmAPISendData& api, const BackupContents& backup, visdkVmDeviceOptions& description,
                   std::u16string_view wanted) {
    std::vector<std::uint8_t> bytes;
    if (const Rc rc = readObject(api, backup.configuration, bytes); rc.failed()) return rc;
    std::string text(bytes.begin(), bytes.end());
    // Kept before the override, so the file shows what the backup held and not what took its
    // place.
    if (testFlag(TEST_VMBACKUP_SAVE_LOCAL) || testFlag(TEST_VMRESTORE_OVF_OVERRIDE))
        keepDescription(backup.vmName, bytes);
    if (testFlag(TEST_VMRESTORE_OVF_OVERRIDE)) overrideDescription(backup.vmName, text);
    if (const Rc rc = ovfGetConfiguration(text, description); rc.failed()) return rc;
    constexpr std::uint8_t snapshotManager = 1;
    description.jqtVm = backup.info.backupOrigin == snapshotManager;
    description.devices.eachDisk([&](visdkVirtualDevice& disk) {
        if (const DiskRestoreData* const saved =
                backup.disk(static_cast<std::uint32_t>(diskNumberOf(disk.label()))))
            disk.diskStatus = saved->diskObjInfo.status;
    });
    VmDisks choices;
    if (const Rc rc = chooseDisks(backup.vmName, wanted, description, choices); rc.failed()) return rc;
    // A disk counts as present when the backup has an entry for its number, whatever status that
    // entry has.
    const auto isThere = [&](std::int32_t number, bool& exists) {
        exists = backup.disk(static_cast<std::uint32_t>(number));
        return Rc();
    };
    const Rc rc = reconcileDisks(description, backup.vmName, choices, isThere);
    // The disks are removed even if reconcileDisks() failed, and its result is returned
    // afterwards. The warning code is raised for a disk that the backup lacks or noted as left
    // out, but not for one that it holds and the request excluded.
    description.devices.removeDisks([&](const visdkVirtualDevice& disk) {
        const auto* const saved = backup.disk(static_cast<std::uint32_t>(diskNumberOf(disk.label())));
        if (disk.diskStatus && (!saved || saved->diskObjInfo.status)) raiseGlobalRC(somethingLeftOut);
        return disk.diskStatus != 0;
    });
    return rc;
}

}  // namespace zar
