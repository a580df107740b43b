#include "c2c/agent.h"

#include <algorithm>
#include <array>
#include <memory>
#include <optional>
#include <utility>

#include "base/codes.h"
#include "base/text/strings.h"
#include "base/trace/trace.h"
#include "c2c/applications.h"
#include "c2c/codes.h"
#include "c2c/component_text.h"
#include "c2c/file_transfer.h"
#include "c2c/line_owner.h"
#include "c2c/machine_mounts.h"
#include "c2c/remote_files.h"
#include "c2c/request_end.h"
#include "c2c/wishes.h"
#include "options/codes.h"
#include "platform/names/fences.h"
#include "platform/names/path_map.h"
#include "platform/snapshots/lent_snapshot.h"
#include "platform/text/text.h"
#include "session/session.h"
#include "settings/client_options.h"
#include "settings/current_options.h"
#include "settings/option_ids.h"
#include "system/codes.h"
#include "wire/client_action_data.h"
#include "wire/client_application_verbs.h"
#include "wire/client_backup_verbs.h"
#include "wire/client_contact_verbs.h"
#include "wire/client_query_verbs.h"
#include "wire/codes.h"
#include "wire/verb_dates.h"
#include "wire/vm_file_verbs.h"
#include "wire/vm_query_verbs.h"

namespace zar {
namespace {

constexpr int couldNotBeDone = 12;

class Conversation {
public:
    Conversation(CommObject& line, const AgentDoor& door, const AgentVisitor& visitor, const Secret& key,
                 AgentWork& work)
        : line_(line), door_(door), visitor_(visitor), key_(key), work_(work) {}

    // A request follows DiBeginTxn, and the agent's DiEndTxn ends it.
    Rc answer(const ReceivedVerb& verb) {
        verb::DiKillProcess kill;
        if (verb.is<verb::DiBeginTxn>() || verb.is<verb::DiEndTxn>()) {
            backup_ = {};
            rules_.clear();
            restore_ = {};
            return {};
        }
        if (verb.is<verb::DiPing>()) return say(verb::DiPing());
        if (verb.read(kill).ok()) {
            work_.stop();
            return {};
        }
        if (verb.is<verb::DiBeginRestore>()) return tellSettings();
        if (verb.is<verb::DiQueryVappInfo>()) return tellMachineGroups();
        if (verb.is<verb::IcTermApp>()) return end(application_.end());
        Rc rc;
        using Own = Conversation;
        if (takes(verb, &Own::backUp, rc) || takes(verb, &Own::restore, rc) || takes(verb, &Own::query, rc) ||
            takes(verb, &Own::tellCapacity, rc) || takes(verb, &Own::tellMachine, rc) ||
            takes(verb, &Own::listComponents, rc) || takes(verb, &Own::tellAllMachines, rc) ||
            takes(verb, &Own::tellMachinesOnBackups, rc) || takes(verb, &Own::tellSeenBackups, rc) ||
            takes(verb, &Own::tellState, rc) || takes(verb, &Own::tellPlaces, rc) ||
            takes(verb, &Own::beginApplication, rc) || takes(verb, &Own::act, rc) ||
            takes(verb, &Own::list, rc) || takes(verb, &Own::copyIntoMachine, rc) ||
            takes(verb, &Own::mount, rc))
            return rc;
        ZAR_TRACE(TR_C2C, "An agent does not answer verb %x\n", verb.code());
        return end(rc::notOffered);
    }

private:
    // False for another verb than `answer` is for.
    template <class Verb>
    bool takes(const ReceivedVerb& received, Rc (Conversation::*answer)(const Verb&), Rc& rc) {
        if (!received.is<Verb>()) return false;
        Verb verb;
        rc = received.read(verb);
        rc = rc.ok() ? (this->*answer)(verb) : end(rc);
        return true;
    }

    Rc say(const auto& verb) {
        if (const Rc rc = send(line_, verb); rc.failed()) return rc;
        return line_.flushVerbs();
    }

    Rc end(Rc result, int exitStatus = 0) { return endRequest(line_, result, exitStatus); }

