// The administrative client: asks a storage server who has backed up, what is full and whether
// all is sound, and changes what its owner decides. See src/admin.
#include <algorithm>
#include <cstdio>
#include <optional>
#include <span>
#include <utility>

#include "admin/admin_client.h"
#include "admin/console.h"
#include "admin/crash_report.h"
#include "admin/options.h"
#include "base/codes.h"
#include "base/current.h"
#include "base/files/files.h"
#include "base/messages/messages.h"
#include "base/text/dates.h"
#include "base/text/strings.h"
#include "base/threads/shutdown.h"
#include "engine/engine.h"
#include "localdb/codes.h"
#include "options/files/chosen_store.h"
#include "platform/files/home.h"
#include "platform/names/path_map.h"
#include "platform/processes/console.h"
#include "platform/text/text.h"
#include "programs/commands/server_command.h"
#include "programs/known_stores.h"
#include "programs/shown_names.h"
#include "programs/version.h"
#include "session/codes.h"
#include "session/prompts.h"
#include "session/session.h"
#include "session/sign_on/password_change.h"
#include "settings/client_options.h"
#include "settings/current_options.h"
#include "storage/admin/command.h"
#include "storage/storage_server.h"
#include "storage/store_folder.h"
#include "system/codes.h"
#include "system/machine/users.h"

namespace {

using namespace zar;

constexpr int failed = 12;
constexpr char usage[] =
    "zaradmc [-id=NAME] [-OPTION...] [COMMAND]\n"
    "\n"
    "  zaradmc -tcpserveraddress=HOST -id=ANNA   a conversation with the server there\n"
    "  zaradmc -storage=FOLDER                   the same for a folder of one's own,\n"
    "                                            without a password\n"
    "  zaradmc help                              lists the commands\n"
    "  zaradmc -tcpserveraddress=HOST -id=ANNA -consolemode\n"
    "                                            shows what the server says\n"
    "For scripts: -outfile=FILE -commadelimited -dataonly=yes -itemcommit -noconfirm\n";
constexpr std::string_view firstOptions =
    "# Options of zarc and zaradmc, one a line: NAME value\n"
    "# TCPSERVERADDRESS  backup.example.org\n";

Rc readOptions(admState& state, OptionInput& input, const std::vector<std::string>& arguments) {
    // Set before the arguments are read, so that they can still replace it. The defaults further
    // down come after them, because they fill only what is empty by then.
    input.options.passwordAccess = PasswordAccess::prompt;
    const Rc rc = admProcessArgs(state, input, {arguments.begin() + 1, arguments.end()});
    optChooseStore(input.options);
    const bool isLocal = input.options.tcpServerAddress.empty();
    // Without a server address the backups are in a folder here, and a name is filled in so that
    // askNode has nothing to ask. For a server elsewhere the name stays empty and is asked for.
    if (isLocal && input.options.nodeName.empty()) input.options.nodeName = u"OWNER";
    if (input.options.storage.empty()) input.options.storage = windowsPathOf(homeDirectory() + "/storage");
    return rc;
}

struct NoticeText {
    SessionNotice notice;
    MessageNumber text;
};
// A notice may have several rows: registrationImpossible prints message 1801 and then 1507,
// because notice() goes on after a hit. The order of the rows is the order of the messages, and a
// notice without a row prints nothing.
constexpr NoticeText notices[] = {
    {SessionNotice::registrationImpossible, 1801},
    {SessionNotice::registrationImpossible, 1507},
    {SessionNotice::registrationFailed, 1801},
    {SessionNotice::failed, 5844},
    {SessionNotice::passwordChanged, 11313},
    {SessionNotice::authenticationOff, 1144},
    {SessionNotice::wrongPassword, 1051},
    {SessionNotice::storedPasswordWrong, 1502},
    {SessionNotice::passwordReadable, 1503},
    {SessionNotice::passwordRejected, 1262},
    {SessionNotice(259), 304},
    {SessionNotice(260), 305},
    {SessionNotice(261), 306},
    {SessionNotice(262), 307},
    {SessionNotice::retriesUsedUp, 8006},
};

// What sessions ask and tell the people at the console.
class ConsolePrompts : public SessionPrompts {
public:
    // Whether somebody can be asked: not in batch mode.
    explicit ConsolePrompts(const bool& asks) : asks_(asks) {}

    // rc::signOnCancelled without an answer.
    Rc askNode(SessionObject&, NodeQuestion& question) override {
        // A node that is known already is kept, even when nobody can be asked.
        if (!question.node.empty()) return {};
        if (!mayAsk()) return rc::signOnCancelled;
        nlFprintf(stderr, 18020);
        const std::optional<std::string> line = clcReadConsoleLine();
        std::fputc('\n', stderr);
        // The end of the input, an empty line and more than 64 bytes all count as no answer. The
        // length is taken before the conversion to UTF-16, so a letter outside ASCII counts more
        // than once.
        if (!line || line->empty() || line->size() > 64) return rc::signOnCancelled;
        question.node = toUtf16(*line);
        cuUpperNameW(question.node);
        return {};
    }

