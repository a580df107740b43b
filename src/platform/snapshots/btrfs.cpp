/*
 * Plans, takes, shows, compares, restores and removes snapshots of btrfs subvolumes. Most steps
 * mount the top of the file system anew and work from that descriptor, so it doesn't matter which
 * part is mounted elsewhere. For a new set, plan chooses the pieces and the names of their copies,
 * begin stores the record on each file system, and take then copies piece by piece, the outer ones
 * first. bringBack notes its work as a debt before it starts, from which endKilledReverts can
 * finish it. Restoring and removing rely on the lock of the record store to keep other processes
 * out.
 */
#include "platform/snapshots/btrfs.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <filesystem>
#include <map>
#include <ranges>
#include <set>
#include <sstream>

#include "platform/errors.h"
#include "platform/files/debts.h"
#include "platform/files/names_in.h"
#include "platform/guid.h"
#include "platform/machine.h"
#include "platform/snapshots/btrfs_differences.h"
#include "platform/snapshots/btrfs_revert.h"
#include "platform/snapshots/btrfs_subvolumes.h"
#include "platform/snapshots/commands.h"
#include "platform/snapshots/frozen_tree.h"
#include "platform/snapshots/owner.h"
#include "platform/snapshots/quiet_change.h"
#include "platform/snapshots/set_record.h"
#include "platform/snapshots/snapshot_view.h"
#include "platform/volumes/disks/btrfs_tree.h"

