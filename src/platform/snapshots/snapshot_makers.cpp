#include <unistd.h>

#include <algorithm>
#include <iterator>

#include "platform/snapshots/btrfs.h"
#include "platform/snapshots/clones.h"
#include "platform/snapshots/provider.h"
#include "platform/snapshots/set_record.h"

namespace zar {

std::vector<SetRecord> SnapshotMaker::storedOn(const MountedFileSystem&) {
    return {};
}

SnapshotMakers snapshotMakers() {
    SnapshotMakers hardware, all;
    if (geteuid() != 0) return all;
    all.push_back(std::make_unique<BtrfsMaker>());
    for (const std::string& text : textsOf("provider")) {
        auto provider = std::make_unique<ProviderMaker>(text);
        (provider->isHardware() ? hardware : all).push_back(std::move(provider));
    }
    all.push_back(std::make_unique<CloneMaker>());
    std::ranges::move(all, std::back_inserter(hardware));
    return hardware;
}

SnapshotMaker* makerOf(const SnapshotMakers& makers, const Piece& piece) {
    const auto found =
        std::ranges::find(makers, piece.maker, [](const auto& maker) { return maker->name(); });
    return found == makers.end() ? nullptr : found->get();
}

}  // namespace zar
