// Whether this node may process a kind of objects now: what the machine offers, what the
// server supports, and what the statements of the session's options leave out.
#pragma once

#include <cstdint>
#include <optional>
#include <string_view>

#include "options/codes.h"
#include "options/policy/policy_binding.h"
#include "settings/current_options.h"

namespace zar {

// What is asked of the session. Its functions are those of the server, by number.
class ObjectKindSession {
public:
    virtual ~ObjectKindSession() = default;
    virtual bool hasFunction(std::uint8_t function) = 0;
    virtual bool actsForAnotherNode() = 0;
    virtual Options options() = 0;
    // Images need plug-ins. Nothing when there are none; true for one that the server must know.
    virtual std::optional<bool> imagePlugin() { return std::nullopt; }
};

// Codes 1 to 41 of objects. rc::kindNotSupported, rc::serverLacksFunction, rc::objectExcluded,
// or rc::notForProxy.
Rc clmCheckNodeType(std::uint8_t objectCode, OperationKind operation, ObjectKindSession& session);
// A kind of system objects, for a backup.
Rc clmCheckSysObjType(std::uint32_t systemObject, ObjectKindSession& session);

// SnapshotProvider::ruru stands for any.
Rc clmCheckSnapImageAvailable(ObjectKindSession& session, SnapshotProvider requested);

// rc::objectExcluded for a writer that EXCLUDE.SYSTEMSERVICE names.
Rc clmIsSysServiceIncluded(std::u16string_view writer, const clientOptions& options);

}  // namespace zar
