/*
 * Answers the share, connection and DFS calls by handing nearly all of them to the table that
 * networkTable() finds, whose virtual methods another table can override. The built-in table makes
 * its share list anew for each call: an administrative share per drive of the path map, then a
 * process-wide list guarded by a mutex. A new share goes into that list where a cluster is
 * described, and otherwise to Samba by running the net program. Deletion tries the list first and
 * Samba after it. The built-in table keeps no connections or DFS entries, so those calls filter
 * empty lists or answer a fixed error.
 */
#include "platform/network/network.h"

#include <algorithm>
#include <mutex>

#include "platform/cluster/described_cluster.h"
#include "platform/current.h"
#include "platform/databases/database_services.h"
#include "platform/errors.h"
#include "platform/names/path_map.h"
#include "platform/network/samba_share.h"
#include "platform/processes/process.h"
#include "platform/security/access_list.h"
#include "platform/system_info.h"
#include "platform/text/letters.h"
#include "platform/text/text.h"

namespace zar {
namespace {

NetworkTable& networkTable() {
    return currentOrFresh<NetworkTable>();
}

bool isThisComputer(std::u16string_view server) {
    while (server.starts_with(u'\\')) server.remove_prefix(1);
    // A name of backslashes alone counts as empty and so means this computer. "\\host" and "HOST"
    // compare alike, for the backslashes are gone and case is folded.
    return server.empty() || folded(server) == computerName();
}

// Its administrative share.
Share shareOf(const Volume& drive) {
    // A drive named "C:" gives the share "C$" with the path "C:\".
    return {.name = drive.name.substr(0, 1) + u"$",
            .type = STYPE_SPECIAL,
            .remark = u"Default share",
            .path = drive.name + u"\\",
            .security = {},
            .allowed = {},
            .password = {}};
}

// What this process shares with the cluster that a text describes. Nobody else reaches it.
struct OwnShares {
    // Held for every look at the list and every change to it.
    std::mutex mutex;
    std::vector<Share> shares;
};
OwnShares& ownShares() {
    // Never deleted, so a thread still running while static objects are destroyed at exit finds
    // the list and its mutex intact.
    static auto* const all = new OwnShares;
    return *all;
}

// --- Shares by Samba, where that is installed: "net usershare" ---

std::optional<ProgramResult> userShare(std::vector<std::u16string> words) {
    words.insert(words.begin() + 1, u"--");  // a name may look like an option
    // {"info", "docs"} ends up as: net usershare info -- docs. The words must hold at least the
    // subcommand, for the "--" is inserted behind it.
    words.insert(words.begin(), {u"net", u"usershare"});
    return run({.arguments = std::move(words), .input = "", .output = Program::Output::capture});
}

// "anna:R"; empty when it lets nobody in.
std::u16string readersOf(const Share& share) {
    BOOL present = FALSE;
    SecurityBytes list;
    std::u16string readers;
    // A descriptor without a list would let everybody in. Here it gives an empty text, so
    // addUserShare refuses the share instead of opening it to all.
    if (!GetSecurityDescriptorDacl(share.security, &present, &list) || !present) return readers;
    const auto entries = readAccessList(list);
    if (!entries) return readers;
    // Each allowed account gets R, whatever more its entry grants; a SID without an account is
    // passed over. Entries for anna and ben give "anna:R,ben:R".
    for (const AccessEntry& entry : *entries)
        if (const auto account = accountBySid(entry.sid); account && entry.type == AccessEntry::allow)
            readers += (readers.empty() ? u"" : u",") + account->name + u":R";
    return readers;
}

// Goes by the output, not by the exit status. When the program could not be run, the answer is no.
bool isUserShare(std::u16string_view name) {
    const auto known = userShare({u"info", std::u16string(name)});
    return known && known->output.find("path=") != known->output.npos;
}

DWORD addUserShare(const Share& share) {
    const std::u16string readers = readersOf(share);
    if (readers.empty()) return ERROR_NOT_SUPPORTED;
    // Asked beforehand, because "net usershare add" replaces a share of the same name without
    // complaint.
    if (isUserShare(share.name)) return NERR_DuplicateShare;
    const auto added = userShare(
        {u"add", share.name, toUtf16(typedPathOf(share.path)), share.remark, readers, u"guest_ok=n"});
    return added && added->status == 0 ? NERR_Success : ERROR_NOT_SUPPORTED;
}

// Who still reads there would keep the folder from being unmounted.
DWORD deleteUserShare(std::u16string_view name) {
    const auto deleted = userShare({u"delete", std::u16string(name)});
    // The failure alone does not tell why, so a second query does: a share that is still listed
    // could not be deleted, one that is not never existed.
    if (!deleted || deleted->status != 0)
        return isUserShare(name) ? DWORD(ERROR_ACCESS_DENIED) : NERR_NetNameNotFound;
    (void)run({.arguments = {u"smbcontrol", u"smbd", u"close-share", std::u16string(name)},
               .input = "",
               .output = Program::Output::capture});
    // The share itself is deleted by now, so the outcome of closing its open connections does not
    // change the answer.
    return NERR_Success;
}

}  // namespace

// Drives come first, so a look-up by name that stops at the first match prefers a drive's share to
// an added one. For another computer the list is empty, which is not an error.
std::vector<Share> NetworkTable::shares(std::u16string_view server) {
    std::vector<Share> shares;
    if (!isThisComputer(server)) return shares;
    for (const Volume* drive : pathMap().drives()) shares.push_back(shareOf(*drive));
    const std::lock_guard lock(ownShares().mutex);
    shares.insert(shares.end(), ownShares().shares.begin(), ownShares().shares.end());
    return shares;
}

// Nothing is ever recorded here: connect() refuses, and a share opened by use() belongs to its
// caller alone.
std::vector<Connection> NetworkTable::connections() {
    return {};
}

DWORD NetworkTable::connect(const Connection&) {
    return ERROR_NOT_SUPPORTED;
}

DWORD NetworkTable::disconnect(std::u16string_view) {
    return ERROR_NOT_CONNECTED;
}

DWORD NetworkTable::use(std::u16string_view remoteName, std::u16string_view user, std::string_view password,
                        std::unique_ptr<RemoteShare>& share) {
    return openSambaShare(remoteName, user, password, share);
}

DWORD NetworkTable::addShare(std::u16string_view server, const Share& share) {
    if (!isThisComputer(server)) return ERROR_NOT_SUPPORTED;
    if (!describedCluster()) return addUserShare(share);
    const std::lock_guard lock(ownShares().mutex);
    ownShares().shares.push_back(share);
    return NERR_Success;
}

DWORD NetworkTable::changeShare(std::u16string_view, const Share&) {
    return NERR_NetNameNotFound;
}

// Case does not matter in the name, and every share in the list that matches goes at once.
DWORD NetworkTable::deleteShare(std::u16string_view server, std::u16string_view name) {
    if (!isThisComputer(server)) return NERR_NetNameNotFound;
    const auto isIt = [&](const Share& share) { return folded(share.name) == folded(name); };
    {
        // The lock ends with this block, so the mutex is not held while deleteUserShare runs other
        // programs.
        const std::lock_guard lock(ownShares().mutex);
        if (std::erase_if(ownShares().shares, isIt)) return NERR_Success;
    }
    return describedCluster() ? NERR_NetNameNotFound : deleteUserShare(name);
}

std::vector<DfsEntry> NetworkTable::dfsEntries() {
    return {};
}

// A link needs a root to hang from and there is none, hence "no such volume"; making a root is
// what is not supported.
DWORD NetworkTable::addDfs(DfsAddition what, std::u16string_view, const DfsStorage&, std::u16string_view) {
    return what == DfsAddition::link ? NERR_DfsNoSuchVolume : ERROR_NOT_SUPPORTED;
}

}  // namespace zar

