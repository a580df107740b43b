// A server for tests of every room. It signs clients on as a real one does and answers
// the verbs of a session; a test changes what it knows, puts its own answers in place of
// any of them, sensible or not, or lets it vanish in the middle.
//
//     TestPeer peer;  // node FRIDA, password "secret"
//     peer.on<verb::BackDel>([](TestPeer::Client& client, const ReceivedVerb&) {
//         return send(client.connection, verb::Ping());  // nonsense
//     });
//     std::shared_ptr<SessionObject> session = peer.session();
//     EXPECT_EQ(checkSession(*session), Rc());
//
// Needs a TestProcess. Settings are made before clients connect.
#pragma once

#include <algorithm>
#include <atomic>
#include <deque>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "base/codes.h"
#include "options/policy/policy_set.h"
#include "session/codes.h"
#include "session/prompts.h"
#include "session/session.h"
#include "session/sign_on/authentication_exchange.h"
#include "session/sign_on/password_cipher.h"
#include "session/sign_on/salted_key.h"
#include "session/test_server.h"
#include "settings/client_options.h"
#include "system/codes.h"
#include "wire/authentication_verbs.h"
#include "wire/catalogue.h"
#include "wire/policy_verbs.h"
#include "wire/server_verbs.h"
#include "wire/sign_on_verbs.h"
#include "wire/transaction_verbs.h"

namespace zar {

class TestPeer {
public:
    struct Client {
        CommObject& connection;
        AuthServer node, userId;
        int authMessages = 0;
        std::uint8_t sessionType = 0;
        int verbs = 0;
    };
    // A failure ends the conversation.
    using Answer = std::function<Rc(Client& client, const ReceivedVerb& verb)>;

    explicit TestPeer(Way way = Way::inProcess)
        : server_(way, [this](CommObject& connection) { serve(connection); }) {
        answerSignOn();
        answerOthers();
    }

    // What it announces: everything up to version 7.1 unless a test takes something away.
    ServerFunctions functions = {
        ServerFunction::extendedData, ServerFunction::version3,        ServerFunction::archiveExpiration,
        ServerFunction::version3_5,   ServerFunction::objectGroups,    ServerFunction::dbServer,
        ServerFunction::utf8Names,    ServerFunction::version4_2,      ServerFunction::version5_1,
        ServerFunction::version5_2,   ServerFunction::signOnEnhanced2, ServerFunction::version5_3,
        ServerFunction::aes,          ServerFunction::version5_5,      ServerFunction::version6_1,
        ServerFunction::version6_2,   ServerFunction::version6_3,      ServerFunction::version6_3_3,
        ServerFunction::version7_1};
    std::uint8_t charSet = CS_ASCII;
    // 0 none, 1 encrypted, 2 simple. The server may still judge a client that has ended.
    std::atomic<std::uint8_t> authentication{1};
    std::uint8_t registration = 2;  // 1 open
    std::string password = "secret";
    verb::KeySalt salt{};  // with verb::saltedKeys
    OwnKey ownKey;         // that the node has registered
    // The verdicts on the node and on the user id of who knows the password.
    std::atomic<std::uint8_t> nodeVerdict{1}, userIdVerdict{1};
    std::atomic<std::uint8_t> signOnResult{0}, registrationResult{0};
    verb::SignOnEResp enhancedResponse;
    std::vector<std::uint8_t> policyData = psqWritePolicyData(standardPolicy());
    std::vector<std::vector<std::uint8_t>> optionData;  // optData of its answers; none: no option set
    std::atomic<int> vanishesAt{0};                     // before it answers this verb of a session

    template <class Verb>
    void on(Answer answer) {
        const std::lock_guard lock(mutex_);
        answers_[Verb::code] = std::move(answer);
    }

    // Names of all verbs that came, in their order.
    std::vector<std::string> received() const {
        const std::lock_guard lock(mutex_);
        return received_;
    }
    std::ptrdiff_t count(std::string_view name) const { return std::ranges::count(received(), name); }
    void forget() {
        const std::lock_guard lock(mutex_);
        received_.clear();
    }

    // Options that lead here.
    clientOptions options() const {
        const CommInfo info = server_.info();
        clientOptions options;
        options.commMethod = info.method;
        options.tcpServerAddress = toUtf16(info.tcp.serverAddress);
        options.tcpPort = info.tcp.port;
        options.ssl = info.ssl;
        options.nodeName = u"FRIDA";
        options.password = Secret(password);
        options.commRestartDuration = 0;
        return options;
    }
    std::shared_ptr<SessionObject> session() const { return session(options()); }
    static std::shared_ptr<SessionObject> session(const clientOptions& options) {
        return new_SessionObject(std::make_shared<OptionSet>(options));
    }

    const TestServer& server() const { return server_; }

