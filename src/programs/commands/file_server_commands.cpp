// File servers that save themselves: their plug-in starts the work, and the server of the backups follows it.
// NASNODENAME in zar.opt names the one that is meant.
#include "base/codes.h"
#include "base/text/dates.h"
#include "base/text/display_numbers.h"
#include "base/text/strings.h"
#include "image/nas/nas_images.h"
#include "image/nas/nas_object.h"
#include "image/nas/remote_monitor.h"
#include "object/file_names.h"
#include "platform/text/text.h"
#include "programs/backup_run.h"
#include "programs/client.h"
#include "programs/command_line.h"
#include "programs/commands/commands.h"
#include "programs/console.h"
#include "programs/stored_run.h"
#include "session/conversation/server_clock.h"
#include "session/session.h"
#include "session/session_functions.h"
#include "settings/client_options.h"
#include "settings/current_options.h"

namespace zar {
namespace {

// "{/vol/vol0}" as other programs write it.
fileSpec_t volumeOf(std::u16string name) {
    if (name.starts_with(u'{') && name.ends_with(u'}')) name = name.substr(1, name.size() - 2);
    return fmNewFileSpec(name, u"", u"");
}

Rc explain(Console& console, Rc rc) {
    if (rc == rc::pluginMissing)
        return console.refuse(rc, "No plug-in for file servers is installed here: theirs brings it along.");
    if (rc == rc::serverTooOld)
        return console.refuse(rc, "The server of the backups knows nothing of file servers.");
    return rc;
}

// Asked first: a run would only find the server too old.
Rc checkServer(Console& console, SessionObject& session) {
    return sessTestFuncMap(session, ServerFunction::nas) ? rc::success : explain(console, rc::serverTooOld);
}

// Those that DOMAIN.NAS names; ALL-NAS means all that the file server has.
Rc addDomain(Client& client, Console& console, std::vector<std::u16string>& names) {
    for (const std::u16string& name : optGetCurrentOptions()->domain.nas) {
        if (StriCmp(name, u"/ALL-NAS") != 0) {
            names.push_back(name);
            continue;
        }
        std::shared_ptr<SessionObject> session;
        if (const Rc rc = client.openSession(session); rc.failed()) return rc;
        const SessionLock lock(*session);
        std::vector<nasQueryResp> all;
        if (const Rc rc = nasGetAllLocal(*session, all); rc.failed()) return explain(console, rc);
        for (const nasQueryResp& one : all) names.push_back(textIn(one.fsName));
    }
    return {};
}

}  // namespace

Rc backUpFileServer(Client& client, Console& console, const CommandLine& line) {
    std::vector<std::u16string> names;
    for (const std::string& typed : line.operands) names.push_back(toUtf16(typed));
    if (names.empty())
        if (const Rc rc = addDomain(client, console, names); rc.failed()) return rc;
    if (names.empty())
        return console.refuse("Which file system of the file server? For example: zarc backup nas /vol/vol0");
    std::shared_ptr<SessionObject> session;
    Rc rc = client.openSession(session);
    if (rc.ok()) rc = checkServer(console, *session);
    if (rc.failed()) return rc;
    BackupCommand command{RequestType::nas, RunKind::nasBackup};
    for (const std::u16string& name : names) {
        baSpec& request = command.requests.emplace_back(baInitSpec(volumeOf(name), RequestType::nas));
        request.extras.get<NasRequest>().monitored = true;
    }
    CommandLine rest = line;
    rest.operands.clear();
    return explain(console, runBackup(client, console, rest, command));
}

Rc restoreFileServer(Client& client, Console& console, const CommandLine& line) {
    if (line.operands.empty())
        return console.refuse(
            "Which file system, and to which? For example: zarc restore nas /vol/vol0 /vol/new");
    std::shared_ptr<SessionObject> session;
    if (const Rc rc = client.openSession(session); rc.failed()) return rc;
    if (const Rc rc = checkServer(console, *session); rc.failed()) return rc;
    std::optional<fileSpec_t> place;
    if (line.operands.size() == 2) place = volumeOf(toUtf16(line.operands[1]));
    const auto request = std::make_shared<restoreSpec>();
    request->initSpec(*session, volumeOf(toUtf16(line.operands[0])), place, RestoreFunc::nasImage);
    if (line.options.pitDate) request->pitDate = ServerClock(*session).toTheirs(*line.options.pitDate);
    request->extras.get<NasRequest>().monitored = true;
    RunOutput output(console, client.store(), line.operands.back());
    QzcRestoreController::Run run;
    run.session = session;
    run.kind = RunKind::nasRestore;
    return explain(console, runRequests(output, run, [&](QzcRestoreController& controller) {
                       return controller.addRequest(request, LastOfUnit::yes);
                   }));
}

Rc queryFileServer(Client& client, Console& console, const CommandLine&) {
    std::shared_ptr<SessionObject> session;
    if (const Rc rc = client.openSession(session); rc.failed()) return rc;
    const SessionLock lock(*session);
    std::vector<nasQueryResp> all;
    if (const Rc rc = nasGetAllLocal(*session, all); rc.failed()) return explain(console, rc);
    if (all.empty()) console.say("The file server has no file system that it could save.");
    for (const nasQueryResp& one : all)
        console.say(formatNarrow("%10s  %-8s  %s", utFormatByteCount(one.capacity.value()),
                                 textIn(one.fsType), textIn(one.fsName)));
    std::vector<ServerOperation> operations;
    const Rc rc = queryRemoteOps(*session, operations);
    if (rc.failed() && rc != Rc(abortReason::noMatch)) return rc;
    if (operations.empty()) return {};
    const ServerClock clock(*session);
    for (const ServerOperation& one : operations)
        console.say(formatNarrow("Runs now: %s, since %s", one.source.fsName,
                                 dateToString(clock.toOurs(one.startTime))));
    return {};
}

}  // namespace zar
