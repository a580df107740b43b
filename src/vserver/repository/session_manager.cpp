// One client of the repository: a small server that knows what was backed up, and when, but keeps no
// data. Questions are answered at once; what a transaction changes is done when the client commits
// it, and not at all when it does not.
#include <algorithm>
#include <iterator>

#include "base/codes.h"
#include "base/files/log_file.h"
#include "base/messages/messages.h"
#include "base/text/dates.h"
#include "base/text/format.h"
#include "base/trace/trace.h"
#include "session/session.h"
#include "session/session_functions.h"
#include "session/sign_on/password_cipher.h"
#include "session/sign_on/password_utilities.h"
#include "vserver/answers.h"
#include "vserver/lan_free_codec.h"
#include "vserver/object_set_codec.h"
#include "vserver/repository/commands.h"
#include "vserver/repository/policy_enforcer.h"
#include "vserver/repository/transaction_changes.h"
#include "vserver/server_sign_on.h"
#include "vserver/sign_on_codec.h"
#include "wire/all_verbs.h"

namespace zar {
namespace {

constexpr std::uint8_t unavailable = 16;

std::uint16_t reasonOf(Rc rc) {
    constexpr std::int32_t mostReason = 502;
    if (rc == rc::timedOut) return abortReason::busy;     // another run has the databases
    if (rc == rc::dbCorrupt) return abortReason::system;  // which has been told
    return rc.number() > 0 && rc.number() <= mostReason ? static_cast<std::uint8_t>(rc.number())
                                                        : abortReason::system;
}

std::u16string patternOf(std::u16string text) {
    return text.empty() ? std::u16string(1, matchManyCode) : text;
}

// By the numbers that clients have for its class and group; 0 is any. What is bound to one that is gone is
// meant, too.
bool isBoundTo(const std::vector<PolicyEntry>& policy, const LqObject& object, std::uint32_t mgmtClass,
               std::uint32_t copyGroup) {
    const auto matches = [&](LqEntry kind, std::uint32_t PolicyValues::*number, std::uint32_t wanted) {
        bool any = false;
        for (const PolicyEntry& entry : policy) {
            const bool isIts = entry.kind == kind && entry.names.domain == object.domain.text &&
                               entry.names.mgmtClass == object.mgmtClass.text &&
                               (kind == LqEntry::mgmtClass || entry.names.copyGroup == object.copyGroup.text);
            if (isIts && entry.values.*number == wanted) return true;
            any |= isIts;
        }
        return wanted == 0 || !any;
    };
    return matches(LqEntry::mgmtClass, &PolicyValues::classNumber, mgmtClass) &&
           matches(LqEntry::copyGroup, &PolicyValues::groupNumber, copyGroup);
}

// About what the repository never has: archives, interrupted restores, rights of others. Nothing is found.
constexpr std::uint32_t ofOthers[] = {
    verb::RestoreQry::code,     verb::ArchQry::code,       verb::ArchDescQry::code,    verb::AuthQry::code,
    verb::ObjectSetQuery::code, verb::ObjectDescQry::code, verb::FSObjectSetQry::code, verb::QryNodes::code};

class QzcLQVirtualServerSessionManager final : private SignOnPolicy {
public:
    QzcLQVirtualServerSessionManager(vsLqContext& context, QzcVirtualServerSession& session)
        : context_(context), session_(session) {}
    ~QzcLQVirtualServerSessionManager() override {
        if (hasUncommitted_) (void)context_.endPolicyChanges(false);
    }

    Rc smExecuteSession() {
        if (const Rc rc = signOnClient(session_.line(), *this, session_.signedOn); rc.failed()) return rc;
        ReceivedVerb verb;
        while (true) {
            if (const Rc rc = session_.receiveVerb(verb); rc.failed()) return rc;
            if (verb.is<verb::SignOff>() || verb.is<verb::SignOffEnhanced>()) return {};
            if (const Rc rc = answer(verb); rc.failed()) return rc;
        }
    }

private:
    TextRules rules() const { return session_.textRules().with(Unicode::byMarker); }

    // --- Sign-on ---