    // One verb for each operand; the run begins with the last.
    Rc backUp(const verb::DiBackup& request) {
        if (request.isRemoteNode != 0 && request.fs.empty() && request.finished == 0) {
            takeRules(request);
            return {};
        }
        if (!request.vmOptionStr.empty()) return takeMore(request.vmOptionStr.text({}), backup_.more);
        takeWishes(request, backup_.more);
        backup_.operands.push_back({{request.fs.text({}), request.hl.text({}), request.ll.text({})},
                                    request.isSubdirsIncluded != 0,
                                    toUtf8(request.backupXML.text({}))});
        if (request.finished == 0) return {};

        backup_.type = static_cast<RequestType>(request.backupType);
        backup_.filesOnly = request.filesOnly != 0;
        backup_.dirsOnly = request.dirsOnly != 0;
        backup_.journaled = request.journaled != 0;
        backup_.description = toUtf8(request.archDescription.text({}));
        if (!request.preSnapshotCmd.empty() || !request.postSnapshotCmd.empty())
            return refuse(
                rc::notOffered,
                "Commands around a snapshot are those of zar.opt there: it takes none from others.");
        const bool deletes = isWished(backup_.more, "-deletefiles");
        const OpenFolders open = deletes ? openFolders() : OpenFolders();
        std::vector<std::u16string> places;
        if (deletes)
            if (const std::string closed = findPlaces(backup_.operands, open, places); !closed.empty())
                return refuseClosed(closed);
        AgentReport report(line_,
                           request.isRemoteNode != 0 ? AgentReport::Of::lentBackup : AgentReport::Of::backup);
        int exitStatus = 0;
        if (request.isRemoteNode != 0 && !borrow(request, report)) return end({}, couldNotBeDone);
        const Fences fences(fencedFolders(open));
        const Rc rc = work_.backUp(visitor_, backup_, report, exitStatus);
        backup_ = {};
        return end(rc, exitStatus);
    }

    bool isNode(const std::u16string& node) {
        NodeProofs* const proofs = current<NodeProofs>();
        return proofs && !node.empty() && proofs->isOf(line_, node);
    }

    // Without a node that he only claims.
    const AgentVisitor& visitor() {
        if (!known_) {
            known_ = visitor_;
            if (!isNode(visitor_.asNode)) known_->asNode.clear();
        }
        return *known_;
    }

    // The server is asked only where it matters: it may be away.
    AgentVisitor whoLooks() {
        NodeProofs* const proofs = current<NodeProofs>();
        if (proofs && proofs->showsTo(visitor_.asNode)) return visitor();
        AgentVisitor anybody = visitor_;
        anybody.asNode.clear();
        return anybody;
    }
    OpenFolders openFolders() { return work_.openFolders(whoLooks()); }

    // What is open may be closed while somebody is at it.
    void endWhenClosed(AgentReport& report, std::vector<std::u16string> places) {
        report.needs([this, &report, who = whoLooks(), places = std::move(places)] {
            const OpenFolders open = work_.openFolders(who);
            const auto closed = std::ranges::find_if_not(
                places, [&](const std::u16string& place) { return isOpen(place, open); });
            if (closed == places.end()) return true;
            report.say(typedPathOf(*closed) + " was closed to others there, and it ends.");
            return false;
        });
    }

    static void takeLines(const std::u16string& text, const std::function<void(std::u16string line)>& take) {
        for (std::size_t begin = 0, end; (end = text.find(u'\n', begin)) != text.npos; begin = end + 1)
            take(text.substr(begin, end - begin));
    }
    void takeRules(const verb::DiBackup& request) {
        takeLines(request.overrideInclExclList.text({}),
                  [this](std::u16string rule) { rules_.push_back(std::move(rule)); });
    }
    // Options alone: any other word would be one more file, or another command, than what was looked at.
    static Rc takeMore(const std::u16string& text, std::vector<std::string>& more) {
        bool areOptions = true;
        takeLines(text, [&](const std::u16string& word) {
            areOptions = areOptions && word.find_first_not_of(u'-') != word.npos && word.starts_with(u'-');
            more.push_back(toUtf8(word));
        });
        return areOptions ? rc::success : rc::invalidParameter;
    }

