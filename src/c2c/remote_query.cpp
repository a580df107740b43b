#include "c2c/remote_query.h"

#include <algorithm>

#include "base/codes.h"
#include "c2c/remote_backup.h"
#include "options/codes.h"
#include "platform/text/text.h"
#include "wire/client_action_data.h"
#include "wire/client_contact_verbs.h"
#include "wire/client_query_verbs.h"
#include "wire/codes.h"
#include "wire/verb_dates.h"
#include "wire/vm_query_verbs.h"

namespace zar {
namespace {

void silently(const std::string&) {}

// What is kept here has an end, also where the other one sends without.
constexpr std::uint64_t mostKept = 64 << 20, withoutEnd = UINT64_MAX;

// Hears until the agent ends the request. `take` answers whether the verb was one of the answers.
Rc askFor(CommObject& line, const auto& question, const std::function<bool(const ReceivedVerb&)>& take,
          const std::function<void(const std::string&)>& say = silently, std::uint64_t most = mostKept) {
    if (const Rc rc = send(line, verb::DiBeginTxn()); rc.failed()) return rc;
    if (const Rc rc = send(line, question); rc.failed()) return rc;
    ReceivedVerb received;
    RemoteNews news;
    while (true) {
        if (const Rc rc = line.receiveVerb(received); rc.failed()) return rc;
        const std::size_t size = received.view().size();
        if (take(received)) {
            if (size > most) {
                line.breakOff();
                return rc::outOfSequence;
            }
            if (most != withoutEnd) most -= size;
            continue;
        }
        if (const Rc rc = readNews(line, received, news); rc.failed()) return rc;
        if (news.kind == RemoteNews::Kind::text) say(news.text);
        if (news.kind == RemoteNews::Kind::ended) return news.result;
    }
}

// The same for answers of one kind.
template <class Answer, class Question, class Take>
Rc askForEach(CommObject& line, const Question& question, const Take& take,
              const std::function<void(const std::string&)>& say = silently, std::uint64_t most = mostKept) {
    const auto takeOne = [&](const ReceivedVerb& received) {
        Answer answer;
        const bool isOne = received.read(answer).ok();
        if (isOne) take(answer);
        return isOne;
    };
    return askFor(line, question, takeOne, say, most);
}

Rc askApplication(CommObject& line, std::uint8_t type,
                  const std::function<void(const verb::IcQryAppResp&)>& take) {
    verb::IcQryApp question;
    question.appType = type;
    bool answered = false;
    const Rc rc = askForEach<verb::IcQryAppResp>(line, question, [&](const auto& answer) {
        take(answer);
        answered = true;
    });
    return rc.ok() && !answered ? rc::outOfSequence : rc;
}

// Which of the components are databases, and on which file systems each lies.
Rc findPlaces(CommObject& line, std::vector<FoundComponent>& components) {
    verb::IcQryApp which;
    which.appType = verb::IcQryApp::writers;
    which.queryType = verb::IcQryApp::databases;
    verb::DbPartitions databases;
    Rc rc = askFor(line, which, [&](const ReceivedVerb& received) {
        verb::IcQryRelvexResp answer;
        if (received.read(answer).ok())
            return readActionData(answer.dbPartitionList, databases, answer.totalDbPartitions).ok();
        return received.is<verb::IcQryAppResp>();
    });
    for (const verb::DbPartition& database : databases.partitions) {
        if (rc.failed()) return rc;
        if (database.number == 0 || database.number > components.size()) return rc::outOfSequence;
        verb::IcQryCfg where;
        where.appType = verb::IcQryApp::writers;
        where.qryType = verb::IcQryCfg::fileSystems;
        where.qryObjectId = database.number;
        rc = askFor(line, where, [&](const ReceivedVerb& received) {
            verb::IcQryCfgFSResp answer;
            verb::AppFileSystems places;
            if (received.read(answer).failed() ||
                readActionData(answer.appFsList, places, std::size_t{answer.numRawLV} + answer.numFS)
                    .failed())
                return false;
            for (const verb::AppFileSystem& place : places.fileSystems)
                components[database.number - 1].fileSystems.push_back({toUtf8(place.name), place.size});
            return true;
        });
    }
    return rc;
}

ServerVersion storedAs(const verb::DiBackQryResp& answer) {
    ServerVersion stored{answer.node.text({}), answer.owner.text({}), answer.fsName.text({}),
                         answer.hl.text({}), answer.ll.text({})};
    stored.fsID = answer.fsID;
    stored.mgmtClass = answer.mgmtClass;
    stored.copyGroup = answer.copyGroup;
    qryRespObj_t& record = stored.record;
    record.objId = answer.versId;
    record.groupObjId = answer.groupObjId;
    record.restoreOrder = answer.restoreOrder;
    record.baseRestoreOrder = answer.baseRestoreOrder;
    record.insDate = localFromUtc(answer.insDate);
    record.expDate = localFromUtc(answer.expDate);
    record.objType = static_cast<ObjType>(answer.type);
    record.objState = static_cast<ObjState>(answer.objState);
    record.groupType = answer.groupType;
    stored.mediaClass = answer.mediaClass;
    stored.isGroupLeader = answer.isGroupLeader != 0;
    stored.created = localFromUtc(answer.createDate);
    stored.accessed = localFromUtc(answer.lastAccessDate);
    stored.modified = localFromUtc(answer.lastModifiedDate);
    stored.objInfo.assign(answer.objInfo.begin(), answer.objInfo.end());
    constexpr std::uint16_t ofToday = 4;  // older ones had a byte for it
    stored.vmAppProtectType =
        answer.verbVersion < ofToday ? answer.vmAppProtectType_V3 : answer.vmAppProtectType;
    return stored;
}

}  // namespace

Rc queryBackups(CommObject& line, const AgentQuery& query,
                const std::function<void(const FoundBackup&)>& found,
                const std::function<void(const std::string&)>& say) {
    verb::DiBackQry question;
    question.fs = query.names.fs;
    question.hl = query.names.hl;
    question.ll = query.subfolders ? std::u16string_view(u"*") : query.names.ll;
    question.objType = static_cast<std::uint8_t>(query.filesOnly  ? ObjType::file
                                                 : query.dirsOnly ? ObjType::directory
                                                                  : ObjType::filesAndDirs);
    question.objState = static_cast<std::uint8_t>(query.allVersions ? ObjState::any : ObjState::active);
    question.pitRestDate = utcFromLocal(query.pitDate);
    question.node = query.node;
    question.owner = query.owner;
    question.mgmtClass = query.mgmtClass;
    question.copyGroup = query.copyGroup;
    return askForEach<verb::DiBackQryResp>(
        line, question,
        [&](const auto& answer) {
            found({toUtf8(answer.displayStr.text({})), toUtf8(answer.mcName.text({})), answer.fileSize,
                   localFromUtc(answer.insDate),
                   answer.type == static_cast<std::uint16_t>(ObjType::directory),
                   answer.objState == static_cast<std::uint8_t>(ObjState::active), storedAs(answer)});
        },
        say, withoutEnd);
}

Rc queryComponents(CommObject& line, const std::function<void(const FoundComponent&)>& found,
                   const std::function<void(const std::string&)>& say) {
    std::vector<FoundComponent> components;
    const Rc rc = askForEach<verb::DiVSSQryComponentsResp>(
        line, verb::DiVSSQryComponents(),
        [&](const auto& answer) {
            FoundComponent& component = components.emplace_back(FoundComponent{
                answer.usage, answer.level, answer.writerName.text({}), answer.componentName.text({}),
                answer.componentCaption.text({}), answer.isWriter != 0});
            component.logicalPath = answer.componentLogicalPath.text({});
            component.request = answer.request.text({});
            component.selectable = answer.isSelectable != 0;
            std::string files = toUtf8(answer.componentFullPath.text({}));
            while (!files.empty()) {
                const std::size_t end = std::min(files.find('|'), files.size());
                component.files.push_back(files.substr(0, end));
                files.erase(0, end + 1);
            }
        },
        say);
    const Rc placed = components.empty() ? rc::success : findPlaces(line, components);
    for (const FoundComponent& component : components) found(component);
    return rc.failed() ? rc : placed;
}

Rc queryCapacity(CommObject& line, std::u16string_view asNode,
                 const std::function<void(const FoundVolume&)>& found,
                 const std::function<void(const std::string&)>& say) {
    verb::DiVSSQryManagedCapacity question;
    question.alternateNodeName = asNode;
    return askForEach<verb::DiVSSQryManagedCapacityResp>(
        line, question,
        [&](const auto& answer) {
            found({answer.volumeName.text({}), answer.volCapacity});
        },
        say);
}

Rc queryMachines(CommObject& line, std::u16string_view name, std::vector<FoundMachine>& found,
                 const std::function<void(const std::string&)>& say) {
    const auto take = [&](const auto& answer) {
        FoundMachine& machine = found.emplace_back(FoundMachine{
            toUtf8(answer.vmName.text({})), toUtf8(answer.vmID.text({})), toUtf8(answer.status.text({})),
            toUtf8(answer.vmHostServer.text({})), toUtf8(answer.guestFullName.text({})),
            toUtf8(answer.ipAddress.text({})), toUtf8(answer.vmToolState.text({}))});
        machine.hostName = toUtf8(answer.vmHostName.text({}));
        machine.datacenter = toUtf8(answer.datacenter.text({}));
        machine.folder = toUtf8(answer.guestFolder.text({}));
        machine.trouble = toUtf8(answer.errorMessage.text({}));
        machine.hostVersion = answer.actualHostVersion;
        machine.apiVersion = answer.connectionHostVersion;
        machine.toolsVersion = answer.toolsVersion;
        machine.changeTracking = answer.changeTracking;
        machine.isConnected = answer.connectionState != 0;
        if constexpr (requires { answer.SQLversion; }) {
            machine.sqlVersion = toUtf8(answer.SQLversion.text({}));
            machine.exchangeVersion = toUtf8(answer.ExchangeVersion.text({}));
        }
    };
    verb::DiQueryGuestInfo one;
    one.guestName = name;
    const Rc rc = name.empty() ? askForEach<verb::DiQueryVMInfoResp>(line, verb::DiQueryVMInfo(), take, say)
                               : askForEach<verb::DiQueryGuestInfoResp>(line, one, take, say);
    if (rc.failed()) return rc;
    return askFor(
        line, verb::DiQueryVMInstantInfo(),
        [&](const ReceivedVerb& received) {
            verb::DiQueryVMInstantInfoResp answer;
            if (received.read(answer).failed()) return false;
            const auto machine =
                std::ranges::find(found, toUtf8(answer.vmName.text({})), &FoundMachine::name);
            if (machine == found.end()) return false;
            machine->backup = toUtf8(answer.restStartDate.text({}));
            machine->disks = answer.numberOfDisks;
            machine->restoreType = toUtf8(answer.restoreType.text({}));
            machine->move = toUtf8(answer.vMotionTaskStatus.text({}));
            machine->diskInfo = toUtf8(answer.diskInfo.text({}));
            return true;
        },
        say);
}

Rc queryMachineGroups(CommObject& line, std::vector<std::u16string>& found) {
    return askForEach<verb::DiQueryVappInfoResp>(line, verb::DiQueryVappInfo(), [&](const auto& answer) {
        found.push_back(answer.vappName.text({}));
    });
}

Rc querySeenBackups(CommObject& line, std::vector<SeenBackup>& found) {
    return askFor(line, verb::DiQueryFileLevelRestore(), [&](const ReceivedVerb& received) {
        verb::DiQueryFileLevelRestoreResp backup;
        verb::DiQueryFLRMountPointResp volume;
        const auto text = [](const auto& field) { return toUtf8(field.text({})); };
        if (received.read(backup).ok())
            found.push_back({backup.uiMountID,
                             text(backup.vmName),
                             text(backup.dateSnapShot),
                             text(backup.dateStart),
                             text(backup.mountPointInfo),
                             {},
                             text(backup.hostName),
                             text(backup.hostIP),
                             text(backup.exportParameter),
                             text(backup.mountTag),
                             text(backup.vmOsType),
                             text(backup.mountInitiatingHost),
                             text(backup.dcNodeName),
                             backup.uiBackupID,
                             backup.isMultipleMountsAllowed != 0});
        else if (received.read(volume).ok() && !found.empty())
            found.back().volumes.push_back({text(volume.mountPoint), text(volume.originalMountPoint),
                                            text(volume.status), text(volume.volumeLabel),
                                            text(volume.fileSystemType)});
        else
            return false;
        return true;
    });
}

AgentState stateOf(const verb::IcQryAppResp& answer) {
    return {toUtf8(answer.instName.text({})), toUtf8(answer.appSrvVersion.text({})),
            toUtf8(answer.appHome.text({})), toUtf8(answer.appAlias.text({}))};
}

Rc queryState(CommObject& line, AgentState& state) {
    return askApplication(line, verb::IcQryApp::backupClient,
                          [&](const verb::IcQryAppResp& answer) { state = stateOf(answer); });
}

Rc queryWriters(CommObject& line, AgentWriters& writers) {
    return askApplication(line, verb::IcQryApp::writers, [&](const verb::IcQryAppResp& answer) {
        writers = {answer.instHome.text({}), answer.appHome.text({}), Rc(answer.agentRC)};
    });
}

Rc stopAgentsWork(CommObject& line) {
    verb::DiKillProcess kill;
    kill.abortCode = static_cast<std::uint16_t>(rc::abortedByUser.number());
    if (const Rc rc = send(line, kill); rc.failed()) return rc;
    // Its answer tells that the wish has come.
    Received<verb::DiPing> answer;
    return ask(line, verb::DiPing(), answer);
}

}  // namespace zar
