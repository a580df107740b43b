#include "programs/client.h"

#include "base/environment.h"
#include "options/node_name.h"
#include "platform/sockets.h"
#include "platform/text.h"
#include "programs/shown_names.h"
#include "session/password_utilities.h"
#include "session/session_check.h"
#include "session/sign_on.h"
#include "settings/current_options.h"

namespace zar {
namespace {

constexpr std::string_view firstOptions =
    "* Options of the backup client, one a line: NAME value\n"
    "* Without TCPSERVERADDRESS the backups stay in this folder, in \"storage\".\n"
    "* TCPSERVERADDRESS  backup.example.org\n"
    "* The server's password is asked for once and then kept here, enciphered.\n"
    "PASSWORDACCESS  GENERATE\n"
    "* EXCLUDE  \"/.../cache/.../*\"\n";

}  // namespace

Client::~Client() {
    if (session_) CloseSess(*session_);
    session_.reset();
    if (server_) {
        (void)server_->cleanUp(std::chrono::seconds(30));
        server_->stop();
    }
    server_.reset();
    promptsPresent_.reset();
    engine_.dsTerminate();
}

Rc Client::start(const CommandLine& line, std::vector<std::string> arguments) {
    EngineSettings settings;
    settings.arguments = std::move(arguments);
    settings.firstOptions = firstOptions;
    settings.parseArguments = [&line](OptionInput& input) {
        const Rc rc = applySettings(line.settings, input);
        clientOptions& options = input.options;
        const bool chosen = options.setBy[static_cast<std::size_t>(OptionId::ssl)] != 0;
        // What leaves this machine is nobody else's to read.
        if (!chosen && !options.tcpServerAddress.empty())
            options.ssl = !winsock::isLoopback(toUtf8(options.tcpServerAddress));
        if (input.options.tcpServerAddress.empty()) {
            input.options.commMethod = CommMethod::tsMem;
            input.options.password
                .clear();  // that of a server elsewhere; the own one has a secret of its own
        }
        return rc;
    };
    for (MessageOutput& output : settings.outputs)
        output = [this](std::u16string_view text) { console_.say(shownMessage(text)); };
    const Rc rc = engine_.dsInitProgram(std::move(settings));
    if (rc.ok())
        promptsPresent_.emplace(prompts_);
    else if (!engine_.report().messageGiven)
        console_.conclude(rc);
    return rc;
}

namespace {

std::u16string ownStorage() {
    return current<Environment>()->zarDir.value_or(u"") + u"\\storage";
}

}  // namespace

std::string Client::store() const {
    return server_ ? "in " + shownPath(ownStorage())
                   : "on " + toUtf8(optGetCurrentOptions()->tcpServerAddress);
}

Rc Client::startOwnServer() {
    server_.emplace(ownStorage());
    Secret password;
    if (Rc rc = localServerPassword(password); rc.failed()) return rc;
    if (Rc rc = server_->listenInProcess(); rc.failed()) return rc;
    return server_->registerNode(session_->attr.names.authorizingNode(), password);
}

Rc Client::openSession(std::shared_ptr<SessionObject>& session) {
    session_ = new_SessionObject();
    if (!session_) return rc::noMemory;
    fillStartUpFromOptions(*session_);
    if (optGetCurrentOptions()->commMethod == CommMethod::tsMem)
        if (Rc rc = startOwnServer(); rc.failed()) return rc;
    session = session_;
    return checkSession(*session_, CheckFor::options);
}

}  // namespace zar
