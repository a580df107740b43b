/*
 * Keeps restored files out of a folder whose rights differ from those of the one they lay in,
 * where this would open them to somebody who was kept out. A run first notes the folders in the
 * restore list, then walks up the path of each file that is not ignored and finds the version of
 * each folder that held it. Files are grouped by that version, so that its rights are read once
 * for the group. The rights of then are held against those of the folder that is here, and the
 * files are either left out with a message or reported to the run as formerly closed. The same
 * comparisons are offered one by one for a single folder.
 */
#include "restore/writing/former_folders.h"

#include <algorithm>
#include <functional>
#include <map>
#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "base/codes.h"
#include "base/files/long_path.h"
#include "filedata/attributes/attribute_reading.h"
#include "filedata/blocks/security_access.h"
#include "filedata/codes.h"
#include "filedata/object_access.h"
#include "object/file_names.h"
#include "platform/files/files.h"
#include "platform/files/folder.h"
#include "platform/names/others_around.h"
#include "platform/security/accounts.h"
#include "platform/security/changed_security.h"
#include "platform/security/token.h"
#include "restore/choosing/destination_names.h"
#include "restore/receiving/batches.h"
#include "restore/restore_kind.h"
#include "restore/writing/object_questions.h"
#include "session/session.h"
#include "verbs/backup_queries.h"

namespace zar {
namespace {

FileHandle openFolder(const std::u16string& name) {
    // The error is dropped, so callers have to ask isOpen().
    DWORD error = 0;
    // FILE_FLAG_BACKUP_SEMANTICS is what lets CreateFile open a directory at all. READ_CONTROL
    // suffices to read the security descriptor, and full sharing leaves others free to use, rename
    // or delete the folder meanwhile.
    return FileHandle(uc_CreateFile(name, READ_CONTROL,
                                    FILE_SHARE_READ | FILE_SHARE_WRITE | FILE_SHARE_DELETE, OPEN_EXISTING,
                                    FILE_FLAG_BACKUP_SEMANTICS, error));
}

// Whoever gets there could do so before: somebody around it, who is root or its owner, keeps all others
// out.
bool isBehindClosed(std::u16string place, const FolderRights& then) {
    Sid owner;
    GetSecurityDescriptorOwner(then, &owner);
    FolderPtr folder;
    for (DWORD error = 0; !folder && place.rfind(u'\\') != place.npos;) {
        place.resize(place.rfind(u'\\'));
        folder = Folder::open(w32AddLongPathPrefix(place + u'\\'), Folder::Links::trusted, error);
    }
    return folder && std::ranges::any_of(othersAround(folder->number()).keepers, [&](std::uint32_t who) {
               return who == 0 || sidOfUser(who) == owner;
           });
}

// Serves one pass over one list. The flags and folders_ gather what is learnt on the way, so an
// instance is not meant to be used for a second list.
class FormerFolders {
public:
    explicit FormerFolders(restoreObj& restObj) : restObj_(restObj), list_(restObj.list) {}

    // Sorts all files first and judges them afterwards. A file may be entered under several
    // folders of its path, once for each whose rights have changed.
    Rc leaveOut() {
        // Has to come first: hasOld_ decides in findFolders which folders are asked for and
        // whether all their versions are needed.
        noteFolders();
        std::map<const Versions*, std::map<const Version*, std::vector<std::size_t>>> filesOf;
        std::u16string folder;
        std::vector<const Versions*> above;  // that had other rights before
        for (std::size_t i = 0; i < list_.count(); ++i) {
            if (list_.isIgnored(i) || list_.isDirectory(i)) continue;
            const restListEntry file = list_.entry(i);
            if (file.hl != folder) {  // neighbours mostly follow each other
                folder = file.hl;
                if (const Rc rc = findFolders(file, above); rc.failed()) return rc;
            }
            // The file is older than the one known version of some folder above it, so it may have
            // lain in an earlier one. The disk is looked at only then. The second search fetches
            // all versions and leaves unknownSince_ unset, so the next files of this folder don't
            // repeat it.
            if (file.insDate < unknownSince_ && isGone(file)) {
                hasGone_ = asksAll_ = true;
                const Rc rc = findFolders(file, above);
                asksAll_ = false;
                if (rc.failed()) return rc;
            }
            for (const Versions* const versions : above)
                if (const Version* const then = folderOfThen(file, *versions))
                    filesOf[versions][then].push_back(i);
        }
        // The versions are sorted by now, so front() is the newest, or the folder that stands
        // here.
        for (const auto& [versions, ofVersion] : filesOf)
            for (const auto& [then, files] : ofVersion)
                if (const Rc rc = protect(*then, versions->front(), files); rc.failed()) return rc;
        return {};
    }

private:
    struct Version {
        std::uint64_t id;
        RestoreOrder order;
        attrib_t attrib;
        ObjType objType;
        dsDate came, ended;
        std::u16string path, place;  // in the store, and here
        FolderPtr held = nullptr;    // the one that is here, whatever has its name by now

