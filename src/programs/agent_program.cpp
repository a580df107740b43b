/*
 * Turns this machine into an agent that runs backups for others. run() starts the client and then
 * either stores a password or stays in listen(), where an acceptor hands each TLS connection to
 * serveVisitor. A backup that a visitor asks for is written out as command-line words, read back
 * by the ordinary reader and carried out with a copy of this machine's options. Meanwhile the
 * console passes what is said to the visitor's report and asks that report whether to go on.
 * Client, session and console are shared, so backUp lets one run in at a time.
 */
#include "programs/agent_program.h"

#include <cstdio>
#include <iostream>

#include "base/global_rc.h"
#include "base/mutex.h"
#include "base/os_version.h"
#include "base/shutdown.h"
#include "c2c/agent.h"
#include "options/node_name.h"
#include "platform/home.h"
#include "platform/text.h"
#include "programs/commands.h"
#include "programs/own_certificate.h"
#include "session/acceptor.h"
#include "session/password_utilities.h"
#include "settings/current_options.h"

namespace zar {
namespace {

// choosePassword stores under this key and passwordOf looks it up, so another value here would
// leave a password that is already set unfound.
constexpr std::u16string_view ownLogin = u"own";  // no host has a name without its port

// An administrator is measured by the password that choosePassword has stored, others by that of
// the local server. An empty Secret stands both for none set and for a failed lookup.
Secret passwordOf(const AgentVisitor& visitor) {
    Secret password;
    if (!visitor.administrator) return localServerPassword(password).ok() ? password : Secret();
    StoredLogin login;
    return pswdFGetOtherPswd(StoredKind::agent, ownLogin, login).ok() ? login.password : Secret();
}

// What a person would have typed.
CommandLine lineOf(const AgentBackup& backup) {
    std::vector<std::string> words;
    switch (backup.type) {
        case RequestType::incremental:
            words = {"incremental"};
            break;
        case RequestType::incrByDate:
            words = {"incremental", "-incrbydate"};
            break;
        case RequestType::snapDiff:
            words = {"incremental", "-snapdiff"};
            break;
        case RequestType::selective:
            words = {"selective"};
            break;
        case RequestType::archive:
            words = {"archive"};
            break;
        // Without a command in the line, backUp answers notOffered.
        default:
            return {};
    }
    if (backup.filesOnly) words.push_back("-filesonly");
    if (backup.dirsOnly) words.push_back("-dirsonly");
    // Each case that gets here has filled `words`, so words[0] exists. Runs with -incrbydate or
    // -snapdiff begin with "incremental" too and get the option as well.
    if (!backup.journaled && words[0] == "incremental") words.push_back("-nojournal");
    if (!backup.description.empty()) words.push_back("-description=" + backup.description);
    // Ends the options, so that a path that begins with a dash is still taken as an operand.
    words.push_back("--");
    // The three parts are joined as they are and bring their own separators: "/srv", "/data" and
    // "/a.txt" give "/srv/data/a.txt".
    for (const AgentOperand& operand : backup.operands)
        words.push_back(toUtf8(operand.names.fs + operand.names.hl + operand.names.ll));
    return readCommandLine(words);
}

// Those of this machine, and what was asked for.
std::shared_ptr<OptionSet> optionsFor(const AgentBackup& backup) {
    // A copy, so that what this visitor wants changes nothing for later runs. The first operand
    // decides about subfolders for the whole run.
    auto options = std::make_shared<OptionSet>(*optGetCurrentOptions());
    if (!backup.operands.front().subfolders)
        (void)options->change([](clientOptions& changed) {
            changed.subdir = false;
            changed.setBy[static_cast<std::size_t>(OptionId::subdir)] = 1;
            return Rc();
        });
    return options;
}

}  // namespace

// --- The console ---

void AgentConsole::say(std::string_view text) {
    // The lock is held while the report speaks, so turnTo can't take the report away in the middle
    // of a message.
    const std::lock_guard lock(mutex_);
    if (report_)
        report_->say(text);
    else
        Console::say(text);
}

// Only kept here; goesOn hands the latest line to the report together with the counters.
void AgentConsole::progress(std::string_view text) {
    const std::lock_guard lock(mutex_);
    line_ = text;
}

// While a report is set, nobody counts as sitting here, even if the agent was started in a
// terminal.
bool AgentConsole::isAttended() const {
    return !report_ && Console::isAttended();
}

// Asks the report at most every 500 ms and otherwise repeats what is known. After a question at 0
// ms, calls at 200 and 400 ms return at once and one at 500 ms asks again. A refusal sticks until
// turnTo.
bool AgentConsole::goesOn(const TaskletCounters& total) {
    constexpr std::chrono::milliseconds often(500);
    const std::lock_guard lock(mutex_);
    const auto now = std::chrono::steady_clock::now();
    if (stopped_ || !report_ || now < asked_ + often) return !stopped_;
    asked_ = now;
    if (!report_->goesOn(
            {line_, total.bytesTransferred, total.objectsInspected, total.objectsSent, total.objectsFailed}))
        stopped_ = true;
    return !stopped_;
}

// Forgets the refusal and the progress line of the visitor before, which would otherwise stop or
// mislabel the next run. The first question to the new report comes half a second later.
void AgentConsole::turnTo(AgentReport* report) {
    const std::lock_guard lock(mutex_);
    report_ = report;
    stopped_ = false;
    line_.clear();
    asked_ = std::chrono::steady_clock::now();
    beginAnew();
}

// --- Work ---

Rc AgentProgram::backUp(const AgentVisitor& who, const AgentBackup& backup, AgentReport& report,
                        int& exitStatus) {
    // Holds for each early return below; only carryOut replaces it.
    exitStatus = 12;
    // Who comes second is turned away at once instead of waiting. This lock lasts for the whole
    // run, while mutex_ is held just long enough to read or write the name, so the refusal needn't
    // wait for the backup.
    const std::unique_lock run(running_, std::try_to_lock);
    if (!run.owns_lock()) {
        const std::lock_guard lock(mutex_);
        report.say("It is busy with a backup that " + whoRuns_ + " has started.");
        return rc::busy;
    }
    {
        const std::lock_guard lock(mutex_);
        whoRuns_ = toUtf8(who.name);
    }
    const CommandLine line = lineOf(backup);
    // Checked before the console is turned, so a refused request leaves nothing to undo.
    if (!line.command || !line.problem.empty()) return rc::notOffered;

    console_.turnTo(&report);
    // Codes left by an earlier run would otherwise count towards this one.
    current<GlobalRC>()->clearAllRC();
    const OwnOptions own(optionsFor(backup));
    // How the backup went is told by exitStatus alone; the Rc below only says that it was run.
    exitStatus = carryOut(client_, console_, line);
    // Before the console is turned back, so that anything said while closing still reaches the
    // visitor. The report is the caller's and must not be kept after the return.
    client_.closeSession();
    console_.turnTo(nullptr);
    return {};
}

// --- The program ---

int AgentProgram::choosePassword() {
    // Asked for in a terminal, otherwise read as one line from standard input, so a script can
    // pipe it in.
    std::optional<Secret> chosen;
    if (console_.isAttended()) {
        chosen = console_.askNewSecret("Password that other machines need to use this agent:");
    } else if (std::string line; std::getline(std::cin, line)) {
        chosen.emplace(line);
        wipe(line.data(), line.size());
    }
    // Nothing entered, end of input or an empty line: what is stored stays as it was.
    if (!chosen || chosen->empty()) return 12;
    const Rc rc = pswdFSetOtherPswd(StoredKind::agent, ownLogin, {u"", *chosen});
    if (rc.failed()) console_.fail(rc, u"");
    return rc.ok() ? 0 : 12;
}

int AgentProgram::listen() {
    const std::string home = homeDirectory();
    ListenInfo info = ListenInfo::tcp(static_cast<std::uint16_t>(optGetCurrentOptions()->httpPort));
    info.tls = ownCertificate(home + "/agent.pem", home + "/agent.key");
    info.tlsRequired = true;
    if (!info.tls) {
        console_.fail(home + "/agent.pem and agent.key are no pair. Without them new ones are made.");
        return 12;
    }
    AgentDoor door;
    door.facts = [this] {
        const std::lock_guard lock(mutex_);
        return AgentFacts{optComputerName(), psGetOsName(), server_};
    };
    door.passwordOf = passwordOf;
    AcceptorObj acceptor([&](CommObject& line) { serveVisitor(line, door, *this); });
    if (acceptor.acceptorInit(info).failed()) {
        console_.fail("Port " + std::to_string(info.port) +
                      " can't be used: another program has it. -httpport=N names another one.");
        return 12;
    }
    // The door is captured by reference, so the port can be filled in now, but it has to be there
    // before start() lets visitors in.
    door.port = acceptor.port();
    if (const Rc rc = acceptor.start(u"Agent"); rc.failed()) return 12;

    pkCondBlock wished;
    const StopAtInterrupt interrupt([&] { wished.post(); });
    console_.say("Other machines can use this one at port " + std::to_string(door.port) + ".\nCertificate " +
                 info.tls->fingerprint());
    if (passwordOf({{}, true}).empty())
        console_.say("No password is set: only you can, on this machine. 'zaragent password' sets one.");
    // Output to a pipe or a file is buffered in full, and the wait below would hold these lines
    // back.
    std::fflush(stdout);
    // The wait needs the mutex held. It wakes every ten seconds to have strangers ended, and any
    // result but a timeout leaves the loop.
    const pkMutexGuard hold(wished.mutex());
    while (wished.timedWait(std::chrono::seconds(10)) == rc::timedOut)
        acceptor.endStrangers(std::chrono::minutes(1));
    // Running work is told to end first; then the acceptor has thirty seconds, and if that isn't
    // enough the exit status is 12.
    stop();
    return acceptor.stop(std::chrono::seconds(30)) ? 0 : 12;
}

int AgentProgram::run(std::vector<std::string> arguments) {
    const bool setsPassword = arguments.size() > 1 && arguments[1] == "password";
    // The first argument is the program's name and must be there. The reader wants a command, so
    // "incremental" is put in front: "-httpport=1600" is read as "incremental -httpport=1600".
    // Here that command only carries the options and isn't run.
    std::vector<std::string> words(arguments.begin() + (setsPassword ? 2 : 1), arguments.end());
    words.insert(words.begin(), "incremental");
    const CommandLine line = readCommandLine(words);
    if (!line.problem.empty() || !line.operands.empty()) {
        std::fprintf(stderr, "%s\n%s", line.problem.c_str(), agentUsage);
        return 12;
    }
    if (client_.start(line, std::move(arguments)).failed()) return 12;
    return setsPassword ? choosePassword() : listen();
}

}  // namespace zar
