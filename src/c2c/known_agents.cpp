/*
 * Turns a typed address into a call, signs on with a password that is at hand, and keeps what
 * worked. callTo comes first, since the stored password is looked up by the host and port it fills
 * in. rememberAgent comes after a successful openKnownAgent and relies on the password and the
 * administrator mark left in the call.
 */
#include "c2c/known_agents.h"

#include <ranges>

#include "base/text/strings.h"
#include "c2c/machine_list.h"
#include "options/node_name.h"
#include "platform/text/digits.h"
#include "platform/text/text.h"
#include "reduction/codes.h"
#include "session/sign_on/password_utilities.h"
#include "settings/client_options.h"
#include "settings/current_options.h"
#include "system/codes.h"
#include "system/machine/users.h"

namespace zar {
namespace {

constexpr std::string_view listOfAgents = "agents";

// "HOST:PORT"; numeric IPv6 addresses stand in brackets when a port follows.
bool splitAddress(const std::string& address, AgentCall& call) {
    call.port = static_cast<std::uint16_t>(optGetCurrentOptions()->httpPort);
    const std::size_t colon = address.rfind(':');
    // Several colons without a leading bracket are an IPv6 address and no port: "::1" stays whole
    // with the default port, while "[::1]:1500" gives "::1" and 1500.
    const bool bare = colon != address.npos && address.find(':') != colon && !address.starts_with('[');
    call.host = bare ? address : address.substr(0, colon);
    if (call.host.starts_with('[') && call.host.ends_with(']'))
        call.host = call.host.substr(1, call.host.size() - 2);
    if (bare || colon == address.npos || address.ends_with(']')) return !call.host.empty();
    return !call.host.empty() && readNumber(address.substr(colon + 1), call.port) && call.port != 0;
}

bool isThisMachine(std::string_view host) {
    return host == "localhost" || host.starts_with("127.") || host == "::1";
}

std::u16string ownName() {
    std::u16string user;
    if (psGetOwnerEx(user).failed()) return optComputerName();
    // Without a backslash rfind gives npos, and npos + 1 is 0, so the whole name is kept.
    return user.substr(user.rfind(u'\\') + 1) + u"@" + optComputerName();
}

std::u16string entityOf(const AgentCall& call) {
    return toUtf16(call.host + ":" + std::to_string(call.port));
}

}  // namespace

bool callTo(const std::string& address, AgentCall& call) {
    call.who = {ownName(), false};
    return splitAddress(address, call);
}

Rc openKnownAgent(AgentCall& call, AgentSession& agent, const Secret& typed) {
    // A program of the same user on the same machine can read the agent's own secret.
    if (isThisMachine(call.host) && localServerPassword(call.password).ok())
        if (const Rc rc = agent.open(call); rc != rc::authenticationFailure) return rc;
    // Reached only if the local secret wasn't available or was rejected. Other errors have been
    // returned, as another password would not help.
    call.who.administrator = true;
    StoredLogin login;
    (void)pswdFGetOtherPswd(StoredKind::agent, entityOf(call), login);
    call.password = typed.empty() ? login.password : typed;
    return call.password.empty() ? rc::noPassword : agent.open(call);
}

std::vector<std::string> knownAgents() {
    return readMachineList(listOfAgents);
}

std::string addressOf(std::u16string_view machine) {
    for (const std::string& known : knownAgents() | std::views::reverse) {  // the newest
        AgentCall call;
        if (splitAddress(known, call) && StriCmp(toUtf16(call.host), machine) == 0) return known;
    }
    return toUtf8(machine);
}

void rememberAgent(const std::string& address, const AgentCall& call) {
    // The agent's own secret is not stored; openKnownAgent reads it anew each time.
    if (call.who.administrator)
        (void)pswdFSetOtherPswd(StoredKind::agent, entityOf(call), {u"", call.password});
    (void)addToMachineList(listOfAgents, address);  // for people: nothing depends on it
}

}  // namespace zar