    void identify(verb::IdentifyResp& identity) override {
        fillIn(identity);
        identity.funcMap.bytes = lqDbControlRecord().functions;
        identity.funcMap.set(verb::saltedKeys, false);  // of its server
        // Restores without a question: there is no data.
        identity.funcMap.set(ServerFunction::version4_2, false);
    }

    void admit(const ClientFacts& client, verb::SignOnResp& answer, verb::SignOnEResp& enhanced) override {
        const bool isOpen = vsLqContext::isNodeName(upperNode(client.node)) &&
                            context_.withPolicy([](lqDbNodeProxyDatabase&) { return rc::success; }).ok();
        fillIn(answer);
        fillIn(enhanced);
        answer.resultCode = enhanced.resultCode = isOpen ? signOnResult::accepted : unavailable;
        answer.authentication = 1;
        answer.txnGroupLimit = 4096;
    }

    // The secret of this machine that its own programs sign on with.
    Secret passwordKey(const ClientFacts&, std::uint8_t cipherType) override {
        Secret password, key;
        Rc rc;
        const std::unique_ptr<Crypto> crypto = new_Crypto(cipherType, rc);
        if (!crypto || localServerPassword(password).failed()) return {};
        return zar::passwordKey(*crypto, password, CS_ASCII, KeyType::authentication, key).ok() ? key
                                                                                                : Secret();
    }

    dsDate signedOn(const ClientFacts& client) override {
        dsDate lastAccess;
        const std::u16string name = upperNode(client.node);
        const Rc rc = context_.withPolicy([&](lqDbNodeProxyDatabase& policy) -> Rc {
            LqNode node;
            const Rc found = policy.findNode(name, node);
            if (found.failed() && found != rc::notFound) return found;
            lastAccess = node.lastAccess;
            node.lastAccess = dateGetCurrent();
            node.platform.text = client.platform.substr(0, 47);
            if (const Rc saved = policy.saveNode(name, node); saved.failed()) return saved;
            return found.ok() ? rc::success : policy.addProxyRulesFor(name);
        });
        if (rc.failed())
            (void)errorLogWrite(formatText(u"The node '%s' can't be registered, rc = %d.\n", name, rc));
        session_.signedOn.client.node = name;
        session_.commandsEnciphered = true;
        return lastAccess;
    }

    // --- The conversation ---

    Rc answer(const ReceivedVerb& verb) {
        switch (verb.code()) {
            case verb::Ping::code:
                return sendNow(session_, verb::Ping());
            case verb::TimeQry::code: {
                verb::TimeQryResp time;
                time.serverDate = dateGetCurrent();
                time.gmtDate = dateGetCurrentUtc();
                return sendNow(session_, time);
            }
            case verb::EventLog::code:
                return {};  // the client has told its user
            case verb::BeginTxn::code:
            case verb::BeginTxnEnhanced::code:
                txn_ = {};
                txn_.open = true;
                return {};
            case verb::ProxyNodeBegin::code:
                return beginProxy(verb);
            case verb::AdmCmd::code:
                return administer(verb);
            case verb::Confirm::code: {
                verb::ConfirmResp answer;
                answer.resp = txn_.failure.result().ok() ? ConfirmAnswer::yes : ConfirmAnswer::no;
                return sendNow(session_, answer);
            }
            case verb::Data::code:
            case verb::ExtData::code:
            case verb::VerUpd::code:
                return {};  // nobody keeps it
            default:
                break;
        }
        if (!txn_.open) return refuseVerb(session_, verb, verb::BeginTxn::code);
        switch (verb.code()) {
            case verb::EndTxn::code:
            case verb::EndTxnEnhanced::code:
                return endTransaction(verb);
            case verb::StreamMarker::code:
            case verb::EndDataStream::code:
                return {};  // likewise
            case verb::OptQry::code:
                return endQuestion({});
            case verb::SignOnAsAdmin::code: {  // who knows this machine's secret may do everything here
                verb::SignOnAsAdminResp answer;
                answer.authority = 3;
                answer.authentication = 1;
                if (const Rc rc = sendNow(session_, answer); rc.failed()) return rc;
                const Rc proven = proveClient(session_.line(), *this, session_.signedOn);
                return isCommFailure(proven) ? proven : endQuestion({});
            }
            case verb::PSQry::code:
                return tellPolicy<verb::PSQry>(verb);
            case verb::PSQryEnhanced::code:
                return tellPolicy<verb::PSQryEnhanced>(verb);
            case verb::FSQry::code:
                return tellFileSpaces(verb);
            case verb::BackQry::code:
                return tellObjects<verb::BackQry>(verb);
            case verb::BackQryEnhanced3::code:
                return tellObjects<verb::BackQryEnhanced3>(verb);
            case verb::BackQryGroups::code:
                return tellObjects<verb::BackQryGroups>(verb);
            case verb::BackActiveQry::code:
                return tellObjects<verb::BackActiveQry>(verb);
            case verb::ObjRtrv::code:
            case verb::ObjRtrvEnhanced::code:
                if (!std::exchange(toldNoData_, true)) nlPrintf(26456);
                return endQuestion(Rc(abortReason::notServed));
            case verb::PITReconQry::code:
                return endQuestion(Rc(abortReason::notServed));
            case verb::ProxyNodeQry::code:
                return tellProxies(verb);
            case verb::RegisterCad::code:
                return registerAcceptor(verb);
            default:
                if (std::ranges::find(ofOthers, verb.code()) != std::end(ofOthers))
                    return endQuestion(Rc(abortReason::noMatch));
                return collectChange(context_, session_, verb, txn_)
                           ? rc::success
                           : refuseVerb(session_, verb, verb::EndTxn::code);
        }
    }

