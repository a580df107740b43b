#include "vm/mount/file_level_restore.h"

#include <algorithm>
#include <chrono>
#include <optional>
#include <utility>

#include "base/files/lock_file.h"
#include "base/text/dates.h"
#include "base/text/format.h"
#include "base/threads/threads.h"
#include "base/trace/trace.h"
#include "base/trace/trace_flags.h"
#include "session/conversation/server_events.h"
#include "session/session.h"
#include "settings/client_options.h"
#include "settings/current_options.h"
#include "vm/machine/lookups.h"
#include "vm/mount/codes.h"

namespace zar {
namespace {

// VMFLR_TEST_WAIT gives time to look, or to end it; VMFLR_INJECT_ERR_ON_STEP shows what a failure leaves.
Rc testStep(std::int32_t step) {
    constexpr std::pair<std::int32_t, Rc> codes[] = {{1, Rc(6541)},  {2, Rc(6802)},   {3, Rc(6811)},
                                                     {4, Rc(6812)},  {101, Rc(6813)}, {102, Rc(6827)},
                                                     {103, Rc(6826)}};
    if (testFlag(TEST_VMFLR_TEST_WAIT))
        if (const Rc rc =
                psThreadDelay(std::chrono::seconds(std::max(testFlagNumber(TEST_VMFLR_TEST_WAIT), 0)));
            rc.failed())
            return rc;
    for (const auto& [number, code] : codes)
        if (testFlag(TEST_VMFLR_INJECT_ERR_ON_STEP) && number == step &&
            testFlagNumber(TEST_VMFLR_INJECT_ERR_ON_STEP) == step)
            return code;
    return {};
}

}  // namespace

std::string targetNameOf(std::u16string_view machineName, const dsDate& when, std::uint32_t id) {
    constexpr std::size_t longest = 64;
    const std::string machine = visdkMakeIscsiName(toUtf8(machineName)).substr(0, longest);
    return formatNarrow("%s-%s-%u", machine, dateToWString(when), id);
}

vmFileLevelRestoreDataSet describeBackup(const BackupContents& backup) {
    vmFileLevelRestoreDataSet dataSet;
    dataSet.BackupID = backup.leader;
    dataSet.VMName = toUtf8(backup.vmName);
    dataSet.TimeStamp = recorded(dateGetCurrent());
    dataSet.SnapShot = recorded(backup.date);
    return dataSet;
}

Rc vmFileLevelRestore::startFileLevelRestore(const BackupContents& backup,
                                             vmFileLevelRestoreParameter parameter) {
    parameter_ = std::move(parameter);
    ZAR_TRACE(TR_VMRESTFILE,
              "%s: Parameter currently set in vmFileLevelRestoreParameter class\n"
              "\nvmFileLevelRestoreParameter:\n"
              "  m_bExportFs (1=bTrue)   : %d\n"
              "  m_strExportParameter    : %s\n"
              "  m_strMountPoint         : %s\n"
              "  m_strMountTag           : %s\n\n",
              __func__, parameter_.m_bExportFs ? 1 : 0, parameter_.m_strExportParameter,
              parameter_.m_strMountPoint, parameter_.m_strMountTag);
    // One at a time: whoever wants the same folder finds it in use then.
    psLockFile turn;
    if (const Rc rc = turn.lockToChange(mountListPath("Exposing")); rc.failed()) return rc;
    if (const Rc rc = host_->checkFolder(parameter_.m_strMountPoint); rc.failed()) return rc;
    dataSet_ = describeBackup(backup);
    dataSet_.MountPoint = parameter_.m_strMountPoint;
    dataSet_.MountTag = parameter_.m_strMountTag;
    dataSet_.OSType = parameter_.isOfWindows ? 2 : 1;
    dataSet_.DataCenterNodeName = toUtf8(optGetCurrentOptions()->asNodeName);
    dataSet_.iSCSIserverAddress = toUtf8(optGetCurrentOptions()->vmIscsiServerAddress);
    const Rc rc = connect();
    return orNothing(rc.ok() ? mount() : rc);
}

Rc vmFileLevelRestore::connectTargets(const BackupContents& backup, vmFileLevelRestoreParameter parameter) {
    parameter_ = std::move(parameter);
    dataSet_ = describeBackup(backup);
    dataSet_.MountInitiatingHost = parameter_.asksForIt;
    dataSet_.MountTag = parameter_.m_strMountTag;
    return orNothing(connect());
}

Rc vmFileLevelRestore::mountAllDisks(const std::string& folder, const std::string& reader) {
    parameter_.m_strExportParameter = reader;
    dataSet_.MountPoint = folder;
    const Rc rc = vmFileLevelRestoreLocalData().SaveData(dataSet_);
    return orNothing(rc.ok() ? mount() : rc);
}

Rc vmFileLevelRestore::connect() {
    std::string state;
    if (const Rc rc = host_->CheckISCSIServiceStatus(state); rc.failed()) return rc;
    if (const Rc rc = host_->GetiSCSIInitiatorName(parameter_.m_strISCSIInitiatorName); rc.failed())
        return rc;
    dataSet_.HostName = dataSet_.MountDatamoverHost = host_->hostName();
    // The list has it before it is there: what breaks off can be ended.
    vmFileLevelRestoreLocalData list;
    if (const Rc rc = list.SaveData(dataSet_); rc.failed()) return rc;
    const std::string target =
        targetNameOf(toUtf16(dataSet_.VMName), dateOf(dataSet_.SnapShot), dataSet_.MountID);
    dataSet_.Disks = {describeTarget(target, parameter_.m_strISCSIInitiatorName)};
    if (const Rc rc = list.SaveData(dataSet_); rc.failed()) return rc;
    const bool isHere = dataSet_.HostName.empty();
    Rc rc = testStep(isHere ? 1 : 101);
    if (rc.ok()) rc = host_->ConnectiSCSITargets(dataSet_, parameter_);
    return rc.ok() ? testStep(isHere ? 2 : 102) : rc;
}

Rc vmFileLevelRestore::mount() {
    Rc rc = host_->MountAllDisks(dataSet_, parameter_);
    if (rc.ok()) rc = testStep(dataSet_.HostName.empty() ? 4 : 103);
    const Rc saved =
        vmFileLevelRestoreLocalData().SaveData(dataSet_);  // a folder that was refused is no more in it
    return rc.failed() ? rc : saved;
}

Rc vmFileLevelRestore::orNothing(Rc rc) {
    if (rc.ok()) return rc;
    const std::string why = host_->GetErrorInfo();
    if (dataSet_.MountID) (void)startCleanup(dataSet_);  // else the list still has it
    errorText_ = why;
    return rc;
}

Rc vmFileLevelRestore::share(const std::string& account) {
    parameter_.m_strExportParameter = account;
    return host_->CreateShares(dataSet_, parameter_);
}

Rc vmFileLevelRestore::startCleanup(const vmFileLevelRestoreDataSet& dataSet) {
    // A share that can't be taken back leads to an empty folder then.
    if (host_->RemoveShares(dataSet).failed()) nlPrintf(3159, dataSet.ExportDir);
    Rc rc = host_->UnmountDisks(dataSet);
    if (rc.ok()) rc = host_->DisconnectiSCSITargets(dataSet);
    errorText_ = rc.ok() ? "" : host_->GetErrorInfo();
    if (rc.failed() || !dataSet.MountID) return rc;
    return vmFileLevelRestoreLocalData().RemoveDataSetByMountID(dataSet.MountID);
}

Rc vmVddkFileLevelRestoreVM(SessionObject* session, std::u16string_view machine, const MachineEvents& events,
                            const std::function<Rc()>& work) {
    std::u16string node, dataMover;
    const auto tell = [&](MessageNumber event, std::uint8_t to) {
        std::optional<SessionLock> lock;
        if (session) {
            lock.emplace(*session);
            node = session->attr.names.node();
            dataMover = session->attr.names.authorizingNode();
        }
        (void)cuLogEvent(to, session, event, machine, node, dataMover, u"VMware");
    };
    tell(events.begins, eventTo::server);
    const Rc rc = work();
    if (rc == rc::agentMissing || rc == rc::shellMissing) tell(14450, eventTo::server | eventTo::machineLog);
    if (rc.failed())
        tell(events.fails, eventTo::server | eventTo::machineLog);
    else
        tell(events.ends, eventTo::server);
    return rc;
}

}  // namespace zar
