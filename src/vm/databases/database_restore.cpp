/*
 * Lists the databases inside machine backups, finds one again by its token, and prepares the
 * restore of its files. Listing goes through the machines' file spaces and their backups, reads
 * the document stored beside each, and builds a token for every database that fits the query.
 * Finding takes such a token apart and loads the machine's backup with that document. The restore
 * then shows the backup's volumes on this host and makes one request per file, which reads from
 * there.
 */
#include "vm/databases/database_restore.h"

#include <algorithm>
#include <iterator>

#include "base/codes.h"
#include "base/files/log_file.h"
#include "base/messages/messages.h"
#include "base/text/format.h"
#include "base/text/strings.h"
#include "filespace/server_corr_table.h"
#include "platform/files/home.h"
#include "platform/names/path_map.h"
#include "platform/text/digits.h"
#include "restore/restore_kind.h"
#include "session/session.h"
#include "system/paths/operands.h"
#include "vm/databases/codes.h"
#include "vm/mount/mount_list.h"
#include "vm/mover/backup_queries.h"
#include "vm/mover/object_info.h"
#include "vm/mover/server_groups.h"
#include "vss/component_groups.h"
#include "vss/component_record.h"
#include "vss/writer_selection.h"

namespace zar {
namespace {

// Where it lies in its volume, behind the machine's name for that: "D:\data\orders.mdf". A volume may be a
// folder of another one: "C:\mounted\".
Rc inVolume(const VmDatabaseFile& file, fileSpec_t& spec) {
    std::u16string path = toUtf16(file.path);
    const std::u16string volume = toUtf16(file.volume);
    // The folder is cut out but its last backslash stays: with volume "C:\mounted\" of 11
    // characters, 8 are erased from "C:\mounted\db\a.mdf", leaving "C:\db\a.mdf". A plain drive
    // such as "D:\" has just 3 characters and needs no cut.
    if (volume.size() > 3 && volume.ends_with(u'\\') && StrniCmp(path, volume, volume.size()) == 0)
        path.erase(2, volume.size() - 3);
    const bool isPath = path.size() > 3 && path[1] == u':' && path[2] == u'\\' && !path.ends_with(u'\\');
    // The added backslash lets the search find ".." as the last element too. Such a step could
    // lead out of the volume beneath which the path is later read.
    if (!isPath || (path + u'\\').find(u"\\..\\") != npos) return rc::invalidParameter;
    // "D:\data\orders.mdf" is split into "D:", "\data" and "\orders.mdf". For a file right in the
    // root the middle part is empty.
    const std::size_t name = path.rfind(u'\\');
    spec =
        fmNewFileSpec(std::u16string_view(path).substr(0, 2), std::u16string_view(path).substr(2, name - 2),
                      std::u16string_view(path).substr(name));
    return {};
}

// No two go to the same place.
std::u16string placeIn(const std::u16string& folder, std::u16string_view name,
                       const std::vector<std::u16string>& taken) {
    const std::u16string wanted = folder + std::u16string(name);
    std::u16string place = wanted;
    // The number goes behind the whole name: a second "\a.ndf" for "E:\out" becomes
    // "E:\out\a.ndf_2", a third "E:\out\a.ndf_3".
    for (int number = 2; std::ranges::find(taken, place) != taken.end(); ++number)
        place = wanted + formatText(u"_%d", number);
    return place;
}

constexpr std::u16string_view sqlServerId = u"{a65faa63-5ea8-4ebc-9dbd-a0c4db26912a}",
                              exchangeId = u"{76fe1ac4-15f7-4bcd-987e-8e1acb462fb7}";

std::uint64_t sizeOf(const VmDatabase& database) {
    std::uint64_t bytes = 0;
    for (const VmDatabaseFile& file : database.files) bytes += leadingNumber<std::uint64_t>(file.size);
    return bytes;
}

// The document does not say which product a database belongs to, so the files decide: one ending
// in ".edb", in any case, makes it a mailbox database, and all others count as SQL Server.
vssCompInfo componentOf(const VmApplicationInfo& info, const VmServerInstance& server,
                        const VmDatabase& database, const dsDate& date) {
    const bool isMailbox = std::ranges::any_of(database.files, [](const VmDatabaseFile& file) {
        return file.path.size() > 4 && StriCmp(file.path.substr(file.path.size() - 4), ".edb") == 0;
    });
    vssCompInfo component;
    component.fileSrvName = toUtf16(info.machine);
    component.writerName = isMailbox ? writerName::exchange : writerName::sqlServer;
    component.writerId = isMailbox ? exchangeId : sqlServerId;
    component.componentType = VSS_CT_DATABASE;
    component.usage = VSS_UT_USERDATA;
    component.componentName = toUtf16(database.name);
    // The server's name travels in the logical path. vmFindDatabase takes it from there again, so
    // both have to use the same field.
    component.componentLogicalPath = toUtf16(server.name);
    component.backupDest = BackupDest::virtualMachine;
    component.backupTime = date;
    return component;
}

// What the guest has written down beside its backup. rc::databaseMissing: nothing that can be read.
Rc readDocument(vmAPISendData& api, const std::u16string& fs, std::uint64_t backup, VmApplicationInfo& info) {
    // Takes two steps, as the document is not a direct member of the backup: first the group of
    // metadata is sought among the backup's members, then the document among the members of that
    // group.
    std::vector<vmQueryEntry> members;
    const auto ask = [&](std::uint64_t leader) { return vmMembersOf(api, fs, leader, members); };
    if (const Rc rc = ask(backup); rc.failed()) return rc;
    const auto group = std::ranges::find_if(members, [](const vmQueryEntry& one) {
        return one.isGroupLeader && one.hl.ends_with(vssMetadataGroup);
    });
    if (group == members.end()) return rc::databaseMissing;
    // group points into members, which this call fills anew. The id is passed by value, and group
    // is not used afterwards.
    if (const Rc rc = ask(group->objId); rc.failed()) return rc;
    // The first name that is found decides. If that document can't be understood, the other name
    // is not tried.
    for (const std::u16string_view name : {appProtectionFile, appProtectionFileBefore}) {
        const auto document = std::ranges::find_if(members, [&](const vmQueryEntry& one) {
            // Names start with a separator, which is skipped. Without the test for empty,
            // substr(1) would throw.
            return !one.ll.empty() && StriCmp(std::u16string_view(one.ll).substr(1), name) == 0;
        });
        if (document == members.end()) continue;
        std::vector<std::uint8_t> bytes;
        if (const Rc rc = readObject(api, document->objId, bytes); rc.failed()) return rc;
        const std::string_view text(reinterpret_cast<const char*>(bytes.data()), bytes.size());
        return vmAppReadVMInfo(text, info).ok() ? rc::success : rc::databaseMissing;
    }
    return rc::databaseMissing;
}

// Those in one backup of a machine.
class Databases {
public:
    Databases(vmAPISendData& api, const VssQuery& query, std::vector<VssStoredBackup>& found)
        : api_(api), query_(query), found_(found) {}

