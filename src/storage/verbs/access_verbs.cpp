// Rules by which a node lets others read its objects; read_rights.h applies them.
#include <algorithm>
#include <utility>
#include <vector>

#include "session/session.h"
#include "storage/verbs/change_run.h"
#include "storage/verbs/client_session.h"
#include "storage/verbs/verb_families.h"
#include "wire/access_verbs.h"
#include "wire/name_pattern.h"

namespace zar {
namespace {

// Each answer is encoded inside the inner block and sent only after it, so the query is closed
// before the first wait for the client. Rules go out in the order of their numbers.
Rc rules(ClientSession& session, const ReceivedVerb&) {
    CataloguePool::Lease catalogue;
    if (const Rc rc = session.store.catalogues.borrow(catalogue); rc.failed())
        return session.endQuestion(abortReason::of(rc));
    // Nothing of the catalogue is held while the client takes the answers.
    std::vector<std::vector<std::uint8_t>> answers;
    Rc rc;
    {
        // The columns are read by position below, so a change to this SELECT has to change the
        // indexes 0 to 7 with it.
        SqlRows rows = catalogue->sql().query(
            "SELECT number, repository, reader, owner, codePage, fileSpace, path, name FROM accessRules "
            "WHERE node = ? ORDER BY number",
            session.node);
        // A verb that can't be written ends the loop, and its failure stays in rc.
        while (rc.ok() && rows.next()) {
            verb::AuthQryRespEnhanced answer;
            answer.ruleNum = rows.number<std::uint32_t>(0);
            answer.repository = rows.number<Repository>(1);
            answer.node.setWire(rows.bytes(2));
            answer.owner.setWire(rows.bytes(3));
            answer.codePage = rows.number<std::uint16_t>(4);
            answer.fsId = rows.number<std::uint32_t>(5);
            answer.hl.setWire(rows.bytes(6));
            answer.ll.setWire(rows.bytes(7));
            // The size is known only after writing: the buffer starts at the greatest length of a
            // small verb and is then cut to the size that the written verb states.
            answers.emplace_back(longestSmallVerb);
            rc = writeVerb(answer, answers.back());
            if (const auto view = VerbView::of(answers.back())) answers.back().resize(view->size());
        }
        // next() gives false at the end and on a failure alike; only result() tells them apart. A
        // failure of writeVerb is not overwritten.
        if (rc.ok()) rc = rows.result();
    }
    // If the query fails midway, the rules read before are still sent, and the failure follows as
    // the reason.
    for (const std::vector<std::uint8_t>& answer : answers) {
        BufferLease buffer = session.line.getBuffer();
        // Without a buffer the connection is over, so no end of the question is sent either.
        if (!buffer) return rc::commEnded;
        std::ranges::copy(answer, buffer.room().begin());
        if (const Rc sent = session.line.sendVerb(std::move(buffer)); sent.failed()) return sent;
    }
    return session.endQuestion(rc.failed()       ? abortReason::of(rc)
                               : answers.empty() ? abortReason::noMatch
                                                 : std::uint16_t{0});
}

// A right for a name that nobody has would wait for whoever registers it.
std::uint16_t checkReader(ChangeRun& run, ByteView name) {
    // Only an exact name is looked up. A pattern is accepted even if it matches no node today.
    if (!NamePattern(name).isExact()) return 0;
    Rc rc;
    const auto known =
        run.catalogue.sql().value(rc, "SELECT 1 FROM nodes WHERE name = CAST(? AS TEXT)", name);
    // The failure is tested first, since a failed query must not pass for an unknown name.
    return rc.failed() ? abortReason::of(rc) : known ? std::uint16_t{0} : abortReason::noMatch;
}

// Serves both forms of the verb. All checks come before the INSERT, and the first one that refuses
// gives the reason.
std::uint16_t define(ChangeRun& run, const auto& verb) {
    if (verb.node.empty() ||
        (verb.repository != Repository::backup && verb.repository != Repository::archive))
        return abortReason::notServed;
    // An fsId of 0 names no file space, so there is no ownership to check.
    if (verb.fsId != 0)
        if (const std::uint16_t refused = run.own(verb.fsId)) return refused;
    if (const std::uint16_t refused = checkReader(run, verb.node.wire())) return refused;
    run.objects.description.rows(Told::accessRules, run.context.node);
    std::uint16_t codePage = 0;
    // A form of the verb without this field stores 0.
    if constexpr (requires { verb.codePage; }) codePage = verb.codePage;
    // The values carry no column names, so their order must be that of the table: codePage is last
    // here, though rules() selects it fifth.
    return abortReason::of(run.catalogue.sql().run(
        "INSERT INTO accessRules VALUES(NULL, ?, ?, ?, ?, ?, ?, ?, ?)", run.context.node, verb.repository,
        verb.node.wire(), verb.owner.wire(), verb.fsId, verb.hl.wire(), verb.ll.wire(), codePage));
}

// The node in the WHERE clause keeps a session to its own rules: the number of another node's rule
// gives noMatch, just like a number that doesn't exist.
std::uint16_t remove(ChangeRun& run, const verb::AuthDel& verb) {
    run.objects.description.rows(Told::accessRules, run.context.node);
    SqlDatabase& sql = run.catalogue.sql();
    const Rc rc =
        sql.run("DELETE FROM accessRules WHERE number = ? AND node = ?", verb.ruleNum, run.context.node);
    return rc.failed() ? abortReason::of(rc) : sql.changes() == 0 ? abortReason::noMatch : std::uint16_t{0};
}

constexpr AnswerRow answers[] = {{verb::AuthQry::code, When::inTransaction, rules}};
constexpr ChangeRow changes[] = {
    {verb::AuthDef::code, Data::none, changeBy<define<verb::AuthDef>>},
    {verb::AuthDefEnhanced::code, Data::none, changeBy<define<verb::AuthDefEnhanced>>},
    {verb::AuthDel::code, Data::none, changeBy<remove>},
};

}  // namespace

// A const at namespace scope is local to its file unless it is declared extern; other files could
// not link to it otherwise.
extern const VerbFamily accessVerbs{answers, changes};

}  // namespace zar
