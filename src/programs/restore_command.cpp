/*
 * Turns a command on stored objects into requests for the restore controller and runs them.
 * runStored sorts the operands into sources and a destination, opens one session, looks each named
 * source up at the server, and then lets runRequests queue the requests, close the queue and wait
 * for the end. The paths of a file list are not looked up: they are parsed and queued one by one
 * after the controller has been initialised. The requests share one session and one table of file
 * spaces, so the table has to be loaded before the first path is parsed. A failing source is told
 * and noted while the others go on, and the noted failures make up the result.
 */
#include <algorithm>

#include "base/shutdown.h"
#include "base/strings.h"
#include "filespace/known_names.h"
#include "filespace/server_corr_table.h"
#include "platform/files.h"
#include "platform/path_map.h"
#include "platform/text.h"
#include "programs/backed_up_folders.h"
#include "programs/client.h"
#include "programs/commands.h"
#include "programs/file_lists.h"
#include "programs/stored_objects.h"
#include "programs/stored_run.h"
#include "restore/restore_controller.h"
#include "restore/streamed_restore.h"
#include "session/comm_object.h"
#include "session/server_clock.h"
#include "session/session_functions.h"
#include "settings/current_options.h"
#include "system/operands.h"
#include "verbs/archive_queries.h"

namespace zar {
namespace {

// One operand, looked up at the server.
struct Source {
    fileSpec_t spec;    // of a folder all that is in it
    fileSpec_t itself;  // the folder
    std::u16string path;
    Stored stored = Stored::nothing;
};
// Parses a folder twice: the first result stays in itself and means the folder, the second, with a
// backslash added, goes to spec and means its contents. For a file, or for what is not stored,
// both stay equal. When the first parse fails, stored remains at nothing, so callers look at the
// return code before they trust stored. The added backslash stays in source.path, where runStored
// reads it.
Rc find(SessionObject& session, KnownFileSpaces& server, std::u16string path, const StoredQuestion& question,
        Source& source) {
    source.path = std::move(path);
    if (const Rc rc = parseRestOperand(source.path, server, source.spec); rc.failed()) return rc;
    source.itself = source.spec;
    source.stored = storedAs(session, source.spec, question);
    return source.stored == Stored::folder ? parseRestOperand(source.path += u'\\', server, source.spec)
                                           : rc::success;
}

// The dates were typed as those of this machine.
void askInServersTime(SessionObject& session, CommandOptions& options) {
    // Without a date the session is neither locked nor asked for its clock. The dates are
    // overwritten in place, so this may run once only on a set of options; a second run would
    // shift them again.
    if (!options.pitDate && !options.fromDate && !options.toDate) return;
    const SessionLock lock(session);
    const ServerClock clock(session);
    for (std::optional<dsDate>* date : {&options.pitDate, &options.fromDate, &options.toDate})
        if (*date) *date = clock.toTheirs(**date);
}

// Any beginning of a word will do from two letters on, so "su" is subtree. The order of the table
// decides where two fit: "no" gives noBase, since nobase stands before none, and only "non" or
// "none" gives none. An empty value, a single letter or a longer text than the word gives nothing.
std::optional<PreservePath> preservePathOf(std::string_view value) {
    constexpr std::pair<std::string_view, PreservePath> words[] = {{"subtree", PreservePath::subtree},
                                                                   {"complete", PreservePath::complete},
                                                                   {"nobase", PreservePath::noBase},
                                                                   {"none", PreservePath::none}};
    for (const auto& [word, path] : words)
        if (value.size() >= 2 && StriCmp(value, word.substr(0, value.size())) == 0) return path;
    return std::nullopt;
}

// Takes off all backslashes at the end, not just one; a path of nothing else becomes empty.
std::u16string withoutEnd(std::u16string path) {
    while (path.ends_with(u'\\')) path.pop_back();
    return path;
}

}  // namespace

// An option that is absent writes false or an empty date here, so what a command wants to fix for
// itself has to be set after this call, as runStored does with command.choose. Two fields differ:
// subdir comes from the current options rather than from the argument, and preservePath keeps its
// earlier value when no known word was given.
void chooseObjects(const CommandOptions& options, restoreSpec& request) {
    request.subdir = optGetCurrentOptions()->subdir;
    request.inactive = options.has(u"INACTIVE");
    request.latest = options.has(u"LATEST");
    request.restoreIfNewer = options.has(u"IFNEWER");
    request.filesOnly = options.has(u"FILESONLY");
    request.dirsOnly = options.has(u"DIRSONLY");
    request.pitDate = options.pitDate;
    request.fromDate = options.fromDate;
    request.toDate = options.toDate;
    request.preservePath = preservePathOf(options.value(u"PRESERVEPATH")).value_or(request.preservePath);
}

Rc runRequests(RunOutput& output, const QzcRestoreController::Run& run, const AddRequests& addRequests) {
    // Declared before the controller and therefore destroyed after it, so an interrupt still
    // reaches the output while the controller is being taken down.
    const StopAtInterrupt interrupt([&] { output.stop(); });
    QzcRestoreController controller;
    controller.setStatusOutput(&output, {.console = wantedDetail() == Detail::verbose});
    if (const Rc rc = controller.init(run); rc.failed()) return rc;
    FirstFailure failure;
    // None of these failures ends the function early. Even if adding fails, the done token is
    // queued and the wait takes place, so that requests already accepted are worked off before the
    // controller goes away.
    failure.note(addRequests(controller));
    failure.note(controller.queueDoneToken());
    controller.setShutdownMark();
    failure.note(controller.waitTillComplete());
    return failure.result();
}

namespace {

// What an archive's description leads to: all of it, wherever it lies.
Rc findByDescription(SessionObject& session, const CommandOptions& options, std::u16string_view node,
                     std::vector<std::u16string>& paths) {
    const std::u16string description = toUtf16(options.value(u"DESCRIPTION"));
    std::vector<ArchiveDescription> found;
    const SessionLock lock(session);
    const Rc rc = hlQryArchDescr(session, {.description = description, .node = node}, found);
    // What was found is added even if the query failed; the caller returns on the failure and
    // doesn't use the paths.
    for (const ArchiveDescription& archive : found) {
        // The path is the root of a file space in braces. Several archives with one description
        // may lie in the same file space, and a second request for it would bring everything
        // twice.
        const std::u16string path = u"{" + archive.fsName + u"}\\";
        if (std::ranges::find(paths, path) == paths.end()) paths.push_back(path);
    }
    return rc;
}

}  // namespace

// An ending slash or backslash decides without a look at the disk, so that a folder which is still
// to be made can be named. Otherwise the path has to exist. INVALID_FILE_ATTRIBUTES has all bits
// set and would pass the directory test by itself, which is why it is excluded first.
bool isFolderHere(const std::string& typed) {
    if (typed.ends_with('/') || typed.ends_with('\\')) return true;
    const DWORD attributes = GetFileAttributesW(enginePath(typed).c_str());
    return attributes != INVALID_FILE_ATTRIBUTES && (attributes & FILE_ATTRIBUTE_DIRECTORY);
}

Rc runStored(Client& client, Console& console, const CommandLine& line, const StoredCommand& command) {
    std::vector<std::string> sources = line.operands;
    std::shared_ptr<FileList> list;
    if (const Rc rc = openFileList(console, line, list); rc.failed()) return rc;
    // With a file list the description only goes into each request; it doesn't choose the file
    // spaces.
    const bool byDescription = !list && line.options.has(u"DESCRIPTION");
    if (sources.empty() && !byDescription && !list && !command.set) {
        console.fail("Which files? 'zarc help " + std::string(line.command->words) + "' tells more.");
        return rc::invalidParameter;
    }
    // Tested here because chooseObjects keeps the default for an unknown word without a message.
    if (line.options.has(u"PRESERVEPATH") && !preservePathOf(line.options.value(u"PRESERVEPATH"))) {
        console.fail("-preservepath is subtree, complete, nobase or none.");
        return rc::invalidParameter;
    }
    std::u16string destination;
    // The last operand is a destination only if something else is left to restore. "a b out/"
    // gives two sources and out; one operand beside a file list makes 1 + 1 = 2 and is the
    // destination as well; one operand alone stays a source. The sum exceeds 1 only with at least
    // one operand, so back() is never called on an empty vector.
    if (command.bringsObjects && sources.size() + (list ? 1 : 0) > 1 && isFolderHere(sources.back())) {
        destination = enginePath(sources.back());
        if (!destination.ends_with(u'\\')) destination += u'\\';
        sources.pop_back();
    }
    // For a command on one object the last operand is the target even if no such folder exists. It
    // gets no backslash and can so be a new name.
    if (command.isSingle && sources.size() > 1) {
        destination = enginePath(sources.back());
        sources.pop_back();
    }
    const std::u16string node = upperNode(toUtf16(line.options.value(u"FROMNODE")));
    if (!node.empty() && destination.empty()) {
        console.fail(
            "The files are another machine's: name a folder here to put them into, after the others.");
        return rc::invalidParameter;
    }
    std::shared_ptr<SessionObject> session;
    const Rc opened = command.set ? client.openBackupSet(*command.set, session) : client.openSession(session);
    if (opened.failed()) return opened;
    // A copy, because the dates in it are changed to the server's time. From here on the requests
    // have to read options and not line.options.
    CommandOptions options = line.options;
    askInServersTime(*session, options);

    // All are looked up before the first request runs over the same session.
    auto table = std::make_shared<ServerCorrTable>(node);
    if (command.set) table->ctSetVolumes(*command.set);
    ServerFileSpaces server(*table, *session);
    if (const Rc rc = server.load(); rc.failed()) return rc;
    std::vector<std::u16string> paths;
    for (const std::string& typed : sources) paths.push_back(pathAtNode(*table, enginePath(typed), node));

    // The order matters: initSpec fills the request, chooseObjects puts the options over it, and
    // command.choose comes last so that the command has the final word. It captures by reference
    // and is used again for the file list, which works because runRequests returns only after the
    // list has been read.
    const auto newRequest = [&](const fileSpec_t& spec, const std::optional<fileSpec_t>& target) {
        auto request = std::make_shared<restoreSpec>();
        request->initSpec(*session, spec, target, command.func);
        if (!node.empty()) request->nodeName = node;
        request->corrTable = table;
        request->archiveDescription = toUtf16(options.value(u"DESCRIPTION"));
        chooseObjects(options, *request);
        if (command.choose) command.choose(*request);
        return request;
    };
    const StoredQuestion question{command.repository, node, command.set ? table.get() : nullptr};
    // All of a set or of what has this description, unless files of it are named. A folder here that
    // is not stored there takes it.
    if (command.set || byDescription) {
        // A single operand such as "out/" may mean either something in the set or a place to put
        // it. It is looked up without its end, and if it is not stored there it becomes the
        // destination, while the emptied paths now stand for everything.
        Source only;
        if (command.bringsObjects && paths.size() == 1 && destination.empty() &&
            isFolderHere(sources.front()) &&
            find(*session, server, withoutEnd(paths.front()), question, only).ok() &&
            only.stored == Stored::nothing) {
            destination = withoutEnd(paths.front()) + u'\\';
            paths.clear();
        }
        if (paths.empty() && command.set)
            for (const ServerCorrEntryPtr& entry : table->ctGetSortedItems())
                paths.push_back(u"{" + entry->fsName + u"}\\");
        else if (paths.empty())
            if (const Rc rc = findByDescription(*session, options, node, paths); rc.failed()) return rc;
        if (paths.empty() && byDescription) {
            console.failMissing("There is no archive \"" + options.value(u"DESCRIPTION") +
                                "\"; 'zarc query archive' lists them.");
            return Rc(abortNoMatch);
        }
    }
    FirstFailure failure;
    std::vector<std::shared_ptr<restoreSpec>> requests;
    for (const std::u16string& path : paths) {
        Source source;
        std::optional<fileSpec_t> target;
        Rc rc = find(*session, server, path, question, source);
        // Compared by address, because the same path can have been typed twice. The vector must
        // not change during this loop.
        const bool isLast = &path == &paths.back();
        // With several operands, a last one that is neither a folder here nor stored was probably
        // meant as a destination. Returning is still possible without harm, since the requests so
        // far lie only in the vector and none has been queued.
        if (command.bringsObjects && rc.ok() && source.stored == Stored::nothing && isLast &&
            destination.empty() && sources.size() > 1) {
            const std::string typed = sources.back();
            console.fail("\"" + typed +
                         "\" is no folder here, and not in the backup. Nothing was restored.\n" +
                         "A new folder to restore into is typed with a / at its end: " + typed + "/");
            return rc::notFound;
        }
        if (rc.ok() && !destination.empty())
            rc = parseDestOperand(destination, &source.spec, target.emplace());
        if (rc.failed()) {
            console.fail(rc, source.path);
            failure.note(rc);
            continue;
        }
        // A restore makes a folder for what is in it; other commands mean the folder as well.
        if (!command.bringsObjects && source.stored == Stored::folder)
            requests.push_back(newRequest(source.itself, target));
        requests.push_back(newRequest(source.spec, target));
        // A path that ends with a backslash takes in all that is below it, even where the subdir
        // option is off; for folders find has added that backslash.
        requests.back()->subdir |= source.path.ends_with(u'\\');
    }

    // A whole folder comes without being listed before, and can go on after an interruption.
    const bool streamed =
        command.bringsObjects && !list && requests.size() == 1 && nqrServes(*session, *requests.front());
    // Set only now, because whether the restore is streamed depends on how many requests the loop
    // above has made.
    for (const auto& request : requests) request->noQryRestore = streamed || command.set;

    RunOutput output(console, client.store(), destination.empty() ? "" : typedPathOf(destination));
    QzcRestoreController::Run run;
    run.session = session;
    if (command.repository == Repository::archive) run.mode = RestoreMode::retrieve;
    if (!command.bringsObjects) run.kind = RunKind::deleteObjects;
    // A long list is worked through in parts, so that nothing keeps all of it.
    constexpr std::uint32_t listedTogether = 1000;
    // The requests are moved out of the vector, so this can be called only once.
    const auto addRequests = [&](QzcRestoreController& controller) {
        FirstFailure added;
        for (std::shared_ptr<restoreSpec>& request : requests)
            added.note(
                controller.addRequest(std::move(request), command.set ? LastOfUnit::yes : LastOfUnit::no));
        while (list && !controller.isFinished()) {
            const auto entry = list->next();
            if (!entry) break;
            fileSpec_t spec;
            std::optional<fileSpec_t> target;
            // A list entry can carry a failure of its own. Each step runs only if the one before
            // went well, so the message tells the first thing that was wrong with this entry, and
            // the list goes on with the next.
            Rc rc = entry->rc;
            if (rc.ok()) rc = parseRestOperand(pathAtNode(*table, entry->path, node), server, spec);
            if (rc.ok() && !destination.empty()) rc = parseDestOperand(destination, &spec, target.emplace());
            spec.fileListEntry = true;
            // A unit ends when the count is a multiple of 1000: at 999 the remainder is not zero
            // and the unit stays open, at 1000 it is zero and LastOfUnit::yes is passed.
            if (rc.failed())
                console.fail(rc, entry->text);
            else
                rc = controller.addRequest(newRequest(spec, target),
                                           list->count() % listedTogether ? LastOfUnit::no : LastOfUnit::yes);
            added.note(rc);
        }
        return added.result();
    };
    failure.note(runRequests(output, run, addRequests));
    const Rc result = failure.result();
    if (result == Rc(abortNoMatch) && command.repository == Repository::archive)
        console.fail("'zarc query archive' tells which archives there are.");
    if (streamed && !command.set && (result == rc::abortedByUser || isCommFailure(result)))
        console.say("'zarc restart restore' goes on with it.");
    return result;
}

Rc restore(Client& client, Console& console, const CommandLine& line) {
    if (line.options.has(u"SNAPSHOTID")) return restoreLocal(client, console, line);
    if (line.options.has(u"INSTANTRESTORE")) {
        console.fail("-instantrestore goes with a version that this machine keeps: -local=NUMBER");
        return rc::invalidParameter;
    }
    // Tested after the two options above, which need no operand. A file list counts as naming
    // something, so only a bare command gets the survey.
    const bool namesNothing = line.operands.empty() && !line.options.has(u"FILELIST");
    return namesNothing ? tellWhatThereIs(client, console, line) : runStored(client, console, line, {});
}

}  // namespace zar
