/*
 * Builds the list of makers that planning and later removal draw on, and finds in it the maker a
 * piece names. The test for names of copies stands apart from the list and looks only at the text.
 */
#include <unistd.h>

#include <algorithm>
#include <iterator>

#include "platform/snapshots/btrfs.h"
#include "platform/snapshots/clones.h"
#include "platform/snapshots/provider.h"
#include "platform/snapshots/set_record.h"
#include "platform/snapshots/snapshot_view.h"

namespace zar {

std::vector<SetRecord> SnapshotMaker::storedOn(const MountedFileSystem&) {
    return {};
}

bool SnapshotMaker::mayBeCopy(std::string_view copy) const {
    const std::string folder = std::string(snapshotStore.substr(1)) + "/";
    return copy.starts_with(folder) && isNumberInSet(copy.substr(folder.size()), '/');
}

bool isNumberInSet(std::string_view name, char between) {
    constexpr std::string_view digits = "0123456789", hex = "0123456789abcdef";
    constexpr std::string_view id = "00000000-0000-0000-0000-000000000000";
    // The id has 36 characters, so a name needs at least 38: id, separator, one digit. The length
    // is tested first, which keeps name[36] within the text.
    if (name.size() <= id.size() + 1 || name[id.size()] != between) return false;
    // Hex letters count in lower case only: "A" fails.
    for (std::size_t i = 0; i < id.size(); ++i)
        if (id[i] == '-' ? name[i] != '-' : hex.find(name[i]) == hex.npos) return false;
    return name.substr(id.size() + 1).find_first_not_of(digits) == name.npos;
}

SnapshotMakers snapshotMakers() {
    SnapshotMakers hardware, all;
    // Anyone but root gets an empty list, so makerOf then answers null.
    if (geteuid() != 0) return all;
    all.push_back(std::make_unique<BtrfsMaker>());
    for (const std::string& text : textsOf("provider")) {
        auto provider = std::make_unique<ProviderMaker>(text);
        (provider->isHardware() ? hardware : all).push_back(std::move(provider));
    }
    // Clones come last, after btrfs and the software providers.
    all.push_back(std::make_unique<CloneMaker>());
    std::ranges::move(all, std::back_inserter(hardware));
    return hardware;
}

// The pointer belongs to the list and is good only while that lives.
SnapshotMaker* makerOf(const SnapshotMakers& makers, const SnapshotPiece& piece) {
    const auto found =
        std::ranges::find(makers, piece.maker, [](const auto& maker) { return maker->name(); });
    return found == makers.end() ? nullptr : found->get();
}

}  // namespace zar
