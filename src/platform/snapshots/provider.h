// Snapshots of whole devices, by the commands of a provider's text: `take`, `place`, `remove`,
// `back`, `device`, `state` (which prints "copying" or "gone" of a copy that is no whole one). They run in
// the shell and find in variables what they work with: DISK, ID, ROOT (where the file system is mounted),
// TYPE (of the file system), AT (where `place` mounts). `disk` names the devices, or `list` prints such
// lines; it is asked about devices of which /sys has what `needs` names. `target` names the disks that copies
// may use, one in each line: a copy finds its own as TARGET.
#pragma once

#include "platform/snapshots/snapshot_maker.h"
#include "platform/snapshots/target_disks.h"
#include "platform/snapshots/texts.h"

namespace zar {

class ProviderMaker : public SnapshotMaker {
public:
    explicit ProviderMaker(std::string_view text);

    std::string_view name() const override { return name_; }
    bool isHardware() const override { return parts_.front().get("type") == "hardware"; }
    std::string_view version() const {
        const std::string_view own = parts_.front().get("version");
        return own.empty() ? "1.0.0.0" : own;
    }
    std::vector<SnapshotPiece> plan(const MountedFileSystem& mount, const Wanted& wanted) override;
    bool hasRoom(const SnapshotPiece& piece, const std::string& withoutSet) override;
    DWORD begin(const SetRecord& record) override;
    DWORD take(const SnapshotPiece& piece) override;
    std::string whyNot(DWORD error) override;
    DWORD place(const SnapshotPiece& piece, const std::string& at) override;
    DWORD remove(const SnapshotPiece& piece) override;

    // The copy becomes what the disk holds, whose file system is not mounted meanwhile.
    DWORD bringBack(const SnapshotPiece& piece) override;
    bool mayBeCopy(std::string_view copy) const override;
    bool copiesDevices() const override { return true; }
    std::string deviceOf(const SnapshotPiece& piece) override;
    CopyState stateOf(const SnapshotPiece& piece) override;
    std::vector<SetRecord> storedOn(const MountedFileSystem& mount) override;

private:
    std::string_view commandFor(std::string_view word) const;
    DWORD run(std::string_view word, const SnapshotPiece& piece, const std::string& at,
              std::string* output = nullptr);
    const std::vector<TextPart>& disks();
    TargetDisks targetsOf(const SnapshotPiece& piece);

    std::string name_;
    std::vector<TextPart> parts_;
    std::vector<TextPart> disks_;
    bool listed_ = false;
    std::string said_;  // by a `take` that failed
};

// Whose process was killed while a device went back to a copy.
void tellOfHalfReverts();

}  // namespace zar
