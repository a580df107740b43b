/*
 * Turns the options into machines whose volumes are mounted for a backup, and ends such mounts.
 * qjBackupInit checks the options and fills a QjRequest with policies, clients, volumes and the
 * repository; qjGetQJClientList walks that request, mounts what it finds and returns the machines
 * with at least one mount. A policy, client or volume that cannot be used is reported and passed
 * over while the others go on. qjEndOffloadMount releases mounts by machine or by path, and
 * qjCleanupLingeringMounts searches the staging directory for those still there.
 */
#include "image/quenby/quenby_backup.h"

#include <algorithm>

#include "base/codes.h"
#include "base/files/log_file.h"
#include "base/messages/messages.h"
#include "base/text/strings.h"
#include "base/trace/trace.h"
#include "image/codes.h"
#include "platform/network/sockets.h"
#include "platform/system_info.h"
#include "platform/text/text.h"
#include "settings/client_options.h"
#include "settings/current_options.h"
#include "system/machine/companion_products.h"
#include "system/paths/directory_listing.h"
#include "wire/codes.h"

namespace zar {
namespace {

bool contains(const std::vector<std::u16string>& names, std::u16string_view name) {
    return std::ranges::any_of(names, [&](const auto& one) { return StriCmp(one, name) == 0; });
}

Rc missing(std::u16string_view option) {
    nlPrintf(9280, option);
    return rc::invalidParameter;
}

// --- Options ---

// A list that needs the other one to have a single value.
Rc parseDependent(std::u16string_view value, std::u16string_view name, std::vector<std::u16string>& items,
                  std::size_t others, std::u16string_view otherName) {
    // A value of nothing but commas and blanks parses without error but leaves no items, and is
    // refused as well.
    if (qjParseInputString(value, items).failed() || items.empty()) {
        nlPrintf(7942, name);
        return rc::invalidParameter;
    }
    // `others` is how many values the outer list has. With two policies, a list of clients could
    // not be matched to one of them, so it is refused; with one policy it passes.
    if (others <= 1) return {};
    nlPrintf(7943, name, otherName);
    return rc::invalidParameter;
}

Rc findOnHub(const psQuenbyHlpr& quenby, const std::u16string& branch, std::u16string& repository) {
    if (branch.empty()) return missing(u"QJBranch");
    std::vector<std::u16string> locations, names;
    if (quenby.getHubLocations(locations).failed() || locations.empty()) return missing(u"QJReposLocation");
    for (const std::u16string& location : locations) {
        // A location that cannot be listed does not end the search; the first one holding the
        // branch wins.
        if (quenby.getHubRepositories(location, names).failed()) continue;
        const auto found = std::ranges::find_if(
            names, [&](const auto& name) { return StriCmp(name, u"REP_" + branch) == 0; });
        if (found == names.end()) continue;
        // Joins the name as the hub spells it, not the one built from the option.
        repository = location + u'\\' + *found;
        return {};
    }
    nlPrintf(7913);
    return rc::invalidParameter;
}

Rc findRepository(const psQuenbyHlpr& quenby, const clientOptions& options, std::u16string& repository) {
    // The order decides which options count: a hub needs the branch and finds the location itself,
    // a shell without a hub uses a fixed folder and reads neither option, and otherwise the
    // location must be given.
    if (psIsQuenbyHubInstalled()) return findOnHub(quenby, options.qjBranch, repository);
    if (psQuenbyShellExists()) {
        WCHAR profiles[1024];
        const DWORD length = GetEnvironmentVariableW(u"ALLUSERSPROFILE", profiles, std::size(profiles));
        // The call returns 0 on failure and the size it needs when the buffer is too small, so the
        // buffer holds a value only if the length lies between the two bounds.
        repository =
            length > 0 && length < std::size(profiles)
                ? std::u16string(profiles, length) + u"\\Velmar\\KRV\\Quenby\\server"
                : u"C:\\Documents and Settings\\All Users\\Application Data\\Velmar\\KRV\\Quenby\\server";
        return {};
    }
    if (options.qjReposLocation.empty()) return missing(u"QJReposLocation");
    repository = options.qjReposLocation;
    // A location of "\\srv\repo" and the branch "north" give "\\srv\repo\REP_north".
    if (!options.qjBranch.empty()) repository += u"\\REP_" + options.qjBranch;
    return {};
}

// --- Machines ---

// An address that has a name goes by it.
std::u16string nameOfAddress(const std::u16string& address) {
    std::vector<winsock::Address> addresses;
    std::string name;
    // Only what begins with a digit is looked up, so host names cost no query. If any step fails,
    // the address is returned unchanged.
    const bool resolves = !address.empty() && CharIsDigit(address.front()) &&
                          winsock::getaddrinfo(toUtf8(address), 0, winsock::Family::any, addresses) == 0 &&
                          !addresses.empty() && winsock::getnameinfo(addresses.front(), name) == 0;
    return resolves && !name.empty() ? toUtf16(name) : address;
}

// "host.domain[NODE]"
void nameMachine(QuenbyMachine& machine) {
    std::u16string& host = machine.hostAddress;
    host = nameOfAddress(host);
    // "db1.example.com[NODE1]" gives the node NODE1, the host db1.example.com and the vmName db1.
    // Without brackets the node is what stands before the first dot, here db1.
    const std::size_t open = host.rfind(u'['), dot = host.find(u'.');
    if (open != host.npos) {
        machine.krvNodeName = host.substr(open + 1, host.rfind(u']') - open - 1);
        host.resize(open);
    } else {
        machine.krvNodeName = host.substr(0, dot);
    }
    const bool isAddress = !host.empty() && CharIsDigit(host.front());
    machine.vmName = isAddress ? host : host.substr(0, host.find(u'.'));
}

Rc mountVolumes(const psQuenbyHlpr& quenby, const QjRequest& request, const QuenbyMachine& machine,
                const QuenbyNames& of) {
    std::vector<std::u16string> known, wanted;
    if (quenby.getQuenbyInformation(QuenbyInfo::volumes, of, known).failed()) return rc::refused;
    // No volumes in the request means all that the client has.
    if (request.volumes.empty()) wanted = known;
    for (std::u16string volume : request.volumes) {
        // The known names are compared with a closing backslash, so "D:" is looked up as "D:\".
        if (!volume.ends_with(u'\\')) volume += u'\\';
        if (contains(known, volume))
            wanted.push_back(std::move(volume));
        else
            nlPrintf(7936, u"Quenby Volume", volume);
    }
    bool any = false;
    for (const std::u16string& volume : wanted) {
        nlPrintf(7922, volume, of.policy, of.client);
        const Rc rc = quenby.executeQJMountVolume({of.repository, of.policy, of.client, volume},
                                                  machine.vmMountpointDirStringfilelevel);
        // One mounted volume is enough for success. Failures are reported one by one, and the
        // machine is then backed up without those volumes.
        any = any || rc.ok();
        if (rc.failed())
            nlPrintf(7908, of.policy, of.client, volume,
                     rc == rc::quenbyMountedAlready ? nlMsgTextW(7910, rc) : nlMsgTextW(7909, rc));
    }
    return any ? rc::success : rc::refused;
}

void addMachine(const psQuenbyHlpr& quenby, const QjRequest& request, const std::u16string& policy,
                const std::u16string& client, std::vector<QuenbyMachine>& machines) {
    QuenbyMachine machine;
    machine.hostAddress = machine.vmName = client;
    machine.qjPolicyName = policy;
    const QuenbyNames of{.repository = request.repository, .policy = policy, .client = client};
    // The staging directory comes first, because mountVolumes mounts below the directory kept in
    // the machine. If either fails, the machine is left out of the list.
    if (psQuenbyHlpr::getStagingDirectory(machine).ok() && mountVolumes(quenby, request, machine, of).ok())
        machines.push_back(std::move(machine));
    else
        nlPrintf(7937, u"Volumes", u"Client", client);
}

// The machines of a policy. Where a branch has none of this name, the whole location may.
Rc findClients(const psQuenbyHlpr& quenby, QjRequest& request, const std::u16string& policy,
               std::vector<std::u16string>& clients) {
    const auto ask = [&](const std::u16string& repository) {
        return quenby.getQuenbyInformation(QuenbyInfo::clients, {.repository = repository, .policy = policy},
                                           clients);
    };
    Rc rc = ask(request.repository);
    const Options options = optGetCurrentOptions();
    // Applies only where findRepository joined the location and the branch from the options; with
    // a hub or a shell the repository came from elsewhere.
    if (rc.failed() && !options->qjBranch.empty() && !psQuenbyShellExists() && !psIsQuenbyHubInstalled()) {
        nlPrintf(7907, request.repository, options->qjReposLocation);
        rc = ask(options->qjReposLocation);
        // The request itself changes, so the mounts of this policy and the queries for later ones
        // use the whole location too.
        if (rc.ok()) request.repository = options->qjReposLocation;
    }
    return rc;
}

}  // namespace

Rc qjParseInputString(std::u16string_view value, std::vector<std::u16string>& items) {
    constexpr std::size_t most = 10;
    items.clear();
    while (const std::optional<std::u16string_view> item = StrTok(value, u",")) {
        // Blank items are dropped before counting: "a, ,b" gives two. The eleventh real item ends
        // the parsing with abortReason::noMatch, with the first ten already in items.
        if (trimmed(*item).empty()) continue;
        if (items.size() == most) {
            ZAR_TRACE(TR_GENERAL, "Only the first %d values count.", most);
            return abortReason::noMatch;
        }
        items.emplace_back(trimmed(*item));
    }
    return {};
}

Rc qjBackupInit(QjRequest& request) {
    request = {};
    Rc rc;
    const std::unique_ptr<psQuenbyHlpr> quenby = psQuenbyHlpr::instance(rc);
    if (!quenby) return rc;
    if (!psQuenbyShellExistsEx() || !psIsQuenbyMountInstalled()) {
        ZAR_TRACE(TR_GENERAL, "QuenbyShell and Quenby Mount required");
        return rc::quenbyMissing;
    }
    const Options options = optGetCurrentOptions();
    // Both options are tested before returning, so that a user who left out both hears of both at
    // once.
    if (options->qjPolicyName.empty()) rc = missing(u"QJPolicyName");
    if (options->qjServer.empty()) rc = missing(u"QJServer");
    if (rc.failed()) return rc;
    if (!options->qjVolumeName.empty() && options->qjClientName.empty()) {
        nlPrintf(7939);
        return rc::invalidParameter;
    }
    QuenbyLogin login;
    // The login is not used further here; reading it now makes a missing password show before
    // anything is mounted.
    if (psQuenbyHlpr::getQuenbyCredentials(options->qjServer, login).failed()) {
        nlPrintf(7919, options->qjServer);
        (void)errorLogWrite(
            formatText(u"'zarc set password %s USER -type=quenby' stores one.\n", options->qjServer));
        return rc::invalidParameter;
    }
    // Policies depend on no other list, hence the 1, which lets several through. Clients then need
    // a single policy, and volumes a single client.
    rc = parseDependent(options->qjPolicyName, u"QJPolicyName", request.policies, 1, u"");
    if (rc.ok() && !options->qjClientName.empty())
        rc = parseDependent(options->qjClientName, u"QJClientName", request.clients, request.policies.size(),
                            u"QJPolicyName");
    if (rc.ok() && !options->qjVolumeName.empty())
        rc = parseDependent(options->qjVolumeName, u"QJVolumeName", request.volumes, request.clients.size(),
                            u"QJClientName");
    return rc.ok() ? findRepository(*quenby, *options, request.repository) : rc;
}

// Succeeds even when no machine could be mounted, so callers have to look at the list as well as
// the code. A repository replaced in findClients stays in the request afterwards.
Rc qjGetQJClientList(QjRequest& request, std::vector<QuenbyMachine>& machines,
                     std::uint32_t* allClientsPolicies) {
    machines.clear();
    Rc rc;
    const std::unique_ptr<psQuenbyHlpr> quenby = psQuenbyHlpr::instance(rc);
    if (!quenby) return rc;
    if (request.policies.empty() || request.repository.empty()) return missing(u"QJPolicyName");
    for (const std::u16string& policy : request.policies) {
        std::vector<std::u16string> known;
        if (findClients(*quenby, request, policy, known).failed()) {
            nlPrintf(7936, u"Policy", policy);
            continue;
        }
        // Counts the policies taken with all their clients. The number is added to what the caller
        // passed, not reset.
        if (request.clients.empty() && allClientsPolicies) ++*allClientsPolicies;
        for (const std::u16string& client : request.clients.empty() ? known : request.clients) {
            if (contains(known, client))
                addMachine(*quenby, request, policy, client, machines);
            else
                nlPrintf(7936, u"Quenby Client", client);
        }
    }
    // Renaming waits until here, so that staging and mounting have worked with the client name as
    // it was given.
    std::ranges::for_each(machines, nameMachine);
    return {};
}

Rc qjEndOffloadMount(const QuenbyMachine& machine) {
    Rc result;
    for (const QuenbyMachine::FileSystem& fileSystem : machine.vmFSList) {
        nlPrintf(7935, fileSystem.fsName);
        const Rc rc = qjEndOffloadMount(fileSystem.fsAccess);
        // A failure does not stop the loop, as the remaining file systems would stay mounted. The
        // message carries the exact code; the caller gets rc::refused.
        if (rc.failed()) {
            nlPrintf(7938, fileSystem.fsName, rc);
            result = rc::refused;
        }
    }
    return result;
}

Rc qjEndOffloadMount(std::u16string_view mountPoint) {
    if (mountPoint.empty()) return rc::refused;
    Rc rc;
    const std::unique_ptr<psQuenbyHlpr> quenby = psQuenbyHlpr::instance(rc);
    return quenby ? quenby->disMountQjVolume(mountPoint) : rc;
}

Rc qjCleanupLingeringMounts(std::u16string_view staging) {
    if (!psQuenbyShellExistsEx()) return {};
    // Level by level: what is mounted at the last one is nobody's to search.
    std::vector<std::u16string> places = {std::u16string(staging) + u"\\krvQuenbyDir"};
    // Each round replaces the places by their matching subdirectories, down to paths like
    // krvQuenbyDir\QJTS_1\QJPol_a\QJVol_b\letters\D. A place that cannot be listed adds nothing,
    // and an empty level leaves nothing to dismount.
    for (const std::u16string_view pattern : {u"QJTS_*", u"QJPol_*", u"QJVol_*", u"letters", u"?"}) {
        std::vector<std::u16string> below;
        for (const std::u16string& place : places) {
            std::vector<FoundEntry> entries;
            (void)psFileEnumEntries(entries, place, pattern, Subdirectories::no, EntryKinds::directories);
            for (FoundEntry& entry : entries) below.push_back(std::move(entry.path));
        }
        places = std::move(below);
    }
    FirstFailure result;
    // Goes through all places even after a failure, so one stuck mount does not keep the others.
    for (const std::u16string& mounted : places) result.note(qjEndOffloadMount(mounted));
    return result.result();
}

}  // namespace zar
