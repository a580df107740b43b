#include "restore/restore_spec.h"

#include <utility>

#include "session/session.h"

namespace zar {

void restoreSpec::initSpec(const SessionObject& session, fileSpec_t source,
                           std::optional<fileSpec_t> destination, RestoreFunc function) {
    srcFileSpec = std::move(source);
    destFileSpec = std::move(destination);
    func = function;
    nodeName = session.attr.names.node();
    ownerName = session.attr.names.owner();
}

}  // namespace zar
