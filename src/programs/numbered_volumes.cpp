/*
 * Gives backups that were stored under a volume's mere number the name that the volume has now. If
 * the first drive is the mount point itself, the numbered things are folders within one file
 * space, and renameFolders moves their objects; otherwise they are file spaces, and renameDrives
 * updates those. Both work out the pairs of old and new first and rename nothing when the counts
 * differ. The session stays locked from the reading of the table to the last update.
 */
#include "programs/numbered_volumes.h"

#include <algorithm>
#include <map>
#include <set>
#include <string>
#include <tuple>
#include <vector>

#include "base/files/files.h"
#include "filespace/server_corr_table.h"
#include "platform/names/path_map.h"
#include "platform/text/text.h"
#include "programs/stored_objects.h"
#include "restore/choosing/selection.h"
#include "session/conversation/transaction.h"
#include "session/session.h"
#include "verbs/backup_answers.h"
#include "verbs/backup_queries.h"
#include "verbs/backup_updates.h"
#include "verbs/file_space_verbs.h"
#include "verbs/server_names.h"

namespace zar {
namespace {

// In the order in which they would be numbered.
std::vector<std::u16string> namesOfNow(const vmFileLevelRestoreDataSet& seen) {
    std::vector<std::u16string> names;
    const std::string own = seen.MountPoint + "/Volume-";
    // The outer loop gives the order of the devices, the inner one gathers the volumes of each.
    // With volumes on sda, sdb and sda again, both of sda come before that of sdb. A device that
    // comes up twice adds nothing new, as names are kept once.
    for (const vmFileLevelRestoreVolumeData& device : seen.Volumes)
        for (const vmFileLevelRestoreVolumeData& volume : seen.Volumes)
            if (volume.DeviceName == device.DeviceName && volume.MountDir.starts_with(own)) {
                const std::u16string name = toUtf16(volume.MountDir.substr(seen.MountPoint.size() + 1));
                if (std::ranges::find(names, name) == names.end()) names.push_back(name);
            }
    return names;
}

// The folder itself goes last: whoever is killed before goes on with the next backup.
Rc renameFolder(SessionObject& session, const fileSpec_t& folder, const std::u16string& name) {
    constexpr std::size_t most = 500;
    // Sorted with false before true, which puts the folder itself last. Several versions of one
    // object fall together into one entry.
    std::set<std::tuple<bool, std::u16string, std::u16string, ObjType>> objects;
    const auto take = [&](const BackupObject& object) {
        const bool isItself = object.hl == folder.hl && object.ll == folder.ll;
        objects.emplace(isItself, object.hl, object.ll,
                        objectType::isDirectory(object.attrib.type) ? ObjType::directory : ObjType::file);
    };
    const Selection all({.named = folder});
    if (const Rc rc = forEachMeant(session, folder, all, {}, ObjState::any, take); rc.failed()) return rc;
    // The inner loop moves `next` on, so 1200 objects go in transactions of 500, 500 and 200.
    // After a failure those that have ended are not taken back.
    for (auto next = objects.begin(); next != objects.end();) {
        Transaction transaction(session);
        if (const Rc begun = transaction.begin(); begun.failed()) return begun;
        for (std::size_t i = 0; i < most && next != objects.end(); ++i, ++next) {
            const auto& [isItself, hl, ll, type] = *next;
            // With "\Volume3" becoming "Volume-a", the first 8 characters of "\Volume3\docs" are
            // replaced, which gives "\Volume-a\docs". This counts on a folder that lies directly
            // in the root, with an empty hl.
            const std::u16string newHl = isItself ? hl : u'\\' + name + hl.substr(folder.ll.size());
            const std::u16string newLl = isItself ? u'\\' + name : ll;
            if (const Rc sent =
                    cuBackRename(session, folder.fsID, type, {hl, ll}, {newHl, newLl}, unicodeOf(folder));
                sent.failed())
                return sent;
        }
        if (const Rc ended = transaction.end(); ended.failed()) return ended;
    }
    return {};
}

// One to three digits, so std::stoul can't overflow on it.
bool isNumber(std::u16string_view text) {
    return !text.empty() && text.size() < 4 && text.find_first_not_of(u"0123456789") == text.npos;
}

Rc renameFolders(SessionObject& session, const ServerCorrTable& table, const vmFSEntry& drive,
                 std::vector<std::u16string> names, std::vector<std::string>& left) {
    const ServerCorrEntryPtr fileSpace = table.ctFindCorrItem(drive.fsKrvFS);
    if (!fileSpace) return {};
    fileSpec_t folder = fmNewFileSpec(fileSpace->fsName, u"", u"\\Volume*");
    folder.fsID = fileSpace->fsID;
    folder.space.edit().fsCSType = fileSpace->isUnicode();

    std::map<std::size_t, std::u16string> numbered;  // "Volume10" comes behind "Volume9"
    if (const Rc rc = cuBackQryEnh(session, {.spec = folder, .objType = ObjType::directory}); rc.failed())
        return rc;
    const Rc read = forEachAnswer(BackupAnswers(session), [&](const BackupObject& object) {
        if (!object.hl.empty()) return;
        // A volume that is already stored under its present name needs no partner. This also lets
        // a later run go on where one stopped between two folders.
        std::erase(names, object.ll.substr(1));
        const std::u16string number = object.ll.substr(std::u16string_view(u"\\Volume").size());
        // The machine may have a folder with such a name.
        if (isNumber(number) && !psFileExists(drive.fsAccess + object.ll))
            numbered[std::stoul(toUtf8(number))] = object.ll;
    });
    if (read.failed()) return read;
    // Without as many names as numbers nobody can tell which belongs to which. The folders are
    // reported, as "/Volume3", and stay as they are.
    if (numbered.size() != names.size()) {
        for (const auto& [number, ll] : numbered) left.push_back('/' + toUtf8(ll.substr(1)));
        return {};
    }
    auto name = names.begin();
    // Pairs by order alone: the lowest number gets the first name of namesOfNow. Equal counts keep
    // `name` within the list.
    for (const auto& [number, ll] : numbered) {
        folder.ll = ll;
        if (const Rc rc = renameFolder(session, folder, *name++); rc.failed()) return rc;
    }
    return {};
}

Rc renameDrives(SessionObject& session, const ServerCorrTable& table, const std::vector<vmFSEntry>& drives,
                const vmFileLevelRestoreDataSet& seen) {
    const std::u16string& first = drives.front().fsKrvFS;
    const std::u16string machine = first.substr(0, first.rfind(u'\\') + 1);
    // In "\\web\12$" the machine's part has 6 characters of 9, and without the "$" the 2 digits
    // remain. The part ends in a backslash, so a name that ends in "$" is longer and the length
    // can't wrap.
    const auto numbered = std::ranges::count_if(table.ctGetItems(), [&](const ServerCorrEntryPtr& one) {
        const std::u16string_view name = one->fsName;
        return name.starts_with(machine) && name.ends_with(u'$') &&
               isNumber(name.substr(machine.size(), name.size() - machine.size() - 1));
    });
    std::vector<FileSpaceUpdate> updates;
    for (std::size_t i = 0; i < seen.Volumes.size(); ++i) {
        const auto drive =
            std::ranges::find(drives, windowsPathOf(seen.Volumes[i].MountDir), &vmFSEntry::fsAccess);
        // The position in seen.Volumes is taken for the old number: the third volume looks for
        // "2$".
        const ServerCorrEntryPtr old = table.ctFindCorrItem(machine + toUtf16(std::to_string(i)) + u'$');
        if (drive != drives.end() && drive->fsName.size() > 1 && old && !table.ctFindCorrItem(drive->fsKrvFS))
            updates.push_back({.fsID = old->fsID, .actions = fsUpdate::name, .fsName = drive->fsKrvFS});
    }
    // All or none: a numbered file space that found no partner stops the others too. Nothing has
    // been sent up to here.
    if (static_cast<std::size_t>(numbered) != updates.size()) return {};
    for (const FileSpaceUpdate& update : updates)
        if (const Rc rc = cuFSUpd(session, update); rc.failed()) return rc;
    return {};
}

}  // namespace

Rc renameNumberedVolumes(Client& client, const MountedVolumes& volumes, const vmFileLevelRestoreDataSet& seen,
                         std::vector<std::string>& left) {
    const std::vector<vmFSEntry>& drives = volumes.vmFSListP;
    if (drives.empty()) return {};
    // Has to be asked after the check for an empty list, as front() needs an element; renameDrives
    // relies on that check as well.
    const bool hasRoot = drives.front().fsAccess == windowsPathOf(seen.MountPoint);
    std::vector<std::u16string> names = namesOfNow(seen);
    std::shared_ptr<SessionObject> session;
    if (const Rc rc = client.openSession(session); rc.failed()) return rc;
    const SessionLock lock(*session);
    ServerCorrTable table;
    if (const Rc rc = table.ctGetTable(*session); rc.failed()) return rc;
    return hasRoot ? renameFolders(*session, table, drives.front(), std::move(names), left)
                   : renameDrives(*session, table, drives, seen);
}

}  // namespace zar