    static PolicySet standardPolicy() {
        CopyGroup group;
        group.name = u"STANDARD";
        group.number = 1;
        group.versionsExists = 2;
        group.retainExtra = group.retainOnly = group.retainVersion = 30;
        MgmtClass mgmtClass;
        mgmtClass.name = u"STANDARD";
        mgmtClass.number = 1;
        mgmtClass.backup = mgmtClass.archive = group;
        PolicySet set;
        set.domainName = set.name = set.defaultClassName = u"STANDARD";
        set.defaultClassNumber = 1;
        set.graceClassNumber = 99;
        set.classes.push_back(mgmtClass);
        return set;
    }

private:
    void serve(CommObject& connection) {
        Client client{connection, {}, {}, 0, 0, 0};
        connection.largeVerbs = true;
        connection.text.serverCharSet = charSet;
        ReceivedVerb verb;
        while (connection.receiveVerb(verb).ok() && !verb.is<verb::SignOff>()) {
            Answer answer;  // of its own: a client that ends may leave us in the middle, and the test goes on
            {
                const std::lock_guard lock(mutex_);
                received_.emplace_back(trVerbName(verb.code()));
                if (const auto known = answers_.find(verb.code()); known != answers_.end())
                    answer = known->second;
            }
            if (++client.verbs == vanishesAt) return;
            if (answer && answer(client, verb).failed()) return;
        }
    }

    // --- Signing on ---

    void answerSignOn() {
        on<verb::Identify>([this](Client& client, const ReceivedVerb&) {
            verb::IdentifyResp answer;
            answer.charSet = charSet;
            answer.serverDateTime = dsDate(2026, 1, 2, 3, 4, 5);
            answer.serverName = std::string_view("PEER");
            answer.serverType = std::string_view("Test");
            answer.serverVer = 7;
            answer.serverRel = 1;
            answer.funcMap = functions;
            answer.salt = salt;
            return send(client.connection, answer);
        });
        on<verb::SignOn>([this](Client& client, const ReceivedVerb& verb) {
            verb::SignOn signOn;
            if (Rc rc = verb.read(signOn); rc.failed()) return rc;
            client.sessionType = signOn.sessType;
            const bool more = signOn.idType == 2 && functions.has(ServerFunction::version3);
            return more ? Rc() : accept(client);
        });
        const Answer enhanced = [this](Client& client, const ReceivedVerb&) {
            if (Rc rc = send(client.connection, enhancedResponse); rc.failed()) return rc;
            return accept(client);
        };
        on<verb::SignOnEnhanced>(enhanced);
        on<verb::SignOnEnhanced2>(enhanced);
        on<verb::SignOnAuth>([this](Client& client, const ReceivedVerb& verb) {
            verb::SignOnAuth message;
            if (Rc rc = verb.read(message); rc.failed()) return rc;
            if (client.authMessages++ > 0)
                return verdict(client, client.node.accepts(message.authMsg), false);
            std::vector<std::uint8_t> second;
            if (Rc rc = client.node.answer(cipherType(), key(), message.authMsg, second); rc.failed())
                return rc;
            verb::SignOnAuth answer;
            answer.authMsg = second;
            return send(client.connection, answer);
        });
        on<verb::SignOnAuthEx>([this](Client& client, const ReceivedVerb& verb) {
            verb::SignOnAuthEx message;
            if (Rc rc = verb.read(message); rc.failed()) return rc;
            if (client.authMessages++ > 0)
                return verdict(client, client.node.accepts(message.authMsgNode),
                               client.userId.accepts(message.authMsgUserid));
            std::vector<std::uint8_t> node, userId;
            if (Rc rc = client.node.answer(cipherType(), key(), message.authMsgNode, node); rc.failed())
                return rc;
            if (Rc rc = client.userId.answer(cipherType(), key(), message.authMsgUserid, userId); rc.failed())
                return rc;
            verb::SignOnAuthEx answer;
            answer.authMsgNode = node;
            answer.authMsgUserid = userId;
            return send(client.connection, answer);
        });
        on<verb::SignOnSimpleAuth>([this](Client& client, const ReceivedVerb& verb) {
            verb::SignOnSimpleAuth message;
            if (Rc rc = verb.read(message); rc.failed()) return rc;
            const auto knows = [&](const SecretBytes& verifier) {
                return passwordFromClient(verifier.bytes, charSet) == Secret(password);
            };
            return verdict(client, knows(message.authMsgNode), knows(message.authMsgUserid));
        });
    }

    Rc accept(Client& client) {
        verb::SignOnResp answer;
        answer.platform = std::string_view("WinNT");
        answer.resultCode =
            client.sessionType == sessionType::openRegistration ? registrationResult : signOnResult;
        answer.ownSalt = ownKey.salt.revealBytes();
        answer.regMethod = registration;
        answer.archDel = answer.backDel = 1;
        answer.authentication = authentication;
        answer.txnGroupLimit = 256;
        if (Rc rc = send(client.connection, answer); rc.failed()) return rc;
        const bool judged = answer.resultCode == 0 && authentication == 0 &&
                            client.sessionType != sessionType::openRegistration;
        return judged ? verdict(client, true, true) : rc::success;
    }