    // The disks belong to this machine, too: it has to have opened them to others.
    bool borrow(const verb::DiBackup& request, AgentReport& report) {
        takeRules(request);
        LentFrom lent{.node = request.remoteNodeName.text({}), .rules = std::exchange(rules_, {})};
        if (!isNode(lent.node)) {
            report.say("It acts for " + toUtf8(lent.node) +
                       " when that one asks, and their server does not know that it does. Both computers and "
                       "the server need the same version.");
            return false;
        }
        const OpenFolders open = openFolders();
        const std::u16string component = request.request.text({});
        if (!component.empty()) lent.component = readComponent(toUtf8(component));
        const bool isComponent = isOneOf(backup_.type, RequestType::vssGroup, RequestType::vssImage);
        const bool isMeant = lent.component.has_value() == isComponent;
        std::vector<std::u16string> places;
        for (const AgentOperand& operand : backup_.operands) {
            const std::vector<std::string> disks = LentSnapshot(operand.snapshot).disks();
            std::u16string file;
            for (const std::string& disk : disks) {
                if (fileForOthers(disk, open, file).ok()) {
                    places.push_back(file);
                    continue;
                }
                report.say("'zaragent open " + disk + "' has to be said there first.");
                return false;
            }
            if (disks.empty() || lent.node.empty() || !isMeant) {
                report.say("Nothing there can read this machine's snapshots.");
                return false;
            }
        }
        endWhenClosed(report, std::move(places));
        backup_.lent = std::move(lent);
        return true;
    }

    Rc refuse(Rc why, std::string_view text) { return endRequest(line_, why, 0, text); }
    Rc refuseClosed(std::string_view folders) {
        return refuse(rc::accessDenied, closedFolderText(toUtf8(door_.facts().machine), folders));
    }

    static bool hasFolders(RestoreFunc type) {
        return type == RestoreFunc::restore || type == RestoreFunc::retrieve || type == RestoreFunc::image;
    }

    // What is named becomes the place where it was found open to others: whoever looked for it once more
    // could be led to another one. Answers what is not, "/srv/a or /srv/b".
    static std::string findPlaces(std::vector<AgentOperand>& operands, const OpenFolders& open,
                                  std::vector<std::u16string>& places) {
        std::string closed;
        for (auto& [names, subfolders, snapshot] : operands) {
            const std::string typed = toUtf8(names.fs + names.hl + names.ll),
                              named = typed.empty() ? "/" : typed;
            std::u16string object;
            if (objectForOthers(named, open, object).failed())
                closed += (closed.empty() ? "" : " or ") + named;
            else if (!typed.empty())
                names = {u"", toUtf16(typedPathOf(object)), u""};
            places.push_back(std::move(object));
        }
        return closed;
    }

    // Also where a restore writes. What has no folder of its own, as a machine or a database, changes the
    // computer as a whole.
    static std::string findPlaces(AgentRestore& wanted, const OpenFolders& open,
                                  std::vector<std::u16string>& places) {
        if (!hasFolders(wanted.type)) {
            places = {windowsPathOf("/")};
            return isOpen(places.front(), open) ? "" : "/";
        }
        std::string closed = findPlaces(wanted.operands, open, places);
        if (wanted.destination.empty()) return closed;
        std::u16string folder;
        if (fileForOthers(wanted.destination, open, folder).failed())
            return closed + (closed.empty() ? "" : " or ") + wanted.destination;
        wanted.destination = typedPathOf(folder);
        places.push_back(std::move(folder));
        return closed;
    }

    // One verb for each operand, too. What others restore may only change folders that are open to them, and
    // bring nothing there that has come from any other place.
    Rc restore(const verb::DiRestore& request) {
        if (!request.vssRestOpts.empty()) return takeMore(request.vssRestOpts.text({}), restore_.more);
        takeWishes(request, restore_.more);
        restore_.operands.push_back(
            {{request.fsName.text({}), request.hl.text({}), request.ll.text({})}, request.procSubDirs != 0});
        if (request.finished == 0) return {};

        AgentRestore wanted = std::exchange(restore_, {});
        wanted.destination = toUtf8(request.destination.text({}));
        wanted.latest = request.objState == static_cast<std::uint8_t>(ObjState::any);
        wanted.ifNewer = request.restoreIfNewer != 0;
        wanted.filesOnly = request.filesOnly != 0;
        wanted.dirsOnly = request.dirsOnly != 0;
        for (const Replace known : {Replace::yes, Replace::no, Replace::all})
            if (request.replaceFile == static_cast<std::uint8_t>(known)) wanted.replace = known;
        wanted.pitDate = localFromUtc(request.pitDate);
        wanted.type = static_cast<RestoreFunc>(request.restoreType);
        const OpenFolders open = openFolders();
        std::vector<std::u16string> places;
        if (const std::string closed = findPlaces(wanted, open, places); !closed.empty())
            return refuseClosed(closed);
        const Fences fences(hasFolders(wanted.type) ? fencedFolders(open) : std::vector<std::string>());
        AgentReport report(line_, AgentReport::Of::restore);
        endWhenClosed(report, std::move(places));
        int exitStatus = 0;
        const Rc rc = work_.restore(visitor_, wanted, report, exitStatus);
        return end(rc, exitStatus);
    }

