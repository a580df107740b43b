// Which other machines may read what this one has at the server.
#include <charconv>

#include "base/codes.h"
#include "filespace/known_names.h"
#include "platform/text/text.h"
#include "programs/client.h"
#include "programs/command_line.h"
#include "programs/commands/commands.h"
#include "programs/console.h"
#include "programs/shown_names.h"
#include "programs/stored_objects.h"
#include "session/session_functions.h"
#include "session/sign_on/access_rules.h"
#include "system/paths/operands.h"

namespace zar {
namespace {

// The object itself or, of a folder, what is in it and what is below.
std::vector<fileSpec_t> patternsFor(const fileSpec_t& spec, Stored as) {
    if (as != Stored::folder) return {spec};
    fileSpec_t in = spec;
    in.hl = spec.hl.str() + spec.ll.str();
    in.ll = u"\\*";
    fileSpec_t below = in;
    below.hl = in.hl.str() + u"\\*";
    return {in, below};
}

const char* nameOf(Repository repository) {
    return repository == Repository::archive ? "archives" : "backups";
}

}  // namespace

Rc grantAccess(Client& client, Console& console, const CommandLine& line) {
    const std::u16string node = upperNode(toUtf16(line.options.value(u"NODENAME")));
    if (node.empty() || line.operands.empty()) {
        console.fail("Who may read what? For example: zarc grant /home/anna/shared -node=BERTA");
        return rc::invalidParameter;
    }
    std::shared_ptr<SessionObject> session;
    if (const Rc rc = client.openSession(session); rc.failed()) return rc;
    const SessionLock lock(*session);
    ServerCorrTable table;
    ServerFileSpaces server(table, *session);
    FirstFailure failure;
    for (const std::string& typed : line.operands) {
        fileSpec_t spec;
        Rc rc = parseRestOperand(enginePath(typed), server, spec);
        bool stored = false;
        for (const Repository repository : {Repository::backup, Repository::archive}) {
            const Stored as =
                rc.ok() ? storedAs(*session, spec, {.repository = repository}) : Stored::nothing;
            if (as == Stored::nothing) continue;
            stored = true;
            for (const fileSpec_t& objects : patternsFor(spec, as))
                if (rc.ok()) rc = cuAuthDefEnh(*session, {0, repository, node, u"*", objects});
        }
        if (rc.ok() && !stored) rc = rc::notFound;
        if (rc.failed()) console.fail(rc, enginePath(typed));
        failure.note(rc);
    }
    return failure.result();
}

Rc revokeAccess(Client& client, Console& console, const CommandLine& line) {
    std::vector<std::uint32_t> numbers;
    for (const std::string& typed : line.operands) {
        const char* const end = typed.data() + typed.size();
        if (std::from_chars(typed.data(), end, numbers.emplace_back()).ptr != end) numbers.clear();
        if (numbers.empty()) break;
    }
    if (numbers.empty()) {
        console.fail("Which right ends? 'zarc query access' shows their numbers.");
        return rc::invalidParameter;
    }
    std::shared_ptr<SessionObject> session;
    if (const Rc rc = client.openSession(session); rc.failed()) return rc;
    const SessionLock lock(*session);
    FirstFailure failure;
    for (const std::uint32_t number : numbers) {
        const Rc rc = cuAuthDel(*session, number);
        if (rc == Rc(abortNoMatch))
            console.fail("There is no right with the number " + std::to_string(number) + ".");
        failure.note(rc);
    }
    return failure.result();
}

Rc queryAccess(Client& client, Console& console, const CommandLine&) {
    std::shared_ptr<SessionObject> session;
    if (const Rc rc = client.openSession(session); rc.failed()) return rc;
    const SessionLock lock(*session);
    ServerCorrTable table;
    if (const Rc rc = table.ctGetTable(*session); rc.failed()) return rc;
    if (const Rc rc = cuAuthQry(*session); rc.failed()) return rc;
    AnswerLoop answers(*session);
    AccessRule rule;
    std::size_t shown = 0;
    Rc rc;
    while ((rc = cuGetAuthQryResp(*session, answers, rule)).ok()) {
        if (shown++ == 0)
            console.say(formatNarrow("%6s  %-16s  %-8s  %s", "Number", "Machine", "May read", "Of"));
        const ServerCorrEntryPtr fileSpace = table.ctFindCorrItem(rule.objects.fsID);
        console.say(formatNarrow("%6u  %-16s  %-8s  %s", rule.number, rule.node, nameOf(rule.repository),
                                 shownPath({fileSpace ? fileSpace->fsName : std::u16string(),
                                            rule.objects.hl.str(), rule.objects.ll.str()})));
    }
    if (shown == 0) console.say("No other machine may read anything.");
    return rc == rc::finished || rc == Rc(abortNoMatch) ? rc::success : rc;
}

}  // namespace zar
