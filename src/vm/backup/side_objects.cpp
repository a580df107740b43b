/*
 * Sends the small objects that go with a machine's disks: a record for each disk left out, the
 * firmware's variables, and the XML files that applications in the guest have written. All of them
 * take their names and group leaders from the one backup context, so the groups they join must
 * have their leaders there before the call. The variables and the XML files go by way of local
 * files, while the record of a disk is sent from memory. The XML files get a group of their own,
 * which is closed with the backup's leader once they are all sent.
 */
#include "vm/backup/side_objects.h"

#include "base/text/dates.h"
#include "base/text/strings.h"
#include "base/trace/trace.h"
#include "base/trace/trace_flags.h"
#include "system/paths/file_removal.h"
#include "vm/model/host_functions.h"
#include "vm/mover/storage_policy.h"
#include "vm/tables/chain_queries.h"
#include "vm/tables/object_names.h"

namespace zar {

std::u16string VmFormatTimeStamp(std::int64_t seconds) {
    // 0 stands for the current time, so a snapshot whose time the host did not say is stamped with
    // now.
    return dateToWString(seconds == 0 ? dateGetCurrent() : dateFromTime(seconds));
}

Rc VmSendExcludedDiskInfo(vmBackupData_t& backup, const DiskToSend& disk, std::uint8_t status) {
    const DiskGeometry geometry = geometryOfNewDisk(disk.reader->size());
    // This record is all that is kept of the disk. vmVerifySnapshot passes over a disk whose
    // status is not 0, so the status has to be the reason for leaving it out and not 0.
    const std::vector<std::uint8_t> info = vmSetObjInfoDiskData({.capacity = disk.reader->size(),
                                                                 .label = diskName(disk.number),
                                                                 .changeId = {},
                                                                 .uuid = disk.uuid,
                                                                 .location = disk.location,
                                                                 .status = status,
                                                                 .blocksPerMblk = geometry.blocksPerMegablock,
                                                                 .blockSize = geometry.blockSize});
    const VmObjectName name{backup.fsName, backup.snapshot.hl(), u'\\' + diskName(disk.number)};
    // Joining the group and sending the object share one transaction. No data is sent between
    // initSendData and termSendData, and a failed step skips those after it.
    return backup.api.inTransaction([&] {
        Rc rc = backup.api.openGroup(
            {.step = vmAPISendData::GroupStep::add, .name = name, .leader = backup.snapshotLeader()});
        if (rc.ok())
            rc = backup.api.initSendData({.name = name,
                                          .kind = VmObjectKind::directory,
                                          .mgmtClass = backup.dataMgmtClass,
                                          .objInfo = info});
        return rc.ok() ? backup.api.termSendData() : rc;
    });
}

Rc VmSendNvram(vmBackupData_t& backup, std::string_view configurationFile, std::u16string_view folder,
               std::uint64_t& size) {
    size = 0;
    // The file lies beside the configuration and differs only in its ending: "web/web.vmx" gives
    // "web/web.nvram".
    const std::string remote =
        std::string(configurationFile.substr(0, configurationFile.rfind('.'))) + ".nvram";
    const std::u16string name = backup.vmName + u".nvram";
    const std::u16string local = std::u16string(folder) + u'\\' + name;
    // A machine without the file is no failure: the call succeeds and size stays 0. Other failures
    // of the copy go back to the caller.
    if (Rc rc = visdk()->visdkCopyFileFromDatastore(vimP(), remote, local); rc.failed())
        return rc == rc::notFound ? rc::success : rc;
    const VmObjectName object{backup.fsName, backup.snapshot.hl(), u'\\' + name};
    const VmObjectName group{backup.fsName, backup.snapshot.hl(), u'\\' + backup.vmName};
    // The result is held until the local copy is removed, which happens whether the sending worked
    // or not.
    const Rc rc = VmSendViaFileAndUpdateFinalStats(backup,
                                                   {.name = object,
                                                    .mgmtClass = backup.ctlMgmtClass,
                                                    .localPath = local,
                                                    .group = &group,
                                                    .groupLeader = backup.backupLeader()},
                                                   size);
    (void)psFileRemove(local);
    return rc;
}

Rc vmBackupAcmObjects(vmBackupData_t& backup, std::u16string_view folder,
                      const std::vector<std::string>& files) {
    if (testFlag(TEST_KRVVSSLEVEL3)) return {};
    const std::u16string hl = backup.snapshot.hl() + u"\\VSS_METADATA";
    const VmObjectName group{backup.fsName, hl, u"\\VMKRVVSS"};
    std::size_t sent = 0;
    Rc rc = VmCreateAcmGroup(backup.api, group, backup.ctlMgmtClass, backup.acmLeader);
    for (const std::string& file : files) {
        // The first failure ends the sending, and the group is then not closed either.
        if (rc.failed()) break;
        const std::u16string name = toUtf16(file);
        // The length is tested first because size() - 4 would wrap around for a shorter name and
        // substr would throw. The case of the ending does not matter.
        if (name.size() < 4 || StriCmp(name.substr(name.size() - 4), u".xml") != 0) continue;
        const VmObjectName object{backup.fsName, hl, u'\\' + name};
        std::uint64_t size = 0;
        rc = VmSendViaFileAndUpdateFinalStats(backup,
                                              {.name = object,
                                               .mgmtClass = backup.ctlMgmtClass,
                                               .localPath = std::u16string(folder) + u'\\' + name,
                                               .group = &group,
                                               .groupLeader = backup.acmLeader},
                                              size);
        if (rc.ok()) ++sent;
    }
    if (rc.ok()) rc = VmCloseAcmGroup(backup.api, group, backup.acmLeader, backup.backupLeader());
    ZAR_TRACE(TR_VMBACK, "vmBackupAcmObjects(): %d objects, rc = %d\n", sent, rc);
    // With the flag a failure here does not fail the machine's backup; the trace line before still
    // shows the real code.
    return testFlag(TEST_VMBACKUP_CONT_ACM_BACKUP_ERROR) ? rc::success : rc;
}

}  // namespace zar
