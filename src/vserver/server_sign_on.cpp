/*
 * Holds the server's side of a sign-on: it identifies itself, hears who the client is, admits or
 * refuses it, and has it prove its password. signOnClient goes through all of this, while
 * proveClient repeats just the proof for a session whose client is already known. The policy
 * supplies the identity, the decision, the key and the ticket; what is learned goes into the
 * session and the settings of the line. The order matters, because the functions that both sides
 * announce early decide which verbs are expected later.
 */
#include "vserver/server_sign_on.h"

#include <functional>
#include <vector>

#include "base/codes.h"
#include "session/session.h"
#include "session/sign_on/authentication_exchange.h"
#include "session/sign_on/guessing.h"
#include "session/sign_on/salted_key.h"
#include "system/codes.h"
#include "vserver/answers.h"
#include "wire/authentication_verbs.h"
#include "wire/names.h"

namespace zar {
namespace {

class SignOnConversation {
public:
    SignOnConversation(CommObject& line, SignOnPolicy& policy, ServerSession& session)
        : line_(line), policy_(policy), session_(session) {}

    Rc run() {
        if (const Rc rc = identify(); rc.failed()) return rc;
        if (const Rc rc = hearClient(); rc.failed()) return rc;
        if (const Rc rc = admit(); rc.failed()) return rc;
        return authenticate();
    }

    // No admission has run on this object, so the proof must be demanded here; with required_
    // still 0, authenticate would accept without an exchange. The session must already hold the
    // client's facts and the cipher type.
    Rc prove() {
        required_ = 1;
        return authenticate();
    }

private:
    Rc identify() {
        Received<verb::Identify> question;
        if (const Rc rc = receive(line_, question); rc.failed()) return rc;
        verb::IdentifyResp identity;
        policy_.identify(identity);
        // Kept because hearClient sets the client's functions against these to settle what both
        // sides can do.
        session_.functions = identity.funcMap;
        line_.text.serverCharSet = identity.charSet;
        return send(line_, identity);
    }

    // A client's proxy may only want to know where it is.
    Rc hearSignOn(ReceivedVerb& verb, verb::SignOn& signOn) {
        if (const Rc rc = line_.receiveVerb(verb); rc.failed()) return rc;
        verb::QueryConfigResp configuration;
        // Answered once at most, and just when the policy has a configuration to give. After that
        // the client either signs off, which ends the conversation, or must send its sign-on.
        if (verb.is<verb::QueryConfig>() && policy_.configure(configuration)) {
            if (const Rc rc = send(line_, configuration); rc.failed()) return rc;
            if (const Rc rc = line_.receiveVerb(verb); rc.failed()) return rc;
            if (verb.is<verb::SignOff>()) return rc::finished;
        }
        return verb.read(signOn).ok() ? rc::success : refuseVerb(line_, verb, verb::SignOn::code);
    }

    Rc hearClient() {
        ReceivedVerb verb;
        verb::SignOn heard;
        if (const Rc rc = hearSignOn(verb, heard); rc.failed()) return rc;
        const verb::SignOn* const signOn = &heard;
        ClientFacts& client = session_.client;
        const TextRules rules = line_.textRules();
        client.sessionType = signOn->sessType;
        client.administrator = signOn->idType == idType::administrator;
        client.node = signOn->id.text(rules);
        client.owner = signOn->owner.text(rules);
        client.platform = signOn->platform.text(rules);
        client.language = signOn->language.text(rules);
        client.functions = signOn->funcMap;
        // A feature is used when both sides have announced it. Packing data also needs packing of
        // verbs, so a client that announces the former alone gets neither.
        line_.largeVerbs = session_.functions.has(ServerFunction::extendedData) &&
                           client.functions.has(ClientFunction::extendedData);
        line_.packs =
            session_.functions.has(verb::packsVerbs) && client.functions.has(verb::takesPackedVerbs);
        line_.packsData = line_.packs && client.functions.has(verb::takesPackedData);
        const bool aes = session_.functions.has(ServerFunction::aes) &&
                         session_.functions.has(ServerFunction::version6_3) &&
                         client.functions.has(ClientFunction::aes);
        // AES needs two functions of the server and one of the client. If one of the three is
        // missing, the session falls back to DES.
        session_.cipherType = aes ? cipher::aes128 : cipher::des56;

        // An administrator sends no second sign-on verb, so waiting for one would stall the
        // conversation. The same flag makes admit send the enhanced answer.
        enhanced_ = !client.administrator && session_.functions.has(ServerFunction::version3);
        return enhanced_ ? hearMore() : rc::success;
    }

