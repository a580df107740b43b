#include "c2c/agent.h"

#include <memory>
#include <utility>

#include "base/codes.h"
#include "base/trace/trace.h"
#include "c2c/applications.h"
#include "c2c/component_text.h"
#include "c2c/file_transfer.h"
#include "c2c/machine_mounts.h"
#include "c2c/remote_files.h"
#include "c2c/request_end.h"
#include "options/codes.h"
#include "platform/names/fences.h"
#include "platform/names/path_map.h"
#include "platform/snapshots/lent_snapshot.h"
#include "platform/text/text.h"
#include "system/codes.h"
#include "wire/client_application_verbs.h"
#include "wire/client_backup_verbs.h"
#include "wire/client_contact_verbs.h"
#include "wire/client_query_verbs.h"
#include "wire/codes.h"
#include "wire/verb_dates.h"
#include "wire/vm_file_verbs.h"

namespace zar {
namespace {

constexpr int couldNotBeDone = 12;

class Conversation {
public:
    Conversation(CommObject& line, const AgentVisitor& visitor, const Secret& key, AgentWork& work)
        : line_(line), visitor_(visitor), key_(key), work_(work) {}

    // A request follows DiBeginTxn, and the agent's DiEndTxn ends it.
    Rc answer(const ReceivedVerb& verb) {
        verb::DiKillProcess kill;
        if (verb.is<verb::DiBeginTxn>() || verb.is<verb::DiEndTxn>()) {
            backup_ = {};
            restore_ = {};
            return {};
        }
        if (verb.is<verb::DiPing>()) return say(verb::DiPing());
        if (verb.read(kill).ok()) {
            work_.stop();
            return {};
        }
        if (verb.is<verb::DiBackup>()) return backUp(verb);
        if (verb.is<verb::DiBeginRestore>()) return say(verb::DiBeginRestoreResp());
        if (verb.is<verb::DiRestore>()) return restore(verb);
        if (verb.is<verb::DiBackQry>()) return query(verb);
        if (verb.is<verb::DiVSSQryComponents>()) return listComponents();
        if (verb.is<verb::IcQryApp>()) return tellState(verb);
        if (verb.is<verb::IcInitApp>()) return beginApplication(verb);
        if (verb.is<verb::IcTermApp>()) return end(application_.end());
        if (verb.is<verb::IcPerformAction>()) return act(verb);
        if (verb.is<verb::DiFLRGetDirEntries>()) return list(verb);
        if (verb.is<verb::DiFLRRestoreFile>()) return copyIntoMachine(verb);
        if (verb.is<verb::IcVMFileLevelRestore>()) return mount(verb);
        ZAR_TRACE(TR_C2C, "An agent does not answer verb %x\n", verb.code());
        return end(rc::notOffered);
    }

private:
    template <class Verb>
    Rc say(const Verb& verb) {
        if (const Rc rc = send(line_, verb); rc.failed()) return rc;
        return line_.flushVerbs();
    }

    Rc end(Rc result, int exitStatus = 0) { return endRequest(line_, result, exitStatus); }

    // One verb for each operand; the run begins with the last.
    Rc backUp(const ReceivedVerb& received) {
        verb::DiBackup request;
        if (const Rc rc = received.read(request); rc.failed()) return end(rc);
        backup_.operands.push_back({{request.fs.text({}), request.hl.text({}), request.ll.text({})},
                                    request.isSubdirsIncluded != 0,
                                    toUtf8(request.backupXML.text({}))});
        if (request.finished == 0) return {};

        backup_.type = static_cast<RequestType>(request.backupType);
        backup_.filesOnly = request.filesOnly != 0;
        backup_.dirsOnly = request.dirsOnly != 0;
        backup_.journaled = request.journaled != 0;
        backup_.description = toUtf8(request.archDescription.text({}));
        AgentReport report(line_);
        int exitStatus = 0;
        if (request.isRemoteNode != 0 && !borrow(request, report)) return end({}, couldNotBeDone);
        const Rc rc = work_.backUp(visitor_, backup_, report, exitStatus);
        backup_ = {};
        return end(rc, exitStatus);
    }

    // The disks belong to this machine, too: it has to have opened them to others.
    bool borrow(const verb::DiBackup& request, AgentReport& report) {
        LentFrom lent{.node = request.remoteNodeName.text({})};
        std::u16string rules = request.overrideInclExclList.text({});
        for (std::size_t end; (end = rules.find(u'\n')) != rules.npos; rules.erase(0, end + 1))
            lent.rules.push_back(rules.substr(0, end));
        const std::vector<std::u16string> open = work_.openFolders();
        const std::u16string component = request.request.text({});
        if (!component.empty()) lent.component = readComponent(toUtf8(component));
        const bool isComponent = isOneOf(backup_.type, RequestType::vssGroup, RequestType::vssImage);
        const bool isMeant = lent.component.has_value() == isComponent;
        for (const AgentOperand& operand : backup_.operands) {
            const std::vector<std::string> disks = LentSnapshot(operand.snapshot).disks();
            std::u16string file;
            for (const std::string& disk : disks) {
                if (fileForOthers(disk, open, file).ok()) continue;
                report.say("'zaragent open " + disk + "' has to be said there first.");
                return false;
            }
            if (disks.empty() || lent.node.empty() || !isMeant) {
                report.say("Nothing there can read this machine's snapshots.");
                return false;
            }
        }
        backup_.lent = std::move(lent);
        return true;
    }

