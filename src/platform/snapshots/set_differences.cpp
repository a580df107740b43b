// SnapshotSet: what differs between two of them. Each piece is compared with the one that showed the
// same place.
#include <algorithm>

#include "platform/errors.h"
#include "platform/snapshots/snapshot_set.h"
#include "platform/volumes/mount_table.h"

namespace zar {
namespace {

// Only a piece at exactly this place counts, not one that holds it. The pointer is into `volume`
// and lasts no longer than its list of pieces stays as it is.
const SnapshotPiece* pieceAt(const VolumeRecord& volume, std::string_view at) {
    const auto found = std::ranges::find(volume.pieces, at, &SnapshotPiece::at);
    return found == volume.pieces.end() ? nullptr : &*found;
}

// The one in which a folder lies. They stand in the order of their depth.
const SnapshotPiece* holderOf(const VolumeRecord& volume, std::string_view folder) {
    // So the last match is the deepest: with pieces at /srv and /srv/data, /srv/data/mail belongs
    // to the second. Null when no piece holds the folder.
    const SnapshotPiece* holder = nullptr;
    for (const SnapshotPiece& piece : volume.pieces)
        if (isBelow(folder, piece.at)) holder = &piece;
    return holder;
}

// Compares only pieces of the same maker, device and part, and answers ERROR_NOT_SUPPORTED for
// others or when there was none before. `found` grows only after success, so callers may go on
// with it after an error.
DWORD comparePieces(const SnapshotMakers& makers, const SnapshotPiece* before, const SnapshotPiece& after,
                    const std::string& folder, std::vector<Difference>& found) {
    SnapshotMaker* const maker = makerOf(makers, after);
    if (!maker || !before || before->maker != after.maker || before->device != after.device ||
        before->part != after.part)
        return ERROR_NOT_SUPPORTED;
    // Either the folder lies in the piece, and only that much of it is compared, or the piece lies
    // below the folder and is compared whole.
    const bool isInside = isBelow(folder, after.at);
    const std::string& live = isInside ? folder : after.at;
    // The maker works with paths as the device has them. With a piece at /srv/data whose part is
    // /data, the folder /srv/data/mail starts at /data/mail, and /data/mail/new is turned back
    // into /srv/data/mail/new below.
    const std::string start = after.part + (isInside ? folder.substr(after.at.size()) : "");
    std::vector<Difference> differences;
    if (const DWORD error = maker->differences(*before, after, start, differences)) return error;
    for (Difference& one : differences) {
        one.path.replace(0, start.size(), live);
        found.push_back(std::move(one));
    }
    return 0;
}

}  // namespace

// The first volume that holds the folder by a piece with a known maker decides; without one the
// answer is false.
bool SnapshotSet::canTellDifferences(const std::string& folder) const {
    for (const VolumeRecord& volume : record_.volumes) {
        const SnapshotPiece* const holder =
            isBelow(folder, volume.directory) ? holderOf(volume, folder) : nullptr;
        const SnapshotMaker* const maker = holder ? makerOf(makers_, *holder) : nullptr;
        if (maker) return maker->tellsDifferences();
    }
    return false;
}

// True only when it is certain: where nothing is mounted, the mount is read-only or the maker is
// unknown, the answer is false.
bool SnapshotSet::isOfOtherVolume(const SetRecord& record, const std::string& folder) {
    const std::vector<MountedFileSystem> mounts = mountsOf(folder);
    const SnapshotMakers makers = snapshotMakers();
    for (const VolumeRecord& volume : record.volumes) {
        const SnapshotPiece* const was =
            isBelow(folder, volume.directory) ? holderOf(volume, folder) : nullptr;
        SnapshotMaker* const maker = was ? makerOf(makers, *was) : nullptr;
        if (!maker || mounts.empty() || mounts.front().readOnly) continue;
        // Plans a set of the same place as it is now, to learn which devices would be copied
        // today.
        const Wanted wanted{
            .id = record.id, .directory = volume.directory, .folders = {folder}, .whole = true};
        const std::vector<SnapshotPiece> now = maker->plan(mounts.front(), wanted);
        // Storage systems know their disks by names of their own. Some pieces were noted by a device, which
        // may be called otherwise by now: nobody can tell.
        const auto hasId = [](const SnapshotPiece& piece) { return piece.device.starts_with("UUID="); };
        // One planned piece that may be the same disk is enough for false. UUID=a then and UUID=b
        // now are two disks, unless the maker copies devices and `of` is the same; UUID=a and a
        // device's name can't be compared and count as the same.
        return std::ranges::none_of(now, [&](const SnapshotPiece& piece) {
            return piece.device == was->device || (maker->copiesDevices() && piece.of == was->of) ||
                   hasId(piece) != hasId(*was);
        });
    }
    return false;
}

DWORD SnapshotSet::differences(const SetRecord& before, const SetRecord& after, const std::string& folder,
                               std::vector<Difference>& found) {
    const auto holds = [&](const VolumeRecord& volume) { return isBelow(folder, volume.directory); };
    const auto now = std::ranges::find_if(after.volumes, holds);
    if (now == after.volumes.end()) return ERROR_NOT_SUPPORTED;
    // Found by its directory, so a volume that was elsewhere in the older set is not compared.
    const auto old = std::ranges::find(before.volumes, now->directory, &VolumeRecord::directory);
    if (old == before.volumes.end()) return ERROR_NOT_SUPPORTED;
    const SnapshotPiece *const was = holderOf(*old, folder), *const holder = holderOf(*now, folder);
    if (!was || !holder || was->at != holder->at) return ERROR_NOT_SUPPORTED;
    const SnapshotMakers makers = snapshotMakers();
    // The piece that holds the folder must be comparable, or there is no answer at all. Those
    // deeper down are merely told as replaced when they are not.
    if (const DWORD error = comparePieces(makers, was, *holder, folder, found)) return error;

    const auto replaced = [&](const std::string& at) {
        found.push_back({at, Difference::What::replaced, true});
    };
    for (const SnapshotPiece& piece : now->pieces)
        if (&piece != holder && isBelow(piece.at, folder) &&
            comparePieces(makers, pieceAt(*old, piece.at), piece, folder, found) != 0)
            replaced(piece.at);
    // Pieces that only the older set has: the loop above goes through the newer ones and can't
    // meet them.
    for (const SnapshotPiece& piece : old->pieces)
        if (piece.at != holder->at && isBelow(piece.at, folder) && !pieceAt(*now, piece.at))
            replaced(piece.at);
    // Files that were copied by themselves are in no piece that could be compared, so they are
    // told as changed without a look at them, and twice when both sets have them.
    for (const VolumeRecord* volume : {&*old, &*now})
        for (const Copied& copied : volume->copies)
            if (isBelow(copied.at, folder)) found.push_back({copied.at, Difference::What::changed, false});
    return 0;
}

}  // namespace zar
