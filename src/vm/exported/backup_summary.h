// What the server's log says of a machine's backup: a row when it begins and one when it ends, with the facts
// that administrators look for. Sent while the test flag VMVERIFYIFDISK_HYPERV is set.
#pragma once

#include <chrono>
#include <cstdint>
#include <string>
#include <string_view>

#include "session/session.h"
#include "vm/mover/backup_context.h"

namespace zar {

class ExtendedSummary {
public:
    ExtendedSummary(VmOperation operation, std::u16string_view machine)
        : operation_(operation), machine_(machine) {}

    void StartExtendedSummaryTable(SessionObject& session);
    void FinishExtendedSummaryTable(SessionObject& session, std::uint64_t bytes, Rc result);

private:
    std::u16string activity() const;

    const VmOperation operation_;
    const std::u16string machine_;
    const std::chrono::steady_clock::time_point begin_ = std::chrono::steady_clock::now();
};

}  // namespace zar