    // Likewise. What others restore may only change folders that are open to them, and bring nothing there
    // that has come from any other place.
    Rc restore(const ReceivedVerb& received) {
        verb::DiRestore request;
        if (const Rc rc = received.read(request); rc.failed()) return end(rc);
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
        const std::vector<std::u16string> open = work_.openFolders();
        std::u16string file;
        for (AgentOperand& operand : wanted.operands) {
            const ObjectNames& names = operand.names;
            if (const Rc rc = fileForOthers(toUtf8(names.fs + names.hl + names.ll), open, file); rc.failed())
                return end(rc);
            operand.names = {u"", toUtf16(typedPathOf(file)), u""};
        }
        if (!wanted.destination.empty()) {
            if (const Rc rc = fileForOthers(wanted.destination, open, file); rc.failed()) return end(rc);
            wanted.destination = typedPathOf(file);
        }
        const Fences fences(fencedFolders(open));
        AgentReport report(line_, AgentReport::Of::restore);
        int exitStatus = 0;
        const Rc rc = work_.restore(visitor_, wanted, report, exitStatus);
        return end(rc, exitStatus);
    }

    Rc listComponents() {
        AgentReport report(line_);
        return end(work_.queryWriters(report));
    }

    Rc query(const ReceivedVerb& received) {
        verb::DiBackQry question;
        if (const Rc rc = received.read(question); rc.failed()) return end(rc);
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
        AgentReport report(line_);
        return end(work_.query(query, report));
    }

    // The agent's applications are databases and writers; the backup client is one more.
    Rc tellState(const ReceivedVerb& received) {
        verb::IcQryApp question;
        if (const Rc rc = received.read(question); rc.failed()) return end(rc);
        if (question.appType == verb::IcQryApp::writers) return tellWriters();
        if (question.appType != verb::IcQryApp::backupClient)
            return end(application_.isBegun() ? rc::success : rc::unexpected);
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

    Rc beginApplication(const ReceivedVerb& received) {
        verb::IcInitApp request;
        const Rc rc = received.read(request);
        return end(rc.ok() ? application_.begin(request, key_) : rc);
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

    Rc act(const ReceivedVerb& received) {
        verb::IcPerformAction action;
        if (const Rc rc = received.read(action); rc.failed()) return end(rc);
        // Others speak of databases and storage hardware, in numbers that belong to programs which
        // none here is.
        const bool isFile = action.appType == verb::IcPerformAction::files &&
                            (action.actionType == verb::IcPerformAction::sendFile ||
                             action.actionType == verb::IcPerformAction::takeFile);
        return isFile ? answerFileAction(line_, action, work_.openFolders()) : end(rc::unexpected);
    }

    Rc list(const ReceivedVerb& received) {
        verb::DiFLRGetDirEntries question;
        const Rc rc = received.read(question);
        return end(rc.ok() ? answerListing(line_, key_, question, work_.openFolders()) : rc);
    }

    MachineMounts* mounts() {
        if (!mounts_) mounts_ = work_.mountsFor(visitor_);
        return mounts_.get();
    }

    Rc mount(const ReceivedVerb& received) {
        verb::IcVMFileLevelRestore request;
        const Rc rc = received.read(request);
        return rc.ok() ? answerMounts(line_, request, mounts()) : end(rc);
    }

    Rc copyIntoMachine(const ReceivedVerb& received) {
        verb::DiFLRRestoreFile request;
        const Rc rc = received.read(request);
        return rc.ok() ? answerCopyIntoMachine(line_, request, mounts()) : end(rc);
    }

    CommObject& line_;
    const AgentVisitor& visitor_;
    const Secret& key_;
    AgentWork& work_;
    AgentBackup backup_;
    AgentRestore restore_;
    ServedApplication application_;
    std::unique_ptr<MachineMounts> mounts_;  // from the first question on
};

}  // namespace

void serveVisitor(CommObject& line, const AgentDoor& door, AgentWork& work) {
    AgentVisitor visitor;
    Secret key;
    if (const Rc rc = admitVisitor(line, door, visitor, key); rc.failed()) {
        ZAR_TRACE(TR_C2C, "A client was not let in, rc = %d\n", rc);
        return;
    }
    line.partnerIsKnown = true;
    Conversation conversation(line, visitor, key, work);
    ReceivedVerb verb;
    while (line.receiveVerb(verb).ok() && !verb.is<verb::DiDisconnect>())
        if (conversation.answer(verb).failed()) return;
}

}  // namespace zar