DWORD NetShareGetInfo(std::u16string_view server, std::u16string_view name, zar::Share& share) {
    if (!zar::current<zar::NetworkTable>()) {
        // Asked for every path on a share: no list is made for it.
        const bool ofDrive = name.size() == 2 && name[1] == u'$' && zar::isThisComputer(server);
        const zar::Volume* drive = ofDrive ? zar::pathMap().drive(name[0]) : nullptr;
        // Null stands for a name of another form, such as "ADMIN$", for another computer and for a
        // drive that is not there.
        if (!drive) return NERR_NetNameNotFound;
        share = zar::shareOf(*drive);
        return NERR_Success;
    }
    for (zar::Share& known : zar::networkTable().shares(server)) {
        if (zar::folded(known.name) != zar::folded(name)) continue;
        // Moving out is fine: shares() returned a list by value that lives only for this loop.
        share = std::move(known);
        return NERR_Success;
    }
    return NERR_NetNameNotFound;
}

DWORD NetShareEnum(std::u16string_view server, std::vector<zar::Share>& shares) {
    // Succeeds with an empty list where the table has nothing for the server.
    shares = zar::networkTable().shares(server);
    return NERR_Success;
}

DWORD NetShareAdd(std::u16string_view server, const zar::Share& share) {
    return zar::networkTable().addShare(server, share);
}

