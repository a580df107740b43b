// Who takes the snapshots of this machine, and the directory in which the older way of
// taking them kept its cache.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "base/rc.h"
#include "settings/option_values.h"

namespace zar {

enum class SnapshotFeature { openFiles, image };

struct ProviderAnswer {
    SnapshotProvider provider = SnapshotProvider::none;
    bool legacy = false;  // the feature is registered the older way
};

// Without a wish (SnapshotProvider::none) the registry decides. The service for shadow copies is the
// platform's own, platform/snapshots/: it is always there.
Rc psQuerySnapshotProviderForFeature(SnapshotFeature feature, SnapshotProvider wanted,
                                     ProviderAnswer& answer);

// Registers the older way for a feature, or takes that back.
enum class Registration { remove, record };
Rc psSnapshotFeatureRegister(Registration action, SnapshotFeature feature);

// The statements that keep the cache directory below a volume's root out of backups and
// archives. Whoever adds them leaves out those that are in force.
std::vector<std::u16string> psBuildSnapshotCacheExclList(std::u16string_view volumeRoot);

// Makes the device of a snapshot usable.
Rc psOnlineSnapshot(std::u16string_view device);

}  // namespace zar
