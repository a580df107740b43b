// A whole volume goes back to the state that a kept snapshot holds, in a moment however much there is.
#pragma once

#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <utility>

#include "base/rc.h"
#include "platform/snapshots/snapshot_set.h"

namespace zar {

// A storage system that copies its copies back by itself: src/vss/.
class StorageRevert {
public:
    virtual ~StorageRevert() = default;
    // Whether it can do it for the volume at a directory; nothing changes yet. 665: its files are to be
    // copied.
    virtual Rc prepare(const std::string& directory) = 0;
    virtual Rc revert() = 0;  // the volume is not mounted, unless the storage system shares it
    virtual bool isShared() const { return false; }
};

// What the requests of a run that mean one snapshot have in common: of those for one volume the first
// reverts it.
class VolumeRevert {
public:
    // The storage system is asked when the machine can't do it by its own means.
    explicit VolumeRevert(std::string snapshotSet, std::unique_ptr<StorageRevert> storage = nullptr)
        : snapshotSet_(std::move(snapshotSet)), storage_(std::move(storage)) {}

    // `directory`: the volume's, a Linux path. Databases that work there stop for it, when their writers know
    // how. rc::volumeLocked when somebody works there: nothing has changed. rc::providerMissing when only a
    // copy of its files can do it. rc::notUsable when the volume is not mounted any more.
    // rc::copyProviderFailed when a storage system could not do it.
    Rc run(const std::string& directory);
    // What that said; without a provider's name nobody knows.
    SnapshotSet::Refusal refusal() const;
    // Volumes that the snapshot has, and those of them that have gone back.
    std::size_t volumes() const;
    std::size_t reverted() const;

private:
    Rc bringBack(const std::string& directory);
    Rc byStorage(const std::string& directory) const;

    const std::string snapshotSet_;
    const std::unique_ptr<StorageRevert> storage_;
    mutable std::mutex mutex_;
    std::map<std::string, Rc> results_;  // by directory
    SnapshotSet::Refusal refusal_;
};

}  // namespace zar
