// Files of a machine's backup, back into the machine while it runs.
#include <atomic>

#include "base/codes.h"
#include "base/text/strings.h"
#include "base/threads/shutdown.h"
#include "platform/text/text.h"
#include "programs/client.h"
#include "programs/command_line.h"
#include "programs/commands/commands.h"
#include "programs/commands/exposed_machines.h"
#include "programs/console.h"
#include "vm/files_back/agent_way.h"
#include "vm/files_back/files_back.h"
#include "vm/files_back/guest_login.h"
#include "vm/model/codes.h"
#include "vm/mount/mount_list.h"

namespace zar {
namespace {

constexpr std::size_t shownAtMost = 10;

// The stored one, else it is asked for.
bool loginFor(Console& console, const std::string& machine, StoredLogin& login) {
    if (findGuestLogin(toUtf16(machine), login).ok()) return true;
    const std::optional<std::string> user = console.ask("Login in " + machine + ":");
    const std::optional<Secret> password =
        user && !user->empty() ? console.askSecret("Password of " + *user + ":") : std::nullopt;
    if (!password) {
        console.fail("It takes a login in " + machine + ": zarc set password -type=guest " + machine +
                     " USER");
        return false;
    }
    login = {toUtf16(*user), *password};
    return true;
}

void explain(Console& console, Rc rc, const std::string& machine, const std::string& user,
             const FilesBackRequest& request) {
    if (rc == rc::machineMissing)
        console.failMissing("There is no virtual machine '" + machine + "'; 'zarc query vm' lists them.");
    else if (rc == rc::guestLoginRefused)
        console.fail(machine + " refuses the login of " + user + ". Nothing was copied.");
    else if (rc == rc::accessDenied)
        console.fail(user + " may not write there: " + request.destination);
    else if (rc == rc::notFound)
        console.failMissing("There is no " + request.source);
    else if (rc == rc::hostRefused && visdk())
        console.fail("Nothing can be copied into " + machine + ": " + visdk()->visdkGetLastSOAPError());
    else if (rc == rc::writeFailed || rc == rc::diskFull)
        console.fail("Nothing was copied: " + machine + " has no room for it, or refuses what it holds.");
}

void tell(Console& console, const std::string& machine, const FilesBackResult& result) {
    console.say(std::to_string(result.files) + (result.files == 1 ? " file" : " files") + " went into " +
                machine + '.');
    for (std::size_t i = 0; i < result.beside.size() && i < shownAtMost; ++i)
        console.say("  " + result.beside[i].first +
                    " was there already. The one from the backup is beside it: " + result.beside[i].second);
    if (result.beside.size() > shownAtMost)
        console.say("  ... and " + std::to_string(result.beside.size() - shownAtMost) + " more such");
    for (const std::string& place : result.failed) {
        console.say("  " + place + " could not be put there.");
        console.noteLeftOut();
    }
}

}  // namespace

Rc restoreIntoMachine(Client&, Console& console, const CommandLine& line) {
    const std::string& machine = line.operands[0];
    FilesBackRequest request{.source = absolutePath(line.operands[1])};
    vmFileLevelRestoreLocalData list;
    if (const Rc rc = list.ReadData(); rc.failed()) {
        console.fail(rc, list.path());
        return rc;
    }
    const vmFileLevelRestoreDataSet* const dataSet = findMountOf(list.dataSets(), request.source);
    if (!dataSet || StriCmp(toUtf16(dataSet->VMName), toUtf16(machine)) != 0) {
        console.fail(line.operands[1] + " is in no backup of " + machine +
                     " that is seen here. 'zarc expose vm " + machine + " /mnt/then' shows the last one.");
        return outsideOfMount;
    }
    if (line.operands.size() == 3) {
        request.destination = line.operands[2];
    } else if (placeInMachine(*dataSet, request.source, request.destination).failed()) {
        console.fail("Nothing tells where " + machine + " has " + request.source +
                     ". Say where it is to go: zarc restore vm " + machine + ' ' + line.operands[1] +
                     " /srv/look/");
        return outsideOfMount;
    } else {
        request.top = dataSet->MountPoint;
    }
    if (!request.destination.starts_with('/')) {
        console.fail("A place in " + machine + " begins with a slash: /srv/look/");
        return rc::invalidParameter;
    }
    StoredLogin login;
    if (!loginFor(console, machine, login)) return rc::signOnCancelled;

    const std::string user = toUtf8(login.userId);
    std::atomic<bool> stopped = false;
    const StopAtInterrupt interrupt([&] { stopped = true; });
    Rc rc;
    WsGuestOperations guest(optCurrentSet(), toUtf16(machine), user, login.password, rc);
    FilesBackResult result;
    if (rc.ok()) {
        AgentWay way(guest);
        rc = bringFilesBack(
            way, request,
            [&](const FilesBackResult& soFar) {
                console.progress(machine + ": " + std::to_string(soFar.bytes >> 20) + " MB copied");
                return !stopped;
            },
            result);
    }
    console.endProgress();
    if (rc.failed())
        explain(console, rc, machine, user, request);
    else
        tell(console, machine, result);
    return rc;
}

}  // namespace zar
