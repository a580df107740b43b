// Snapshots of btrfs: a read-only one of each subvolume. They lie in the directory
// `.zar-snapshots` at the top of their file system, each set with its record beside it.
#pragma once

#include <span>
#include <vector>

#include "platform/files/descriptor.h"
#include "platform/snapshots/snapshot_maker.h"

namespace zar {

class BtrfsMaker : public SnapshotMaker {
public:
    std::string_view name() const override { return "btrfs"; }
    std::vector<SnapshotPiece> plan(const MountedFileSystem& mount, const Wanted& wanted) override;
    std::string diskOf(const SnapshotPiece& piece) override;
    DWORD begin(const SetRecord& record) override;
    DWORD take(const SnapshotPiece& piece) override;
    std::string whyNot(DWORD error) override;
    DWORD place(const SnapshotPiece& piece, const std::string& at) override;
    DWORD remove(const SnapshotPiece& piece) override;
    DWORD bringBack(const SnapshotPiece& piece) override { return bringBack(std::span(&piece, 1)); }
    // Pieces of one device, all or none; the outer ones come first.
    DWORD bringBack(std::span<const SnapshotPiece> pieces);
    std::vector<SetRecord> storedOn(const MountedFileSystem& mount) override;
    bool tellsDifferences() const override { return true; }
    DWORD differences(const SnapshotPiece& before, const SnapshotPiece& after, const std::string& folder,
                      std::vector<Difference>& found) override;
    CopyState stateOf(const SnapshotPiece& piece) override;

private:
    std::vector<Descriptor> owners_;    // of sets, one for each file system
    std::vector<SnapshotPiece> taken_;  // of the set that is made now
};

// Pieces are brought back and removed by one process at a time on each disk: both work with the same names.
// Whoever brings some back takes the turns of their disks first, and removes none until they are closed.
DWORD takeTurns(std::span<const SnapshotPiece> pieces, std::vector<Descriptor>& turns);

// Volumes that killed restores have half exchanged.
void endKilledReverts();

}  // namespace zar
