// A server that has lost what a machine's chunks rest on gets them again.
#pragma once

#include <functional>

#include "base/rc.h"

namespace zar {

struct vmBackupData_t;

// As often as the test flag VMBACKUP_DEDUP_RETRIES says, or once; the last time without deduplication.
// Answers rc::dedupRefused only when that did not help.
Rc VmDespiteLostChunks(vmBackupData_t& backup, const std::function<Rc()>& attempt);

}  // namespace zar
