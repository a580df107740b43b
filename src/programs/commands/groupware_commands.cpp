// Databases of a groupware server, which its plug-in saves and brings back: "mail/anna.nsf".
#include <map>

#include "base/codes.h"
#include "image/groupware/groupware_kinds.h"
#include "platform/text/text.h"
#include "programs/backup_run.h"
#include "programs/client.h"
#include "programs/command_line.h"
#include "programs/commands/commands.h"
#include "programs/console.h"
#include "programs/stored_run.h"
#include "session/session.h"
#include "system/paths/operands.h"

namespace zar {
namespace {

// By their servers, each with a request of its own.
using Databases = std::map<std::u16string, std::vector<std::u16string>>;

// Sorts the typed names by server for both commands. mail/anna.nsf and /mail/bob.nsf end up
// together under "mail", as mail\anna.nsf and mail\bob.nsf: the full name keeps its server. Keys
// compare by exact spelling, so Mail and mail count as two servers. The first bad name ends the
// reading and leaves the map partly filled, so callers must return on failure without using it.
Rc readDatabases(Console& console, const CommandLine& line, std::string_view command, Databases& databases) {
    for (const std::string& typed : line.operands) {
        std::u16string name = toUtf16(typed);
        std::ranges::replace(name, u'/', u'\\');
        // For an empty name, or one of nothing but slashes, the search gives npos. The erase then
        // clears the whole string, and the check below refuses it.
        name.erase(0, name.find_first_not_of(u'\\'));
        const std::size_t server = name.find(u'\\');
        // Refuses anna.nsf, which has no separator, and mail/, where nothing follows it.
        if (server == name.npos || server + 1 == name.size())
            return console.refuse("A database is named with its server, as mail/anna.nsf: " + typed);
        databases[name.substr(0, server)].push_back(name);
    }
    return databases.empty() ? console.refuse("Which database? For example: zarc " + std::string(command) +
                                              " groupware mail/anna.nsf")
                             : rc::success;
}

// Only a missing plug-in gets a text of its own. Every other code, success included, passes
// through as it is.
Rc explain(Console& console, Rc rc) {
    return rc == rc::pluginMissing
               ? console.refuse(rc, "No plug-in for groupware is installed here: its maker brings it along.")
               : rc;
}

}  // namespace

Rc backUpGroupware(Client& client, Console& console, const CommandLine& line) {
    constexpr std::uint32_t selective = 1;
    Databases databases;
    if (const Rc rc = readDatabases(console, line, "backup", databases); rc.failed()) return rc;
    BackupCommand command{RequestType::groupware, RunKind::selective};
    for (auto& [server, names] : databases) {
        fileSpec_t source;
        if (const Rc rc = ParseTqkOperand(u'\\' + server + u"\\*", source); rc.failed()) return rc;
        // The reference points into the list of requests, so it is filled within this pass, before
        // the next server adds another.
        baSpec& request = command.requests.emplace_back(baInitSpec(source, RequestType::groupware));
        GroupwareRequest& wanted = request.extras.get<GroupwareRequest>();
        wanted.operation = selective;
        // Empties the list in the map, which is not read again; the loop variable is not const for
        // this reason.
        wanted.databases = std::move(names);
    }
    // The databases already stand in the requests, so the line that goes on to the backup keeps
    // its options but none of its operands.
    CommandLine rest = line;
    rest.operands.clear();
    return explain(console, runBackup(client, console, rest, command));
}

Rc restoreGroupware(Client& client, Console& console, const CommandLine& line) {
    Databases databases;
    // Comes before the session is opened, so a mistyped name is refused without one.
    if (const Rc rc = readDatabases(console, line, "restore", databases); rc.failed()) return rc;
    std::shared_ptr<SessionObject> session;
    if (const Rc rc = client.openSession(session); rc.failed()) return rc;
    RunOutput output(console, client.store());
    QzcRestoreController::Run run;
    run.session = session;
    return explain(console, runRequests(output, run, [&](QzcRestoreController& controller) {
                       FirstFailure failure;
                       for (const auto& [server, names] : databases) {
                           fileSpec_t source;
                           if (const Rc rc = ParseTqkOperand(u'\\' + server + u"\\*", source); rc.failed())
                               return rc;
                           const auto request = std::make_shared<restoreSpec>();
                           request->initSpec(*session, source, {}, RestoreFunc::groupware);
                           std::vector<TqkReceiving>& wanted =
                               request->extras.get<GroupwareRestoreRequest>().databases;
                           for (const std::u16string& name : names)
                               wanted.push_back({.database = name, .pitDate = line.options.pitDate});
                           // A request that fails is noted and the next server still gets its
                           // turn, whereas an operand that can't be parsed ends the loop at once.
                           // The databases must be in the request by now, all with the one date
                           // from the line.
                           failure.note(controller.addRequest(request, LastOfUnit::yes));
                       }
                       return failure.result();
                   }));
}

}  // namespace zar
