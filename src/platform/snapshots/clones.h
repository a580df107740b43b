// Versions on file systems that keep no snapshots, but let files share their data: a clone of each
// file, below `.zar-snapshots` at the directory where the file system is mounted. Files are cloned one
// after another.
#pragma once

#include "platform/snapshots/snapshot_maker.h"

namespace zar {

class CloneMaker : public SnapshotMaker {
public:
    std::string_view name() const override { return "clones"; }
    bool takesFilesInTurn() const override { return true; }
    std::vector<SnapshotPiece> plan(const MountedFileSystem& mount, const Wanted& wanted) override;
    DWORD begin(const SetRecord& record) override;
    DWORD take(const SnapshotPiece& piece) override;
    DWORD place(const SnapshotPiece& piece, const std::string& at) override;
    DWORD remove(const SnapshotPiece& piece) override;
    std::string pathOf(const SnapshotPiece& piece) override { return piece.copy + piece.part; }
    // Nothing ties the copy to what it was made of: it is read as it lies there.
    std::string diskOf(const SnapshotPiece& piece) override { return piece.copy; }
    bool mayBeCopy(std::string_view copy) const override;
    CopyState stateOf(const SnapshotPiece& piece) override;
    std::vector<SetRecord> storedOn(const MountedFileSystem& mount) override;
};

}  // namespace zar
