#include "c2c/machine_mounts.h"

#include <algorithm>
#include <chrono>
#include <span>

#include "base/codes.h"
#include "base/os_version.h"
#include "c2c/codes.h"
#include "c2c/request_end.h"
#include "options/codes.h"
#include "options/node_name.h"
#include "platform/text/text.h"
#include "settings/client_options.h"
#include "settings/current_options.h"
#include "system/codes.h"
#include "wire/client_contact_verbs.h"

namespace zar {
namespace {

constexpr std::size_t longestList = 255;

// "a|b|c|": items are not escaped, so a name with the delimiter has no place there.
template <class Items, class Member>
Rc join(const Items& items, Member member, std::string& list) {
    if (items.size() > longestList) return rc::cannotTravel;
    for (const auto& item : items) {
        const std::string& text = item.*member;
        if (text.find('|') != text.npos) return rc::cannotTravel;
        list += text + '|';
    }
    return {};
}
// What only people read.
template <class Items, class Member>
Rc joinWords(Items items, Member member, std::string& list) {
    for (auto& item : items) std::ranges::replace(item.*member, '|', '/');
    return join(items, member, list);
}

// One that was not sent leaves the items as they are; of any other as many count as were announced.
template <class Items, class Member>
Rc split(const Text<VF_WIDE>& text, std::size_t count, Items& items, Member member) {
    std::string list = toUtf8(text.text({}));
    items.resize(count);
    if (list.empty()) return {};
    if (static_cast<std::size_t>(std::ranges::count(list, '|')) < count) return rc::outOfSequence;
    std::size_t at = 0;
    for (auto& item : items) {
        const std::size_t end = list.find('|', at);
        item.*member = list.substr(at, end - at);
        at = end + 1;
    }
    return {};
}

std::string narrow(const Text<VF_WIDE>& text) {
    return toUtf8(text.text({}));
}
Secret secretOf(const SecretText<VF_WIDE>& text) {
    std::u16string wide = text.text({});
    std::string narrow = toUtf8(wide);
    const Secret secret{std::string_view(narrow)};
    wipe(wide.data(), wide.size() * sizeof wide[0]);
    wipe(narrow.data(), narrow.size());
    return secret;
}

// One answer, then the end of the request. What was voted down is a failure, whatever the answer says.
template <class Answer, class Take>
Rc hear(CommObject& line, const Take& take) {
    bool answered = false;
    while (true) {
        ReceivedVerb verb;
        Answer answer;
        verb::DiEndTxn end;
        if (const Rc rc = line.receiveVerb(verb); rc.failed()) return rc;
        if (verb.is<verb::DiPing>()) continue;  // it still works on it
        if (verb.read(end).ok()) {
            const Rc rc = resultOf(end);
            return rc.failed() || answered ? rc : rc::unexpected;
        }
        if (answered || verb.read(answer).failed()) {
            (void)refuseVerb(line, verb, Answer::code);
            return rc::unexpected;
        }
        answered = true;
        if (const Rc rc = take(answer); rc.failed()) {
            line.abort();
            return rc;
        }
    }
}

Rc readLists(const verb::IcVMFileLevelRestoreResp& verb, MountAnswer& answer) {
    FirstFailure failure;
    failure.note(split(verb.targetNameList, verb.numberOfTargets, answer.targets, &MountTargetNews::name));
    failure.note(
        split(verb.targetStatusList, verb.numberOfTargets, answer.targets, &MountTargetNews::status));
    failure.note(split(verb.targetErrorList, verb.numberOfTargets, answer.targets, &MountTargetNews::error));
    // The devices of an answer with volumes are the volumes'.
    const std::size_t count = verb.numberOfVolumes;
    if (count == 0) {
        failure.note(split(verb.deviceNameList, verb.numberOfDevices, answer.devices, &MountDevice::name));
        failure.note(split(verb.deviceTypeList, verb.numberOfDevices, answer.devices, &MountDevice::type));
        return failure.result();
    }
    const std::pair<const Text<VF_WIDE>&, std::string MountedVolume::*> lists[] = {
        {verb.mountNameList, &MountedVolume::name},
        {verb.origMountPointList, &MountedVolume::originalMountPoint},
        {verb.deviceNameList, &MountedVolume::device},
        {verb.deviceTypeList, &MountedVolume::type},
        {verb.mountStatusList, &MountedVolume::status},
        {verb.mountErrorList, &MountedVolume::error}};
    for (const auto& [list, member] : lists) failure.note(split(list, count, answer.volumes, member));
    return failure.result();
}

}  // namespace

// --- Who asks ---

Rc askMounts(CommObject& line, const MountRequest& request, MountAnswer& answer) {
    verb::IcVMFileLevelRestore verb;
    std::string targets, targetStates, devices, types, volumes, states;
    FirstFailure failure;
    verb.actionType = static_cast<std::uint8_t>(request.action);
    failure.note(join(request.targets, &MountTargetNews::name, targets));
    failure.note(join(request.targets, &MountTargetNews::status, targetStates));
    failure.note(join(request.devices, &MountDevice::name, devices));
    failure.note(join(request.devices, &MountDevice::type, types));
    failure.note(joinWords(request.volumes, &MountedVolume::name, volumes));
    failure.note(joinWords(request.volumes, &MountedVolume::device, devices));
    failure.note(joinWords(request.volumes, &MountedVolume::type, types));
    failure.note(join(request.volumes, &MountedVolume::status, states));
    if (failure.result().failed()) return failure.result();
    verb.numberOfTargets = static_cast<std::uint8_t>(request.targets.size());
    verb.numberOfDevices = static_cast<std::uint8_t>(request.devices.size());
    verb.numberOfVolumes = static_cast<std::uint8_t>(request.volumes.size());
    verb.targetPortal = request.targetPortal;
    verb.targetNameList = targets;
    if (request.action == MountAction::unmount) verb.targetStatusList = targetStates;
    verb.mountPathPrefix = request.prefix;
    verb.deviceNameList = devices;
    verb.deviceTypeList = types;
    verb.mountNameList = volumes;
    verb.mountStatusList = states;
    verb.exportParameter = request.exportParameter;
    verb.exportDir = request.exportDir;
    verb.vmHost = request.vmHost;
    verb.vmUserName = request.vmUserName;
    verb.vmUserPwd = request.vmUserPwd;
    if (const Rc rc = send(line, verb::DiBeginTxn()); rc.failed()) return rc;
    if (const Rc rc = send(line, verb); rc.failed()) return rc;
    answer = {};
    const Rc rc = hear<verb::IcVMFileLevelRestoreResp>(line, [&](const verb::IcVMFileLevelRestoreResp& told) {
        if (told.actionType != verb.actionType) return rc::unexpected;
        answer.rc = Rc(static_cast<std::int16_t>(told.agentRC));
        answer.info = narrow(told.agentInfoMsg);
        answer.error = narrow(told.agentErrMsg);
        answer.initiatorName = narrow(told.iSCSIinitiatorName);
        answer.serviceStatus = narrow(told.iSCSIserviceStatus);
        answer.platform = narrow(told.platformName);
        answer.computer = narrow(told.computerName);
        answer.errorLog = narrow(told.errorLogLocation);
        answer.prefix = narrow(told.mountPathPrefix);
        answer.exportParameter = narrow(told.exportParameter);
        answer.exportRC = told.exportRC;
        answer.authStatus = narrow(told.vmAuthStatus);
        return readLists(told, answer);
    });
    return rc.failed() ? rc : answer.rc;
}

Rc askToCopyIntoMachine(CommObject& line, const FileIntoMachine& request, std::string& said) {
    verb::DiFLRRestoreFile verb;
    verb.mountID = request.mountID;
    verb.vmHost = request.vmHost;
    verb.userName = request.userName;
    verb.password = request.password;
    verb.finished = 1;
    verb.sourceFile = request.sourceFile;
    verb.destFile = request.destFile;
    verb.resWriteMode = request.writeMode;
    if (const Rc rc = send(line, verb::DiBeginTxn()); rc.failed()) return rc;
    if (const Rc rc = send(line, verb); rc.failed()) return rc;
    Rc copied;
    const Rc rc = hear<verb::DiFLRRestoreFileResp>(line, [&](const verb::DiFLRRestoreFileResp& told) {
        copied = Rc(static_cast<std::int16_t>(told.agentRC != 0 ? told.agentRC : told.rc));
        said = narrow(copied.ok() ? told.agentInfoMsg : told.agentErrMsg);
        return Rc();
    });
    return rc.failed() ? rc : copied;
}

// --- The agent's side ---

static Rc readRequest(const verb::IcVMFileLevelRestore& verb, MountRequest& request) {
    FirstFailure failure;
    failure.note(split(verb.targetNameList, verb.numberOfTargets, request.targets, &MountTargetNews::name));
    failure.note(
        split(verb.targetStatusList, verb.numberOfTargets, request.targets, &MountTargetNews::status));
    if (verb.numberOfVolumes == 0) {
        failure.note(split(verb.deviceNameList, verb.numberOfDevices, request.devices, &MountDevice::name));
        failure.note(split(verb.deviceTypeList, verb.numberOfDevices, request.devices, &MountDevice::type));
    }
    failure.note(split(verb.mountNameList, verb.numberOfVolumes, request.volumes, &MountedVolume::name));
    if (failure.result().failed()) return failure.result();
    request.targetPortal = narrow(verb.targetPortal);
    request.prefix = narrow(verb.mountPathPrefix);
    request.exportParameter = narrow(verb.exportParameter);
    request.exportDir = narrow(verb.exportDir);
    request.vmHost = narrow(verb.vmHost);
    request.vmUserName = narrow(verb.vmUserName);
    request.vmUserPwd = secretOf(verb.vmUserPwd);
    return {};
}

static Rc tell(CommObject& line, std::uint8_t actionType, const MountAnswer& answer) {
    FirstFailure failure;
    verb::IcVMFileLevelRestoreResp told;
    std::string targets, targetStates, targetErrors, devices, types, volumes, places, states, errors;
    failure.note(join(answer.targets, &MountTargetNews::name, targets));
    failure.note(join(answer.targets, &MountTargetNews::status, targetStates));
    failure.note(joinWords(answer.targets, &MountTargetNews::error, targetErrors));
    failure.note(join(answer.devices, &MountDevice::name, devices));
    failure.note(join(answer.devices, &MountDevice::type, types));
    failure.note(join(answer.volumes, &MountedVolume::name, volumes));
    failure.note(join(answer.volumes, &MountedVolume::originalMountPoint, places));
    failure.note(join(answer.volumes, &MountedVolume::device, devices));
    failure.note(join(answer.volumes, &MountedVolume::type, types));
    failure.note(join(answer.volumes, &MountedVolume::status, states));
    failure.note(joinWords(answer.volumes, &MountedVolume::error, errors));
    if (failure.result().failed()) return endRequest(line, failure.result());
    told.actionType = actionType;
    told.agentRC = static_cast<std::uint16_t>(answer.rc.number());
    if (answer.rc.failed()) {
        told.agentInfoMsg = answer.info;
        told.agentErrMsg = answer.error;
    }
    told.iSCSIinitiatorName = answer.initiatorName;
    told.iSCSIserviceStatus = answer.serviceStatus;
    told.platformName = answer.platform;
    told.computerName = answer.computer;
    told.errorLogLocation = answer.errorLog;
    told.numberOfTargets = static_cast<std::uint8_t>(answer.targets.size());
    told.targetNameList = targets;
    told.targetStatusList = targetStates;
    told.targetErrorList = targetErrors;
    told.numberOfDevices = static_cast<std::uint8_t>(answer.devices.size());
    told.deviceNameList = devices;
    told.deviceTypeList = types;
    told.numberOfVolumes = static_cast<std::uint8_t>(answer.volumes.size());
    told.mountPathPrefix = answer.prefix;
    told.mountNameList = volumes;
    told.origMountPointList = places;
    told.mountStatusList = states;
    told.mountErrorList = errors;
    told.exportRC = answer.exportRC;
    if (answer.exportRC == 0) told.exportParameter = answer.exportParameter;
    told.vmAuthStatus = answer.authStatus;
    if (const Rc rc = send(line, told); rc.failed()) return rc;
    return endRequest(line, {});
}

Rc answerMounts(CommObject& line, const verb::IcVMFileLevelRestore& verb, MachineMounts* mounts) {
    constexpr MountAction known[] = {MountAction::initiatorName,   MountAction::connectTargets,
                                     MountAction::mountDevices,    MountAction::unmount,
                                     MountAction::serviceStatus,   MountAction::verifyDataMover,
                                     MountAction::authenticateUser};
    MountRequest request;
    request.action = static_cast<MountAction>(verb.actionType);
    const bool onlyAsks = request.action == MountAction::verifyDataMover;
    if (std::ranges::find(known, request.action) == std::end(known) || (!mounts && !onlyAsks))
        return endRequest(line, rc::unexpected);
    if (const Rc rc = readRequest(verb, request); rc.failed()) return endRequest(line, rc);

    MountAnswer answer;
    if (onlyAsks) {
        answer.platform = toUtf8(psGetOsName());
        answer.computer = toUtf8(optComputerName());
        answer.errorLog = toUtf8(optGetCurrentOptions()->errorLogName);
        if (!mounts) answer.rc = rc::mountsNoDisks;
    } else {
        mounts->answer(request, answer);
    }
    return tell(line, verb.actionType, answer);
}

Rc answerCopyIntoMachine(CommObject& line, const verb::DiFLRRestoreFile& verb, MachineMounts* mounts) {
    if (verb.mountID == 0) return endRequest(line, {});
    if (!mounts) return endRequest(line, rc::outOfSequence);
    const FileIntoMachine request{verb.mountID,
                                  narrow(verb.vmHost),
                                  narrow(verb.userName),
                                  secretOf(verb.password),
                                  narrow(verb.sourceFile),
                                  narrow(verb.destFile.empty() ? verb.targetFile : verb.destFile),
                                  verb.resWriteMode};
    std::string said;
    mounts->isAwaited = [&line, told = std::chrono::steady_clock::now()]() mutable {
        constexpr std::chrono::minutes often(1);
        if (line.partnerIsGone()) return false;
        if (const auto now = std::chrono::steady_clock::now(); now - told >= often) {
            told = now;
            return send(line, verb::DiPing()).ok() && line.flushVerbs().ok();
        }
        return true;
    };
    const Rc copied = mounts->copyIntoMachine(request, said);
    if (copied == rc::outOfSequence) return endRequest(line, copied);
    verb::DiFLRRestoreFileResp told;
    told.agentRC = told.rc = static_cast<std::uint16_t>(copied.number());
    if (copied.ok())
        told.agentInfoMsg = said;
    else
        told.agentErrMsg = said;
    if (const Rc rc = send(line, told); rc.failed()) return rc;
    return endRequest(line, {});
}

}  // namespace zar