    // The richer verb is tried first, if the server has announced it. A client that sends the
    // older one fails that read and is read again as such; its remaining facts stay unset.
    Rc hearMore() {
        ReceivedVerb verb;
        if (const Rc rc = line_.receiveVerb(verb); rc.failed()) return rc;
        ClientFacts& client = session_.client;
        const TextRules rules = line_.textRules();
        const auto take = [&](const auto& more) {
            client.osLevel = more.clntOSLevel.text(rules);
            client.userId = more.userid.text(rules);
            client.applicationType = more.applType;
            client.version = {more.clntVersion, more.clntRelease, more.clntLevel, more.clntSubLevel};
        };
        verb::SignOnEnhanced2 enhanced2;
        verb::SignOnEnhanced enhanced;
        if (session_.functions.has(ServerFunction::signOnEnhanced2) && verb.read(enhanced2).ok()) {
            take(enhanced2);
            client.osName = enhanced2.clntOSName.text(rules);
            client.computerName = enhanced2.tcpipName.text(rules);
            client.address = enhanced2.tcpipAddr.text(rules);
            client.processorVendor = enhanced2.processorVendor.text(rules);
            client.processorBrand = enhanced2.processorBrand.text(rules);
            client.processorModel = enhanced2.processorModel.text(rules);
            client.processorType = enhanced2.processorType.text(rules);
            client.processorCount = enhanced2.processorCount;
            client.hypervisor = enhanced2.hyperVisor.text(rules);
            client.macAddress = enhanced2.macAddress.text(rules);
            // Kept for judge, which compares it with the ticket that the policy holds for this
            // client.
            if (client.functions.has(verb::usesSaltedKeys)) client.ticket = Secret(enhanced2.ownerMsg);
            return {};
        }
        if (verb.read(enhanced).failed()) return refuseVerb(line_, verb, verb::SignOnEnhanced::code);
        take(enhanced);
        return {};
    }

    Rc admit() {
        verb::SignOnResp answer;
        verb::SignOnEResp enhanced;
        policy_.admit(session_.client, answer, enhanced);
        required_ = answer.authentication;
        if (enhanced_)
            if (const Rc rc = send(line_, enhanced); rc.failed()) return rc;
        // Sent for a refusal as well, and flushed, so that the client learns the result code
        // before the conversation ends.
        if (const Rc rc = send(line_, answer); rc.failed()) return rc;
        if (const Rc rc = line_.flushVerbs(); rc.failed()) return rc;
        // A refusal with result code 3 is returned as 53.
        return answer.resultCode == signOnResult::accepted ? rc::success : Rc(answer.resultCode + 50);
    }

    Rc authenticate() {
        const std::uint8_t type = session_.client.sessionType;
        if (type == sessionType::openRegistration) return {};  // it is about to get a password
        // Must be settled before the first call of tell, since it chooses the form of the verdict
        // as well as that of the messages.
        twoParts_ = session_.functions.has(ServerFunction::version3_5) &&
                    (type == sessionType::general || type == sessionType::scheduled);
        if (required_ == 0) return tell(authVerdict::accepted);

        AuthServer exchange;
        Secret key = policy_.passwordKey(session_.client, session_.cipherType);
        // Done just for a client that announces it, as both sides must end up with the same key.
        if (session_.client.functions.has(verb::bindsKeys)) key = boundKey(key, line_.lineKey());
        std::vector<std::uint8_t> second;
        ReceivedVerb first, third;
        ByteView message;
        if (const Rc rc = hear(first, message); rc.failed()) return rc;
        if (const Rc rc = exchange.answer(session_.cipherType, key, message, second); rc.failed()) return rc;
        // The outcome is held back: the answer still goes out and the third message is still
        // awaited, so a wrong password is told at the end of the exchange and not halfway.
        const bool mayGoOn = judge([&] { return exchange.understands(); });
        if (const Rc rc = say(second); rc.failed()) return rc;
        if (const Rc rc = hear(third, message); rc.failed()) return rc;
        // If the first message was judged wrong, the third isn't even examined. Should telling the
        // verdict fail, that error is returned instead.
        if (!mayGoOn || !exchange.accepts(message)) {
            if (const Rc rc = tell(authVerdict::wrongPassword); rc.failed()) return rc;
            return rc::authenticationFailure;
        }
        // Set once the third message has been accepted, so a failed proof leaves the session's key
        // untouched.
        session_.key = exchange.sessionKey();
        return tell(authVerdict::accepted);
    }

