/*
 * Has another computer's agent connect targets, mount and share their volumes and let them go
 * again, and writes each answer into the caller's data set. The order is ConnectiSCSITargets,
 * which fills the block devices of the parameter, then MountAllDisks, which sends these, then
 * CreateShares, and UnmountDisks last. Their requests go through ask(), which first makes sure of
 * the line and then keeps error text and object name of the answer. The free functions at the end
 * find the partner computer through the server and try a login by way of it.
 */
#include "vm/files_back/remote_mount.h"

#include "base/trace/trace.h"
#include "c2c/known_agents.h"
#include "c2c/line_owner.h"
#include "platform/text/text.h"
#include "session/codes.h"
#include "session/session.h"
#include "session/transport/tcp_connect.h"
#include "system/codes.h"
#include "vm/files_back/codes.h"
#include "vm/files_back/guest_shell.h"
#include "vm/machine/descriptor.h"
#include "vm/machine/guest_systems.h"
#include "vm/mount/mount_list.h"
#include "vm/mover/backup_queries.h"
#include "wire/client_contact_verbs.h"

namespace zar {
namespace {

// With "/mnt/x/boot" and "/mnt/x" this gives "boot", with both the same "". The path must lie at
// or below the folder; that is not looked at here.
std::string nameBelow(const std::string& path, const std::string& folder) {
    return path.size() > folder.size() ? path.substr(folder.size() + 1) : "";
}

}  // namespace

// Minutes may lie between two requests. What was connected and is not mounted has gone with the line.
Rc vmFileLevelRestoreRemoteLinuxFunctions::CheckSession() {
    Received<verb::DiPing> answer;
    // Without reopen_ a lost line counts as good here, and the request that follows meets the
    // failure itself.
    if (zar::ask(line_, verb::DiPing(), answer).ok() || !reopen_) return {};
    ZAR_TRACE(TR_C2C, "%s: the line to %s is lost\n", __func__, computer_);
    if (const Rc rc = reopen_(); rc.failed()) return rc;
    if (!isConnected_) return {};
    MountAnswer again;
    // Goes through askMounts and not through ask(), which would call CheckSession again. The
    // targets are connected anew by the request kept from the first time; only its rc counts, the
    // answer is dropped.
    return askMounts(line_, connected_, again);
}

Rc vmFileLevelRestoreRemoteLinuxFunctions::ask(const MountRequest& request, MountAnswer& answer) {
    Rc rc = CheckSession();
    if (rc.ok()) rc = askMounts(line_, request, answer);
    // When CheckSession failed nothing was asked, and these come from the answer as it was handed
    // in. wasRefused_ takes the rc within the answer, not the one returned.
    errorText_ = answer.error;
    objectName_ = answer.info.empty() ? computer_ : answer.info;
    wasRefused_ = answer.rc.failed();
    return rc;
}

Rc vmFileLevelRestoreRemoteLinuxFunctions::CheckISCSIServiceStatus(std::string& state) {
    MountAnswer answer;
    const Rc rc = ask({.action = MountAction::serviceStatus}, answer);
    state = answer.serviceStatus;
    return rc;
}

Rc vmFileLevelRestoreRemoteLinuxFunctions::GetiSCSIInitiatorName(std::string& name) {
    MountAnswer answer;
    const Rc rc = ask({.action = MountAction::initiatorName}, answer);
    name = answer.initiatorName;
    return rc;
}

Rc vmFileLevelRestoreRemoteLinuxFunctions::ConnectiSCSITargets(vmFileLevelRestoreDataSet& dataSet,
                                                               vmFileLevelRestoreParameter& parameter) {
    dataSet.HostIP = toUtf8(hostAddress(toUtf16(computer_), CommMethod::tcpip));
    MountRequest request{.action = MountAction::connectTargets, .targetPortal = computer_};
    request.exportDir = parameter.m_strMountTag;
    for (vmFileLevelRestoreDiskData& disk : dataSet.Disks) {
        disk.WindowsPath.clear();  // the other computer's
        request.targets.push_back({disk.ShortName});
    }
    MountAnswer answer;
    // An empty request, made just for errorLog. It goes past ask(), so errorText_, objectName_ and
    // wasRefused_ stay, and its failure does not hinder the connecting.
    if (askMounts(line_, {}, answer).ok()) dataSet.RemoteErrorLog = answer.errorLog;
    const Rc rc = ask(request, answer);
    isConnected_ = rc.ok();
    // CheckSession sends this again when the line is lost before the disks are mounted. The
    // request is moved away here and must not be read below.
    connected_ = std::move(request);
    // Done before rc is returned, so the disks show their status and error text also when the
    // request as a whole failed.
    for (const MountTargetNews& target : answer.targets)
        if (dataSet
                .UpdateDiskStatus(
                    {.ShortName = target.name, .connectionStatus = target.status, .errorText = target.error})
                .failed())
            ZAR_TRACE(TR_VMRESTFILE, "%s: nobody has asked for %s\n", __func__, target.name);
    // Added to what is there: a second call with the same parameter leaves the devices of both
    // calls for MountAllDisks.
    for (MountDevice& device : answer.devices)
        parameter.m_vecBlockDevices.push_back({std::move(device.name), std::move(device.type)});
    return rc;
}

Rc vmFileLevelRestoreRemoteLinuxFunctions::MountAllDisks(vmFileLevelRestoreDataSet& dataSet,
                                                         const vmFileLevelRestoreParameter& parameter) {
    const std::string& folder = dataSet.MountPoint;
    MountRequest request{.action = MountAction::mountDevices, .prefix = folder};
    if (parameter.m_bExportFs) request.exportParameter = parameter.m_strExportParameter;
    for (const vmFileLevelRestoreBlockDevice& device : parameter.m_vecBlockDevices)
        request.devices.push_back({device.name, device.type});
    MountAnswer answer;
    if (const Rc rc = ask(request, answer); rc.failed()) return rc;
    // From here on CheckSession no longer connects the targets anew after a lost line.
    isConnected_ = false;
    // A share that could not be made does not fail the mounting; CreateShares returns this later.
    exportFailure_ = Rc(answer.exportRC);
    dataSet.exportRC = answer.exportRC;
    if (parameter.m_bExportFs && exportFailure_.ok()) {
        dataSet.ExportParameter = answer.exportParameter;
        dataSet.ExportDir = shareNameOf(answer.prefix);
    }
    for (const MountedVolume& volume : answer.volumes) {
        vmFileLevelRestoreVolumeData& record = dataSet.Volumes.emplace_back();
        // A volume without a name is the folder itself; nameBelow turns this round for
        // UnmountDisks.
        record.MountDir = volume.name.empty() ? folder : folder + '/' + volume.name;
        record.OriginalMountPoint = volume.originalMountPoint;
        record.DeviceName = volume.device;
        record.FileSystemType = volume.type;
        record.VolumeMountStatus = volume.status;
        record.mountErrorText = volume.error;
    }
    return {};
}

Rc vmFileLevelRestoreRemoteLinuxFunctions::CreateShares(vmFileLevelRestoreDataSet&,
                                                        const vmFileLevelRestoreParameter& parameter) {
    // Asks for nothing: the export went along with the mounting, and its result waits in
    // exportFailure_. The text is set beforehand, also when all went well.
    objectName_ = parameter.m_strExportParameter;
    errorText_ = "That takes Samba on " + computer_ + ", and a right to 'net usershare' there.";
    return parameter.m_strExportParameter.empty() ? rc::noSuchAccount : exportFailure_;
}

Rc vmFileLevelRestoreRemoteLinuxFunctions::UnmountDisks(vmFileLevelRestoreDataSet& dataSet) {
    // After a request that was refused, one call does nothing and the data set stays as it is. The
    // flag is cleared by that, so the next call does ask.
    if (std::exchange(wasRefused_, false)) return {};
    // Must come before ask(): else CheckSession, on a line opened anew, would connect the targets
    // that are about to go.
    isConnected_ = false;
    MountRequest request{.action = MountAction::unmount, .prefix = dataSet.MountPoint};
    request.exportParameter = dataSet.ExportParameter;
    request.exportDir = dataSet.ExportDir;
    for (const vmFileLevelRestoreDiskData& disk : dataSet.Disks) request.targets.push_back({disk.ShortName});
    for (const vmFileLevelRestoreVolumeData& volume : dataSet.Volumes)
        if (volume.VolumeMountStatus == volumeStatus::mounted)
            request.volumes.push_back({.name = nameBelow(volume.MountDir, dataSet.MountPoint),
                                       .device = volume.DeviceName,
                                       .type = volume.FileSystemType,
                                       .status = volume.VolumeMountStatus});
    MountAnswer answer;
    const Rc rc = ask(request, answer);
    if (!answer.errorLog.empty()) dataSet.RemoteErrorLog = answer.errorLog;
    dataSet.exportRC = answer.exportRC;
    for (const MountTargetNews& target : answer.targets)
        (void)dataSet.UpdateDiskStatus(
            {.ShortName = target.name, .connectionStatus = target.status, .errorText = target.error});
    // Until here the export result and the disks are taken over whatever rc says; volume records
    // change only when the request went well.
    if (rc.failed()) return rc;
    // It may have ended some of them.
    std::size_t left = 0;
    for (const MountedVolume& volume : answer.volumes) {
        const std::string folder = dataSet.MountPoint + (volume.name.empty() ? "" : '/' + volume.name);
        for (vmFileLevelRestoreVolumeData& record : dataSet.Volumes)
            if (record.MountDir == folder && record.VolumeMountStatus == volumeStatus::mounted) {
                record.VolumeMountStatus = volume.status;
                record.mountErrorText = volume.error;
            }
        if (volume.status == volumeStatus::inUse) errorText_ += (left++ ? ", " : "") + folder;
    }
    // Has to come first: with no volumes in the answer 0 < 0 is false, and nothing left would turn
    // into rc::allStillMounted. Of 3 volumes, 1 in use gives rc::someStillMounted, 3 give
    // rc::allStillMounted.
    if (left == 0) return {};
    return left < answer.volumes.size() ? rc::someStillMounted : rc::allStillMounted;
}

bool hasLinuxMountPartner(std::u16string_view node) {
    return node.ends_with(u"_MP_WIN");
}

Rc isOfWindows(vmAPISendData& api, const BackupContents& backup, bool& isWindows) {
    std::vector<std::uint8_t> text;
    if (const Rc rc = readObject(api, backup.configuration, text); rc.failed()) return rc;
    visdkVmDeviceOptions machine;  // what can't be read of it tells nothing
    static_cast<void>(
        ovfGetConfiguration({reinterpret_cast<const char*>(text.data()), text.size()}, machine));
    isWindows = guestFamilyOf(machine.guestId, machine.guestFullName) == GuestFamily::windows;
    ZAR_TRACE(TR_VMRESTFILE, "%s: Guest with Id: \"%s\", \"%s\": Windows %d\n", __func__, machine.guestId,
              machine.guestFullName, isWindows);
    return {};
}

Rc getLinuxMountPartner(const std::shared_ptr<SessionObject>& session, vmAPISendData::MountProxy& partner) {
    std::u16string own, target;
    {
        // The lock is held only for copying the names; the query that follows runs without it.
        const SessionLock lock(*session);
        own = session->attr.names.authorizingNode();
        target = session->attr.names.node();
    }
    std::unique_ptr<vmAPISendData> api;
    if (const Rc rc = vmVddkQueryVMInit(session, api); rc.failed()) return rc;
    vmAPISendData::MountProxy found;
    const Rc rc = api->getflrMountProxyInfo(own, target, found);
    const Rc ended = vmVddkQueryVMTerm(std::move(api));
    ZAR_TRACE(TR_VMRESTFILE, "%s: WinNode:%s LinNode:%s DCNode:%s LinIP:%s LinPort:%s: %d\n", __func__, own,
              found.node, target, found.hlAddress, found.llAddress, rc.number());
    if (found.node.empty()) return isCommFailure(rc) ? rc : rc::noMountPartner;
    // Handed over even when ending the query session failed; that failure is still returned.
    partner = std::move(found);
    return ended;
}

std::string addressOfPartner(const vmAPISendData::MountProxy& partner) {
    if (partner.hlAddress.empty()) return addressOf(partner.node);
    return toUtf8(partner.hlAddress) + (partner.llAddress.empty() ? "" : ':' + toUtf8(partner.llAddress));
}

Rc vmAuthenticateLinux(std::string_view guestAddress, std::string_view user, const Secret& password,
                       const std::shared_ptr<SessionObject>& session, vmAPISendData::MountProxy& partner) {
    // A record of our own, so partner stays untouched on each failure below.
    vmAPISendData::MountProxy found;
    if (const Rc rc = getLinuxMountPartner(session, found); rc.failed()) return rc;
    AgentCall call;
    if (!callTo(addressOfPartner(found), call)) return rc::noMountPartner;
    {
        const SessionLock lock(*session);
        call.who.asNode = session->attr.names.node();
        call.server = session->attr.serverName;
        if (session->attr.onFailoverServer) call.primaryServer = session->attr.primaryServerName;
    }
    AgentSession agent;
    if (const Rc rc = openKnownAgent(call, agent); rc.failed()) return rc;
    static_cast<void>(claimLine(*session, agent.line()));
    MountAnswer answer;
    const Rc rc = askMounts(agent.line(),
                            {.action = MountAction::authenticateUser,
                             .vmHost = std::string(guestAddress),
                             .vmUserName = std::string(user),
                             .vmUserPwd = password},
                            answer);
    ZAR_TRACE(TR_VMRESTFILE, "%s: Authentication Status: %s rc=%d\n", __func__, answer.authStatus,
              rc.number());
    if (rc.failed()) return rc;
    if (answer.authStatus != authStatus::authenticated) return rc::authenticationFailure;
    partner = std::move(found);
    return {};
}

}  // namespace zar
