#include "programs/lost_machine.h"

#include <algorithm>
#include <iterator>
#include <map>
#include <ranges>
#include <set>

#include "base/codes.h"
#include "base/text/strings.h"
#include "platform/security/people.h"
#include "platform/system_info.h"
#include "platform/text/text.h"
#include "session/session.h"
#include "settings/client_options.h"
#include "settings/current_options.h"
#include "system/paths/unc_names.h"
#include "vm/machine/machine_entry.h"

namespace zar {
namespace {

// Where "MACHINE:" ends in what was typed; 0 when there is none. One letter is a drive.
std::size_t machineLength(std::string_view typed) {
    const std::size_t colon = typed.find(':');
    const bool behindName = colon != typed.npos && colon > 1 && typed.find('/') > colon;
    return behindName && (colon + 1 == typed.size() || typed[colon + 1] == '/') ? colon : 0;
}

// The one that is called so, else the only one whose name begins so.
const std::u16string* findName(const std::vector<std::u16string>& names, std::u16string_view wanted) {
    const std::u16string* found = nullptr;
    for (const std::u16string& name : names) {
        if (StriCmp(name, wanted) == 0) return &name;
        if (StriCmp(name.substr(0, wanted.size()), wanted) != 0) continue;
        if (found) return nullptr;
        found = &name;
    }
    return found;
}

bool hasName(const std::vector<std::u16string>& names, std::u16string_view wanted) {
    return std::ranges::any_of(names, [&](const std::u16string& name) { return StriCmp(name, wanted) == 0; });
}

// The name that was wanted, or our own, or the only one. A failure tells which there are.
Rc choose(Console& console, const std::vector<std::u16string>& names, std::u16string_view wanted,
          std::u16string_view own, std::u16string& chosen, std::vector<std::u16string>& others) {
    const std::u16string* found = findName(names, wanted.empty() ? own : wanted);
    if (!found && wanted.empty() && names.size() == 1) found = &names.front();
    if (found) {
        chosen = *found;
        if (others.empty()) std::ranges::remove_copy(names, std::back_inserter(others), chosen);
        return {};
    }
    std::string list;
    for (const std::u16string& name : names) list += (list.empty() ? "" : ", ") + toUtf8(name);
    const std::string first = toUtf8(names.front()) + ":";
    return console.refuse(rc::notFound, "There are backups of " + list +
                                            ". Put the machine that you mean in front of the path: " + first +
                                            "/home. Before any other name it is a word of its own: " + first +
                                            " NAME");
}

// That has backed up the drive, the database or the state of the system; empty for what has none.
std::u16string machineOf(const ServerCorrEntry& fileSpace) {
    const std::u16string_view name = fileSpace.fsName;
    if (fileSpace.fsType == u"VSS") return std::u16string(name.substr(0, name.find(u'\\')));
    const auto parts = splitUncName(name);
    return parts && driveOfShare(parts->share) ? std::u16string(parts->server) : std::u16string();
}

std::vector<std::u16string> machinesOf(const ServerCorrTable& fileSpaces) {
    std::vector<std::u16string> machines;
    for (const ServerCorrEntryPtr& entry : fileSpaces.ctGetSortedItems()) {
        std::u16string name = machineOf(*entry);
        upperCase(name);
        if (!name.empty() && std::ranges::find(machines, name) == machines.end())
            machines.push_back(std::move(name));
    }
    return machines;
}

// The names by which backups are found there, each with the node that has them. Of a machine that is no node
// itself, as virtual ones are, that is `own` if it has files of it, else the only one that has.
std::map<std::u16string, std::u16string> nodesOfMachines(const std::vector<StorageServer::NodeHere>& nodes,
                                                         std::u16string_view own) {
    std::map<std::u16string, std::u16string> found;
    for (const StorageServer::NodeHere& node : nodes)
        for (const std::u16string& fileSpace : node.fileSpaces) {
            const auto parts = splitUncName(fileSpace);
            if (!parts || !driveOfShare(parts->share)) continue;
            std::u16string machine(parts->server);
            upperCase(machine);
            std::u16string& whose = found.try_emplace(std::move(machine), node.name).first->second;
            if (StriCmp(node.name, own) == 0)
                whose = node.name;
            else if (whose != node.name && StriCmp(whose, own) != 0)
                whose.clear();
        }
    std::erase_if(found, [](const auto& machine) { return machine.second.empty(); });
    for (const StorageServer::NodeHere& node : nodes) found[node.name] = node.name;
    return found;
}

}  // namespace

std::u16string takeMachine(std::vector<std::string>& operands, std::string& problem) {
    std::u16string machine;
    for (std::string& operand : operands) {
        const std::size_t length = machineLength(operand);
        if (length == 0) continue;
        std::u16string name = toUtf16(operand.substr(0, length));
        upperCase(name);
        if (!machine.empty() && name != machine)
            problem = "One command takes backups of one machine, and not of " + toUtf8(machine) + " and " +
                      toUtf8(name) + ".";
        machine = std::move(name);
        operand.erase(0, length + 1);
    }
    std::erase(operands, "");
    return machine;
}

std::string pathOfGuest(const ServerCorrTable& fileSpaces, const std::string& typed) {
    const std::size_t length = machineLength(typed);
    std::vector<std::u16string> machines = machinesOf(fileSpaces);
    std::erase_if(machines, [](const std::u16string& name) { return !isNodeOfGuest(name); });
    const std::u16string* const machine =
        length == 0 ? nullptr : findName(machines, toUtf16(typed.substr(0, length)));
    if (!machine) return typed;
    std::u16string fileSpace = u"\\\\" + *machine + u"\\c$";
    StrLwr(fileSpace);
    return '{' + toUtf8(fileSpace) + '}' + typed.substr(length + 1);
}

Rc chooseNode(StorageServer& server, Console& console, std::u16string_view machine, std::u16string_view own,
              std::u16string& node, std::vector<std::u16string>& others) {
    std::vector<StorageServer::NodeHere> nodes;
    if (const Rc rc = server.nodes(nodes); rc.failed()) return rc;
    if (nodes.empty()) return console.refuse(rc::notFound, "Nothing has been backed up there yet.");
    std::vector<std::u16string> names;
    for (const StorageServer::NodeHere& here : nodes) names.push_back(here.name);
    // The only node may have the files of several machines.
    if (names.size() == 1 || machine.empty()) return choose(console, names, {}, own, node, others);
    const std::map<std::u16string, std::u16string> machines = nodesOfMachines(nodes, own);
    std::set<std::u16string> fitting;
    for (const auto& [name, whose] : machines) {
        if (StriCmp(name.substr(0, machine.size()), machine) == 0) fitting.insert(whose);
        if (StriCmp(name, machine) == 0) break;  // it comes before all that only begin so
    }
    if (fitting.size() == 1) return choose(console, names, *fitting.begin(), own, node, others);
    names.clear();
    std::ranges::copy(machines | std::views::keys, std::back_inserter(names));
    return choose(console, names, machine, own, node, others);  // tells which there are
}

bool isOtherNode(SessionObject& session, std::u16string_view machine) {
    if (machine.empty() || StriCmp(machine, session.attr.names.node()) == 0) return false;
    ServerCorrTable fileSpaces;
    return fileSpaces.ctGetTable(session).ok() && !findName(machinesOf(fileSpaces), machine);
}

Rc goByMachine(ServerCorrTable& fileSpaces, SessionObject& session, Console& console,
               std::u16string_view machine, std::u16string& whose, std::vector<std::u16string>& others) {
    if (const Rc rc = fileSpaces.ctGetTable(session); rc.failed()) return rc;
    std::vector<std::u16string> machines = machinesOf(fileSpaces), guests;
    std::u16string chosen;
    const bool isNode = StriCmp(machine, session.attr.names.node()) == 0;
    if (isNode && !hasName(machines, machine)) machine = {};  // a node may have a name of its own
    if (machine.empty()) {  // what is a virtual machine's is never taken for this computer's
        std::ranges::copy_if(machines, std::back_inserter(guests), isNodeOfGuest);
        std::erase_if(machines, isNodeOfGuest);
    }
    const bool isFirst = others.empty();
    // What somebody stores for another node lies under that one's name.
    const std::u16string asNode = optGetCurrentOptions()->asNodeName;
    const std::u16string own = hasName(machines, asNode) ? asNode : computerName();
    const Rc rc = machines.empty() ? Rc() : choose(console, machines, machine, own, chosen, others);
    if (isFirst) others.insert(others.end(), guests.begin(), guests.end());
    if (rc.failed() || machines.empty()) return rc;
    if (chosen == computerName() && chosen == own) return {};
    beAnotherComputer(chosen);
    whose = std::move(chosen);
    return {};
}

}  // namespace zar
