// What runs on this machine, and what there is to know about it.
#include "backup/sending/consumer_dedup.h"
#include "backup/sending/subfile_stage.h"
#include "base/codes.h"
#include "base/current.h"
#include "base/files/files.h"
#include "base/text/dates.h"
#include "base/text/display_numbers.h"
#include "base/text/format.h"
#include "cluster/report.h"
#include "cluster/virtual_machines.h"
#include "engine/trace_verbs.h"
#include "platform/files/home.h"
#include "platform/names/path_map.h"
#include "platform/processes/each_program.h"
#include "platform/text/digits.h"
#include "platform/text/text.h"
#include "programs/client.h"
#include "programs/command_line.h"
#include "programs/commands/commands.h"
#include "programs/console.h"
#include "session/session.h"
#include "settings/client_options.h"
#include "settings/codes.h"
#include "system/codes.h"
#include "system/machine/cluster.h"
#include "system/machine/performance_counters.h"
#include "system/plugins/plugins.h"

namespace zar {

Rc queryRunning(Client&, Console& console, const CommandLine&) {
    const std::vector<PublishedCounters> running = readPublishedCounters();
    if (running.empty()) console.say("Nothing of yours runs now.");
    for (const PublishedCounters& run : running) {
        const std::optional<RunningProgram> program = programOfThread(run.thread);
        if (!program) continue;
        console.say(formatNarrow("%u  %s\n    %s files, %s so far", program->id, program->command,
                                 utFormatUInt32(run.counter3), utFormatByteCount(run.counter1)));
    }
    return {};
}

Rc queryPlugins(Client&, Console& console, const CommandLine& line) {
    std::u16string text;
    if (const PluginTable* const table = current<PluginTable>())
        text = piListPlugins(*table, line.options.has(u"DETAIL"));
    while (text.ends_with(u'\n')) text.pop_back();
    console.say(text);
    return {};
}

Rc queryCluster(Client&, Console& console, const CommandLine& line) {
    (void)psInitClusterInfoOnce();
    const Rc problem = psIsClusterNodeActive() ? Rc() : psGetClusterInitMsg();
    std::u16string text = psIsClusterNodeActive() ? describeCluster() : std::u16string();
    if (problem == rc::clusterNotRunning) text = u"This machine is no node of a cluster.\n";
    if (line.options.has(u"DETAIL")) text += u'\n' + psShowClusterInfo() + ShowMSCSHyperVMachines();
    while (text.ends_with(u'\n')) text.pop_back();
    if (!text.empty()) console.say(text);
    return problem == rc::clusterNotRunning ? Rc() : problem;
}

namespace {

Rc tell(Console& console, const std::string& process, Rc rc, const TraceReply& reply) {
    if (rc == rc::timedOut) {
        console.fail("The process " + process + " does not answer.");
    } else if (rc.failed()) {
        console.fail("No zarc of yours with the number " + process +
                     " can be asked; 'pgrep zarc' tells which ones run.");
    } else if (reply.level == TraceLevel::error) {
        return console.refuse(rc::optionInvalid, reply.text);
    } else if (!reply.text.empty()) {
        console.say(reply.text);
    }
    return rc;
}

}  // namespace

Rc traceProcess(Client&, Console& console, const CommandLine& line) {
    const std::span<const std::string> words = line.operands;
    const std::string process = words.empty() ? "" : words[0], action = words.size() < 2 ? "" : words[1];
    std::uint32_t number = 0;
    const bool enables = action == "enable";
    if (!readNumber(process, number) || number == 0 ||
        (!enables && (words.size() > 2 || (!action.empty() && action != "disable"))))
        return console.refuse("Say which process, and what: 'zarc help trace' tells more.");
    TraceReply reply;
    if (action.empty()) {
        const std::string on[] = {"ON"};
        return tell(console, process, askForTrace(number, TraceRequest::query, on, reply), reply);
    }
    if (!enables) return tell(console, process, askForTrace(number, TraceRequest::disable, {}, reply), reply);

    const std::string file = words.size() > 2 ? words[2] : homeDirectory() + "/trace-" + process + ".txt";
    std::string classes;
    for (const std::string& name : words.subspan(std::min<std::size_t>(3, words.size())))
        classes += name + ' ';
    const std::string items[] = {"TRACEFILE=" + toUtf8(windowsPathOf(file)),
                                 "TRACEFLAGS=" + (classes.empty() ? "SERVICE" : classes)};
    const Rc rc = tell(console, process, askForTrace(number, TraceRequest::enable, items, reply), reply);
    // It may write there already, for who asked before and heard no answer.
    if (rc.ok() && reply.level == TraceLevel::warning &&
        reply.text.find(typedPathOf(windowsPathOf(file))) == std::string::npos)
        console.noteLeftOut();
    if (rc.ok() && reply.level == TraceLevel::success)
        console.say("It writes what it does into " + file + "; 'zarc trace " + process +
                    " disable' ends that.");
    return rc;
}

// --- What backups remember here of the server, so that less has to travel ---

static Rc showChunks(Console& console, const SessionObject& session, const std::string& dump) {
    const std::shared_ptr<DedupDB> database = openDedupDatabase(session);
    if (!database) {
        console.say("Chunks of the server: none are remembered here, it is asked for each.");
        return {};
    }
    DedupDB::Attributes known;
    if (const Rc rc = database->GetAttributes(known); rc.failed()) return rc;
    console.say(formatNarrow("Chunks of the server: %llu, %s of data, since %s", known.entries,
                             utFormatByteCount(known.chunkBytes), dateToString(known.reset)));
    if (dump.empty()) return {};
    const Rc rc = database->Dump(changedPath(dump));
    if (rc.failed()) console.fail(rc, changedPath(dump));
    return rc;
}

Rc queryCache(Client& client, Console& console, const CommandLine& line) {
    std::shared_ptr<SessionObject> session;
    if (const Rc rc = client.openSession(session); rc.failed()) return rc;
    FirstFailure failure;
    failure.note(showChunks(console, *session, line.operands.empty() ? "" : line.operands.front()));
    const std::u16string directory = subfileCacheDirectory(*session);
    if (!psFileExists(directory + u"\\.client_cache_db")) {
        console.say("Subfile backups: nothing is kept for them here.");
        return failure.result();
    }
    const Rc rc = dcQueryCache({.directory = directory, .size = session->options()->subfileCacheSize},
                               [&](const std::u16string& text) { console.say(toUtf8(text)); });
    if (rc.failed()) console.fail("What subfile backups keep can't be shown while one of them runs.");
    failure.note(rc);
    return failure.result();
}

}  // namespace zar
