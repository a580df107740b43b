// About the server and its settings.
#include <algorithm>
#include <vector>

#include "base/text/dates.h"
#include "base/text/display_names.h"
#include "base/text/format.h"
#include "options/statements/patterns.h"
#include "platform/text/text.h"
#include "session/session.h"
#include "settings/option_ids.h"
#include "storage/catalogue/proxy_rights.h"
#include "storage/catalogue/read_rights.h"
#include "storage/verbs/client_session.h"
#include "storage/verbs/verb_families.h"
#include "storage/verbs/wanted_events.h"
#include "wire/all_verbs.h"
#include "wire/line_owner.h"

namespace zar {
namespace {

// What the owner has set. A backup of this machine leaves the server's own directory out: it
// would grow with each run.
std::vector<ServerOption> optionsFor(const ClientSession& session) {
    std::vector<ServerOption> options = session.settings->options;
    const bool here = !session.line.inProcess() && session.line.partnerAddress() == session.line.ownAddress();
    if (here)
        options.push_back(
            {OptionId::inclExcl, true, u"EXCLUDE.DIR \"" + mxQuotePath(session.store.directory()) + u'"'});
    return options;
}

// What a client learns again when it goes on as another node.
verb::ProxyNodeOpResp& answerOfSignOn(ClientSession& session, verb::ProxyNodeOpResp& answer) {
    using namespace serverSetting;
    answer.nodeName = std::u16string_view(session.nodeName);
    answer.platform = std::u16string_view(session.signedOnAs.client.platform);
    answer.compression = answer.encryption = asClientWants;
    answer.archDel = session.settings->archiveDelete ? yes : no;
    answer.backDel = session.settings->backupDelete ? yes : no;
    answer.disasterBackDel = answer.autofsrename = no;
    answer.txnGroupLimit = session.settings->txnGroupLimit;
    answer.subfileBackup = 2;  // as clients want
    answer.maxNumMP = 999;
    return answer;
}

Rc ping(ClientSession& session, const ReceivedVerb&) {
    return sendNow(session.line, verb::Ping());
}

Rc time(ClientSession& session, const ReceivedVerb&) {
    verb::TimeQryResp answer;
    answer.serverDate = answer.gmtDate = dateGetCurrentUtc();
    return sendNow(session.line, answer);
}

// What clients tell of their work: the log gets only what the server asks for.
Rc noteEvent(ClientSession& session, const ReceivedVerb& verb) {
    verb::EventLog event;
    if (verb.read(event).failed() || !isWantedEvent(event.eventNum)) return {};
    constexpr std::size_t longest = 500;
    const std::string text = withoutControls(toUtf8(event.msgText.text({}).substr(0, longest)));
    session.log(formatText(u"Node '%s': %s\n", session.nodeName, text));
    return {};
}

Rc options(ClientSession& session, const ReceivedVerb&) {
    const std::vector<ServerOption> options = optionsFor(session);
    if (options.empty()) return session.endQuestion(abortReason::noMatch);
    std::vector<std::uint8_t> items;
    for (const ServerOption& option : options) {
        std::vector<std::uint8_t> room(longestField);
        ByteWriter item(room);
        if (optPutSenItem(item, option))
            items.insert(items.end(), item.written().begin(), item.written().end());
    }
    const Rc rc = sendItems(items, [&](ByteView piece) {
        verb::OptQryResp answer;
        answer.optData = piece;
        return send(session.line, answer);
    });
    return rc.ok() ? session.endQuestion(0) : rc;
}

Rc policySet(ClientSession& session, const auto& question) {
    // Whoever may read another node's objects sees their classes.
    if (!session.asker().isOwnNode(question.node)) {
        CataloguePool::Lease catalogue;
        Rc rc = session.store.catalogues.borrow(catalogue);
        if (rc.ok()) rc = ReadRights().find(session.asker(), *catalogue, question.node);
        if (rc.failed()) return session.endQuestion(abortReason::noMatch);
    }
    const Rc rc = sendItems(psqWritePolicyData(session.settings->policy), [&](ByteView piece) {
        verb::PSQryResp answer;
        answer.psData = piece;
        return send(session.line, answer);
    });
    return rc.ok() ? session.endQuestion(0) : rc;
}

Rc proxyBegin(ClientSession& session, const verb::ProxyNodeBegin& question) {
    constexpr std::uint16_t notAllowed = 1;
    verb::ProxyNodeOpResp answer;
    answer.opType = 1;
    if (session.actFor(question.targetNode.text(session.line.textRules())).failed()) answer.opRc = notAllowed;
    return sendNow(session.line, answerOfSignOn(session, answer));
}

Rc proxyEnd(ClientSession& session, const ReceivedVerb&) {
    verb::ProxyNodeOpResp answer;
    answer.opType = 2;
    if (const Rc rc = session.actFor({}); rc.failed()) return rc;
    return sendNow(session.line, answerOfSignOn(session, answer));
}

Rc claimLine(ClientSession& session, const std::u16string& mark) {
    if (session.place()) session.place()->claimLine(toUtf8(mark));
    return session.endQuestion(0);
}

Rc ownersOfLine(ClientSession& session, const std::u16string& mark) {
    std::vector<std::u16string> names;
    if (CataloguePool::Lease catalogue; session.store.catalogues.borrow(catalogue).ok())
        for (const std::int64_t id : session.store.sessions.ownersOfLine(toUtf8(mark)))
            if (StoredNode node; catalogue->findNode(id, node).ok()) names.push_back(toUtf16(node.name));
    for (const std::u16string& name : names) {
        verb::ProxyNodeQryResp answer;
        answer.authTargetNode = name;
        if (const Rc rc = send(session.line, answer); rc.failed()) return rc;
    }
    return session.endQuestion(names.empty() ? abortReason::noMatch : std::uint16_t{0});
}

// Who may act for a node is told to that node and to those.
Rc agentsOf(ClientSession& session, const verb::ProxyNodeQry& question) {
    const std::u16string target = question.targetNode.text(session.line.textRules());
    if (question.qryType == lineOwner::isMine) return claimLine(session, target);
    if (question.qryType == lineOwner::isWhose) return ownersOfLine(session, target);
    StoredNode node;
    std::vector<ActingNode> all;
    {
        CataloguePool::Lease catalogue;
        if (session.store.catalogues.borrow(catalogue).failed() ||
            catalogue->findNode(toUtf8(target), node).failed() || actingNodes(*catalogue, all).failed())
            return session.endQuestion(abortReason::noMatch);
    }
    const bool mayKnow = node.id == session.agent || std::ranges::any_of(all, [&](const ActingNode& one) {
                             return one.target == node.id && one.agent == session.agent;
                         });
    bool any = false;
    for (const ActingNode& one : all) {
        if (!mayKnow || one.target != node.id) continue;
        const std::u16string agent = toUtf16(one.agentName);
        verb::ProxyNodeQryResp answer;
        answer.authTargetNode = target;
        answer.peerTargetNode = agent;
        if (const Rc rc = send(session.line, answer); rc.failed()) return rc;
        any = true;
    }
    return session.endQuestion(any ? std::uint16_t{0} : abortReason::noMatch);
}

Rc administrator(ClientSession& session, const ReceivedVerb&) {
    verb::SignOnAsAdminResp answer;
    answer.resultCode = signOnResult::refused;
    return sendNow(session.line, answer);
}

// For questions about what this server never has.
Rc nothingFound(ClientSession& session, const ReceivedVerb&) {
    return session.endQuestion(abortReason::noMatch);
}

constexpr AnswerRow answers[] = {
    {verb::Ping::code, When::always, ping},
    {verb::TimeQry::code, When::always, time},
    {verb::EventLog::code, When::always, noteEvent},
    answerBy<proxyBegin>(When::always),
    {verb::ProxyNodeEnd::code, When::always, proxyEnd},
    {verb::SignOnAsAdmin::code, When::always, administrator},
    {verb::OptQry::code, When::inTransaction, options},
    answerBy<policySet<verb::PSQry>>(When::inTransaction),
    answerBy<policySet<verb::PSQryEnhanced>>(When::inTransaction),
    answerBy<agentsOf>(When::always),
    {verb::QryNodes::code, When::always, nothingFound},
    {verb::ObjectSetQuery::code, When::inTransaction, nothingFound},
    {verb::FSObjectSetQry::code, When::inTransaction, nothingFound},
};

}  // namespace

extern const VerbFamily serverVerbs{answers};

}  // namespace zar
