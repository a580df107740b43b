// The server's part of opening a session: it tells who it is, hears who the
// client is, lets it in or not, and has it prove its password. What differs
// between servers stands behind SignOnPolicy.
//
//     ServerSession session;
//     if (Rc rc = signOnClient(client, policy, session); rc.failed()) return;  // the line ends
//     // from here on both ends hold session.key
#pragma once

#include <cstdint>
#include <string>

#include "base/rc.h"
#include "base/secret.h"
#include "base/text/ds_date.h"
#include "session/sign_on/session_attributes.h"
#include "session/transport/comm_object.h"
#include "wire/function_map.h"
#include "wire/policy_verbs.h"
#include "wire/sign_on_verbs.h"

namespace zar {

// What a client says of itself.
struct ClientFacts {
    std::uint8_t sessionType = 0;
    bool administrator = false;
    std::u16string node;  // or the administrator's name
    std::u16string owner, platform, language;
    ClientFunctions functions;

    // From the enhanced sign-on; empty where the client sent none.
    std::u16string userId, osName, osLevel, computerName, address;
    std::uint8_t applicationType = 0;
    FourPartVersion version;
    Secret ticket;  // that an earlier sign-on has brought it

    // Its machine's hardware, as far as it knows it.
    std::u16string processorVendor, processorBrand, processorModel, processorType, hypervisor, macAddress;
    std::uint16_t processorCount = 0;
};

class SignOnPolicy {
public:
    virtual ~SignOnPolicy() = default;

    // Texts of the verbs must live until the next call.
    virtual void identify(verb::IdentifyResp& identity) = 0;
    // Where the server is whose storage agent this one is. False for a server of its own.
    virtual bool configure(verb::QueryConfigResp&) { return false; }
    // Answers a client with its result code and what it may do. `enhanced` is sent to
    // clients that can read it.
    virtual void admit(const ClientFacts& client, verb::SignOnResp& answer, verb::SignOnEResp& enhanced) = 0;
    // The key of the client's password for this cipher, see password_cipher.h. Empty
    // for a client that has none: it is refused like one with a wrong password.
    virtual Secret passwordKey(const ClientFacts& client, std::uint8_t cipherType) = 0;
    // What only this client gets, and shows at its next sign-on: others who guess its password don't make
    // it wait. Empty where nobody guesses.
    virtual Secret ticket(const ClientFacts&) { return {}; }
    // The client has proven itself, or need not. Its last access, for the client to see.
    virtual dsDate signedOn(const ClientFacts& client) = 0;
};

struct ServerSession {
    ClientFacts client;
    ServerFunctions functions;  // as they were announced to this client
    std::uint8_t cipherType = 0;
    Secret key;  // empty without authentication
};

// rc::outOfSequence for a verb that does not belong here, 53 and others for a client that is not let in,
// rc::authenticationFailure for a wrong password; the client knows it then.
Rc signOnClient(CommObject& client, SignOnPolicy& policy, ServerSession& session);
// Has one that is signed on prove its password once more, as whoever may do more.
Rc proveClient(CommObject& client, SignOnPolicy& policy, ServerSession& session);

}  // namespace zar