    Rc findIn(const std::u16string& fs, const vmQueryEntry& backup) {
        VmObjInfo about;
        // A backup whose record can't be read, or tells of no protected databases, is passed over
        // without an error and without asking the server for its members.
        if (vmGetObjInfoVM(backup.objInfo, about).failed() || about.databaseProtection == 0) return {};
        VmApplicationInfo info;
        // One backup without a usable document must not end the whole listing. Other failures,
        // such as a broken connection, do.
        if (const Rc rc = readDocument(api_, fs, backup.objId, info); rc.failed())
            return rc == rc::databaseMissing ? rc::success : rc;
        for (const VmServerInstance& server : info.servers)
            for (const VmDatabase* const database : vmAppGetProtectableDatabases(server))
                add(fs, backup, componentOf(info, server, *database, vmBackupTime(backup)),
                    sizeOf(*database));
        return {};
    }

private:
    // One whose name nobody could ask for is left out.
    void add(const std::u16string& fs, const vmQueryEntry& backup, const vssCompInfo& database,
             std::uint64_t bytes) {
        // Builds the names and the token, then parses the names back into the component that is
        // listed. An entry is thus kept only if vmFindDatabase can later take its names apart in
        // the same way.
        VssStoredBackup one;
        std::u16string place;
        if (vssBuildFSName(database, place).failed()) return;
        const VssObjectNames names = vssBuildHLLLNames({.component = database});
        const VssRestoreToken token{
            fs, u'\\' + place + u'|' + names.hl, names.ll, database.backupTime, {backup.objId}};
        if (vssCreateRestRequestStr(token, one.token).failed() ||
            vssParseCompGroupName(token.fs, token.hl, token.ll, one.component).failed())
            return;
        // The filters look at the parsed component, and an empty writer in the query lets both
        // kinds through.
        if (!query_.writer.empty() && StriCmp(query_.writer, one.component.writerName) != 0) return;
        if (!vssIsCalled(one.component, query_.component)) return;
        // The component now holds what the names yielded, so the time is set from the backup
        // itself.
        one.component.backupTime = database.backupTime;
        one.fsName = fs;
        one.id = backup.objId;
        one.bytes = bytes;
        one.isActive = backup.objState == 1;
        found_.push_back(std::move(one));
    }