        // Size and checksum of the descriptor stand for the rights themselves, so versions can be
        // compared without reading each from the store.
        bool hasRightsOf(const Version& other) const {
            return attrib.dep.dwSecDescSize == other.attrib.dep.dwSecDescSize &&
                   attrib.dep.securityCRC == other.attrib.dep.securityCRC;
        }
    };
    using Versions = std::vector<Version>;
    // Being the greatest number, it also sorts in front of all stored versions, which makes the
    // present folder the one the others are compared with.
    static constexpr std::uint64_t standsHere = UINT64_MAX;  // in place of a version's id

    // True for a version that has been superseded or deleted, for anything retrieved, and for what
    // comes from a local source.
    bool isOld(const restListEntry& file) const {
        return !file.ended.isZero() || restObj_.rpType == RestoreMode::retrieve ||
               file.spec->extras.find<LocalSource>();
    }

    void noteFolders() {
        for (std::size_t i = 0; i < list_.count(); ++i) {
            if (!list_.isDirectory(i)) {
                hasOld_ = hasOld_ || (!list_.isIgnored(i) && isOld(list_.entry(i)));
                continue;
            }
            const restListEntry folder = list_.entry(i);
            if (list_.isOnlyDated(i) && !folder.spec->latest) continue;  // its other versions are asked for
            const std::u16string path = std::u16string(folder.hl).append(folder.ll);
            // Entries with the same path gather as versions of one folder. They are sorted only
            // after the loop, when all are in.
            folders_[path].versions.push_back({folder.versId, folder.restoreOrder, folder.attrib,
                                               folder.objType, folder.insDate, folder.ended, path,
                                               fmGetFullName(getDestFileSpec(folder))});
        }
        for (auto& [path, known] : folders_) sort(known.versions);
    }
    static void sort(Versions& versions) { std::ranges::sort(versions, std::greater(), &Version::id); }

    // A list of what there is now has one record of each folder. Others are asked for where a file may be
    // older.
    Rc findFolders(const restListEntry& file, std::vector<const Versions*>& above) {
        above.clear();
        unknownSince_ = {};
        // Both paths are shortened together, and `to` stops at the destination the user gave. With
        // destination \x and files going to \x\b, the first step is below it (4 > 2 characters).
        // After one cut `to` is \x, and the folders further up have no place here.
        const std::size_t top = file.spec->destFileSpec ? file.spec->destFileSpec->hl.size() : 0;
        std::u16string to(file.destHl);
        for (std::u16string path(file.hl); !path.empty(); path.resize(path.rfind(u'\\'))) {
            const auto [known, isNew] = folders_.try_emplace(path);
            auto& [versions, areAll] = known->second;
            const bool isBelow = to.size() > top;
            // Files may point to one of several, which are all that there are.
            if ((asksAll_ && !areAll && versions.size() < 2) || (isNew && (isBelow || hasOld_))) {
                areAll = asksAll_ || hasOld_;
                versions.clear();
                if (const Rc rc = askFor(file, path, isBelow ? to : std::u16string(), versions); rc.failed())
                    return rc;
            }
            if (isBelow) to.resize(to.rfind(u'\\'));
            // With one version known, files that came before it are in doubt. With none, neverDate
            // takes the place of its date. The latest date along the path counts, as one doubtful
            // folder is enough.
            if (!areAll && !hasOld_ && versions.size() < 2)
                unknownSince_ = std::max(unknownSince_, versions.empty() ? neverDate : versions.front().came);
            if (std::ranges::any_of(versions,
                                    [&](const Version& one) { return !one.hasRightsOf(versions.front()); }))
                above.push_back(&versions);
        }
        return {};
    }

    // The oldest that was still there when the file came, or was archived with it; null for one with the
    // rights of the newest, which comes back itself, or is what stands there.
    const Version* folderOfThen(const restListEntry& file, const Versions& versions) const {
        const Version* then = &versions.front();
        for (const Version& older : versions)
            if (restObj_.rpType == RestoreMode::retrieve
                    ? timeBetween(older.came, file.insDate) < timeBetween(then->came, file.insDate)
                    : older.ended.isZero() || file.insDate < older.ended)
                then = &older;
        return then->hasRightsOf(versions.front()) ? nullptr : then;
    }

