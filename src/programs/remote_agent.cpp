#include "programs/remote_agent.h"

#include <charconv>

#include "base/format.h"
#include "options/node_name.h"
#include "options/option_names.h"
#include "platform/text.h"
#include "session/password_utilities.h"
#include "settings/current_options.h"
#include "system/users.h"

namespace zar {
namespace {

// "HOST:PORT"; numeric IPv6 addresses stand in brackets when a port follows.
bool splitAddress(const std::string& address, AgentCall& call) {
    call.port = static_cast<std::uint16_t>(optGetCurrentOptions()->httpPort);
    const std::size_t colon = address.rfind(':');
    const bool bare = colon != address.npos && address.find(':') != colon && !address.starts_with('[');
    call.host = bare ? address : address.substr(0, colon);
    if (call.host.starts_with('[') && call.host.ends_with(']'))
        call.host = call.host.substr(1, call.host.size() - 2);
    if (bare || colon == address.npos || address.ends_with(']')) return !call.host.empty();
    const char* const end = address.data() + address.size();
    const auto [stopped, error] = std::from_chars(address.data() + colon + 1, end, call.port);
    return !call.host.empty() && error == std::errc() && stopped == end && call.port != 0;
}

bool isThisMachine(std::string_view host) {
    return host == "localhost" || host.starts_with("127.") || host == "::1";
}

std::u16string ownName() {
    std::u16string user;
    if (psGetOwnerEx(user).failed()) return optComputerName();
    return user.substr(user.rfind(u'\\') + 1) + u"@" + optComputerName();
}

// With -agent it is the agent's.
Secret typedPassword(const CommandLine& line) {
    for (const CommandLine::Setting& setting : line.settings) {
        const OptionName* const option = optGetOptionName(toUtf16(setting.name));
        if (option && option->id == OptionId::password) return Secret(std::string_view(setting.value));
    }
    return {};
}

std::string explain(Rc rc, const AgentCall& call) {
    const std::string port = std::to_string(call.port);
    if (isCommFailure(rc))
        return "No agent answers at " + call.host + ", port " + port +
               ". 'zaragent' has to run there, and its port be open.";
    if (rc == agentOfOtherLevel)
        return "The agent at " + call.host + " is of another version than this zarc.";
    return formatNarrow("The agent at %s can't be used (%d).", call.host, rc.number());
}

}  // namespace

Rc openAgent(Console& console, const CommandLine& line, AgentSession& agent) {
    AgentCall call;
    if (!splitAddress(line.agent, call)) {
        console.fail("-agent=" + line.agent +
                     " is no machine. For example: -agent=anna-pc or -agent=anna-pc:1581");
        return rc::invalidParameter;
    }
    call.who.name = ownName();
    // A program of the same user on the same machine can read the agent's own secret.
    if (isThisMachine(call.host) && localServerPassword(call.password).ok()) {
        const Rc rc = agent.open(call);
        if (rc.ok()) return rc;
        if (rc != rc::authenticationFailure) {
            console.fail(explain(rc, call));
            return rc;
        }
    }
    call.who.administrator = true;
    const std::u16string entity = toUtf16(call.host + ":" + std::to_string(call.port));
    StoredLogin login;
    call.password = typedPassword(line);
    if (call.password.empty() && pswdFGetOtherPswd(StoredKind::agent, entity, login).ok())
        call.password = login.password;
    for (int tries = 0;; ++tries) {
        if (call.password.empty()) {
            const std::optional<Secret> typed =
                console.askSecret("Password of the agent at " + call.host + ":");
            if (!typed || typed->empty()) {
                console.fail("The agent at " + call.host +
                             " wants its password. Type it once in a terminal, or add -password=WORD.");
                return rc::signOnCancelled;
            }
            call.password = *typed;
        }
        const Rc rc = agent.open(call);
        if (rc.ok()) {
            if (login.password != call.password)
                (void)pswdFSetOtherPswd(StoredKind::agent, entity, {u"", call.password});
            return rc;
        }
        if (rc != rc::authenticationFailure || tries == 3) {
            console.fail(rc == rc::authenticationFailure ? "Wrong password." : explain(rc, call));
            return rc;
        }
        console.say("The agent at " + call.host + " does not take this password.");
        call.password.clear();
    }
}

}  // namespace zar
