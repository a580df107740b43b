// Opening a session from either side, and the commands of an administrator.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "base/secret.h"
#include "base/text/ds_date.h"
#include "session/sign_on/authentication.h"
#include "vserver/codec.h"
#include "wire/authentication_verbs.h"
#include "wire/server_verbs.h"
#include "wire/sign_on_verbs.h"

namespace zar {

// --- As the server ---

inline constexpr RequestParser<verb::Identify> vscuGetIdentifyRequest{};
inline constexpr RequestParser<verb::SignOnEnhanced> vscuGetSignOnEnhanced{};
inline constexpr VerbSender<verb::Ping> vscuSendPingResp{};

// The characters that stand for "any" come out as ASCII.
Rc vscuGetSignOn(const QzcVirtualServerSession& session, const ReceivedVerb& verb,
                 Parsed<verb::SignOn>& request);

// What all modes say of themselves, and allow.
void fillIn(verb::IdentifyResp& identity);
void fillIn(verb::SignOnResp& answer);
void fillIn(verb::SignOnEResp& answer);
Rc vscuSendIdentifyResp(QzcVirtualServerSession& session);
Rc vsuSendSignOnResp(QzcVirtualServerSession& session, std::uint8_t authentication, std::uint8_t resultCode);
Rc vsuSendSignOnEnhancedResp(QzcVirtualServerSession& session, std::uint8_t resultCode);
Rc vscuSendAuthResultEx(QzcVirtualServerSession& session, const dsDate& lastAccessNode,
                        const dsDate& lastAccessUserid, std::uint8_t resultCodeNode,
                        std::uint8_t resultCodeUserid);

// The command in clear; the session says whether it came enciphered. Commands may hold
// passwords: nothing shows them.
Rc vscuGetAdmCmd(const QzcVirtualServerSession& session, const ReceivedVerb& verb,
                 Parsed<verb::AdmCmd>& request, Secret& command);
// One line of the command's output, and the end with its result.
Rc vscuSendAdmCmdResp(QzcVirtualServerSession& session, std::u16string_view line);
Rc vscuSendAdmCmdResp(QzcVirtualServerSession& session, std::uint16_t result);

// --- As the client of another server ---

inline constexpr VerbSender<verb::Ping> vscuSendPing{};

// Tells a client who the storage agent is, and how the lines to both are protected. rc::outOfSequence when
// its names are too long.
Rc vscuSendSAIdentifyResponse(QzcVirtualServerSession& session, const verb::IdentifyResp& agent,
                              std::u16string_view serverSslInfo, std::u16string_view agentSslInfo);

}  // namespace zar