    // What a restore does there unless it is asked for something else, and what the server insists on.
    Rc tellSettings() {
        const Options options = optGetCurrentOptions();
        const auto isForced = [&](OptionId id) {
            return (options->setBy[static_cast<std::size_t>(id)] & optionSource::serverForced) != 0;
        };
        verb::DiBeginRestoreResp answer;
        answer.replace = static_cast<std::uint8_t>(options->replace);
        answer.replaceForced = isForced(OptionId::replace);
        answer.tapePrompt = options->tapePrompt;
        answer.tapePromptForced = isForced(OptionId::tapePrompt);
        answer.procSubDirs = options->subdir;
        answer.procSubDirsForced = isForced(OptionId::subdir);
        answer.skipNTPermissions = options->skipNtPermissions;
        answer.skipNTPermsForced = isForced(OptionId::skipNtPermissions);
        answer.skipNTSecurity = options->skipNtSecurityCrc;
        answer.skipNTSecForced = isForced(OptionId::skipNtSecurityCrc);
        const std::shared_ptr<const SessionObject> session = door_.facts().session;
        answer.arDelPermitted = !session || session->attr.archiveDelete == serverSetting::yes;
        answer.imageIncremental = answer.imageDeleteFiles = 1;  // can be asked for
        return say(answer);
    }

    // Of one kind, if one is named.
    Rc listComponents(const verb::DiVSSQryComponents& question) {
        AgentReport report(line_);
        components_.clear();
        const Rc rc = work_.queryWriters(report, components_);
        std::erase_if(components_, [&](const FoundComponent& component) {
            return question.type != 0 && component.usage != question.type;
        });
        for (const FoundComponent& component : components_)
            if (const Rc sent = report.found(component); sent.failed()) return sent;
        return end(rc);
    }

    Rc tellCapacity(const verb::DiVSSQryManagedCapacity& question) {
        AgentReport report(line_);
        std::vector<FoundVolume> volumes;
        std::u16string node = question.alternateNodeName.text({});
        if (node.empty()) node = question.entityName.text({});
        if (node == door_.facts().machine) node.clear();
        const Rc rc = work_.capacity(report, node, question.capacityInfoDir.text({}), volumes);
        for (const FoundVolume& volume : volumes) {
            verb::DiVSSQryManagedCapacityResp answer;
            answer.volumeName = volume.name;
            answer.volCapacity = volume.capacity;
            if (const Rc sent = send(line_, answer); sent.failed()) return sent;
        }
        return end(rc);
    }

    Rc query(const verb::DiBackQry& question) {
        const auto type = static_cast<ObjType>(question.objType);
        AgentQuery query;
        query.names = {question.fs.text({}), question.hl.text({}), question.ll.text({})};
        // What is below a typed path is asked for as a pattern in it.
        query.subfolders = query.names.fs.empty() && query.names.ll == u"*";
        if (query.subfolders) query.names.ll.clear();
        query.filesOnly = type == ObjType::file;
        query.dirsOnly = type == ObjType::directory;
        query.allVersions = question.objState != static_cast<std::uint8_t>(ObjState::active);
        query.pitDate = localFromUtc(question.pitRestDate);
        query.node = question.node.text({});
        query.owner = question.owner.text({});
        query.mgmtClass = question.mgmtClass;
        query.copyGroup = question.copyGroup;
        AgentReport report(line_);
        return end(work_.query(query, report));
    }

    // The agent's applications are databases and writers; the backup client is one more.
    Rc tellState(const verb::IcQryApp& question) {
        if (question.appType == verb::IcQryApp::writers)
            return question.queryType == verb::IcQryApp::databases ? tellDatabases() : tellWriters();
        if (question.appType != verb::IcQryApp::backupClient)
            return end(question.appType != verb::IcQryApp::database || application_.isBegun()
                           ? rc::success
                           : rc::unexpected);
        const AgentState state = work_.state();
        verb::IcQryAppResp answer;
        answer.instName = state.machine;
        answer.appSrvVersion = state.version;
        answer.appHome = state.store;
        answer.appAlias = state.doing;
        answer.isAppSrvAvailable = state.doing.empty();
        if (const Rc rc = send(line_, answer); rc.failed()) return rc;
        return end({});
    }