    Rc endQuestion(Rc result) {
        txn_ = {};
        if (isCommFailure(result)) return result;
        verb::EndTxn end;
        end.vote = result.ok() ? Vote::commit : Vote::abort;
        end.abortReasonCode = result.ok() ? std::uint8_t{0} : static_cast<std::uint8_t>(reasonOf(result));
        return sendNow(session_, end);
    }

    Rc endTransaction(const ReceivedVerb& verb) {
        std::uint64_t leader = 0;
        if (verb::EndTxn end; verb.read(end).ok())
            return endQuestion(commit(end.vote, end.abortReasonCode, leader));
        verb::EndTxnEnhanced end, answer;
        if (const Rc rc = verb.read(end); rc.failed()) return rc;
        const Rc result = commit(end.vote, end.abortReasonCode, leader);
        txn_ = {};
        answer.version = 0;
        answer.vote = result.ok() ? Vote::commit : Vote::abort;
        answer.abortReasonCode = result.ok() ? std::uint16_t{0} : reasonOf(result);
        answer.deferredVote = leader != 0;
        answer.grpLeader = leader;
        return sendNow(session_, answer);
    }

    Rc commit(Vote vote, std::uint16_t clientReason, std::uint64_t& leader) {
        if (vote == Vote::abort) return Rc(clientReason != 0 ? clientReason : abortReason::byClient);
        if (txn_.failure.result().failed() || txn_.changes.empty()) return txn_.failure.result();
        vsLqContext::Policy policy;
        if (const Rc rc = context_.policy(policy); rc.failed()) return rc;
        const Rc rc = context_.withNode(nodeOf(txn_.node), [&](vsLqContext::Node& node) -> Rc {
            const Rc changed = node.change([&]() -> Rc {
                for (const auto& change : txn_.changes)
                    if (const Rc done = change(node); done.failed()) return done;
                return {};
            });
            if (changed.failed()) return changed;
            const Rc thinned = QzcPolicyEnforcer(node.objects, *policy).EnforcePolicy(txn_.stored);
            if (thinned.failed()) ZAR_TRACE(TR_SESSION, "EnforcePolicy failed, rc = %d\n", thinned);
            return {};
        });
        if (rc.ok() && txn_.groupAction == GroupAction::begin) leader = txn_.leader;
        if (rc.failed())
            (void)errorLogWrite(formatText(u"Virtual Server failed to end a transaction, rc = %d\n", rc));
        return rc;
    }

    // --- Policy and nodes ---

