/*
 * Looks for the wanted names among the backups of other machines and prints command lines that can
 * be typed as they are. Without operands it only lists the machines. Otherwise it opens a session
 * for each of them, asks hasOneOf, and shows the command with the machine's name before each
 * operand.
 */
#include "programs/other_machines.h"

#include <algorithm>
#include <span>
#include <string>
#include <vector>

#include "base/text/words.h"
#include "filespace/known_names.h"
#include "filespace/server_corr_table.h"
#include "platform/names/path_map.h"
#include "platform/text/text.h"
#include "programs/client.h"
#include "programs/command_line.h"
#include "programs/console.h"
#include "programs/stored_objects.h"
#include "programs/stored_run.h"
#include "session/session.h"
#include "settings/client_options.h"
#include "settings/current_options.h"
#include "system/paths/operands.h"

namespace zar {
namespace {

// One name that is found is enough. When the file spaces can't be loaded, the machine counts as
// having none.
bool hasOneOf(SessionObject& session, std::span<const std::string> typed) {
    ServerCorrTable table;
    ServerFileSpaces server(table, session);
    if (server.load().failed()) return false;
    return std::ranges::any_of(typed, [&](const std::string& name) {
        // Backslashes at the end are cut off before the lookup; the limit of 3 keeps a root such
        // as "C:\" whole.
        std::u16string path = changedPath(name);
        while (path.size() > 3 && path.ends_with(u'\\')) path.pop_back();
        fileSpec_t spec;
        return parseRestOperand(path, server, spec).ok() && storedAs(session, spec) != Stored::nothing;
    });
}

}  // namespace

void tellOfOtherMachines(Client& client, Console& console, const CommandLine& line) {
    const std::vector<std::u16string> others = client.others();
    const std::string command = "zarc " + std::string(line.command->words) + " ";
    // Names from a list are not among the operands, so this must come before an empty line of
    // operands is taken for a general question.
    if (line.options.has(u"FILELIST")) return;
    if (line.operands.empty()) {
        std::string names;
        for (const std::u16string& machine : others) names += (names.empty() ? "" : ", ") + toUtf8(machine);
        // A text here means at least one machine, which front() needs.
        if (!names.empty())
            console.say("There are also backups of " + names + ". For example:\n  " + command +
                        toUtf8(others.front()) + ":" + line.options.again() + optionsAgain(line));
        return;
    }
    // Behind the others a restore has the folder that takes them.
    const bool hasTarget =
        line.command->words == "restore" && line.operands.size() > 1 && isFolderHere(line.operands.back());
    // A target needs more than one operand, so at least one wanted name is left, and front() at
    // the end relies on it. Of "restore a b /tmp" the first two are looked for, if /tmp is a
    // folder.
    const std::span wanted = std::span(line.operands).first(line.operands.size() - (hasTarget ? 1 : 0));
    for (const std::u16string& machine : others) {
        std::shared_ptr<SessionObject> session;
        // A machine whose session can't be opened is passed over, and the next one is still asked.
        if (client.openSessionOf(machine, session).failed() || !hasOneOf(*session, wanted)) continue;
        std::string typed;
        for (const std::string& name : wanted)
            typed += forShell(toUtf8(machine) + ":" + typedPathOf(changedPath(name))) + " ";
        // The target is a folder of this machine and gets no machine's name before it.
        if (hasTarget) typed += forShell(line.operands.back());
        while (typed.ends_with(' ')) typed.pop_back();
        console.say(toUtf8(machine) + " has backups of it:\n  " + command + typed + line.options.again() +
                    optionsAgain(line));
    }
    // Said only where the method is not tsMem and the line names no other machine yet, neither
    // before an operand nor by FROMNODE.
    if (optGetCurrentOptions()->commMethod != CommMethod::tsMem && line.machine.empty() &&
        !line.options.has(u"FROMNODE"))
        console.say(
            "What another computer has backed up there is found by its name, and asks for its password: " +
            command + "ITSNAME:" + typedPathOf(changedPath(wanted.front())));
}

}  // namespace zar
