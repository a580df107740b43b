#include "c2c/machine_mounts.h"

#include <algorithm>
#include <chrono>
#include <deque>
#include <type_traits>

#include "base/os_version.h"
#include "c2c/agent_sign_on.h"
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

enum class Words : bool { no, yes };  // whether only people read a list

// The lists of a verb, and what each tells of which items. The devices of a verb with volumes are the
// volumes'.
template <class Verb, class News, class List>
void eachList(Verb& verb, News& news, List&& list) {
    constexpr bool isAnswer = std::is_same_v<std::remove_const_t<News>, MountAnswer>;
    list(verb.targetNameList, news.targets, &MountTargetNews::name, Words::no);
    list(verb.targetStatusList, news.targets, &MountTargetNews::status, Words::no);
    if constexpr (isAnswer) list(verb.targetErrorList, news.targets, &MountTargetNews::error, Words::yes);
    if (news.volumes.empty()) {
        list(verb.deviceNameList, news.devices, &MountDevice::name, Words::no);
        list(verb.deviceTypeList, news.devices, &MountDevice::type, Words::no);
        return;
    }
    constexpr Words words = isAnswer ? Words::no : Words::yes;
    list(verb.mountNameList, news.volumes, &MountedVolume::name, words);
    list(verb.deviceNameList, news.volumes, &MountedVolume::device, words);
    list(verb.deviceTypeList, news.volumes, &MountedVolume::type, words);
    list(verb.mountStatusList, news.volumes, &MountedVolume::status, Words::no);
    if constexpr (isAnswer) {
        list(verb.origMountPointList, news.volumes, &MountedVolume::originalMountPoint, Words::no);
        list(verb.mountErrorList, news.volumes, &MountedVolume::error, Words::yes);
    }
}

// "a|b|c|": items are not escaped, so a name with the delimiter has no place there. The verb needs `texts`
// until it is sent.
template <class Verb, class News>
Rc writeLists(const News& news, Verb& verb, std::deque<std::string>& texts) {
    Rc result;
    eachList(verb, news, [&](Text<VF_WIDE>& list, const auto& items, auto member, Words words) {
        std::string& text = texts.emplace_back();
        for (const auto& item : items) {
            std::string one = item.*member;
            if (words == Words::yes) std::ranges::replace(one, '|', '/');
            if (one.find('|') != one.npos || items.size() > longestList) result = rc::cannotTravel;
            text += one + '|';
        }
        list = text;
    });
    verb.numberOfTargets = static_cast<std::uint8_t>(news.targets.size());
    verb.numberOfDevices = static_cast<std::uint8_t>(news.devices.size());
    verb.numberOfVolumes = static_cast<std::uint8_t>(news.volumes.size());
    return result;
}

// A list that was not sent leaves the items as they are; of any other as many count as were announced.
template <class Verb, class News>
Rc readLists(const Verb& verb, News& news) {
    Rc result;
    news.targets.resize(verb.numberOfTargets);
    news.volumes.resize(verb.numberOfVolumes);
    news.devices.resize(verb.numberOfVolumes == 0 ? verb.numberOfDevices : 0);
    eachList(verb, news, [&](const Text<VF_WIDE>& list, auto& items, auto member, Words) {
        const std::string text = toUtf8(list.text({}));
        if (text.empty()) return;
        if (static_cast<std::size_t>(std::ranges::count(text, '|')) < items.size()) {
            result = rc::outOfSequence;
            return;
        }
        std::size_t at = 0;
        for (auto& item : items) {
            const std::size_t end = text.find('|', at);
            item.*member = text.substr(at, end - at);
            at = end + 1;
        }
    });
    return result;
}

std::string narrow(const Text<VF_WIDE>& text) {
    return toUtf8(text.text({}));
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

}  // namespace

// --- Who asks ---

Rc askMounts(CommObject& line, const MountRequest& request, MountAnswer& answer) {
    verb::IcVMFileLevelRestore verb;
    std::deque<std::string> texts;
    verb.actionType = static_cast<std::uint8_t>(request.action);
    if (const Rc rc = writeLists(request, verb, texts); rc.failed()) return rc;
    if (request.action != MountAction::unmount) verb.targetStatusList = u"";
    verb.targetPortal = request.targetPortal;
    verb.mountPathPrefix = request.prefix;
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
    if (const Rc rc = readLists(verb, request); rc.failed()) return rc;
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
    verb::IcVMFileLevelRestoreResp told;
    std::deque<std::string> texts;
    if (const Rc rc = writeLists(answer, told, texts); rc.failed()) return endRequest(line, rc);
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
    told.mountPathPrefix = answer.prefix;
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