    // Verbs may name another node than the session's. All that sign on here know the machine's secret.
    std::u16string nodeOf(std::u16string_view named) const {
        return named.empty() ? session_.node() : upperNode(named);
    }
    // Nobody's databases are made by a question.
    bool isKnown(const std::u16string& node) {
        LqNode facts;
        return node == session_.node() ||
               context_
                   .withPolicy([&](lqDbNodeProxyDatabase& policy) { return policy.findNode(node, facts); })
                   .ok();
    }

    // Of the domain that the named node belongs to.
    template <class Verb>
    Rc tellPolicy(const ReceivedVerb& verb) {
        Verb question;
        if (const Rc rc = verb.read(question); rc.failed()) return rc;
        const std::u16string name = nodeOf(question.node.text(rules()));
        PolicySet set;
        const Rc rc = context_.withPolicy([&](lqDbNodeProxyDatabase& policy) {
            LqNode node;
            const Rc found = policy.findNode(name, node);
            return found.ok() ? policy.policySetOf(node.domain.text, set) : found;
        });
        if (rc.failed()) return endQuestion(rc);
        return endQuestion(sendItems(psqWritePolicyData(set), [&](ByteView piece) {
            verb::PSQryResp answer;
            answer.psData = piece;
            return zar::send(session_, answer);
        }));
    }

    Rc beginProxy(const ReceivedVerb& verb) {
        constexpr std::uint16_t refused = 16;
        Parsed<verb::ProxyNodeBegin> request;
        if (const Rc rc = vscuGetProxyNodeBegin(session_, verb, request); rc.failed()) return rc;
        const std::u16string target = upperNode(request.text(request->targetNode)),
                             platform = request.text(request->platform);
        LqNode node;
        const Rc rc = !session_.proxyNode.empty()
                          ? rc::accessDenied
                          : context_.withPolicy([&](lqDbNodeProxyDatabase& policy) {
                                const Rc may = policy.mayActFor(session_.node(), target);
                                return may.ok() ? policy.findNode(target, node) : may;
                            });
        if (rc.ok()) session_.proxyNode = target;
        verb::ProxyNodeOpResp answer;
        answer.opType = 1;
        answer.opRc = rc.ok() ? std::uint16_t{0} : refused;
        answer.nodeName = target;
        answer.platform = platform;
        answer.txnGroupLimit = 40;
        answer.compression = node.options[1];
        answer.encryption = node.options[2];
        answer.archDel = node.options[3];
        answer.backDel = node.options[4];
        answer.disasterBackDel = node.options[5];
        answer.serverAffinityID = request->serverAffinityID;
        return sendNow(session_, answer);
    }

    Rc tellProxies(const ReceivedVerb& verb) {
        Parsed<verb::ProxyNodeQry> question;
        if (const Rc rc = vscuGetProxyNodeQry(session_, verb, question); rc.failed()) return rc;
        const std::u16string agent = upperNode(question.text(question->targetNode));
        std::vector<std::pair<std::u16string, LqNode>> targets;
        Rc rc = context_.withPolicy([&](lqDbNodeProxyDatabase& policy) -> Rc {
            std::vector<lqDbNodeProxyDatabase::ProxyRule> rules;
            if (const Rc listed = policy.listProxyRules(rules); listed.failed()) return listed;
            for (const auto& [target, its] : rules) {
                LqNode node;
                if (its != agent) continue;
                if (const Rc found = policy.findNode(target, node); found.failed()) return found;
                targets.emplace_back(target, std::move(node));
            }
            return {};
        });
        for (auto target = targets.begin(); rc.ok() && target != targets.end(); ++target) {
            verb::ProxyNodeQryResp answer;
            answer.authTargetNode = agent;
            answer.peerTargetNode = target->first;
            answer.hlAddress = target->second.address.text;
            answer.llAddress = target->second.port.text;
            rc = zar::send(session_, answer);
        }
        return endQuestion(rc);
    }

