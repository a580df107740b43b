/*
 * Carries out backup and archive commands on another machine through its agent. carryOutThere
 * picks the type of request from the command and its options; backUpThere refuses what can't be
 * passed on, opens the agent, sends the request and then listens to its news until it ends.
 * Progress and texts are printed here as they come, and the agent's exit status is merged into
 * this program's own. Commands of other kinds are refused.
 */
#include "programs/remote_commands.h"

#include <algorithm>
#include <atomic>
#include <ranges>

#include "base/current.h"
#include "base/global_rc.h"
#include "base/shutdown.h"
#include "c2c/remote_backup.h"
#include "platform/text.h"
#include "programs/command_line.h"
#include "programs/commands.h"
#include "programs/console.h"
#include "programs/remote_agent.h"

namespace zar {
namespace {

// The options that backUpThere or carryOutThere translates into the request. A new one must be
// handled there before it is added here, or it would be dropped silently.
constexpr std::string_view travelling[] = {"FILESONLY", "DIRSONLY",    "INCRBYDATE",
                                           "NOJOURNAL", "DESCRIPTION", "SNAPDIFF"};

// The other machine may use either kind of path. A drive has one letter, so ":\" must be found at
// index 1: "C:\data" passes and "data" doesn't.
bool isWholePath(std::string_view path) {
    return path.starts_with('/') || path.starts_with('\\') || path.find(":\\") == 1;
}

// What the other machine can't be told would be left out without a word.
std::string problemWith(const CommandLine& line) {
    // Goes through the options that this command knows, a list of words with blanks between them,
    // and stops at the first that is given but can't travel. An empty result means that all is
    // well.
    for (const std::string_view option :
         std::views::split(line.command->options, ' ') |
             std::views::transform([](auto word) { return std::string_view(word.begin(), word.end()); }))
        if (line.options.has(toUtf16(option)) &&
            std::ranges::find(travelling, option) == std::end(travelling))
            return "-" + std::string(option) + " can't be used with -agent.";
    for (const std::string& path : line.operands)
        if (!isWholePath(path)) return path + " needs a whole path: it lies on " + line.agent + ".";
    return line.operands.empty() ? "Which folder of " + line.agent + "?" : "";
}

// Subfolders are included unless a setting says no. One such setting is enough, even if another
// says yes.
bool wantsSubfolders(const CommandLine& line) {
    return std::ranges::none_of(line.settings, [](const CommandLine::Setting& setting) {
        return setting.name == "subdir" && setting.value.starts_with('n');
    });
}

Rc backUpThere(Console& console, const CommandLine& line, RequestType type) {
    // Everything is checked before the agent is opened, so a wrong command asks for no password.
    if (const std::string problem = problemWith(line); !problem.empty()) {
        console.fail(problem);
        return rc::invalidParameter;
    }
    AgentBackup backup;
    backup.type = type;
    backup.filesOnly = line.options.has(u"FILESONLY");
    backup.dirsOnly = line.options.has(u"DIRSONLY");
    backup.journaled = !line.options.has(u"NOJOURNAL");
    backup.description = line.options.value(u"DESCRIPTION");
    for (const std::string& path : line.operands)
        backup.operands.push_back({{{}, toUtf16(path), {}}, wantsSubfolders(line)});

    AgentSession agent;
    if (const Rc rc = openAgent(console, line, agent); rc.failed()) return rc;
    // Atomic, since the interrupt may come from outside this loop's flow. It is declared before
    // `interrupt`, so it still exists when the handler is taken away.
    std::atomic<bool> stopped{false};
    const StopAtInterrupt interrupt([&] { stopped = true; });
    Rc rc = askForBackup(agent.line(), backup);
    RemoteNews news;
    // An interrupt doesn't leave the loop. It is passed on when the agent next asks whether it may
    // go on, and the loop still waits for the end, which brings the exit status. A failed send or
    // receive ends it at once.
    while (rc.ok() && news.kind != RemoteNews::Kind::ended) {
        rc = hearOfBackup(agent.line(), news);
        if (rc.failed()) break;
        if (news.kind == RemoteNews::Kind::mayItGoOn) rc = letGoOn(agent.line(), !stopped);
        if (news.kind == RemoteNews::Kind::progress) console.progress(news.progress.line);
        if (news.kind == RemoteNews::Kind::text) console.say(news.text);
    }
    // Closes the progress display first, so that the message about a lost connection doesn't run
    // into it.
    console.endProgress();
    if (rc.failed()) {
        console.fail("The connection to " + line.agent + " is lost. What it has backed up is safe.");
        return rc;
    }
    // The status is only ever raised: 4 here and 8 there gives 8, while 8 here and 4 there stays
    // 8. The result is ok even then, as the failures are in the status.
    if (GlobalRC* const status = current<GlobalRC>(); status && status->getMax() < news.exitStatus)
        status->overrideMaxRCs(news.exitStatus);
    return {};
}

}  // namespace

Rc carryOutThere(Client&, Console& console, const CommandLine& line) {
    // Commands are recognised by the function that they run, not by their words. If both are
    // given, SNAPDIFF wins over INCRBYDATE.
    if (line.command->run == backUp) {
        const RequestType type = line.options.has(u"SNAPDIFF")     ? RequestType::snapDiff
                                 : line.options.has(u"INCRBYDATE") ? RequestType::incrByDate
                                                                   : RequestType::incremental;
        return backUpThere(console, line, type);
    }
    if (line.command->run == backUpSelected) return backUpThere(console, line, RequestType::selective);
    if (line.command->run == archiveFiles) return backUpThere(console, line, RequestType::archive);
    console.fail("'" + std::string(line.command->words) + "' works on this machine only, without -agent.");
    return rc::notOffered;
}

}  // namespace zar