    Rc verdict(Client& client, bool node, bool userId) {
        constexpr std::uint8_t wrong = 2;
        const bool twoParts =
            functions.has(ServerFunction::version3_5) &&
            (client.sessionType == sessionType::general || client.sessionType == sessionType::scheduled);
        client.authMessages = 0;
        if (!twoParts && authentication != 2) {
            verb::AuthResult answer;
            answer.resultCode = node ? nodeVerdict.load() : wrong;
            return send(client.connection, answer);
        }
        verb::AuthResultEx answer;
        answer.resultCodeNode = node ? nodeVerdict.load() : wrong;
        answer.resultCodeUserid = userId ? userIdVerdict.load() : wrong;
        answer.daysTilExpNode = 5;
        return send(client.connection, answer);
    }

    std::uint8_t cipherType() const {
        return functions.has(ServerFunction::aes) && functions.has(ServerFunction::version6_3)
                   ? cipher::aes128
                   : cipher::des56;
    }
    Secret key() const {
        Rc rc;
        Secret key;
        const std::unique_ptr<Crypto> crypto = new_Crypto(cipherType(), rc);
        EXPECT_EQ(passwordKey(*crypto, Secret(password), charSet, KeyType::authentication, key), Rc());
        if (!functions.has(verb::saltedKeys)) return key;
        if (!ownKey.key.empty()) return ownKey.key;
        SaltedKey salted;
        EXPECT_EQ(makeSaltedKey(key, salt, u"FRIDA", salted), Rc());
        return salted.key;
    }

    // --- The rest of a session ---

    void answerOthers() {
        on<verb::Ping>(
            [](Client& client, const ReceivedVerb&) { return send(client.connection, verb::Ping()); });
        // Who sends for long asks now and then.
        on<verb::Confirm>([](Client& client, const ReceivedVerb&) {
            return send(client.connection, verb::ConfirmResp{{}, ConfirmAnswer::yes});
        });
        on<verb::EndTxn>([](Client& client, const ReceivedVerb& verb) {
            verb::EndTxn end;
            if (Rc rc = verb.read(end); rc.failed()) return rc;
            return send(client.connection, end);
        });
        on<verb::EndTxnEnhanced>([](Client& client, const ReceivedVerb& verb) {
            verb::EndTxnEnhanced end;
            if (Rc rc = verb.read(end); rc.failed()) return rc;
            return send(client.connection, end);
        });
        on<verb::OptQry>([this](Client& client, const ReceivedVerb&) {
            for (const auto& data : optionData) {
                verb::OptQryResp answer;
                answer.optData = data;
                if (Rc rc = send(client.connection, answer); rc.failed()) return rc;
            }
            return optionData.empty() ? endQuery(client, Vote::abort, abortReason::noMatch)
                                      : endQuery(client);
        });
        on<verb::PSQry>([this](Client& client, const ReceivedVerb&) {
            verb::PSQryResp answer;
            answer.psData = policyData;
            if (Rc rc = send(client.connection, answer); rc.failed()) return rc;
            return endQuery(client);
        });
    }

public:
    // How every query ends.
    static Rc endQuery(Client& client, Vote vote = Vote::commit, std::uint16_t reason = 0) {
        verb::EndTxn end;
        end.vote = vote;
        end.abortReasonCode = static_cast<std::uint8_t>(reason);
        return send(client.connection, end);
    }

private:
    mutable std::mutex mutex_;
    std::vector<std::string> received_;
    std::map<std::uint32_t, Answer> answers_;
    TestServer server_;  // last: it serves from here on, and first to go
};

// People who answer what a test tells them, and remember what they were told.
class TestPrompts : public SessionPrompts {
public:
    std::deque<std::string> passwords;  // each is given once
    std::string newPassword;
    std::u16string userId;
    int asked = 0;
    std::vector<SessionNotice> notices;
    std::optional<std::uint16_t> daysLeft;
    int signedOnNotices = 0;

    Rc askPassword(SessionObject&, const SignOnName&, Secret& password) override {
        ++asked;
        if (passwords.empty()) return rc::authenticationFailure;
        password = Secret(passwords.front());
        passwords.pop_front();
        return {};
    }
    Rc askNewPassword(SessionObject&, PasswordChange& change) override {
        ++asked;
        change.newPassword = Secret(newPassword);
        return newPassword.empty() ? rc::passwordExpired : rc::success;
    }
    Rc askUserId(SessionObject& session, UserIdQuestion& question) override {
        question.userId = userId;
        return askPassword(session, {userId, true}, question.password);
    }
    void notice(SessionObject&, SessionNotice notice) override { notices.push_back(notice); }
    void signedOn(SessionObject&, const SignedOnNotice&) override { ++signedOnNotices; }
    void passwordExpires(SessionObject&, std::optional<std::uint16_t> days) override { daysLeft = days; }

private:
    Present<SessionPrompts> present_{*this};
};

}  // namespace zar