DWORD NetShareSetInfo(std::u16string_view server, const zar::Share& share) {
    return zar::networkTable().changeShare(server, share);
}

DWORD NetShareDel(std::u16string_view server, std::u16string_view name) {
    return zar::networkTable().deleteShare(server, name);
}

DWORD NetUseEnum(std::vector<zar::Connection>& connections) {
    return WNetEnumResources(ResourceScope::connected, connections);
}

DWORD WNetEnumResources(ResourceScope scope, std::vector<zar::Connection>& connections) {
    connections = zar::networkTable().connections();
    // Keeps one kind: for connected the entries not remembered, for remembered the others.
    std::erase_if(connections, [=](const zar::Connection& connection) {
        return connection.remembered != (scope == ResourceScope::remembered);
    });
    return NERR_Success;
}

DWORD WNetAddConnection2W(std::u16string_view localName, std::u16string_view remoteName) {
    return zar::networkTable().connect({std::u16string(localName), std::u16string(remoteName)});
}

DWORD WNetUseConnectionW(std::u16string_view remoteName, std::u16string_view user, std::string_view password,
                         std::unique_ptr<zar::RemoteShare>& share) {
    return zar::networkTable().use(remoteName, user, password, share);
}

DWORD WNetCancelConnection2W(std::u16string_view localName) {
    return zar::networkTable().disconnect(localName);
}

DWORD NetDfsGetInfo(std::u16string_view path, std::u16string_view, std::u16string_view,
                    zar::DfsEntry& information) {
    for (zar::DfsEntry& entry : zar::networkTable().dfsEntries()) {
        if (zar::folded(entry.path) != zar::folded(path)) continue;
        information = std::move(entry);
        return NERR_Success;
    }
    return NERR_DfsNoSuchVolume;
}
DWORD NetDfsEnum(std::u16string_view root, std::vector<zar::DfsEntry>& entries) {
    // The backslash at the end keeps "\\srv\root" from matching "\\srv\root2", while the root
    // itself, extended in the same way below, still matches.
    const std::u16string wanted = zar::folded(root) + u'\\';
    // Counts backslashes after that addition: "\\SRV\" has 3 and names a server, "\\SRV\ROOT\" has
    // 4 and is a root, a link has 5. Asked for a server, only the roots stay.
    const bool ofServer = std::ranges::count(wanted, u'\\') == 3;
    entries = zar::networkTable().dfsEntries();
    std::erase_if(entries, [&](const zar::DfsEntry& entry) {
        const std::u16string path = zar::folded(entry.path) + u'\\';
        const bool isRoot = std::ranges::count(path, u'\\') == 4;
        return !path.starts_with(wanted) || (ofServer && !isRoot);
    });
    // Nothing found is an error here, unlike in the share and connection lists.
    return entries.empty() ? ERROR_NO_MORE_ITEMS : NERR_Success;
}
DWORD NetDfsAdd(std::u16string_view entry, std::u16string_view server, std::u16string_view share,
                std::u16string_view comment, DWORD) {
    const zar::DfsStorage storage{0, std::u16string(server), std::u16string(share)};
    return zar::networkTable().addDfs(zar::DfsAddition::link, entry, storage, comment);
}
DWORD NetDfsAddStdRoot(std::u16string_view server, std::u16string_view share, std::u16string_view comment,
                       DWORD) {
    const zar::DfsStorage storage{0, std::u16string(server), std::u16string(share)};
    return zar::networkTable().addDfs(zar::DfsAddition::serverRoot, {}, storage, comment);
}
DWORD NetDfsAddFtRoot(std::u16string_view server, std::u16string_view share, std::u16string_view name,
                      std::u16string_view comment, DWORD) {
    // State 0 is only a start value; the name of the new root travels as the entry, which
    // NetDfsAddStdRoot leaves empty.
    const zar::DfsStorage storage{0, std::u16string(server), std::u16string(share)};
    return zar::networkTable().addDfs(zar::DfsAddition::domainRoot, name, storage, comment);
}
// Does not ask the table, so this answer stays the same when another one is in place.
DWORD NetDfsRemove(std::u16string_view, std::u16string_view, std::u16string_view) {
    return NERR_DfsNoSuchVolume;
}

DWORD DsRoleGetPrimaryDomainInformation(const WCHAR*, DomainRole& role) {
    // The reset leaves the defaults, a stand-alone server without a domain; only the flags come
    // from the described directory.
    role = {};
    role.flags = zar::describedDirectoryFlags();
    return ERROR_SUCCESS;
}