    // The API and the query are only referred to, as is the result list, so all three have to
    // outlive this object.
    vmAPISendData& api_;
    const VssQuery& query_;
    std::vector<VssStoredBackup>& found_;
};

Rc findAll(vmAPISendData& api, const std::vector<std::u16string>& machines, const VssQuery& query,
           std::vector<VssStoredBackup>& found) {
    // A point in time needs the inactive backups as well, since the one that was current then may
    // have been replaced. 255 asks for every state, 1 for active ones only.
    const bool all = query.inactive || !query.pitDate.isZero();
    for (const std::u16string& fs : machines) {
        std::vector<vmQueryEntry> backups;
        if (const Rc rc = vmVddkQueryBackups(api,
                                             {.fs = fs,
                                              .vmName = vmNameOf(fs),
                                              .objState = static_cast<std::uint8_t>(all ? 255 : 1),
                                              .dateLimit = query.pitDate},
                                             backups);
            rc.failed())
            return rc;
        Databases databases(api, query, found);
        for (const vmQueryEntry& backup : backups)
            if (const Rc rc = databases.findIn(fs, backup); rc.failed()) return rc;
    }
    return {};
}

}  // namespace

VmDatabaseRestore::~VmDatabaseRestore() {
    // The requests read from the shown volumes, so this object has to live until they have been
    // carried out. If showing them failed, isShown_ is still false and nothing is cleaned up here.
    if (isShown_) (void)shown_.startCleanup(shown_.dataSet());
}

Rc VmDatabaseRestore::rpPreprocessLocalRest(const SessionObject& session, const BackupContents& contents,
                                            const VmDatabaseBackup& backup) {
    // May be called for several databases in turn. Results are gathered in local lists and handed
    // over at the end, so a failure at any file leaves the requests of earlier calls as they were.
    const std::vector<VmDatabaseFile> files =
        vmAppGetDatabaseFiles(backup.info, toUtf8(backup.server), toUtf8(backup.database));
    if (files.empty()) {
        (void)errorLogWrite(nlMsgTextW(9892));
        return rc::databaseMissing;
    }
    const std::string place = homeDirectory() + "/databases-" + formatBackupDate(contents.date);
    // Only the first call shows the volumes, and later ones search among those. All calls on one
    // object therefore have to concern the same backup of the same machine.
    if (!isShown_)
        if (const Rc rc = shown_.startFileLevelRestore(
                contents, {.m_strMountPoint = place, .settings = backup.settings});
            rc.failed())
            return rc;
    isShown_ = true;
    std::vector<std::shared_ptr<restoreSpec>> requests;  // all of the database, or nothing
    // Begins with the places of earlier calls, so that files of different databases don't collide
    // in one folder either.
    std::vector<std::u16string> places = places_;
    for (const VmDatabaseFile& file : files) {
        // Disk "2" and partition "1" have to match a device called "disk2p1". A volume that is
        // listed but not mounted does not count.
        const auto isItsVolume = [&](const vmFileLevelRestoreVolumeData& volume) {
            return volume.DeviceName == "disk" + file.disk + 'p' + file.partition &&
                   volume.VolumeMountStatus == volumeStatus::mounted;
        };
        const std::vector<vmFileLevelRestoreVolumeData>& volumes = shown_.dataSet().Volumes;
        const auto volume = std::ranges::find_if(volumes, isItsVolume);
        if (volume == volumes.end()) {
            (void)errorLogWrite(nlMsgTextW(6586));
            return rc::volumeNotShown;
        }
        fileSpec_t source, to;
        if (const Rc rc = inVolume(file, source); rc.failed()) return rc;
        // Without a folder the file goes back to its path in the machine. With one, only its name
        // is kept, so files from different directories may clash, which placeIn resolves.
        places.push_back(backup.folder.empty() ? toUtf16(file.path)
                                               : placeIn(backup.folder, source.ll.view(), places));
        if (const Rc rc = parseBackOperand(places.back(), to); rc.failed()) return rc;
        auto request = std::make_shared<restoreSpec>();
        // source is moved away here, so its name had to be read for the place before.
        request->initSpec(session, std::move(source), std::move(to), RestoreFunc::restore);
        // The drive in source is the machine's. The request also needs the directory where that
        // volume is mounted on this host.
        request->extras.get<LocalSource>().volume = windowsPathOf(volume->MountDir);
        requests.push_back(std::move(request));
    }
    std::ranges::move(requests, std::back_inserter(requests_));
    places_ = std::move(places);
    return {};
}

// Existing entries in backups are kept, also on failure, when just those added here are taken off
// again.
Rc vmQueryDatabases(const std::shared_ptr<SessionObject>& session, const VssQuery& query,
                    std::vector<VssStoredBackup>& backups) {
    const auto asksFor = [&](std::u16string_view writer) { return StriCmp(query.writer, writer) == 0; };
    // Machine backups yield components of these two writers only, so a query for another one ends
    // before the server is asked.
    if (!query.writer.empty() && !asksFor(writerName::sqlServer) && !asksFor(writerName::exchange)) return {};
    std::vector<std::u16string> machines;
    {
        // Held just while the table is read; the names are copied, so the lock is gone before the
        // long queries begin.
        const SessionLock lock(*session);
        ServerCorrTable table;
        if (const Rc rc = table.ctGetTable(*session); rc.failed()) return rc;
        // With an empty machine name this gives the prefix that the file spaces of all machines
        // share.
        for (const ServerCorrEntryPtr& entry : table.ctGetSortedItems())
            if (entry->fsName.starts_with(vmFileSpaceOf(u""))) machines.push_back(entry->fsName);
    }
    if (machines.empty()) return {};
    std::unique_ptr<vmAPISendData> api;
    if (const Rc rc = vmVddkQueryVMInit(session, api); rc.failed()) return rc;
    const std::size_t before = backups.size();
    const Rc rc = findAll(*api, machines, query, backups);
    // The query session is ended after a failure too. The first failure is the one reported; if
    // only the ending fails, the entries stay and its code is returned.
    const Rc ended = vmVddkQueryVMTerm(std::move(api));
    if (rc.failed()) backups.resize(before);
    return rc.failed() ? rc : ended;
}

// The reverse of what the listing does for each database. The token is taken apart before a
// session is opened, so a malformed one costs no contact with the server.
Rc vmFindDatabase(const std::shared_ptr<SessionObject>& session, std::u16string_view token,
                  BackupContents& contents, VmDatabaseBackup& database) {
    VssRestoreToken backup;
    vssCompInfo component;
    Rc rc = vssParseQueryTokenString(token, backup);
    if (rc.ok()) rc = vssParseCompGroupName(backup.fs, backup.hl, backup.ll, component);
    if (rc.failed()) return rc;
    std::unique_ptr<vmAPISendData> api;
    if (rc = vmVddkQueryVMInit(session, api); rc.failed()) return rc;
    // The date in the token selects the backup, which need not be the newest.
    rc = vmGetRestoreDetails(*api, vmNameOf(backup.fs), backup.date, contents, backup.fs);
    if (rc.ok()) rc = readDocument(*api, backup.fs, contents.leader, database.info);
    const Rc ended = vmVddkQueryVMTerm(std::move(api));
    // Set even if the lookup failed, so the return code has to be checked before database is used.
    database.server = component.componentLogicalPath;
    database.database = component.componentName;
    return rc.failed() ? rc : ended;
}

}  // namespace zar
