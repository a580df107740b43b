#include "options/statements/object_kinds.h"

#include <algorithm>
#include <initializer_list>

#include "base/codes.h"
#include "base/trace/trace.h"
#include "options/codes.h"
#include "options/statements/statement_matching.h"
#include "settings/client_options.h"
#include "system/codes.h"
#include "system/machine/cluster.h"
#include "system/machine/system_objects.h"
#include "system/paths/system_state_names.h"
#include "system/plugins/snapshot_providers.h"

namespace zar {
namespace {

constexpr std::uint8_t version3_5 = 10;
constexpr std::uint8_t objectGroups = 15;
constexpr std::uint8_t version5_1 = 23;
constexpr std::uint8_t version5_2 = 29;

constexpr std::uint8_t systemObjects = 13;
constexpr std::uint8_t systemState = 39;
constexpr std::uint8_t asrObjects = 41;

bool isOneOf(std::uint32_t value, std::initializer_list<std::uint32_t> values) {
    return std::ranges::find(values, value) != values.end();
}

bool isOnClusterNode(ObjectKindSession& session) {
    return session.options()->clusterNode && psIsClusterNodeActive();
}

Rc needs(ObjectKindSession& session, std::uint8_t function) {
    return session.hasFunction(function) ? rc::success : rc::serverLacksFunction;
}

Rc checkImage(std::uint32_t operation, ObjectKindSession& session) {
    if (operation == static_cast<std::uint32_t>(OperationKind::snapshotImage)) {
        const Rc rc = clmCheckSnapImageAvailable(session, SnapshotProvider::none);
        return rc.ok() || rc == rc::providerMissing ? rc : rc::kindNotSupported;
    }
    if (!isOneOf(operation, {0, 1, 2, 5, 14, 15, 17, 22, 25, 26, 27, 36, 41, 43}))
        return rc::kindNotSupported;
    const std::optional<bool> plugin = session.imagePlugin();
    if (!plugin) return rc::kindNotSupported;
    return *plugin ? needs(session, version5_1) : rc::success;
}

// Kinds of system objects, each with the operations that leave it out.
Rc checkSystemObject(std::uint8_t code, std::uint32_t operation, ObjectKindSession& session) {
    if (isOneOf(operation, {3, 13, 30, 31, 32})) return rc::kindNotSupported;
    const bool isGroup = isOneOf(code, {systemObjects, systemState, asrObjects});
    if (operation == 36 && (isGroup || isOneOf(code, {30, 31, 36}))) return rc::kindNotSupported;

    const std::uint32_t kind =
        isGroup && code != asrObjects ? systemObject::group : clmSysObjCodeToType(code);
    if (!psFsInfoIsObjectPresent(kind)) return rc::kindNotSupported;
    if (isGroup && isOnClusterNode(session)) return rc::kindNotSupported;
    if (code == systemState || code == asrObjects) return needs(session, version5_2);
    return isOneOf(code, {10, systemObjects, 17}) ? rc::success : needs(session, objectGroups);
}

Rc checkKind(std::uint8_t code, std::uint32_t operation, ObjectKindSession& session) {
    if ((code >= 1 && code <= 8) || code == 18) return rc::success;
    if (isOneOf(code, {9, 16, 22, 23})) return checkImage(operation, session);
    if (isOneOf(code, {12, 19, 21}))
        return isOneOf(operation, {13, 30, 31, 32, 36, 41}) ? rc::kindNotSupported : rc::success;
    if (code == 20) {
        const bool refused = isOneOf(operation, {13, 30, 32}) || !session.hasFunction(version3_5);
        return refused ? rc::kindNotSupported : rc::success;
    }
    const bool isSystemObject =
        clmSysObjCodeToType(code) != 0 || code == systemObjects || code == systemState;
    return isSystemObject ? checkSystemObject(code, operation, session) : rc::kindNotSupported;
}

}  // namespace

Rc clmCheckNodeType(std::uint8_t code, OperationKind operation, ObjectKindSession& session) {
    if (const Rc rc = checkKind(code, static_cast<std::uint32_t>(operation), session); rc.failed()) return rc;
    const std::uint32_t kind = clmSysObjCodeToType(code);
    const bool isSystemObject = kind != 0 || code == systemObjects || code == systemState;
    if (isSystemObject && session.actsForAnotherNode()) {
        ZAR_TRACE(TR_PROXY, "clmCheckNodeType: Proxy on. Cannot backup system object type: %d\n", code);
        return rc::notForProxy;
    }
    const bool canBeExcluded = kind != 0 && !isOneOf(code, {10, 17, asrObjects});
    const bool excluded = canBeExcluded && mxIsSysObjExcluded(*statementsOf(*session.options()), kind);
    return excluded ? rc::objectExcluded : rc::success;
}

Rc clmCheckSysObjType(std::uint32_t systemObject, ObjectKindSession& session) {
    return clmCheckNodeType(clmSysObjTypeToCode(systemObject), OperationKind::backup, session);
}

Rc clmCheckSnapImageAvailable(ObjectKindSession& session, SnapshotProvider requested) {
    if (!session.imagePlugin()) return rc::pluginMissing;
    if (!session.hasFunction(version5_1)) return rc::serverLacksFunction;
    ProviderAnswer answer;
    const Rc rc = psQuerySnapshotProviderForFeature(SnapshotFeature::image, SnapshotProvider::none, answer);
    if (rc.failed()) return rc;
    const bool fits = answer.provider != SnapshotProvider::none &&
                      (requested == SnapshotProvider::ruru || requested == answer.provider);
    if (!fits)
        ZAR_TRACE(TR_SNAPSHOT, "clmCheckSnapImageAvailable: snapProviderRequested %d not available.\n",
                  static_cast<int>(requested));
    return fits ? rc::success : rc::providerMissing;
}

Rc clmIsSysServiceIncluded(std::u16string_view writer, const clientOptions& options) {
    return mxIsNameExcluded(*statementsOf(options), writer) ? rc::objectExcluded : rc::success;
}

}  // namespace zar
