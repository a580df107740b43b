// Between a client, its storage agent and the server: who is where, which policy holds,
// and where the data of a transaction goes. And acting for other nodes.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "base/secret.h"
#include "base/text/ds_date.h"
#include "options/policy/policy_set.h"
#include "vserver/codec.h"
#include "wire/lan_free_options.h"
#include "wire/policy_verbs.h"
#include "wire/proxy_verbs.h"
#include "wire/server_verbs.h"
#include "wire/sign_on_verbs.h"

namespace zar {

// --- Storage agents ---

inline constexpr VerbSender<verb::GetClientInfo> vscuSendGetClientInfo{};

// The client's password and the options that its storage agent needs.
Rc vscuGetGetClientInfoResp(const QzcVirtualServerSession& session, const ReceivedVerb& verb,
                            Secret& verifier, LanFreeOptions& options);

// --- Policy sets ---

Rc vscuSendPSQryEnhanced(QzcVirtualServerSession& session, std::u16string node, std::u16string ssName);

// --- Acting for other nodes, and finding them ---

// Without addresses unless addressType is 1.
inline constexpr RequestParser<verb::CSQryPending> vscuGetCSQryPending{};
inline constexpr VerbSender<verb::CSQryPending> vscuSendCSQryPending{};
inline constexpr RequestParser<verb::ProxyNodeBegin> vscuGetProxyNodeBegin{};
inline constexpr RequestParser<verb::ProxyNodeQry> vscuGetProxyNodeQry{};
inline constexpr RequestParser<verb::RegisterCad> vscuGetRegisterCad{};

// --- What passes through to the server ---

// What the objects of an insert are bound to. Without a class, or without the copy group
// that the insert needs, the data goes to the server.
struct InsertBinding {
    bool known = false;
    std::uint32_t mgmtClass = 0, copyGroup = 0;
    bool archive = false;
};
// rc::outOfSequence only for a malformed verb; one that binds nothing leaves the binding unknown.
Rc vscuReadMCFromVerb(const QzcVirtualServerSession& session, const ReceivedVerb& verb,
                      const PolicySet* policy, InsertBinding& binding);

struct RestartInfo {
    std::uint8_t processLAN = 1, restart = 0;
    dsDate timeStamp;
};
// Of a no-query restore; other verbs give what stands above.
Rc vscuReadRestInfoFromVerb(const ReceivedVerb& verb, RestartInfo& info);

struct RestoreThroughAgent {
    std::optional<std::uint8_t> processLAN;  // none: the verb keeps its own
    std::u16string agentName;                // empty: likewise
    bool keepByteLimit = false;              // else it comes in KiB and leaves in bytes
};
// Rewrites a no-query restore in its buffer; other verbs stay as they are.
Rc vscuInsertRestInfoIntoVerb(const QzcVirtualServerSession& session, ReceivedVerb& verb,
                              RestoreThroughAgent way);

}  // namespace zar