    // Whoever shares this machine's memory with the server could read all that it has.
    bool judge(const std::function<bool()>& isRight) {
        if (line_.inProcess()) return isRight();
        const Secret ticket = policy_.ticket(session_.client);
        // Two empty tickets don't count as a match; the policy must really have one for this
        // client.
        const bool isKnown = !ticket.empty() && session_.client.ticket == ticket;
        const ClientFacts& client = session_.client;
        // Attempts are judged under the name that is being proven: the user id if it came alone,
        // otherwise the node.
        return judgePassword({userAlone_ ? client.userId : client.node, line_.partnerAddress(), isKnown,
                              line_.method() != CommMethod::sharedMem},
                             isRight);
    }

    // A user id proves itself like the node when both have one name. Another one stands in for the node where
    // the policy has let it in.
    Rc hear(ReceivedVerb& verb, ByteView& message) {
        if (const Rc rc = line_.receiveVerb(verb); rc.failed()) return rc;
        if (verb.is<verb::SignOff>()) return rc::finished;  // it has seen that the passwords differ
        verb::SignOnAuthEx two;
        verb::SignOnAuth one;
        if (twoParts_) {
            if (verb.read(two).failed()) return refuseVerb(line_, verb, verb::SignOnAuthEx::code);
            userId_ = !two.authMsgUserid.empty();
            // With both parts filled in, the node's message is the one that is checked, and the
            // user's counts when it comes alone. Both flags are set anew by each message, and say
            // and tell go by the latest.
            userAlone_ = two.authMsgNode.empty() && userId_;
            message = userAlone_ ? two.authMsgUserid : two.authMsgNode;
        } else {
            if (verb.read(one).failed()) return refuseVerb(line_, verb, verb::SignOnAuth::code);
            message = one.authMsg;
        }
        return {};
    }

    // Fills the same parts that the client filled; if it sent both, both get the same message.
    Rc say(ByteView message) {
        if (!twoParts_) {
            verb::SignOnAuth one;
            one.authMsg = message;
            return send(line_, one);
        }
        verb::SignOnAuthEx two;
        if (!userAlone_) two.authMsgNode = message;
        if (userId_) two.authMsgUserid = message;
        return send(line_, two);
    }

    Rc tell(std::uint8_t verdict) {
        // The policy hears of a sign-on just when it is accepted; otherwise the date stays empty.
        const dsDate lastAccess =
            verdict == authVerdict::accepted ? policy_.signedOn(session_.client) : dsDate();
        if (twoParts_) {
            verb::AuthResultEx result;
            result.lastAccessNode = lastAccess;
            // Only an administrator has one, and the node's password was not proven with it.
            result.resultCodeNode = userAlone_ ? authVerdict::wrongPassword : verdict;
            // The part that was not proven reads as a wrong password even on success: a user id
            // accepted alone gives accepted here and wrongPassword for the node.
            result.resultCodeUserid = userAlone_ ? verdict : authVerdict::wrongPassword;
            result.lastAccessUserid = lastAccess;
            // Handed out after a successful proof, to a client that can return it at its next
            // sign-on.
            const Secret ticket =
                verdict == authVerdict::accepted && session_.client.functions.has(verb::usesSaltedKeys)
                    ? policy_.ticket(session_.client)
                    : Secret();
            result.remoteClientSessKey = ticket;
            return sendNow(line_, result);
        }
        verb::AuthResult result;
        result.lastAccess = lastAccess;
        result.resultCode = verdict;
        return sendNow(line_, result);
    }

    CommObject& line_;
    SignOnPolicy& policy_;
    ServerSession& session_;
    bool enhanced_ = false, twoParts_ = false, userId_ = false, userAlone_ = false;
    std::uint8_t required_ = 0;
};

}  // namespace

// The conversation object is gone when this returns; what lasts is in the session and the line.
Rc signOnClient(CommObject& client, SignOnPolicy& policy, ServerSession& session) {
    return SignOnConversation(client, policy, session).run();
}

Rc proveClient(CommObject& client, SignOnPolicy& policy, ServerSession& session) {
    return SignOnConversation(client, policy, session).prove();
}

}  // namespace zar
