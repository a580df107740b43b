/*
 * Carries one client's conversation from sign-on to its end. serve() hands this object to
 * signOnClient as its SignOnPolicy, and the overrides look the node up and leave node, record_,
 * keys_ and isNew_ behind. A client from outside this process then takes a place among the open
 * sessions. After that it either follows the server's messages in tellAll() or has its verbs
 * served in answerAll(), where a verb is answered at once by its handler or recorded in changes_
 * until the commit. node says whose objects are meant and agent who has signed on; actFor() moves
 * the first and leaves the second.
 */
#include "storage/verbs/client_session.h"

#include <algorithm>
#include <chrono>
#include <random>

#include "base/codes.h"
#include "base/files/log_file.h"
#include "base/text/display_names.h"
#include "base/text/format.h"
#include "base/text/shown_lines.h"
#include "base/text/words.h"
#include "base/threads/threads.h"
#include "base/trace/trace.h"
#include "localdb/codes.h"
#include "options/codes.h"
#include "options/node_name.h"
#include "platform/text/text.h"
#include "platform/time.h"
#include "session/codes.h"
#include "session/conversation/refusals.h"
#include "session/sign_on/guessing.h"
#include "session/sign_on/salted_key.h"
#include "storage/catalogue/groups_in_use.h"
#include "storage/catalogue/new_nodes.h"
#include "storage/catalogue/node_keys.h"
#include "storage/catalogue/proxy_rights.h"
#include "storage/containers/part_reader.h"
#include "storage/disk_failures.h"
#include "storage/processor_share.h"
#include "storage/verbs/wanted_events.h"
#include "wire/all_verbs.h"
#include "wire/catalogue.h"
#include "wire/verb_dates.h"

