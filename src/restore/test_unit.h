// For tests: the requests of a unit without a run of threads.
#pragma once

#include <memory>
#include <vector>

#include "restore/request_steps.h"

namespace zar {

inline Rc restoreUnit(restoreObj& restObj, const std::vector<std::shared_ptr<restoreSpec>>& requests) {
    std::vector<restoreSpec*> unit;
    for (const auto& spec : requests) {
        unit.push_back(spec.get());
        if (const Rc rc = rpSetupRestSpec(restObj, *spec); rc.failed()) return rc;
        if (const Rc rc = rpPreRestoreProcessing(restObj, *spec); rc.failed()) return rc;
    }
    return ProcessRequest(restObj, unit);
}

}  // namespace zar
