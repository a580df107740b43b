/*
 * Opens the connection to the agent on another machine and explains in plain words why it fails.
 * openAgent starts from the -agent option, while meetOffloadAgent and openAgentOf start from a
 * session and pass on which server it uses. All of them go through open, which tries the password
 * at hand, asks for others if there is a terminal, and remembers the address after success. Then
 * the line may be claimed for this node, by a sign-on at the common server, so that the agent can
 * show what is meant for this node alone.
 */
#include "programs/remote_agent.h"

#include <algorithm>

#include "base/codes.h"
#include "base/current.h"
#include "base/messages/global_rc.h"
#include "base/product.h"
#include "base/text/format.h"
#include "c2c/codes.h"
#include "c2c/file_transfer.h"
#include "c2c/known_agents.h"
#include "c2c/line_owner.h"
#include "c2c/remote_files.h"
#include "options/table/option_names.h"
#include "platform/text/text.h"
#include "reduction/codes.h"
#include "session/codes.h"
#include "session/prompts.h"
#include "session/session.h"
#include "settings/client_options.h"
#include "settings/current_options.h"
#include "settings/option_ids.h"
#include "system/codes.h"
#include "vm/mount/mount_list.h"

namespace zar {
namespace {

// With -agent, and -offloadnodename, it is the agent's.
Secret typedPassword(const CommandLine& line) {
    // The table resolves the typed name to an id, so the comparison doesn't depend on the
    // spelling. The first password wins; without one the result is empty.
    for (const CommandLine::Setting& setting : line.settings) {
        const OptionRow* const option = optGetOptionName(toUtf16(setting.name));
        if (option && option->id == OptionId::password) return Secret(std::string_view(setting.value));
    }
    return {};
}

// Lack of contact comes first, then the two kinds of mismatch that people can resolve themselves.
// Anything else gets the bare number. The version may be empty if the agent never told it.
std::string explain(Rc rc, const AgentCall& call, const std::string& version) {
    const std::string port = std::to_string(call.port);
    if (isCommFailure(rc))
        return "No agent answers at " + call.host + ", port " + port +
               ". 'zaragent' has to run there, and its port be open.";
    if (rc == rc::agentOfOtherLevel)
        return "The agent at " + call.host + " is of another version" +
               (version.empty() ? "" : ", " + version + ',') + " than this zarc, " +
               std::string(productVersion) + ". Install the same one on both machines.";
    if (rc == rc::agentOfOtherServer)
        return "The agent at " + call.host +
               " uses another backup server. Both machines need the same TCPSERVERADDRESS.";
    return formatNarrow("The agent at %s can't be used (%d).", call.host, rc.number());
}

Rc open(Console& console, const std::string& address, AgentCall& call, const Secret& password,
        AgentSession& agent) {
    const std::string who = "The agent at " + call.host;
    Rc rc = openKnownAgent(call, agent, password);
    // Before anybody is asked for a password, the agent has to be found. If it isn't, that reason
    // replaces noPassword, so nobody types a secret for a machine that doesn't answer.
    if (rc == rc::noPassword)
        if (const Rc found = agent.find(call); found.failed()) rc = found;
    // Up to three passwords are asked for, with tries at 0, 1 and 2. In the fourth round nothing
    // is asked, and the loop ends with the advice to set a new one.
    for (int tries = 0; rc == rc::authenticationFailure || rc == rc::noPassword; ++tries) {
        if (rc == rc::authenticationFailure) console.say(who + " does not take this password.");
        const std::optional<Secret> typed =
            tries < 3 ? console.askSecret("Password of the agent at " + call.host + ":") : std::nullopt;
        // With tries below 3, there was no terminal or the answer was empty; otherwise three were
        // refused. Both have been explained here, so the result must not go through explain again.
        if (!typed || typed->empty()) {
            if (tries < 3)
                console.fail(who + " wants its password. Type it once in a terminal, or add -password=WORD.");
            else
                console.fail("'sudo zaragent password' at " + call.host +
                             " sets a new one, or the first: before that none fits.");
            return rc::signOnCancelled;
        }
        call.password = *typed;
        rc = agent.open(call);
    }
    if (rc.failed()) return console.refuse(rc, explain(rc, call, agent.agent().version));
    // Only now, so that a mistyped address or a wrong password is never remembered.
    rememberAgent(address, call);
    return {};
}

// If the local list can't be read, nothing counts as shown elsewhere. An entry with a host name is
// one from another machine.
bool isShownElsewhere() {
    vmFileLevelRestoreLocalData shown;
    return shown.ReadData().ok() &&
           std::ranges::any_of(shown.dataSets(), [](const auto& one) { return !one.HostName.empty(); });
}

// What an agent shows to this node alone takes a sign-on at the server of both. Without one all else still
// goes, and nobody is asked for anything.
void showNode(AgentSession& agent) {
    // Answers the session's question about registration with a refusal, so that signing on can't
    // stop to ask. It has to outlive `present`, which makes it the current one for this scope.
    struct : SessionPrompts {
        Rc askRegistration(SessionObject&, Registration&) override { return rc::nodeUnknown; }
    } nobody;
    const Present<SessionPrompts> present(nobody);
    // A copy, so that the current options keep their password.
    auto options = std::make_shared<OptionSet>(*optGetCurrentOptions());
    (void)options->change([](clientOptions& changed) {
        // Left in, it would be sent to the backup server as the node's own password.
        changed.password = Secret();  // was typed for the agent
        return Rc();
    });
    // It asks the server when it first looks at its folders, and remembers the answer.
    if (const std::shared_ptr<SessionObject> owner = claimLine(agent.line(), options))
        (void)listRemoteFolder(agent.line(), "", [](const RemoteFile&) {});
    else if (GlobalRC* const status = globalRC())
        status->clearAllRC();
}

}  // namespace

Rc openAgent(Console& console, const CommandLine& line, AgentSession& agent) {
    AgentCall call;
    if (callTo(line.agent, call)) {
        call.who.asNode = optGetCurrentOptions()->nodeName;
        const Rc rc = open(console, line.agent, call, typedPassword(line), agent);
        // The extra sign-on is made only if a server is named and something from another machine
        // is shown here. Its outcome doesn't change rc: the agent is open either way.
        if (rc.ok() && !optGetCurrentOptions()->tcpServerAddress.empty() && isShownElsewhere())
            showNode(agent);
        return rc;
    }
    return console.refuse("-agent=" + line.agent +
                          " is no machine. For example: -agent=anna-pc or -agent=anna-pc:1581");
}

Rc meetOffloadAgent(Console& console, const CommandLine& line, SessionObject& session, AgentSession& agent) {
    const std::u16string node = session.options()->offloadNodeName;
    // Success without an agent: ok here doesn't mean that `agent` is open, so the caller has to
    // look at the option too.
    if (node.empty()) return {};
    if (session.attr.serverAddress.empty())
        return console.refuse(
            "-offloadnodename needs a server that both machines use: TCPSERVERADDRESS names it.");
    return openAgentOf(console, node, session, agent, typedPassword(line));
}

Rc openAgentOf(Console& console, std::u16string_view machine, SessionObject& session, AgentSession& agent,
               const Secret& password) {
    AgentCall call;
    const std::string address = addressOf(machine);
    if (!callTo(address, call)) return rc::invalidParameter;
    call.who.asNode = session.attr.names.node();
    call.server = session.attr.serverName;
    if (session.attr.onFailoverServer) call.primaryServer = session.attr.primaryServerName;
    const Rc rc = open(console, address, call, password, agent);
    if (rc.ok())
        (void)claimLine(session, agent.line());  // an older server can't tell: then the agent says so
    return rc;
}

void tellFolderIsClosed(Console& console, const CommandLine& line, const std::string& there) {
    console.fail(closedFolderText(line.agent, there));
}

}  // namespace zar
