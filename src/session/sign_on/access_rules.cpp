#include "session/sign_on/access_rules.h"

#include "base/codes.h"
#include "base/text/strings.h"
#include "session/conversation/transaction.h"
#include "session/session.h"
#include "session/session_functions.h"
#include "settings/client_options.h"
#include "system/codes.h"
#include "wire/access_verbs.h"

namespace zar {
namespace {

constexpr std::size_t longestName = 64, longestPath = 8193;
constexpr std::uint8_t unicodeFileSpace = 1;

std::uint32_t applTypeOf(const SessionObject& session) {
    return static_cast<std::uint32_t>(session.options()->appType);
}

// The names of a rule as the server wants them; the verb points to them.
struct RuleNames {
    RuleNames(const SessionObject& session, const AccessRule& rule)
        : node(rule.node), hl(rule.objects.hl), ll(rule.objects.ll), llSent(ll) {
        const FileSpaceFacts& space = *rule.objects.space;
        StrUprAscii(node);
        for (std::u16string* name : {&hl, &ll})
            cuUpperNameForServer(*name, applTypeOf(session), space.bIsFSCaseSensitive);
        InsertSlashHack(hl, llSent, space.dirDelimiter, applTypeOf(session));
    }

    void fill(auto& verb, const AccessRule& rule) const {
        verb.repository = rule.repository;
        verb.node = node;
        verb.owner = rule.owner;
        verb.fsId = rule.objects.fsID;
        verb.hl = hl;
        verb.ll = llSent;
    }

    std::u16string node, hl, ll;
    std::u16string_view llSent;
};

Rc cuAuthDef(SessionObject& session, const AccessRule& rule) {
    const RuleNames names(session, rule);
    verb::AuthDef define;
    names.fill(define, rule);
    return sendInTransaction(session, define);
}

Rc take(const SessionObject& session, const auto& verb, Unicode unicode, AccessRule& rule) {
    const TextRules rules = session.textRules();
    std::u16string hl, ll;
    FirstFailure failure;
    failure.note(verb.node.read(rule.node, rules, longestName));
    failure.note(verb.owner.read(rule.owner, rules, longestName));
    failure.note(verb.hl.read(hl, rules.with(unicode), longestPath));
    failure.note(verb.ll.read(ll, rules.with(unicode), longestPath));
    if (failure.result().failed()) return failure.result();
    for (std::u16string* name : {&rule.node, &rule.owner, &hl, &ll}) cuDecodeWildcardsW(*name);
    ExtractSlashHack(hl, ll, rule.objects.space->dirDelimiter, applTypeOf(session));
    rule.number = verb.ruleNum;
    rule.repository = verb.repository;
    rule.objects.fsID = verb.fsId;
    rule.objects.hl = hl;
    rule.objects.ll = ll;
    return {};
}

}  // namespace

Rc cuAuthDefEnh(SessionObject& session, const AccessRule& rule) {
    if (rule.node.size() > longestName || rule.owner.size() > longestName) return rc::unexpected;
    if (!sessIsUnicodeEnabled(session)) return cuAuthDef(session, rule);
    const bool unicode = rule.objects.space->fsCSType == unicodeFileSpace;
    const RuleNames names(session, rule);
    verb::AuthDefEnhanced define;
    names.fill(define, rule);
    define.codePage = unicode ? unicodeCodePage : 0;
    if (Rc rc = sendInTransaction(session, define, unicode ? Unicode::yes : Unicode::no); rc.failed())
        return rc;
    // A rule for every file space must also reach those that are not Unicode.
    return rule.objects.fsID == 0 ? cuAuthDef(session, rule) : rc::success;
}

Rc cuAuthDel(SessionObject& session, std::uint32_t number) {
    verb::AuthDel rule;
    rule.ruleNum = number;
    return sendInTransaction(session, rule);
}

Rc cuAuthQry(SessionObject& session) {
    if (Rc rc = cuBeginTxn(session); rc.failed()) return rc;
    return send(session, verb::AuthQry());
}

Rc cuGetAuthQryResp(SessionObject& session, AnswerLoop& answers, AccessRule& rule) {
    if (Rc rc = answers.next(); rc.failed()) return rc;
    if (verb::AuthQryResp plain; answers.verb().read(plain).ok())
        return take(session, plain, Unicode::no, rule);
    verb::AuthQryRespEnhanced enhanced;
    if (answers.verb().read(enhanced).failed()) return answers.refuse(verb::AuthQryResp::code);
    return take(session, enhanced, enhanced.codePage == unicodeCodePage ? Unicode::yes : Unicode::no, rule);
}

}  // namespace zar