    // The option PASSWORD comes first.
    Rc askPassword(SessionObject&, const SignOnName&, Secret& password) override {
        const Options options = optGetCurrentOptions();
        // std::exchange returns the old flag and sets it, so the password from the options is
        // handed out once. When the question comes again, as after a refusal, the person at the
        // console is asked and the same password is not sent forever. Without such a password the
        // flag is not touched.
        if (!options->password.empty() && !std::exchange(optionTaken_, true)) {
            password = options->password;
            return {};
        }
        return mayAsk() ? clcReadPassword(password, longestPassword) : rc::authenticationFailure;
    }

    // The first message is printed even when nobody can be asked. An old password that is missing
    // comes through askPassword, so the option PASSWORD can still supply it if it has not been
    // used yet.
    Rc askNewPassword(SessionObject& session, PasswordChange& change) override {
        nlFprintf(stderr, 11344);
        if (!mayAsk()) return rc::passwordExpired;
        if (change.oldPassword.empty())
            if (const Rc rc = askPassword(session, change.who, change.oldPassword); rc.failed()) return rc;
        nlFprintf(stderr, 3003);
        return clcReadNewPassword(change.newPassword, longestNewPassword, 11345);
    }

    Rc askMissingPasswords(SessionObject&, PasswordChange& change) override {
        // Only the empty ones are asked for. The old password is read from the console directly,
        // past askPassword, so the option PASSWORD plays no part here.
        if (!mayAsk()) return rc::authenticationFailure;
        if (change.oldPassword.empty())
            if (const Rc rc = clcReadPassword(change.oldPassword, longestPassword); rc.failed()) return rc;
        return change.newPassword.empty() ? clcReadNewPassword(change.newPassword, longestNewPassword, 11345)
                                          : rc::success;
    }

    // Nobody becomes an administrator so.
    Rc askRegistration(SessionObject&, Registration&) override { return {}; }

    // Nobody is asked in either case. A first meeting shows the fingerprint for comparison and
    // goes on, while a changed certificate ends with rc::certificateRefused.
    Rc meetServer(const ServerMeeting& meeting) override {
        std::fprintf(stderr, "%s %s.\nIts certificate is %s; the server shows the same when it starts.\n",
                     meeting.server.c_str(),
                     meeting.hasChanged
                         ? "shows another certificate than before. Somebody else may answer in its place"
                         : "is met for the first time",
                     meeting.fingerprint.c_str());
        return meeting.hasChanged ? rc::certificateRefused : rc::success;
    }

    void notice(SessionObject&, SessionNotice notice) override {
        for (const NoticeText& each : notices)
            if (each.notice == notice) nlFprintf(stderr, each.text);
    }

    void signedOn(SessionObject& session, const SignedOnNotice& notice) override {
        const FourPartVersion& version = notice.serverVersion;
        nlPrintf(11109);
        nlPrintf(11110, notice.serverName, notice.serverType);
        nlPrintf(11111, version.version, version.release, version.level, version.sublevel);
        const DateTexts now = dateToStrings(notice.serverDate), last = dateToStrings(notice.lastAccess);
        nlPrintf(11112, now.date, now.time);
        // A last access of zero means there is no date to show, so its line is left out.
        if (!notice.lastAccess.isZero()) nlPrintf(11113, last.date, last.time);
        if (session.attr.mode == SessionMode::failover) nlPrintf(14060);
    }

    void passwordExpires(SessionObject&, std::optional<std::uint16_t> days) override {
        if (days) nlPrintf(8004, *days);
    }

private:
    bool mayAsk() const { return asks_ && psCanPromptUser(); }

    // A reference, not a copy: the bool must outlive this object. In main it is declared just
    // before the prompts.
    const bool& asks_;
    bool optionTaken_ = false;
};

// Serves the folder inside this process, beside others that do.
class OwnServer {
public:
    // Goes from the folder to the store, then to its settings, and last to the server, and each
    // step needs the one before. A failure prints its reason and leaves what was made so far to
    // the destructor.
    Rc start() {
        const std::u16string folder = optGetCurrentOptions()->storage;
        shown_ = typedPathOf(folder);
        const StoreState state = KnownStores(homeDirectory()).stateOf(shown_, StoreUse::look);
        // A refusal ends the start, while a remark is only printed and the start goes on.
        if (state.rc.failed()) return fail(state.refusal);
        if (!state.remark.empty()) std::fprintf(stderr, "%s\n", state.remark.c_str());
        if (!psFileExists(folder + u"\\data"))
            return fail("There are no backups in " + shown_ +
                        ". 'zaradmc -storage=FOLDER COMMAND' asks about those in another folder.");
        leftToOwner_.emplace(shown_);
        StoreFolder& store = store_.emplace(folder);
        if (const Rc rc = store.open(); rc.failed()) return fail(failureText(rc, shown_, Issue::logged));
        // The settings are looked up by the name the opened store gives, so this can't be done
        // before open().
        const std::u16string opened = store.nameOf({});
        StorageSettings settings;
        std::string problem;
        const std::u16string file = settingsFileOf(opened);
        if (readSettingsOfStore(file, settings, problem).failed()) return fail(problem);
        server_.emplace(store, std::move(settings));
        if (file != copiedSettingsOf(opened)) server_->followSettings(file);  // the server overwrites that
        const Rc rc = server_->listenInProcess();
        if (rc.ok()) return rc;
        return fail(rc == rc::dbCorrupt ? damagedCatalogueText(shown_)
                                        : failureText(rc, shown_, Issue::logged));
    }
    ~OwnServer() {
        // Without a server the start did not get that far, and the members are simply destroyed.
        // Otherwise the server is given 30 seconds to finish and goes first, because it was built
        // on the store, which is destroyed with the other members after this body.
        if (!server_) return;
        (void)server_->cleanUp(std::chrono::seconds(30));
        server_.reset();
        leftToOwner_.reset();
    }

private:
    static Rc fail(const std::string& why) {
        std::fprintf(stderr, "%s\n", why.c_str());
        // The code is the same for all reasons, since main tests only for failure and the text has
        // been printed.
        return rc::notFound;
    }

