#include "programs/remote_agent.h"

#include <algorithm>
#include <charconv>
#include <fstream>

#include "base/file_replacement.h"
#include "base/format.h"
#include "options/node_name.h"
#include "options/option_names.h"
#include "platform/home.h"
#include "platform/path_map.h"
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

std::u16string entityOf(const AgentCall& call) {
    return toUtf16(call.host + ":" + std::to_string(call.port));
}

std::string listOfAgents() {
    return homeDirectory() + "/machine/agents";
}

// For 'zarc agents': nothing else depends on it.
void remember(const std::string& address) {
    std::vector<std::string> known = knownAgents();
    if (std::ranges::find(known, address) != known.end()) return;
    std::string lines;
    for (const std::string& other : known) lines += other + "\n";
    (void)replaceFile(windowsPathOf(listOfAgents()), lines + address + "\n");
}

// A program of the same user on the same machine can read the agent's own secret. Others need the
// password that is stored, or typed.
Rc openWithoutAsking(AgentCall& call, const Secret& typed, AgentSession& agent) {
    if (isThisMachine(call.host) && localServerPassword(call.password).ok())
        if (const Rc rc = agent.open(call); rc != rc::authenticationFailure) return rc;
    call.who.administrator = true;
    StoredLogin login;
    (void)pswdFGetOtherPswd(StoredKind::agent, entityOf(call), login);
    call.password = typed.empty() ? login.password : typed;
    return call.password.empty() ? rc::noPassword : agent.open(call);
}

}  // namespace

std::vector<std::string> knownAgents() {
    std::vector<std::string> addresses;
    std::ifstream file(listOfAgents());
    for (std::string line; std::getline(file, line);)
        if (!line.empty()) addresses.push_back(line);
    return addresses;
}

Rc openKnownAgent(const std::string& address, AgentSession& agent) {
    AgentCall call;
    if (!splitAddress(address, call)) return rc::invalidParameter;
    call.who.name = ownName();
    return openWithoutAsking(call, {}, agent);
}

Rc openAgent(Console& console, const CommandLine& line, AgentSession& agent) {
    AgentCall call;
    if (!splitAddress(line.agent, call)) {
        console.fail("-agent=" + line.agent +
                     " is no machine. For example: -agent=anna-pc or -agent=anna-pc:1581");
        return rc::invalidParameter;
    }
    call.who.name = ownName();
    const std::string who = "The agent at " + call.host;
    Rc rc = openWithoutAsking(call, typedPassword(line), agent);
    for (int tries = 0; rc == rc::authenticationFailure || rc == rc::noPassword; ++tries) {
        if (rc == rc::authenticationFailure) console.say(who + " does not take this password.");
        const std::optional<Secret> typed =
            tries < 3 ? console.askSecret("Password of the agent at " + call.host + ":") : std::nullopt;
        if (!typed || typed->empty()) {
            if (tries < 3)
                console.fail(who + " wants its password. Type it once in a terminal, or add -password=WORD.");
            return rc::signOnCancelled;
        }
        call.password = *typed;
        rc = agent.open(call);
    }
    if (rc.failed()) {
        console.fail(explain(rc, call));
        return rc;
    }
    if (call.who.administrator)
        (void)pswdFSetOtherPswd(StoredKind::agent, entityOf(call), {u"", call.password});
    remember(line.agent);
    return {};
}

}  // namespace zar
