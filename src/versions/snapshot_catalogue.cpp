/*
 * Answers which snapshot sets this machine keeps for versions, and registers, imports or deletes
 * one by its identifier. Identifiers arrive in UTF-16 and go to SnapshotSet in UTF-8. Each call
 * looks its record up anew, so the class holds no state of its own. Records become KeptSnapshots
 * in one place, describe, which serves both the full list and volumesOf.
 */
#include "versions/snapshot_catalogue.h"

#include <optional>

#include "base/codes.h"
#include "base/win32_rc.h"
#include "platform/names/path_map.h"
#include "platform/snapshots/shadow_copies.h"
#include "platform/snapshots/snapshot_set.h"
#include "platform/text/text.h"
#include "versions/version_files.h"

namespace zar {
namespace {

class MachineSnapshots : public SnapshotCatalogue {
public:
    Rc querySnapshots(std::vector<KeptSnapshots>& found) override {
        bool unread = false;
        for (const SetRecord& record : SnapshotSet::kept(&unread))
            if (record.keptAs == localVersion || record.keptAs == newVersion)
                found.push_back(describe(record));
        // What could be read is in the list even when this reports a failure, so a caller that
        // gets one must not take a missing set for a removed one.
        return unread ? rc::readFailed : rc::success;
    }
    std::vector<KeptVolume> volumesOf(const std::u16string& setId) override {
        const std::optional<SetRecord> record = keptSet(toUtf8(setId));
        return record ? describe(*record).volumes : std::vector<KeptVolume>();
    }
    bool hasRoom(const std::u16string& folder, const std::u16string& withoutSet) override {
        // A folder without a Linux path counts as having room. The root is passed on as an empty
        // string instead of "/".
        const LinuxPath path(folder);
        return path.error() || SnapshotSet::hasRoomFor(std::string(path.view() == "/" ? "" : path.view()),
                                                       toUtf8(withoutSet));
    }
    Rc registerSnapshots(const std::u16string& setId, bool& stillMade) override {
        const std::optional<SetRecord> record = keptSet(toUtf8(setId));
        if (!record) return rc::notFound;
        // Found out before keepAs, so the caller learns it even when registering fails.
        stillMade = SnapshotSet::stateOf(*record) == State::stillMade;
        return TransWin32Err(SnapshotSet::keepAs(*record, localVersion));
    }
    Rc importSnapshots(const std::u16string& setId) override {
        const std::optional<SetRecord> record = importSet(toUtf8(setId));
        return record ? TransWin32Err(SnapshotSet::keepAs(*record, localVersion)) : rc::notFound;
    }
    Rc deleteSnapshots(const std::u16string& setId) override {
        const std::optional<SetRecord> record = keptSet(toUtf8(setId));
        // A set that is no longer kept counts as deleted, so deleting twice succeeds, where
        // registering would report rc::notFound.
        return record ? TransWin32Err(SnapshotSet::remove(*record)) : rc::success;
    }

private:
    using State = SnapshotSet::State;

    static KeptSnapshots describe(const SetRecord& record) {
        // Asked first: a set that somebody still takes has not got all of its snapshots yet.
        const bool inUse = SnapshotSet::isOwned(record);
        // A set in use is given as whole without asking for its state: complete and inUse are
        // true, stillMade and gone are false.
        const State state = inUse ? State::whole : SnapshotSet::stateOf(record);
        std::vector<KeptVolume> volumes;
        for (const VolumeRecord& one : record.volumes)
            volumes.push_back({u'{' + toUtf16(textOf(snapshotIdOf(record.id, one.volume))) + u'}',
                               toUtf16(one.volume), u"\\\\?\\GLOBALROOT\\Device\\" + toUtf16(one.device)});
        return {.setId = toUtf16(record.id),
                .complete = state == State::whole || state == State::stillMade,
                .registered = record.keptAs == localVersion,
                .inUse = inUse,
                .stillMade = state == State::stillMade,
                .gone = state == State::gone,
                .volumes = std::move(volumes)};
    }
};

}  // namespace

SnapshotCatalogue& machineSnapshots() {
    static MachineSnapshots machine;
    return machine;
}

}  // namespace zar
