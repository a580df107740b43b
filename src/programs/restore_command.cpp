#include "base/strings.h"
#include "filespace/known_names.h"
#include "filespace/server_corr_table.h"
#include "programs/client.h"
#include "programs/commands.h"
#include "programs/interrupt.h"
#include "programs/stored_folder.h"
#include "restore/restore_controller.h"
#include "session/server_clock.h"
#include "settings/current_options.h"
#include "system/operands.h"

namespace zar {
namespace {

// Of two operands the second is the destination; of more, the last if it is a folder.
bool hasDestination(const std::vector<std::string>& operands) {
    const std::string& last = operands.back();
    return operands.size() == 2 || (operands.size() > 2 && (last.ends_with('/') || last.ends_with('\\')));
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
    if (hasDestination(sources)) {
        destination = enginePath(sources.back());
        sources.pop_back();
    }
    std::shared_ptr<SessionObject> session;
    if (Rc rc = client.openSession(session); rc.failed()) return rc;
    CommandOptions options = line.options;
    askInServersTime(*session, options);

    RunOutput output(console);
    const StopAtInterrupt interrupt([&] { output.stop(); });
    QzcRestoreController controller;
    controller.setStatusOutput(&output, {});
    QzcRestoreController::Run run;
    run.session = session;
    if (Rc rc = controller.init(run); rc.failed()) return rc;

    auto table = std::make_shared<ServerCorrTable>();
    ServerFileSpaces server(*table, *session);
    FirstFailure failure;
    for (const std::string& typed : sources) {
        fileSpec_t source;
        std::optional<fileSpec_t> target;
        std::u16string path = enginePath(typed);
        Rc rc = parseRestOperand(path, server, source);
        if (rc.ok() && isStoredFolder(*session, source)) rc = parseRestOperand(path += u'\\', server, source);
        if (rc.ok() && !destination.empty()) rc = parseDestOperand(destination, &source, target.emplace());
        if (rc.failed()) {
            console.fail(rc, path);
            failure.note(rc);
            continue;
        }
        auto request = std::make_shared<restoreSpec>();
        request->initSpec(*session, source, target, RestoreFunc::restore);
        request->corrTable = table;
        choose(options, *request);
        request->subdir |= path.ends_with(u'\\');
        failure.note(controller.addRequest(std::move(request), LastOfUnit::no));
    }
    failure.note(controller.queueDoneToken());
    controller.setShutdownMark();
    failure.note(controller.waitTillComplete());
    return failure.result();
}

}  // namespace zar
