#include "base/strings.h"
#include "filespace/known_names.h"
#include "filespace/server_corr_table.h"
#include "platform/files.h"
#include "programs/client.h"
#include "programs/commands.h"
#include "programs/interrupt.h"
#include "programs/shown_names.h"
#include "programs/stored_objects.h"
#include "restore/restore_controller.h"
#include "session/server_clock.h"
#include "settings/current_options.h"
#include "system/operands.h"

namespace zar {
namespace {

// As cp has it: what ends in a separator or is a folder here takes the others.
bool isFolderHere(const std::string& typed) {
    if (typed.ends_with('/') || typed.ends_with('\\')) return true;
    const DWORD attributes = GetFileAttributesW(enginePath(typed).c_str());
    return attributes != INVALID_FILE_ATTRIBUTES && (attributes & FILE_ATTRIBUTE_DIRECTORY);
}

// One operand, looked up at the server.
struct Source {
    fileSpec_t spec;
    std::u16string path;
    Stored stored = Stored::nothing;
};
Rc find(SessionObject& session, KnownFileSpaces& server, const std::string& typed, Source& source) {
    source.path = enginePath(typed);
    if (const Rc rc = parseRestOperand(source.path, server, source.spec); rc.failed()) return rc;
    source.stored = storedAs(session, source.spec);
    return source.stored == Stored::folder ? parseRestOperand(source.path += u'\\', server, source.spec)
                                           : rc::success;
}

// The dates were typed as those of this machine.
void askInServersTime(SessionObject& session, CommandOptions& options) {
    if (!options.pitDate && !options.fromDate && !options.toDate) return;
    const SessionLock lock(session);
    const ServerClock clock(session);
    for (std::optional<dsDate>* date : {&options.pitDate, &options.fromDate, &options.toDate})
        if (*date) *date = clock.toTheirs(**date);
}

std::optional<PreservePath> preservePathOf(std::string_view value) {
    constexpr std::pair<std::string_view, PreservePath> words[] = {{"subtree", PreservePath::subtree},
                                                                   {"complete", PreservePath::complete},
                                                                   {"nobase", PreservePath::noBase},
                                                                   {"none", PreservePath::none}};
    for (const auto& [word, path] : words)
        if (value.size() >= 2 && StriCmp(value, word.substr(0, value.size())) == 0) return path;
    return std::nullopt;
}

void choose(const CommandOptions& options, restoreSpec& request) {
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

}  // namespace

Rc restore(Client& client, Console& console, const CommandLine& line) {
    std::vector<std::string> sources = line.operands;
    if (sources.empty()) {
        console.fail("Restore what?");
        const std::string command = "restore";
        showHelp(console, {&command, 1});
        return rc::invalidParameter;
    }
    if (line.options.has(u"PRESERVEPATH") && !preservePathOf(line.options.value(u"PRESERVEPATH"))) {
        console.fail("-preservepath is subtree, complete, nobase or none.");
        return rc::invalidParameter;
    }
    std::u16string destination;
    if (sources.size() > 1 && isFolderHere(sources.back())) {
        destination = enginePath(sources.back());
        if (!destination.ends_with(u'\\')) destination += u'\\';
        sources.pop_back();
    }
    std::shared_ptr<SessionObject> session;
    if (Rc rc = client.openSession(session); rc.failed()) return rc;
    CommandOptions options = line.options;
    askInServersTime(*session, options);

    // All are looked up before the first request runs over the same session.
    auto table = std::make_shared<ServerCorrTable>();
    ServerFileSpaces server(*table, *session);
    FirstFailure failure;
    std::vector<std::shared_ptr<restoreSpec>> requests;
    for (const std::string& typed : sources) {
        Source source;
        std::optional<fileSpec_t> target;
        Rc rc = find(*session, server, typed, source);
        const bool isLast = &typed == &sources.back();
        if (rc.ok() && source.stored == Stored::nothing && isLast && sources.size() > 1) {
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
        auto request = std::make_shared<restoreSpec>();
        request->initSpec(*session, source.spec, target, RestoreFunc::restore);
        request->corrTable = table;
        choose(options, *request);
        request->subdir |= source.path.ends_with(u'\\');
        requests.push_back(std::move(request));
    }

    RunOutput output(console, client.store(), destination.empty() ? "" : shownPath(destination));
    const StopAtInterrupt interrupt([&] { output.stop(); });
    QzcRestoreController controller;
    controller.setStatusOutput(&output, {.console = wantedDetail() == Detail::verbose});
    QzcRestoreController::Run run;
    run.session = session;
    if (Rc rc = controller.init(run); rc.failed()) return rc;
    for (std::shared_ptr<restoreSpec>& request : requests)
        failure.note(controller.addRequest(std::move(request), LastOfUnit::no));
    failure.note(controller.queueDoneToken());
    controller.setShutdownMark();
    failure.note(controller.waitTillComplete());
    return failure.result();
}

}  // namespace zar