    Rc beginApplication(const verb::IcInitApp& request) {
        const Rc begun = application_.begin(request, key_);
        const std::u16string system = door_.facts().platform;
        verb::IcInitAppResp answer;
        answer.osVersion = system;
        answer.agentRC = static_cast<std::uint16_t>(begun.number());
        const Rc rc = send(line_, answer);
        return rc.ok() ? end(begun) : rc;
    }

    Rc tellWriters() {
        AgentWriters writers;
        if (const Rc rc = work_.writers(visitor_, writers); rc.failed()) return end(rc);
        verb::IcQryAppResp answer;
        answer.instHome = writers.installed;
        answer.appHome = writers.documents;
        answer.agentRC = static_cast<std::uint16_t>(writers.plugin.number());
        if (const Rc rc = send(line_, answer); rc.failed()) return rc;
        return end({});
    }

    // Their numbers are places in the list of components that the visitor has, from 1.
    Rc tellDatabases() {
        const AgentState state = work_.state();
        const std::u16string host = toUtf16(state.machine);
        verb::DbPartitions databases;
        for (std::uint32_t number = 1; const FoundComponent& component : components_) {
            if (!component.fileSystems.empty()) databases.partitions.push_back({number, host});
            ++number;
        }
        verb::IcQryAppResp machine;
        machine.instName = state.machine;
        machine.appSrvVersion = state.version;
        machine.isAppSrvAvailable = !databases.partitions.empty();
        std::size_t length = 0, told = 0;  // as many as have room
        if (const Rc rc = writeActionData(databases, room_, length, &told); rc.failed()) return end(rc);
        verb::IcQryRelvexResp answer;
        answer.isMultiPartition = told > 1;
        answer.totalDbPartitions = answer.totalHostPartitions = static_cast<std::uint32_t>(told);
        answer.totalDbHosts = told > 0;
        answer.dbPartitionList = ByteView(room_).first(length);
        if (const Rc rc = send(line_, machine); rc.failed()) return rc;
        if (const Rc rc = send(line_, answer); rc.failed()) return rc;
        return end({});
    }

    // On which file systems one of them lies.
    Rc tellPlaces(const verb::IcQryCfg& question) {
        if (question.appType != verb::IcQryApp::writers || question.qryType != verb::IcQryCfg::fileSystems ||
            question.qryObjectId == 0 || question.qryObjectId > components_.size())
            return end(rc::unexpected);
        const FoundComponent& component = components_[question.qryObjectId - 1];
        verb::AppFileSystems places;
        for (const FoundFileSystem& place : component.fileSystems)
            places.fileSystems.push_back({place.size, toUtf16(place.path)});
        std::size_t length = 0, told = 0;
        if (const Rc rc = writeActionData(places, room_, length, &told); rc.failed()) return end(rc);
        verb::IcQryCfgFSResp answer;
        if (!component.files.empty()) answer.appPath = component.files.front();
        answer.numFS = static_cast<std::uint32_t>(told);
        answer.appFsList = ByteView(room_).first(length);
        if (const Rc rc = send(line_, answer); rc.failed()) return rc;
        return end({});
    }

    // What all need to know who look into backups of machines there.
    struct MountState {
        std::string computer, platform, status, message, errorLog, initiator, service;
        Rc result, serviceResult;
    };
    MountState mountState(const verb::DiQueryVMInfo& question) {
        MountState state;
        const auto ask = [this](MountAction action) {
            MountAnswer answer;
            if (MachineMounts* const own = mounts())
                own->answer({.action = action}, answer);
            else
                answer.rc = rc::mountsNoDisks;
            return answer;
        };
        if (question.dmVerify == 0 && question.iscsi == 0) return state;
        const MountAnswer service = ask(MountAction::serviceStatus);
        state.service = service.serviceStatus;
        state.serviceResult = service.rc;
        if (question.iscsi != 0) state.initiator = ask(MountAction::initiatorName).initiatorName;
        if (question.dmVerify == 0) return state;
        const AgentFacts facts = door_.facts();
        state.computer = toUtf8(facts.machine);
        state.platform = toUtf8(facts.platform);
        state.errorLog = typedPathOf(optGetCurrentOptions()->errorLogName);
        state.result = service.rc;
        state.status = service.rc.ok() ? "OK" : "FAILED";
        state.message = service.error;
        return state;
    }