    std::string shown_;
    std::optional<LeftToOwner> leftToOwner_;
    std::optional<StoreFolder> store_;
    std::optional<StorageServer> server_;
};

// What can be typed is the same whatever there is to ask about, and whoever asks.
bool asksForCommands(const std::vector<std::string>& arguments) {
    // Needs at least two arguments, which main checks first; with fewer, size() - 2 would wrap
    // around. For "zaradmc -storage=/a help" the size is 3 and `others` holds the one word in
    // between. For "zaradmc help" it is empty, and all_of holds.
    const auto others = std::span(arguments).subspan(1, arguments.size() - 2);
    return StriCmp(arguments.back(), "help") == 0 &&
           std::ranges::all_of(others, [](const std::string& one) { return one.starts_with("-storage="); });
}
void showCommands() {
    for (const CommandRow& row : adminCommands())
        std::printf("%s %s\n    %s\n", std::string(row.words).c_str(), std::string(row.usage).c_str(),
                    std::string(row.help).c_str());
}

}  // namespace

int main(int argc, char** argv) {
    beginInOrder();
    const std::vector<std::string> arguments(argv, argv + argc);
    // The copy was made first, and from here on the program reads its words only from there.
    hideArguments(argc, argv);
    // Version, help and the list of commands are answered before the engine starts, so they work
    // without readable options or a store.
    if (tellsVersion("zaradmc", arguments)) return 0;
    for (const std::string& argument : arguments)
        if (argument == "-h" || argument == "-help" || argument == "--help") {
            std::fputs(usage, stdout);
            return 0;
        }
    if (arguments.size() > 1 && asksForCommands(arguments)) {
        showCommands();
        return 0;
    }

    // Declared before the engine settings, whose callback keeps a reference to it and fills it
    // while the engine starts.
    admState state;
    const std::string home = homeDirectory();
    if (const std::string why = strangersHomeText(home, arguments); !why.empty()) {
        std::fprintf(stderr, "%s\n", why.c_str());
        return failed;
    }
    // Made before the engine and therefore destroyed after it, when the engine has finished with
    // the files there.
    const LeftToOwner atEnd(home);
    Engine engine;
    EngineSettings settings;
    settings.program = ProgramType::admin;
    settings.arguments = argumentsForEngine(arguments);
    settings.firstOptions = firstOptions;
    settings.parseArguments = [&](OptionInput& input) { return readOptions(state, input, arguments); };
    if (const Rc rc = engine.dsInitProgram(std::move(settings)); rc.failed()) {
        // A full home folder is named first, as a reason that can be acted on. The general text
        // with the return code comes only if the engine has not given a message itself.
        if (const std::string why = fullHomeText(home); !why.empty())
            std::fprintf(stderr, "%s\n", why.c_str());
        else if (!engine.report().messageGiven)
            std::fprintf(stderr, "The program could not start in %s: return code %d.\n", home.c_str(),
                         rc.number());
        return failed;
    }

    const CrashReports crashReports(windowsPathOf(home));
    int status = failed;
    {
        // Batch mode alone does not forbid questions: they are off only when the input is no
        // terminal either.
        const bool asks = state.mode != AdminMode::batch || inputIsTerminal();
        ConsolePrompts prompts(asks);
        const Present<SessionPrompts> promptsPresent(prompts);
        // Declared outside the condition so that it lasts to the end of the block. The session is
        // reset before that, while the server it talks to is still there, and both are gone when
        // the engine terminates.
        std::optional<OwnServer> server;
        const bool isLocal = optGetCurrentOptions()->tcpServerAddress.empty();
        if (isLocal && state.follows()) {
            std::fputs("Which server is to be followed? Add -tcpserveraddress=HOST and -id=NAME.\n", stderr);
            return failed;
        }
        if (isLocal && server.emplace().start().failed()) return failed;
        state.session = new_SessionObject();
        if (!state.session) return failed;
        {
            // The handler refers to `state` and is there only while admMain runs, so no interrupt
            // reaches it once the session is being taken down.
            const StopAtInterrupt atInterrupt([&] { admStop(state); });
            status = admMain(state);
        }
        state.session.reset();
    }
    engine.dsTerminate();
    return status;
}
