#include "session/sign_on/key_agreement.h"

#include <algorithm>
#include <array>
#include <string>

#include "base/current.h"
#include "base/text/format.h"
#include "platform/network/sockets.h"
#include "platform/text/text.h"
#include "reduction/cipher.h"
#include "session/codes.h"
#include "session/prompts.h"
#include "session/session.h"
#include "session/session_functions.h"
#include "session/sign_on/password_cipher.h"
#include "session/sign_on/password_utilities.h"
#include "session/sign_on/salted_key.h"
#include "session/transport/comm_object.h"
#include "settings/client_options.h"

namespace zar {
namespace {

// Of the sign-on's answer.
constexpr std::uint8_t noProof = 0, passwordItself = 2;

// A server is known by its name and by its address: whoever takes its place chooses one of them.
std::array<std::u16string, 2> placesOf(const SessionObject& session) {
    const SessionAttributes& attr = session.attr;
    return {storeNames(session).server, formatText(u"%s:%d", attr.serverAddress, attr.serverPort)};
}

// Nobody can take the place of what answers within this process, such as a backup set.
PasswordFile* storeOf(const SessionObject& session) {
    const bool isHere = usesLocalServer(session) || session.connection().inProcess();
    return keepsPassword(session) && !isHere ? current<PasswordFile>() : nullptr;
}

bool hasStoredPassword(const SessionObject& session) {
    PasswordFile* const store = storeOf(session);
    const KeyOwner names = storeNames(session);
    Secret password;
    return store && store->getPassword(names.node, names.server, password).ok();
}

bool hasPassword(const SessionObject& session) {
    if (session.connection().inProcess()) return false;
    return storeOf(session) ? hasStoredPassword(session) : !session.options()->password.empty();
}

bool isStranger(const SessionObject& session) {
    const CommObject& line = session.connection();
    if (!isElsewhere(session)) return false;
    return line.sslInformation().empty() ? !hasStoredPassword(session) : line.serverIsNew();
}

// The password is that of somebody else than the node.
bool provesUserId(const SessionAttributes& attr) {
    constexpr std::uint8_t otherUserKind = 2;
    return attr.signOnWithUserId && attr.userIdKind == otherUserKind;
}

Rc authenticationKey(const SessionObject& session, const Secret& password, Secret& key) {
    Rc rc;
    const std::unique_ptr<Crypto> crypto = new_Crypto(cipher::aes128, rc);
    return crypto ? passwordKey(*crypto, password, session.attr.serverCharSet, KeyType::authentication, key)
                  : rc;
}

SaltedKey keptKey(SessionObject& session) {
    CommObject& line = session.connection();
    if (PasswordFile* const store = storeOf(session); store && line.keyRecord.empty())
        (void)store->getKeyRecord(session.attr.names.authorizingNode(), placesOf(session).front(),
                                  line.keyRecord);
    return SaltedKey::fromRecord(line.keyRecord);
}

}  // namespace

bool isElsewhere(const SessionObject& session) {
    const SessionAttributes& attr = session.attr;
    const bool byNetwork = attr.commMethod == CommMethod::tcpip || attr.commMethod == CommMethod::v6Tcpip;
    const std::u16string partner = session.connection().partnerAddress();
    return byNetwork && !winsock::isOwnAddress(toUtf8(partner.empty() ? attr.serverAddress : partner));
}

bool usesSaltedKey(const SessionObject& session) {
    return session.attr.clientFunctions.has(verb::usesSaltedKeys);
}

bool usesOwnKeys(const SessionObject& session) {
    return session.attr.clientFunctions.has(verb::usesOwnKeys);
}

Rc ownKeyRecord(SessionObject& session, const Secret& password, Secret& record) {
    Secret plain;
    OwnKey made;
    Rc rc = authenticationKey(session, password, plain);
    if (rc.ok()) rc = makeOwnKey(plain, upperNode(session.attr.names.authorizingNode()), made);
    record = made.record();
    return rc;
}

Rc saltedKeyOf(SessionObject& session, Secret& key) {
    SessionAttributes& attr = session.attr;
    CommObject& line = session.connection();
    Secret plain;
    if (Rc rc = authenticationKey(session, attr.password, plain); rc.failed()) return rc;
    SaltedKey made = keptKey(session);
    const std::u16string node = upperNode(provesUserId(attr) ? attr.userId : attr.names.node());
    if (Rc rc = makeSaltedKey(plain, line.keySalt, line.saltIsOwn ? nameOfOwnKey(node) : node, made);
        rc.failed())
        return rc;
    line.keyRecord = made.record();
    key = attr.clientFunctions.has(verb::bindsKeys) ? boundKey(made.key, line.lineKey()) : made.key;
    return {};
}

void recogniseServer(const SessionObject& session) {
    const auto [name, address] = placesOf(session);
    if (PasswordFile* const store = storeOf(session))
        store->followServer(session.attr.names.authorizingNode(), name, address);
}

bool hasKnownNode(const SessionObject& session) {
    PasswordFile* const store = storeOf(session);
    Secret record;
    return store && std::ranges::any_of(placesOf(session), [&](const std::u16string& place) {
               return store->getKeyRecord(session.attr.names.authorizingNode(), place, record).ok();
           });
}

Secret ticketOf(SessionObject& session) {
    return keptKey(session).ticket;
}

void keepSaltedKey(SessionObject& session, const Secret& ticket) {
    if (!session.attr.sessionKeyEstablished || !usesSaltedKey(session)) return;
    SaltedKey made = keptKey(session);
    made.ticket = ticket;
    session.connection().keyRecord = made.record();
    PasswordFile* const store = provesUserId(session.attr) ? nullptr : storeOf(session);
    if (!store) return;
    const std::u16string& node = session.attr.names.authorizingNode();
    for (const std::u16string& place : placesOf(session)) {
        Secret known;
        if (store->getKeyRecord(node, place, known).failed() || !(known == session.connection().keyRecord))
            (void)store->setKeyRecord(node, place, session.connection().keyRecord);
    }
}

Rc mayLearnPassword(SessionObject& session) {
    return isStranger(session) ? sessionPrompts().allowOlderServer(session) : rc::success;
}

Rc checkKeys(SessionObject& session, bool salted) {
    if (salted) return {};
    return hasKnownNode(session) ? rc::serverUnproven : mayLearnPassword(session);
}

Rc checkDemand(SessionObject& session) {
    const std::uint8_t demand = session.attr.authenticationRequired;
    const bool takesAny =
        demand == noProof || (demand == passwordItself && session.connection().serverIsNew());
    if (takesAny && hasPassword(session)) return rc::serverUnproven;
    if (demand == passwordItself) return checkKeys(session, false);
    return demand == noProof && hasKnownNode(session) ? rc::serverUnproven : rc::success;
}

}  // namespace zar