    Rc registerAcceptor(const ReceivedVerb& verb) {
        Parsed<verb::RegisterCad> request;
        if (const Rc rc = vscuGetRegisterCad(session_, verb, request); rc.failed()) return rc;
        const std::u16string address = request.text(request->hlAddress),
                             port = request.text(request->llAddress);
        const Rc rc = context_.withPolicy([&](lqDbNodeProxyDatabase& policy) {
            LqNode node;
            if (const Rc found = policy.findNode(session_.node(), node); found.failed()) return found;
            node.address.text = address.empty() ? u"localhost" : address;
            node.port.text = port;
            return policy.saveNode(session_.node(), node);
        });
        verb::RegisterCadResp answer;
        answer.opRC = static_cast<std::uint32_t>(rc.number());
        if (const Rc sent = zar::send(session_, answer); sent.failed()) return sent;
        return endQuestion({});
    }

    Rc administer(const ReceivedVerb& verb) {
        Parsed<verb::AdmCmd> request;
        Secret command;
        if (const Rc rc = vscuGetAdmCmd(session_, verb, request, command); rc.failed()) return rc;
        Rc sent;
        const bool commits = request->impliedCommit != 0;
        if (!commits) context_.beginPolicyChanges();
        hasUncommitted_ |= !commits;
        const std::uint16_t result = ProcessAdminCommand(context_, command, [&](std::u16string_view text) {
            if (sent.ok()) sent = vscuSendAdmCmdResp(session_, text);
        });
        if (sent.ok()) sent = vscuSendAdmCmdResp(session_, result);
        return sent.ok() ? session_.flushVerbs() : sent;
    }

    // --- File spaces and objects ---

    Rc tellFileSpaces(const ReceivedVerb& verb) {
        Parsed<verb::FSQry> question;
        if (const Rc rc = question.read(verb, rules()); rc.failed()) return rc;
        const std::u16string asked = nodeOf(question.text(question->node)),
                             name = question.text(question->fsName);
        if (!isKnown(asked)) return endQuestion(Rc(abortReason::noMatch));
        std::vector<LqFileSpace> all;
        Rc rc = context_.withNode(asked, [&](vsLqContext::Node& node) { return node.fileSpaces.list(all); });
        bool any = false;
        for (const LqFileSpace& fileSpace : all) {
            if (rc.failed()) break;
            if (name != u"*" && !name.empty() && name != fileSpace.name) continue;
            const lqDbFSInfo& info = fileSpace.info;
            verb::FSQryRespEnhanced2 answer;
            answer.fsName = fileSpace.name;
            answer.fsID = info.fsid;
            answer.fsType = info.type.text;
            answer.fsInfo = info.infoBytes();
            answer.dirDelimiter = static_cast<char>(info.dirDelimiter);
            answer.codePage = info.codePage;
            answer.backStartDate = info.backupStart;
            answer.backCompleteDate = answer.lastBackOpDate = info.backupComplete;
            answer.occupancy = info.occupancy;
            answer.capacity = info.capacity;
            answer.maxPathLength = info.maxPathLength;
            answer.objectCount = info.objectCount;
            rc = zar::send(session_, answer, info.isUnicode() ? Unicode::yes : Unicode::no);
            any = true;
        }
        return endQuestion(rc.ok() && !any ? Rc(abortReason::noMatch) : rc);
    }

    template <class Verb>
    Rc tellObjects(const ReceivedVerb& verb) {
        Verb question;
        if (const Rc rc = verb.read(question); rc.failed()) return rc;
        lqDbObjQueryCriteria criteria;
        criteria.type = question.objType;
        criteria.state = ObjState::active;
        std::u16string node;
        std::uint32_t mgmtClass = 0, copyGroup = 0;
        if constexpr (requires { question.node; }) node = question.node.text(rules());
        if constexpr (requires { question.objState; }) criteria.state = question.objState;
        if constexpr (requires { question.hl; }) criteria.hl = patternOf(question.hl.text(rules()));
        if constexpr (requires { question.ll; }) criteria.ll = patternOf(question.ll.text(rules()));
        if constexpr (requires { question.grpLeader; }) {
            criteria.group = question.grpLeader;
            criteria.groupType = question.groupType;
        }
        if constexpr (requires { question.pitRestDate; })
            if (question.pitRestDate.year() != neverDate.year()) criteria.moment = question.pitRestDate;
        if constexpr (requires { question.mgmtClass; }) {
            mgmtClass = question.mgmtClass;
            copyGroup = question.copyGroup;
        }
        return tellObjects(nodeOf(node), question.fsID, std::move(criteria), mgmtClass, copyGroup);
    }