    // Of a file that comes alone nobody has listed the folders. `to`: the folder's place; none for one above
    // all that comes. Root's own, and one's own, are nobody else's.
    Rc askFor(const restListEntry& file, const std::u16string& path, const std::u16string& to,
              Versions& versions) {
        fileSpec_t stored = file.spec->srcFileSpec, folder;
        const std::size_t last = path.rfind(u'\\');
        stored.hl = path.substr(0, last);
        stored.ll = path.substr(last);
        std::u16string place;
        FolderPtr held;
        if (!to.empty()) {
            const std::size_t lastTo = to.rfind(u'\\');
            folder = destinationSpec(*file.spec, to.substr(0, lastTo), to.substr(lastTo));
            place = fmGetFullName(folder);
            DWORD error = 0;
            held = folder.folder = Folder::open(w32AddLongPathPrefix(place), Folder::Links::trusted, error);
            // Into this one the files go, or into none.
            if (held && file.spec->fileRun)
                file.spec->fileRun->folders.know(place, openFolder(held->nameOf()).get());
        }
        const std::uint32_t owner = held ? held->facts().stx_uid : 0;
        // Saves the query where the newest state is all that matters. A folder that is not here
        // counts as root's. Old files, or a search for all versions, need the query whoever the
        // owner is.
        if (!hasOld_ && !asksAll_ && (owner == 0 || sidOfUser(owner) == tokenUser())) return {};
        const BackupQuery question{.spec = stored,
                                   .objType = ObjType::directory,
                                   .node = file.spec->nodeName,
                                   .owner = file.spec->ownerName,
                                   .objState = ObjState::any};
        const auto take = [&](const BackupObject& object) {
            const qryRespObj_t& record = object.record;
            // An active version gets an empty end date, which folderOfThen reads as still there.
            versions.push_back({record.objId, record.restoreOrder, object.attrib, record.objType,
                                record.insDate, record.isActive() ? dsDate() : record.expDate, path, place,
                                held});
            return Rc();
        };
        std::size_t unreadable = 0;
        const Rc rc = kindOf(*file.spec)->query(restObj_, *file.spec, question, take, unreadable);
        // It may have come since the last backup.
        attrib_t now;
        // Without a stored version there is nothing to compare the present folder with, so it is
        // not added.
        if (!versions.empty() && held && fioGetAttrib(folder, now).ok())
            versions.push_back({standsHere, {}, now, ObjType::directory, {}, {}, path, place, held});
        sort(versions);
        // No match only means that the store doesn't know this folder. Other failures end the
        // whole pass.
        return rc == Rc(abortReason::noMatch) ? rc::success : rc;
    }

    Rc readRights(const restoreSpec& spec, const Version& folder, FolderRights& rights) {
        if (folder.id == standsHere) {
            // Opened by the name the held folder has at this moment, so a rename since askFor
            // doesn't lead to another folder.
            const FileHandle here = openFolder(folder.held->nameOf());
            return here.isOpen() && readFileSecurity(here.get(), rights) == 0 ? rc::success : rc::readFailed;
        }
        BackupObject object;
        object.attrib = folder.attrib;
        object.record.objId = folder.id;
        object.record.restoreOrder = folder.order;
        object.record.objType = folder.objType;
        return readFormerRights(restObj_, spec, folder.path, object, rights);
    }

    // Files that lay in the folder of `then`, and come into the one of `now`.
    Rc protect(const Version& then, const Version& now, const std::vector<std::size_t>& files) {
        const bool isThere = !then.place.empty() && psFileExists(then.place);  // else it comes back
        if (!isThere && !hasOld_ && !hasGone_) return {};
        const restListEntry first = list_.entry(files.front());
        FolderRights rights, present;
        if (const Rc rc = readRights(*first.spec, then, rights); rc.failed()) return rc;
        if (isThere &&
            wasClosedToOwner(then.held ? then.held->nameOf() : then.place, rights, first.hasDestination))
            return leaveOut(files);
        // For current files that are still at their source the question of the owner was enough.
        // Rights that kept nobody out can't be widened either.
        if ((!hasOld_ && !hasGone_) || !keepsSomeOut(rights)) return {};
        if (const Rc rc = readRights(*first.spec, now, present); rc.failed()) return rc;
        if (!letsInMore(present, rights) || isBehindClosed(then.place, rights)) return {};
        // What the backup has there still is as open as its folder has become, unless that is somebody
        // else's.
        Sid owner, formerOwner;
        GetSecurityDescriptorOwner(present, &owner);
        GetSecurityDescriptorOwner(rights, &formerOwner);
        const bool isOfOther = owner != formerOwner;
        // Old files are marked in any case. A current one is marked only if the folder's owner has
        // changed and the file is gone from its source.
        for (const std::size_t i : files)
            if (const restListEntry file = list_.entry(i);
                file.spec->fileRun && (isOld(file) || (isOfOther && isGone(file))))
                file.spec->fileRun->wasClosed(fmGetFullName(getDestFileSpec(file)));
        return {};
    }

