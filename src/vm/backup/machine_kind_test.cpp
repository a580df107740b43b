/*
 * Checks MachineLimits without a server or host: the limit per datastore, the way down to no mount
 * point at all, and the tries for machines in use. The tests call mayBegin and putsBack directly
 * and play the dispatcher themselves by passing in the running requests and the counts.
 */
#include "vm/backup/machine_kind.h"

#include <gtest/gtest.h>

#include "backup/codes.h"
#include "settings/client_options.h"
#include "vm/backup/codes.h"

namespace zar {
namespace {

baSpec requestOn(std::initializer_list<const char*> disks) {
    const auto machine = std::make_shared<viEntry>();
    machine->vmDiskListP = std::make_unique<VmDisks>();
    for (const char* path : disks) machine->vmDiskListP->emplace_back().path = path;
    return machineRequest(machine, RequestType::vmFull);
}

TEST(MachineLimits, spareDatastores) {
    clientOptions options;
    options.vmMaxParallel = 3;
    options.vmLimitPerDatastore = 1;
    MachineLimits limits(options);
    // With one machine allowed per datastore, a shared "[ssd" is enough to hold back both,
    // although "[big" is free. "[SSD" counts as another datastore, as case matters.
    const baSpec a = requestOn({"[ssd] a/a.qcow2"}), both = requestOn({"[ssd] b/b.qcow2", "[big] b/c.qcow2"}),
                 other = requestOn({"[SSD] c/c.qcow2"});
    const baSpec* const running[] = {&a};
    EXPECT_TRUE(limits.mayBegin(a, {}));
    EXPECT_FALSE(limits.mayBegin(both, running));
    EXPECT_TRUE(limits.mayBegin(other, running));
}

TEST(MachineLimits, endWhereNothingGoesAtOnce) {
    clientOptions options;
    options.vmMaxParallel = 8;
    MachineLimits limits(options, 3);
    const baSpec request = requestOn({});
    // The calls lower atOnce from 8 to 3, 2 and 1. The fourth finds putBack at 3 against 1 + 1 and
    // ends it.
    DispatchCounts counts{.waiting = 1, .running = 1};
    while (limits.putsBack(request, rc::noMountPoint, counts).ok()) ASSERT_LT(++counts.putBack, 10u);
    EXPECT_EQ(limits.putsBack(request, rc::noMountPoint, counts), rc::nothingAtOnce);
    const baSpec other = requestOn({}), *const running[] = {&request, &request, &request};
    EXPECT_TRUE(limits.mayBegin(other, running));  // to fail as well
    EXPECT_EQ(other.extras.find<MachineRequest>()->tries->refused, rc::nothingAtOnce);
}

TEST(MachineLimits, tryMachinesAgainThatAreInUse) {
    MachineLimits limits({});
    const baSpec request = requestOn({});
    EXPECT_EQ(limits.putsBack(request, rc::snapshotLater, {}), Rc());
    EXPECT_FALSE(limits.mayBegin(request, {}));  // not at once
    // A new request has its own Tries, so the wait of the first does not touch it.
    EXPECT_TRUE(limits.mayBegin(requestOn({}), {}));
    EXPECT_EQ(limits.putsBack(request, rc::snapshotLater, {}), Rc());
    EXPECT_EQ(limits.putsBack(request, rc::snapshotLater, {}), rc::snapshotImpossible);
}

}  // namespace
}  // namespace zar