    // In pieces, so that nobody else waits while this client reads.
    Rc tellObjects(const std::u16string& asked, std::uint32_t fsID, lqDbObjQueryCriteria criteria,
                   std::uint32_t mgmtClass, std::uint32_t copyGroup) {
        vsLqContext::Policy policy;
        if (const Rc rc = context_.policy(policy); rc.failed()) return endQuestion(rc);
        if (!isKnown(asked)) return endQuestion(Rc(abortReason::noMatch));
        if (mgmtClass != 0 || copyGroup != 0)
            criteria.isBoundSo = [=](const LqObject& object) {
                return isBoundTo(*policy, object, mgmtClass, copyGroup);
            };
        std::u16string goOn;
        std::vector<LqVersion> versions;
        lqDbFSInfo fileSpace;
        bool any = false;
        Rc rc;
        while (rc.ok()) {
            rc = context_.withNode(asked, [&](vsLqContext::Node& node) -> Rc {
                if (!std::exchange(node.isThinned, true)) {
                    std::vector<LqFileSpace> all;
                    Rc thinned = node.fileSpaces.list(all);
                    if (thinned.ok())
                        thinned = QzcPolicyEnforcer(node.objects, *policy).PerformDataStoreExpiration(all);
                    node.isThinned = thinned.ok();
                }
                if (const Rc named = node.fileSpaces.nameOf(fsID, criteria.fs); named.failed()) return named;
                if (const Rc found = node.fileSpaces.find(criteria.fs, fileSpace); found.failed())
                    return found;
                return node.objects.query(criteria, goOn, versions);
            });
            const bool isLast = rc == rc::finished;
            if (isLast) rc = {};
            for (auto version = versions.begin(); rc.ok() && version != versions.end(); ++version)
                rc = send(*version, fileSpace, *policy);
            any |= !versions.empty();
            if (isLast) break;
        }
        if (rc == rc::notFound || (rc.ok() && !any)) rc = Rc(abortReason::noMatch);
        return endQuestion(rc);
    }

    Rc send(const LqVersion& version, const lqDbFSInfo& fileSpace, const std::vector<PolicyEntry>& policy) {
        const LqObject& object = version.object;
        verb::BackQryRespEnhanced3 answer;
        answer.fsID = fileSpace.fsid;
        answer.objType = object.type;
        answer.hl = version.name.hl;
        answer.ll = version.name.ll;
        answer.owner = object.owner.text;
        answer.versId = object.id;
        answer.objState = object.state;
        answer.insDate = object.inserted;
        answer.expDate = object.expired;
        answer.objInfo = object.infoBytes();
        answer.groupType = object.groupType;
        answer.groupObjId = object.groupId;
        answer.isGroupLeader = object.leads;
        for (const PolicyEntry& entry : policy) {
            if (entry.names.domain != object.domain.text || entry.names.mgmtClass != object.mgmtClass.text)
                continue;
            if (entry.kind == LqEntry::mgmtClass) answer.mgmtClass = entry.values.classNumber;
            if (entry.kind == LqEntry::copyGroup && entry.names.copyGroup == object.copyGroup.text)
                answer.copyGroup = entry.values.groupNumber;
        }
        const GroupMember peer[] = {{groupType::peer, object.groupId}};
        if (object.groupId != 0 && object.type == ObjType::file)
            answer.groupInfo = GroupMembers(std::span(peer));
        return zar::send(session_, answer, fileSpace.isUnicode() ? Unicode::yes : Unicode::no);
    }

    vsLqContext& context_;
    QzcVirtualServerSession& session_;
    LqTransaction txn_;
    bool toldNoData_ = false, hasUncommitted_ = false;
};

}  // namespace

void vsLqSessionHandler(vsLqContext& context, QzcVirtualServerSession& session) {
    context.sessionBegins();
    const Rc rc = QzcLQVirtualServerSessionManager(context, session).smExecuteSession();
    context.sessionEnds();
    ZAR_TRACE(TR_SESSION, "Repository session ends, rc = %d\n", rc);
}

}  // namespace zar