    Rc leaveOut(const std::vector<std::size_t>& files) {
        for (const std::size_t file : files) {
            // The file may be in the group of another folder above it and have been left out
            // already. It must not be told of twice.
            if (list_.isIgnored(file)) continue;
            const restListEntry entry = list_.entry(file);
            list_.leaveOut(file);
            if (const Rc told = rpTellFailed(restObj_, entry, rc::folderExchanged); told.failed())
                return told;
        }
        return {};
    }

    restoreObj& restObj_;
    RestoreList& list_;
    bool hasOld_ = false;  // files that were in their folders then, and are not now
    // hasGone_ stays set once one such file is found, while asksAll_ holds only during the second
    // search for a file.
    bool hasGone_ = false, asksAll_ = false;
    dsDate
        unknownSince_;  // older files may have lain in another folder of the path than the one that is known
    struct Known {
        Versions versions;  // the newest first
        // All versions have been asked for, so a short list is not queried again.
        bool areAll = false;
    };
    // A std::map doesn't move its elements when others are added, and leaveOut keeps pointers to
    // the version lists in it.
    std::map<std::u16string, Known> folders_;  // by their paths at the server
};

}  // namespace

bool isGone(const restListEntry& file) {
    const restoreSpec& spec = *file.spec;
    // Can be told only for files of this computer that go to another place. All others count as
    // not gone.
    if (!spec.destFileSpec || !spec.fileRun || !spec.fileRun->source.isThisComputer) return false;
    fileSpec_t source = spec.srcFileSpec;
    source.hl = file.hl;
    source.ll = file.ll;
    // Only a clear "not found" counts. A source that can't be reached or read is taken as still
    // there.
    return fioCheckFileAccess(source) == rc::notFound;
}

bool wasClosedToOwner(const std::u16string& folder, const FolderRights& then, bool isNamed) {
    const FileHandle here = openFolder(folder);
    // A folder that can't be opened and rights that are empty both give false.
    return here.isOpen() && !then.empty() && shutsOutOwner(here.get(), then, isNamed);
}

bool isMoreOpen(const std::u16string& folder, const FolderRights& then) {
    const FileHandle here = openFolder(folder);
    FolderRights now;
    // The tests of protect() for a caller that has the former rights at hand. Anything that can't
    // be read gives false.
    return here.isOpen() && !then.empty() && keepsSomeOut(then) && readFileSecurity(here.get(), now) == 0 &&
           letsInMore(now, then) && !isBehindClosed(folder, then);
}

Rc leaveOutOfOthersFolders(restoreObj& restObj) {
    return FormerFolders(restObj).leaveOut();
}

// --- What a folder's entry says ---

Rc readFormerRights(restoreObj& restObj, const restoreSpec& spec, const std::u16string& path,
                    const BackupObject& folder, FolderRights& rights) {
    // A local source holds the folder itself, so its rights are read straight from the snapshot.
    if (spec.extras.find<LocalSource>()) {
        const FileHandle source = openFolder(fmGetFullName(inSnapshot(spec, path, u"")));
        return source.isOpen() && readFileSecurity(source.get(), rights) == 0 ? rc::success : rc::readFailed;
    }
    // The rights arrive through the callback while the list is processed, so `rights` has to
    // outlive that call. It keeps its old value if the entry never comes.
    ReadRequest reading(*restObj.sessP, spec.srcFileSpec, [&](const restListEntry&) {
        return std::make_unique<RightsPlace>([&](FolderRights read) { rights = std::move(read); });
    });
    // A restore object of its own, with a list of just this folder, leaves the list that is being
    // worked on untouched. It gets the key ring of the outer one.
    restoreObj reader(restObj.sessP, restObj.rpType, {}, {.keyRing = restObj.shared.keyRing});
    const Rc rc = reader.list.rpAdd(reading.entryOf(folder));
    return rc.ok() ? rpProcessRestList(reader, reading.spec) : rc;
}

Rc RightsPlace::open(const restListEntry& entry, OpenMode mode) {
    // Works on a copy that passes for a file, so that the folder's entry is read as a stream.
    restListEntry file = entry;
    file.attrib.type = objectType::file;
    file.attrib.dep.dwFileAttributes &= ~FILE_ATTRIBUTE_DIRECTORY;
    return ReadPlace::open(file, mode);
}

Rc RightsPlace::close(bool& stands) {
    const Rc rc = ReadPlace::close(stands);
    // Comes after the base class has closed, and whatever that answered. Whether the rights are of
    // use has to be judged by the returned code.
    take_(fioSecurityOf(*stream_));
    return rc;
}

}  // namespace zar
