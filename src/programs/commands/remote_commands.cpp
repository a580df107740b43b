// Commands that another machine carries out for this one: "zarc -agent=HOST incremental /srv".
#include <algorithm>
#include <atomic>

#include "base/codes.h"
#include "base/messages/global_rc.h"
#include "base/text/dates.h"
#include "base/text/display_numbers.h"
#include "base/text/format.h"
#include "base/text/strings.h"
#include "base/threads/shutdown.h"
#include "c2c/codes.h"
#include "c2c/file_transfer.h"
#include "c2c/known_agents.h"
#include "c2c/remote_backup.h"
#include "c2c/remote_files.h"
#include "c2c/remote_query.h"
#include "c2c/sessions.h"
#include "c2c/wanted_detail.h"
#include "filedata/codes.h"
#include "localdb/codes.h"
#include "options/codes.h"
#include "options/table/option_names.h"
#include "options/table/option_there.h"
#include "platform/names/path_map.h"
#include "platform/text/letters.h"
#include "platform/text/text.h"
#include "programs/agent_words.h"
#include "programs/command_line.h"
#include "programs/commands/commands.h"
#include "programs/commands/exposed_machines.h"
#include "programs/commands/found_lists.h"
#include "programs/console.h"
#include "programs/remote_agent.h"
#include "programs/stored_run.h"
#include "programs/subfolders.h"
#include "reduction/codes.h"
#include "settings/client_options.h"
#include "settings/current_options.h"
#include "settings/option_ids.h"
#include "system/codes.h"
#include "vm/files_back/codes.h"