namespace zar {
namespace {

// The result of a sign-on that clients show as rc::dbDownlevel: the older ones, too, tell people then that
// they have to be updated.
constexpr std::uint8_t refusedWithResult31 = rc::dbDownlevel.number() - 50;
// Reckoned like the one above: the result on the wire is the number of the rc less 50.
constexpr std::uint8_t userIdRefused = rc::userIdRejected.number() - 50;
constexpr std::uint8_t cantLookUp = 12;  // clients say so, and not that somebody is locked out

// They only follow what the server says.
constexpr bool isFollower(std::uint8_t type) {
    return type == sessionType::adminConsole || type == sessionType::adminMount;
}

// "2 x Intel Xeon, 8 cores, KVM, 52:54:00:12:34:56", of what the client knows.
std::u16string hardwareOf(const ClientFacts& client) {
    std::u16string text;
    const auto add = [&](std::u16string_view between, std::u16string_view part) {
        // The separator goes in only when something stands before it, so missing facts leave no
        // stray commas. Without a processor count the text begins with the vendor and not with a
        // space.
        if (!part.empty()) (text += text.empty() ? u"" : between) += part;
    };
    if (client.processorCount != 0) text = formatText(u"%d x", client.processorCount);
    for (const std::u16string& name : {client.processorVendor, client.processorBrand, client.processorModel})
        add(u" ", name);
    if (!client.processorType.empty()) add(u", ", client.processorType + u" cores");
    add(u", ", client.hypervisor);
    add(u", ", client.macAddress);
    constexpr std::size_t longest = 200;
    return text.substr(0, longest);
}

bool signsOff(const ReceivedVerb& verb) {
    return verb.is<verb::SignOff>() || verb.is<verb::SignOffEnhanced>();
}

}  // namespace

// The settings are taken once, so one session keeps the same values to its end even if others come
// into force. What must follow later changes, such as proxy rights, asks settingsInForce_ instead.
ClientSession::ClientSession(CommObject& line, ObjectStore& store, StreamedRestores& restores,
                             SettingsInForce& settingsInForce, VerbWatch watch)
    : line(line),
      store(store),
      restores(restores),
      settings(settingsInForce.current()),
      settingsInForce_(settingsInForce),
      watch_(std::move(watch)),
      administration_(store, settingsInForce) {}

void ClientSession::serve() {
    if (signOnClient(line, *this, signedOnAs).failed()) {
        // A line with a key whose partner has gone before it gave a node name is put down to a
        // refused certificate.
        if (!line.lineKey().empty() && signedOnAs.client.node.empty() && line.partnerIsGone())
            tellCertificateRefused(line.partnerAddress());
        return;
    }
    line.partnerIsNew = isNew_;
    line.partnerIsKnown = true;
    const ClientFacts& client = signedOnAs.client;
    // Administrators share one number here, whatever their names; other clients count under their
    // node, which is 0 while one registers.
    const std::int64_t who = client.administrator ? WriteTurns::administrator : node;
    const OpenSessions::Guest guest{who, isNew_, networkOf(line.partnerAddress()), record_.keysSet};
    // A client in this process takes no place, so place_ stays empty for it and has to be checked
    // before each use. A place that isn't there means that the limit was reached.
    if (!line.inProcess() && !place_.emplace(store.sessions, line, guest).isThere())
        return log(
            isNew_ ? std::u16string(u"New nodes have too many sessions; another one is refused.\n")
                   : formatText(u"Node '%s' has too many sessions; another one is refused.\n", client.node));
    if (place_) shareProcessorWith(place_->sessionsOfShare());
    // The place is already taken at this point, so a node that waits for its turn to register
    // counts among the open sessions.
    if (client.sessionType == sessionType::openRegistration && !mayRegister()) return;
    // Followers leave before agent and changes_ are set. Nothing that tellAll() calls may rely on
    // them.
    if (client.administrator && isFollower(client.sessionType)) return tellAll();
    agent = node;
    nodeName = signedOnAs.client.node;
    // The context refers to node and agent instead of copying them, so actFor() only has to set
    // node for later changes to count for the other node. For the same reason those members must
    // outlive changes_.
    changes_ = std::make_unique<PendingChanges>(
        ChangeContext{store, *settings, signedOnAs, node, agent, place_ ? &*place_ : nullptr});
    const std::string name = toUtf8(client.node);
    store.messages.tell(name + " signs on.");
    answerAll();
    // It ends with its process: a good-bye may come too late, and nobody goes on with what it read.
    if (line.inProcess()) releaseGroups();
    store.messages.tell(name + " has signed off.");
}

// When its turn has come.
bool ClientSession::mayRegister() {
    if (line.inProcess()) return true;
    // No value means that the network has asked too often and is refused; otherwise it is the time
    // to wait.
    const auto wait = store.registrations.next(networkOf(line.partnerAddress()));
    if (!wait) {
        log(formatText(u"Too many new nodes at once come from %s; another one is refused.\n",
                       line.partnerAddress()));
        return false;
    }
    const auto until = theClock().steady() + *wait;
    for (auto now = theClock().steady(); now < until; now = theClock().steady()) {
        // Sleeps at most a second at a time, so that a partner who has gone is noticed early: 2.5
        // seconds become 1000, 1000 and 500 ms. Rounding up turns a rest of 0.4 ms into 1 ms;
        // rounded down it would be 0, and the loop would spin.
        const auto left = std::chrono::ceil<std::chrono::milliseconds>(until - now);
        if (line.partnerIsGone() || psThreadDelay(std::min(left, std::chrono::milliseconds(1000))).failed())
            return false;
    }
    return true;
}

void ClientSession::answerAll() {
    ReceivedVerb verb;
    while (line.receiveVerb(verb).ok()) {
        moved();
        // A node with many sessions takes no more than others.
        if (place_ && verb.is<verb::BeginTxn>()) shareProcessorWith(place_->sessionsOfShare());
        // Signing off is dealt with before the watch and the verb tables, so neither can refuse
        // it. A line that breaks doesn't come through here, and the groups of a client outside
        // this process then stay marked as in use.
        if (signsOff(verb)) {
            releaseGroups();
            return changes_->allIsHeard();
        }
        // The watch sees the verb before it is answered. After dropLine and loseAnswer the verb is
        // never answered; after fail it still is, but the transaction already carries the reason
        // for its abort.
        if (watch_) {
            std::uint16_t reason = 0;
            const Intervention intervention = watch_(verb, reason);
            if (intervention == Intervention::dropLine) return line.abort();
            if (intervention == Intervention::fail) changes_->fail(reason);
            // The commit is carried out and the line dropped before any answer, so the client
            // can't tell whether its changes were kept.
            if (intervention == Intervention::loseAnswer) {
                std::uint64_t leader = 0;
                (void)changes_->commit(leader);
                return line.abort();
            }
        }
        // A failure here ends the session, not just the verb. Handlers that merely have to say no
        // must send EndTxn with a reason and return success.
        if (const Rc rc = answer(verb); rc.failed()) {
            ZAR_TRACE(TR_SESSION, "storage server: session of '%s' ends, rc = %d", signedOnAs.client.node,
                      rc);
            return;
        }
    }
}

// An administrator follows what the server says, and says nothing.
void ClientSession::tellAll() {
    constexpr std::chrono::seconds often(1);
    CommandAnswer answer(line);
    ServerMessages::Follower follower(store.messages);
    answer.say("From now on all that " + toUtf8(settings->serverName) + " has to say. Ctrl-C ends it.");
    // The right to administer is checked again in each round, after the waiting texts have been
    // said. Somebody who loses it may therefore still read the texts of that round.
    while (answer.keepAlive().ok() && !line.partnerIsGone()) {
        for (const std::string& text : follower.wait(often)) answer.say(text);
        if (mayAdminister()) continue;
        answer.say("You are no administrator any more.");
        (void)answer.end(commandResult::failed);
        return;
    }
}

Rc ClientSession::receive(ReceivedVerb& verb) {
    const Rc rc = line.receiveVerb(verb);
    moved();
    std::uint16_t reason = 0;
    // Of what the watch can ask for, only dropLine counts here, because the handler is in the
    // middle of its answer. The failure that is returned then makes it look to the handler as if
    // the line had ended.
    if (rc.failed() || !watch_ || watch_(verb, reason) != Intervention::dropLine) return rc;
    line.abort();
    return rc::commEnded;
}

// Administrators and nodes have separate sets of verbs: an administrator gets those for
// administering and the two named here, a node gets none for administering. While node is 0, a
// client may only begin a transaction or send verbs meant for registering.
bool ClientSession::isAllowed(const ReceivedVerb& verb, When when) const {
    if (signedOnAs.client.administrator)
        return when == When::administering || verb.is<verb::Ping>() || verb.is<verb::ObjectNoQueryRestore>();
    if (when == When::administering) return false;
    return node != 0 || when == When::registering || verb.is<verb::BeginTxn>() ||
           verb.is<verb::BeginTxnEnhanced>();
}

Rc ClientSession::answer(const ReceivedVerb& verb) {
    // A verb is found as an answer, which has a handler, or as a change, which is only recorded.
    // If neither is found, when falls back to always and known alone refuses the verb.
    const auto [answer, change] = findServedVerb(verb.code());
    const bool known = answer || change;
    const When when = answer ? answer->when : change ? change->when : When::always;
    // What is neither always allowed nor for administering needs an open transaction.
    const bool inTurn = when == When::always || when == When::administering || changes_->open();
    // A change is not looked at again before the commit.
    const bool sound = !change || change->change.isSound(verb.view());
    if (!known || !inTurn || !isAllowed(verb, when) || !sound) {
        log(formatText(u"Node '%s' sent a verb that this server does not take here: %s.\n",
                       signedOnAs.client.node, toUtf16(trVerbName(verb.code()))));
        // The client has lost step with the server, so the line is broken off, and the failure
        // ends the loop in answerAll().
        line.breakOff();
        return rc::outOfSequence;
    }
    if (answer) return answer->handler(*this, verb);
    changes_->record(*change, verb.view());
    return {};
}

Rc ClientSession::endQuestion(std::uint16_t reason) {
    // A question commits nothing: what was recorded in its transaction is dropped before the
    // answer goes out. The vote then depends on the reason alone, 0 for commit and any other for
    // abort.
    changes_->forget();
    verb::EndTxn end;
    end.vote = reason == 0 ? Vote::commit : Vote::abort;
    end.abortReasonCode = static_cast<std::uint8_t>(reason);
    return sendNow(line, end);
}

void ClientSession::log(const std::u16string& line) {
    // Lines are counted against agent and not node, so acting for another node doesn't use up that
    // node's share. New nodes share one allowance, and an administrator's own number goes before
    // both.
    const std::int64_t who = agent != 0 ? agent : node;  // that has not signed on yet
    if (store.sessions.mayLog(administrator_ != 0 ? administrator_ : isNew_ ? WriteTurns::newNodes : who))
        (void)errorLogWrite(line);
}

Asker ClientSession::asker() const {
    return {node, agent, nodeName, signedOnAs.client.owner, line.textRules()};
}

PartReader& ClientSession::parts() {
    // Made at the first use, with the asker as it is at that moment. That is why actFor() has to
    // drop it.
    if (!parts_) parts_ = std::make_shared<PartReader>(store, asker());
    return *parts_;
}

Rc ClientSession::actFor(std::u16string_view name) {
    if (!name.empty() && settingsInForce_.lookAtProxies()) store.endShutOut();
    StoredNode target;
    CataloguePool::Lease catalogue;
    // An empty name looks up the agent itself, so going back takes the same path as going to
    // another node. It needs no proxy right, since the target is then the agent.
    Rc rc = store.catalogues.borrow(catalogue);
    if (rc.ok())
        rc = name.empty() ? catalogue->findNode(agent, target) : catalogue->findNode(toUtf8(name), target);
    if (rc.ok() && target.id != agent && !mayActFor(*catalogue, agent, target.id)) rc = rc::accessDenied;
    // Up to here nothing of the session has changed, so after a refusal it goes on as the node it
    // was. Failures of the catalogue itself aren't logged as a refused right.
    if (rc.failed()) {
        if (rc == rc::accessDenied || rc == rc::notFound) logRefusedActing(name);
        return rc;
    }
    // This has to come before node is set: the recorded changes were meant for the former node,
    // and their context would show them the new one. The part reader goes too, as it was made for
    // the former asker.
    changes_->forget();
    parts_.reset();
    if (place_) place_->actFor(target.id);
    node = target.id;
    nodeName = toUtf16(target.name);
    return {};
}

// The owner may have meant to let it. The other name may be anything.
void ClientSession::logRefusedActing(std::u16string_view target) {
    const std::u16string& own = signedOnAs.client.node;
    const auto names = [&](const ProxyRight& line) { return line.agent == own && line.target == target; };
    // Tells two cases apart: no such PROXY line, or one that is there but has no effect for these
    // nodes. It looks at the settings now in force, not at those of the session's start. In the
    // second case the target equals a name from the settings, so it is printed as it is.
    if (std::ranges::none_of(settingsInForce_.current()->proxies, names)) {
        const std::string other = withoutControls(toUtf8(target));
        log(formatText(
            u"Node %s may not act for %s. This line in the server's settings lets it: PROXY %s %s\n", own,
            other, own, other));
        return;
    }
    log(
        formatText(u"Node %s may not act for %s: the settings' line 'PROXY %s %s' counts for the nodes that "
                   u"there were when "
                   u"it was written. Once both are there, write the same line once more below it.\n",
                   own, target, own, target));
}

void ClientSession::useGroup(std::uint64_t leader, std::uint64_t number) {
    // A number from the client leads to the reader that belongs to it and this node. Without one,
    // the session draws a random reader once and keeps it for later groups; 0 means that there is
    // none yet, so a drawn 0 is thrown away.
    if (number != 0) reader_ = GroupsInUse::readerOf(node, number);
    while (reader_ == 0) reader_ = std::random_device()();
    CataloguePool::Lease catalogue;
    Rc rc = store.catalogues.borrow(catalogue);
    if (rc.ok() && catalogue->sql().canWrite())
        rc = GroupsInUse::use(catalogue->sql(), leader, reader_, secondsNow());
    // The caller isn't told: reading goes on, though the group may then be removed meanwhile. A
    // catalogue that can't be written is passed over without even a trace.
    if (rc.failed()) ZAR_TRACE(TR_SESSION, "storage server: group %llu may go, rc = %d\n", leader, rc);
}

// The hold goes by node and number, not by reader_, and isNeeded chooses between setting it and
// taking it back. As in useGroup(), a failure is only traced.
void ClientSession::holdGroup(std::uint64_t leader, std::uint64_t number, bool isNeeded) {
    CataloguePool::Lease catalogue;
    Rc rc = store.catalogues.borrow(catalogue);
    if (rc.ok() && catalogue->sql().canWrite())
        rc = isNeeded ? GroupsInUse::hold(catalogue->sql(), leader, node, number)
                      : GroupsInUse::letGo(catalogue->sql(), leader, node, number);
    if (rc.failed()) ZAR_TRACE(TR_SESSION, "storage server: group %llu is not held, rc = %d\n", leader, rc);
}

void ClientSession::releaseGroups() {
    CataloguePool::Lease catalogue;
    // A session that never used a group has reader_ 0 and doesn't borrow a catalogue for this.
    if (reader_ != 0 && store.catalogues.borrow(catalogue).ok())
        (void)GroupsInUse::release(catalogue->sql(), reader_);
}

// --- Sign-on ---

void ClientSession::identify(verb::IdentifyResp& identity) {
    identity.serverDateTime = verbDate(secondsNow());
    identity.serverName = std::u16string_view(settings->serverName);
    identity.serverType = std::u16string_view(u"Linux");
    identity.serverVer = 7;
    identity.serverRel = 1;
    identity.serverLev = 4;
    // This assignment has to come first, because the lines below change single bits of it and
    // would be undone by it.
    identity.funcMap = settings->functions;
    identity.funcMap.set(datesInUtc);
    // Salted and own keys are offered only if the vault gives its salt. Without it, or inside this
    // process, both bits are cleared whatever the settings say.
    const bool salted = !line.inProcess() && saltOf(store.vault, identity.salt).ok();
    identity.funcMap.set(verb::saltedKeys, salted);
    identity.funcMap.set(verb::ownKeys, salted);
    identity.funcMap.set(verb::packsVerbs, !line.inProcess());
    identity.funcMap.set(verb::sumsChunks);
    identity.funcMap.set(verb::packsObjects);
}

bool ClientSession::configure(verb::QueryConfigResp& configuration) {
    if (settings->agentOf.empty()) {
        // The answer only views the text, so the mark is kept in a member that outlives this call;
        // agentOfPort_ below is one for the same reason. An empty mark means that there is nothing
        // to offer.
        mark_ = store.marks.leave();
        configuration.ssName = std::u16string_view(mark_);
        return !mark_.empty();
    }
    if (!mayServe()) return false;
    agentOfPort_ = toUtf16(std::to_string(settings->agentOfPort));
    configuration.hlAddress = std::u16string_view(settings->agentOf);
    configuration.llAddress = std::u16string_view(agentOfPort_);
    configuration.ssName = std::u16string_view(settings->serverName);
    configuration.ssl = 1;
    return true;
}

// What an agent would store beside the server's folder is lost.
bool ClientSession::mayServe() const {
    // A server that is no agent passes without a look at the marks. The message below goes
    // straight to the error log, so it doesn't depend on what the node may still log.
    if (settings->agentOf.empty() || store.marks.areThoseOf(settings->agentOf, settings->agentOfPort))
        return true;
    (void)errorLogWrite(
        formatText(u"The folder of this storage agent is not that of its server %s, or the server does not "
                   u"answer: clients store over the network.\n",
                   settings->agentOf));
    return false;
}

void ClientSession::admit(const ClientFacts& client, verb::SignOnResp& answer, verb::SignOnEResp& enhanced) {
    using namespace serverSetting;
    platform_ = client.platform;
    CataloguePool::Lease catalogue;
    const std::string name = toUtf8(client.node);
    Rc rc = store.catalogues.borrow(catalogue);
    if (rc.ok()) rc = catalogue->findNode(name, record_);
    if (rc == rc::dbCorrupt) tellDamagedCatalogue();
    // node stays 0 for administrators, for unknown names and for whoever registers, even under a
    // name that exists. Much below reads 0 as no ordinary node.
    if (rc.ok() && client.sessionType != sessionType::openRegistration && !client.administrator)
        node = record_.id;

    // This may put an administrator's record in place of the node's, so it has to follow the line
    // that sets node. A locked node isn't asked for its user id, and so keeps its own record.
    const bool isRefused = node != 0 && !record_.locked && !admitUserId(*catalogue, client);
    // Registering needs a name that is still free. For a name that is taken, node and registers
    // are both unset while rc is ok, and the chain below ends at unknownNode.
    const bool registers = rc == rc::notFound && client.sessionType == sessionType::openRegistration &&
                           settings->openRegistration && settings->agentOf.empty() &&
                           optIsNodeName(client.node);
    isNew_ = !line.inProcess() && !client.administrator &&
             (node == 0 || isNewNode(*catalogue, node, secondsNow()));
    WriteTurns::workFor(client.administrator ? WriteTurns::administrator
                        : isNew_             ? WriteTurns::newNodes
                                             : node);
    // The first condition that holds decides. A failed lookup comes last and gets cantLookUp, so
    // that a fault of the catalogue isn't taken for an unknown node.
    answer.resultCode = !mayServe()                     ? signOnResult::notServed
                        : client.administrator          ? admitAdministrator(rc)
                        : node != 0 && record_.locked   ? signOnResult::locked
                        : isRefused                     ? userIdRefused
                        : node != 0 || registers        ? signOnResult::accepted
                        : rc == rc::notFound || rc.ok() ? signOnResult::unknownNode
                                                        : cantLookUp;
    answer.platform = std::u16string_view(platform_);
    answer.regMethod = settings->openRegistration && settings->agentOf.empty() ? yes : no;
    answer.compression = answer.encryption = asClientWants;
    answer.archDel = settings->archiveDelete ? yes : no;
    answer.backDel = settings->backupDelete ? yes : no;
    answer.disasterBackDel = no;
    answer.authentication = client.administrator ? !line.inProcess() : settings->authentication;
    answer.txnGroupLimit = settings->txnGroupLimit;
    // The keys are those of record_, which after admitUserId() may be an administrator's.
    // Strangers and clients that register have none, and keys_ and ownSalt_ stay empty.
    if ((node != 0 || administrator_ != 0) && store.vault.unseal(record_.keys, keys_).ok())
        ownSalt_ = OwnKey::fromRecord(keys_).salt;
    answer.ownSalt = ownSalt_.revealBytes();
    // Comes after the keys are unsealed, because isTooOld() judges by them, and before the result
    // is logged and copied into the second answer. It is asked only where the sign-on would
    // otherwise succeed with a password.
    if (answer.resultCode == signOnResult::accepted && answer.authentication != 0 && isTooOld(client))
        answer.resultCode = refusedWithResult31;
    logRefusal(client, answer.resultCode);

    enhanced.version = 2;
    enhanced.resultCode = answer.resultCode;
    enhanced.commTimeout = settings->commTimeout;
    enhanced.subfileBackup = 2;  // as clients want
    enhanced.autofsrename = no;
    enhanced.maxNumMP = 999;
    enhanced.hbjRefreshDays = 1;
    constexpr std::uint16_t administersAll = 8;
    // Also true for a client that signs on as a node, if an administrator's user id let it in.
    if (record_.administrator) enhanced.useridAuths = administersAll;
    if (!line.inProcess()) enhanced.eventVector = wantedEvents();
}

// What the owner has decided, and may have forgotten. The name may be a stranger's.
void ClientSession::logRefusal(const ClientFacts& client, std::uint8_t result) {
    // The name comes from outside, so control characters are taken out before it is logged; the
    // form for the shell goes into the command that people may copy.
    const std::string name = withoutControls(toUtf8(client.node)), typed = nameForShell(name);
    if (result == signOnResult::locked)
        log(formatText(
            u"Node '%s' is refused: it is locked. This lets it in: zaradmc update node %s lock=no\n", name,
            typed));
    // Results other than these two get no line here; isTooOld() and mayServe() write their own.
    if (result != signOnResult::unknownNode) return;
    if (client.administrator)
        log(formatText(u"'%s' is refused: this server has no such administrator.\n", name));
    else if (!settings->openRegistration)
        log(formatText(
            u"Node '%s' is refused: it is new, and REGISTRATION closed lets no new ones in. This makes "
            u"it: zaradmc register node %s password=\n",
            name, typed));
}

// Somebody whose machine has lost its password gets in with that of an administrator. From here on he is who
// has to prove himself.
bool ClientSession::admitUserId(ObjectCatalogue& catalogue, const ClientFacts& client) {
    // No user id, or one equal to the node's name, means that the node proves itself with its own
    // password.
    if (client.userId.empty() || client.userId == client.node) return true;
    StoredNode user;
    // An unknown user, one without the right and a locked one all get the same refusal.
    if (catalogue.findNode(toUtf8(client.userId), user).failed() || !user.administrator || user.locked)
        return false;
    user.keysSet = record_.keysSet;  // of the node, whose other sessions know it
    // From here passwordKey(), ticket() and signedOn() work with the administrator's record, while
    // node still says whose objects are meant.
    record_ = std::move(user);
    return true;
}

// Who works inside the process that has opened the store can read and change all of it anyway:
// that is how the first administrator is made.
std::uint8_t ClientSession::admitAdministrator(Rc found) {
    const std::uint8_t type = signedOnAs.client.sessionType;
    const bool follows = isFollower(type) && !line.inProcess();  // others speak there
    if (type != sessionType::adminGeneral && !follows) return signOnResult::notServed;
    // Returns before the lookup's result counts, so it also works while the catalogue has no
    // administrator at all. administrator_ stays 0 then.
    if (line.inProcess()) return signOnResult::accepted;
    if (found.failed()) return found == rc::notFound ? signOnResult::unknownNode : cantLookUp;
    // A node without the right is answered as if its name were unknown.
    if (!record_.administrator) return signOnResult::unknownNode;
    if (record_.locked) return signOnResult::locked;
    administrator_ = record_.id;
    return signOnResult::accepted;
}

bool ClientSession::mayAdminister() const {
    if (line.inProcess()) return true;
    // Looks the record up anew, since record_ is as old as the sign-on. A lookup that fails counts
    // as no right. A password set since then ends the right too, unless it was set through this
    // session's own administration_.
    StoredNode now;
    CataloguePool::Lease catalogue;
    return store.catalogues.borrow(catalogue).ok() && catalogue->findNode(administrator_, now).ok() &&
           now.administrator && !now.locked &&
           (now.keysSet == record_.keysSet || administration_.hasSetPassword(administrator_, now.keysSet));
}

// It can't prove what the node has proven itself by since.
bool ClientSession::isTooOld(const ClientFacts& client) {
    // Keys that are neither salted nor a node's own suit any program. Otherwise the client must
    // know the kind that is stored: with salted keys and no own salt, one without usesSaltedKeys
    // is refused.
    const bool isOwn = !ownSalt_.empty();
    if (!isOwn && !isSalted(keys_)) return false;
    if (client.functions.has(isOwn ? verb::usesOwnKeys : verb::usesSaltedKeys)) return false;
    log(
        formatText(u"Node '%s' is refused: its program is older than the one that it has signed on with. "
                   u"Install the newer one there, or give the node its password again ('zaradmc update node "
                   u"%s password=').\n",
                   client.node, client.node));
    return true;
}

Secret ClientSession::passwordKey(const ClientFacts& client, std::uint8_t cipherType) {
    // The order goes from the newest kind of key to the oldest. An old program gets a key made for
    // its cipher; a newer one that meets unsalted keys gets newKey_, which signedOn() stores
    // later. If that can't be made, the empty Secret is returned.
    if (!ownSalt_.empty()) return OwnKey::fromRecord(keys_).key;
    if (isSalted(keys_)) return keys_;
    if (!client.functions.has(verb::usesSaltedKeys)) return nodeKey(keys_, cipherType);
    return saltedNodeKey(store.vault, record_.name, keys_, newKey_).ok() ? newKey_ : Secret();
}

Secret ClientSession::ticket(const ClientFacts&) {
    return line.inProcess() ? Secret() : ticketFor(store.vault, record_.name);
}

// From now on nothing else proves the password.
void ClientSession::keepSaltedKey() {
    std::vector<std::uint8_t> sealed;
    CataloguePool::Lease catalogue;
    // The old keys stand in the condition, so a password that was changed since this sign-on isn't
    // overwritten. If a step fails, the old keys stay and continue to count.
    if (store.vault.seal(newKey_, sealed).ok() && store.catalogues.borrow(catalogue).ok() &&
        catalogue->sql().canWrite())
        (void)catalogue->sql().run("UPDATE nodes SET keys = ? WHERE id = ? AND keys = ?", ByteView(sealed),
                                   record_.id, ByteView(record_.keys));
}

dsDate ClientSession::signedOn(const ClientFacts& client) {
    if (!newKey_.empty()) keepSaltedKey();
    // Only for people to see: to the minute will do.
    CataloguePool::Lease catalogue;
    // With a last access at 1000, a sign-on at 1059 writes nothing and one at 1060 does, which
    // spares the catalogue a write for each of many short sessions.
    if (const Seconds now = secondsNow(); record_.id != 0 && now - record_.lastAccess >= 60)
        if (store.catalogues.borrow(catalogue).ok())
            (void)catalogue->noteAccess(record_.id, toUtf8(platform_), toUtf8(hardwareOf(client)), now);
    // record_ still has the time from before this sign-on, so the client is told of its previous
    // access.
    return verbDate(record_.lastAccess);
}

}  // namespace zar
