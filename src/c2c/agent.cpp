#include "c2c/agent.h"

#include "base/trace.h"
#include "platform/text.h"
#include "wire/client_backup_verbs.h"
#include "wire/client_contact_verbs.h"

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