namespace zar {
namespace {

// Refuses what can't go along to another machine, carries the rest there over an AgentSession and
// shows what comes back. carryOutThere checks the typed settings, finds the command in the table
// `there` and runs its handler. Backups and restores fill a request and leave it to followThere,
// which sends it and listens until the other side has ended. Queries, kill and the file commands
// use the session themselves and print from callbacks or from collected lists. An exit status from
// there reaches this program through endAs and the global RC. showAgents stands apart: it puts one
// question to the known agents together.
bool isWholePath(std::string_view path) {
    return path.starts_with('/') || path.starts_with('\\') || path.find(":\\") == 1;
}

// Tests only the application bit of the option's sources. A value that came from elsewhere doesn't
// count, so callers can tell what was asked for in this run from what merely applies here.
bool isTyped(OptionId id) {
    return optGetCurrentOptions()->setBy[static_cast<std::size_t>(id)] & optionSource::application;
}

// What the other machine can't be told would be left out without a word.
std::string problemWith(const CommandLine& line) {
    // These two are refused by name because they would choose another owner of the backups. The
    // message is built from the option's own name in small letters.
    for (const OptionId id : {OptionId::asNodeName, OptionId::nodeName})
        if (isTyped(id))
            return "-" + asciiLower(toUtf8(optNameOfId(id))) +
                   " can't be used with -agent: the backups are those of " + line.agent + ".";
    // refusedOn gives the name of an option, or an empty string when there is none to refuse.
    if (const std::string option = line.options.refusedOn(optionBy::agent); !option.empty())
        return "-" + option + " can't be used with -agent.";
    return {};
}

// ... of a command whose operands are files.
std::string problemWithFiles(const CommandLine& line) {
    // The options are judged before the operands, and only the first problem is told.
    if (std::string problem = problemWith(line); !problem.empty()) return problem;
    // "/srv" and "C:\data" pass, the latter because ":\" stands at index 1. "data" is refused: a
    // relative path would depend on a current folder, and the one here means nothing there.
    for (const std::string& path : line.operands)
        if (!isWholePath(path)) return path + " needs a whole path: it lies on " + line.agent + ".";
    // An empty string means that there is no problem, and callers test for just that. Missing
    // operands are a problem here, so commands that may go without them have to call problemWith
    // instead.
    return line.operands.empty() ? "Which folder of " + line.agent + "?" : "";
}

// What went wrong there was told by the other machine; here only the exit status follows.
Rc endAs(int exitStatus) {
    GlobalRC* const status = globalRC();
    // The status is only raised. With a maximum of 4 so far, 8 replaces it; with 8 so far, 4
    // changes nothing. The Rc returned is a plain success, so the caller sees no failure to report
    // a second time.
    if (status && status->getMax() < exitStatus) status->overrideMaxRCs(exitStatus);
    return {};
}

// Carries `request` out there and shows how it goes.
Rc followThere(Console& console, const CommandLine& line, const std::function<Rc(CommObject&)>& request) {
    AgentSession agent;
    if (const Rc rc = openAgent(console, line, agent); rc.failed()) return rc;
    // An interrupt only sets this flag. The work is stopped when the other machine next asks
    // whether it may go on and gets false for an answer, so it can still end in order and send its
    // last news.
    std::atomic<bool> stopped{false};
    // Declared after the flag that it writes to, so it is destroyed before it.
    const StopAtInterrupt interrupt([&] { stopped = true; });
    Rc rc = request(agent.line());
    RemoteNews news;
    // A failed request skips the loop altogether, and a failed answer to mayItGoOn ends it. Either
    // way rc tells below that the exchange itself broke down, as opposed to work that failed
    // there.
    while (rc.ok() && news.kind != RemoteNews::Kind::ended) {
        rc = hearOfBackup(agent.line(), news);
        if (rc.failed()) break;
        if (news.kind == RemoteNews::Kind::mayItGoOn) rc = letGoOn(agent.line(), !stopped);
        if (news.kind == RemoteNews::Kind::progress && !news.progress.line.empty())
            console.progress(news.progress.line);
        if (news.kind == RemoteNews::Kind::text) console.say(news.text);
    }
    // The progress line is closed before any closing message is printed.
    console.endProgress();
    if (rc.failed())
        return console.refuse(rc,
                              "The connection to " + line.agent + " is lost. What it has done so far stays.");
    // A status other than 0 wins over the result: with 8 and a failed result nothing more is said
    // here. Only a failed result with status 0 is told below, with the text that came along or,
    // failing that, with the agent's name.
    if (news.exitStatus != 0 || news.result.ok()) return endAs(news.exitStatus);
    return news.text.empty() ? console.refuse(news.result, toUtf16(line.agent))
                             : console.refuse(news.result, news.text);
}

Rc backUpThere(Console& console, const CommandLine& line) {
    const std::string_view command = line.command->words;
    // Tells the two kinds apart by the words in the table: "incremental", "selective" and
    // "archive" take files, while "backup image" and its like begin with "backup ". A new entry
    // has to keep to this, or its operands are checked by the wrong rule.
    const bool areFiles = !command.starts_with("backup ");
    if (const std::string problem = areFiles ? problemWithFiles(line) : problemWith(line); !problem.empty())
        return console.refuse(problem);
    AgentBackup backup;
    backup.type = backupTypeOf(line);
    backup.filesOnly = line.options.kinds() == ObjType::file;
    backup.dirsOnly = line.options.kinds() == ObjType::directory;
    backup.journaled = !line.options.has(u"NOJOURNAL");
    backup.description = line.options.value(u"DESCRIPTION");
    // typedWords reads the request as filled so far, so the fields above have to be set before
    // this line.
    backup.more = optionsBeside(typedWords(backup), line);
    // Has to follow the assignment above, which would overwrite anything added earlier.
    addWantedDetail(backup.more);
    // Without a typed choice a backup goes into subfolders; restores and queries below take the
    // opposite default.
    for (const std::string& path : line.operands)
        backup.operands.push_back({{{}, toUtf16(path), {}}, typedSubfolders().value_or(true)});
    if (backup.operands.empty()) backup.operands.emplace_back();  // what the options there name
    // The request is captured by reference. That holds because followThere calls the function
    // before it returns, while `backup` still exists.
    return followThere(console, line, [&](CommObject& agent) { return askForBackup(agent, backup); });
}

// What is to take the others stands behind them and ends in a separator: only the other machine knows its
// folders.
Rc restoreThere(Console& console, const CommandLine& line) {
    // Only a typed value is taken over; a setting from elsewhere on this machine must not decide
    // what is replaced on the other one. Prompt thus has two meanings here, nothing typed or
    // really typed, and `asks` keeps them apart so that only the second is refused.
    const Replace replace = isTyped(OptionId::replace) ? optGetCurrentOptions()->replace : Replace::prompt;
    const bool asks = isTyped(OptionId::replace) && replace == Replace::prompt;
    const RestoreFunc type = restoreTypeOf(line);
    const bool areFiles = type == RestoreFunc::restore || type == RestoreFunc::retrieve;
    // A retrieve may go without operands, since a description can select the files. A restore
    // without them is still asked which folder it means.
    const bool isAll = type == RestoreFunc::retrieve && line.operands.empty();  // of a description
    // The first condition that holds gives the message. The last two choose the check: problemWith
    // where operands may be missing or aren't paths, problemWithFiles for the others.
    const std::string problem = line.options.has(u"INACTIVE")       ? "-inactive can't be used with -agent."
                                : !typedSubfolders().value_or(true) ? "-subdir=no can't be used with -agent."
                                : asks               ? "-replace=prompt can't be used with -agent: "
                                                       "nobody can be asked there."
                                : isAll || !areFiles ? problemWith(line)
                                                     : problemWithFiles(line);
    if (!problem.empty()) return console.refuse(problem);
    AgentRestore restore;
    restore.type = type;
    restore.latest = line.options.has(u"LATEST");
    restore.ifNewer = line.options.has(u"IFNEWER");
    restore.filesOnly = line.options.kinds() == ObjType::file;
    restore.dirsOnly = line.options.kinds() == ObjType::directory;
    // Without a typed date a default dsDate goes along.
    restore.pitDate = line.options.pitDate.value_or(dsDate());
    restore.more = optionsBeside(typedWords(restore), line);
    addWantedDetail(restore.more);
    // Set after `more` has been built, so typedWords above still saw the field's initial value.
    restore.replace = replace;  // without it the options there decide
    std::vector<std::string> sources = line.operands;
    // With "/srv/a /tmp/out/" the destination becomes "/tmp/out/" and "/srv/a" remains as the
    // source. A single operand is a source even if it ends in a separator, and for images,
    // machines and writers all operands are sources.
    if (areFiles && sources.size() > 1) {
        // "/srv/a /srv/b" could mean two sources or a source and its new place. Rather than guess,
        // the command is refused before a connection is opened.
        if (!namesFolder(sources.back())) {
            refuseTwoMeanings(console, line, std::span(sources).first(sources.size() - 1));
            return rc::invalidParameter;
        }
        restore.destination = sources.back();
        // The destination has to leave the list, or it would be asked for as a source too.
        sources.pop_back();
    }
    for (const std::string& path : sources)
        restore.operands.push_back({{{}, toUtf16(path), {}}, typedSubfolders().value_or(false)});
    // Reached by a retrieve that goes by description and by commands whose operands aren't files,
    // when nothing was typed. One default operand then goes along instead of an empty list.
    if (restore.operands.empty()) restore.operands.emplace_back();
    return followThere(console, line, [&](CommObject& agent) { return askForRestore(agent, restore); });
}

Rc queryWritersThere(Console& console, const CommandLine& line) {
    AgentSession agent;
    if (const Rc rc = openAgent(console, line, agent); rc.failed()) return rc;
    // Only the first operand is looked at. An empty name lets the components of all writers
    // through.
    const std::u16string wanted = line.operands.empty() ? u"" : toUtf16(line.operands.front());
    bool any = false;
    const Rc rc = queryComponents(
        agent.line(),
        [&](const FoundComponent& component) {
            // The choice is made here: the other machine isn't told the name, and components of
            // other writers are dropped as they arrive.
            if (!wanted.empty() && StriCmp(component.writer, wanted) != 0) return;
            showComponent(console, component);
            any = true;
        },
        [&](const std::string& text) { console.say(text); });
    // A missing writer is claimed only after a complete answer. If the query failed, its own code
    // is returned, as the writer might have come later.
    if (rc.ok() && !any) console.failMissing("No writer of that name has anything there: " + toUtf8(wanted));
    return rc.ok() && !any ? rc::notFound : rc;
}

Rc queryCapacityThere(Console& console, const CommandLine& line) {
    AgentSession agent;
    if (const Rc rc = openAgent(console, line, agent); rc.failed()) return rc;
    std::vector<FoundVolume> volumes;
    // Volumes are collected during the call and printed after it. Those that arrived before a
    // failure are still shown, and the failure is returned at the end.
    const Rc rc = queryCapacity(
        agent.line(), optGetCurrentOptions()->asNodeName,
        [&](const FoundVolume& volume) { volumes.push_back(volume); },
        [&](const std::string& text) { console.say(text); });
    if (rc.ok() && volumes.empty())
        console.say("Its server knows of no volume with versions: 'zarc backup local' makes them there.");
    for (const FoundVolume& volume : volumes)
        console.say(formatNarrow("%10s  %s", utFormatByteCount(volume.capacity), typedPathOf(volume.name)));
    return rc;
}

// What that computer shows of machines' backups.
Rc showSeenBackups(Console& console, const CommandLine& line, AgentSession& agent) {
    std::vector<SeenBackup> seen;
    // rc is not looked at until the end, so backups received before a failure are shown all the
    // same.
    const Rc rc = querySeenBackups(agent.line(), seen);
    for (const SeenBackup& backup : seen) {
        console.say(formatNarrow("The backup of %s from %s is seen there at %s.", backup.machine, backup.date,
                                 backup.folder));
        if (!line.options.has(u"DETAIL")) continue;
        console.say("  since " + backup.since);
        // Titles without a value are left out, so the details have no empty lines.
        for (const auto& [title, value] :
             {std::pair{"Computer",
                        backup.host + (backup.hostAddress.empty() ? "" : ", " + backup.hostAddress)},
              {"System", backup.system},
              {"Shared for", backup.reader},
              {"Asked for by", backup.askedBy},
              {"Tag", backup.tag}})
            if (!value.empty()) console.say(formatNarrow("  %-13s %s", title, value));
        for (const SeenBackup::Volume& volume : backup.volumes) {
            // The first fact that isn't empty opens the bracket and later ones follow a comma:
            // "NTFS", "Data" and an empty status give " (NTFS, Data)". With no facts the string
            // stays empty and no bracket is closed.
            std::string about;
            for (const std::string& fact : {volume.type, volume.label, volume.status})
                if (!fact.empty()) about += (about.empty() ? " (" : ", ") + fact;
            console.say(formatNarrow("  %-20s %s%s", volume.original, volume.folder,
                                     about.empty() ? about : about + ')'));
        }
    }
    return rc;
}

Rc queryMachinesThere(Console& console, const CommandLine& line) {
    const auto isPattern = [](const std::string& word) {
        return word.find_first_of("*?=;") != std::string::npos;
    };
    // Patterns are refused before the agent is opened, because the names go there as they are and
    // are not matched here.
    if (std::ranges::any_of(line.operands, isPattern))
        return console.refuse(
            "With -agent a machine is asked for by its whole name, or all are without one.");
    AgentSession agent;
    if (const Rc rc = openAgent(console, line, agent); rc.failed()) return rc;
    std::vector<FoundMachine> machines;
    std::vector<std::string> names = line.operands;
    // The single empty name stands for all machines. It also keeps the list from being empty,
    // which names.front() below relies on.
    if (names.empty()) names.emplace_back();  // all
    FirstFailure failure;
    // A name that fails doesn't keep the others from being asked for. `machines` gathers the
    // answers to all of them, and FirstFailure keeps the code to return.
    for (const std::string& name : names)
        failure.note(queryMachines(agent.line(), toUtf16(name), machines,
                                   [&](const std::string& text) { console.say(text); }));
    // "None" is said only if no query failed; otherwise an empty list proves nothing.
    if (machines.empty() && failure.result().ok()) console.say("There are no virtual machines.");
    if (!machines.empty()) console.say(formatNarrow("%-20s  %-8s  %s", "Name", "State", "System"));
    for (const FoundMachine& machine : machines) {
        console.say(formatNarrow("%-20s  %-8s  %s%s", machine.name, machine.state, machine.system,
                                 machine.backup.empty()
                                     ? ""
                                     : ", from its backup of " + machine.backup +
                                           (machine.move.empty() ? "" : ", " + machine.move)));
        if (!line.options.has(u"DETAIL")) continue;
        for (const auto& [title, value] : {std::pair{"Computer", machine.computer},
                                           {"Address", machine.address},
                                           {"Host name", machine.hostName},
                                           {"Guest agent", machine.tools},
                                           {"SQL Server", machine.sqlVersion},
                                           {"Exchange", machine.exchangeVersion},
                                           {"Not backed up", machine.trouble},
                                           {"Id", machine.id}})
            if (!value.empty()) console.say(formatNarrow("  %-13s %s", title, value));
    }
    // Backups seen there are added only when no machine was named, over the same session.
    if (names.front().empty()) failure.note(showSeenBackups(console, line, agent));
    constexpr int missing = 8;
    // A name that wasn't found becomes exit status 8 with a successful Rc, while any other failure
    // is returned as it is.
    return failure.result() == rc::notFound ? endAs(missing) : failure.result();
}

Rc queryMachineGroupsThere(Console& console, const CommandLine& line) {
    AgentSession agent;
    if (const Rc rc = openAgent(console, line, agent); rc.failed()) return rc;
    std::vector<std::u16string> groups;
    const Rc rc = queryMachineGroups(agent.line(), groups);
    for (const std::u16string& group : groups) console.say(toUtf8(group));
    // The sentence needs a successful query, since an empty list after a failure says nothing
    // about the groups.
    if (rc.ok() && groups.empty()) console.say("There are no groups of virtual machines.");
    return rc;
}

Rc queryThere(Console& console, const CommandLine& line) {
    if (const std::string problem = problemWithFiles(line); !problem.empty()) return console.refuse(problem);
    AgentSession agent;
    if (const Rc rc = openAgent(console, line, agent); rc.failed()) return rc;
    // One printer serves all operands, so their backups come out as one list.
    BackupLines lines(console);
    FirstFailure failure;
    for (const std::string& path : line.operands) {
        AgentQuery query;
        query.names.hl = toUtf16(path);
        query.subfolders = typedSubfolders().value_or(false);
        query.filesOnly = line.options.kinds() == ObjType::file;
        query.dirsOnly = line.options.kinds() == ObjType::directory;
        // Here -inactive widens the query to all versions, whereas restoreThere refuses it.
        query.allVersions = line.options.has(u"INACTIVE");
        query.pitDate = line.options.pitDate.value_or(dsDate());
        // What typedWords doesn't account for can't be carried by this query. It is refused with
        // the first such option rather than dropped, and before the operand at hand is asked for.
        if (const auto beside = optionsBeside(typedWords(query), line); !beside.empty())
            return console.refuse(beside.front() + " can't be used with -agent.");
        failure.note(queryBackups(
            agent.line(), query, [&](const FoundBackup& backup) { lines.show(backup); },
            [&](const std::string& text) { console.say(text); }));
    }
    constexpr int missing = 8;
    // Nothing matching, if it was the first failure, counts as exit status 8 and not as an error
    // of this command. Operands after a failed one have still been asked for.
    return failure.result() == Rc(abortReason::noMatch) ? endAs(missing) : failure.result();
}

Rc killThere(Console& console, const CommandLine& line) {
    AgentSession agent;
    AgentState state;
    if (const Rc rc = openAgent(console, line, agent); rc.failed()) return rc;
    // The state is fetched before anything is stopped: it shows whether there is work at all, and
    // its text names that work in the message afterwards. With nothing running the command
    // succeeds and sends no stop.
    if (const Rc rc = queryState(agent.line(), state); rc.failed()) return rc;
    if (state.doing.empty()) {
        console.say("Nothing runs there.");
        return {};
    }
    const Rc rc = stopAgentsWork(agent.line());
    if (rc.ok()) console.say("Stopped: " + state.doing + ".");
    return rc;
}

// --- Files: zarc -agent=HOST list, get, put ---

// Opens the agent for a command with so many operands.
Rc begin(Console& console, const CommandLine& line, std::size_t least, std::size_t most,
         AgentSession& agent) {
    // Operands are counted first, so a mistyped command opens no connection. After success the
    // caller may index operands up to `least` - 1 without a further check.
    if (line.operands.size() >= least && line.operands.size() <= most) return openAgent(console, line, agent);
    return console.refuse("'zarc help " + std::string(line.command->words) + "' tells what belongs to it.");
}

// Puts a result into words and returns it unchanged; a success passes through in silence. `there`
// is the path to blame, which callers choose by the side that failed. The particular codes have to
// stand before rc.failed(), which would catch them as well.
Rc finish(Console& console, const CommandLine& line, const std::string& there, Rc rc) {
    if (rc == rc::accessDenied)
        tellFolderIsClosed(console, line, there);
    else if (isCommFailure(rc))
        console.fail("The connection to " + line.agent + " is lost. No file was changed.");
    else if (rc == rc::notDiskFile)
        console.failMissing(there + " is a folder, a pipe or a device. Only files travel.");
    else if (rc == rc::fileChanging)
        console.fail(there + " has changed while it was read, and nothing was replaced. Try again.");
    else if (rc.failed())
        console.fail(rc, windowsPathOf(there));
    return rc;
}

// "C:\data\a.txt" gives "a.txt", but "/srv/a\b" gives "a\b". Without a separator find_last_of
// returns npos, and npos + 1 is 0, so the whole name is kept. A path that ends in a separator
// gives an empty name.
std::string nameOf(const std::string& path) {
    const bool hasDrive = path.find(":\\") == 1;  // elsewhere "\" is a letter
    return path.substr(path.find_last_of(hasDrive ? "/\\" : "/") + 1);
}

Rc getFile(Console& console, const CommandLine& line) {
    AgentSession agent;
    if (const Rc rc = begin(console, line, 1, 2, agent); rc.failed()) return rc;
    const std::string& from = line.operands[0];
    // With one operand the file keeps its name and lands in the current folder.
    std::string to = line.operands.size() > 1 ? line.operands[1] : nameOf(from);
    // If /tmp is a folder here, "get /srv/a.txt /tmp" writes to "/tmp/a.txt"; the slash is added
    // only if it wasn't typed.
    if (line.operands.size() > 1 && isFolderHere(to)) to += (to.ends_with('/') ? "" : "/") + nameOf(from);
    const Rc rc = icFileDataGet(agent.line(), from, windowsPathOf(to));
    const bool isHere = rc == rc::notOpened || rc == rc::diskFull;  // who sends needs no room
    return finish(console, line, isHere ? to : from, rc);
}

Rc putFile(Console& console, const CommandLine& line) {
    AgentSession agent;
    if (const Rc rc = begin(console, line, 2, 2, agent); rc.failed()) return rc;
    const std::string& from = line.operands[0];
    std::string to = line.operands[1];
    // "put a.txt /srv/" becomes "/srv/a.txt".
    if (to.ends_with('/')) to += nameOf(from);
    // A refusal of `to` leads to one more attempt with the file's name behind it. Only if that one
    // succeeds is rc replaced; otherwise the first refusal stands and is told of the path as
    // typed.
    Rc rc = icFileDataPut(agent.line(), windowsPathOf(from), to);
    // A folder there may be typed without its slash.
    if (rc == rc::accessDenied &&
        icFileDataPut(agent.line(), windowsPathOf(from), to + '/' + nameOf(from)).ok())
        rc = {};
    // This code concerns the source on this machine. The checks find out why it couldn't be
    // opened: it is a folder, it doesn't exist, or it exists but can't be read.
    if (rc == rc::notOpened) {
        if (isFolderHere(from))
            rc = rc::notDiskFile;
        else if (!psFileExists(windowsPathOf(from)))
            rc = rc::notFound;
        else
            return console.refuse(rc, from + " may not be read here.");
        return finish(console, line, from, rc);
    }
    // A file that changes while being read is the source here; the remaining codes are told of the
    // target there.
    return finish(console, line, rc == rc::fileChanging ? from : to, rc);
}

Rc listFolder(Console& console, const CommandLine& line) {
    AgentSession agent;
    if (const Rc rc = begin(console, line, 1, 1, agent); rc.failed()) return rc;
    const auto show = [&](const RemoteFile& file) {
        // Only what follows the last "/" is printed, which cuts the folders off; a path without
        // one would be shown whole.
        const std::string path = typedPathOf(u"C:\\" + file.name);  // what it is called there
        console.say(formatNarrow("%14s  %-19s  %s%s", utFormatByteCount(file.size),
                                 dateToString(file.modified), path.substr(path.rfind('/') + 1),
                                 file.folder ? "/" : ""));
    };
    const std::string& folder = line.operands[0];
    std::string machine, below;
    char drive = 0;
    // Sorts out two kinds of folder: an ordinary one, which the agent lists itself, and one shared
    // by a virtual machine, which needs a login to that machine. `machine` is filled for the
    // second kind and used in its messages.
    if (!splitSharedFolder(folder, machine, drive, below)) {
        const Rc rc = listRemoteFolder(agent.line(), folder, show);
        // A missing folder gets its own message with a hint at 'get', as a file may have been
        // named. Everything else, success included, goes through finish.
        if (rc != rc::pathNotFound) return finish(console, line, folder, rc);
        console.failMissing(line.agent + " has no folder " + folder + ". 'get' fetches a file.");
        return rc;
    }
    StoredLogin login;
    if (!loginInMachine(console, machine, login)) return rc::signOnCancelled;
    const Rc rc = listMachineFolder(agent, folder, login, show);
    // These codes concern the machine and its share, so they are explained here. The rest, success
    // included, is left to finish.
    if (rc == rc::noGuestShare || rc == rc::outsideOfMount)
        console.fail(line.agent + " shows no backup of a Windows machine at " + machine +
                     " to this computer. 'zarc expose vm' does that.");
    else if (rc == rc::authenticationFailure)
        console.fail(machine + " refuses the login of " + toUtf8(login.userId) + '.');
    else if (rc == rc::guestNotConnected)
        console.fail(machine + " can't be reached. It has to run and to share its drives.");
    else
        return finish(console, line, folder, rc);
    return rc;
}

// The words have to equal those of the command exactly, and a command without an entry is refused
// with -agent. Several commands share a handler, which tells them apart again by the command line.
constexpr struct {
    std::string_view words;
    Rc (*run)(Console& console, const CommandLine& line);
} there[] = {
    {"incremental", backUpThere},
    {"selective", backUpThere},
    {"archive", backUpThere},
    {"backup image", backUpThere},
    {"backup systemstate", backUpThere},
    {"backup vapp", backUpThere},
    {"backup vm", backUpThere},
    {"backup writer", backUpThere},
    {"restore", restoreThere},
    {"restore image", restoreThere},
    {"restore systemstate", restoreThere},
    {"restore vapp", restoreThere},
    {"restore vm", restoreThere},
    {"restore writer", restoreThere},
    {"retrieve", restoreThere},
    {"query backup", queryThere},
    {"query writers", queryWritersThere},
    {"query capacity", queryCapacityThere},
    {"query vm", queryMachinesThere},
    {"query vapp", queryMachineGroupsThere},
    {"kill", killThere},
    {"get", getFile},
    {"put", putFile},
    {"list", listFolder},
};

}  // namespace

Rc carryOutThere(Console& console, const CommandLine& line) {
    // Settings are checked before the handler runs, so one that can't go along stops the command
    // before a connection is opened.
    for (const CommandLine::Setting& setting : line.settings) {
        const OptionRow* const option = optGetOptionName(toUtf16(setting.name));
        // Either of the two bits is enough to let an option pass. Names that the table doesn't
        // know are passed over here without a message.
        if (!option || option->use.ways & (optionBy::agent | optionBy::there)) continue;
        return console.refuse("-" + setting.name +
                              " can't be used with -agent: the agent works with the options of " +
                              line.agent + ".");
    }
    for (const auto& command : there)
        if (command.words == line.command->words) return command.run(console, line);
    return console.refuse(rc::notOffered, "'" + std::string(line.command->words) +
                                              "' works on this machine only, without -agent.");
}

Rc asksForAgent(Client&, Console& console, const CommandLine& line) {
    return console.refuse(
        "On which machine? For example: zarc -agent=anna-pc " + std::string(line.command->words) +
        (line.command->words == "list" ? ". What is in the backups shows 'zarc query backup'." : ""));
}

// All are asked at once: one that is away takes its time.
Rc showAgents(Client&, Console& console, const CommandLine&) {
    const std::vector<std::string> addresses = knownAgents();
    if (addresses.empty()) {
        console.say("None yet. 'zarc -agent=HOST incremental /srv' uses the first one.");
        return {};
    }
    C2C agents;
    // `states`, `responses` and `addresses` run in parallel: index i means the same agent in all
    // three.
    std::vector<AgentState> states(addresses.size());
    std::vector<IcResponse> responses(addresses.size());
    for (std::size_t i = 0; i < addresses.size(); ++i) {
        // The address is copied into the function, so it doesn't depend on the loop or the vector.
        // An address that callTo can't take apart counts as a failure to open.
        const auto open = [address = addresses[i]](AgentSession& agent) {
            AgentCall call;
            return callTo(address, call) ? openKnownAgent(call, agent) : rc::invalidParameter;
        };
        if (const Rc rc = agents.C2CInitSession(open, responses[i].handle); rc.failed()) return rc;
    }
    verb::IcQryApp question;
    question.appType = verb::IcQryApp::backupClient;
    // `who` picks the state to fill. It is stored only if the answer could be read; otherwise the
    // failure is handed back.
    const auto take = [&](std::size_t who, const ReceivedVerb& received) {
        verb::IcQryAppResp answer;
        const Rc rc = received.read(answer);
        if (rc.ok()) states[who] = stateOf(answer);
        return rc;
    };
    (void)icGetResp(agents, question, {0, question.appType}, responses, take);
    // The overall result of the question is dropped on purpose, since each agent has its own code
    // in `responses`. One that is away gets its line and doesn't make the command fail.
    for (std::size_t i = 0; i < addresses.size(); ++i) {
        const Rc rc = responses[i].rc;
        const bool otherPassword = rc == rc::authenticationFailure || rc == rc::noPassword;
        if (rc.failed())
            console.say(formatNarrow("%-24s %s", addresses[i],
                                     otherPassword ? "wants another password" : "does not answer"));
        else
            console.say(formatNarrow("%-24s %s, backups %s", addresses[i],
                                     states[i].doing.empty() ? "idle" : states[i].doing, states[i].store));
    }
    return {};
}

}  // namespace zar