    template <class Answer>
    Rc tellMachines(const std::u16string& name, const MountState& mounts) {
        AgentReport report(line_);
        machines_.clear();
        const Rc rc = work_.machines(report, name, machines_);
        for (const FoundMachine& machine : machines_) {
            Answer answer;
            answer.vmName = answer.vmDisplayName = machine.name;
            answer.vmHostName = machine.hostName;
            answer.vmHostServer = machine.computer;
            answer.vmID = machine.id;
            answer.status = machine.state;
            answer.ipAddress = machine.address;
            answer.datacenter = machine.datacenter;
            answer.guestFolder = machine.folder;
            answer.guestFullName = machine.system;
            answer.vmToolState = machine.tools;
            answer.changeTracking = machine.changeTracking;
            answer.connectionState = machine.isConnected;
            answer.connectionHostVersion = machine.apiVersion;
            answer.actualHostVersion = machine.hostVersion;
            answer.toolsVersion = machine.toolsVersion;
            answer.errorMessage = machine.trouble;
            if constexpr (requires { answer.SQLversion; }) {
                answer.SQLversion = machine.sqlVersion;
                answer.ExchangeVersion = machine.exchangeVersion;
            }
            if constexpr (requires { answer.dmverifyStatusLnx; }) {
                answer.dmComputerNameLnx = mounts.computer;
                answer.dmPlatformLnx = mounts.platform;
                answer.errorLogLocationLnx = mounts.errorLog;
                answer.dmverifyStatusLnx = mounts.status;
                answer.dmverifyMessageLnx = mounts.message;
                answer.dmverifyRClnx = static_cast<std::uint32_t>(mounts.result.number());
                answer.iscsiInitiatorNameLnx = mounts.initiator;
                answer.iscsiStatusLnx = mounts.service;
                answer.iscsiRCLnx = static_cast<std::uint32_t>(mounts.serviceResult.number());
            }
            if (const Rc sent = send(line_, answer); sent.failed()) return sent;
        }
        return end(rc);
    }

    Rc tellAllMachines(const verb::DiQueryVMInfo& question) {
        return tellMachines<verb::DiQueryVMInfoResp>({}, mountState(question));
    }
    Rc tellMachine(const verb::DiQueryGuestInfo& question) {
        return tellMachines<verb::DiQueryGuestInfoResp>(question.guestName.text({}), {});
    }

    // Of those that the visitor was told of.
    Rc tellMachinesOnBackups(const verb::DiQueryVMInstantInfo& question) {
        const std::string wanted = toUtf8(question.vmName.text({})),
                          type = toUtf8(question.restoreType.text({}));
        for (const FoundMachine& machine : machines_) {
            if (machine.backup.empty() || (!wanted.empty() && machine.name != wanted) ||
                (!type.empty() && StriCmp(type, machine.restoreType) != 0))
                continue;
            verb::DiQueryVMInstantInfoResp answer;
            answer.vmName = answer.vmDisplayName = machine.name;
            answer.vmHostName = machine.hostName;
            answer.restoreType = machine.restoreType;
            answer.vMotionTaskStatus = machine.move;
            answer.diskInfo = machine.diskInfo;
            answer.restStartDate = machine.backup;
            answer.powerstatus = machine.state == "running";
            answer.numberOfDisks = machine.disks;
            if (const Rc sent = send(line_, answer); sent.failed()) return sent;
        }
        return end({});
    }

    Rc tellMachineGroups() {
        for (const std::u16string& group : work_.machineGroups()) {
            verb::DiQueryVappInfoResp answer;
            answer.vappName = group;
            if (const Rc sent = send(line_, answer); sent.failed()) return sent;
        }
        return end({});
    }