namespace zar {
namespace {

// Without the leading slash, as the copies in a record are named from the top. storeOf and the
// comparison with paths of subvolumes need the form with the slash.
const std::string store(snapshotStore.substr(1));

constexpr char spareEnd[] = ".back";  // of the name that a revert works with

constexpr std::string_view byId = "UUID=";  // devices get other names when a machine starts

std::string deviceOf(const std::string& fileSystem) {
    if (!fileSystem.starts_with(byId)) return fileSystem;
    const std::string id = fileSystem.substr(byId.size());
    std::error_code error;
    // A file system may span several devices; any one of them serves to mount it, so the first is
    // taken.
    const std::vector<std::string> devices = namesIn("/sys/fs/btrfs/" + id + "/devices", error);
    return devices.empty() ? "/dev/disk/by-uuid/" + id  // not mounted now
                           : "/dev/" + devices.front();
}

// The whole file system, whatever part of it is mounted.
NewMount topOf(const std::string& fileSystem, bool readOnly) {
    // Without subvolid the mount would show the default subvolume, which can be another one, and
    // paths from the top would lead nowhere.
    return {"btrfs", deviceOf(fileSystem), {{"subvolid", std::to_string(BTRFS_FS_TREE_OBJECTID)}}, readOnly};
}

std::string nameOf(const Descriptor& top, const std::string& device) {
    btrfs_ioctl_fs_info_args facts = {};
    if (ioctl(top.number(), BTRFS_IOC_FS_INFO, &facts) != 0) return device;
    return std::string(byId) + uuidText(facts.fsid);
}

// Whether there is nothing but swap files in use. Such a subvolume can't be copied.
bool isForSwap(const Descriptor& top, const std::string& subvolume) {
    std::string table;
    // Swap partitions don't matter here, so without a swap file in the table the subvolume need
    // not be opened at all.
    if (readWholeFile("/proc/swaps", table) != 0 || table.find(" file") == table.npos) return false;
    const Descriptor folder = openIn(top, subvolume);
    if (!folder.open()) return false;
    const std::string place = folder.path() + "/";
    std::error_code error;
    const std::vector<std::string> names = namesIn(place, error);
    // all_of is true for an empty folder, hence the first test. One other file beside the swap
    // file is enough to make the answer no; the subvolume is then planned like any other, and
    // whyNot explains a refusal.
    return !names.empty() && std::ranges::all_of(names, [&](const std::string& name) {
        std::istringstream lines(table);
        for (std::string line; std::getline(lines, line);)
            if (std::filesystem::equivalent(place + name,
                                            wordOfMounts(line.substr(0, line.find_first_of(" \t"))), error))
                return true;
        return false;
    });
}

// The deepest subvolume that holds a path.
const Subvolume& holderOf(const std::vector<Subvolume>& subvolumes, std::string_view path) {
    // The longest path wins: of "/home" and "/home/ann", the second holds "/home/ann/x". The list
    // must not be empty.
    const Subvolume* best = &subvolumes.front();
    for (const Subvolume& one : subvolumes)
        if (isBelow(path, one.path) && one.path.size() > best->path.size()) best = &one;
    return *best;
}

RecordStore storeOf(const Descriptor& top) {
    return RecordStore(top.path() + std::string(snapshotStore));
}

// The snapshots of a set are called by numbers.
std::vector<std::string> snapshotsIn(const std::string& folder) {
    std::error_code error;
    std::vector<std::string> found = namesIn(folder, error);
    // The record and the spare names of reverts are no snapshots: "12" stays, "12.back" goes.
    std::erase_if(found,
                  [](const std::string& name) { return name.find_first_not_of("0123456789") != name.npos; });
    return found;
}

SubvolumeRevert revertOf(const SnapshotPiece& piece) {
    return {piece.of, piece.copy, piece.copy + spareEnd};
}

// What went back together with this one, which comes first.
std::vector<SubvolumeRevert> revertedWith(const Descriptor& top, const SnapshotPiece& piece) {
    std::vector<SubvolumeRevert> all = {revertOf(piece)};
    // The id of the set is a folder in the path of the copy, so the slashes around it keep a
    // longer id from matching. Only pieces on the same device belong to the same revert.
    for (const SetRecord& record : storeOf(top).all())
        if (piece.copy.find('/' + record.id + '/') != piece.copy.npos)
            for (const SnapshotPiece& other : record.pieces())
                if (other.device == piece.device && other.copy != piece.copy) all.push_back(revertOf(other));
    return all;
}

// Anybody may have them without end, and a snapshot of each takes its time: that is nobody else's loss.
constexpr std::size_t mostSubvolumes = 100;

bool isOneTooMany(Shares& shares, const Descriptor& subvolume) {
    // A subvolume that can't be opened or looked at has no known owner, and is not held against
    // anybody.
    struct stat facts {};
    if (!subvolume.open() || fstat(subvolume.number(), &facts) != 0 || !shares.areUsedUp(facts.st_uid, 1))
        return false;
    noticeOnce("User " + std::to_string(facts.st_uid) + " has more than " + std::to_string(mostSubvolumes) +
               " subvolumes: the others are read as they are, without a snapshot.");
    return true;
}

constexpr std::string_view reverts = "reverts";

}  // namespace

DWORD takeTurns(std::span<const SnapshotPiece> pieces, std::vector<Descriptor>& turns) {
    std::set<std::string> devices;  // in one order: nobody waits for who waits for him
    for (const SnapshotPiece& piece : pieces)
        if (piece.maker == "btrfs") devices.insert(deviceOf(piece.device));
    // Each lock lasts as long as its descriptor in turns. After a failure the earlier ones are
    // still held there, until the caller closes them.
    for (const std::string& device : devices)
        if (!turns.emplace_back(storeOf(openNewMount(topOf(device, false))).lock()).open())
            return ERROR_NOT_SUPPORTED;
    return 0;
}

void endKilledReverts() {
    payDebts(reverts, [](const std::string& text) {
        std::vector<SubvolumeRevert> all;
        std::string device;
        // The text is what bringBack put together with textOf, one part for each piece, all of one
        // device.
        for (const TextPart& part : readText(text, {"piece"})) {
            if (part.get("piece").empty()) continue;
            const SnapshotPiece piece = pieceOf(part);
            device = piece.device;
            all.push_back(revertOf(piece));
        }
        const Descriptor top = openNewMount(topOf(device, false));
        const Descriptor turn = storeOf(top).lock();
        // Each may have been the outermost. Its disk may be away.
        bool isSettled = top.open();
        for (std::size_t i = 0; isSettled && i < all.size(); ++i) {
            // From a, b, c the rounds try a first, then b, a, c, then c, a, b: each piece leads
            // once. The first failure ends the rounds and reports the debt as not settled.
            std::swap(all.front(), all[i]);
            isSettled = endRevert(top, all) == 0;
        }
        return isSettled;
    });
}

std::vector<SnapshotPiece> BtrfsMaker::plan(const MountedFileSystem& mount, const Wanted& wanted) {
    if (mount.type != "btrfs" || mount.readOnly) return {};
    const Descriptor top = openNewMount(topOf(mount.source, true));
    if (!top.open()) return {};
    std::vector<Subvolume> subvolumes;
    if (!listSubvolumes(top, subvolumes)) return {};

    const std::string fileSystem = nameOf(top, mount.source);
    std::vector<SnapshotPiece> pieces;
    Shares shares(mostSubvolumes);
    const auto add = [&](const Subvolume& subvolume, std::string part, std::string at) {
        SnapshotPiece piece{"btrfs", fileSystem, subvolume.path, "", std::move(part), std::move(at)};
        const bool isForOneRun = !wanted.whole && !wanted.id.empty();
        // The first piece, which holds the wanted folder itself, doesn't count against its owner's
        // share.
        const bool isTooMuch =
            isForOneRun && !pieces.empty() && isOneTooMany(shares, openIn(top, subvolume.path));
        // A piece without a maker stays in the plan but gets no copy. It still uses up a number:
        // if the second of three is such a piece and the set starts at 0, the third is copied to
        // number 2.
        if (subvolume.readOnly || isTooMuch || isForSwap(top, subvolume.path))
            piece.maker.clear();
        else
            piece.copy = store + "/" + wanted.id + "/" + std::to_string(wanted.number + pieces.size());
        pieces.push_back(std::move(piece));
    };
    // The drive may begin in the middle of what is mounted.
    const bool inside = isBelow(wanted.directory, mount.directory);
    // All paths from here on are counted from the top of the file system, while shown is the same
    // place as the machine sees it.
    const std::string start = inside ? pathInside(mount, wanted.directory) : mount.root;
    const std::string& shown = inside ? wanted.directory : mount.directory;
    const Subvolume& first = holderOf(subvolumes, start);
    // The rest of the path below the subvolume becomes the part: with "/home" as holder and a
    // start of "/home/ann" it is "/ann", which place appends to the copy.
    add(first, start.substr(first.path.size()), shown);
    for (const Subvolume& nested : subvolumes) {
        // Leaves out what is not below the start, and the store, or each set would take snapshots
        // of the earlier ones.
        if (nested.path.size() <= start.size() || !isBelow(nested.path, start) ||
            isBelow(nested.path, snapshotStore))
            continue;
        // With "/home" shown at "/mnt", the subvolume "/home/ann/vm" appears at "/mnt/ann/vm".
        std::string at = shown + nested.path.substr(start.size());
        if (wanted.includes(at)) add(nested, "", std::move(at));
    }
    return pieces;
}

std::string BtrfsMaker::diskOf(const SnapshotPiece& piece) {
    return zar::deviceOf(piece.device);
}

DWORD BtrfsMaker::begin(const SetRecord& record) {
    // take compares with the pieces in this list, so those of an earlier set must be gone.
    taken_.clear();
    std::set<std::string> devices;
    for (const SnapshotPiece& piece : record.pieces())
        if (piece.maker == name()) devices.insert(piece.device);
    for (const std::string& device : devices) {
        const Descriptor top = openNewMount(topOf(device, false));
        if (!top.open()) return errorFromErrno(errno);
        RecordStore store = storeOf(top);
        // A set that is not to be kept counts as swept only once each of its snapshots is removed;
        // the first that resists ends the attempt.
        store.sweep([](const SetRecord& left, const Descriptor& folder) {
            return !left.keep && std::ranges::all_of(snapshotsIn(folder.path()), [&](const std::string& one) {
                return removeSubvolume(folder, one) == 0;
            });
        });
        SetRecord own = record;
        // The descriptor is a member, so the claim on the set outlasts this call and the mount.
        if (const DWORD error = store.add(own, owners_.emplace_back())) return error;
    }
    return 0;
}

DWORD BtrfsMaker::take(const SnapshotPiece& piece) {
    const Descriptor top = openNewMount(topOf(piece.device, false));
    if (!top.open()) return errorFromErrno(errno);
    const std::size_t slash = piece.of.rfind('/');
    // Only the top itself has a path without a slash. It has no folder around it that could be
    // exchanged.
    if (slash == piece.of.npos) {
        taken_.push_back(piece);
        return snapshotSubvolume(openIn(top, piece.of), top, piece.copy, true);
    }
    // Everybody makes subvolumes, and may exchange the folder around his for another one's, which is closed.
    // What is taken lies in the folder that will show it.
    const std::string_view above = std::string_view(piece.of).substr(0, slash);
    const Descriptor live = openIn(top, above);
    if (!live.open()) return errorFromErrno(errno);
    // Goes backwards to the last piece taken that encloses this one. For "/home/ann/vm", with
    // "/home" copied to number 1, the live "/home/ann" is compared with "/ann" in that copy.
    for (const SnapshotPiece& outer : std::views::reverse(taken_)) {
        if (outer.device != piece.device || !isBelow(above, outer.of)) continue;
        const Descriptor shown = openIn(top, outer.copy + std::string(above.substr(outer.of.size())));
        struct stat now {
        }, then{};
        // A snapshot keeps the inode numbers of its files, so an equal number means the same
        // folder as when the outer piece was copied.
        const bool isSame = shown.open() && fstat(live.number(), &now) == 0 &&
                            fstat(shown.number(), &then) == 0 && now.st_ino == then.st_ino;
        if (!isSame) return ERROR_PATH_NOT_FOUND;
        break;
    }
    taken_.push_back(piece);
    // Opened from the folder that was just compared, not from the top, so that renaming it in
    // between can't lead elsewhere.
    return snapshotSubvolume(openIn(live, piece.of.substr(slash)), top, piece.copy, true);
}

std::string BtrfsMaker::whyNot(DWORD error) {
    return error == ERROR_SHARING_VIOLATION ? "A swap file in it is in use, and needs a subvolume of its own."
                                            : SnapshotMaker::whyNot(error);
}

DWORD BtrfsMaker::place(const SnapshotPiece& piece, const std::string& at) {
    // The whole file system stands there for a moment, then the part that is wanted.
    if (const DWORD error = mountNew(topOf(piece.device, true), at)) return error;
    return mountLive(at + "/" + piece.copy + piece.part, at);
}

DWORD BtrfsMaker::differences(const SnapshotPiece& before, const SnapshotPiece& after,
                              const std::string& folder, std::vector<Difference>& found) {
    const Descriptor top = openNewMount(topOf(after.device, true));
    if (!top.open()) return errorFromErrno(errno);
    // Both sides are copies, so the live subvolume may change meanwhile without disturbing the
    // comparison.
    const Descriptor old = openIn(top, before.copy), now = openIn(top, after.copy);
    if (!old.open() || !now.open()) return errorFromErrno(errno);
    return subvolumeDifferences(old, now, folder, before.of.empty() && after.of.empty(), found);
}

DWORD BtrfsMaker::bringBack(std::span<const SnapshotPiece> pieces) {
    std::vector<SubvolumeRevert> all;
    std::string text;
    for (const SnapshotPiece& piece : pieces) {
        // What lies at the top has no name to give away, and others may share it.
        if (piece.of.empty() || !piece.part.empty()) return ERROR_NOT_SUPPORTED;
        all.push_back(revertOf(piece));
        text += textOf(piece);
    }
    const Descriptor top = openNewMount(topOf(pieces.front().device, false));
    if (!top.open()) return errorFromErrno(errno);
    Debt debt;
    // The debt must be on record before the first exchange: a process killed after this line
    // leaves it for endKilledReverts. Once revertSubvolumes has returned, even with an error, it
    // is ended.
    if (const DWORD error = debt.begin(reverts, text)) return error;
    const DWORD error = revertSubvolumes(top, all);
    debt.end();
    return error;
}

CopyState BtrfsMaker::stateOf(const SnapshotPiece& piece) {
    const Descriptor top = openNewMount(topOf(piece.device, true));
    // Only a missing name on a file system that could be opened counts as gone. A disk that is
    // away, or any other error, leaves the state at whole, so an absent disk doesn't pass for a
    // lost snapshot.
    const bool isGone = top.open() && !openIn(top, piece.copy).open() && errno == ENOENT;
    return isGone ? CopyState::gone : CopyState::whole;
}

std::vector<SetRecord> BtrfsMaker::storedOn(const MountedFileSystem& mount) {
    if (mount.type != "btrfs") return {};
    const Descriptor top = openNewMount(topOf(mount.source, true));
    std::vector<SetRecord> found = top.open() ? storeOf(top).all() : std::vector<SetRecord>();
    // Whoever had the disk may have written them, and could have anything removed or shown here.
    std::erase_if(found, [&](SetRecord& record) {
        const std::string own = store + "/" + record.id + "/";
        forgetMachine(record);
        // Each copy must lie in the folder of its own set: a record of set A that names a copy in
        // B's folder is dropped whole. Pieces without a maker have no copy to check.
        return !record.keep || std::ranges::any_of(record.pieces(), [&](const SnapshotPiece& piece) {
            return !piece.maker.empty() && (!piece.copy.starts_with(own) || !mayBeCopy(piece.copy));
        });
    });
    return found;
}

DWORD BtrfsMaker::remove(const SnapshotPiece& piece) {
    const Descriptor top = openNewMount(topOf(piece.device, false));
    if (!top.open()) return errorFromErrno(errno);
    const std::size_t slash = piece.copy.rfind('/');
    const std::string folder = piece.copy.substr(0, slash);
    // Held until the return, so the look for a spare name and the removal happen in one turn.
    const Descriptor turn = storeOf(top).lock();
    const Descriptor target = openIn(top, folder);
    // A folder that is already gone counts as success, so a removal can be repeated.
    if (!target.open()) return errno == ENOENT ? 0 : errorFromErrno(errno);
    // A spare name beside the copy tells of a revert that was cut short. It must be finished with
    // all its pieces while this copy is still there.
    if (openIn(top, piece.copy + spareEnd).open())
        if (const DWORD error = endRevert(top, revertedWith(top, piece))) return error;
    if (const DWORD error = removeSubvolume(target, piece.copy.substr(slash + 1))) return error;
    // Other snapshots of the set still need the folder and its record.
    if (!snapshotsIn(target.path()).empty()) return 0;
    const std::string path = top.path() + "/";
    const Descriptor held = openOwnFolder(path + store);
    std::error_code error;  // the last one takes the set's folder with it
    if (held.open()) std::filesystem::remove_all(held.path() + folder.substr(store.size()), error);
    // AT_REMOVEDIR removes a directory only when it is empty, so the store stays as long as
    // another set lies in it. Its failure is therefore no error.
    changeQuietly(path, [&] { return unlinkat(top.number(), store.c_str(), AT_REMOVEDIR) == 0; });
    return 0;
}

}  // namespace zar
