// Opening a session from either side, and the commands of an administrator.
// Result codes of verbs become return codes by signOnRc and authResult.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "base/ds_date.h"
#include "base/secret.h"
#include "session/authentication.h"
#include "vserver/codec.h"
#include "wire/authentication_verbs.h"
#include "wire/server_verbs.h"
#include "wire/sign_on_verbs.h"

namespace zar {

// --- As the server ---

inline constexpr RequestParser<verb::Identify> vscuGetIdentifyRequest{};
inline constexpr RequestParser<verb::SignOnEnhanced> vscuGetSignOnEnhanced{};
inline constexpr RequestParser<verb::SignOnAsAdmin> vscuGetSignOnAsAdmin{};
inline constexpr RequestParser<verb::Ping> vscuGetPingRequest{};
inline constexpr AnswerParser<verb::SignOnAuth> vscuGetSignOnAuth{};
inline constexpr AnswerParser<verb::SignOnAuthEx> vscuGetSignOnAuthEx{};
inline constexpr VerbSender<verb::Ping> vscuSendPingResp{};

// The characters that stand for "any" come out as ASCII.
Rc vscuGetSignOn(const QzcVirtualServerSession& session, const ReceivedVerb& verb,
                 Parsed<verb::SignOn>& request);
// 136 for an enciphered owner above 80 bytes or platform above 116.
Rc vscuGetSignOnEnhanced2(const QzcVirtualServerSession& session, const ReceivedVerb& verb,
                          Parsed<verb::SignOnEnhanced2>& request);

Rc vscuSendIdentifyResp(QzcVirtualServerSession& session);
Rc vsuSendSignOnResp(QzcVirtualServerSession& session, std::uint8_t authentication, std::uint8_t resultCode);
Rc vsuSendSignOnEnhancedResp(QzcVirtualServerSession& session, std::uint8_t resultCode);
Rc vscuSendAuthResult(QzcVirtualServerSession& session, const dsDate& lastAccess, std::uint8_t resultCode);
Rc vscuSendAuthResultEx(QzcVirtualServerSession& session, const dsDate& lastAccessNode,
                        const dsDate& lastAccessUserid, std::uint8_t resultCodeNode,
                        std::uint8_t resultCodeUserid);
Rc vscuSendSignOnAsAdminResp(QzcVirtualServerSession& session);

// The command in clear; the session says whether it came enciphered. Commands may hold
// passwords: nothing shows them.
Rc vscuGetAdmCmd(const QzcVirtualServerSession& session, const ReceivedVerb& verb,
                 Parsed<verb::AdmCmd>& request, Secret& command);
// One line of the command's output, and the end with its result.
Rc vscuSendAdmCmdResp(QzcVirtualServerSession& session, std::u16string_view line);
Rc vscuSendAdmCmdResp(QzcVirtualServerSession& session, std::uint16_t result);

// --- As the client of another server ---

inline constexpr VerbSender<verb::Identify> vscuSendIdentify{};
inline constexpr VerbSender<verb::SignOnAuth> vscuSendSignOnAuth{};
inline constexpr VerbSender<verb::SignOnAuthEx> vscuSendSignOnAuthEx{};
inline constexpr VerbSender<verb::SignOff> vscuSendSignOff{};
inline constexpr VerbSender<verb::SignOffEnhanced> vscuSendSignOffEnhanced{};
inline constexpr VerbSender<verb::Ping> vscuSendPing{};
inline constexpr AnswerParser<verb::SignOnEResp> vscuGetSignOnEnhancedResp{};
inline constexpr AnswerParser<verb::SignOnResp> vscuGetSignOnResp{};
inline constexpr AnswerParser<verb::AuthResult> vscuGetAuthResult{};
inline constexpr AnswerParser<verb::AuthResultEx> vscuGetAuthResultEx{};

// 50 when the server lets the client in.
constexpr Rc signOnRc(std::uint8_t resultCode) {
    return resultCode + 50;
}

// From here on the session writes names in the server's character set and knows its functions.
Rc vscuGetIdentifyResp(QzcVirtualServerSession& session, Parsed<verb::IdentifyResp>& answer);
// Tells a client who the storage agent is. 136 when its names are too long.
Rc vscuSendSAIdentifyResponse(QzcVirtualServerSession& session, const verb::IdentifyResp& agent,
                              std::u16string_view agentSslInfo);

// The names of nodes and users are sent in capitals.
Rc vscuSendSignOn(QzcVirtualServerSession& session, verb::SignOn signOn, std::u16string id);
// In the version that the server reads.
Rc vscuSendSignOnEnhanced2(QzcVirtualServerSession& session, verb::SignOnEnhanced2 signOn,
                           std::u16string userid);

}  // namespace zar