    // All, those of one machine, or the one of this number.
    Rc tellSeenBackups(const verb::DiQueryFileLevelRestore& question) {
        const std::string machine = toUtf8(question.vmName.text({})),
                          center = toUtf8(question.dataCenterNodeName.text({}));
        std::vector<SeenBackup> seen;
        const Rc rc = work_.seenBackups(seen);
        for (const SeenBackup& backup : seen) {
            if ((!machine.empty() && backup.machine != machine) ||
                (!center.empty() && backup.center != center) ||
                (question.uiMountID != 0 && backup.number != question.uiMountID))
                continue;
            verb::DiQueryFileLevelRestoreResp answer;
            answer.uiMountID = backup.number;
            answer.vmName = backup.machine;
            answer.dateSnapShot = backup.date;
            answer.dateStart = backup.since;
            answer.mountPointInfo = backup.folder;
            answer.hostName = answer.mountDatamoverHost = backup.host;
            answer.hostIP = backup.hostAddress;
            answer.exportParameter = backup.reader;
            answer.mountTag = backup.tag;
            answer.vmOsType = backup.system;
            answer.mountInitiatingHost = backup.askedBy;
            answer.dcNodeName = backup.center;
            answer.uiBackupID = backup.backup;
            answer.isMultipleMountsAllowed = backup.mayBeSeenTwice;
            answer.numberOfMountPoints =
                static_cast<std::uint8_t>(std::min<std::size_t>(backup.volumes.size(), 255));
            if (const Rc sent = send(line_, answer); sent.failed()) return sent;
            for (std::uint8_t number = 0; number < answer.numberOfMountPoints; ++number) {
                const SeenBackup::Volume& volume = backup.volumes[number];
                verb::DiQueryFLRMountPointResp place;
                place.mountPointNumber = number;
                place.mountPoint = volume.folder;
                place.originalMountPoint = volume.original;
                place.hasOriginalMountPoint = !volume.original.empty();
                place.status = volume.status;
                place.volumeLabel = volume.label;
                place.fileSystemType = volume.type;
                if (const Rc sent = send(line_, place); sent.failed()) return sent;
            }
        }
        return end(rc);
    }

    Rc act(const verb::IcPerformAction& action) {
        // Others speak of databases and storage hardware, in numbers that belong to programs which
        // none here is.
        const bool isFile = action.appType == verb::IcPerformAction::files &&
                            (action.actionType == verb::IcPerformAction::sendFile ||
                             action.actionType == verb::IcPerformAction::takeFile);
        if (!isFile) return end(rc::unexpected);
        return answerFileAction(line_, action, [this, who = whoLooks()] { return work_.openFolders(who); });
    }

    Rc list(const verb::DiFLRGetDirEntries& question) {
        const bool inMachine = !question.vmHostName.empty();
        return end(answerListing(line_, key_, question, openFolders(), inMachine ? mounts() : nullptr));
    }

    MachineMounts* mounts() {
        if (!mounts_) mounts_ = work_.mountsFor(visitor());
        return mounts_.get();
    }

    Rc mount(const verb::IcVMFileLevelRestore& request) { return answerMounts(line_, request, mounts()); }
    Rc copyIntoMachine(const verb::DiFLRRestoreFile& request) {
        return answerCopyIntoMachine(line_, request, mounts());
    }

    CommObject& line_;
    const AgentDoor& door_;
    const AgentVisitor& visitor_;
    std::optional<AgentVisitor> known_;  // as far as he has proven who he is
    const Secret& key_;
    AgentWork& work_;
    AgentBackup backup_;
    std::vector<std::u16string> rules_;  // of the machine whose files they are
    AgentRestore restore_;
    ServedApplication application_;
    std::vector<FoundComponent> components_;      // that the visitor was told of
    std::vector<FoundMachine> machines_;          // likewise
    std::array<std::uint8_t, 32 * 1024> room_{};  // for a list in an answer
    std::unique_ptr<MachineMounts> mounts_;       // from the first question on
};

}  // namespace

void serveVisitor(CommObject& line, const AgentDoor& door, AgentWork& work) {
    AgentVisitor visitor;
    Secret key, proven;
    AgentDoor noting = door;
    noting.passwordOf = [&](const AgentVisitor& who) { return proven = door.passwordOf(who); };
    if (const Rc rc = admitVisitor(line, noting, visitor, key); rc.failed()) {
        ZAR_TRACE(TR_C2C, "A client was not let in, rc = %d\n", rc);
        return;
    }
    line.partnerIsKnown = true;
    work.admitted(visitor);
    Conversation conversation(line, door, visitor, key, work);
    ReceivedVerb verb;
    while (line.receiveVerb(verb).ok() && !verb.is<verb::DiDisconnect>()) {
        if (door.passwordOf(visitor) != proven) return;  // a new one is there to keep somebody out
        if (conversation.answer(verb).failed()) return;
    }
}

}  // namespace zar
