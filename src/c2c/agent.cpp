#include "c2c/agent.h"

#include "base/trace.h"
#include "platform/text.h"
#include "wire/client_application_verbs.h"
#include "wire/client_backup_verbs.h"
#include "wire/client_contact_verbs.h"
#include "wire/client_query_verbs.h"
#include "wire/codes.h"

namespace zar {
namespace {

class Conversation {
public:
    Conversation(CommObject& line, const AgentVisitor& visitor, AgentWork& work)
        : line_(line), visitor_(visitor), work_(work) {}

    // A request follows DiBeginTxn, and the agent's DiEndTxn ends it.
    Rc answer(const ReceivedVerb& verb) {
        verb::DiKillProcess kill;
        if (verb.is<verb::DiBeginTxn>() || verb.is<verb::DiEndTxn>()) {
            backup_ = {};
            return {};
        }
        if (verb.is<verb::DiPing>()) return say(verb::DiPing());
        if (verb.read(kill).ok()) {
            work_.stop();
            return {};
        }
        if (verb.is<verb::DiBackup>()) return backUp(verb);
        if (verb.is<verb::DiBackQry>()) return query(verb);
        if (verb.is<verb::IcQryApp>()) return tellState(verb);
        ZAR_TRACE(TR_C2C, "An agent does not answer verb %x\n", verb.code());
        return end(rc::notOffered);
    }

private:
    template <class Verb>
    Rc say(const Verb& verb) {
        if (const Rc rc = send(line_, verb); rc.failed()) return rc;
        return line_.flushVerbs();
    }

    Rc end(Rc result, int exitStatus = 0) {
        verb::DiEndTxn end;
        end.vote = result.ok() ? Vote::commit : Vote::abort;
        end.reason = static_cast<std::uint16_t>(result.number());
        end.errorCode = static_cast<std::uint32_t>(exitStatus);
        return say(end);
    }

    // One verb for each operand; the run begins with the last.
    Rc backUp(const ReceivedVerb& received) {
        verb::DiBackup request;
        if (const Rc rc = received.read(request); rc.failed()) return end(rc);
        backup_.operands.push_back({{request.fs.text({}), request.hl.text({}), request.ll.text({})},
                                    request.isSubdirsIncluded != 0});
        if (request.finished == 0) return {};

        backup_.type = static_cast<RequestType>(request.backupType);
        backup_.filesOnly = request.filesOnly != 0;
        backup_.dirsOnly = request.dirsOnly != 0;
        backup_.journaled = request.journaled != 0;
        backup_.description = toUtf8(request.archDescription.text({}));
        AgentReport report(line_);
        int exitStatus = 0;
        const Rc rc = work_.backUp(visitor_, backup_, report, exitStatus);
        backup_ = {};
        return end(rc, exitStatus);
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
        query.pitDate = question.pitRestDate;
        AgentReport report(line_);
        return end(work_.query(query, report));
    }

    // The agent's applications are databases and writers; the backup client is one more.
    Rc tellState(const ReceivedVerb& received) {
        verb::IcQryApp question;
        if (const Rc rc = received.read(question); rc.failed()) return end(rc);
        if (question.appType != verb::IcQryApp::backupClient) return end(rc::notOffered);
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

    CommObject& line_;
    const AgentVisitor& visitor_;
    AgentWork& work_;
    AgentBackup backup_;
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
    Conversation conversation(line, visitor, work);
    ReceivedVerb verb;
    while (line.receiveVerb(verb).ok() && !verb.is<verb::DiDisconnect>())
        if (conversation.answer(verb).failed()) return;
}

}  // namespace zar
