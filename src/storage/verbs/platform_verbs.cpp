// What clients have found in virtual machines.
#include "wire/platform_verbs.h"
#include "storage/verbs/change_run.h"
#include "storage/verbs/verb_families.h"

namespace zar {
namespace {

// Without a platform the report is refused before the catalogue is touched. Otherwise REPLACE
// drops an older row with the same unique key.
std::uint16_t add(ChangeRun& run, const verb::AddPlatformRelationship& verb) {
    if (verb.platform.empty()) return abortReason::notServed;
    // A named local, since the ByteView bound last only points at these bytes and they must live
    // until the statement has run.
    const auto date = verb.scanDate.bytes();
    return abortReason::of(run.catalogue.sql().run(
        "INSERT OR REPLACE INTO platforms VALUES(?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?)", run.context.node,
        verb.node.wire(), verb.center.wire(), verb.datacenter.wire(), verb.platform.wire(),
        verb.details.wire(), verb.groupType, verb.machineGuid.wire(), verb.applications.wire(),
        verb.scanResult, verb.message.wire(), ByteView(date)));
}

constexpr ChangeRow changes[] = {
    {verb::AddPlatformRelationship::code, Data::none, changeBy<add>},
};

}  // namespace

extern const VerbFamily platformVerbs{{}, changes};

}  // namespace zar
